#include "semlar_view/cqtv_enterprise_session_manager.h"

#include <tvplatform/values.h>
#include <tvqe/repository.h>

#include "core/errors.h"
#include "core/object_base.h"
#include "core/report_objects.h"

namespace tv {

namespace {

constexpr std::u16string_view nativeAuthentication = u"Enterprise";  // where the host names none

template <class Body>
HRESULT method(Body body) {
  try {
    return body();
  } catch (...) {
    return resultOfException();
  }
}

}  // namespace

HRESULT CQTVEnterpriseSessionManager::put_EnterpriseSession(IUnknown* session) {
  metadataSession_.reset();
  enterpriseSession_ = ComPtr<IUnknown>(session);
  return S_OK;
}

HRESULT CQTVEnterpriseSessionManager::get_EnterpriseSession(IUnknown** session) {
  if (!session) return E_POINTER;
  *session = nullptr;
  return method([&] {
    if (!enterpriseSession_) {
      ComPtr<IUnknown> created;
      const HRESULT result = logOn(created);
      if (FAILED(result) || result == S_FALSE) return result;
      if (!created) return E_FAIL;
      enterpriseSession_ = std::move(created);
    }
    return assignOut(session, enterpriseSession_);
  });
}

HRESULT CQTVEnterpriseSessionManager::logOn(ComPtr<IUnknown>& session) const {
  const auto server = createReportObject<IServerSessionManager>();
  if (!token_.view().empty()) return server->LogonWithToken(Bstr(token_.view()).get(), session.put());
  const std::u16string_view authentication = authenticationType_.empty() ? nativeAuthentication : authenticationType_;
  const HRESULT result = server->Logon(Bstr(userName_).get(), Bstr(password_.view()).get(), Bstr(serverName_).get(),
                                       Bstr(authentication).get(), session.put());
  return FAILED(result) ? logOnAsClient(session) : result;
}

HRESULT CQTVEnterpriseSessionManager::logOnAsClient(ComPtr<IUnknown>& session) const {
  if (!clientMode_) return E_FAIL;
  constexpr std::int32_t hasNoSession = 2;
  ComPtr<IClientLogon> client;
  CoCreateInstance(IClientLogon::classId, nullptr, IClientLogon::iid, client.putVoid());
  if (!client) return S_OK;
  std::int32_t status = 0;
  client->GetStatus(0, &status);
  if (status == hasNoSession) return S_FALSE;
  ComPtr<IUnknown> found;
  const HRESULT result = client->GetSession(found.put());
  if (SUCCEEDED(result)) session = query<IEnterpriseSession>(found);
  return result;
}

HRESULT CQTVEnterpriseSessionManager::put_EnterpriseToken(BSTR token) {
  return method([&] {
    token_ = SecretText(view(token));
    return S_OK;
  });
}

HRESULT CQTVEnterpriseSessionManager::get_EnterpriseToken(BSTR* token) {
  if (!token) return E_POINTER;
  *token = nullptr;
  return method([&] {
    if (token_.view().empty() && enterpriseSession_) {
      const auto session = query<IEnterpriseSession>(enterpriseSession_);
      if (!session) return E_UNEXPECTED;
      ComPtr<ITokenSource> source;
      Bstr text;
      session->GetTokenSource(source.put());
      if (source && SUCCEEDED(source->GetToken(text.put()))) token_ = SecretText(text.view());
    }
    return assignOut(token, token_.view());
  });
}

HRESULT CQTVEnterpriseSessionManager::put_ClientMode(VARIANT_BOOL mode) {
  clientMode_ = mode == VARIANT_TRUE;
  return S_OK;
}

HRESULT CQTVEnterpriseSessionManager::get_State(VARIANT_BOOL* isConnected) {
  return assignOut(isConnected, enterpriseSession_ != nullptr);
}

HRESULT CQTVEnterpriseSessionManager::put_EnterpriseLogonInfo(BSTR userName, BSTR password, BSTR serverName,
                                                              BSTR authenticationType) {
  return method([&] {
    userName_ = view(userName);
    password_ = SecretText(view(password));
    serverName_ = view(serverName);
    authenticationType_ = view(authenticationType);
    return S_OK;
  });
}

HRESULT CQTVEnterpriseSessionManager::put_MetaDataSession(IUnknown* session) {
  metadataSession_ = ComPtr<IUnknown>(session);
  return S_OK;
}

HRESULT CQTVEnterpriseSessionManager::get_MetaDataSession(IUnknown** session) {
  if (!session) return E_POINTER;
  *session = nullptr;
  return method([&] {
    if (!metadataSession_) {
      ComPtr<IUnknown> logon;
      const HRESULT logonResult = get_EnterpriseSession(logon.put());
      if (logonResult != S_OK) return logonResult;  // without a logon there is no metadata session either
      ComPtr<IUnknown> created;
      const auto service = createReportObject<IMetaDataService>();
      const HRESULT result = service->CreateMetaDataSession(query<IEnterpriseSession>(logon).get(), created.put());
      if (FAILED(result)) return result;
      if (!created) return E_FAIL;
      if (logon != enterpriseSession_) return get_MetaDataSession(session);  // the host has given another one meanwhile
      metadataSession_ = std::move(created);
    }
    return assignOut(session, metadataSession_);
  });
}

}  // namespace tv
