#pragma once

#include <tvplatform/unknown.h>
#include <tvqe/driver_api.h>

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "driverkit/field_buffer.h"
#include "driverkit/records.h"

// A driver as ordinary C++: derive from the classes below and define makeDriver(). The kit exports
// the functions of <tvqe/driver_api.h>, which says what each of them is for, and calls the member of
// the same name. Members return results with their owners and throw failures. What a driver doesn't
// override answers DbErr_NotImplemented, and the engine does without. But a driver with tables needs
// fetchTableList, fetchTableInfo, fetchTableFields and executeQuery.
namespace tv {

// Any other exception answers DbErr_Unexpected, or DbErr_OutOfMemory for std::bad_alloc.
class DriverError : public std::exception {
 public:
  // The user reads the text first; more of them tell the details. An empty text leaves the status alone.
  // DbErr_NoError is no failure, and becomes DbErr_Unexpected.
  DriverError(DbErr status, std::u16string text, const std::vector<std::u16string>& details = {})
      : status_(status == DbErr_NoError ? DbErr_Unexpected : status), texts_{std::move(text)} {
    texts_.insert(texts_.end(), details.begin(), details.end());
  }

  DbErr status() const { return status_; }
  const std::vector<std::u16string>& texts() const { return texts_; }

 private:
  DbErr status_;
  std::vector<std::u16string> texts_;
};

// The rows of one execution. The engine may close it after its connection's logoff; the connection's
// object lives until then.
class DriverRowset {
 public:
  virtual ~DriverRowset() = default;

  // False while an asynchronous execution goes on; the engine asks again.
  virtual bool isExecuted() { return true; }

  virtual std::vector<Owned<DbFieldInfo>> fetchRowsetFields() = 0;
  // Any value but 0 that stands for the field in later calls.
  virtual DbHandle bindToField(const DbBindInfo& field) = 0;

  // DbErr_NoError for a record, DbErr_NoMoreRecords or DbErr_CannotGoBack.
  virtual DbErr readRecord(std::uint32_t direction, DbHandle bookmark, bool isFirstRead) = 0;
  // The value is empty before, and stays so for a null.
  virtual void readColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, VARIANT& value) = 0;

  // Hosts may have values written to memory of their own: those of fields that this describes, given what
  // bindToField answered.
  virtual Owned<DbFieldInfo> describeField(DbHandle binding);
  // Does it, and is false for a null. Worth overriding only where there is a shorter way than over a VARIANT.
  virtual bool writeColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, FieldBuffer& buffer);

  virtual DbHandle getBookmark();  // valid as long as the rowset
  virtual std::uint32_t getNRecords();
  virtual void updateFilter(const DbRangeInfoNode* filter);
};

struct DriverQuery {
  std::uint32_t type = 0;
  const DbQueryDefinition* definition = nullptr;
  const DbQueryOptionsBlock* options = nullptr;
  const char16_t* commandText = nullptr;  // runs in place of the definition, unless null
  std::span<const DbBindInfo> bindings = {};
  DbValue** parameterOutput = nullptr;
};

class DriverConnection {
 public:
  struct TableAndFields {
    Owned<DbTableInfo> table;
    std::vector<Owned<DbFieldInfo>> fields;
  };

  virtual ~DriverConnection() = default;

  // False while an asynchronous logon goes on; the engine calls again. `returned` is what the engine is
  // to keep of the logon, and is taken over on failure, too.
  virtual bool logon(const DbLogonInfo& logon, bool asynchronous, std::u16string_view currentDirectory,
                     std::optional<Owned<DbLogonInfo>>& returned) = 0;
  virtual void logoff() = 0;
  virtual std::u16string fetchServerName();

  // These two come from any thread, while another call is running.
  virtual void cancelLogon();                      // the connection ends with it
  virtual void cancelQuery(DriverRowset* rowset);  // null: whatever is being executed

