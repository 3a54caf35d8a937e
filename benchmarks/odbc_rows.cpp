// A million rows of eight columns from SQLite into VARIANTs: as hosts read them from a rowset, through the engine's
// driver layer alone, and as a good plain ODBC program fetches them: blocks of rows in bound columns. The same for
// fewer rows with long values, and for a host that has the rows written to memory of its own. The environment variable
// TVQE_TEST_CONNECTION leads to a PostgreSQL database instead, where the tables stay.

#include <benchmark/benchmark.h>
#include <tvplatform/files.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <array>
#include <chrono>
#include <filesystem>
#include <thread>

#include "core/collection.h"
#include "core/getters.h"
#include "driver/db_dll.h"
#include "driver/search_path.h"
#include "driverkit/dates.h"
#include "driverkit/properties.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"
#include "odbc/odbc_api.h"
#include "session/cqe_session.h"
#include "tests/host_buffers.h"
#include "tests/temporary_directory.h"

namespace {

using namespace tv;

// The benchmarks read the same generated tables by different routes and compare their times. Each
// calls makeDatabase first, then in every iteration opens a connection of its own, reads a whole
// table into VARIANTs or host memory, and checks the number of rows, so connecting counts in all
// the times. DbDll is driven directly in throughDriver, the public interfaces through
// HostConnection, and bare ODBC through BlockReader, whose blocks land in BoundColumn arrays. An
// empty server() selects SQLite for all of them.
constexpr int rowCount = 1'000'000;
constexpr int longRowCount = 20'000;  // with a text and a blob of some size

// In a directory that goes away in the end.
const std::filesystem::path& databasePath() {
  // Built at the first call and removed when the program ends, so the file outlasts all
  // benchmarks. The path is made from the directory and must come after it.
  static const TemporaryDirectory directory;
  static const std::filesystem::path path = directory.path() / "rows.db";
  return path;
}

std::u16string server() { return environmentValue(u"TVQE_TEST_CONNECTION"); }

// For the Odbc struct only; the engine's routes pass the file or server() itself. The options
// after the server's text make its driver fetch through a cursor, 2000 rows at a time, and StepAPI
// makes the SQLite driver step through the rows, so that neither holds the whole result first.
std::string connectionString() {
  if (!server().empty()) return toUtf8(server()) + ";UseDeclareFetch=1;Fetch=2000;BoolsAsChar=0";
  return "DRIVER=SQLite3;StepAPI=1;BigInt=1;Database=" + databasePath().string();
}

// A connection of ODBC's own.
struct Odbc {
  SQLHENV environment = nullptr;
  SQLHDBC connection = nullptr;
  SQLHSTMT statement = nullptr;

