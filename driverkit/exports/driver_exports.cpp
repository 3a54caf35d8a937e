// The functions of the driver contract over the classes of driver.h. Built into every driver.

#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <ranges>
#include <type_traits>

#include "driverkit/driver.h"

using namespace tv;

namespace {

// What a rowset handle points to. DbExecuteQueryEx and DbAttachToRowset make it through
// keepRowset, and DbCloseRowset drops it. It has to stay at one address while the engine holds the
// handle.
struct OpenRowset {
  // Has to be declared before the rowset: members are destroyed in reverse order, so the rowset
  // goes while its connection still exists.
  std::shared_ptr<DriverConnection> connection;  // outlives the rowset; null when attached
  std::unique_ptr<DriverRowset> rowset;
  // While this is false, another DbExecuteQueryEx with the same handle asks the rowset again
  // instead of starting a new execution.
  bool isExecuted = false;

  // Joins what bindToField answered to the host's memory for that field's values.
  struct BoundBuffer {
    DbHandle binding;
    FieldBuffer buffer;
  };
  // Kept sorted, because findBuffer does a binary search for each value of each record.
  std::vector<BoundBuffer> buffers = {};  // by binding

  FieldBuffer* findBuffer(DbHandle binding) {
    // lower_bound gives the first entry that isn't less, which may belong to another binding or be
    // the end, so both are checked. The pointer leads into the vector and is good until the next
    // useBuffer.
    const auto found = std::ranges::lower_bound(buffers, binding, {}, &BoundBuffer::binding);
    return found != buffers.end() && found->binding == binding ? &found->buffer : nullptr;
  }
  // The field's latest binding counts, with a buffer or without.
  bool useBuffer(DbHandle binding, const DbBindInfo& info) {
    // Comes before the early returns: a field bound again without a buffer would otherwise still
    // have its values written to the earlier memory. It also keeps each binding in the list once
    // at most.
    std::erase_if(buffers, [&](const BoundBuffer& bound) { return bound.binding == binding; });
    if (!info.clientBuffer) return false;
    auto buffer = FieldBuffer::of(info, *rowset->describeField(binding));
    if (!buffer) return false;
    // Searched for after the erasing, which may have moved the entries. With 10 and 30 in the
    // list, 20 goes in front of 30, and the order holds.
    const auto place = std::ranges::lower_bound(buffers, binding, {}, &BoundBuffer::binding);
    buffers.insert(place, {binding, std::move(*buffer)});
    return true;
  }
};

// Stands in for a driver that wasn't made, so that hosts read why they can't connect.
struct NoDriver final : Driver {
  std::uint32_t getInfo(DriverConnection*, std::uint32_t) override { return 0; }
  std::u16string fetchDatabaseType() override { return {}; }
  // DbLogonServer answers this null with the text that the driver gave no connection.
  std::shared_ptr<DriverConnection> makeConnection() override { return nullptr; }
};

std::unique_ptr<Driver> makeDriverOrNone() {
  auto driver = makeDriver();
  return driver ? std::move(driver) : std::make_unique<NoDriver>();
}

// The handles that the engine holds are the addresses of what they stand for.
struct State {
  // Declared first and so destroyed last, after the rowsets and connections that the driver's code
  // made.
  const std::unique_ptr<Driver> driver = makeDriverOrNone();
  // Guards the two maps and nothing else. It is held for a lookup or a change, not while the
  // driver's members run, since a cancel has to get through while another call is busy.
  std::mutex mutex;
  std::map<DbHandle, std::shared_ptr<DriverConnection>> connections;
  std::map<DbHandle, std::shared_ptr<OpenRowset>> rowsets;
  // Goes up by one for each text, record, list or error chain given to the engine and down by one
  // when it comes back, whatever the length of a list. Atomic, as it changes outside the mutex.
  std::atomic<int> handedOut{0};
};

State& state() { return processWide<State>(); }

// Returns a copy of the shared_ptr made under the lock, so the object stays alive for the caller
// even if another thread forgets the handle meanwhile. A handle that isn't in the map, 0 included,
// gives null.
template <class T>
std::shared_ptr<T> find(std::map<DbHandle, std::shared_ptr<T>>& objects, DbHandle handle) {
  const std::lock_guard lock(state().mutex);
  const auto found = objects.find(handle);
  return found == objects.end() ? nullptr : found->second;
}

// Takes the entry out and passes its reference to the caller. If that was the last one, the object
// is destroyed after the lock is released, so a driver's destructor doesn't run under the mutex.
// An unknown handle gives null.
template <class T>
std::shared_ptr<T> forget(std::map<DbHandle, std::shared_ptr<T>>& objects, DbHandle handle) {
  const std::lock_guard lock(state().mutex);
  const auto node = objects.extract(handle);
  return node ? node.mapped() : nullptr;
}

// openRowset casts the number back to an OpenRowset, so a rowset's handle must come from the
// address of that object and not from the DriverRowset inside it.
DbHandle handleOf(const void* object) { return reinterpret_cast<DbHandle>(object); }

// For calls that may come before a logon: the driver then gets a null connection.
std::shared_ptr<DriverConnection> findConnection(DbHandle handle) { return find(state().connections, handle); }

// For calls that need a connection. The shared_ptr keeps it alive to the end of the call, even
// when a logoff comes from another thread.
std::shared_ptr<DriverConnection> openConnection(DbHandle handle) {
  auto connection = findConnection(handle);
  if (!connection) throw DriverError(DbErr_InvalidArgument, u"The connection is closed.");
  return connection;
}

// Called for every record and value, so it trusts the engine to use only rowsets that it has open.
OpenRowset& openRowset(DbHandle handle) {
  if (!handle) throw DriverError(DbErr_InvalidArgument, u"The rowset is closed.");
  return *reinterpret_cast<OpenRowset*>(handle);
}

std::shared_ptr<OpenRowset> keepRowset(OpenRowset rowset) {
  if (!rowset.rowset) throw DriverError(DbErr_Unexpected, u"The driver gave no rowset.");
  // Moved to its final place before the handle is taken, because the handle is this address. The
  // map's reference keeps it there until DbCloseRowset.
  auto open = std::make_shared<OpenRowset>(std::move(rowset));
  const std::lock_guard lock(state().mutex);
  state().rowsets.emplace(handleOf(open.get()), open);
  return open;
}

// ---- Failures ----

const std::u16string outOfMemory = u"There is not enough memory for this operation.";  // needs none any more

// Builds the error records from the texts, of which there must be at least one; DriverError always
// holds one. With an empty first text, *error stays as it was. Building may itself run out of
// memory, so the catch around the whole body settles for the status.
void reportError(DbErrorInfo** error, DbErr status, std::span<const std::u16string> texts) noexcept try {
  if (!error || texts.front().empty()) return;
  Owned<DbErrorInfo> chain;
  // Goes backwards, so that each new record can point to the one made before it. For the texts A
  // and B, B is made first, then A with B as its next, and the engine reads A first.
  for (const std::u16string& text : texts | std::views::reverse) {
    Owned<DbErrorInfo> info;
    info->status = status;
    setText(info->message, text);
    // The record that chain starts with has no message, which marks it as a placeholder that
    // mustn't be linked in.
    if (chain->message) info->next = chain.release();
    chain = std::move(info);
  }
  *error = chain.release();
  // A whole chain counts as one result, to match the single DbFreeErrorInfo that takes one off.
  ++state().handedOut;
} catch (...) {
  *error = nullptr;  // the status has to do
}

// The frame of every function: what is thrown becomes a status with its texts.
template <class Function>
DbErr answer(const char* entryPoint, DbErrorInfo** error, const Function& function) noexcept {
  try {
    // Inside the try, so that a failure in making the state or in enter is answered like one of
    // the function itself.
    state().driver->enter(entryPoint);
    // A function without a result has succeeded once it returns. The others return a status of
    // their own, such as DbErr_StillExecuting or DbErr_NoMoreRecords, which reaches the engine
    // without an error record.
    if constexpr (std::is_void_v<std::invoke_result_t<const Function&>>) {
      function();
      return DbErr_NoError;
    } else {
      return function();
    }
  } catch (const DriverError& failure) {
    // DriverError and std::bad_alloc both derive from std::exception, so their handlers have to
    // stand before the general one, or their own statuses would be lost.
    reportError(error, failure.status(), failure.texts());
    return failure.status();
  } catch (const std::bad_alloc&) {
    // Uses the text made in advance, since making one now could fail for the same reason.
    reportError(error, DbErr_OutOfMemory, {&outOfMemory, 1});
    return DbErr_OutOfMemory;
  } catch (const std::exception& failure) {
    const std::u16string text = fromUtf8(failure.what());
    reportError(error, DbErr_Unexpected, {&text, 1});
    return DbErr_Unexpected;
  } catch (...) {
    // What isn't a std::exception carries no text to report, so *error is left alone.
    return DbErr_Unexpected;
  }
}

// ---- Results ----

void handOut(char16_t** target, std::u16string_view text) {
  *target = newText(text);
  // Counted after newText has succeeded, so a failed allocation doesn't leave a result that nobody
  // can give back.
  ++state().handedOut;
}

// From here on the record belongs to the engine, which returns it through the matching free
// function and takeBack.
template <class R>
void handOut(R** target, Owned<R> record) {
  *target = record.release();
  ++state().handedOut;
}

// An empty optional leaves *target as the engine set it and counts nothing, while the call still
// succeeds.
template <class R>
void handOut(R** target, std::optional<Owned<R>> record) {
  if (record) handOut(target, std::move(*record));
}

template <class R>
void handOut(R*** target, std::uint32_t* count, std::vector<Owned<R>> records) {
  *target = releaseList(std::move(records), *count);
  // A null list isn't counted, just as takeBack doesn't take one off for it. The two must agree,
  // or the count would drift from 0.
  if (*target) ++state().handedOut;
}

template <class R>
DbErr takeBack(const char* entryPoint, R* record) {
  return answer(entryPoint, nullptr, [&] {
    // Freeing null is a success that changes nothing, so the engine may pass on a result that it
    // never got.
    if (!record) return;
    // A text is a plain array and needs delete[], which this unique_ptr does at the end of the
    // block; records go through Owned.
    if constexpr (std::is_same_v<R, char16_t>) {
      const std::unique_ptr<char16_t[]> text(record);
    } else {
      Owned<R>::destroy(record);
    }
    --state().handedOut;
  });
}

// The list doesn't carry its length along, so the count has to be the one that handOut wrote for
// it.
template <class R>
DbErr takeBack(const char* entryPoint, R** records, std::uint32_t count) {
  return answer(entryPoint, nullptr, [&] {
    if (!records) return;
    destroyList(records, count);
    --state().handedOut;
  });
}

std::u16string_view view(const char16_t* text) { return textOf(text); }

}  // namespace

