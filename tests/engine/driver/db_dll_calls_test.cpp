/*
 * Checks the methods of DbDll against a scripted driver that runs in the test itself. A test first
 * calls makeDriver() and fills the script with tables, failures or pending states, then logs on
 * and compares the status and the results of each call. Tests of the logon itself call use()
 * directly, so that they can see the statuses in between. When a test ends, the fixture logs off,
 * releases the DLL object and checks that the driver has no results outstanding, so every test
 * also checks ownership.
 */
#include <tvplatform/memory.h>

#include <cstring>

#include "core/variants.h"
#include "driver_test.h"
#include "driverkit/values.h"

namespace tv {
namespace {

using Exports = ScriptedDriver::Exports;

// Whatever a test does, the driver gets back all that it hands out.
class DriverCallsTest : public DriverTest {
 protected:
  ~DriverCallsTest() override {
    // The order matters: logging off needs the DLL object, and the count is taken only after that
    // object is gone. By now the locals of the test body have been destroyed, so their records
    // should have been given back.
    EXPECT_EQ(dbDll_->DbLogoffServer(connection_), DbErr_NoError);
    dbDll_ = nullptr;
    EXPECT_EQ(driver_->handedOutResults(), 0);
  }

  ScriptedDriver& makeDriver(const std::vector<std::string>& missingExports = {}) {
    // emplace() destroys the previous driver, so a test that loops starts each round with a fresh
    // script and fresh call counts. The names passed are entry points that this driver doesn't
    // export.
    driver_.emplace(Exports::AllBut, missingExports);
    return *driver_;
  }
  DbDll& logOn() {
    dbDll_ = use(*driver_);
    connection_ = logon(*dbDll_);
    return *dbDll_;
  }

  // Makes a record with nothing but a name, which is all the scripted driver needs to find a
  // table.
  static Owned<DbTableInfo> table(std::u16string_view name) {
    Owned<DbTableInfo> table;
    setText(table->name, name);
    return table;
  }
  template <class R>
  static std::vector<std::u16string> names(const std::vector<Owned<R>>& records) {
    std::vector<std::u16string> names;
    for (const auto& record : records) names.emplace_back(textOf(record->name));
    return names;
  }
  using Names = std::vector<std::u16string>;

  std::optional<ScriptedDriver> driver_;
  std::shared_ptr<DbDll> dbDll_;
  DbHandle connection_ = 0;
};

TEST_F(DriverCallsTest, AppendListsInTheDriversOrder) {
  auto& driver = makeDriver();
  Script::Table orders{u"Orders", {{u"Id", QEInt32sValue}, {u"Name"}}};
  orders.parameters.resize(2);
  orders.indexes.resize(3);
  driver->tables = {orders, {u"Items", {}}};
  driver->foreignKeys.resize(2);
  driver->connectionParameters.resize(1);
  driver->qualifiers.resize(2);
  DbDll& dbDll = logOn();

  std::vector<Owned<DbTableInfo>> tables;
  std::vector<Owned<DbFieldInfo>> fields;
  std::vector<Owned<DbParameterInfo>> parameters;
  std::vector<Owned<DbIndexInfo>> indexes;
  std::vector<Owned<DbForeignKeyInfo>> keys;
  std::vector<Owned<DbNameList>> qualifiers;
  // Fetching twice into the same lists shows that results are added after existing entries instead
  // of replacing them.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(dbDll.DbFetchTableList(connection_, nullptr, nullptr, false, tables), DbErr_NoError);
    EXPECT_EQ(dbDll.DbFetchTableFields(connection_, *table(u"Orders"), 0, nullptr, nullptr, fields), DbErr_NoError);
  }
  EXPECT_EQ(names(tables), (Names{u"Orders", u"Items", u"Orders", u"Items"}));
  EXPECT_EQ(names(fields), (Names{u"Id", u"Name", u"Id", u"Name"}));
  // Items has no fields, so the list stays at 4.
  EXPECT_EQ(dbDll.DbFetchTableFields(connection_, *table(u"Items"), 0, nullptr, nullptr, fields), DbErr_NoError);
  EXPECT_EQ(fields.size(), 4);
  EXPECT_EQ(dbDll.DbFetchTableParameters(connection_, *table(u"Orders"), parameters), DbErr_NoError);
  // Goes into the same list as the call above: 2 parameters of the table and 1 of the connection
  // make 3.
  EXPECT_EQ(dbDll.DbGetConnectionParameters(connection_, parameters), DbErr_NoError);
  EXPECT_EQ(parameters.size(), 3);
  EXPECT_EQ(dbDll.DbFetchTableIndexes(connection_, *table(u"Orders"), indexes), DbErr_NoError);
  EXPECT_EQ(indexes.size(), 3);
  EXPECT_EQ(dbDll.DbGetForeignKeyInfo(connection_, nullptr, nullptr, keys), DbErr_NoError);
  EXPECT_EQ(keys.size(), 2);
  EXPECT_EQ(dbDll.DbFetchTableQualifiers(connection_, nullptr, nullptr, qualifiers), DbErr_NoError);
  EXPECT_EQ(qualifiers.size(), 2);

