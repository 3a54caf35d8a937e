// The calls into a driver.

#include <tvplatform/memory.h>

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <tuple>
#include <utility>

#include "core/logging.h"
#include "core/running_call.h"
#include "core/value_conversion.h"
#include "driver/db_dll.h"
#include "driver/record_pool.h"
#include "driver/status_of.h"
#include "driver/table_filter.h"

namespace tv {
namespace {

// Gives a result back to the driver at the end of a scope.
template <class Free, class... Arguments>
class GiveBack {
 public:
  // The arguments are copied when the guard is made, so a later change to the caller's variables
  // does not reach the driver. Where the driver wants an address, as for the table list, the
  // pointer is copied and what it points to must outlive the guard.
  explicit GiveBack(Free* free, Arguments... arguments) : free_(free), arguments_(arguments...) {}
  // A destructor must not throw, so the driver's free function runs inside statusOf. A driver
  // without that function counts as DbErr_NotImplemented. Either failure only trips the assertion,
  // since a scope that is ending has no caller to tell.
  ~GiveBack() {
    [[maybe_unused]] const DbErr status =
        free_ ? statusOf([this] { return std::apply(free_, arguments_); }) : DbErr_NotImplemented;
    TV_ASSERT(status == DbErr_NoError);
  }
  // A copy would hand the same memory back to the driver twice.
  GiveBack(const GiveBack&) = delete;
  GiveBack& operator=(const GiveBack&) = delete;

 private:
  Free* free_;
  std::tuple<Arguments...> arguments_;
};

// Callers first build the whole list in a vector of their own and then move it over, so a copy
// that throws halfway leaves target as it was.
template <class T>
void append(std::vector<T>& target, std::vector<T> items) {
  target.insert(target.end(), std::move_iterator(items.begin()), std::move_iterator(items.end()));
}

// What a driver hands out, to be filled by the call whose status comes last. On failure the driver
// keeps it.

struct DriverText {
  char16_t* text = nullptr;

  // The driver call is written as the status argument. Arguments are evaluated before the body
  // runs, so text is already filled when it is read here. A failure leaves target untouched, while
  // success without a text makes it empty.
  DbErr copyTo(std::u16string& target, decltype(&::DbFreeString) free, DbErr status) const {
    if (status != DbErr_NoError) return status;
    target.clear();
    if (!text) return status;
    // The guard has to exist before the assignment, which can throw when memory runs out. The
    // driver's text is then still given back.
    const GiveBack giveBack(free, text);
    target = text;
    return status;
  }
};

template <class R>
struct DriverRecord {
  R* record = nullptr;

  // Success without a record leaves target empty, so callers must test the optional as well as the
  // status. DbLogonServer uses this form directly, because it wants the record after a failed
  // logon too.
  template <class Free>
  void copyTo(std::optional<Owned<R>>& target, Free* free) const {
    target.reset();
    if (!record) return;
    const GiveBack giveBack(free, record);
    // The driver's record goes back as soon as this scope ends. After that only what Owned took
    // from it may be used.
    target.emplace(record);
  }
  // A failed status leaves target alone. The methods that use this form reset their optional
  // before the call, so no result of an earlier call survives a failure.
  template <class Free>
  DbErr copyTo(std::optional<Owned<R>>& target, Free* free, DbErr status) const {
    if (status == DbErr_NoError) copyTo(target, free);
    return status;
  }
};

template <class R>
struct DriverList {
  R** records = nullptr;
  std::uint32_t count = 0;

  // Adds to target and never clears it, so entries from earlier calls stay in front. Unlike a text
  // or a record, a list is given back after every success, even when records is null and count is
  // 0.
  template <class Free>
  DbErr appendTo(std::vector<Owned<R>>& target, Free* free, DbErr status) const {
    if (status != DbErr_NoError) return status;
    const GiveBack giveBack(free, count, records);
    append(target, copyList(records, count));
    return status;
  }
};

// A path of names as drivers see it.
class QualifierPath {
 public:
  // For the names a, b, c the nodes are 0, 1 and 2. Node 1 has node 0 as its parent, and node 0
  // has one child, reached through children_[1]. Both vectors get their full size at once because
  // the nodes point into them, and growing would leave those pointers dangling. The names are not
  // copied, so they must outlive the path.
  explicit QualifierPath(std::span<const std::u16string> names) : nodes_(names.size()), children_(names.size()) {
    for (std::size_t i = 0; i < names.size(); ++i) {
      nodes_[i].name = const_cast<char16_t*>(names[i].c_str());  // drivers only read it
      if (i == 0) continue;
      // A node's children are an array of pointers, so each child needs a slot whose address its
      // parent can hold. Slot 0 stays null, as the outermost name is nobody's child.
      children_[i] = &nodes_[i];
      nodes_[i].parent = &nodes_[i - 1];
      nodes_[i - 1].childCount = 1;
      nodes_[i - 1].children = &children_[i];
    }
  }

  // An empty path gives null. Otherwise the node belongs to this object, and the outer names are
  // reached from it through parent.
  const DbNameList* innermost() const { return nodes_.empty() ? nullptr : &nodes_.back(); }

