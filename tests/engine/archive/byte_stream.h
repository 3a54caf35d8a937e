/*
 * An IStream in memory that stands in for a host's stream and can be made to misbehave. Writes
 * append to bytes, while reads go on from position, so what was saved can be loaded from the same
 * object without a seek. The public fields limit what one call moves, how much fits and whether
 * seeking works, and may be changed between calls.
 */
#pragma once

#include <tvplatform/object.h>
#include <tvplatform/stream.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

// A host's stream over a text, which may be slow or full.
class ByteStream final : public tv::ComObject<IStream> {
 public:
  HRESULT Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    if (onCall) onCall();
    *read = static_cast<std::uint32_t>(std::min<std::size_t>({count, bytesPerCall, bytes.size() - position}));
    // At the end this copies nothing and still returns S_OK, so a reader knows the end by a count
    // of zero.
    std::memcpy(buffer, bytes.data() + position, *read);
    position += *read;
    return S_OK;
  }
  HRESULT Write(const void* buffer, std::uint32_t count, std::uint32_t* written) override {
    if (onCall) onCall();
    *written = 0;
    // Judged by the whole count, even if bytesPerCall would take less: a write that doesn't fit
    // leaves nothing behind.
    if (bytes.size() + count > capacity) return E_OUTOFMEMORY;
    *written = static_cast<std::uint32_t>(std::min<std::size_t>(count, bytesPerCall));
    bytes.append(static_cast<const char*>(buffer), *written);
    return S_OK;
  }
  // To a place, or telling it.
  HRESULT Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* now) override {
    if (!canSeek) return E_NOTIMPL;
    // Origin 0 counts from the start, any other from the present position.
    position = static_cast<std::size_t>(offset) + (origin == 0 ? 0 : position);
    if (now) *now = position;
    return S_OK;
  }
  HRESULT SetSize(std::uint64_t) override { return E_NOTIMPL; }
  HRESULT CopyTo(IStream*, std::uint64_t, std::uint64_t*, std::uint64_t*) override { return E_NOTIMPL; }
  HRESULT Commit(std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Revert() override { return E_NOTIMPL; }
  HRESULT LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG*, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

  std::string bytes;
  std::size_t position = 0;
  std::size_t bytesPerCall = SIZE_MAX;
  std::size_t capacity = SIZE_MAX;
  bool canSeek = true;
  std::function<void()> onCall;  // of each read and write
};