  // The order is ODBC's: the version must be set before a connection can be allocated, and a
  // statement needs a connection that is open.
  Odbc() {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    std::string text = connectionString();
    // The text is a local, writable string because the call takes a pointer to non-const
    // characters. Without a window and with NOPROMPT, no dialog can stop a run.
    SQLDriverConnect(connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0, nullptr,
                     SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  }
  // Backwards through the constructor: a connection must be disconnected before its handle is
  // freed, and the environment goes last.
  ~Odbc() {
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    SQLDisconnect(connection);
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }
  // Takes a copy of the text, as ODBC wants a writable buffer. Connections commit by themselves
  // unless told otherwise, so a statement run on a temporary Odbc has taken effect when the object
  // goes.
  void execute(std::string text) { SQLExecDirect(statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS); }
};

// The static makes the tables once in a process, however many benchmarks call this, and leaves
// their making out of the timed loops.
void makeDatabase() {
  static const bool isMade = [] {
    // As in most hosts, there is another thread: the C library locks nothing in a program with one only.
    std::jthread([] {}).join();
    const std::string count = std::to_string(rowCount), longCount = std::to_string(longRowCount);
    if (!server().empty()) {
      // Tables on the server are still there from an earlier run and would make CREATE TABLE fail.
      // SQLite needs no such step, as its directory is new.
      Odbc().execute("DROP TABLE IF EXISTS t, long");
      // A CASE without ELSE gives null, so every third remark is null: n = 3 has none, n = 1 and n
      // = 2 have one. The SQLite table below follows the same rule, and the two must stay alike
      // for the results to be comparable.
      Odbc().execute(
          "CREATE TABLE t AS SELECT n AS id, n * 1.25::float AS amount, ('Customer ' || n)::varchar(40) AS name, "
          "DATE '2026-12-31' AS ordered, TIMESTAMP '2026-12-31 23:59:59' AS changed, n % 2 = 1 AS isopen, "
          "CASE WHEN n % 3 > 0 THEN 'A remark of some length on order ' || n END::varchar(100) AS remark, "
          "n / 7.0::float AS price FROM generate_series(1::bigint, " +
          count + ") n");
      // Two hex digits make one byte, so n = 1 gets a text of 10001 characters and a blob of 20001
      // bytes. The longest are 10999 and 20999, which must fit the cells of plainOdbcLongValues.
      Odbc().execute(
          "CREATE TABLE long AS SELECT n AS id, repeat('x', (10000 + n % 1000)::int) AS t, "
          "decode(repeat('00', (20000 + n % 1000)::int), 'hex') AS b FROM generate_series(1::bigint, " +
          longCount + ") n");
      return true;
    }
    // SQLite would store the values without these types, but its ODBC driver reports the columns'
    // types from the declarations.
    Odbc().execute(
        "CREATE TABLE t (id INTEGER, amount DOUBLE, name VARCHAR(40), ordered DATE, changed TIMESTAMP, "
        "isOpen BOOLEAN, remark VARCHAR(100), price DOUBLE)");
    // The recursion starts at 1 and adds a row while n is below the count, so it yields exactly 1
    // to rowCount. The sum in throughClientBuffers relies on that.
    Odbc().execute("INSERT INTO t WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " + count +
                   ") SELECT n, n * 1.25, 'Customer ' || n, '2026-12-31', '2026-12-31 23:59:59', n % 2, "
                   "CASE n % 3 WHEN 0 THEN NULL ELSE 'A remark of some length on order ' || n END, n / 7.0 FROM r");
    Odbc().execute("CREATE TABLE long (id INTEGER, t TEXT, b BLOB)");
    // In SQLite's printf a precision on %c repeats the character, which gives texts of the same
    // lengths as repeat does on the server.
    Odbc().execute("INSERT INTO long WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " +
                   longCount + ") SELECT n, printf('%.*c', 10000 + n % 1000, 'x'), zeroblob(20000 + n % 1000) FROM r");
    return true;
  }();
  (void)isMade;
}

void throughDriver(benchmark::State& state, const std::u16string& table, int expectedRows) {
  makeDatabase();
  // The pool is started once for all iterations and ended after the loop, when each connection has
  // been logged off.
  InitDbThreadPool();
  for (auto _ : state) {
    DbDllSettings settings;
    settings.dllName = u"tvdb_odbc.dll";
    settings.searchPath = BuildDriverSearchPath();
    const auto driver = std::make_shared<DbDll>(settings);
    Owned<DbLogonInfo> logon;
    Owned<DbProperty> file;
    // One logon property carries everything: the path of the file for SQLite, or the whole
    // connection string for the server.
    setText(file->name, server().empty() ? u"Data File" : u"Connection String");
    SetDbValueBuffer(*file->value, QEStringValue, newText(server().empty() ? databasePath().u16string() : server()));
    add(*logon->logonProperties, file.get());
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    driver->DbLogonServer(*logon, returned, false, u"", connection);

    DbHandle rowset = 0;
    driver->DbExecuteQuery(connection, 3, nullptr, nullptr, u"SELECT * FROM " + table, {}, rowset, nullptr);
    std::vector<Owned<DbFieldInfo>> fields;
    driver->DbFetchRowsetFields(rowset, fields);
    std::vector<DbHandle> bindings(fields.size());
    // Field ordinals count from 1, so fields[0] is bound as ordinal 1. The handles are kept in the
    // order of the fields, and the read loop below pairs them by index.
    for (std::uint32_t i = 0; i < fields.size(); ++i) {
      DbBindInfo field;
      field.fieldOrdinal = i + 1;
      bool usesClientBuffer = false;
      driver->DbBindToField(rowset, field, usesClientBuffer, bindings[i]);
    }
    int rows = 0;
    // Any status but DbErr_NoError ends the loop, the end of the rows as well as an error. The
    // count of rows afterwards tells the two apart.
    for (DbErr status = driver->DbReadRecord(rowset, DbRead_First, 0, true); status == DbErr_NoError;
         status = driver->DbReadRecord(rowset, DbRead_Next, 0, false)) {
      // Made anew for each row, so that clearing the values is part of the time. Eight is the
      // width of the widest table; "long" fills three and leaves the others empty. A table with
      // more columns would write past the end.
      std::array<Variant, 8> row;
      for (std::size_t i = 0; i < fields.size(); ++i) {
        driver->DbReadVariantColumnValue(rowset, bindings[i], fields[i]->valueType, fields[i]->fieldSize, row[i]);
      }
      benchmark::DoNotOptimize(row);
      ++rows;
    }
    if (rows != expectedRows) state.SkipWithError("rows are missing");
    // The rowset belongs to the connection and is closed before the logoff.
    driver->DbCloseRowset(rowset);
    driver->DbLogoffServer(connection);
  }
  TermDbThreadPool();
}
BENCHMARK_CAPTURE(throughDriver, million, u"t", rowCount)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(throughDriver, longValues, u"long", longRowCount)->Unit(benchmark::kMillisecond);

// The session is declared first, so it is there before the connection and is released after it.
struct HostConnection {
  const ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEConnection> connection;

