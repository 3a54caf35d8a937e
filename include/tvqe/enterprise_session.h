#pragma once

#include <tvplatform/dispatch.h>

// Holds the logon to the repository's server, which Semlar Views need and drivers get. Create
// "QueryEngine.QTVEnterpriseSessionManager" and hand it to IQESession::put_EnterpriseSessionManager.
//
// Give it a logon that is made already (put_EnterpriseSession, an IEnterpriseSession of repository.h), a token, or a
// user and a password (put_EnterpriseLogonInfo). With a token or a password it logs on when that is first needed,
// through the IServerSessionManager that the host has registered. A token goes before a password, and neither is looked
// at while there is a logon: for another user, put a null session first, or hand over a new manager.
struct IQTVEnterpriseSessionManager : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("7034B69A-1077-4A22-A4E2-E550412599E7");

  virtual HRESULT put_EnterpriseSession(IUnknown* session) = 0;
  virtual HRESULT get_EnterpriseSession(IUnknown** session) = 0;
  virtual HRESULT put_EnterpriseToken(BSTR token) = 0;
  virtual HRESULT get_EnterpriseToken(BSTR* token) = 0;
  virtual HRESULT put_ClientMode(VARIANT_BOOL mode) = 0;     // true: when the password fails, IClientLogon is asked
  virtual HRESULT get_State(VARIANT_BOOL* isConnected) = 0;  // never logs on
  virtual HRESULT put_EnterpriseLogonInfo(BSTR userName, BSTR password, BSTR serverName, BSTR authenticationType) = 0;
  virtual HRESULT put_MetaDataSession(IUnknown* session) = 0;
  virtual HRESULT get_MetaDataSession(IUnknown** session) = 0;

  using Members = tv::Members<
      &IQTVEnterpriseSessionManager::put_EnterpriseSession, &IQTVEnterpriseSessionManager::get_EnterpriseSession,
      &IQTVEnterpriseSessionManager::put_EnterpriseToken, &IQTVEnterpriseSessionManager::get_EnterpriseToken,
      &IQTVEnterpriseSessionManager::put_ClientMode, &IQTVEnterpriseSessionManager::get_State,
      &IQTVEnterpriseSessionManager::put_EnterpriseLogonInfo, &IQTVEnterpriseSessionManager::put_MetaDataSession,
      &IQTVEnterpriseSessionManager::get_MetaDataSession>;
};
