#pragma once

#include <deque>
#include <vector>

#include "saving/saved_record.h"

namespace tv {

// An object that takes part in a save.
struct SaveEntry {
  const class SaveState* save;
  ComPtr<Persistent> object;
  SaveEntry* next;       // of the same object, for another save
  std::uint32_t id = 0;  // 0 until all is added that it refers to
  bool isWritten = false;
  std::vector<SaveEntry*> contents{};  // that belong into its record, listed there or not
};

// The objects that take part in one save, each with the id by which others refer to it. What an object refers to has a
// smaller id than the object itself.
class SaveState final : public ObjectIds {
 public:
  SaveState(CQESession& session, bool savesCompleteTables);
  ~SaveState() override;
  SaveState(const SaveState&) = delete;
  SaveState& operator=(const SaveState&) = delete;

  // The state that a host's call names. Anyone may call with any number: null for one that isn't a save's.
  static SaveState* ofNumber(std::uint64_t number);
  std::uint64_t number() const { return reinterpret_cast<std::uintptr_t>(this); }

  CQESession& session() const { return session_; }
  bool savesCompleteTables() const { return savesCompleteTables_; }

  // Takes the object into the save, behind all that it refers to. What an object includes stands in its lists anyway.
  SaveEntry& add(Persistent& object, bool isIncluded = false);
  SaveEntry* find(const Persistent& object) const;  // null for one that takes no part
  std::uint32_t idOf(const Persistent& object);
  std::uint32_t idForReference(const Persistent& object);
  void write(RecordWriter& writer);

  // For values that are objects.
  std::uint32_t idForObject(IUnknown* object) override;

 private:
  friend class SavedRecord;

  // Those of the items that take part, then further ones of the kind: a table may have lost a field that a query needs.
  std::vector<SaveEntry*> contentsOf(const SaveEntry* owner, const PersistTag& kind,
                                     const std::vector<Persistent*>& items);

  CQESession& session_;
  const bool savesCompleteTables_;
  std::deque<SaveEntry> entries_;
  std::uint32_t lastId_ = 0;
  int depth_ = 0;
};

}  // namespace tv
