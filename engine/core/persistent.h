#pragma once

#include <tvqe/saving.h>

#include <cstdint>

namespace tv {

class Persistent;
class SavedRecord;
struct RecordKind;

// What stands in a record of its own when it is saved. Both functions are defined in saving/.
class SavedPart {
 public:
  virtual RecordKind recordKind() const = 0;
  // Names everything that the record holds, in its order; see saving/saved_record.h.
  virtual void keep(SavedRecord& record) = 0;
  // Null for what nobody can refer to.
  virtual Persistent* persistent() { return nullptr; }

 protected:
  ~SavedPart() = default;
};

// Put into a class's list of interfaces, lets hosts save its objects and other objects refer to them.
class Persistent : public IQEPersist, public SavedPart {
 public:
  // Only the engine asks for this one, to tell its own objects from those of hosts.
  static constexpr GUID iid = tv::guid("5D0A3C5A-6E0E-4B57-9E0B-1B6B6D3F7C21");
  using Parent = IQEPersist;

  HRESULT PrepareToSave(std::uint64_t saveState) override;
  HRESULT SaveObject(std::uint64_t saveState) override;
  HRESULT get_IsOffline(VARIANT_BOOL* isOffline) override;
  HRESULT put_IsOffline(VARIANT_BOOL isOffline) override;

  Persistent* persistent() final { return this; }
  // The object in whose record this one stands; null for what stands wherever it is used.
  virtual Persistent* savedWithin() { return nullptr; }

 protected:
  friend class SaveState;

  // The latest save that took the object in, and under which id.
  std::uint32_t saveNumber_ = 0;
  std::uint32_t saveId_ = 0;
  bool isOffline_ = false;  // described by a file or by hand, not by the source
};

// Null for a host's object, or one that isn't saved. The plain pointer is good for as long as the caller's own.
inline Persistent* persistentOf(IUnknown* object) { return query<Persistent>(object).get(); }

}  // namespace tv