int tv::handedOutResults() { return state().handedOut; }

// ---- Start and stop ----

std::int32_t IsThreadSafe() {
  // Stays false if the driver throws, as there is no status here to tell of it.
  bool isThreadSafe = false;
  answer(__func__, nullptr, [&] { isThreadSafe = state().driver->isThreadSafe(); });
  return isThreadSafe;
}

std::int32_t InitPerThread() {
  // Becomes 1 when the driver returned and 0 when it threw.
  return answer(__func__, nullptr, [] { state().driver->initPerThread(); }) == DbErr_NoError;
}

std::int32_t UninitPerThread() {
  return answer(__func__, nullptr, [] { state().driver->uninitPerThread(); }) == DbErr_NoError;
}

void DbForceInitialize() {
  // The status is dropped: the function returns nothing and has no place for an error.
  answer(__func__, nullptr, [] { state().driver->forceInitialize(); });
}

DbErr DbInitialize(const DbDriverInfo* info, const char16_t* language, DbErrorInfo** error) {
  return answer(__func__, error, [&] { state().driver->initialize(*info, view(language)); });
}

DbErr DbTerminate(const char16_t*, DbErrorInfo** error) {
  return answer(__func__, error, [] { state().driver->terminate(); });
}

DbErr DbGetInfo(DbHandle connection, std::uint32_t code, std::uint32_t* result, DbErrorInfo** error) {
  // The engine may ask before a logon, so an unknown handle isn't a failure here. The temporary
  // shared_ptr lasts to the end of the statement and keeps the raw pointer valid during the call.
  return answer(__func__, error, [&] { *result = state().driver->getInfo(findConnection(connection).get(), code); });
}