 private:
  std::vector<DbNameList> nodes_;
  std::vector<DbNameList*> children_;
};

}  // namespace

// ---- The frame ----

template <auto... entryPoints, class Function>
DbErr DbDll::call(unsigned mode, Owned<DbErrorInfo>* error, const Function& function) {
  // Methods with LoadsFirst may be the first to use the driver. Every other method expects that an
  // earlier call has made it ready.
  if (mode & LoadsFirst) {
    if (const DbErr status = ensureInitialized(error)) return status;
  }
  // The test is repeated after the assertion, so that where the assertion does not stop the
  // program the call ends with DbErr_DllNotLoaded and the driver is not entered.
  TV_ASSERT(isReady_);
  if (!isReady_) return DbErr_DllNotLoaded;
  return callModule<entryPoints...>(mode, error, function);
}

template <auto entryPoint, class... Arguments>
DbErr DbDll::forward(unsigned mode, Owned<DbErrorInfo>* error, Arguments... arguments) {
  // Fits entry points that take the error slot last. The arguments are passed by value, so every
  // output has to be given as a pointer, such as &answer in DbGetInfo.
  return call<entryPoint>(mode, error, [&](auto& driver, auto e) { return (driver.*entryPoint)(arguments..., e); });
}

template <auto... entryPoints, class Function>
DbErr DbDll::callModule(unsigned mode, Owned<DbErrorInfo>* error, const Function& function) {
  // Nothing here looks at isReady_. That is why DbInitialize, DbTerminate and
  // DbCanMakeThreadSafeConnection come here directly and do not go through call.
  const DriverExports& driver = module_->exports;
  // One of the listed entry points is enough, and the function then has to choose the one that
  // exists, as DbExecuteQuery does between its two forms. The test comes before any wait for the
  // thread or the gate.
  if (!((driver.*entryPoints != nullptr) || ...)) return DbErr_NotImplemented;

  return runWhereDriverIsCalled(mode, [&] {
    // Declared before the guard for the error record, so it is destroyed after it. The record
    // therefore goes back to the driver while the place at the gate is still held.
    std::optional<CallGate::Place> place;
    if (mode & Gated) place.emplace(module_->gate);
    DbErrorInfo* driverError = nullptr;
    // An exception from the driver or from copying its results becomes a status here, so the lines
    // below still run and an error record that was already handed out is still freed.
    const DbErr status = statusOf([&] { return function(driver, &driverError); });
    if (!driverError) return status;
    // The record is given back in every case, including success and a caller that passed no error
    // to fill.
    const GiveBack giveBack(driver.DbFreeErrorInfo, driverError);
    if (status == DbErr_NoError || !error) return status;
    // The outcome of this copy is ignored on purpose: if the record cannot be copied, the caller
    // still gets the driver's own status, just without the details.
    statusOf([&] {
      *error = Owned<DbErrorInfo>(driverError);
      return DbErr_NoError;
    });
    return status;
  });
}

template <class Function>
DbErr DbDll::runWhereDriverIsCalled(unsigned mode, const Function& function) {
  // Without a driver thread the function simply runs on the caller's thread, and the mode bits
  // Cancels and Withdrawable have no effect.
  if (!needsDriverThread()) return function();
  const RunningCall call(this);
  DbErr status = DbErr_Unexpected;  // stays when the thread has been stopped
  const auto run = [&] { status = function(); };
  // A cancel must not queue behind the call it is meant to stop. It runs on the driver's thread
  // only if that is free, and otherwise right here, at the same time as the running call.
  if (!(mode & Cancels)) {
    const auto outcome = thread_->run(this, run, mode & Withdrawable);
    // Reported as canceled, so the caller can tell a withdrawn call from a stopped thread, which
    // leaves DbErr_Unexpected.
    if (outcome == DriverThread::Outcome::Withdrawn) status = DbErr_Canceled;
  } else if (!thread_->runUnlessBusy(this, run)) {
    run();  // what it cancels is running there
  }
  return status;
}

// ---- Start and stop ----

void DbDll::InitPerThread() {
  // threadUse_ must be set up on the thread that will call the driver, which need not be the one
  // that calls this method.
  runWhereDriverIsCalled(Plain, [this] {
    threadUse_.emplace(*module_);
    return DbErr_NoError;
  });
}

void DbDll::UninitPerThread() {
  // Takes the same route as InitPerThread, so that the object is destroyed on the thread that
  // created it.
  runWhereDriverIsCalled(Plain, [this] {
    threadUse_.reset();
    return DbErr_NoError;
  });
}

DbErr DbDll::DbInitialize(Owned<DbErrorInfo>* error) {
  // The block holds bare pointers into the strings of settings_, and the driver gets its address.
  // Both stay valid for the whole call, since callModule returns only after the work is done.
  DbDriverInfo info;
  info.callback = settings_.callback;
  info.runtimeLocation = settings_.runtimeLocation;
  info.searchPath = settings_.searchPath.c_str();
  info.tempPath = settings_.tempPath.c_str();
  info.threadSafeMode = settings_.threadSafeMode;
  info.firstPassThroughValue = settings_.firstPassThroughValue;
  info.secondPassThroughValue = settings_.secondPassThroughValue;

  // The entry point is optional, and a driver that lacks it is no failure.
  const auto force = [this] {
    if (module_->exports.DbForceInitialize) module_->exports.DbForceInitialize();
    return DbErr_NoError;
  };
  // Decides whether a second thread is involved. If it is, force runs twice, once here on the
  // caller's thread and once on the driver's thread just before DbInitialize. If not, it runs
  // once.
  const bool isCalledElsewhere = needsDriverThread();
  statusOf(force);
  // Uses callModule because call refuses to enter a driver whose isReady_ is not yet set.
  return callModule<&DriverExports::DbInitialize>(Gated, error, [&](auto& driver, auto e) {
    // The status is dropped, so a force that fails does not keep DbInitialize from being tried.
    if (isCalledElsewhere) statusOf(force);
    return driver.DbInitialize(&info, language(), e);
  });
}

DbErr DbDll::DbTerminate() {
  // Passes no error to fill, so a record the driver returns is freed unread and only the status
  // tells how it went.
  return callModule<&DriverExports::DbTerminate>(
      Plain, nullptr, [&](auto& driver, auto e) { return driver.DbTerminate(language(), e); });
}

std::optional<bool> DbDll::DbCanMakeThreadSafeConnection(const DbLogonInfo& logon,
                                                         const std::u16string& currentDirectory) {
  std::int32_t answer = 0;
  const DbErr status =
      callModule<&DriverExports::DbCanMakeThreadSafeConnection>(Plain, nullptr, [&](auto& driver, auto) {
        return driver.DbCanMakeThreadSafeConnection(&logon, currentDirectory.c_str(), language(), &answer);
      });
  // Keeps "no answer" apart from "no". A driver without the entry point gives nullopt, an answer
  // of 0 gives false, and any other number gives true.
  if (status != DbErr_NoError) return std::nullopt;
  return answer != 0;
}

// ---- Logon ----

DbErr DbDll::DbGetInfo(DbHandle connection, std::uint32_t code, std::uint32_t& answer, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbGetInfo>(LoadsFirst | Gated, error, connection, code, &answer);
}

DbErr DbDll::DbFetchDatabaseType(std::u16string& type, Owned<DbErrorInfo>* error) {
  // Unlike DbFetchServerName, this does not clear its output first, so type keeps its old value
  // when the call fails.
  return call<&DriverExports::DbFetchDatabaseType>(LoadsFirst | Gated, error, [&](auto& driver, auto e) {
    DriverText text;
    return text.copyTo(type, driver.DbFreeString, driver.DbFetchDatabaseType(language(), &text.text, e));
  });
}

DbErr DbDll::DbLogonServer(const DbLogonInfo& logon, std::optional<Owned<DbLogonInfo>>& returned, bool asynchronous,
                           const std::u16string& currentDirectory, DbHandle& connection, Owned<DbErrorInfo>* error) {
  // Comes before the early returns below, so that a logon that never reaches the driver cannot
  // leave an old record behind.
  returned.reset();
  // Loading is done by hand here and not through LoadsFirst, because the two steps that follow
  // need the driver before the logon call itself starts.
  if (const DbErr status = ensureInitialized(error)) return status;
  if (!hasEntryPoint(&DriverExports::DbLogonServer)) return DbErr_NotImplemented;
  // Handle 0 asks for a new connection. The thread question is put only then, and before the
  // logon.
  if (connection == 0) decideThreadSafety(logon, currentDirectory);

  const DbBoolArgument options{.flag = asynchronous};
  return call<&DriverExports::DbLogonServer>(Gated, error, [&](auto& driver, auto e) {
    DriverRecord<DbLogonInfo> record;
    DbErr status;
    try {
      status =
          driver.DbLogonServer(&logon, &record.record, &options, currentDirectory.c_str(), language(), &connection, e);
    } catch (...) {
      // The driver writes straight into the caller's handle and may have done so before it threw.
      // Zero keeps the caller from using such a handle. The exception goes on to callModule, which
      // turns it into a status.
      connection = 0;
      throw;
    }
    record.copyTo(returned, driver.DbFreeLogonInfo);  // whatever the status
    return status;
  });
}

DbErr DbDll::DbLogoffServer(DbHandle connection, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbLogoffServer>(Plain, error, connection);
}

DbErr DbDll::DbCancelLogon(DbHandle connection, Owned<DbErrorInfo>* error) {
  // Takes no place at the gate, because the logon it is meant to stop went through the gate itself
  // and may still hold its place.
  return forward<&DriverExports::DbCancelLogon>(Cancels, error, connection);
}

DbErr DbDll::DbFetchServerName(DbHandle connection, std::u16string& name, Owned<DbErrorInfo>* error) {
  // Cleared up front so that the name is also empty when the driver lacks the entry point or is
  // not ready.
  name.clear();
  return call<&DriverExports::DbFetchServerName>(Gated, error, [&](auto& driver, auto e) {
    DriverText text;
    return text.copyTo(name, driver.DbFreeString, driver.DbFetchServerName(connection, &text.text, e));
  });
}

bool DbDll::canMatchLogonInfo() {
  // A driver that cannot be initialized also answers true. False therefore means just one thing:
  // the driver is loaded and lacks the entry point. The load failure itself shows up in
  // DbMatchLogonInfo, which tries again to load.
  return ensureInitialized() != DbErr_NoError || hasEntryPoint(&DriverExports::DbMatchLogonInfo);
}

DbErr DbDll::DbMatchLogonInfo(const DbLogonInfo& logon, const DbLogonInfo& other,
                              const std::u16string& currentDirectory, const std::u16string& otherDirectory,
                              bool matchUser, bool& isMatch) {
  const DbBoolArgument options{.flag = matchUser};
  std::uint32_t answer = 0;
  const DbErr status = call<&DriverExports::DbMatchLogonInfo>(LoadsFirst | Gated, nullptr, [&](auto& driver, auto) {
    return driver.DbMatchLogonInfo(&logon, &other, currentDirectory.c_str(), otherDirectory.c_str(), language(),
                                   &options, &answer);
  });
  // Only an answer of exactly 1 is a match. The answer starts at 0, so a failed call says no
  // match, and the returned status is needed to tell the two apart.
  isMatch = answer == 1;
  return status;
}

DbErr DbDll::DbFetchLogonUIInfo(DbHandle connection, const DbLogonInfo& logon, const std::u16string& currentDirectory,
                                std::optional<Owned<DbLogonInfo>>& returned, Owned<DbErrorInfo>* error) {
  returned.reset();
  return call<&DriverExports::DbFetchLogonUIInfo>(LoadsFirst | Gated, error, [&](auto& driver, auto e) {
    DriverRecord<DbLogonInfo> record;
    return record.copyTo(
        returned, driver.DbFreeLogonInfo,
        driver.DbFetchLogonUIInfo(connection, &logon, currentDirectory.c_str(), language(), &record.record, e));
  });
}

DbErr DbDll::DbUpdateLogonInfo(DbHandle connection, const DbLogonInfo& logon,
                               std::optional<Owned<DbLogonInfo>>& returned, const std::u16string& currentDirectory,
                               Owned<DbErrorInfo>* error) {
  returned.reset();
  // Has no LoadsFirst, so unlike DbFetchLogonUIInfo it ends with DbErr_DllNotLoaded when the
  // driver is not ready.
  return call<&DriverExports::DbUpdateLogonInfo>(Gated, error, [&](auto& driver, auto e) {
    DriverRecord<DbLogonInfo> record;
    return record.copyTo(
        returned, driver.DbFreeLogonInfo,
        driver.DbUpdateLogonInfo(connection, &logon, &record.record, currentDirectory.c_str(), language(), e));
  });
}

// ---- Catalogue ----

DbErr DbDll::DbFetchTableQualifiers(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* parent,
                                    std::vector<Owned<DbNameList>>& qualifiers, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchTableQualifiers>(Gated, error, [&](auto& driver, auto e) {
    // This entry point and the table list take the records before the count, while the lists of
    // fields, parameters, indexes and foreign keys take the count first. Check the order when
    // adding a call.
    DriverList<DbNameList> list;
    return list.appendTo(qualifiers, driver.DbFreeTableQualifiers,
                         driver.DbFetchTableQualifiers(connection, options, parent, &list.records, &list.count, e));
  });
}

DbErr DbDll::DbFetchTableQualifiersAsList(DbHandle connection, const DbFetchTableOptions* options,
                                          std::span<const std::u16string> path,
                                          std::vector<Owned<DbNameList>>& qualifiers, Owned<DbErrorInfo>* error) {
  // The temporary path lives until the end of this full expression, which covers the whole driver
  // call. Storing the result of innermost() in a variable first would leave it dangling.
  return DbFetchTableQualifiers(connection, options, QualifierPath(path).innermost(), qualifiers, error);
}

DbErr DbDll::DbFetchTableList(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* qualifier,
                              bool onlyDirect, std::vector<Owned<DbTableInfo>>& tables, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchTableList>(Gated, error, [&](auto& driver, auto e) {
    // DriverList does not fit here, because the free function wants the address of the count and
    // the tables may have to be filtered before they are added.
    DbTableInfo** records = nullptr;
    std::uint32_t count = 0;
    const DbErr status = driver.DbFetchTableList(connection, options, qualifier, onlyDirect, &records, &count, e);
    if (status != DbErr_NoError) return status;
    // Holds the address of count, so count must keep the driver's value until this scope ends.
    const GiveBack giveBack(driver.DbFreeTableList, &count, records);

    // Drivers need not filter. A single table is what was asked for.
    const DbFetchTableOptions* filter = count > 1 ? options : nullptr;
    // Collects the tables apart from the caller's list, which then gets either all matches or none
    // if a copy throws.
    std::vector<Owned<DbTableInfo>> found;
    // Null records with a count above 0 are treated as an empty list.
    for (const DbTableInfo* table : std::span(records, records ? count : 0)) {
      TV_ASSERT(table);
      if (!table) continue;
      // With three tables each one is tested against the options. With one table, or with null
      // options, filter is null and everything passes.
      if (filter && !TableMatchesFetchOptions(filter, table->tableType, table->name, nullptr)) continue;
      found.emplace_back(table);
    }
    append(tables, std::move(found));
    return status;
  });
}

DbErr DbDll::DbFetchTableListAsNames(DbHandle connection, const DbFetchTableOptions* options,
                                     std::span<const std::u16string> path, bool onlyDirect,
                                     std::vector<Owned<DbTableInfo>>& tables, Owned<DbErrorInfo>* error) {
  // An empty path passes a null qualifier on to the driver.
  return DbFetchTableList(connection, options, QualifierPath(path).innermost(), onlyDirect, tables, error);
}

DbErr DbDll::DbFetchTableInfo(DbHandle connection, const std::u16string& name, const DbFetchTableInfoOptions& options,
                              std::optional<Owned<DbTableInfo>>& table, Owned<DbErrorInfo>* error) {
  table.reset();
  // Either form will do. The Ex form is preferred, and a driver that has only the plain one never
  // sees the options.
  return call<&DriverExports::DbFetchTableInfoEx, &DriverExports::DbFetchTableInfo>(
      Gated, error, [&](auto& driver, auto e) {
        DriverRecord<DbTableInfo> record;
        return record.copyTo(table, driver.DbFreeTableInfo,
                             driver.DbFetchTableInfoEx
                                 ? driver.DbFetchTableInfoEx(connection, name.c_str(), &options, &record.record, e)
                                 : driver.DbFetchTableInfo(connection, name.c_str(), &record.record, e));
      });
}

DbErr DbDll::DbCheckValidAlias(const DbTableInfo& table, std::u16string& suggestion, Owned<DbErrorInfo>* error) {
  // On success without a text the suggestion becomes empty. On failure it keeps what the caller
  // had in it.
  return call<&DriverExports::DbCheckValidAlias>(Plain, error, [&](auto& driver, auto e) {
    DriverText text;
    return text.copyTo(suggestion, driver.DbFreeString, driver.DbCheckValidAlias(&table, &text.text, e));
  });
}

DbErr DbDll::DbFetchChildTableAndFieldList(DbHandle connection, const DbTableInfo& parent,
                                           std::vector<Owned<DbTableInfo>>& tables,
                                           std::vector<std::vector<Owned<DbFieldInfo>>>& fields,
                                           Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchChildTableAndFieldList>(Gated, error, [&](auto& driver, auto e) {
    DbTableInfo** records = nullptr;
    std::uint32_t count = 0;
    DbFieldInfo*** fieldLists = nullptr;
    std::uint32_t* fieldCounts = nullptr;
    const DbErr status =
        driver.DbFetchChildTableAndFieldList(connection, &parent, &records, &count, &fieldLists, &fieldCounts, e);
    if (status != DbErr_NoError) return status;

    // The copying has its own statusOf so that an exception cannot skip the free call below.
    const DbErr copied = statusOf([&] {
      std::vector<Owned<DbTableInfo>> foundTables;
      std::vector<std::vector<Owned<DbFieldInfo>>> foundFields;
      for (std::uint32_t i = 0; records && i < count; ++i) {
        TV_ASSERT(records[i]);
        if (!records[i]) continue;
        foundTables.emplace_back(records[i]);
        // Tables and field lists stay in step because a null table skips its fields too. From the
        // tables A, null, B come two tables and two lists, and list 1 belongs to B. If the driver
        // leaves out either field array, no list is added for any table.
        if (fieldLists && fieldCounts) foundFields.push_back(copyList(fieldLists[i], fieldCounts[i]));
      }
      // Reached only when every table and field was copied, so a failed copy adds nothing to
      // either output.
      append(tables, std::move(foundTables));
      append(fields, std::move(foundFields));
      return DbErr_NoError;
    });
    TV_ASSERT(driver.DbFreeChildTableAndFieldList);
    if (!driver.DbFreeChildTableAndFieldList) return copied;
    // The one free entry point whose failure is the caller's.
    const DbErr freed = driver.DbFreeChildTableAndFieldList(&records, &count, &fieldLists, &fieldCounts, e);
    // A failed copy outranks a failed free. When only the free fails, the caller gets that failure
    // although the tables and fields have already been added.
    return copied != DbErr_NoError ? copied : freed;
  });
}

DbErr DbDll::DbFetchTableFields(DbHandle connection, const DbTableInfo& table, std::uint32_t parameterCount,
                                DbParameterInfo** parameters, DbValue** parameterValues,
                                std::vector<Owned<DbFieldInfo>>& fields, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchTableFields>(Gated, error, [&](auto& driver, auto e) {
    DriverList<DbFieldInfo> list;
    return list.appendTo(fields, driver.DbFreeFieldList,
                         driver.DbFetchTableFields(connection, &table, parameterCount, parameters, parameterValues,
                                                   &list.count, &list.records, e));
  });
}

DbErr DbDll::DbFetchTableParameters(DbHandle connection, const DbTableInfo& table,
                                    std::vector<Owned<DbParameterInfo>>& parameters, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchTableParameters>(Gated, error, [&](auto& driver, auto e) {
    DriverList<DbParameterInfo> list;
    return list.appendTo(parameters, driver.DbFreeParametersList,
                         driver.DbFetchTableParameters(connection, &table, &list.count, &list.records, e));
  });
}

DbErr DbDll::DbFetchTableIndexes(DbHandle connection, const DbTableInfo& table,
                                 std::vector<Owned<DbIndexInfo>>& indexes, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchTableIndexes>(Gated, error, [&](auto& driver, auto e) {
    DriverList<DbIndexInfo> list;
    return list.appendTo(indexes, driver.DbFreeIndexList,
                         driver.DbFetchTableIndexes(connection, &table, &list.count, &list.records, e));
  });
}

DbErr DbDll::DbGetForeignKeyInfo(DbHandle connection, const DbTableInfo* primaryKeyTable,
                                 const DbTableInfo* foreignKeyTable, std::vector<Owned<DbForeignKeyInfo>>& keys,
                                 Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbGetForeignKeyInfo>(Gated, error, [&](auto& driver, auto e) {
    DriverList<DbForeignKeyInfo> list;
    return list.appendTo(
        keys, driver.DbFreeForeignKeyInfoList,
        driver.DbGetForeignKeyInfo(connection, primaryKeyTable, foreignKeyTable, &list.count, &list.records, e));
  });
}

// ---- Queries ----

DbErr DbDll::DbBuildCommand(DbHandle connection, const DbQueryDefinition* query, const DbQueryOptionsBlock* options,
                            bool forDisplay, std::u16string& text, Owned<DbErrorInfo>* error) {
  // The command is empty after any failure, including one that happens before the driver is
  // reached.
  text.clear();
  return call<&DriverExports::DbBuildCommand>(LoadsFirst | Gated, error, [&](auto& driver, auto e) {
    DriverText command;
    return command.copyTo(text, driver.DbFreeString,
                          driver.DbBuildCommand(connection, query, options, forDisplay, &command.text, e));
  });
}

DbErr DbDll::DbExecuteQuery(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                            const DbQueryOptionsBlock* options, const std::u16string& commandText,
                            std::span<const DbBindInfo> bindings, DbHandle& rowset, DbValue** parameterOutput,
                            Owned<DbErrorInfo>* error) {
  // Drivers get null and not an empty string when there is no command text.
  const char16_t* text = commandText.empty() ? nullptr : commandText.c_str();
  // Handle 0 asks for a new rowset, and any other value runs the query again on an existing one.
  // Only a new query can be withdrawn while it waits, since it has no handle yet by which the
  // driver could cancel it.
  const bool isNew = rowset == 0;
  const unsigned mode = isNew ? Gated | Withdrawable : Gated;
  // Read before the call starts to wait. If it is 4 here and DbCancelQuery raises it to 5 during
  // the wait for the thread or the gate, the comparison inside execute fails and the driver is
  // never asked.
  const std::uint32_t cancelsBefore = cancels_;
  const auto execute = [&](auto& driver, auto e) {
    if (isNew && cancels_ != cancelsBefore) return DbErr_Canceled;  // while it waited
    // The plain form has no parameter for bindings, so a driver without the Ex form runs the query
    // without them.
    return driver.DbExecuteQueryEx
               ? driver.DbExecuteQueryEx(connection, queryType, query, options, text, 0,
                                         static_cast<std::uint32_t>(bindings.size()), bindings.data(), &rowset,
                                         parameterOutput, e)
               : driver.DbExecuteQuery(connection, queryType, query, options, text, 0, &rowset, parameterOutput, e);
  };
  const DbErr status = call<&DriverExports::DbExecuteQueryEx, &DriverExports::DbExecuteQuery>(mode, error, execute);
  // Success with a handle of 0 would give the caller nothing to read from, so it is reported as an
  // error.
  return status == DbErr_NoError && rowset == 0 ? reportMissingRowset(settings_.dllName, settings_.language, error)
                                                : status;
}

DbErr DbDll::DbCancelQuery(DbHandle connection, DbHandle rowset, Owned<DbErrorInfo>* error) {
  // Handle 0 means a query that has not returned its rowset yet.
  if (rowset == 0) {
    // Must come before the attempt to withdraw. A query that has left the queue but still waits at
    // the gate can no longer be withdrawn, yet it sees the new count before it enters the driver.
    ++cancels_;
    // A withdrawn query did not reach the driver, so there is nothing to cancel there. If nothing
    // was withdrawn, the driver is asked below, even with handle 0.
    if (thread_ && thread_->withdraw(this)) return DbErr_NoError;
  }
  return forward<&DriverExports::DbCancelQuery>(Cancels, error, connection, rowset);
}

DbErr DbDll::DbCanAttachToRowset(const VARIANT& rowsetInformation, std::uint32_t& score, Owned<DbErrorInfo>* error) {
  // Stays 0 if the driver cannot be loaded or lacks the entry point, so the score can be compared
  // without looking at the status.
  score = 0;
  return forward<&DriverExports::DbCanAttachToRowset>(LoadsFirst | Gated, error, rowsetInformation, language(), &score);
}

DbErr DbDll::DbAttachToRowset(const VARIANT& rowsetInformation, DbHandle& rowset, std::u16string& name,
                              std::optional<Owned<DbLogonInfo>>& logon, std::u16string& text,
                              Owned<DbErrorInfo>* error) {
  name.clear();
  logon.reset();
  text.clear();
  const auto attach = [&](auto& driver, auto e) {
    DriverRecord<DbLogonInfo> logonRecord;
    DriverText nameText;
    DriverText secondText;
    // All three outputs hang on this one status. It is passed to each copy below, and after a
    // failure none of them touches or frees anything.
    const DbErr status = driver.DbAttachToRowset(rowsetInformation, language(), &rowset, &logonRecord.record,
                                                 &nameText.text, &secondText.text, e);
    // Each is given back, even when an earlier one could not be copied.
    const DbErr copied[] = {
        statusOf([&] { return logonRecord.copyTo(logon, driver.DbFreeLogonInfo, status); }),
        statusOf([&] { return nameText.copyTo(name, driver.DbFreeString, status); }),
        statusOf([&] { return secondText.copyTo(text, driver.DbFreeString, status); }),
    };
    // After a failed attach all three values are that same failure. After a success the largest
    // one wins, which relies on DbErr_NoError being lower than the failures a copy can cause.
    return std::ranges::max(copied);
  };
  const DbErr status = call<&DriverExports::DbAttachToRowset>(LoadsFirst | Gated, error, attach);
  return status == DbErr_NoError && rowset == 0 ? reportMissingRowset(settings_.dllName, settings_.language, error)
                                                : status;
}

DbErr DbDll::DbCloseRowset(DbHandle rowset, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbCloseRowset>(Plain, error, rowset);
}

DbErr DbDll::DbUpdateFilter(DbHandle rowset, const DbRangeInfoNode* filter, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbUpdateFilter>(Gated, error, rowset, filter);
}

// ---- Records ----

DbErr DbDll::DbFetchRowsetFields(DbHandle rowset, std::vector<Owned<DbFieldInfo>>& fields, Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbFetchRowsetFields>(Gated, error, [&](auto& driver, auto e) {
    DriverList<DbFieldInfo> list;
    return list.appendTo(fields, driver.DbFreeFieldList,
                         driver.DbFetchRowsetFields(rowset, &list.count, &list.records, e));
  });
}

DbErr DbDll::DbBindToField(DbHandle rowset, const DbBindInfo& field, bool& usesClientBuffer, DbHandle& binding,
                           Owned<DbErrorInfo>* error) {
  // The plain entry point cannot report this, so the value stays 0 and the caller is told that its
  // buffer is not used.
  std::uint16_t usesBuffer = 0;
  const DbErr status =
      call<&DriverExports::DbBindToFieldEx, &DriverExports::DbBindToField>(Plain, error, [&](auto& driver, auto e) {
        return driver.DbBindToFieldEx ? driver.DbBindToFieldEx(rowset, &field, &usesBuffer, &binding, e)
                                      : driver.DbBindToField(rowset, &field, &binding, e);
      });
  usesClientBuffer = usesBuffer == 1;
  return status;
}

DbErr DbDll::DbFreeFieldBinding(DbHandle binding) {
  // The entry point takes no error slot, so the lambda ignores the one it is offered. The other
  // small free calls do the same.
  return call<&DriverExports::DbFreeFieldBinding>(
      Plain, nullptr, [&](auto& driver, auto) { return driver.DbFreeFieldBinding(binding); });
}

DbErr DbDll::DbReadRecord(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, bool isFirstRead,
                          Owned<DbErrorInfo>* error) {
  // The flag travels as the address of a local record. That works because forward returns only
  // after the driver has finished with it.
  const DbBoolArgument argument{.flag = isFirstRead};
  return forward<&DriverExports::DbReadRecord>(Gated, error, rowset, direction, bookmark, &argument);
}

DbErr DbDll::DbReadRecordEx(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, bool isFirstRead,
                            const DbHandle* bindings, const std::uint32_t* types, const std::uint32_t* sizes,
                            std::uint32_t count, std::uint16_t* nulls, std::uint32_t* returnedTypes,
                            std::uint32_t* valueFlags, Owned<DbErrorInfo>* error) {
  const DbBoolArgument argument{.flag = isFirstRead};
  return forward<&DriverExports::DbReadRecordEx>(Gated, error, rowset, direction, bookmark, &argument, bindings, types,
                                                 sizes, count, nulls, returnedTypes, valueFlags);
}

DbErr DbDll::DbGetBookmark(DbHandle rowset, DbHandle& bookmark, Owned<DbErrorInfo>* error) {
  // Leaves no old bookmark behind on failure, where it could be freed a second time.
  bookmark = 0;
  return forward<&DriverExports::DbGetBookmark>(Plain, error, rowset, &bookmark);
}

DbErr DbDll::DbFreeBookmark(DbHandle bookmark) {
  return call<&DriverExports::DbFreeBookmark>(Plain, nullptr,
                                              [&](auto& driver, auto) { return driver.DbFreeBookmark(bookmark); });
}

DbErr DbDll::DbGetNRecords(DbHandle rowset, std::uint32_t& count, Owned<DbErrorInfo>* error) {
  count = 0;
  return forward<&DriverExports::DbGetNRecords>(Gated, error, rowset, 1, &count);
}

DbErr DbDll::DbReadFieldValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size, void*& buffer,
                              std::uint32_t bufferSize, bool& isNull, std::uint32_t& returnedType,
                              std::uint32_t& valueFlags, Owned<DbErrorInfo>* error) {
  // The outputs start as a null of unknown type, so a call that fails before the driver writes
  // them reads as no value.
  std::uint16_t nullFlag = 1;
  returnedType = QEUnknownValue;
  valueFlags = 0;
  // Memo and blob columns take a place at the gate, and the other types are read without waiting
  // for one. The choice goes by the type asked for, since the returned type is not known yet.
  const unsigned mode = type == QEMemoValue || type == QEBlobValue ? Gated : Plain;
  // The buffer is passed by address, so the driver may swap in one of its own. Callers must
  // compare the pointer afterwards to learn who has to free it.
  const DbErr status = forward<&DriverExports::DbReadFieldValue>(mode, error, rowset, binding, type, size, &buffer,
                                                                 bufferSize, &nullFlag, &returnedType, &valueFlags);
  isNull = nullFlag == 1;
  return status;
}

