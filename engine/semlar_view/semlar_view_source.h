#pragma once

#include <tvqe/repository.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "semlar_view/data_connections.h"
#include "semlar_view/repository_calls.h"
#include "semlar_view/view_translation.h"
#include "session/cqe_connection.h"
#include "session/data_source.h"

namespace tv {

struct ViewQuery;

// A view that a repository keeps: hosts see its elements as tables of one connection. The data lies behind the view's
// data connections, which are ordinary connections of the engine. A connection that is open for design knows the view;
// an open one has opened the data connections, too.
class SemlarViewSource final : public DataSource {
 public:
  SemlarViewSource(CQEConnection& connection, ComPtr<IMetaDataService> service);

  // The source of a connection; null when it is another kind, or none of the engine's.
  static SemlarViewSource* of(IQEConnection* connection);

  std::u16string driverName() override { return u"tvdb_semlarview.dll"; }
  std::u16string databaseType() override { return u"SemlarView"; }
  std::u16string serverName() override;
  std::u16string serverNameBeforeLogon() override { return serverName(); }
  bool matches(IQEConnection& other, QEMatchConnectionOptionEnum options) override;
  ComPtr<IUnknown> nativeConnection() override { return view_; }

  // Defined in kept_semlar_view.cpp.
  RecordKind recordKind() const override;
  void keep(SavedRecord& record, const std::function<void()>& keepConnection) override;

  void open(QEOpenConnectionOptionEnum options) override;
  void openUsed(IQEConnections* used, QEOpenConnectionOptionEnum options) override;
  HRESULT logOff() override;
  ComPtr<CQEProperties> logonUiProperties() override;
  ComPtr<CQEProperties> handleLogonUiRequest(const VARIANT& request, const std::u16string& context,
                                             IQEProperties& properties) override;
  ComPtr<IQEConnections> childConnections(bool load) override;
  std::uint32_t childrenNumber() override;

  bool knowsParameters() const override { return isLoaded_; }
  std::vector<ParameterDescription> connectionParameters() override { return viewParameters_; }

