#pragma once

#include <tvplatform/unknown.h>
#include <tvqe/errors.h>

#include <memory>
#include <mutex>
#include <string>

struct IQESession;

namespace tv {

class SessionContext;

// Outlives its session, and says whether the session is still there.
struct SessionAnchor {
  std::mutex lock;
  SessionContext* session = nullptr;
};

// What every object needs of its session.
class SessionContext {
 public:
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
  virtual IQESession* sessionInterface() = 0;

  // Driver threads report errors, too, and do so in the session's language.
  std::u16string getLanguageCode() const;
  void setLanguageCode(std::u16string_view code);
  // The latest error reported with this session.
  ComPtr<IQEErrors> lastError() const;
  void setLastError(ComPtr<IQEErrors> error);

 protected:
  SessionContext() : anchor_(std::make_shared<SessionAnchor>()) { anchor_->session = this; }
  ~SessionContext() { forget(); }
  // From now on nobody finds the session by a weak link.
  void forget();

  const std::shared_ptr<SessionAnchor> anchor_;

 private:
  friend class SessionLink;
  mutable std::mutex reportLock_;
  std::u16string languageCode_ = u"en";
  ComPtr<IQEErrors> lastError_;
};

// A session held for the time of a scope; null when there is none.
using SessionRef = ComPtr<SessionContext>;

// An object's tie to its session. A counted link keeps the session alive; a weak one, of objects
// that the session itself keeps, ends with it.
class SessionLink {
 public:
  SessionLink() = default;
  static SessionLink counted(SessionContext* session);
  static SessionLink weak(SessionContext* session);

  SessionRef lock() const;

 private:
  SessionRef counted_;
  std::shared_ptr<SessionAnchor> anchor_;
};

}  // namespace tv