DbErr DbFetchDatabaseType(const char16_t*, char16_t** type, DbErrorInfo** error) {
  return answer(__func__, error, [&] { handOut(type, state().driver->fetchDatabaseType()); });
}

// ---- Logon ----

DbErr DbCanMakeThreadSafeConnection(const DbLogonInfo* logon, const char16_t* currentDirectory, const char16_t*,
                                    std::int32_t* isThreadSafe) {
  // There is no error argument, so a failure shows in the status alone, and *isThreadSafe then
  // keeps its earlier value.
  return answer(__func__, nullptr,
                [&] { *isThreadSafe = state().driver->canMakeThreadSafeConnection(*logon, view(currentDirectory)); });
}

DbErr DbLogonServer(const DbLogonInfo* logon, DbLogonInfo** returned, const DbBoolArgument* asynchronous,
                    const char16_t* currentDirectory, const char16_t*, DbHandle* connection, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // A handle of 0 starts a new logon. Any other continues one that was answered with
    // DbErr_StillExecuting, and fails if that connection has been canceled or closed.
    const auto opened = *connection ? openConnection(*connection) : state().driver->makeConnection();
    if (!opened) throw DriverError(DbErr_Unexpected, u"The driver gave no connection.");
    const DbHandle handle = handleOf(opened.get());
    // Declared outside the try, so that what the driver put there before it threw still reaches
    // the engine.
    std::optional<Owned<DbLogonInfo>> kept;
    bool isDone = false;
    try {
      isDone = opened->logon(*logon, asynchronous->flag == 1, view(currentDirectory), kept);
    } catch (...) {
      // On a first call the handle isn't in the map yet and this does nothing; on a later one it
      // removes the unfinished connection. The object itself lives on through opened until the
      // call ends.
      forget(state().connections, handle);
      *connection = 0;
      handOut(returned, std::move(kept));
      throw;
    }
    {
      // When the engine calls again for the same logon, the entry is already there and emplace
      // leaves it. The block releases the mutex before the results are handed out.
      const std::lock_guard lock(state().mutex);
      state().connections.emplace(handle, opened);
    }
    *connection = handle;
    handOut(returned, std::move(kept));
    // Until the logon is done, the engine has to call again with the handle that it just got.
    return isDone ? DbErr_NoError : DbErr_StillExecuting;
  });
}

