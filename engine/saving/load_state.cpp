/*
 * Reads a saved session back, lists its objects by id as their records begin, and hands out the
 * objects for forward references once the session's whole record is read.
 */
#include "saving/load_state.h"

#include "session/cqe_session.h"

namespace tv {

void LoadState::read(RecordReader& reader) {
  const RecordHeader header = reader.beginRecord(session_.recordKind().tag);
  SavedRecord(*this, reader).load(session_, header);
  reader.endRecord();
  for (const auto& [id, take] : std::exchange(forwardReferences_, {})) take(objectForId(id).get());
}

void LoadState::add(Persistent& object, const RecordHeader& header) {
  objects_.push_back(&object);
  if (!header.matches(tag::databaseField)) held_.emplace_back(&object);
  const std::uint32_t id = header.saveId;
  // With groups of 64, id 130 goes to group 2, place 2. An object with id 0 can't be referred to
  // and isn't listed; places without an object stay null.
  if (id != 0) byId_[id / groupSize][id % groupSize] = &object;
  if (&object != &session_) object.put_IsOffline(VARIANT_TRUE);
}

Persistent* LoadState::find(std::uint32_t id) const {
  const auto group = byId_.find(id / groupSize);
  return group == byId_.end() ? nullptr : group->second[id % groupSize];
}

bool LoadState::isReadingPartOfConnection() const {
  const std::uint16_t kind = current_->recordKind().tag.id;
  return kind == tag::parameter.id || kind == tag::property.id;
}

ComPtr<IUnknown> LoadState::objectForId(std::uint32_t id) {
  Persistent* const object = find(id);
  if (!object || object == current_) throw QEException(E_UNEXPECTED);
  return ComPtr<IUnknown>(object);
}

}  // namespace tv