  explicit HostConnection(std::int32_t recordsAhead = 0) {
    ComPtr<IQEProperty> poolSize;
    // The pool size is set on the session before the connection is created and opened.
    ask(session.get(), &IQESession::get_Properties)->get_Item(Variant(u"Record Pool Size"), poolSize.put());
    poolSize->put_Value(Variant(recordsAhead));
    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
    ask(connection.get(), &IQEConnection::get_LogonProperties)
        ->FromString(Bstr(server().empty() ? u"Data File=" + databasePath().u16string() : server()).get());
    connection->Open(QEOpenConnection_Default);
  }
};

void throughRowset(benchmark::State& state, const char16_t* command, int expectedRows, std::int32_t recordsAhead = 0,
                   std::chrono::nanoseconds workPerRow = {}) {
  makeDatabase();
  for (auto _ : state) {
    const HostConnection host(recordsAhead);
    ComPtr<IQERowset> rowset;
    host.connection->OpenRowset(Variant(command), QEOpenRowset_CommandTextType, Variant(), rowset.put());
    // Nothing below can work without a rowset, so this leaves the benchmark at once.
    if (!rowset) return state.SkipWithError("no rowset");
    // The column objects are looked up once and used for all rows, so the loop measures moving and
    // reading, not finding columns.
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    int rows = 0;
    // Opening leaves the rowset on its first row, so the loop reads before it moves. It would
    // therefore count one row even for an empty table, which these never are.
    for (HRESULT result = S_OK; result == S_OK; result = rowset->MoveNext()) {
      std::array<Variant, 8> row;
      for (std::size_t i = 0; i < columns.size(); ++i) columns[i]->get_Value(&row[i]);
      benchmark::DoNotOptimize(row);
      ++rows;
      // Without work the clock is not read at all, since a million readings of it would show in
      // the time.
      if (workPerRow.count() == 0) continue;
      // Spins instead of sleeping, because a sleep of a few microseconds takes far longer than
      // asked. At 5 µs a row, a million rows add at least five seconds to an iteration.
      for (const auto end = std::chrono::steady_clock::now() + workPerRow; std::chrono::steady_clock::now() < end;) {
      }
    }
    if (rows != expectedRows) state.SkipWithError("rows are missing");
  }
}
// Real time, because the default is the CPU time of the benchmark's own thread, which leaves out
// waiting and work on other threads. The arguments after the name are recordsAhead and, if given,
// workPerRow.
#define MILLION(name, ...)                                                          \
  BENCHMARK_CAPTURE(throughRowset, name, u"SELECT * FROM t", rowCount, __VA_ARGS__) \
      ->UseRealTime()                                                               \
      ->Unit(benchmark::kMillisecond)
MILLION(million, 0);
MILLION(millionReadAhead, 30);
// To be read beside the next line: the host's work is the same, so the difference is what reading
// 30 records ahead gains while the host is busy.
MILLION(millionWithWork, 0, std::chrono::microseconds(5));
MILLION(millionWithWorkReadAhead, 30, std::chrono::microseconds(5));
BENCHMARK_CAPTURE(throughRowset, longValues, u"SELECT * FROM long", longRowCount)->Unit(benchmark::kMillisecond);

// The driver writes each row to memory of the host's.
void throughClientBuffers(benchmark::State& state) {
  makeDatabase();
  // The texts have room for the declared 40 and 100 characters and a terminator. The buffers below
  // point into this one struct, so it must stay in place while a rowset is open; here it outlives
  // all iterations.
  struct {
    std::int64_t id;
    double amount;
    char16_t name[41];
    std::int32_t ordered;
    std::int32_t changed[2];
    std::uint16_t isOpen;
    char16_t remark[101];
    double price;
  } row;
  // Each name must be that of a column of t, and the size is that of the whole field in bytes, not
  // in characters.
  const HostBuffer buffers[] = {
      {u"id", &row.id, sizeof row.id},
      {u"amount", &row.amount, sizeof row.amount},
      {u"name", row.name, sizeof row.name},
      {u"ordered", &row.ordered, sizeof row.ordered},
      {u"changed", row.changed, sizeof row.changed},
      {u"isOpen", &row.isOpen, sizeof row.isOpen},
      {u"remark", row.remark, sizeof row.remark},
      {u"price", &row.price, sizeof row.price},
  };
  for (auto _ : state) {
    const HostConnection host;
    ComPtr<IQERowset> rowset;
    host.connection->OpenRowsetWithBindingInfo(bindingsOf(*host.session, buffers), nullptr, Variant(u"SELECT * FROM t"),
                                               QEOpenRowset_CommandTextType, Variant(), rowset.put());
    if (!rowset) return state.SkipWithError("no rowset");
    // A column that did not take its buffer would leave the struct unchanged and make the
    // benchmark look faster than it is.
    for (const auto& column : itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()))
      if (!ask(column.get(), &IQERowsetColumn::get_UsingClientBindingInfo)) state.SkipWithError("no client buffer");
    int rows = 0;
    std::int64_t sum = 0;
    for (HRESULT result = S_OK; result == S_OK; result = rowset->MoveNext()) {
      benchmark::DoNotOptimize(row);
      sum += row.id;
      ++rows;
    }
    // The sum shows that each move really wrote a new id, which a count alone would not. For a
    // million rows it is 500000500000, too much for 32 bits, hence the multiplication in 64.
    if (rows != rowCount || sum != std::int64_t{rowCount} * (rowCount + 1) / 2) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(throughClientBuffers)->Unit(benchmark::kMillisecond);

// DECIMAL keeps the sign apart from the magnitude: -5 becomes sign 0x80 and Lo64 5, with scale 0.
// The smallest 64-bit number must not be passed, as it has no positive counterpart; the ids here
// start at 1.
Variant decimal(std::int64_t number) {
  DECIMAL value{};
  value.sign = number < 0 ? 0x80 : 0;
  value.Lo64 = static_cast<std::uint64_t>(number < 0 ? -number : number);
  return Variant(value);
}

// One column bound for a whole block. ODBC keeps the addresses of both arrays and writes to them
// at each fetch, so an object must not be copied or moved and must live as long as rows are
// fetched. rowsPerBlock must not be smaller than the reader's block, or the driver writes past the
// end.
template <class T, std::size_t rowsPerBlock = 500>
struct BoundColumn {
  std::vector<T> cells = std::vector<T>(rowsPerBlock);
  // Written by the driver: the bytes of each value without a terminator, or SQL_NULL_DATA.
  std::array<SQLLEN, rowsPerBlock> lengths;

  BoundColumn(const Odbc& odbc, SQLUSMALLINT ordinal, SQLSMALLINT type) {
    // sizeof(T) is the room for one value and also the distance between rows: with cells of 161
    // bytes, the text of row 2 starts at byte 322.
    SQLBindCol(odbc.statement, ordinal, type, cells.data(), sizeof(T), lengths.data());
  }
  bool hasValue(std::size_t row) const { return lengths[row] != SQL_NULL_DATA; }
  // For cells that are arrays of char, and only when the row has a value that fitted its cell:
  // SQL_NULL_DATA is negative and would turn into a huge length.
  std::string_view bytes(std::size_t row) const { return {cells[row].data(), static_cast<std::size_t>(lengths[row])}; }
};

// Fetches in blocks, and gives the number of rows in each.
struct BlockReader : Odbc {
  // The statement holds the address of this member, so a reader must stay where it was made.
  SQLULEN fetched = 0;

  BlockReader(const char* command, std::size_t rowsPerBlock) {
    // The number itself travels in the pointer argument; nothing is pointed to. Both attributes
    // are set before the command runs, so that they hold from the first fetch.
    SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(rowsPerBlock), 0);
    SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
    execute(command);
  }
  // Zero means the end or an error, and ends the callers' loops. A million rows in blocks of 500
  // take 2000 fetches and one more that finds no data. The last block may be shorter than the
  // others.
  std::size_t next() { return SQL_SUCCEEDED(SQLFetch(statement)) ? fetched : 0; }
};

void plainOdbc(benchmark::State& state) {
  makeDatabase();
  for (auto _ : state) {
    // The same 500 as the default of BoundColumn. Binding after the command has run is in time, as
    // the driver fills the arrays only at a fetch.
    BlockReader odbc("SELECT * FROM t", 500);
    const BoundColumn<SQLBIGINT> id(odbc, 1, SQL_C_SBIGINT);
    const BoundColumn<double> amount(odbc, 2, SQL_C_DOUBLE);
    // A character takes up to four bytes in UTF-8, and the terminator one more: 161 bytes for 40
    // characters.
    const BoundColumn<std::array<char, 4 * 40 + 1>> name(odbc, 3, SQL_C_CHAR);
    const BoundColumn<SQL_DATE_STRUCT> ordered(odbc, 4, SQL_C_TYPE_DATE);
    const BoundColumn<SQL_TIMESTAMP_STRUCT> changed(odbc, 5, SQL_C_TYPE_TIMESTAMP);
    const BoundColumn<SQLCHAR> isOpen(odbc, 6, SQL_C_BIT);
    const BoundColumn<std::array<char, 4 * 100 + 1>> remark(odbc, 7, SQL_C_CHAR);
    const BoundColumn<double> price(odbc, 8, SQL_C_DOUBLE);
    int rows = 0;
    while (const std::size_t count = odbc.next()) {
      for (std::size_t i = 0; i < count; ++i) {
        // A null column is skipped and its Variant stays empty, as for the remark of every third
        // row.
        std::array<Variant, 8> row;
        if (id.hasValue(i)) row[0] = decimal(id.cells[i]);
        if (amount.hasValue(i)) row[1] = Variant(amount.cells[i]);
        if (name.hasValue(i)) row[2] = Variant(fromUtf8(name.bytes(i)));
        if (ordered.hasValue(i)) {
          const SQL_DATE_STRUCT& date = ordered.cells[i];
          row[3] = Variant::fromDate(DbDateToVariantDate({MakeDbDate(date.year, date.month, date.day), -1, 0}));
        }
        if (changed.hasValue(i)) {
          const SQL_TIMESTAMP_STRUCT& time = changed.cells[i];
          row[4] =
              Variant::fromDate(DbDateToVariantDate({MakeDbDate(time.year, time.month, time.day),
                                                     MakeDbTime(time.hour, time.minute, time.second), time.fraction}));
        }
        if (isOpen.hasValue(i)) row[5] = Variant(isOpen.cells[i] != 0);
        if (remark.hasValue(i)) row[6] = Variant(fromUtf8(remark.bytes(i)));
        if (price.hasValue(i)) row[7] = Variant(price.cells[i]);
        benchmark::DoNotOptimize(row);
        ++rows;
      }
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(plainOdbc)->Unit(benchmark::kMillisecond);

void plainOdbcLongValues(benchmark::State& state) {
  makeDatabase();
  for (auto _ : state) {
    // With cells of 32000 bytes, ten rows take 320 kB for each of the two long columns; the
    // default of 500 would take 16 MB.
    constexpr std::size_t rowsPerBlock = 10;
    BlockReader odbc("SELECT * FROM long", rowsPerBlock);
    const BoundColumn<SQLBIGINT, rowsPerBlock> id(odbc, 1, SQL_C_SBIGINT);
    const BoundColumn<std::array<char, 32'000>, rowsPerBlock> text(odbc, 2, SQL_C_CHAR), blob(odbc, 3, SQL_C_BINARY);
    int rows = 0;
    while (const std::size_t count = odbc.next()) {
      // No test for nulls here: the table has none, and the lengths are used as they come.
      for (std::size_t i = 0; i < count; ++i) {
        SafeArray bytes(VT_UI1, static_cast<std::uint32_t>(blob.lengths[i]));
        // The ArrayAccess is a temporary that lives to the end of the statement, so its pointer
        // holds during the copy. Afterwards the array is free to be moved into the row.
        blob.bytes(i).copy(ArrayAccess<char>(bytes.get()).data(), blob.lengths[i]);
        const std::array row = {decimal(id.cells[i]), Variant(fromUtf8(text.bytes(i))),
                                Variant(std::move(bytes), VT_UI1)};
        benchmark::DoNotOptimize(row);
        ++rows;
      }
    }
    if (rows != longRowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(plainOdbcLongValues)->Unit(benchmark::kMillisecond);

}  // namespace