DbErr DbDll::DbFreeFieldValue(void* buffer) {
  return call<&DriverExports::DbFreeFieldValue>(Plain, nullptr,
                                                [&](auto& driver, auto) { return driver.DbFreeFieldValue(buffer); });
}

DbErr DbDll::DbFreeBlob(void*& block) {
  // The caller's pointer is cleared on every path, so a second call with the same variable does
  // nothing.
  void* const freed = std::exchange(block, nullptr);
  if (!freed || !isReady_) return DbErr_NoError;
  if (!hasEntryPoint(&DriverExports::DbFreeBlob)) {
    // Without the entry point the block is taken to be global memory, so such a driver must have
    // obtained it with GlobalAlloc.
    GlobalFree(freed);
    return DbErr_NoError;
  }
  return call<&DriverExports::DbFreeBlob>(Plain, nullptr, [&](auto& driver, auto) { return driver.DbFreeBlob(freed); });
}

DbErr DbDll::DbReadVariantColumnValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size,
                                      Variant& value, Owned<DbErrorInfo>* error) {
  // The driver writes straight into value, and nothing here clears it first.
  TV_ASSERT(value.vt == VT_EMPTY);
  return forward<&DriverExports::DbReadVariantColumnValue>(Plain, error, rowset, binding, type, size, &value);
}

