#pragma once

#include <tvqe/enterprise_session.h>
#include <tvqe/session.h>

#include <memory>
#include <string>
#include <vector>

#include "core/cqe_properties.h"
#include "core/object_base.h"
#include "core/persistent.h"
#include "driver/db_dll.h"

namespace tv {

class CQEConnection;
struct RecordHeader;

// Keeps what drivers need while any session of the process is alive.
class DriverLayerUse {
 public:
  DriverLayerUse();
  ~DriverLayerUse();
};

// Is told when a connection has opened or closed.
class ConnectionWatcher {
 public:
  virtual void connectionChanged(CQEConnection& connection) = 0;

 protected:
  ~ConnectionWatcher() = default;
};

class CQESession : public SessionContext, public EngineObject<IQESession, Persistent> {
 public:
  CQESession();
  ~CQESession() override;

  std::uint32_t AddRef() override { return EngineObject::AddRef(); }
  std::uint32_t Release() override;

  HRESULT get_LanguageCode(BSTR* code) override { return getter(code, getLanguageCode()); }
  HRESULT put_LanguageCode(BSTR code) override;
  HRESULT get_Connections(IQEConnections** connections) override;
  HRESULT get_Properties(IQEProperties** properties) override;
  HRESULT FindMatchingConnection(IQEConnection* connection, QEMatchConnectionOptionEnum options,
                                 IQEConnection** match) override;
  HRESULT CreateConnection(IQEConnection** connection) override;
  HRESULT CreateProperty(IQEProperty** property) override;
  HRESULT CreateRangeValue(IQERangeValue** range) override;
  HRESULT CreateSummaryField(IQESummaryField** field) override;
  HRESULT CreateConnections(IQEConnections** connections) override;
  HRESULT CreateParameters(IQEParameters** parameters) override;
  HRESULT CreateParameterValue(IQEParameterValue** value) override;
  HRESULT CreateParameterValues(IQEParameterValues** values) override;
  HRESULT get_Errors(IQEErrors** errors) override;
  HRESULT NewDatabaseDllInstalled() override;
  HRESULT put_EnterpriseSessionManager(IUnknown* manager) override;

  // Defined in query/ and criteria/.
  HRESULT CreateQueryInfo(IQEQueryInfo** query) override;
  HRESULT CreateRangeInfoNode(IQERangeInfoNode** node) override;
  HRESULT CreateJoinNode(IQEJoinNode** node) override;
  HRESULT CreateLinkNode(IQELinkNode** node) override;
  HRESULT CreateLink(IQELink** link) override;
  HRESULT CreateTopNInfo(IQETopNInfo** info) override;

  // Defined in semlar_view/.
  HRESULT CreateSemlarViewConnection(BSTR viewId, IQEConnection** connection) override;
  // Defined in catalogue/.
  HRESULT get_DatabaseExplorer(IQEExplorer** explorer) override;

  // Defined in saving/.
  HRESULT CreateSessionSaver(IQESessionSaver** saver) override;
  HRESULT CreateSessionLoader(IQESessionLoader** loader) override;

  // Defined in rowset/surface/.
  HRESULT CreateClientBindingInfo(std::int64_t location, std::int32_t size, BSTR fieldName,
                                  IQEClientBindingInfo** info) override;
  HRESULT LoadRowset(VARIANT data, QESaveFormatEnum format, IQERowset** rowset) override;

  IQESession* sessionInterface() override { return this; }

  // A use of the driver with the session's settings of now; nothing is loaded yet.
  std::shared_ptr<DbDll> createDbDll(const std::u16string& name);
  // Where the host wants temporary files; ends with a slash.
  std::u16string temporaryPath();
  // The file names of all drivers on the search path, in lower case and sorted.
  std::vector<std::u16string> findDatabaseDlls();
  QERuntimeLocationEnum runtimeLocation();
  // What a driver calls its kind of database; empty when it can't tell. Each is asked once in the process.
  std::u16string databaseTypeOf(const std::u16string& dllName);

  // The session's own object behind an interface; null for another session's connection.
  CQEConnection* findConnectionObject(IQEConnection* connection) const;
  // Joins a new connection to the session.
  void addConnection(CQEConnection& connection);
  void forgetConnection(CQEConnection* connection);
  // One of the session's other connections that the given one can share the source of: the first open one, else the
  // last. Null for none.
  ComPtr<CQEConnection> findMatch(IQEConnection* connection, QEMatchConnectionOptionEnum options);
  void connectionChanged(CQEConnection& connection);
  void addWatcher(ConnectionWatcher& watcher) { watchers_.push_back(&watcher); }
  void removeWatcher(ConnectionWatcher& watcher) { std::erase(watchers_, &watcher); }
  // A reference of the caller's own: the host may hand over another one in the middle of its calls.
  ComPtr<IQTVEnterpriseSessionManager> enterpriseSessionManager() const { return enterpriseSessionManager_; }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  ComPtr<CQEConnection> makeSavedConnection(const RecordHeader& header);
  CQEProperties& properties();
  std::u16string dllSearchPath();
  void keepHostEnvironment();

  const DriverLayerUse driverLayerUse_;
  std::vector<CQEConnection*> connections_;   // not counted: each of them keeps the session
  std::vector<ConnectionWatcher*> watchers_;  // the same
  ComPtr<CQEProperties> properties_;
  ComPtr<IQTVEnterpriseSessionManager> enterpriseSessionManager_;
};

}  // namespace tv