DbErr DbLogoffServer(DbHandle connection, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // The handle is gone before logoff runs, so it stays gone if logoff throws, and a second
    // logoff with it succeeds without doing anything. Rowsets still open hold their own reference
    // to the connection object.
    if (const auto closed = forget(state().connections, connection)) closed->logoff();
  });
}

DbErr DbCancelLogon(DbHandle connection, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // This reference keeps the connection alive for cancelLogon after forget has dropped the one
    // in the map.
    const auto canceled = openConnection(connection);
    forget(state().connections, connection);  // the engine gives up the handle, whatever the answer
    canceled->cancelLogon();
  });
}

DbErr DbFreeLogonInfo(DbLogonInfo* logon) { return takeBack(__func__, logon); }

DbErr DbFetchServerName(DbHandle connection, char16_t** name, DbErrorInfo** error) {
  return answer(__func__, error, [&] { handOut(name, openConnection(connection)->fetchServerName()); });
}

DbErr DbMatchLogonInfo(const DbLogonInfo* logon, const DbLogonInfo* other, const char16_t* currentDirectory,
                       const char16_t* otherDirectory, const char16_t*, const DbBoolArgument* matchUser,
                       std::uint32_t* isMatch) {
  return answer(__func__, nullptr, [&] {
    *isMatch = state().driver->matchLogonInfo(*logon, *other, view(currentDirectory), view(otherDirectory),
                                              matchUser->flag == 1);
  });
}

DbErr DbFetchLogonUIInfo(DbHandle connection, const DbLogonInfo* logon, const char16_t* currentDirectory,
                         const char16_t*, DbLogonInfo** returned, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    handOut(returned,
            state().driver->fetchLogonUIInfo(findConnection(connection).get(), *logon, view(currentDirectory)));
  });
}

DbErr DbUpdateLogonInfo(DbHandle connection, const DbLogonInfo* logon, DbLogonInfo** returned,
                        const char16_t* currentDirectory, const char16_t*, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    handOut(returned,
            state().driver->updateLogonInfo(findConnection(connection).get(), *logon, view(currentDirectory)));
  });
}

