// A million rows of eight columns from SQLite into VARIANTs: through the engine's driver layer and the
// ODBC driver, and as a plain ODBC program fetches them.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <array>
#include <filesystem>

#include "driver/db_dll.h"
#include "driver/search_path.h"
#include "driverkit/dates.h"
#include "driverkit/properties.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"
#include "odbc/odbc_api.h"
#include "tests/temporary_directory.h"

namespace {

using namespace tv;

constexpr int rowCount = 1'000'000;
constexpr std::size_t columnCount = 8;

// In a directory that goes away in the end.
const std::filesystem::path& databasePath() {
  static const TemporaryDirectory directory;
  static const std::filesystem::path path = directory.path() / "rows.db";
  return path;
}

std::string connectionString() { return "DRIVER=SQLite3;StepAPI=1;BigInt=1;Database=" + databasePath().string(); }

// A connection of ODBC's own.
struct Odbc {
  SQLHENV environment = nullptr;
  SQLHDBC connection = nullptr;
  SQLHSTMT statement = nullptr;

  Odbc() {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    std::string text = connectionString();
    SQLDriverConnect(connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0, nullptr,
                     SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  }
  ~Odbc() {
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    SQLDisconnect(connection);
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }
  void execute(std::string text) { SQLExecDirect(statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS); }
};

void makeDatabase() {
  static const bool isMade = [] {
    Odbc().execute(
        "CREATE TABLE t (id INTEGER, amount DOUBLE, name VARCHAR(40), ordered DATE, changed TIMESTAMP, "
        "isOpen BOOLEAN, remark VARCHAR(100), price DOUBLE)");
    Odbc().execute("INSERT INTO t WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " +
                   std::to_string(rowCount) +
                   ") SELECT n, n * 1.25, 'Customer ' || n, '2026-12-31', '2026-12-31 23:59:59', n % 2, "
                   "CASE n % 3 WHEN 0 THEN NULL ELSE 'A remark of some length on order ' || n END, n / 7.0 FROM r");
    return true;
  }();
  (void)isMade;
}

using Row = std::array<Variant, columnCount>;

void throughDriver(benchmark::State& state) {
  makeDatabase();
  InitDbThreadPool();
  for (auto _ : state) {
    DbDllSettings settings;
    settings.dllName = u"tvdb_odbc.dll";
    settings.searchPath = BuildDriverSearchPath();
    const auto driver = std::make_shared<DbDll>(settings);
    Owned<DbLogonInfo> logon;
    Owned<DbProperty> file;
    setText(file->name, u"Data File");
    SetDbValueBuffer(*file->value, QEStringValue, newText(databasePath().u16string()));
    add(*logon->logonProperties, file.get());
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    driver->DbLogonServer(*logon, returned, false, u"", connection);

    DbHandle rowset = 0;
    driver->DbExecuteQuery(connection, 3, nullptr, nullptr, u"SELECT * FROM t", {}, rowset, nullptr);
    std::vector<Owned<DbFieldInfo>> fields;
    driver->DbFetchRowsetFields(rowset, fields);
    std::array<DbHandle, columnCount> bindings{};
    for (std::uint32_t i = 0; i < columnCount; ++i) {
      DbBindInfo field;
      field.fieldOrdinal = i + 1;
      bool usesClientBuffer = false;
      driver->DbBindToField(rowset, field, usesClientBuffer, bindings[i]);
    }
    int rows = 0;
    for (DbErr status = driver->DbReadRecord(rowset, DbRead_First, 0, true); status == DbErr_NoError;
         status = driver->DbReadRecord(rowset, DbRead_Next, 0, false)) {
      Row row;
      for (std::size_t i = 0; i < columnCount; ++i) {
        driver->DbReadVariantColumnValue(rowset, bindings[i], fields[i]->valueType, fields[i]->fieldSize, row[i]);
      }
      benchmark::DoNotOptimize(row);
      ++rows;
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
    driver->DbCloseRowset(rowset);
    driver->DbLogoffServer(connection);
  }
  TermDbThreadPool();
}
BENCHMARK(throughDriver)->Unit(benchmark::kMillisecond);

Variant decimal(std::int64_t number) {
  DECIMAL value{};
  value.sign = number < 0 ? 0x80 : 0;
  value.Lo64 = static_cast<std::uint64_t>(number < 0 ? -number : number);
  return Variant(value);
}

constexpr std::size_t rowsPerBlock = 500;

template <class T>
struct BoundColumn {
  std::array<T, rowsPerBlock> cells;
  std::array<SQLLEN, rowsPerBlock> lengths;

  BoundColumn(const Odbc& odbc, SQLUSMALLINT ordinal, SQLSMALLINT type) {
    SQLBindCol(odbc.statement, ordinal, type, cells.data(), sizeof(T), lengths.data());
  }
  bool hasValue(std::size_t row) const { return lengths[row] != SQL_NULL_DATA; }
};

// A good one: blocks of rows in bound columns.
void plainOdbc(benchmark::State& state) {
  makeDatabase();
  for (auto _ : state) {
    Odbc odbc;
    SQLULEN fetched = 0;
    SQLSetStmtAttr(odbc.statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(rowsPerBlock), 0);
    SQLSetStmtAttr(odbc.statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
    odbc.execute("SELECT * FROM t");
    const BoundColumn<SQLBIGINT> id(odbc, 1, SQL_C_SBIGINT);
    const BoundColumn<double> amount(odbc, 2, SQL_C_DOUBLE);
    const BoundColumn<std::array<char, 4 * 40 + 1>> name(odbc, 3, SQL_C_CHAR);
    const BoundColumn<SQL_DATE_STRUCT> ordered(odbc, 4, SQL_C_TYPE_DATE);
    const BoundColumn<SQL_TIMESTAMP_STRUCT> changed(odbc, 5, SQL_C_TYPE_TIMESTAMP);
    const BoundColumn<SQLCHAR> isOpen(odbc, 6, SQL_C_BIT);
    const BoundColumn<std::array<char, 4 * 100 + 1>> remark(odbc, 7, SQL_C_CHAR);
    const BoundColumn<double> price(odbc, 8, SQL_C_DOUBLE);
    const auto text = [](const auto& column, std::size_t row) {
      return Variant(fromUtf8({column.cells[row].data(), static_cast<std::size_t>(column.lengths[row])}));
    };
    int rows = 0;
    while (SQL_SUCCEEDED(SQLFetch(odbc.statement))) {
      for (std::size_t i = 0; i < fetched; ++i) {
        Row row;
        if (id.hasValue(i)) row[0] = decimal(id.cells[i]);
        if (amount.hasValue(i)) row[1] = Variant(amount.cells[i]);
        if (name.hasValue(i)) row[2] = text(name, i);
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
        if (remark.hasValue(i)) row[6] = text(remark, i);
        if (price.hasValue(i)) row[7] = Variant(price.cells[i]);
        benchmark::DoNotOptimize(row);
        ++rows;
      }
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(plainOdbc)->Unit(benchmark::kMillisecond);

}  // namespace
