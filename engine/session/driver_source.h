#pragma once

#include <functional>
#include <optional>
#include <span>

#include "session/data_source.h"

namespace tv {

class CQESession;

// A data source that a driver reaches: the one that the host names, or that fits the logon properties.
class DriverSource final : public DataSource {
 public:
  explicit DriverSource(CQEConnection& connection) : connection_(connection) {}

  std::u16string driverName() override;
  void setDriver(std::u16string_view name) override;
  std::u16string databaseType() override;
  std::u16string serverName() override;
  std::u16string serverNameBeforeLogon() override;
  bool matches(IQEConnection& other, QEMatchConnectionOptionEnum options) override;
  ComPtr<IUnknown> nativeConnection() override;
  std::shared_ptr<DbDll> dbDll() const override { return dbDll_; }
  DbHandle logonHandle() const override { return logonHandle_; }
  std::shared_ptr<DbDll> driverForRowset(const VARIANT& rowset) override;

  void open(QEOpenConnectionOptionEnum options) override;
  void continueLogon() override;
  HRESULT cancelLogon() override;
  HRESULT logOff() override;
  void updateLogonInfo() override;
  void checkAvailability(QEDataSourceAvailabilityEnum& dll, QEDataSourceAvailabilityEnum& server) override;
  ComPtr<CQEProperties> logonUiProperties() override;
  ComPtr<CQEProperties> handleLogonUiRequest(const VARIANT& request, const std::u16string& context,
                                             IQEProperties& properties) override;

  void addCapabilities(CQEProperties& properties) override;

  std::vector<Owned<DbNameList>> fetchQualifiers(const DbFetchTableOptions& options,
                                                 std::span<const std::u16string> path) override;
  std::vector<Owned<DbTableInfo>> fetchTables(const DbFetchTableOptions& options, std::span<const std::u16string> path,
                                              bool onlyDirect) override;

  std::vector<ParameterDescription> connectionParameters() override;
  void setConnectionParameterValues(IQEParameterValues* values) override;

  std::vector<Owned<DbTableInfo>> fetchTableList() override;
  Owned<DbTableInfo> fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions& options) override;
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                   IQEParameterValues* parameterValues) override;
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table) override;
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table) override;
  std::optional<std::vector<ChildTable>> fetchChildTables(const DbTableInfo& table) override;
  std::vector<Owned<DbForeignKeyInfo>> fetchForeignKeys(const DbTableInfo* primaryKeyTable,
                                                        const DbTableInfo* foreignKeyTable) override;
  void parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables) override;
  std::optional<std::u16string> checkAlias(const DbTableInfo& table) override;
  void completeAliases(std::span<Owned<DbTableInfo>> tables) override;

 private:
  CQESession& session() const;
  HRESULT fail(DbErr status, const Owned<DbErrorInfo>& error) const;
  void require(DbErr status, const Owned<DbErrorInfo>& error) const { ThrowIfFailed(fail(status, error)); }

  // ---- The driver, chosen in driver_source_choice.cpp ----
  static constexpr std::uint32_t databaseDllProperty = 184;
  void bind(std::u16string_view name);
  // Finds the driver that the logon properties ask for, when none is bound.
  void find();
  // The one among those with the capability that scores highest.
  void choose(std::uint32_t capabilityCode, const std::function<DbErr(DbDll&, std::uint32_t&)>& score);
  DbDll& driver() const;  // throws without one
  [[noreturn]] void refuseWithoutDriver() const;
  DbDll& openDriver() const;  // throws unless the connection is open
  template <class Operation, class... Arguments>
  bool callIfKnown(Operation operation, Arguments&&... arguments) const;
  template <class Operation, class... Arguments>
  void call(Operation operation, Arguments&&... arguments) const;

  // ---- Logon ----
  // Also asks for a pending logon again.
  void logOn(bool asynchronous);
  DbErr askForLogon(bool asynchronous, Owned<DbErrorInfo>& error);
  void requireLogon() const;
  // What the driver gets to see of a logon. The binary data isn't the driver's to free.
  struct LogonRecord {
    std::vector<std::uint8_t> binaryData;
    Owned<DbLogonInfo> info{};
  };
  LogonRecord logonRecord() const;
  LogonRecord makeLogonRecord(IQEProperties* properties, std::vector<std::uint8_t> binaryData) const;
  LogonRecord matchingRecord(IQEConnection& connection) const;

  CQEConnection& connection_;
  std::shared_ptr<DbDll> dbDll_;
  DbHandle logonHandle_ = 0;
};

}  // namespace tv
