#include "saving/cqe_session_loader.h"

#include "archive/saved_data.h"
#include "core/collection.h"
#include "core/messages.h"
#include "core/running_call.h"
#include "session/cqe_session.h"

namespace tv {

using CQEObjects = QEObjectCollection<IQEObjects, IQEBase>;

HRESULT CQESession::CreateSessionLoader(IQESessionLoader** loader) {
  return answer(loader, [&] { return make<CQESessionLoader>(SessionLink::counted(this)); });
}

HRESULT CQESessionLoader::Load(QESaveFormatEnum format) {
  if (state_) return report(QE_E_BUSY, message::loadInProgress);
  const HRESULT result = method([&] {
    RunningCall::refuseWithin(this);
    const RunningCall loading(this);
    LoadedArchive archive(format, {.fileName = fileName_, .stream = stream_.get()});
    state_.emplace(static_cast<CQESession&>(*session().get()));
    readSavedData([&] { state_->read(archive.reader()); });
  });
  // Nothing else holds what was read before a failure.
  if (FAILED(result)) state_.reset();
  return result;
}

HRESULT CQESessionLoader::LoadFinished() {
  return method([&] {
    RunningCall::refuseWithin(this);
    state_.reset();
  });
}

HRESULT CQESessionLoader::GetObjectForSaveID(std::int32_t saveId, IUnknown** object) {
  if (!object) return report(E_POINTER);
  IUnknown* const found = state_ ? state_->find(static_cast<std::uint32_t>(saveId)) : nullptr;
  return found ? assignOut(object, ComPtr<IUnknown>(found)) : report(E_FAIL);
}

HRESULT CQESessionLoader::get_PersistedObjects(IQEObjects** objects) {
  if (objects && !state_) return report(E_FAIL);
  return answer(objects, [&] {
    const auto list = make<CQEObjects>(sessionLink());
    for (const auto& object : state_->objects()) list->addObject(query<IQEBase>(object).get());
    return list;
  });
}

}  // namespace tv
