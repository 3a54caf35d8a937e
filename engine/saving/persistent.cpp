/*
 * Puts an object into a running save when the host asks for it, and keeps the object's offline
 * mark.
 */
#include "core/persistent.h"

#include "saving/save_state.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT Persistent::PrepareToSave(std::uint64_t saveState) {
  SaveState* const state = SaveState::ofNumber(saveState);
  // The number comes from the host, so one that names no running save gives an error code.
  // Exceptions become results below because none may leave a COM method.
  if (!state) return E_UNEXPECTED;
  try {
    state->add(*this);
    return S_OK;
  } catch (const QEException& exception) {
    return ReportQEException(state->session().session(), exception);
  } catch (...) {
    return resultOfException();
  }
}

// Savers write records themselves: a host has no place for one.
HRESULT Persistent::SaveObject(std::uint64_t) { return E_UNEXPECTED; }

HRESULT Persistent::get_IsOffline(VARIANT_BOOL* isOffline) { return assignOut(isOffline, isOffline_); }

HRESULT Persistent::put_IsOffline(VARIANT_BOOL isOffline) {
  isOffline_ = isOffline != VARIANT_FALSE;
  return S_OK;
}

}  // namespace tv
