#pragma once

#include <tvplatform/values.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "driver/db_dll_module.h"
#include "driver/driver_thread.h"
#include "driverkit/records.h"

namespace tv {

class DbRecordPool;

struct DbDllSettings {
  std::u16string dllName;
  std::u16string language;
  std::u16string searchPath;
  std::u16string tempPath;
  bool threadSafeMode = true;  // false: every driver is taken for thread-safe
  std::uint32_t recordPoolSize = 0;
  std::uint32_t runtimeLocation = 0;
  DbDriverCallback callback = nullptr;
  std::uint32_t firstPassThroughValue = static_cast<std::uint32_t>(-1);
  std::uint32_t secondPassThroughValue = static_cast<std::uint32_t>(-1);
};

// One use of a driver: each connection has one, and every call of the engine into a driver goes
// through it. Held by std::shared_ptr.
//
// An operation named after an entry point calls it, copies what the driver hands out, gives that back
// and answers the driver's status; DbErr_NotImplemented when the driver lacks the entry point,
// DbErr_DllNotLoaded without a driver. The texts of a failure go to `error`, which may be null.
//
// Any thread may call. A driver that isn't thread-safe is called on one thread in the whole process,
// and a driver that reads records ahead on a thread of this object; the caller waits. Others are
// called on the caller's thread. While a caller waits, this object has a RunningCall.
class DbDll : public std::enable_shared_from_this<DbDll> {
 public:
  explicit DbDll(DbDllSettings settings) : settings_(std::move(settings)) {}
  ~DbDll();

  const DbDllSettings& settings() const { return settings_; }
  bool getIsThreadSafe() const { return isThreadSafe_; }
  bool useRecordPooling() const { return settings_.recordPoolSize != 0; }
  // Whether a call from this thread has to wait for the driver's thread.
  bool needsDriverThread() const;
  // Whether the driver has the entry point, such as &DriverExports::DbReadVariantColumnValue.
  template <class EntryPoint>
  bool hasEntryPoint(EntryPoint DriverExports::*entryPoint) const {
    return isReady_ && module_->exports.*entryPoint;
  }

  // Loads the driver and starts it; operations that can come first do so themselves.
  DbErr ensureInitialized(Owned<DbErrorInfo>* error = nullptr);
  // Has the next call try again when that failed.
  void invalidate();

  // ---- Logon ----