DbErr DbDll::readColumn(DbHandle rowset, const BoundColumn& column, Variant& value, Owned<DbErrorInfo>* error) {
  // A driver that can fill a variant does all the work in one call. The rest of this method is for
  // drivers that only hand out raw buffers.
  if (hasEntryPoint(&DriverExports::DbReadVariantColumnValue))
    return DbReadVariantColumnValue(rowset, column.binding, column.type, column.size, value, error);

  constexpr std::uint32_t ownSize = 1024;
  // The driver is told 1024 bytes, while the array has room for one more character, which is zero.
  // A text of 512 characters that fills the whole size is therefore still terminated.
  alignas(std::max_align_t) std::byte own[ownSize + sizeof(char16_t)]{};  // ends every text that fits
  void* buffer = own;
  bool isNull = true;
  std::uint32_t type = QEUnknownValue;
  std::uint32_t flags = 0;
  DbErr status =
      DbReadFieldValue(rowset, column.binding, column.type, column.size, buffer, ownSize, isNull, type, flags, error);
  // For a null there is nothing to convert, and value stays as it was passed in.
  if (status != DbErr_NoError || isNull || !buffer) return status;
  // Kept in statusOf so that a conversion that throws still reaches the free calls below.
  status = statusOf([&] { return DbBufferToVariant(buffer, type, value); });
  // The local array is still in place, so the driver allocated nothing.
  if (buffer == own) return status;
  // Tests the type the driver returned, not the type of the column. A blob is always freed through
  // DbFreeBlob, and the flag that lets a driver keep its buffer counts only for the other types.
  if (type == QEBlobValue) {
    DbFreeBlob(buffer);
  } else if (!(flags & DbValue_DoNotFreeBuffer)) {
    DbFreeFieldValue(buffer);
  }
  return status;
}

