#pragma once

#include <tvplatform/event_source.h>
#include <tvqe/connection.h>
#include <tvqe/report_engine.h>

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "core/cqe_properties.h"
#include "core/object_base.h"
#include "driver/db_dll.h"
#include "session/driver_table_source.h"
#include "session/tables/cqe_parameters.h"

namespace tv {

class CQEExpressionField;
class CQESession;
class CQETable;
class CQETables;

// A data source described by its driver and its logon properties and, once open, the driver's logon to
// it.
class CQEConnection final : public EngineTreeObject<IQEConnection, EventSource<_IQEConnectionEvents>>,
                            public TableConnection {
 public:
  explicit CQEConnection(CQESession& session);
  ~CQEConnection() override;

  // ---- What it connects to ----
  HRESULT get_DatabaseDLL(BSTR* name) override;
  HRESULT put_DatabaseDLL(BSTR name) override;
  HRESULT get_DatabaseType(BSTR* type) override;
  HRESULT get_ServerName(BSTR* name) override;
  HRESULT get_LogonProperties(IQEProperties** properties) override;
  HRESULT get_ConnectionString(BSTR* text) override;
  HRESULT put_ConnectionString(BSTR text) override;
  HRESULT get_CurrentDirectory(BSTR* directory) override { return getter(directory, currentDirectory_); }
  HRESULT put_CurrentDirectory(BSTR directory) override;
  HRESULT get_BinaryLogonData(VARIANT* data) override;
  HRESULT put_BinaryLogonData(VARIANT data) override;
  HRESULT get_NativeConnectionPtr(IUnknown** object) override;
  HRESULT get_Hidden(VARIANT_BOOL* isHidden) override;
  HRESULT put_Hidden(VARIANT_BOOL isHidden) override;
  HRESULT MatchesConnection(IQEConnection* other, QEMatchConnectionOptionEnum options, VARIANT_BOOL* matches) override;

  // ---- Logon ----
  HRESULT Open(QEOpenConnectionOptionEnum options) override;
  HRESULT Close() override;
  HRESULT Cancel() override;
  HRESULT get_State(QEConnectionStateEnum* state) override;
  HRESULT CheckDataSourceAvailability(QEDataSourceAvailabilityEnum* dll, QEDataSourceAvailabilityEnum* server) override;
  HRESULT get_LogonUIProperties(IQEProperties** properties) override;
  HRESULT HandleDbLogonUIRequest(VARIANT request, BSTR context, IQEProperties* properties,
                                 IQEProperties** answer) override;

  // ---- What the driver can do ----
  HRESULT get_Properties(IQEProperties** properties) override;
  HRESULT get_PropertiesForQuery(IQEQueryInfo* query, IQEProperties** properties) override;
  HRESULT SetProperties(IQTVConnectionInfo* info) override;
  HRESULT Resync(QEChangeTypeEnum* connectionChanges, QEChangeTypeEnum* propertyChanges) override;

  // ---- Tables ----
  HRESULT get_Tables(IQETables** tables) override;
  HRESULT MakeTable(BSTR name, BSTR description, BSTR qualifiedName, BSTR alias, QETableTypeEnum type,
                    VARIANT_BOOL isLinkable, IQETable** table) override;

  // ---- Parameters of the connection itself ----
  HRESULT get_ConnectionParameters(IQEParameters** parameters) override;
  HRESULT ResyncConnectionParameters(QEChangeTypeEnum* changes) override;
  HRESULT SetConnectionParameterValues(IQEParameterValues* values) override;
  HRESULT MakeConnectionParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction, QEValueTypeEnum type,
                                  std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                                  VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                  IQEParameter** parameter) override;

  // ---- What a query's fields need beside themselves: nothing that this kind of connection knows of ----
  HRESULT get_HiddenFields(IQEFields* usedFields, IQEFields** fields) override;
  HRESULT get_UsedConnectionParameters(std::int32_t userId, IQEFields* usedFields, IQEParameters** parameters) override;
  HRESULT CheckForChanges(IQEFields* usedFields, VARIANT_BOOL* hasChanged) override;

  // ---- Fields ----
  HRESULT CreateExpressionField(BSTR text, BSTR name, QEValueTypeEnum type, std::int32_t size, std::int32_t attributes,
                                std::int32_t precision, IQEExpressionField** field) override;
  HRESULT get_ExpressionFields(IQEFields** fields) override;
  HRESULT GetForeignKeyInfo(VARIANT primaryKeyTable, VARIANT foreignKeyTable, IQEForeignKeyInfoItems** keys) override;

  // ---- Connections made of others: this kind has none ----
  HRESULT get_ChildConnections(IQEConnections** connections) override;
  HRESULT get_ChildConnectionsNoLoad(IQEConnections** connections) override {
    return get_ChildConnections(connections);
  }
  HRESULT get_ConnectionsUsed(IQEQueryInfo*, IQEConnections** connections) override {
    return get_ChildConnections(connections);
  }
  HRESULT OpenUsedChildren(IQEConnections* used, QEOpenConnectionOptionEnum options) override;

