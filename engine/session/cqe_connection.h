#pragma once

#include <tvplatform/event_source.h>
#include <tvqe/connection.h>
#include <tvqe/report_engine.h>

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/cqe_properties.h"
#include "core/object_base.h"
#include "core/persistent.h"
#include "driver/db_dll.h"
#include "driver/rowset_handle.h"
#include "session/data_source.h"
#include "session/tables/cqe_parameters.h"

namespace tv {

class CQEExpressionField;
class CQESession;
class CQETable;
class CQETables;

// A data source described by its driver and its logon properties and, once open, the logon to it.
class CQEConnection final : public EngineTreeObject<IQEConnection, Persistent, EventSource<_IQEConnectionEvents>>,
                            public TableConnection {
 public:
  explicit CQEConnection(CQESession& session);  // of a source that a driver reaches
  CQEConnection(CQESession& session, const MakeDataSource& makeSource);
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

  // ---- What it can do ----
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

  // ---- What a query's fields need beside themselves ----
  HRESULT get_HiddenFields(IQEFields* usedFields, IQEFields** fields) override;
  HRESULT get_UsedConnectionParameters(std::int32_t userId, IQEFields* usedFields, IQEParameters** parameters) override;
  HRESULT CheckForChanges(IQEFields* usedFields, VARIANT_BOOL* hasChanged) override;

  // ---- Fields ----
  HRESULT CreateExpressionField(BSTR text, BSTR name, QEValueTypeEnum type, std::int32_t size, std::int32_t attributes,
                                std::int32_t precision, IQEExpressionField** field) override;
  HRESULT get_ExpressionFields(IQEFields** fields) override;

  // ---- The connections that it is made of ----
  HRESULT get_ChildConnections(IQEConnections** connections) override;
  HRESULT get_ChildConnectionsNoLoad(IQEConnections** connections) override;
  HRESULT get_ConnectionsUsed(IQEQueryInfo* query, IQEConnections** connections) override;
  HRESULT OpenUsedChildren(IQEConnections* used, QEOpenConnectionOptionEnum options) override;

  // Defined in catalogue/.
  HRESULT GetForeignKeyInfo(VARIANT primaryKeyTable, VARIANT foreignKeyTable, IQEForeignKeyInfoItems** keys) override;
  HRESULT get_ServerFunctionCategories(VARIANT_BOOL includeAggregates, VARIANT_BOOL includeServerFunctions,
                                       IQEServerFunctionCategories** categories) override;

  // Defined in opening/.
  HRESULT OpenRowset(VARIANT source, QEOpenRowsetOptionEnum options, VARIANT parameterValues,
                     IQERowset** rowset) override;
  HRESULT OpenRowsetWithBindingInfo(VARIANT bindings, BSTR name, VARIANT source, QEOpenRowsetOptionEnum options,
                                    VARIANT parameterValues, IQERowset** rowset) override;

  CQESession& owner() const;
  DataSource& source() { return *source_; }
  // The driver object and the logon that calls for this connection go through; null and 0 without one.
  std::shared_ptr<DbDll> dbDll() const { return source_->dbDll(); }
  DbHandle logonHandle() const { return source_->logonHandle(); }

  // ---- Rowsets of commands that mustn't run again, but were opened for their columns alone ----
  void keepUnread(const std::u16string& commandText, RowsetHandle rowset);
  RowsetHandle takeUnread(const std::u16string& commandText);  // none: it is to run

  // ---- For its source ----
  bool isOpen() const { return state_ == QEConnectionOpen || state_ == QEConnectionOpenDesignOnly; }
  // For a user who has no right to it.
  void forbidOpening() { isOpeningAllowed_ = false; }
  bool isOpeningAllowed() const { return isOpeningAllowed_; }
  void setState(QEConnectionStateEnum state);
  void fireWillConnect();
  void fireConnectComplete(QEEventStatusEnum status);
  CQEProperties& logonProperties();  // in the order in which they were given, where that matters
  QEChangeTypeEnum parameterChanges() const { return parameterChanges_; }
  const std::vector<std::uint8_t>& binaryLogonData() const { return binaryLogonData_; }
  const std::u16string& currentDirectory() const { return currentDirectory_; }
  // As the logon gives them back.
  void takeLogonInfo(const DbLogonInfo& info);
  void markPasswords();
  void fetchNames();          // asks the source again for its type and name
  void followSource();        // the same, and for what it can do
  void forgetCapabilities();  // of a driver that isn't the connection's any more

  // ---- For its tables and expressions ----
  IQEConnection& publicConnection() override { return *this; }
  const SessionLink& sessionLink() const override { return EngineTreeObject::sessionLink(); }
  QEConnectedObject& treeNode() override { return *this; }
  TableSource& tableSource() override { return *source_; }
  bool isOpenNow() override;
  void refuseWithinCalls() const override;
  void addTable(CQETable* table) override { boundTables_.insert(table); }
  void removeTable(CQETable* table) override { boundTables_.erase(table); }
  void removeFromTables(CQETable* table) override;
  void addExpressionField(CQEExpressionField* field) override { expressionFields_.push_back(field); }
  void removeExpressionField(CQEExpressionField* field) override { std::erase(expressionFields_, field); }

  CQETables& tables();
  void moveTablesTo(CQEConnection& other);  // with the expressions over them

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  void cleanUp() override { Close(); }

  void fetchServerName();
  ComPtr<CQEProperties> fetchProperties();
  void keepOwn(SavedRecord& record);  // whatever its source is
  // Asks anew and keeps what the host added.
  std::int32_t rebuildProperties();

  ComPtr<CQEParameters> newParameters();
  ComPtr<CQEParameters> fetchConnectionParameters();

  std::u16string makeDefaultExpressionName();
  std::optional<Owned<DbTableInfo>> recordOfTable(const VARIANT& table);

  const std::unique_ptr<DataSource> source_;
  QEConnectionStateEnum state_ = QEConnectionClosed;
  bool isClosing_ = false;
  bool isOpeningAllowed_ = true;
  std::u16string databaseType_;  // as the source said last
  std::u16string serverName_;
  std::u16string currentDirectory_;
  std::vector<std::uint8_t> binaryLogonData_;
  ComPtr<CQEProperties> logonProperties_;
  ComPtr<CQEProperties> properties_;
  bool lacksProperties_ = false;  // those that no file keeps; the source is asked when they are needed
  std::vector<CQEExpressionField*> expressionFields_;  // not counted: each of them keeps the connection
  std::uint32_t lastExpressionNumber_ = 0;             // in a name that the engine chose
  bool isHidden_ = false;
  bool isMatchable_ = true;  // never again once it was hidden

  // Made when first asked for; children in the object tree.
  CQEParameters* parameters_ = nullptr;
  CQETables* tables_ = nullptr;
  QEChangeTypeEnum parameterChanges_ = QEChange_None;

  std::unordered_set<CQETable*> boundTables_;
  std::unordered_map<std::u16string, RowsetHandle> unread_;  // by their commands
};

using CQEConnections = QEObjectCollection<IQEConnections, IQEConnection>;

// For whoever passes them on: of several that mean the same, the last one counts.
ComPtr<IQEProperties> logonPropertiesOf(IQEConnection& connection);

}  // namespace tv
