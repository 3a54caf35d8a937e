#pragma once

// What a driver exports. A driver is a module named tvdb_<name>.dll that defines any of these
// functions; the engine finds them by name, and what is missing counts as "not implemented".
//
// - The result is a status: DbErr_NoError, one of the statuses below, or any other of the driver's.
// - On failure a driver may store a chain of errors at `error`, which the engine gives back to
//   DbFreeErrorInfo. The texts reach the user: name what went wrong and what to do, never a secret.
// - Connections, rowsets, bindings and bookmarks are the driver's own values; 0 means none. Close
//   and free calls may come after the connection was logged off, and must do no harm then.
// - A driver whose IsThreadSafe is missing or answers 0 is called on one thread only, one call at a
//   time. Whatever it answers, cancel calls may come from any thread, while another call is running.
// - The functions have C linkage, but this header is C++: texts in VARIANTs, arrays and blobs are made by
//   the C++ functions of libtvplatform. driverkit/driver.h has all this as classes to derive from.

#include <tvplatform/variant.h>
#include <tvqe/driver_query.h>
#include <tvqe/driver_records.h>

using DbErr = std::uint32_t;
inline constexpr DbErr DbErr_NoError = 0;
inline constexpr DbErr DbErr_OutOfMemory = 10;
inline constexpr DbErr DbErr_Unexpected = 11;
inline constexpr DbErr DbErr_InvalidArgument = 12;
inline constexpr DbErr DbErr_NotImplemented = 13;
inline constexpr DbErr DbErr_Canceled = 20;
inline constexpr DbErr DbErr_Busy = 30;
inline constexpr DbErr DbErr_UnknownCallbackCode = 100;
inline constexpr DbErr DbErr_StillExecuting = 300;  // a logon or query that goes on; ask again
inline constexpr DbErr DbErr_NoSuchTable = 302;     // the source answered that it has no such table
inline constexpr DbErr DbErr_NoMoreRecords = 500;
inline constexpr DbErr DbErr_CannotGoBack = 501;
inline constexpr DbErr DbErr_UnsupportedType = 600;
inline constexpr DbErr DbErr_BufferTooSmall = 601;
inline constexpr DbErr DbErr_DllNotLoaded = 700;
inline constexpr DbErr DbErr_JoinTreeMisuse = 801;
inline constexpr DbErr DbErr_LinkTreeMisuse = 802;
inline constexpr DbErr DbErr_WrongOperand = 803;

using DbHandle = std::uint64_t;

// Answers code 1 with the engine's version (major << 16 | minor), 2 and 3 with the host development
// environment's object and project, anything else with DbErr_UnknownCallbackCode.
using DbDriverCallback = DbErr (*)(std::uint32_t code, std::uint32_t* value);

// Copy what you keep: the texts are gone after DbInitialize.
struct DbDriverInfo {
  std::uint32_t structSize = 56;
  DbDriverCallback callback = nullptr;
  std::uint32_t runtimeLocation = 0;
  const char16_t* searchPath = nullptr;
  const char16_t* tempPath = nullptr;
  std::uint16_t threadSafeMode = 0;
  std::uint16_t reserved = 0;
  std::uint32_t firstPassThroughValue = 0;
  std::uint32_t secondPassThroughValue = 0;
};
static_assert(sizeof(DbDriverInfo) == 56 && offsetof(DbDriverInfo, searchPath) == 24 &&
              offsetof(DbDriverInfo, threadSafeMode) == 40 && offsetof(DbDriverInfo, firstPassThroughValue) == 44 &&
              offsetof(DbDriverInfo, secondPassThroughValue) == 48);

