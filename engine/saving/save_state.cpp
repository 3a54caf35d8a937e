#include "saving/save_state.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "session/cqe_session.h"

namespace tv {
namespace {

struct LiveStates {
  std::mutex mutex;
  std::unordered_set<std::uint64_t> numbers;
};

LiveStates& liveStates() {
  static LiveStates states;
  return states;
}

}  // namespace

SaveState::SaveState(CQESession& session, bool savesCompleteTables)
    : session_(session), savesCompleteTables_(savesCompleteTables) {
  const std::lock_guard guard(liveStates().mutex);
  liveStates().numbers.insert(number());
}

SaveState::~SaveState() {
  for (const SaveEntry& entry : entries_) {
    SaveEntry** place = &entry.object->saveEntries_;
    while (*place != &entry) place = &(*place)->next;
    *place = entry.next;
  }
  const std::lock_guard guard(liveStates().mutex);
  liveStates().numbers.erase(number());
}

SaveState* SaveState::ofNumber(std::uint64_t number) {
  const std::lock_guard guard(liveStates().mutex);
  return liveStates().numbers.contains(number) ? reinterpret_cast<SaveState*>(number) : nullptr;
}

SaveEntry& SaveState::add(Persistent& object, bool isIncluded) {
  if (SaveEntry* const added = find(object); added && added->id != 0) return *added;
  SaveEntry* owner = nullptr;
  if (!isIncluded)
    if (Persistent* const container = object.savedWithin())
      owner = &add(*container);  // it may bring the object with it

  SaveEntry* const known = find(object);
  if (known && known->id != 0) return *known;
  // Objects that refer to each other in a circle, or too deep to be followed, can't be written.
  if (known || depth_ == mostTreeLevels) throw QEException(E_UNEXPECTED);
  ++depth_;
  SaveEntry& entry = entries_.emplace_back(SaveEntry{this, ComPtr<Persistent>(&object), object.saveEntries_});
  object.saveEntries_ = &entry;
  SavedRecord record(*this);
  object.keep(record);
  entry.id = ++lastId_;
  if (owner) owner->contents.push_back(&entry);
  for (Persistent* const item : record.included_) add(*item, true);
  --depth_;
  return entry;
}

SaveEntry* SaveState::find(const Persistent& object) const {
  SaveEntry* entry = object.saveEntries_;
  while (entry && entry->save != this) entry = entry->next;
  return entry;
}

std::uint32_t SaveState::idOf(const Persistent& object) {
  const SaveEntry* const entry = find(object);
  return entry ? entry->id : 0;
}

std::uint32_t SaveState::idForReference(const Persistent& object) {
  const SaveEntry* const entry = find(object);
  // Whoever reads the file meets the reference before the object.
  if (!entry || !entry->isWritten) throw QEException(E_UNEXPECTED);
  return entry->id;
}

// A value may be any object, but only fields and parameters are saved as one.
std::uint32_t SaveState::idForObject(IUnknown* object) {
  return query<IQEField>(object) ? idForReference(*persistentOf(object)) : 0;
}

std::vector<SaveEntry*> SaveState::contentsOf(const SaveEntry* owner, const PersistTag& kind,
                                              const std::vector<Persistent*>& items) {
  std::vector<SaveEntry*> saved;
  saved.reserve(items.size());
  for (const Persistent* const item : items)
    if (SaveEntry* const entry = find(*item)) saved.push_back(entry);
  if (!owner) return saved;

  const auto isOfKind = [&](const SaveEntry* entry) { return entry->object->recordKind().tag.id == kind.id; };
  if (std::ranges::count_if(owner->contents, isOfKind) <= std::ssize(saved)) return saved;
  const std::unordered_set<const SaveEntry*> listed(saved.begin(), saved.end());
  std::ranges::copy_if(owner->contents, std::back_inserter(saved),
                       [&](const SaveEntry* entry) { return isOfKind(entry) && !listed.contains(entry); });
  return saved;
}

void SaveState::write(RecordWriter& writer) {
  SavedRecord record(*this, writer);
  record.savePart(&session_);
  if (writer.isXml()) return;
  writer.beginRecord(tag::sessionEnd, 0, 0);
  writer.endRecord();
}

}  // namespace tv
