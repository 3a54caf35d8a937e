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
  const std::lock_guard guard(liveStates().mutex);
  liveStates().numbers.erase(number());
}

SaveState* SaveState::find(std::uint64_t number) {
  const std::lock_guard guard(liveStates().mutex);
  return liveStates().numbers.contains(number) ? reinterpret_cast<SaveState*>(number) : nullptr;
}

void SaveState::add(Persistent& object) {
  if (idOf(&object) != 0) return;
  Persistent* const owner = object.savedWithin();
  if (owner) add(*owner);  // which may bring the object with it

  const auto [place, isNew] = entries_.try_emplace(&object);
  Entry& entry = place->second;
  if (entry.id != 0) return;
  // Objects that refer to each other in a circle, or too deep to be followed, can't be written.
  if (!isNew || depth_ == deepestRecord) throw QEException(E_UNEXPECTED);
  ++depth_;
  entry.object = ComPtr<Persistent>(&object);
  SavedRecord record(*this);
  object.keep(record);
  entry.id = ++lastId_;
  if (owner) entries_.at(owner).contents.push_back(&object);
  for (Persistent* const item : record.included_) add(*item);
  --depth_;
}

std::uint32_t SaveState::idOf(const Persistent* object) const {
  const auto found = entries_.find(object);
  return found == entries_.end() ? 0 : found->second.id;
}

std::uint32_t SaveState::idForReference(const Persistent& object) const {
  const auto found = entries_.find(&object);
  // Whoever reads the file meets the reference before the object.
  if (found == entries_.end() || !found->second.isWritten) throw QEException(E_UNEXPECTED);
  return found->second.id;
}

// A value may be any object, but only fields and parameters are saved as one.
std::uint32_t SaveState::idForObject(IUnknown* object) {
  return query<IQEField>(object) ? idForReference(*engineObjectPointer<Persistent>(object)) : 0;
}

std::vector<Persistent*> SaveState::contentsOf(const Persistent* owner, const PersistTag& kind,
                                               const std::vector<Persistent*>& items) const {
  std::vector<Persistent*> saved;
  std::ranges::copy_if(items, std::back_inserter(saved), [&](const Persistent* item) { return idOf(item) != 0; });
  const auto found = entries_.find(owner);
  if (found == entries_.end()) return saved;

  std::vector<Persistent*> own;
  std::ranges::copy_if(found->second.contents, std::back_inserter(own),
                       [&](const Persistent* item) { return item->recordKind().tag.id == kind.id; });
  if (saved.empty()) return own;
  if (own.size() <= saved.size()) return saved;
  const std::unordered_set<const Persistent*> listed(saved.begin(), saved.end());
  std::ranges::copy_if(own, std::back_inserter(saved), [&](const Persistent* item) { return !listed.contains(item); });
  return saved;
}

std::uint32_t SaveState::beginWriting(const Persistent& object) {
  const auto found = entries_.find(&object);
  if (found == entries_.end()) return 0;
  found->second.isWritten = true;
  return found->second.id;
}

void SaveState::write(RecordWriter& writer) {
  SavedRecord record(*this, writer);
  record.savePart(&session_);
  if (writer.isXml()) return;
  writer.beginRecord(tag::sessionEnd, 0, 0);
  writer.endRecord();
}

}  // namespace tv