  // Defined in catalogue/.
  HRESULT get_ServerFunctionCategories(VARIANT_BOOL includeAggregates, VARIANT_BOOL includeServerFunctions,
                                       IQEServerFunctionCategories** categories) override;

  // What these make or need is not part of the engine yet.
  HRESULT OpenRowset(VARIANT, QEOpenRowsetOptionEnum, VARIANT, IQERowset**) override { return report(E_NOTIMPL); }
  HRESULT OpenRowsetWithBindingInfo(VARIANT, BSTR, VARIANT, QEOpenRowsetOptionEnum, VARIANT, IQERowset**) override {
    return report(E_NOTIMPL);
  }

  // The driver object and the logon that calls for this connection go through; null and 0 without one.
  const std::shared_ptr<DbDll>& dbDll() const { return dbDll_; }
  DbHandle logonHandle() const { return dllServerHandle_; }

  // ---- For its tables and expressions ----
  IQEConnection& publicConnection() override { return *this; }
  const SessionLink& sessionLink() const override { return EngineTreeObject::sessionLink(); }
  QEConnectedObject& treeNode() override { return *this; }
  TableSource& tableSource() override { return tableSource_; }
  bool isOpenNow() override;
  void addTable(CQETable* table) override { boundTables_.insert(table); }
  void removeTable(CQETable* table) override { boundTables_.erase(table); }
  void removeFromTables(CQETable* table) override;
  void forgetExpressionField(CQEExpressionField* field) override;

  CQETables& tables();
  void moveTablesTo(CQEConnection& other);

 private:
  void cleanUp() override { Close(); }

  CQESession& owner() const;
  bool isOpen() const { return state_ == QEConnectionOpen || state_ == QEConnectionOpenDesignOnly; }
  HRESULT fail(DbErr status, const Owned<DbErrorInfo>& error) const {
    return ReportDriverError(session(), status, error);
  }
  ComPtr<CQEProperties> newProperties(bool allowDuplicateNames = false) const;
  CQEProperties& logonProperties();

  // ---- The driver ----
  void bindDriver(std::u16string_view name);
  void unbindDriver();
  // Finds the driver that the logon properties ask for, when none is bound.
  void findDriver();
  void findDriverForFile(const std::u16string& file);
  DbDll& requireDriver();
  std::uint32_t askDriver(std::uint32_t code, std::uint32_t defaultAnswer);
  void fetchDatabaseType();
  void deriveServerName();

  // ---- Logon ----
  HRESULT open(QEOpenConnectionOptionEnum options);
  // Also asks for a pending logon again.
  void logOn(bool asynchronous);
  DbErr askForLogon(bool asynchronous, Owned<DbErrorInfo>& error);
  HRESULT logOff();
  Owned<DbLogonInfo> logonInfo();
  Owned<DbLogonInfo> makeLogonInfo(IQEProperties* properties, std::span<const std::uint8_t> binaryData) const;
  Owned<DbLogonInfo> matchingInfo(IQEConnection* connection) const;
  void applyReturnedLogonInfo(const DbLogonInfo& returned);
  void markPasswords();
  void refreshSourceNames();
  void updateLogonInfo();

  ComPtr<CQEParameters> newParameters();
  ComPtr<CQEParameters> fetchConnectionParameters();
  void requireLogon() const;

  std::u16string makeDefaultExpressionName();
  std::optional<Owned<DbTableInfo>> recordOfTable(const VARIANT& table);

  void buildProperties();
  // Asks the driver anew and keeps what the host added.
  std::int32_t rebuildProperties();

  std::shared_ptr<DbDll> dbDll_;
  DbHandle dllServerHandle_ = 0;
  QEConnectionStateEnum state_ = QEConnectionClosed;
  bool isClosing_ = false;
  std::u16string databaseType_;  // as the driver said last
  std::u16string serverName_;
  std::u16string currentDirectory_;
  std::vector<std::uint8_t> binaryLogonData_;
  ComPtr<CQEProperties> logonProperties_;
  ComPtr<CQEProperties> properties_;
  std::vector<CQEExpressionField*> expressionFields_;  // not counted: each of them keeps the connection
  std::uint32_t lastExpressionNumber_ = 0;             // in a name that the engine chose
  bool isHidden_ = false;
  bool isMatchable_ = true;  // never again once it was hidden

  // Made when first asked for; children in the object tree.
  CQEParameters* parameters_ = nullptr;
  CQETables* tables_ = nullptr;
  QEChangeTypeEnum parameterChanges_ = QEChange_None;

  DriverTableSource tableSource_{*this};
  std::unordered_set<CQETable*> boundTables_;
};

using CQEConnections = QEObjectCollection<IQEConnections, IQEConnection>;

}  // namespace tv
