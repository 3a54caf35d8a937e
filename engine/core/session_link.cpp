/*
 * Guards a session's language and latest error with one lock, and its weak links with the
 * anchor's.
 */
#include "core/session_link.h"

#include <tvqe/session.h>

namespace tv {

std::u16string SessionContext::getLanguageCode() const {
  const std::lock_guard guard(reportLock_);
  return languageCode_;
}

void SessionContext::setLanguageCode(std::u16string_view code) {
  const std::lock_guard guard(reportLock_);
  languageCode_ = code;
}

ComPtr<IQEErrors> SessionContext::lastError() const {
  const std::lock_guard guard(reportLock_);
  return lastError_;
}

void SessionContext::setLastError(ComPtr<IQEErrors> error) {
  const std::lock_guard guard(reportLock_);
  // The former error leaves in the parameter, which outlives the guard, so it is released outside
  // the lock.
  std::swap(lastError_, error);
}

void SessionContext::forget() {
  const std::lock_guard guard(anchor_->lock);
  anchor_->session = nullptr;
}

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
  // The reference is taken under the anchor's lock, so forget can't clear the pointer halfway
  // through.
  return SessionRef(anchor_->session);
}

}  // namespace tv
