/*
 * Keeps a separate chain of running calls per thread and throws the busy error.
 */
#include "core/running_call.h"

#include "core/errors.h"
#include "core/messages.h"

namespace tv {

thread_local constinit const RunningCall* RunningCall::innermost_ = nullptr;

void RunningCall::refuse() { throw QEException(QE_E_BUSY, message::objectIsBusy); }

}  // namespace tv
