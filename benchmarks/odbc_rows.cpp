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

void plainOdbc(benchmark::State& state) {
  makeDatabase();
  for (auto _ : state) {
    Odbc odbc;
    odbc.execute("SELECT * FROM t");
    SQLBIGINT id;
    double amount, price;
    char name[41 * 4], remark[101 * 4];
    SQL_DATE_STRUCT ordered;
    SQL_TIMESTAMP_STRUCT changed;
    SQLCHAR isOpen;
    SQLLEN lengths[columnCount];
    SQLBindCol(odbc.statement, 1, SQL_C_SBIGINT, &id, 0, &lengths[0]);
    SQLBindCol(odbc.statement, 2, SQL_C_DOUBLE, &amount, 0, &lengths[1]);
    SQLBindCol(odbc.statement, 3, SQL_C_CHAR, name, sizeof name, &lengths[2]);
    SQLBindCol(odbc.statement, 4, SQL_C_TYPE_DATE, &ordered, 0, &lengths[3]);
    SQLBindCol(odbc.statement, 5, SQL_C_TYPE_TIMESTAMP, &changed, 0, &lengths[4]);
    SQLBindCol(odbc.statement, 6, SQL_C_BIT, &isOpen, 0, &lengths[5]);
    SQLBindCol(odbc.statement, 7, SQL_C_CHAR, remark, sizeof remark, &lengths[6]);
    SQLBindCol(odbc.statement, 8, SQL_C_DOUBLE, &price, 0, &lengths[7]);
    const auto text = [](const char* bytes, SQLLEN length) {
      return Variant(fromUtf8({bytes, static_cast<std::size_t>(length)}));
    };
    int rows = 0;
    while (SQL_SUCCEEDED(SQLFetch(odbc.statement))) {
      Row row;
      if (lengths[0] >= 0) row[0] = decimal(id);
      if (lengths[1] >= 0) row[1] = Variant(amount);
      if (lengths[2] >= 0) row[2] = text(name, lengths[2]);
      if (lengths[3] >= 0) {
        row[3] = Variant::fromDate(DbDateToVariantDate({MakeDbDate(ordered.year, ordered.month, ordered.day), -1, 0}));
      }
      if (lengths[4] >= 0) {
        row[4] = Variant::fromDate(
            DbDateToVariantDate({MakeDbDate(changed.year, changed.month, changed.day),
                                 MakeDbTime(changed.hour, changed.minute, changed.second), changed.fraction}));
      }
      if (lengths[5] >= 0) row[5] = Variant(isOpen != 0);
      if (lengths[6] >= 0) row[6] = text(remark, lengths[6]);
      if (lengths[7] >= 0) row[7] = Variant(price);
      benchmark::DoNotOptimize(row);
      ++rows;
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(plainOdbc)->Unit(benchmark::kMillisecond);

}  // namespace