// ---- Catalogue ----

DbErr DbFetchTableQualifiers(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* parent,
                             DbNameList*** qualifiers, std::uint32_t* count, DbErrorInfo** error) {
  return answer(__func__, error,
                [&] { handOut(qualifiers, count, openConnection(connection)->fetchTableQualifiers(options, parent)); });
}

DbErr DbFreeTableQualifiers(std::uint32_t count, DbNameList** qualifiers) {
  return takeBack(__func__, qualifiers, count);
}

DbErr DbFetchTableList(DbHandle connection, const DbFetchTableOptions* options, const DbNameList* qualifier,
                       std::uint16_t onlyDirect, DbTableInfo*** tables, std::uint32_t* count, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    handOut(tables, count, openConnection(connection)->fetchTableList(options, qualifier, onlyDirect == 1));
  });
}

DbErr DbFreeTableList(std::uint32_t* count, DbTableInfo** tables) { return takeBack(__func__, tables, *count); }

DbErr DbFetchTableInfoEx(DbHandle connection, const char16_t* name, const DbFetchTableInfoOptions* options,
                         DbTableInfo** table, DbErrorInfo** error) {
  // If the driver finds no table by that name, its empty optional makes the call succeed with
  // *table untouched.
  return answer(__func__, error,
                [&] { handOut(table, openConnection(connection)->fetchTableInfo(view(name), *options)); });
}

DbErr DbFreeTableInfo(DbTableInfo* table) { return takeBack(__func__, table); }

DbErr DbCheckValidAlias(const DbTableInfo* table, char16_t** suggestion, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    const std::u16string alias = state().driver->checkValidAlias(*table);
    // No suggestion means success with *suggestion untouched, so there is nothing to free.
    if (!alias.empty()) handOut(suggestion, alias);
  });
}

DbErr DbFetchChildTableAndFieldList(DbHandle connection, const DbTableInfo* parent, DbTableInfo*** tables,
                                    std::uint32_t* tableCount, DbFieldInfo**** fields, std::uint32_t** fieldCounts,
                                    DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    auto children = openConnection(connection)->fetchChildTableAndFieldList(*parent);
    // None of the four outputs is written when there are no children.
    if (children.empty()) return;
    // The driver's pairs are split into parallel arrays. Two tables with 3 and 1 fields give a
    // table count of 2, two field lists and the field counts 3 and 1, all in the same order.
    std::vector<Owned<DbTableInfo>> childTables;
    childTables.reserve(children.size());
    for (auto& child : children) childTables.push_back(std::move(child.table));
    auto lists = std::make_unique<DbFieldInfo**[]>(children.size());
    auto counts = std::make_unique<std::uint32_t[]>(children.size());
    for (std::size_t i = 0; i < children.size(); ++i) lists[i] = releaseList(std::move(children[i].fields), counts[i]);
    // The tables go first because this step can throw; the two release() calls after it can't. All
    // three arrays together count as one result.
    handOut(tables, tableCount, std::move(childTables));
    *fields = lists.release();
    *fieldCounts = counts.release();
  });
}

DbErr DbFreeChildTableAndFieldList(DbTableInfo*** tables, std::uint32_t* tableCount, DbFieldInfo**** fields,
                                   std::uint32_t** fieldCounts, DbErrorInfo**) {
  // The two outer arrays came from make_unique and are freed by these owners when the function
  // returns, after the loop has destroyed the lists inside. The tables go last, through takeBack,
  // which takes off the one result counted for all of it.
  const std::unique_ptr<DbFieldInfo**[]> lists(*fields);
  const std::unique_ptr<std::uint32_t[]> counts(*fieldCounts);
  // The check of lists covers an answer without children, where there are no arrays to go through.
  for (std::uint32_t i = 0; lists && i < *tableCount; ++i) destroyList(lists[i], counts[i]);
  return takeBack(__func__, *tables, *tableCount);
}

DbErr DbFetchTableFields(DbHandle connection, const DbTableInfo* table, std::uint32_t parameterCount,
                         DbParameterInfo** parameters, DbValue** parameterValues, std::uint32_t* count,
                         DbFieldInfo*** fields, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // The span looks into the engine's own array, so the driver can rely on it during this call
    // and not after.
    handOut(fields, count,
            openConnection(connection)->fetchTableFields(*table, {parameters, parameterCount}, parameterValues));
  });
}

