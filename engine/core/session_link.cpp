#include "core/session_link.h"

#include <tvqe/session.h>

namespace tv {

ComPtr<IQEErrors> SessionContext::lastError() const {
  const std::lock_guard guard(lastErrorLock_);
  return lastError_;
}

void SessionContext::setLastError(ComPtr<IQEErrors> error) {
  const std::lock_guard guard(lastErrorLock_);
  std::swap(lastError_, error);
}

void SessionContext::forget() {
  const std::lock_guard guard(anchor_->lock);
  anchor_->session = nullptr;
}

SessionRef::SessionRef(SessionContext* session)
    : session_(session), reference_(session ? session->sessionInterface() : nullptr) {}

SessionLink SessionLink::counted(SessionContext* session) {
  SessionLink link;
  link.counted_ = SessionRef(session);
  return link;
}

SessionLink SessionLink::weak(SessionContext* session) {
  SessionLink link;
  if (session) link.anchor_ = session->anchor_;
  return link;
}

SessionRef SessionLink::lock() const {
  if (!anchor_) return counted_;
  const std::lock_guard guard(anchor_->lock);
  return SessionRef(anchor_->session);
}

}  // namespace tv
