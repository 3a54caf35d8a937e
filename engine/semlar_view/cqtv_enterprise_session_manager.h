#pragma once

#include <tvplatform/dispatch_members.h>
#include <tvplatform/object.h>
#include <tvqe/enterprise_session.h>

#include <string>

#include "core/secret_text.h"

namespace tv {

// Holds a host's logon to the repository's server and the metadata session made with it. It logs on when one of them
// is first asked for. Failures are results only: who asks reports them.
class CQTVEnterpriseSessionManager
    : public ComObject<Dispatch<IQTVEnterpriseSessionManager>, ErrorInfoFor<IQTVEnterpriseSessionManager>> {
 public:
  HRESULT put_EnterpriseSession(IUnknown* session) override;
  HRESULT get_EnterpriseSession(IUnknown** session) override;
  HRESULT put_EnterpriseToken(BSTR token) override;
  HRESULT get_EnterpriseToken(BSTR* token) override;
  HRESULT put_ClientMode(VARIANT_BOOL mode) override;
  HRESULT get_State(VARIANT_BOOL* isConnected) override;
  HRESULT put_EnterpriseLogonInfo(BSTR userName, BSTR password, BSTR serverName, BSTR authenticationType) override;
  HRESULT put_MetaDataSession(IUnknown* session) override;
  HRESULT get_MetaDataSession(IUnknown** session) override;

 private:
  HRESULT logOn(ComPtr<IUnknown>& session) const;
  HRESULT logOnAsClient(ComPtr<IUnknown>& session) const;

  bool clientMode_ = false;
  ComPtr<IUnknown> enterpriseSession_;
  ComPtr<IUnknown> metadataSession_;
  SecretText token_;
  std::u16string userName_;
  SecretText password_;
  std::u16string serverName_;
  std::u16string authenticationType_;
};

}  // namespace tv
