#include "saving/load_state.h"

#include "session/cqe_session.h"

namespace tv {

void LoadState::read(RecordReader& reader) {
  const RecordHeader header = reader.beginRecord(session_.recordKind().tag);
  SavedRecord(*this, reader).load(session_, header);
  reader.endRecord();
}

void LoadState::add(Persistent& object, std::uint32_t id) {
  objects_.emplace_back(&object);
  if (id != 0) byId_[id] = &object;
  if (&object != &session_) object.put_IsOffline(VARIANT_TRUE);
}

IUnknown* LoadState::find(std::uint32_t id) const {
  const auto found = byId_.find(id);
  return found == byId_.end() ? nullptr : found->second;
}

ComPtr<IUnknown> LoadState::objectForId(std::uint32_t id) {
  const auto found = byId_.find(id);
  if (found == byId_.end() || found->second == current_) throw QEException(E_UNEXPECTED);
  return ComPtr<IUnknown>(found->second);
}

}  // namespace tv
