#pragma once

#include <tvqe/session.h>

#include "core/cqe_properties.h"
#include "core/object_base.h"

namespace tv {

class CQESession : public SessionContext, public EngineObject<IQESession> {
 public:
  CQESession();
  ~CQESession() override;

  std::uint32_t Release() override;

  HRESULT get_LanguageCode(BSTR* code) override { return getter(code, languageCode_); }
  HRESULT put_LanguageCode(BSTR code) override;
  HRESULT get_Properties(IQEProperties** properties) override;
  HRESULT CreateProperty(IQEProperty** property) override;
  HRESULT CreateRangeValue(IQERangeValue** range) override;
  HRESULT get_Errors(IQEErrors** errors) override;

  // What these make or need is not part of the engine yet.
  HRESULT get_Connections(IQEConnections**) override { return report(E_NOTIMPL); }
  HRESULT get_DatabaseExplorer(IQEExplorer**) override { return report(E_NOTIMPL); }
  HRESULT FindMatchingConnection(IQEConnection*, QEMatchConnectionOptionEnum, IQEConnection**) override {
    return report(E_NOTIMPL);
  }
  HRESULT CreateConnection(IQEConnection**) override { return report(E_NOTIMPL); }
  HRESULT CreateSummaryField(IQESummaryField**) override { return report(E_NOTIMPL); }
  HRESULT CreateQueryInfo(IQEQueryInfo**) override { return report(E_NOTIMPL); }
  HRESULT CreateRangeInfoNode(IQERangeInfoNode**) override { return report(E_NOTIMPL); }
  HRESULT CreateJoinNode(IQEJoinNode**) override { return report(E_NOTIMPL); }
  HRESULT CreateLinkNode(IQELinkNode**) override { return report(E_NOTIMPL); }
  HRESULT CreateLink(IQELink**) override { return report(E_NOTIMPL); }
  HRESULT CreateSessionSaver(IQESessionSaver**) override { return report(E_NOTIMPL); }
  HRESULT CreateSessionLoader(IQESessionLoader**) override { return report(E_NOTIMPL); }
  HRESULT CreateParameterValue(IQEParameterValue**) override { return report(E_NOTIMPL); }
  HRESULT LoadRowset(VARIANT, QESaveFormatEnum, IQERowset**) override { return report(E_NOTIMPL); }
  HRESULT NewDatabaseDllInstalled() override { return report(E_NOTIMPL); }
  HRESULT CreateParameterValues(IQEParameterValues**) override { return report(E_NOTIMPL); }
  HRESULT CreateSemlarViewConnection(BSTR, IQEConnection**) override { return report(E_NOTIMPL); }
  HRESULT put_EnterpriseSessionManager(IUnknown*) override { return report(E_NOTIMPL); }
  HRESULT CreateConnections(IQEConnections**) override { return report(E_NOTIMPL); }
  HRESULT CreateClientBindingInfo(std::int64_t, std::int32_t, BSTR, IQEClientBindingInfo**) override {
    return report(E_NOTIMPL);
  }
  HRESULT CreateTopNInfo(IQETopNInfo**) override { return report(E_NOTIMPL); }
  HRESULT CreateParameters(IQEParameters**) override { return report(E_NOTIMPL); }

  IQESession* sessionInterface() override { return this; }

 private:
  // Hands out what `create` makes. The null out pointer is reported.
  template <class Interface, class Create>
  HRESULT create(Interface** out, Create&& create) {
    if (!out) return report(E_POINTER);
    *out = nullptr;
    return method([&] { return assignOut(out, create()); });
  }

  ComPtr<CQEProperties> properties_;
};

}  // namespace tv
