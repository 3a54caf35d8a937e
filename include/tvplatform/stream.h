#pragma once

#include <tvplatform/unknown.h>

#include <cstdint>

struct STATSTG;

// A stream of bytes that a host hands in. Reads may answer less than was asked for before the data ends.
struct IStream : IUnknown {
  static constexpr GUID iid = tv::guid("0000000C-0000-0000-C000-000000000046");

  virtual HRESULT Read(void* buffer, std::uint32_t count, std::uint32_t* read) = 0;
  virtual HRESULT Write(const void* buffer, std::uint32_t count, std::uint32_t* written) = 0;
  virtual HRESULT Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* position) = 0;
  virtual HRESULT SetSize(std::uint64_t size) = 0;
  virtual HRESULT CopyTo(IStream* target, std::uint64_t count, std::uint64_t* read, std::uint64_t* written) = 0;
  virtual HRESULT Commit(std::uint32_t flags) = 0;
  virtual HRESULT Revert() = 0;
  virtual HRESULT LockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) = 0;
  virtual HRESULT UnlockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t type) = 0;
  virtual HRESULT Stat(STATSTG* information, std::uint32_t flags) = 0;
  virtual HRESULT Clone(IStream** copy) = 0;
};
