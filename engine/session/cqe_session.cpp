#include "session/cqe_session.h"

#include "core/cqe_errors.h"
#include "core/cqe_range_value.h"

namespace tv {

CQESession::CQESession() : EngineObject(SessionLink::weak(this)) {}

CQESession::~CQESession() { SetErrorInfo(0, nullptr); }

std::uint32_t CQESession::Release() {
  {
    // Weak links take their references under this lock, so none is taken once the last one goes.
    const std::lock_guard guard(anchor_->lock);
    if (references_ > 1) return --references_;
    anchor_->session = nullptr;
  }
  return EngineObject::Release();
}

HRESULT CQESession::put_LanguageCode(BSTR code) {
  if (!code) return report(E_POINTER);
  return method([&] { languageCode_ = view(code); });
}

HRESULT CQESession::get_Properties(IQEProperties** properties) {
  return create(properties, [&] {
    if (!properties_) properties_ = make<CQEProperties>(sessionLink(), CollectionSettings{});
    return properties_;
  });
}

HRESULT CQESession::CreateProperty(IQEProperty** property) {
  return create(property, [&] { return make<CQEProperty>(sessionLink()); });
}

HRESULT CQESession::CreateRangeValue(IQERangeValue** range) {
  return create(range, [&] { return make<CQERangeValue>(sessionLink()); });
}

HRESULT CQESession::get_Errors(IQEErrors** errors) {
  return create(errors, [&] {
    if (const auto last = lastError()) return last;
    return ComPtr<IQEErrors>(CQEErrors::create(session(), S_OK, {}));
  });
}

}  // namespace tv