// The result is the number of values read from the front. If the third of five columns fails, it
// is 2 and the failure itself is dropped. values must have at least as many entries as columns. A
// driver without the entry point gives 0.
std::size_t DbDll::readValues(DbHandle rowset, std::span<const BoundColumn> columns, std::span<Variant* const> values) {
  std::size_t count = 0;
  // All columns are read within one call, which costs a single trip to the driver's thread.
  call<&DriverExports::DbReadVariantColumnValue>(Plain, nullptr, [&](auto& driver, auto e) -> DbErr {
    for (const auto& [binding, type, size] : columns) {
      const DbErr status = driver.DbReadVariantColumnValue(rowset, binding, type, size, values[count], e);
      if (status != DbErr_NoError) return status;
      ++count;
    }
    return DbErr_NoError;
  });
  return count;
}

DbErr DbDll::readRecords(DbHandle rowset, DbReadDirection direction, bool isFirstRead,
                         std::span<const BoundColumn> columns, std::size_t maximum, std::vector<Variant>& values,
                         Owned<DbErrorInfo>* error, std::optional<std::chrono::steady_clock::time_point> deadline) {
  // Counts values, not rows: it marks where the last complete record ends. The caller's vector
  // must hold only complete records on entry.
  std::size_t whole = values.size();  // records
  // The loop gets its two readers as parameters, so both kinds of driver share the same rules for
  // ends, failures and the deadline.
  const auto readAll = [&](const auto& readRecord, const auto& readValue) -> DbErr {
    // With 3 columns, 6 values already present and a maximum of 10, the end is 36. Without
    // columns, or with a maximum of 0, the end equals the start and no record is read.
    const std::size_t end = whole + maximum * columns.size();
    while (whole < end) {
      DbErr status = readRecord();
      // The end of the rowset also leaves here, as a status. Records read before it stay in
      // values, so the caller must use them even when the result is not DbErr_NoError.
      if (status != DbErr_NoError) return status;
      for (const BoundColumn& column : columns) {
        // The new entry is added before it is read, so a failure leaves part of a record behind.
        // The resize at the end removes it.
        status = readValue(column, values.emplace_back());
        // Only the rowset has an end.
        if (status != DbErr_NoError) return status == DbErr_NoMoreRecords ? DbErr_Unexpected : status;
      }
      // The caller's direction applies to the first record only. The readers see this change
      // because they capture both variables by reference.
      direction = DbRead_Next;
      isFirstRead = false;
      whole = values.size();
      // Checked after a complete record, so at least one is read even when the deadline has
      // already passed. Stopping here counts as success.
      if (deadline && std::chrono::steady_clock::now() > *deadline) break;
    }
    return DbErr_NoError;
  };
  DbErr result = DbErr_NoError;
  if (hasEntryPoint(&DriverExports::DbReadVariantColumnValue)) {
    // The whole batch runs inside one call, with one place at the gate and one trip to the
    // driver's thread for all records.
    result = call<&DriverExports::DbReadRecord>(Gated, error, [&](auto& driver, auto e) {
      return readAll(
          [&] {
            // Built anew for each record, because isFirstRead changes after the first.
            const DbBoolArgument argument{.flag = isFirstRead};
            return driver.DbReadRecord(rowset, direction, 0, &argument, e);
          },
          [&](const auto& column, Variant& value) {
            return driver.DbReadVariantColumnValue(rowset, column.binding, column.type, column.size, &value, e);
          });
    });
  } else {
    // Here every record and every value is a call of its own, since readColumn has to convert and
    // free buffers between the driver calls.
    result = readAll([&] { return DbReadRecord(rowset, direction, 0, isFirstRead, error); },
                     [&](const auto& column, Variant& value) { return readColumn(rowset, column, value, error); });
  }
  // If the third record of 3 columns fails at its second column, values holds 8 entries and is cut
  // back to 6.
  values.resize(whole);
  return result;
}