DbErr DbFreeFieldList(std::uint32_t count, DbFieldInfo** fields) { return takeBack(__func__, fields, count); }

DbErr DbFetchTableParameters(DbHandle connection, const DbTableInfo* table, std::uint32_t* count,
                             DbParameterInfo*** parameters, DbErrorInfo** error) {
  return answer(__func__, error,
                [&] { handOut(parameters, count, openConnection(connection)->fetchTableParameters(*table)); });
}

DbErr DbFreeParametersList(std::uint32_t count, DbParameterInfo** parameters) {
  return takeBack(__func__, parameters, count);
}

DbErr DbFetchTableIndexes(DbHandle connection, const DbTableInfo* table, std::uint32_t* count, DbIndexInfo*** indexes,
                          DbErrorInfo** error) {
  return answer(__func__, error,
                [&] { handOut(indexes, count, openConnection(connection)->fetchTableIndexes(*table)); });
}

DbErr DbFreeIndexList(std::uint32_t count, DbIndexInfo** indexes) { return takeBack(__func__, indexes, count); }

DbErr DbGetForeignKeyInfo(DbHandle connection, const DbTableInfo* primaryKeyTable, const DbTableInfo* foreignKeyTable,
                          std::uint32_t* count, DbForeignKeyInfo*** keys, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    handOut(keys, count, openConnection(connection)->getForeignKeyInfo(primaryKeyTable, foreignKeyTable));
  });
}

DbErr DbFreeForeignKeyInfoList(std::uint32_t count, DbForeignKeyInfo** keys) { return takeBack(__func__, keys, count); }

// ---- Queries ----

DbErr DbBuildCommand(DbHandle connection, const DbQueryDefinition* query, const DbQueryOptionsBlock* options,
                     std::uint16_t forDisplay, char16_t** text, DbErrorInfo** error) {
  return answer(__func__, error,
                [&] { handOut(text, openConnection(connection)->buildCommand(*query, options, forDisplay == 1)); });
}

DbErr DbExecuteQueryEx(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                       const DbQueryOptionsBlock* options, const char16_t* commandText, std::uint32_t,
                       std::uint32_t bindCount, const DbBindInfo* bindings, DbHandle* rowset, DbValue** parameterOutput,
                       DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // *rowset is read as well as written: it may hold the handle of an execution that was answered
    // with DbErr_StillExecuting.
    auto open = find(state().rowsets, *rowset);
    if (!open || open->isExecuted) {  // else an execution that goes on
      const auto opened = openConnection(connection);
      const DriverQuery request{queryType, query, options, commandText, {bindings, bindCount}, parameterOutput};
      // Storing the connection with the rowset is what lets the rowset be closed after the logoff.
      open = keepRowset({opened, opened->executeQuery(request)});
      *rowset = handleOf(open.get());
    }
    try {
      // Asked right after the start, too, so a synchronous execution is finished within one call.
      open->isExecuted = open->rowset->isExecuted();
    } catch (...) {
      // A failed execution leaves no rowset to close: the map forgets it and the engine's handle
      // becomes 0. The object is destroyed once open goes out of scope.
      forget(state().rowsets, std::exchange(*rowset, 0));
      throw;
    }
    return open->isExecuted ? DbErr_NoError : DbErr_StillExecuting;
  });
}

DbErr DbCancelQuery(DbHandle connection, DbHandle rowset, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // While the first DbExecuteQueryEx is still inside executeQuery, no handle exists yet. The
    // driver then gets null, which stands for whatever is being executed. A rowset that is found
    // stays alive until the cancel returns.
    const auto canceled = find(state().rowsets, rowset);
    openConnection(connection)->cancelQuery(canceled ? canceled->rowset.get() : nullptr);
  });
}

DbErr DbCanAttachToRowset(VARIANT rowsetInformation, const char16_t*, std::uint32_t* score, DbErrorInfo** error) {
  return answer(__func__, error, [&] { *score = state().driver->canAttachToRowset(rowsetInformation); });
}

