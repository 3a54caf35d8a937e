#pragma once

#include <tvplatform/values.h>

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "driverkit/driver.h"

// What a scripted driver does, and what it has seen. Set up before the engine gets to know the driver.
struct Script {
  struct Column {
    std::u16string name;
    std::uint32_t type = QEStringValue;
    std::uint32_t size = 0;
  };
  struct Table {
    std::u16string name;
    std::vector<Column> columns;
    std::vector<std::vector<tv::Variant>> rows{};
    std::uint32_t type = 1;                  // QETableTypeEnum
    std::vector<std::u16string> children{};  // names of tables below this one
    std::vector<tv::Owned<DbParameterInfo>> parameters{};
    std::vector<tv::Owned<DbIndexInfo>> indexes{};
    std::map<std::size_t, tv::DriverError> failures{};  // of reading a row, counted from 0
    std::vector<std::u16string> path{};                 // its qualifiers, the outermost first
  };
  struct Call {
    std::string entryPoint;
    std::thread::id thread;
  };

  // A query gives the rows of its first table, with the fields that it asks for; a command text is the
  // name of a table. Nothing is joined, filtered or sorted.
  std::vector<Table> tables;
  std::map<std::u16string, std::u16string, std::less<>> plainNames;  // by which tables are found, too, with their own
  std::vector<tv::Owned<DbForeignKeyInfo>> foreignKeys;
  std::vector<tv::Owned<DbNameList>> qualifiers;  // besides those of the tables' paths
  std::vector<tv::Owned<DbParameterInfo>> connectionParameters;
  tv::Owned<DbServerFunctionInfoList> serverFunctions;
  std::map<std::uint32_t, std::uint32_t> info;  // answers of DbGetInfo
  std::optional<tv::Owned<DbLogonInfo>> returnedLogon;
  bool isThreadSafe = false;
  std::optional<bool> isThreadSafeConnection;
  bool canGoBack = true;
  std::u16string serverName = u"Scripted server";
  std::optional<bool> matches;  // otherwise logons with as many properties do
  std::function<void(const DbLogonInfo&)> onLogon;
  std::uint32_t uiRequest = 0;  // the latest one of a logon dialog
  int pendingLogons = 0;        // that many calls answer that the logon goes on
  int pendingExecutions = 0;    // of each query
  std::uint32_t score = 0;      // for data files and rowsets to attach to; the latter show the first table

  // By entry point. "logon" fails after the returned logon has been filled in, "execution" after the
  // pending executions.
  std::map<std::string, tv::DriverError, std::less<>> failures;
  // Runs in every call, on its thread. It may wait, or throw a tv::DriverError.
  std::function<void(std::string_view entryPoint)> onCall;
  std::function<void(const DbDriverInfo&)> onInitialize;
  std::function<void(const DbFetchTableOptions*, const DbNameList*)> onListing;  // of tables and qualifiers
  // Of a table whose fields are asked for, or of the connection.
  std::function<void(std::span<DbParameterInfo* const>, DbValue* const*)> onParameterValues;
  std::function<void(const DbTableInfo* primaryKeyTable, const DbTableInfo* foreignKeyTable)> onForeignKeys;
  std::function<void(const DbFieldInfo&, std::span<DbTableInfo* const>)> onExpression;
  std::function<void(std::uint32_t direction, bool isFirstRead)> onRead;
  std::function<void(const tv::DriverQuery&)> onQuery;  // of executions and of commands to be built

  std::string_view forgets;  // to give a "driver", a "connection" or the "rowset" of a query

  std::vector<std::vector<const void*>> executionArguments;  // of DbExecuteQuery, where they stand

  // Every call, in order.
  std::vector<Call> calls() const {
    const std::lock_guard lock(mutex_);
    return calls_;
  }
  std::ptrdiff_t countCalls(std::string_view entryPoint) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::count(calls_, entryPoint, &Call::entryPoint);
  }
  void forgetCalls() {
    const std::lock_guard lock(mutex_);
    calls_.clear();
  }
  bool recordsCalls = true;  // not for long runs

  // ---- For the driver ----

  void record(const char* entryPoint) {
    if (!recordsCalls) return;
    const std::lock_guard lock(mutex_);
    calls_.push_back({entryPoint, std::this_thread::get_id()});
  }
  void enter(const char* entryPoint) {
    record(entryPoint);
    if (onCall) onCall(entryPoint);
    failIfTold(entryPoint);
  }
  void failIfTold(std::string_view entryPoint) const {
    const auto failure = failures.find(entryPoint);
    if (failure != failures.end()) throw failure->second;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<Call> calls_;
};
