/*
 * Keeps the names of the driver functions in one list macro, from which code is generated by
 * passing it another macro. Here it makes DriverExports, a struct with one function pointer for
 * each name; DbDllModule::load applies the same list to fill these pointers from a driver's file.
 * Member, type and looked-up name therefore can't drift apart, and a new function needs just one
 * more entry, provided that the driver API header declares it.
 */
#pragma once

#include <tvqe/driver_api.h>

// Every function that the engine looks for in a driver.
#define TV_DRIVER_EXPORTS(X)       \
  X(IsThreadSafe)                  \
  X(InitPerThread)                 \
  X(UninitPerThread)               \
  X(DbForceInitialize)             \
  X(DbInitialize)                  \
  X(DbTerminate)                   \
  X(DbGetInfo)                     \
  X(DbFetchDatabaseType)           \
  X(DbCanMakeThreadSafeConnection) \
  X(DbLogonServer)                 \
  X(DbLogoffServer)                \
  X(DbCancelLogon)                 \
  X(DbFreeLogonInfo)               \
  X(DbFetchServerName)             \
  X(DbMatchLogonInfo)              \
  X(DbFetchLogonUIInfo)            \
  X(DbUpdateLogonInfo)             \
  X(DbFetchTableQualifiers)        \
  X(DbFreeTableQualifiers)         \
  X(DbFetchTableList)              \
  X(DbFreeTableList)               \
  X(DbFetchTableInfo)              \
  X(DbFetchTableInfoEx)            \
  X(DbFreeTableInfo)               \
  X(DbCheckValidAlias)             \
  X(DbFetchChildTableAndFieldList) \
  X(DbFreeChildTableAndFieldList)  \
  X(DbFetchTableFields)            \
  X(DbFreeFieldList)               \
  X(DbFetchTableParameters)        \
  X(DbFreeParametersList)          \
  X(DbFetchTableIndexes)           \
  X(DbFreeIndexList)               \
  X(DbGetForeignKeyInfo)           \
  X(DbFreeForeignKeyInfoList)      \
  X(DbBuildCommand)                \
  X(DbExecuteQuery)                \
  X(DbExecuteQueryEx)              \
  X(DbCancelQuery)                 \
  X(DbCanAttachToRowset)           \
  X(DbAttachToRowset)              \
  X(DbCloseRowset)                 \
  X(DbUpdateFilter)                \
  X(DbFetchRowsetFields)           \
  X(DbBindToField)                 \
  X(DbBindToFieldEx)               \
  X(DbFreeFieldBinding)            \
  X(DbReadRecord)                  \
  X(DbReadRecordEx)                \
  X(DbGetBookmark)                 \
  X(DbFreeBookmark)                \
  X(DbGetNRecords)                 \
  X(DbReadFieldValue)              \
  X(DbReadVariantColumnValue)      \
  X(DbFreeFieldValue)              \
  X(DbCanOpenDataFile)             \
  X(DbGetServerFunctionInfo)       \
  X(DbFreeServerFunctionInfo)      \
  X(DbParseExpressionOnServer)     \
  X(DbFreeString)                  \
  X(DbFreeBlob)                    \
  X(DbFreeErrorInfo)               \
  X(DbConvertValueToString)        \
  X(DbHandleUIPropertyRequest)     \
  X(DbFreePropertyCollection)      \
  X(DbGetNativeConnectionPtr)      \
  X(DbGetConnectionParameters)     \
  X(DbSetConnectionParameterValues)

namespace tv {

// Null for what the driver doesn't export.
struct DriverExports {
// DbLogonServer becomes a pointer member of that name with the type of the global function
// DbLogonServer. The leading colons are needed, since the member has the same name as the
// function. Within decltype the function is only named, not used, so the engine needn't link to
// it.
#define TV_MEMBER(name) decltype(&::name) name = nullptr;
  // The order of the list fixes just the layout of the struct: each pointer is looked up by name,
  // not by position.
  TV_DRIVER_EXPORTS(TV_MEMBER)
#undef TV_MEMBER
};

}  // namespace tv