  virtual std::vector<Owned<DbNameList>> fetchTableQualifiers(const DbFetchTableOptions* options,
                                                              const DbNameList* parent);
  virtual std::vector<Owned<DbTableInfo>> fetchTableList(const DbFetchTableOptions* options,
                                                         const DbNameList* qualifier, bool onlyDirect);
  // By a table's qualified name or any other that the source knows. The answer needs the qualified one, by which the
  // engine lists the table: IQETables::get_Item fails without it.
  virtual std::optional<Owned<DbTableInfo>> fetchTableInfo(std::u16string_view name,
                                                           const DbFetchTableInfoOptions& options);
  virtual std::vector<TableAndFields> fetchChildTableAndFieldList(const DbTableInfo& parent);
  virtual std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                           std::span<DbParameterInfo* const> parameters,
                                                           DbValue* const* parameterValues);
  virtual std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table);
  virtual std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table);
  virtual std::vector<Owned<DbForeignKeyInfo>> getForeignKeyInfo(const DbTableInfo* primaryKeyTable,
                                                                 const DbTableInfo* foreignKeyTable);

  virtual std::u16string buildCommand(const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                                      bool forDisplay);
  virtual std::unique_ptr<DriverRowset> executeQuery(const DriverQuery& query);

  virtual Owned<DbServerFunctionInfoList> getServerFunctionInfo(std::uint32_t flags);
  virtual void parseExpressionOnServer(DbFieldInfo& field, std::span<DbTableInfo* const> tables);
  virtual std::u16string convertValueToString(const DbValue& value, std::uint32_t type, std::uint32_t attributes,
                                              bool quoteStrings);
  virtual ComPtr<IUnknown> getNativeConnectionPtr();
  virtual std::vector<Owned<DbParameterInfo>> getConnectionParameters();
  virtual void setConnectionParameterValues(std::span<DbParameterInfo* const> parameters, DbValue* const* values);
};

// The module's one driver. `connection` is null in calls that come before a logon.
class Driver {
 public:
  struct AttachedRowset {
    std::unique_ptr<DriverRowset> rowset;
    Owned<DbLogonInfo> logon;
    std::u16string name;
    std::u16string text;
  };

  virtual ~Driver() = default;

  // Comes first in every call, with the entry point's name; what it throws is the call's failure. Made
  // for tracing.
  virtual void enter(const char* entryPoint);

  virtual bool isThreadSafe();  // false unless overridden
  virtual void initPerThread();
  virtual void uninitPerThread();
  virtual void forceInitialize();
  virtual void initialize(const DbDriverInfo& info, std::u16string_view language);
  virtual void terminate();

  virtual std::uint32_t getInfo(DriverConnection* connection, std::uint32_t code) = 0;
  virtual std::u16string fetchDatabaseType() = 0;

  virtual std::shared_ptr<DriverConnection> makeConnection() = 0;
  virtual bool canMakeThreadSafeConnection(const DbLogonInfo& logon, std::u16string_view currentDirectory);
  virtual bool matchLogonInfo(const DbLogonInfo& logon, const DbLogonInfo& other, std::u16string_view currentDirectory,
                              std::u16string_view otherDirectory, bool matchUser);
  virtual Owned<DbLogonInfo> fetchLogonUIInfo(DriverConnection* connection, const DbLogonInfo& logon,
                                              std::u16string_view currentDirectory);
  virtual Owned<DbLogonInfo> updateLogonInfo(DriverConnection* connection, const DbLogonInfo& logon,
                                             std::u16string_view currentDirectory);
  virtual std::optional<Owned<DbPropertyCollection>> handleUIPropertyRequest(DriverConnection* connection,
                                                                             std::uint32_t request,
                                                                             std::u16string_view context,
                                                                             std::u16string_view currentDirectory,
                                                                             const DbPropertyCollection* properties);

  // An alias to take instead; empty when the table's own is fine.
  virtual std::u16string checkValidAlias(const DbTableInfo& table);
  virtual std::uint32_t canOpenDataFile(std::u16string_view file, std::u16string_view currentDirectory);
  virtual std::uint32_t canAttachToRowset(const VARIANT& rowsetInformation);
  virtual AttachedRowset attachToRowset(const VARIANT& rowsetInformation);
};

// To be defined by the driver.
std::unique_ptr<Driver> makeDriver();

// How many results the engine holds right now; 0 whenever no call is running.
int handedOutResults();

}  // namespace tv