DbErr DbAttachToRowset(VARIANT rowsetInformation, const char16_t*, DbHandle* rowset, DbLogonInfo** logon,
                       char16_t** name, char16_t** text, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // An attached rowset has no connection of this module and counts as executed from the start.
    // It is kept and closed like the others.
    auto attached = state().driver->attachToRowset(rowsetInformation);
    *rowset = handleOf(keepRowset({nullptr, std::move(attached.rowset), true}).get());
    // Three separate results, each counted and each freed by a call of its own.
    handOut(logon, std::move(attached.logon));
    handOut(name, attached.name);
    handOut(text, attached.text);
  });
}

DbErr DbCloseRowset(DbHandle rowset, DbErrorInfo** error) {
  // The temporary that forget returns is the rowset's last reference unless another call is using
  // it, so the rowset is usually destroyed here, outside the mutex. Closing an unknown handle
  // succeeds.
  return answer(__func__, error, [&] { forget(state().rowsets, rowset); });
}

DbErr DbUpdateFilter(DbHandle rowset, const DbRangeInfoNode* filter, DbErrorInfo** error) {
  return answer(__func__, error, [&] { openRowset(rowset).rowset->updateFilter(filter); });
}

// ---- Records ----

DbErr DbFetchRowsetFields(DbHandle rowset, std::uint32_t* count, DbFieldInfo*** fields, DbErrorInfo** error) {
  return answer(__func__, error, [&] { handOut(fields, count, openRowset(rowset).rowset->fetchRowsetFields()); });
}

DbErr DbBindToFieldEx(DbHandle rowset, const DbBindInfo* field, std::uint16_t* usesClientBuffer, DbHandle* binding,
                      DbErrorInfo** error) {
  // The binding has to come first, since useBuffer passes it to describeField and files the buffer
  // under it. The flag tells the engine whether DbReadRecordEx will write this field's values to
  // the host's memory.
  return answer(__func__, error, [&] {
    const Owned<DbBindInfo> info(field);  // an older engine's has no buffer
    *binding = openRowset(rowset).rowset->bindToField(*info);
    *usesClientBuffer = openRowset(rowset).useBuffer(*binding, *info);
  });
}

DbErr DbFreeFieldBinding(DbHandle) {  // it goes with its rowset
  // Nothing to free, but going through answer still lets enter see the call. The field's buffer
  // stays until the field is bound again or the rowset is closed.
  return answer(__func__, nullptr, [] {});
}

DbErr DbReadRecord(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, const DbBoolArgument* isFirstRead,
                   DbErrorInfo** error) {
  // The end of the records is a returned status and not an exception, so it comes without an error
  // record.
  return answer(__func__, error,
                [&] { return openRowset(rowset).rowset->readRecord(direction, bookmark, isFirstRead->flag == 1); });
}

DbErr DbReadRecordEx(DbHandle rowset, std::uint32_t direction, DbHandle bookmark, const DbBoolArgument* isFirstRead,
                     const DbHandle* bindings, const std::uint32_t* types, const std::uint32_t* sizes,
                     std::uint32_t count, std::uint16_t* nulls, std::uint32_t* returnedTypes, std::uint32_t*,
                     DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    OpenRowset& open = openRowset(rowset);
    const DbErr status = open.rowset->readRecord(direction, bookmark, isFirstRead->flag == 1);
    // Values are written when there is a record. At DbErr_NoMoreRecords the loop doesn't start,
    // and the host's memory and both output arrays keep what they had.
    for (std::uint32_t i = 0; status == DbErr_NoError && i < count; ++i) {
      FieldBuffer* const buffer = open.findBuffer(bindings[i]);
      // Fields bound without a buffer are passed over, and their places in nulls and returnedTypes
      // aren't touched.
      if (!buffer) continue;
      // An unknown type is replaced by the buffer's own before the value is read, because the
      // driver reads and writes by this type and the engine has to learn which it was.
      returnedTypes[i] = types[i] == QEUnknownValue ? buffer->type() : types[i];
      // writeColumnValue is true for a value it wrote, so the flag is the opposite: 1 for a null,
      // 0 for a value.
      nulls[i] = !open.rowset->writeColumnValue(bindings[i], returnedTypes[i], sizes[i], *buffer);
    }
    return status;
  });
}