// Codes of DbGetInfo. Answers are 0 or 1 unless noted.
enum DbInfoCode : std::uint32_t {
  DbInfo_CanPushDownSorting = 1,
  DbInfo_CanPushDownGrouping = 2,
  DbInfo_CanPushDownSelection = 3,
  DbInfo_CanPushDownSelectIsNull = 4,
  DbInfo_CanPushDownOrSelections = 5,
  DbInfo_CanPushDownAggregation = 6,  // a summary without groups needs this or grouping
  DbInfo_ExpressionsSupported = 7,
  DbInfo_CanDoSelectDistinct = 8,
  DbInfo_CanShowSqlQuery = 9,
  DbInfo_CanConnectAsync = 10,
  DbInfo_CanExecuteAsync = 11,
  DbInfo_CanOpenDataFiles = 12,
  DbInfo_CanUseConnectionStrings = 13,
  DbInfo_CanScrollRowsets = 14,
  DbInfo_CanUseBookmarks = 15,
  DbInfo_SupportedJoinTypes = 16,  // bits of QEJoinTypeEnum
  DbInfo_SupportedLinkTypes = 17,  // bits of QELinkOperatorEnum
  DbInfo_Quotes = 18,              // opening quote << 16 | closing quote, as UTF-16 units
  DbInfo_SecondQuotes = 19,
  DbInfo_ThirdQuotes = 20,
  DbInfo_ResourceVersion = 21,  // a number
  DbInfo_FetchValuesSequentially = 23,
  DbInfo_CanAttachToRowsets = 24,
  DbInfo_AnswersBeforeLogon = 25,  // 0: what depends on the source is asked for only when logged on
  DbInfo_CanExecuteCommand = 26,
  DbInfo_ApplyInnerJoinsFirst = 27,
  DbInfo_LinksAreReadOnly = 28,
  DbInfo_TablesAreTableJoined = 29,
  DbInfo_ExternalIndexesAreSupported = 30,
  DbInfo_SortLinksByJoinType = 31,
  DbInfo_SortLinksByLevel = 32,
  DbInfo_AvoidCyclicSmartLinks = 33,
  DbInfo_AvoidManyToOneSmartLinks = 34,
  DbInfo_CanVerifyLightly = 35,
  DbInfo_CanHandleParameterizedCommand = 36,
  DbInfo_CanSupportExternalJoins = 37,
  // The source takes texts for equal only if they have the same letters, and each column either ignores the case of
  // all letters from A to Z or of none. Joins over several connections are faster then.
  DbInfo_ComparesTextsByLetter = 100,
};

enum DbReadDirection : std::uint32_t {
  DbRead_First = 1,
  DbRead_Next = 2,
  DbRead_Previous = 3,
  DbRead_Last = 4,
  DbRead_Bookmark = 5,
};