  // A failure leaves the list alone.
  Owned<DbErrorInfo> error;
  // The driver's own error code comes back unchanged, along with its message.
  EXPECT_EQ(dbDll.DbFetchTableFields(connection_, *table(u"None"), 0, nullptr, nullptr, fields, &error), 1000);
  EXPECT_EQ(textOf(error->message), u"There is no table None.");
  EXPECT_EQ(fields.size(), 4);
}

TEST_F(DriverCallsTest, FilterTablesUnlessThereIsOnlyOne) {
  auto& driver = makeDriver();
  DbDll& dbDll = logOn();
  DbFetchTableOptions options;
  // Excludes the view made below, whose type is 2.
  options.includeType[1] = 0;
  const auto list = [&] {
    std::vector<Owned<DbTableInfo>> tables;
    EXPECT_EQ(dbDll.DbFetchTableList(connection_, &options, nullptr, false, tables), DbErr_NoError);
    return names(tables);
  };
  Script::Table view{u"View", {}};
  view.type = 2;
  driver->tables = {view};
  // As the only table, the view is listed although the options exclude it.
  EXPECT_EQ(list(), Names{u"View"});
  // With a second table present, the filter applies and the view is dropped.
  driver->tables = {view, {u"Table", {}}};
  EXPECT_EQ(list(), Names{u"Table"});
}

TEST_F(DriverCallsTest, PassAPathOfNamesAsAChain) {
  auto& driver = makeDriver();
  DbDll& dbDll = logOn();
  int listings = 0;
  // The driver calls this for both listings below, of tables and of qualifiers. An ASSERT in here
  // leaves only the lambda, not the test.
  driver->onListing = [&](const DbFetchTableOptions*, const DbNameList* qualifier) {
    // The second call passes an empty path, which has to arrive as null and not as an empty
    // record.
    if (++listings == 2) {
      EXPECT_FALSE(qualifier);
      return;
    }
    ASSERT_TRUE(qualifier);
    EXPECT_EQ(textOf(qualifier->name), u"owner");
    // The driver gets the last name of the path, and parent leads outwards: owner, then catalogue,
    // then null. The outer record also lists the inner one as its only child, so the chain can be
    // walked both ways.
    const DbNameList* parent = qualifier->parent;
    ASSERT_TRUE(parent);
    EXPECT_EQ(textOf(parent->name), u"catalogue");
    EXPECT_FALSE(parent->parent);
    ASSERT_EQ(parent->childCount, 1);
    EXPECT_EQ(parent->children[0], qualifier);
  };
  std::vector<Owned<DbTableInfo>> tables;
  std::vector<Owned<DbNameList>> qualifiers;
  const Names path{u"catalogue", u"owner"};
  EXPECT_EQ(dbDll.DbFetchTableListAsNames(connection_, nullptr, path, false, tables), DbErr_NoError);
  EXPECT_EQ(dbDll.DbFetchTableQualifiersAsList(connection_, nullptr, {}, qualifiers), DbErr_NoError);
  // Without this count the test would pass even if the checks in the callback never ran.
  EXPECT_EQ(listings, 2);
}

TEST_F(DriverCallsTest, GiveChildTablesWithTheirFields) {
  auto& driver = makeDriver();
  Script::Table parent{u"Parent", {}};
  parent.children = {u"First", u"Second"};
  driver->tables = {parent, {u"First", {{u"A"}, {u"B"}}}, {u"Second", {}}};
  DbDll& dbDll = logOn();
  std::vector<Owned<DbTableInfo>> tables;
  std::vector<std::vector<Owned<DbFieldInfo>>> fields;
  EXPECT_EQ(dbDll.DbFetchChildTableAndFieldList(connection_, *table(u"Parent"), tables, fields), DbErr_NoError);
  EXPECT_EQ(names(tables), (Names{u"First", u"Second"}));
  // The two lists run in parallel: fields[i] belongs to tables[i], and a table without fields
  // still has its empty entry.
  ASSERT_EQ(fields.size(), 2);
  EXPECT_EQ(names(fields[0]), (Names{u"A", u"B"}));
  EXPECT_TRUE(fields[1].empty());

  // Here giving back can fail the call.
  driver->failures.insert({"DbFreeChildTableAndFieldList", DriverError(77, {})});
  // The 77 is scripted for the entry point that frees the result, yet it becomes the status of the
  // fetch.
  EXPECT_EQ(dbDll.DbFetchChildTableAndFieldList(connection_, *table(u"First"), tables, fields), 77);
}

TEST_F(DriverCallsTest, PreferTheNewerOfTwoEntryPoints) {
  // The second round uses a driver without the Ex entry points, so the same calls must fall back
  // to the older ones.
  for (const bool isOld : {false, true}) {
    auto& driver = isOld ? makeDriver({"DbFetchTableInfoEx", "DbExecuteQueryEx", "DbBindToFieldEx"}) : makeDriver();
    driver->tables = {numbers(1)};
    // Starts at a value neither round expects, so a callback that never ran would be noticed.
    std::size_t bindings = 99;
    driver->onQuery = [&](const DriverQuery& query) { bindings = query.bindings.size(); };
    DbDll& dbDll = logOn();

    std::optional<Owned<DbTableInfo>> table;
    EXPECT_EQ(dbDll.DbFetchTableInfo(connection_, u"Numbers", {}, table), DbErr_NoError);
    ASSERT_TRUE(table);
    EXPECT_EQ(textOf((*table)->name), u"Numbers");
    DbHandle rowset = 0;
    DbBindInfo field;
    field.fieldOrdinal = 1;
    EXPECT_EQ(dbDll.DbExecuteQuery(connection_, 0, nullptr, nullptr, u"Numbers", {&field, 1}, rowset, nullptr),
              DbErr_NoError);
    // The one binding reaches the driver only through the newer entry point; the older one gets
    // none.
    EXPECT_EQ(bindings, isOld ? 0 : 1);
    std::int32_t buffer = 0;
    field.clientBuffer = &buffer;
    field.clientBufferSize = sizeof buffer;
    DbHandle binding = 0;
    // Starts as the opposite of what is expected, so the call has to write it. Only the newer
    // entry point binds to the caller's buffer.
    bool usesClientBuffer = isOld;
    EXPECT_EQ(dbDll.DbBindToField(rowset, field, usesClientBuffer, binding), DbErr_NoError);
    EXPECT_EQ(usesClientBuffer, !isOld);
    EXPECT_EQ(dbDll.DbFreeFieldBinding(binding), DbErr_NoError);
    // The bool compares as 0 or 1: the older function is called exactly once in the old round and
    // not at all in the other.
    EXPECT_EQ(driver->countCalls("DbFetchTableInfo"), isOld);
    EXPECT_EQ(driver->countCalls("DbExecuteQuery"), isOld);
    EXPECT_EQ(driver->countCalls("DbBindToField"), isOld);
    EXPECT_EQ(dbDll.DbCloseRowset(rowset), DbErr_NoError);
  }
}

TEST_F(DriverCallsTest, KeepTheReturnedLogonWhateverTheStatus) {
  auto& driver = makeDriver();
  driver->returnedLogon.emplace();
  (*driver->returnedLogon)->binaryData = new std::uint8_t[3]{1, 2, 3};
  (*driver->returnedLogon)->binaryDataLength = 3;
  // The first call answers that the logon is still going on, and the next one completes it.
  driver->pendingLogons = 1;
  dbDll_ = use(driver);

  std::optional<Owned<DbLogonInfo>> returned;
  const auto logOn = [&](DbHandle& connection, Owned<DbErrorInfo>* error = nullptr) {
    // Emptied before each call, so the check below proves that this very call returned a logon
    // record, whatever its status.
    returned.reset();
    const DbErr status = dbDll_->DbLogonServer({}, returned, true, u"", connection, error);
    // The length is tested before the last byte is read.
    EXPECT_TRUE(returned && (*returned)->binaryDataLength == 3 && (*returned)->binaryData[2] == 3);
    return status;
  };
  EXPECT_EQ(logOn(connection_), DbErr_StillExecuting);
  // The handle is already set while the logon is pending, and passing it in again continues that
  // logon.
  EXPECT_NE(connection_, 0);
  EXPECT_EQ(logOn(connection_), DbErr_NoError);

  driver->failures.insert({"logon", DriverError(5, u"Wrong password.")});
  // Zero asks for a new connection. The refused logon leaves it at zero, so there is nothing to
  // log off, but logOn() still expects a returned record.
  DbHandle refused = 0;
  Owned<DbErrorInfo> error;
  EXPECT_EQ(logOn(refused, &error), 5);
  EXPECT_EQ(refused, 0);
  EXPECT_EQ(textOf(error->message), u"Wrong password.");
}

TEST_F(DriverCallsTest, EndAConnectionWhoseLogonIsCanceled) {
  // More rounds than the test uses, so the logon is certain to be pending when it is canceled.
  makeDriver()->pendingLogons = 9;
  dbDll_ = use(*driver_);
  std::optional<Owned<DbLogonInfo>> returned;
  EXPECT_EQ(dbDll_->DbLogonServer({}, returned, true, u"", connection_), DbErr_StillExecuting);
  EXPECT_EQ(dbDll_->DbCancelLogon(connection_), DbErr_NoError);
  std::u16string name;
  // The handle no longer names a connection. The fixture still logs off with it at the end and
  // expects success.
  EXPECT_EQ(dbDll_->DbFetchServerName(connection_, name), DbErr_InvalidArgument);
}

TEST_F(DriverCallsTest, AskAgainForAnExecutionThatGoesOn) {
  auto& driver = makeDriver();
  driver->tables = {numbers(1)};
  driver->pendingExecutions = 1;
  DbDll& dbDll = logOn();
  DbHandle rowset = 0;
  // rowset is passed by reference and carries the state from one call to the next: a pending
  // handle in it continues that execution.
  const auto execute = [&] {
    return dbDll.DbExecuteQuery(connection_, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr);
  };
  EXPECT_EQ(execute(), DbErr_StillExecuting);
  const DbHandle first = rowset;
  EXPECT_EQ(execute(), DbErr_NoError);
  EXPECT_EQ(rowset, first);

  // The handle now belongs to a finished execution, so the same call starts a new one with its own
  // handle and its own pending round.
  EXPECT_EQ(execute(), DbErr_StillExecuting);
  EXPECT_NE(rowset, first);
  driver->failures.insert({"execution", DriverError(8, u"Out of time.")});
  EXPECT_EQ(execute(), 8);
  // A failure sets the handle to zero, so only the rowset saved in first is left to close.
  EXPECT_EQ(rowset, 0);
  EXPECT_EQ(dbDll.DbCloseRowset(first), DbErr_NoError);
}

TEST_F(DriverCallsTest, AnswerTexts) {
  auto& driver = makeDriver();
  driver->tables = {numbers(0)};
  DbDll& dbDll = logOn();
  // The old content shows that each call replaces the text instead of adding to it.
  std::u16string text = u"old";
  EXPECT_EQ(dbDll.DbFetchDatabaseType(text), DbErr_NoError);
  EXPECT_EQ(text, u"Scripted");
  EXPECT_EQ(dbDll.DbFetchServerName(connection_, text), DbErr_NoError);
  EXPECT_EQ(text, u"Scripted server");

  Owned<DbTableInfo> table;
  setText(table->alias, u"good");
  EXPECT_EQ(dbDll.DbCheckValidAlias(*table, text), DbErr_NoError);
  // An empty text means that the alias is valid. An invalid one is no error either: the status
  // stays the same and the text holds a suggestion.
  EXPECT_EQ(text, u"");
  setText(table->alias, u"not so good");
  EXPECT_EQ(dbDll.DbCheckValidAlias(*table, text), DbErr_NoError);
  EXPECT_EQ(text, u"Suggested");

  const auto value = makeTextValue(u"x");
  EXPECT_EQ(dbDll.DbConvertValueToString(connection_, *value, QEStringValue, 0, true, text), DbErr_NoError);
  EXPECT_EQ(text, u"'x'");

  const DbQueryDefinition query;
  EXPECT_EQ(dbDll.DbBuildCommand(connection_, &query, nullptr, true, text), DbErr_NoError);
  EXPECT_EQ(text, u"");
  // Inserted only now, because the same entry points had to succeed above.
  for (const char* entryPoint : {"DbBuildCommand", "DbFetchServerName", "DbConvertValueToString"}) {
    driver->failures.insert({entryPoint, DriverError(9, u"No.")});
  }
  const auto expectFailure = [&](auto call) {
    // Filled again before each call, to show that a failure empties the text instead of leaving
    // the old one.
    text = u"old";
    Owned<DbErrorInfo> error;
    EXPECT_EQ(call(&error), 9);
    EXPECT_EQ(text, u"");
    EXPECT_EQ(textOf(error->message), u"No.");
  };
  // Each lambda passes on the error pointer, so one helper can check calls with different
  // parameters.
  expectFailure([&](auto e) { return dbDll.DbBuildCommand(connection_, &query, nullptr, true, text, e); });
  expectFailure([&](auto e) { return dbDll.DbFetchServerName(connection_, text, e); });
  expectFailure([&](auto e) { return dbDll.DbConvertValueToString(connection_, *value, 0, 0, false, text, e); });
}

TEST_F(DriverCallsTest, AnswerRecords) {
  auto& driver = makeDriver();
  driver->score = 60;
  driver->tables = {numbers(2)};
  DbDll& dbDll = logOn();
  const Owned<DbLogonInfo> logon;
  std::optional<Owned<DbLogonInfo>> returned;
  EXPECT_EQ(dbDll.DbFetchLogonUIInfo(connection_, *logon, u"", returned), DbErr_NoError);
  EXPECT_TRUE(returned);
  // Here returned goes in filled and must come out filled.
  EXPECT_EQ(dbDll.DbUpdateLogonInfo(connection_, *logon, returned, u""), DbErr_NoError);
  EXPECT_TRUE(returned);
  bool isMatch = false;
  EXPECT_EQ(dbDll.DbMatchLogonInfo(*logon, **returned, u"", u"", true, isMatch), DbErr_NoError);
  EXPECT_TRUE(isMatch);

  std::optional<Owned<DbPropertyCollection>> properties;
  // Without properties in the request the driver gives none back, which is a success with an empty
  // optional and not an error.
  EXPECT_EQ(dbDll.DbHandleUIPropertyRequest(connection_, 1, u"", u"", nullptr, properties), DbErr_NoError);
  EXPECT_FALSE(properties);
  EXPECT_EQ(dbDll.DbHandleUIPropertyRequest(connection_, 1, u"", u"", logon->logonProperties, properties),
            DbErr_NoError);
  EXPECT_TRUE(properties);
  std::optional<Owned<DbServerFunctionInfoList>> functions;
  EXPECT_EQ(dbDll.DbGetServerFunctionInfo(connection_, 1, functions), DbErr_NoError);
  EXPECT_TRUE(functions);

  std::uint32_t score = 0;
  EXPECT_EQ(dbDll.DbCanOpenDataFile(u"a.db", u"", score), DbErr_NoError);
  EXPECT_EQ(score, 60);
  EXPECT_EQ(dbDll.DbCanAttachToRowset(Variant(1), score), DbErr_NoError);
  EXPECT_EQ(score, 60);
  DbHandle rowset = 0;
  std::u16string name;
  std::u16string text;
  // One call fills four results: the rowset, its name, a logon record and a text.
  EXPECT_EQ(dbDll.DbAttachToRowset(Variant(1), rowset, name, returned, text), DbErr_NoError);
  EXPECT_EQ(name, u"Numbers");
  EXPECT_EQ(text, u"Attached");
  EXPECT_TRUE(returned);
  std::uint32_t count = 0;
  EXPECT_EQ(dbDll.DbGetNRecords(rowset, count), DbErr_NoError);
  // Equals the 2 rows of the scripted table, which shows that the attached rowset is usable like
  // one from a query.
  EXPECT_EQ(count, 2);
  EXPECT_EQ(dbDll.DbCloseRowset(rowset), DbErr_NoError);
}

TEST_F(DriverCallsTest, ReadValuesIntoBuffers) {
  auto& driver = makeDriver();
  // Far longer than the 16 characters of the buffer below, so the second row can't fit.
  const std::u16string longText(1000, u'x');
  driver->tables = {{u"Values", {{u"Text"}}, {{Variant(u"short")}, {Variant(longText)}, {Variant()}}}};
  DbDll& dbDll = logOn();
  const DbHandle rowset = execute(dbDll, connection_, u"Values");
  char16_t own[16] = {};
  const auto read = [&](std::uint32_t direction, bool isNullExpected) {
    EXPECT_EQ(dbDll.DbReadRecord(rowset, direction, 0, false), DbErr_NoError);
    // The pointer goes in as the caller's buffer and may come out as the driver's, so the lambda
    // returns whatever it holds after the call.
    void* buffer = own;
    bool isNull = false;
    std::uint32_t type = 0;
    std::uint32_t flags = 0;
    EXPECT_EQ(dbDll.DbReadFieldValue(rowset, 1, QEStringValue, 0, buffer, sizeof own, isNull, type, flags),
              DbErr_NoError);
    EXPECT_EQ(isNull, isNullExpected);
    return static_cast<char16_t*>(buffer);
  };
  EXPECT_EQ(read(DbRead_First, false), std::u16string(u"short"));
  char16_t* drivers = read(DbRead_Next, false);
  // A different pointer means that the value lies in memory of the driver, which has to be given
  // back with DbFreeFieldValue. The short value stayed in own and needs no such call.
  EXPECT_NE(drivers, own);
  EXPECT_EQ(drivers, longText);
  EXPECT_EQ(dbDll.DbFreeFieldValue(drivers), DbErr_NoError);
  read(DbRead_Next, true);
  EXPECT_EQ(dbDll.DbCloseRowset(rowset), DbErr_NoError);
}

TEST_F(DriverCallsTest, ReadColumnsOfEveryDriver) {
  const std::u16string longText(1000, u'x');
  // The second driver can't read a column as a variant, so readColumn() has to get the value
  // another way, with the same results.
  for (const std::vector<std::string>& missing : {std::vector<std::string>{}, {"DbReadVariantColumnValue"}}) {
    auto& driver = makeDriver(missing);
    driver->tables = {{u"Values", {{u"Text"}}, {{Variant(u"short")}, {Variant(longText)}, {Variant()}}}};
    DbDll& dbDll = logOn();
    const DbHandle rowset = execute(dbDll, connection_, u"Values");
    // The empty view stands for the null in the third row, which must give VT_EMPTY and not an
    // empty string.
    for (const std::u16string_view expected : {std::u16string_view(u"short"), std::u16string_view(longText), {}}) {
      EXPECT_EQ(dbDll.DbReadRecord(rowset, DbRead_Next, 0, false), DbErr_NoError);
      Variant value;
      EXPECT_EQ(dbDll.readColumn(rowset, {.binding = 1, .type = QEStringValue}, value), DbErr_NoError);
      EXPECT_EQ(value.vt, expected.empty() ? VT_EMPTY : VT_BSTR);
      EXPECT_EQ(VariantGetString(value), expected);
    }
    // Without the variant entry point, only the long text comes in a driver's buffer, so exactly
    // one value is freed; the short text and the null need none. With that entry point nothing is
    // freed this way.
    EXPECT_EQ(driver->countCalls("DbFreeFieldValue"), missing.empty() ? 0 : 1);
    EXPECT_EQ(dbDll.DbCloseRowset(rowset), DbErr_NoError);
  }
}

TEST_F(DriverCallsTest, FreeBlobsEvenWithoutTheDriver) {
  // In the second round the driver doesn't export DbFreeBlob, and the memory must be freed all the
  // same.
  for (const std::vector<std::string>& missing : {std::vector<std::string>{}, {"DbFreeBlob"}}) {
    makeDriver(missing);
    DbDll& dbDll = logOn();
    // A second copy of the handle is kept because the call clears blob, and the check below needs
    // the old handle.
    void* const block = GlobalAlloc(GMEM_MOVEABLE, 8);
    void* blob = block;
    EXPECT_EQ(dbDll.DbFreeBlob(blob), DbErr_NoError);
    EXPECT_FALSE(blob);
    // GlobalFlags gives this value for a handle that is no longer valid, which shows that the
    // block was really freed and not just forgotten.
    EXPECT_EQ(GlobalFlags(block), GMEM_INVALID_HANDLE);
    // blob is null by now, so freeing twice through the same variable does no harm.
    EXPECT_EQ(dbDll.DbFreeBlob(blob), DbErr_NoError);
  }
}

}  // namespace
}  // namespace tv
