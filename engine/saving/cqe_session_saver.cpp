#include "saving/cqe_session_saver.h"

#include "archive/saved_data.h"
#include "core/messages.h"
#include "core/running_call.h"
#include "core/variants.h"
#include "query/cqe_query_info.h"
#include "query/query_walks.h"
#include "query/same_tables.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

void addObject(SaveState& state, const VARIANT& value) {
  IUnknown* const object = VariantGetInterface(value);
  if (auto* const own = persistentOf(object)) {
    state.add(*own);
    return;
  }
  // An object of a host may stand for some of the engine's.
  const auto foreign = query<IQEPersist>(object);
  if (!foreign) failToPersist();
  ThrowIfFailed(foreign->PrepareToSave(state.number()));
}

// Whichever of the objects refer to a table, it is saved as one.
void uniteSameTables(SaveState& state, const SafeArrayElements& objects) {
  std::vector<QueryTables> queries;
  UniqueObjects<IQETable> others;
  for (const VARIANT& value : objects) {
    IUnknown* const object = VariantGetInterface(value);
    if (auto* const info = engineObjectPointer<CQEQueryInfo>(object)) queries.push_back(referredTables(info->parts()));
    AddFieldTables(query<IQEField>(object).get(), others);
    others.add(query<IQETable>(object));
  }
  queries.push_back({others.objects(), make<CQELinks>(state.session().sessionLink())});
  state.uniteSameTables(queries);
}

void addObjects(SaveState& state, const VARIANT& objects) {
  if (VariantIsInterface(objects)) return addObject(state, objects);
  if (!VariantIsArray(objects) || !VariantGetArray(objects)) throw QEException(E_INVALIDARG);
  const SafeArrayElements elements(VariantGetArray(objects));
  uniteSameTables(state, elements);
  for (const VARIANT& object : elements) addObject(state, object);
}

}  // namespace

HRESULT CQESession::CreateSessionSaver(IQESessionSaver** saver) {
  return answer(saver, [&] { return make<CQESessionSaver>(SessionLink::counted(this)); });
}

HRESULT CQESessionSaver::Save(VARIANT objects, QESaveFormatEnum format, QESaveOptionEnum options) {
  if (state_) return report(QE_E_SAVE_IN_PROGRESS, message::saveInProgress);
  return method([&] {
    RunningCall::refuseWithin(this);
    const RunningCall saving(this);
    auto& session = static_cast<CQESession&>(*this->session().get());
    const RunningCall savingSession(&session);  // its pending logons wait meanwhile
    saveArchive(format, {.fileName = fileName_, .stream = stream_.get()}, session.temporaryPath(),
                [&](RecordWriter& writer) {
                  state_.emplace(session, (options & QESave_CompleteTableInfo) != 0);
                  explainFailure(message::objectNotPersistable, {E_UNEXPECTED, E_INVALIDARG, DISP_E_OVERFLOW}, [&] {
                    addObjects(*state_, objects);
                    state_->write(writer);
                  });
                });
  });
}

HRESULT CQESessionSaver::SaveFinished() {
  return method([&] {
    RunningCall::refuseWithin(this);
    state_.reset();
  });
}

HRESULT CQESessionSaver::GetSaveIDForObject(IUnknown* object, std::int32_t* saveId) {
  if (!object || !saveId) return report(E_POINTER);
  if (!state_) return report(E_FAIL);
  const auto* const persistent = persistentOf(object);
  if (!persistent) return report(QE_E_CANNOT_PERSIST, message::objectNotPersistable);
  const std::uint32_t id = state_->idOf(*persistent);
  if (id == 0) return report(QE_E_OBJECT_NOT_SAVED, message::objectNotSaved);
  *saveId = static_cast<std::int32_t>(id);
  return S_OK;
}

}  // namespace tv