DbErr DbGetBookmark(DbHandle rowset, DbHandle* bookmark, DbErrorInfo** error) {
  return answer(__func__, error, [&] { *bookmark = openRowset(rowset).rowset->getBookmark(); });
}

DbErr DbFreeBookmark(DbHandle) {
  // A bookmark is good as long as its rowset, so there is nothing to give up here.
  return answer(__func__, nullptr, [] {});
}

DbErr DbGetNRecords(DbHandle rowset, std::uint32_t, std::uint32_t* count, DbErrorInfo** error) {
  return answer(__func__, error, [&] { *count = openRowset(rowset).rowset->getNRecords(); });
}

DbErr DbReadVariantColumnValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size,
                               VARIANT* value, DbErrorInfo** error) {
  // The driver writes straight to the engine's VARIANT. It isn't cleared here, so the engine has
  // to pass it empty, or a null field would leave the old value in it.
  return answer(__func__, error, [&] { openRowset(rowset).rowset->readColumnValue(binding, type, size, *value); });
}

// ---- The rest ----

DbErr DbCanOpenDataFile(const char16_t* file, const char16_t* currentDirectory, const char16_t*, std::uint32_t* score,
                        DbErrorInfo** error) {
  return answer(__func__, error, [&] { *score = state().driver->canOpenDataFile(view(file), view(currentDirectory)); });
}

DbErr DbGetServerFunctionInfo(DbHandle connection, std::uint32_t flags, DbServerFunctionInfoList** functions,
                              DbErrorInfo** error) {
  return answer(__func__, error, [&] { handOut(functions, openConnection(connection)->getServerFunctionInfo(flags)); });
}

DbErr DbFreeServerFunctionInfo(DbServerFunctionInfoList* functions) { return takeBack(__func__, functions); }

DbErr DbParseExpressionOnServer(DbHandle connection, DbFieldInfo* field, std::uint32_t tableCount, DbTableInfo** tables,
                                DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // The driver changes the engine's field record in place, so nothing is handed out or counted.
    openConnection(connection)->parseExpressionOnServer(*field, {tables, tableCount});
  });
}

DbErr DbFreeString(char16_t* text) { return takeBack(__func__, text); }

DbErr DbFreeErrorInfo(DbErrorInfo* error) { return takeBack(__func__, error); }

DbErr DbConvertValueToString(DbHandle connection, const DbValue* value, std::uint32_t type, std::uint32_t attributes,
                             std::uint16_t quoteStrings, char16_t** text, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    handOut(text, openConnection(connection)->convertValueToString(*value, type, attributes, quoteStrings == 1));
  });
}

DbErr DbHandleUIPropertyRequest(DbHandle connection, std::uint32_t request, const char16_t* context,
                                const char16_t* currentDirectory, const char16_t*,
                                const DbPropertyCollection* properties, DbPropertyCollection** returned,
                                DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // The connection may be null here, and an empty optional leaves *returned untouched.
    handOut(returned, state().driver->handleUIPropertyRequest(findConnection(connection).get(), request, view(context),
                                                              view(currentDirectory), properties));
  });
}

DbErr DbFreePropertyCollection(DbPropertyCollection* properties) { return takeBack(__func__, properties); }

DbErr DbGetNativeConnectionPtr(DbHandle connection, IUnknown** object, DbErrorInfo** error) {
  // detach passes the reference on to the engine, which has to call Release on it. It isn't one of
  // the counted results.
  return answer(__func__, error, [&] { *object = openConnection(connection)->getNativeConnectionPtr().detach(); });
}

DbErr DbGetConnectionParameters(DbHandle connection, const DbSizeOnlyRecord*, std::uint32_t* count,
                                DbParameterInfo*** parameters, DbErrorInfo** error) {
  return answer(__func__, error,
                [&] { handOut(parameters, count, openConnection(connection)->getConnectionParameters()); });
}

DbErr DbSetConnectionParameterValues(DbHandle connection, std::uint32_t count, DbParameterInfo** parameters,
                                     DbValue** values, DbErrorInfo** error) {
  return answer(__func__, error, [&] {
    // values comes without a count of its own; the count of the parameters has to serve for both
    // arrays.
    openConnection(connection)->setConnectionParameterValues({parameters, count}, values);
  });
}