  std::vector<Owned<DbTableInfo>> fetchTableList() override;
  Owned<DbTableInfo> fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions& options) override;
  Owned<DbTableInfo> fetchTableInfoById(const std::u16string& id) override;
  std::optional<std::vector<FieldDescription>> describeFields(const TableDescription& table) override;
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo&, IQEParameterValues*) override { return {}; }
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo&) override { return {}; }
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo&) override { return {}; }
  std::optional<std::vector<ChildTable>> fetchChildTables(const DbTableInfo&) override { return std::nullopt; }
  std::vector<Owned<DbForeignKeyInfo>> fetchForeignKeys(const DbTableInfo*, const DbTableInfo*) override;
  void parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables) override;
  std::optional<std::u16string> checkAlias(const DbTableInfo&) override { return std::nullopt; }
  void completeAliases(std::span<Owned<DbTableInfo>> tables) override;

  // Defined in semlar_view_source_data.cpp: what follows from the data connections and the repository's rights.
  void addCapabilities(CQEProperties& properties) override;
  void updateCapabilities(CQEProperties& properties) override;
  void checkAvailability(QEDataSourceAvailabilityEnum& dll, QEDataSourceAvailabilityEnum& server) override;
  void setConnectionParameterValues(IQEParameterValues* values) override;
  ComPtr<IQEFields> hiddenFields(IQEFields* usedFields) override;
  std::optional<ComPtr<IQEParameters>> usedParameters(std::int32_t userId, IQEFields* usedFields) override;

  // Defined in semlar_view_source_queries.cpp: what follows from a query's translation.
  ComPtr<IQEProperties> propertiesFor(IQEQueryInfo& query) override;
  ComPtr<IQEConnections> connectionsUsed(IQEQueryInfo* query) override;
  ComPtr<IQERowset> openQuery(IQEQueryInfo& query, QEOpenRowsetOptionEnum options) override;
  void checkPlanned() override;  // only its own queries read a view
  ComPtr<IQEQueryInfo> translationOf(IQEQueryInfo& query) override;

  // ---- For whatever works on its view ----
  CQEConnection& connection() const { return connection_; }
  CQESession& session() const;
  RepositoryCalls calls() const;
  RepositoryScope scope() const;  // hold one around calls of the repository

  void setInfoId(std::u16string_view id);
  std::u16string parameterScope() override { return infoId(); }
  std::u16string infoId();  // empty when the connection was disconnected from its view
  // Loads the view once for a logon to the repository: its tables and parameters. Restored from a file, it is only
  // looked at whether it has changed.
  void openView(bool isRestored = false);
  // Also makes the data connections that belong to it.
  void prepare() {
    openView();
    dataConnections_.build();
  }
  ComPtr<IMetaDataSession> getMetaDataSession();
  ComPtr<IViewMetaData> getViewMetaData();
  ComPtr<ITableModelMetaData> getTableModelMetaData(IUnknown* viewOrTableModel);
  const ComPtr<IRepositoryView>& view() const { return view_; }  // null until it is known
  // That of the view's first element; null when it has none.
  ComPtr<IViewTableModel> getTableModel();
  DataConnections& dataConnections() { return dataConnections_; }
  ViewTranslation& translation() { return translation_; }
  // As the host gave them last. The host's own list may hold this connection's parameters, and so the connection.
  struct ParameterInput {
    std::u16string name;
    Variant value;
  };
  const std::vector<ParameterInput>& parameterInputs() const { return parameterInputs_; }

  // A new table for the fields that row filters need. It lives for as long as one of these is referenced.
  ComPtr<CQETable> makeHiddenTable();
  // What a host finds under the hidden table's name from now on.
  void setHiddenFields(std::vector<FieldDescription> fields) { hiddenFields_ = std::move(fields); }

 private:
  // As the repository describes it. The tables that hosts get may be changed by them.
  struct Element {
    std::u16string key;
    std::u16string name;
    std::u16string description;
    std::vector<FieldDescription> fields{};

    bool operator==(const Element&) const = default;
  };

  ViewQuery translate(IQEQueryInfo& query, bool isCaseSensitive = false);
  void findView(const RepositoryCalls& calls);
  // False for a restored connection whose view hasn't changed.
  bool describeView(const RepositoryCalls& calls, bool isRestored);
  // Also makes their tables.
  std::vector<Element> readElements(const RepositoryCalls& calls, std::vector<ComPtr<CQETable>>& tables) const;
  std::vector<ParameterDescription> readParameters(const RepositoryCalls& calls);
  void putLogonProperty(std::uint32_t nameId, QEValueTypeEnum type, Variant value);
  const Element& elementFor(const std::unordered_map<std::u16string, std::size_t>& index, const std::u16string& text);
  static Owned<DbTableInfo> recordOf(const Element& element);
  bool isLogonCurrent() const;  // under which the view was loaded
  void showElements(std::vector<Element> elements, const std::vector<ComPtr<CQETable>>& tables);
  // Those that the host gave last, unless they were for another user.
  void passParameterValues(const RepositoryCalls& calls);

  CQEConnection& connection_;
  const ComPtr<IMetaDataService> metaDataService_;
  ComPtr<IRepositoryView> view_;
  ComPtr<IUnknown> viewLogon_;  // to the repository, under which the view was loaded
  ComPtr<IViewMetaData> viewMetaData_;
  ComPtr<IMetaDataSession> metaDataSession_;  // that gave it
  ComPtr<IViewTableModel> tableModel_;
  std::u16string viewName_;
  bool isLoaded_ = false;
  std::vector<Element> elements_;
  std::unordered_map<std::u16string, std::size_t> elementsByKey_;
  std::unordered_map<std::u16string, std::size_t> elementsByName_;  // the first of each name
  std::vector<FieldDescription> hiddenFields_;
  std::vector<ParameterDescription> viewParameters_;
  std::vector<ParameterInput> parameterInputs_;
  std::optional<std::int32_t> parameterUser_;  // for whom, once the repository has been asked
  DataConnections dataConnections_;
  ViewTranslation translation_{*this};
};

// A new connection of this kind, which hasn't joined the session yet.
ComPtr<CQEConnection> makeSemlarViewConnection(CQESession& session);

}  // namespace tv