#pragma GCC visibility push(default)
extern "C" {

// ---- Start and stop ----

std::int32_t IsThreadSafe();     // asked once, when the driver has been loaded
std::int32_t InitPerThread();    // on each thread where a connection starts to use the driver
std::int32_t UninitPerThread();  // when the last of that thread's connections is done with it
void DbForceInitialize();        // before DbInitialize, on the thread of the first caller and on the driver's own
DbErr DbInitialize(const DbDriverInfo* info, const char16_t* language, DbErrorInfo** error);
DbErr DbTerminate(const char16_t* language, DbErrorInfo** error);
DbErr DbGetInfo(DbHandle connection, std::uint32_t code, std::uint32_t* answer, DbErrorInfo** error);
DbErr DbFetchDatabaseType(const char16_t* language, char16_t** type, DbErrorInfo** error);

// ---- Logon ----

// Whether the connection to be opened may be used from any thread; asked once, before its logon.
DbErr DbCanMakeThreadSafeConnection(const DbLogonInfo* logon, const char16_t* currentDirectory,
                                    const char16_t* language, std::int32_t* isThreadSafe);
// The returned record holds what the connection is to keep of its logon properties, and is taken
// over on failure too. DbErr_StillExecuting: called again with the same connection until it is done.
DbErr DbLogonServer(const DbLogonInfo* logon, DbLogonInfo** returned, const DbBoolArgument* asynchronous,
                    const char16_t* currentDirectory, const char16_t* language, DbHandle* connection,
                    DbErrorInfo** error);
DbErr DbLogoffServer(DbHandle connection, DbErrorInfo** error);
DbErr DbCancelLogon(DbHandle connection, DbErrorInfo** error);
DbErr DbFreeLogonInfo(DbLogonInfo* logon);
DbErr DbFetchServerName(DbHandle connection, char16_t** name, DbErrorInfo** error);
// Answers 1 when both describe the same logon.
DbErr DbMatchLogonInfo(const DbLogonInfo* logon, const DbLogonInfo* other, const char16_t* currentDirectory,
                       const char16_t* otherDirectory, const char16_t* language, const DbBoolArgument* matchUser,
                       std::uint32_t* isMatch);
DbErr DbFetchLogonUIInfo(DbHandle connection, const DbLogonInfo* logon, const char16_t* currentDirectory,
                         const char16_t* language, DbLogonInfo** returned, DbErrorInfo** error);
DbErr DbUpdateLogonInfo(DbHandle connection, const DbLogonInfo* logon, DbLogonInfo** returned,
                        const char16_t* currentDirectory, const char16_t* language, DbErrorInfo** error);

// ---- Catalogue ----

DbErr DbFetchTableQualifiers(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* parent,
                             DbNameList*** qualifiers, std::uint32_t* count, DbErrorInfo** error);
DbErr DbFreeTableQualifiers(std::uint32_t count, DbNameList** qualifiers);
// `onlyDirect`: without the tables that are in a further level below the qualifier.
DbErr DbFetchTableList(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* qualifier,
                       std::uint16_t onlyDirect, DbTableInfo*** tables, std::uint32_t* count, DbErrorInfo** error);
DbErr DbFreeTableList(std::uint32_t* count, DbTableInfo** tables);  // the count comes by its address here
DbErr DbFetchTableInfo(DbHandle connection, const char16_t* name, DbTableInfo** table, DbErrorInfo** error);
DbErr DbFetchTableInfoEx(DbHandle connection, const char16_t* name, const DbFetchTableInfoOptions* options,
                         DbTableInfo** table, DbErrorInfo** error);  // preferred to DbFetchTableInfo
DbErr DbFreeTableInfo(DbTableInfo* table);
// Success accepts the table's alias, or the suggestion that is returned in its place.
DbErr DbCheckValidAlias(const DbTableInfo* table, char16_t** suggestion, DbErrorInfo** error);
DbErr DbFetchChildTableAndFieldList(DbHandle connection, const DbTableInfo* parent, DbTableInfo*** tables,
                                    std::uint32_t* tableCount, DbFieldInfo**** fields, std::uint32_t** fieldCounts,
                                    DbErrorInfo** error);
DbErr DbFreeChildTableAndFieldList(DbTableInfo*** tables, std::uint32_t* tableCount, DbFieldInfo**** fields,
                                   std::uint32_t** fieldCounts, DbErrorInfo** error);
DbErr DbFetchTableFields(DbHandle connection, const DbTableInfo* table, std::uint32_t parameterCount,
                         DbParameterInfo** parameters, DbValue** parameterValues, std::uint32_t* count,
                         DbFieldInfo*** fields, DbErrorInfo** error);
DbErr DbFreeFieldList(std::uint32_t count, DbFieldInfo** fields);
DbErr DbFetchTableParameters(DbHandle connection, const DbTableInfo* table, std::uint32_t* count,
                             DbParameterInfo*** parameters, DbErrorInfo** error);
DbErr DbFreeParametersList(std::uint32_t count, DbParameterInfo** parameters);
DbErr DbFetchTableIndexes(DbHandle connection, const DbTableInfo* table, std::uint32_t* count, DbIndexInfo*** indexes,
                          DbErrorInfo** error);
DbErr DbFreeIndexList(std::uint32_t count, DbIndexInfo** indexes);
// Either table may be null: then the keys of the other one to any table.
DbErr DbGetForeignKeyInfo(DbHandle connection, const DbTableInfo* primaryKeyTable, const DbTableInfo* foreignKeyTable,
                          std::uint32_t* count, DbForeignKeyInfo*** keys, DbErrorInfo** error);
DbErr DbFreeForeignKeyInfoList(std::uint32_t count, DbForeignKeyInfo** keys);

// ---- Queries ----

DbErr DbBuildCommand(DbHandle connection, const DbQueryDefinition* query, const DbQueryOptionsBlock* options,
                     std::uint16_t forDisplay, char16_t** text, DbErrorInfo** error);
// Runs a query definition, or the command text when there is one. `parameterOutput` has a slot for
// each parameter value, and is null when there are none. A value that the driver puts into a slot becomes
// the engine's, which frees it with delete and never gives it back. So make it with driverkit/values.h:
// `parameterOutput[i] = tv::makeValue(type, &value).release()`. Never put in one that is static, from
// malloc, or still used by the driver.
DbErr DbExecuteQuery(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                     const DbQueryOptionsBlock* options, const char16_t* commandText, std::uint32_t reserved,
                     DbHandle* rowset, DbValue** parameterOutput, DbErrorInfo** error);
DbErr DbExecuteQueryEx(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                       const DbQueryOptionsBlock* options, const char16_t* commandText, std::uint32_t reserved,
                       std::uint32_t bindCount, const DbBindInfo* bindings, DbHandle* rowset, DbValue** parameterOutput,
                       DbErrorInfo** error);  // preferred to DbExecuteQuery
DbErr DbCancelQuery(DbHandle connection, DbHandle rowset, DbErrorInfo** error);
DbErr DbCanAttachToRowset(VARIANT rowsetInformation, const char16_t* language, std::uint32_t* score,
                          DbErrorInfo** error);
DbErr DbAttachToRowset(VARIANT rowsetInformation, const char16_t* language, DbHandle* rowset, DbLogonInfo** logon,
                       char16_t** name, char16_t** text, DbErrorInfo** error);
DbErr DbCloseRowset(DbHandle rowset, DbErrorInfo** error);
DbErr DbUpdateFilter(DbHandle rowset, const DbRangeInfoNode* filter, DbErrorInfo** error);

// ---- Records ----

DbErr DbFetchRowsetFields(DbHandle rowset, std::uint32_t* count, DbFieldInfo*** fields, DbErrorInfo** error);
DbErr DbBindToField(DbHandle rowset, const DbBindInfo* field, DbHandle* binding, DbErrorInfo** error);
DbErr DbBindToFieldEx(DbHandle rowset, const DbBindInfo* field, std::uint16_t* usesClientBuffer, DbHandle* binding,
                      DbErrorInfo** error);  // preferred to DbBindToField
DbErr DbFreeFieldBinding(DbHandle binding);
DbErr DbReadRecord(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, const DbBoolArgument* isFirstRead,
                   DbErrorInfo** error);
// Also writes the values of the fields that are bound to client buffers.
DbErr DbReadRecordEx(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, const DbBoolArgument* isFirstRead,
                     const DbHandle* bindings, const std::uint32_t* types, const std::uint32_t* sizes,
                     std::uint32_t count, std::uint16_t* nulls, std::uint32_t* returnedTypes, std::uint32_t* valueFlags,
                     DbErrorInfo** error);
DbErr DbGetBookmark(DbHandle rowset, DbHandle* bookmark, DbErrorInfo** error);
DbErr DbFreeBookmark(DbHandle bookmark);
DbErr DbGetNRecords(DbHandle rowset, std::uint32_t reserved, std::uint32_t* count, DbErrorInfo** error);
// Fills `*buffer`, or puts a buffer of the driver's in its place, which the engine gives back to
// DbFreeFieldValue unless `valueFlags` has DbValue_DoNotFreeBuffer. A blob is an HGLOBAL in that place
// (tvplatform/memory.h), given back to DbFreeBlob. Dates come as a 4-byte day number, times as 4 bytes
// of seconds, date-times as both.
DbErr DbReadFieldValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size, void** buffer,
                       std::uint32_t bufferSize, std::uint16_t* isNull, std::uint32_t* returnedType,
                       std::uint32_t* valueFlags, DbErrorInfo** error);