// ---- The rest ----

DbErr DbDll::DbCanOpenDataFile(const std::u16string& file, const std::u16string& currentDirectory, std::uint32_t& score,
                               Owned<DbErrorInfo>* error) {
  score = 0;
  return forward<&DriverExports::DbCanOpenDataFile>(LoadsFirst | Gated, error, file.c_str(), currentDirectory.c_str(),
                                                    language(), &score);
}

DbErr DbDll::DbGetServerFunctionInfo(DbHandle connection, std::uint32_t flags,
                                     std::optional<Owned<DbServerFunctionInfoList>>& functions,
                                     Owned<DbErrorInfo>* error) {
  functions.reset();
  return call<&DriverExports::DbGetServerFunctionInfo>(Plain, error, [&](auto& driver, auto e) {
    DriverRecord<DbServerFunctionInfoList> record;
    return record.copyTo(functions, driver.DbFreeServerFunctionInfo,
                         driver.DbGetServerFunctionInfo(connection, flags, &record.record, e));
  });
}

DbErr DbDll::DbParseExpressionOnServer(DbHandle connection, DbFieldInfo& field, std::span<DbTableInfo*> tables,
                                       Owned<DbErrorInfo>* error) {
  // The field is passed as a pointer that is not const, so the driver may change the caller's own
  // object.
  return forward<&DriverExports::DbParseExpressionOnServer>(Gated, error, connection, &field,
                                                            static_cast<std::uint32_t>(tables.size()), tables.data());
}

