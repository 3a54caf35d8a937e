#pragma once

#include <tvqe/explorer.h>
#include <tvqe/range_value.h>
#include <tvqe/report_engine.h>
#include <tvqe/saving.h>
#include <tvqe/server_functions.h>

// Where the host runs, as it says in the session's property "Runtime Location". On a client, a saved connection to a
// Semlar View loads also while the repository is away.
enum QERuntimeLocationEnum : std::int32_t {
  QERuntimeLocation_Unknown = 0,
  QERuntimeLocation_Client = 1,
  QERuntimeLocation_Server = 2,
};

// Where a host begins: create "QueryEngine.QESession". Everything else is made by a session, keeps it
// alive, and reports its errors in the session's language. A session is used on one thread at a time, with
// all that it made; others may use sessions of their own meanwhile.
struct IQESession : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E8605D-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_LanguageCode(BSTR* code) = 0;
  virtual HRESULT put_LanguageCode(BSTR code) = 0;
  virtual HRESULT get_Connections(IQEConnections** connections) = 0;
  virtual HRESULT get_Properties(IQEProperties** properties) = 0;
  virtual HRESULT get_DatabaseExplorer(IQEExplorer** explorer) = 0;
  virtual HRESULT FindMatchingConnection(IQEConnection* connection, QEMatchConnectionOptionEnum options,
                                         IQEConnection** match) = 0;
  virtual HRESULT CreateConnection(IQEConnection** connection) = 0;
  virtual HRESULT CreateProperty(IQEProperty** property) = 0;
  virtual HRESULT CreateRangeValue(IQERangeValue** range) = 0;
  virtual HRESULT CreateSummaryField(IQESummaryField** field) = 0;
  virtual HRESULT CreateQueryInfo(IQEQueryInfo** query) = 0;
  virtual HRESULT CreateRangeInfoNode(IQERangeInfoNode** node) = 0;
  virtual HRESULT CreateJoinNode(IQEJoinNode** node) = 0;
  virtual HRESULT CreateLinkNode(IQELinkNode** node) = 0;
  virtual HRESULT CreateLink(IQELink** link) = 0;
  virtual HRESULT CreateSessionSaver(IQESessionSaver** saver) = 0;
  virtual HRESULT CreateSessionLoader(IQESessionLoader** loader) = 0;
  virtual HRESULT CreateParameterValue(IQEParameterValue** value) = 0;
  virtual HRESULT LoadRowset(VARIANT data, QESaveFormatEnum format, IQERowset** rowset) = 0;  // not XML in memory
  virtual HRESULT get_Errors(IQEErrors** errors) = 0;
  virtual HRESULT NewDatabaseDllInstalled() = 0;
  virtual HRESULT CreateParameterValues(IQEParameterValues** values) = 0;
  virtual HRESULT CreateSemlarViewConnection(BSTR infoObjectId, IQEConnection** connection) = 0;
  virtual HRESULT put_EnterpriseSessionManager(IUnknown* manager) = 0;
  virtual HRESULT CreateConnections(IQEConnections** connections) = 0;
  virtual HRESULT CreateClientBindingInfo(std::int64_t bufferLocation, std::int32_t bufferSize, BSTR fieldName,
                                          IQEClientBindingInfo** info) = 0;
  virtual HRESULT CreateTopNInfo(IQETopNInfo** info) = 0;
  virtual HRESULT CreateParameters(IQEParameters** parameters) = 0;

  using Members =
      tv::Members<&IQESession::get_LanguageCode, &IQESession::put_LanguageCode, &IQESession::get_Connections,
                  &IQESession::get_Properties, &IQESession::get_DatabaseExplorer, tv::optional(1),
                  &IQESession::FindMatchingConnection, &IQESession::CreateConnection, &IQESession::CreateProperty,
                  &IQESession::CreateRangeValue, &IQESession::CreateSummaryField, &IQESession::CreateQueryInfo,
                  &IQESession::CreateRangeInfoNode, &IQESession::CreateJoinNode, &IQESession::CreateLinkNode,
                  &IQESession::CreateLink, &IQESession::CreateSessionSaver, &IQESession::CreateSessionLoader,
                  &IQESession::CreateParameterValue, &IQESession::LoadRowset, &IQESession::get_Errors,
                  &IQESession::NewDatabaseDllInstalled, &IQESession::CreateParameterValues,
                  &IQESession::CreateSemlarViewConnection, &IQESession::put_EnterpriseSessionManager,
                  &IQESession::CreateConnections, &IQESession::CreateClientBindingInfo, &IQESession::CreateTopNInfo,
                  &IQESession::CreateParameters>;
};
