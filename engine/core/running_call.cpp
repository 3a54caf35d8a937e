#include "core/running_call.h"

#include "core/errors.h"
#include "core/messages.h"

namespace tv {

thread_local constinit const RunningCall* RunningCall::innermost_ = nullptr;

bool RunningCall::find(const void* object) {
  for (const RunningCall* call = innermost_; call; call = call->outer_)
    if (object && call->object_ == object) return true;
  return false;
}

void RunningCall::refuse() { throw QEException(QE_E_BUSY, message::objectIsBusy); }

}  // namespace tv
