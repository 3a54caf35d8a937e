#pragma once

#include <tvqe/saving.h>

namespace tv {

class SavedRecord;
struct RecordKind;

// What stands in a record of its own when it is saved. Both functions are defined in saving/.
class SavedPart {
 public:
  virtual RecordKind recordKind() const = 0;
  // Names everything that the record holds, in its order; see saving/saved_record.h.
  virtual void keep(SavedRecord& record) = 0;

 protected:
  ~SavedPart() = default;
};

// Put into a class's list of interfaces, lets hosts save its objects and other objects refer to them.
class Persistent : public IQEPersist, public SavedPart {
 public:
  HRESULT PrepareToSave(std::uint64_t saveState) override;
  HRESULT SaveObject(std::uint64_t saveState) override;
  HRESULT get_IsOffline(VARIANT_BOOL* isOffline) override;
  HRESULT put_IsOffline(VARIANT_BOOL isOffline) override;

  // The object in whose record this one stands; null for what stands wherever it is used.
  virtual Persistent* savedWithin() { return nullptr; }

 protected:
  bool isOffline_ = false;  // described by a file or by hand, not by the source
};

}  // namespace tv