DbErr DbDll::DbConvertValueToString(DbHandle connection, const DbValue& value, std::uint32_t type,
                                    std::uint32_t attributes, bool quoteStrings, std::u16string& text,
                                    Owned<DbErrorInfo>* error) {
  text.clear();
  return call<&DriverExports::DbConvertValueToString>(Plain, error, [&](auto& driver, auto e) {
    DriverText literal;
    const DbErr status = literal.copyTo(
        text, driver.DbFreeString,
        driver.DbConvertValueToString(connection, &value, type, attributes, quoteStrings, &literal.text, e));
    // Success without a text would look like an empty literal, so it is reported as not
    // implemented. The text has been given back by now, and the pointer is only compared with
    // null.
    return status == DbErr_NoError && !literal.text ? DbErr_NotImplemented : status;
  });
}

DbErr DbDll::DbHandleUIPropertyRequest(DbHandle connection, std::uint32_t request, const std::u16string& context,
                                       const std::u16string& currentDirectory, const DbPropertyCollection* properties,
                                       std::optional<Owned<DbPropertyCollection>>& returned,
                                       Owned<DbErrorInfo>* error) {
  // Empty on every failure, so a filled optional always belongs to this request.
  returned.reset();
  return call<&DriverExports::DbHandleUIPropertyRequest>(Plain, error, [&](auto& driver, auto e) {
    DriverRecord<DbPropertyCollection> record;
    return record.copyTo(
        returned, driver.DbFreePropertyCollection,
        driver.DbHandleUIPropertyRequest(connection, request, context.c_str(), currentDirectory.c_str(), language(),
                                         properties, &record.record, e));
  });
}