DbErr DbReadVariantColumnValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size,
                               VARIANT* value, DbErrorInfo** error);  // preferred to DbReadFieldValue
DbErr DbFreeFieldValue(void* buffer);

// ---- The rest ----

// The driver with the highest score opens the file; 0: can't.
DbErr DbCanOpenDataFile(const char16_t* file, const char16_t* currentDirectory, const char16_t* language,
                        std::uint32_t* score, DbErrorInfo** error);
// Flags: 1 server functions, 2 aggregate functions.
DbErr DbGetServerFunctionInfo(DbHandle connection, std::uint32_t flags, DbServerFunctionInfoList** functions,
                              DbErrorInfo** error);
DbErr DbFreeServerFunctionInfo(DbServerFunctionInfoList* functions);
// Fills in the value type, size, attributes and precision of an expression field.
DbErr DbParseExpressionOnServer(DbHandle connection, DbFieldInfo* field, std::uint32_t tableCount, DbTableInfo** tables,
                                DbErrorInfo** error);
DbErr DbFreeString(char16_t* text);
DbErr DbFreeBlob(void* block);
DbErr DbFreeErrorInfo(DbErrorInfo* error);
// A value as a literal of the source's command language.
DbErr DbConvertValueToString(DbHandle connection, const DbValue* value, std::uint32_t type, std::uint32_t attributes,
                             std::uint16_t quoteStrings, char16_t** text, DbErrorInfo** error);
DbErr DbHandleUIPropertyRequest(DbHandle connection, std::uint32_t request, const char16_t* context,
                                const char16_t* currentDirectory, const char16_t* language,
                                const DbPropertyCollection* properties, DbPropertyCollection** returned,
                                DbErrorInfo** error);
DbErr DbFreePropertyCollection(DbPropertyCollection* properties);
DbErr DbGetNativeConnectionPtr(DbHandle connection, IUnknown** object, DbErrorInfo** error);
DbErr DbGetConnectionParameters(DbHandle connection, const DbSizeOnlyRecord* options, std::uint32_t* count,
                                DbParameterInfo*** parameters, DbErrorInfo** error);
DbErr DbSetConnectionParameterValues(DbHandle connection, std::uint32_t count, DbParameterInfo** parameters,
                                     DbValue** values, DbErrorInfo** error);
}
#pragma GCC visibility pop