  DbErr DbGetInfo(DbHandle connection, std::uint32_t code, std::uint32_t& answer, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchDatabaseType(std::u16string& type, Owned<DbErrorInfo>* error = nullptr);
  // `returned` is filled on failure, too.
  DbErr DbLogonServer(const DbLogonInfo& logon, std::optional<Owned<DbLogonInfo>>& returned, bool asynchronous,
                      const std::u16string& currentDirectory, DbHandle& connection,
                      Owned<DbErrorInfo>* error = nullptr);
  DbErr DbLogoffServer(DbHandle connection, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbCancelLogon(DbHandle connection, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchServerName(DbHandle connection, std::u16string& name, Owned<DbErrorInfo>* error = nullptr);
  bool canMatchLogonInfo();  // true when there is no driver to ask
  DbErr DbMatchLogonInfo(const DbLogonInfo& logon, const DbLogonInfo& other, const std::u16string& currentDirectory,
                         const std::u16string& otherDirectory, bool matchUser, bool& isMatch);
  DbErr DbFetchLogonUIInfo(DbHandle connection, const DbLogonInfo& logon, const std::u16string& currentDirectory,
                           std::optional<Owned<DbLogonInfo>>& returned, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbUpdateLogonInfo(DbHandle connection, const DbLogonInfo& logon, std::optional<Owned<DbLogonInfo>>& returned,
                          const std::u16string& currentDirectory, Owned<DbErrorInfo>* error = nullptr);

  // ---- Catalogue: lists are appended to ----

  DbErr DbFetchTableQualifiers(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* parent,
                               std::vector<Owned<DbNameList>>& qualifiers, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableList(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* qualifier,
                         bool onlyDirect, std::vector<Owned<DbTableInfo>>& tables, Owned<DbErrorInfo>* error = nullptr);
  // The same below a path of names, which may be empty.
  DbErr DbFetchTableQualifiersAsList(DbHandle connection, const DbFetchTableOptions* options,
                                     std::span<const std::u16string> path, std::vector<Owned<DbNameList>>& qualifiers,
                                     Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableListAsNames(DbHandle connection, const DbFetchTableOptions* options,
                                std::span<const std::u16string> path, bool onlyDirect,
                                std::vector<Owned<DbTableInfo>>& tables, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableInfo(DbHandle connection, const std::u16string& name, const DbFetchTableInfoOptions& options,
                         std::optional<Owned<DbTableInfo>>& table, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbCheckValidAlias(const DbTableInfo& table, std::u16string& suggestion, Owned<DbErrorInfo>* error = nullptr);
  // A list of fields for each table, or none at all.
  DbErr DbFetchChildTableAndFieldList(DbHandle connection, const DbTableInfo& parent,
                                      std::vector<Owned<DbTableInfo>>& tables,
                                      std::vector<std::vector<Owned<DbFieldInfo>>>& fields,
                                      Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableFields(DbHandle connection, const DbTableInfo& table, std::uint32_t parameterCount,
                           DbParameterInfo** parameters, DbValue** parameterValues,
                           std::vector<Owned<DbFieldInfo>>& fields, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableParameters(DbHandle connection, const DbTableInfo& table,
                               std::vector<Owned<DbParameterInfo>>& parameters, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFetchTableIndexes(DbHandle connection, const DbTableInfo& table, std::vector<Owned<DbIndexInfo>>& indexes,
                            Owned<DbErrorInfo>* error = nullptr);
  DbErr DbGetForeignKeyInfo(DbHandle connection, const DbTableInfo* primaryKeyTable, const DbTableInfo* foreignKeyTable,
                            std::vector<Owned<DbForeignKeyInfo>>& keys, Owned<DbErrorInfo>* error = nullptr);

  // ---- Queries ----

  DbErr DbBuildCommand(DbHandle connection, const DbQueryDefinition* query, const DbQueryOptionsBlock* options,
                       bool forDisplay, std::u16string& text, Owned<DbErrorInfo>* error = nullptr);
  // Only newer drivers see the bindings.
  DbErr DbExecuteQuery(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                       const DbQueryOptionsBlock* options, const std::u16string& commandText,
                       std::span<const DbBindInfo> bindings, DbHandle& rowset, DbValue** parameterOutput,
                       Owned<DbErrorInfo>* error = nullptr);
  // Without a rowset, queries that still wait for their turn are answered DbErr_Canceled and never begin.
  DbErr DbCancelQuery(DbHandle connection, DbHandle rowset, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbCanAttachToRowset(const VARIANT& rowsetInformation, std::uint32_t& score,
                            Owned<DbErrorInfo>* error = nullptr);
  DbErr DbAttachToRowset(const VARIANT& rowsetInformation, DbHandle& rowset, std::u16string& name,
                         std::optional<Owned<DbLogonInfo>>& logon, std::u16string& text,
                         Owned<DbErrorInfo>* error = nullptr);
  DbErr DbCloseRowset(DbHandle rowset, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbUpdateFilter(DbHandle rowset, const DbRangeInfoNode* filter, Owned<DbErrorInfo>* error = nullptr);

  // ---- Records ----

  DbErr DbFetchRowsetFields(DbHandle rowset, std::vector<Owned<DbFieldInfo>>& fields,
                            Owned<DbErrorInfo>* error = nullptr);
  DbErr DbBindToField(DbHandle rowset, const DbBindInfo& field, bool& usesClientBuffer, DbHandle& binding,
                      Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFreeFieldBinding(DbHandle binding);
  DbErr DbReadRecord(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, bool isFirstRead,
                     Owned<DbErrorInfo>* error = nullptr);
  DbErr DbReadRecordEx(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, bool isFirstRead,
                       const DbHandle* bindings, const std::uint32_t* types, const std::uint32_t* sizes,
                       std::uint32_t count, std::uint16_t* nulls, std::uint32_t* returnedTypes,
                       std::uint32_t* valueFlags, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbGetBookmark(DbHandle rowset, DbHandle& bookmark, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFreeBookmark(DbHandle bookmark);
  DbErr DbGetNRecords(DbHandle rowset, std::uint32_t& count, Owned<DbErrorInfo>* error = nullptr);
  // The buffer may be another one afterwards, to be given back with the next two.
  DbErr DbReadFieldValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size, void*& buffer,
                         std::uint32_t bufferSize, bool& isNull, std::uint32_t& returnedType, std::uint32_t& valueFlags,
                         Owned<DbErrorInfo>* error = nullptr);
  DbErr DbFreeFieldValue(void* buffer);
  DbErr DbFreeBlob(void*& block);
  DbErr DbReadVariantColumnValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size,
                                 Variant& value, Owned<DbErrorInfo>* error = nullptr);

  // A field that was bound with DbBindToField.
  struct BoundColumn {
    DbHandle binding = 0;
    std::uint32_t type = QEUnknownValue;
    std::uint32_t size = 0;
  };
  // The value in the current record, with whichever of the entry points above the driver has; empty for
  // null.
  DbErr readColumn(DbHandle rowset, const BoundColumn& column, Variant& value, Owned<DbErrorInfo>* error = nullptr);
  // Several of the current record's values in one call, if the driver has DbReadVariantColumnValue. Gives the number of
  // those before the first that failed.
  std::size_t readValues(DbHandle rowset, std::span<const BoundColumn> columns, std::span<Variant* const> values);
  // Several records in one call: appends their values, record after record. When one can't be read, this answers why,
  // and the next call goes on behind it. The record that is read when the time is up is the last one.
  DbErr readRecords(DbHandle rowset, DbReadDirection direction, bool isFirstRead, std::span<const BoundColumn> columns,
                    std::size_t maximum, std::vector<Variant>& values, Owned<DbErrorInfo>* error = nullptr,
                    std::optional<std::chrono::steady_clock::time_point> deadline = {});

  // ---- The rest ----

  DbErr DbCanOpenDataFile(const std::u16string& file, const std::u16string& currentDirectory, std::uint32_t& score,
                          Owned<DbErrorInfo>* error = nullptr);
  DbErr DbGetServerFunctionInfo(DbHandle connection, std::uint32_t flags,
                                std::optional<Owned<DbServerFunctionInfoList>>& functions,
                                Owned<DbErrorInfo>* error = nullptr);
  DbErr DbParseExpressionOnServer(DbHandle connection, DbFieldInfo& field, std::span<DbTableInfo*> tables,
                                  Owned<DbErrorInfo>* error = nullptr);
  DbErr DbConvertValueToString(DbHandle connection, const DbValue& value, std::uint32_t type, std::uint32_t attributes,
                               bool quoteStrings, std::u16string& text, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbHandleUIPropertyRequest(DbHandle connection, std::uint32_t request, const std::u16string& context,
                                  const std::u16string& currentDirectory, const DbPropertyCollection* properties,
                                  std::optional<Owned<DbPropertyCollection>>& returned,
                                  Owned<DbErrorInfo>* error = nullptr);
  DbErr DbGetNativeConnectionPtr(DbHandle connection, IUnknown** object, Owned<DbErrorInfo>* error = nullptr);
  DbErr DbGetConnectionParameters(DbHandle connection, std::vector<Owned<DbParameterInfo>>& parameters,
                                  Owned<DbErrorInfo>* error = nullptr);
  DbErr DbSetConnectionParameterValues(DbHandle connection, std::uint32_t count, DbParameterInfo** parameters,
                                       DbValue** values, Owned<DbErrorInfo>* error = nullptr);

  // Runs a function where the driver is called, so that the calls it makes follow each other without
  // a change of threads. What it throws comes back.
  DbErr MarshalCallback(const std::function<HRESULT()>& callback, HRESULT& result);

  // ---- Reading ahead ----

  // For the values of these columns, of which there must be some.
  DbErr createRecordPool(DbHandle rowset, std::vector<BoundColumn> columns, std::unique_ptr<DbRecordPool>& pool);

 private:
  enum CallMode : unsigned {
    Plain = 0,
    LoadsFirst = 1,
    Gated = 2,    // counts towards the calls that a module gets at the same time
    Cancels = 4,  // doesn't wait for the call that it is to cancel
    Withdrawable = 8,
  };

  DbErr initialize(Owned<DbErrorInfo>* error);
  DbErr keepDriverInUse() const;
  // A driver may say of a connection to be opened whether any thread may use it.
  void decideThreadSafety(const DbLogonInfo& logon, const std::u16string& currentDirectory);

  void InitPerThread();
  void UninitPerThread();
  DbErr DbInitialize(Owned<DbErrorInfo>* error);
  DbErr DbTerminate();
  std::optional<bool> DbCanMakeThreadSafeConnection(const DbLogonInfo& logon, const std::u16string& currentDirectory);

  // The frame of every driver call. The function gets the driver's exports and the place for its
  // errors, and runs on the thread that calls the driver.
  template <auto... entryPoints, class Function>
  DbErr call(unsigned mode, Owned<DbErrorInfo>* error, const Function& function);
  template <auto entryPoint, class... Arguments>
  DbErr forward(unsigned mode, Owned<DbErrorInfo>* error, Arguments... arguments);
  template <auto... entryPoints, class Function>
  DbErr callModule(unsigned mode, Owned<DbErrorInfo>* error, const Function& function);
  template <class Function>
  DbErr runWhereDriverIsCalled(unsigned mode, const Function& function);

  const char16_t* language() const { return settings_.language.c_str(); }

  const DbDllSettings settings_;

  std::atomic<std::uint32_t> cancels_ = 0;  // of whatever is being executed

  // Held while what follows changes. Recursive, since a caller that waits for the driver's thread runs
  // what is posted to it.
  std::recursive_mutex setupMutex_;
  bool wasInitialized_ = false;
  std::atomic<bool> isReady_ = false;  // the rest is there to be used
  std::shared_ptr<DbDllModule> module_;
  std::atomic<bool> isThreadSafe_ = false;
  std::shared_ptr<DriverThread> thread_;  // where the driver is called unless it is thread-safe
  std::optional<DbDllModule::ThreadUse> threadUse_;
};

// Starts and stops the driver threads, for the first session and after the last one.
DbErr InitDbThreadPool();
DbErr TermDbThreadPool();
// Ends the use of drivers that are costly to start, which otherwise lasts as long as there are driver threads. False
// when there are none.
bool StopKeptDrivers();

// Compares file names only.
bool IsSameDllFile(const DbDll& dbDll, std::u16string_view path);

}  // namespace tv
