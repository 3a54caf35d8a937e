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
// alive, and reports its errors to it. A session is used on one thread at a time, with all that it made; other
// threads may use sessions of their own meanwhile.
struct IQESession : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E8605D-329E-11D4-AAA2-00902741F1FC");

  // A tag such as "en-US", which drivers get. The engine's own messages exist in English only.
  virtual HRESULT get_LanguageCode(BSTR* code) = 0;
  virtual HRESULT put_LanguageCode(BSTR code) = 0;
  virtual HRESULT get_Connections(IQEConnections** connections) = 0;
  // Settings. Among them are "DLL Search Path", the folders of the drivers with semicolons between them, and
  // "Temp Path", the folder for temporary files while saving, which drivers are told, too. Set them before connections
  // are made. Rows that are joined, sorted or kept go to the system's temporary folder (TMPDIR) whatever it says.
  virtual HRESULT get_Properties(IQEProperties** properties) = 0;
  // A new explorer with each call (explorer.h).
  virtual HRESULT get_DatabaseExplorer(IQEExplorer** explorer) = 0;
  // Another connection of the session that reaches the same data, an open one if there is one; E_FAIL when there is
  // none. It may be another user's, unless `options` is QEMatchConnection_MatchAuthentication: then user and password
  // must be the same, and a loaded connection has no password until you give it one. The tables and expression fields
  // of `connection` move to the match, and a closed match gets its user and password.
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
  // Opens what IQERowset::Encapsulate saved; no connection is needed. `data` is a file's name, an IStream or an array
  // of bytes. A text is always a file's name, so XML is loaded from files and streams only. `format` need only say
  // whether the data is XML. The rows can't be scrolled.
  virtual HRESULT LoadRowset(VARIANT data, QESaveFormatEnum format, IQERowset** rowset) = 0;
  // Those of the latest failure that was reported; a call that succeeds doesn't clear them. Some failures are told by
  // their result alone, such as a name that isn't among a table's fields.
  virtual HRESULT get_Errors(IQEErrors** errors) = 0;
  // Makes the engine look again for drivers that it didn't find before.
  virtual HRESULT NewDatabaseDllInstalled() = 0;
  virtual HRESULT CreateParameterValues(IQEParameterValues** values) = 0;
  // A closed connection on the view that the repository keeps under this id; the view's elements are its tables. The
  // host supplies the repository, and a logon to it by put_EnterpriseSessionManager: repository.h says how.
  // REGDB_E_CLASSNOTREG when no repository is registered.
  virtual HRESULT CreateSemlarViewConnection(BSTR infoObjectId, IQEConnection** connection) = 0;
  virtual HRESULT put_EnterpriseSessionManager(IUnknown* manager) = 0;  // see enterprise_session.h
  virtual HRESULT CreateConnections(IQEConnections** connections) = 0;  // an empty list, for the host to fill
  // `bufferLocation` is the buffer's address. `fieldName` is the field's full name, or the name of a command's column.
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