DbErr DbDll::DbGetNativeConnectionPtr(DbHandle connection, IUnknown** object, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbGetNativeConnectionPtr>(Plain, error, connection, object);
}

DbErr DbDll::DbGetConnectionParameters(DbHandle connection, std::vector<Owned<DbParameterInfo>>& parameters,
                                       Owned<DbErrorInfo>* error) {
  return call<&DriverExports::DbGetConnectionParameters>(Gated, error, [&](auto& driver, auto e) {
    const DbSizeOnlyRecord options;
    DriverList<DbParameterInfo> list;
    return list.appendTo(parameters, driver.DbFreeParametersList,
                         driver.DbGetConnectionParameters(connection, &options, &list.count, &list.records, e));
  });
}

DbErr DbDll::DbSetConnectionParameterValues(DbHandle connection, std::uint32_t count, DbParameterInfo** parameters,
                                            DbValue** values, Owned<DbErrorInfo>* error) {
  return forward<&DriverExports::DbSetConnectionParameterValues>(Gated, error, connection, count, parameters, values);
}

DbErr DbDll::MarshalCallback(const std::function<HRESULT()>& callback, HRESULT& result) {
  // Calling an empty function would throw, so it is turned away before any wait for the thread.
  if (!callback) return DbErr_InvalidArgument;
  // Runs the callback wherever driver calls run. result is written only if the callback ran, so it
  // must not be read after a failure such as a stopped thread.
  return runWhereDriverIsCalled(Plain, [&] {
    result = callback();
    return DbErr_NoError;
  });
}

// ---- Reading ahead ----

DbErr DbDll::createRecordPool(DbHandle rowset, std::vector<BoundColumn> columns, std::unique_ptr<DbRecordPool>& pool) {
  return statusOf([&] {
    // Reading ahead needs a driver thread, so drivers that are called directly cannot have a pool.
    if (!thread_) return DbErr_Unexpected;
    // The pool is given a shared pointer to this object, which therefore has to be owned by one
    // already. If anything throws, pool keeps its old value, as it is assigned only once the new
    // one is complete.
    pool = std::make_unique<DbRecordPool>(shared_from_this(), thread_, rowset, std::move(columns));
    return DbErr_NoError;
  });
}

}  // namespace tv
