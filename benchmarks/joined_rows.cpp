// 100,000 rows of one database joined with 100,000 of another by key, four columns out: through the engine, as a good
// plain program does it, with two block reads and a hash table, and by SQLite itself with both files attached.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>

#include <array>
#include <filesystem>
#include <unordered_map>

#include "core/getters.h"
#include "odbc/odbc_api.h"
#include "query/cqe_query_info.h"
#include "session/cqe_session.h"
#include "tests/temporary_directory.h"

namespace {

using namespace tv;

constexpr int rowCount = 100'000;
constexpr int manyRows = 10'000'000;
constexpr int fewRows = 1'000;

const std::filesystem::path& directory() {
  static const TemporaryDirectory directory;
  static const std::filesystem::path path = directory.path();
  return path;
}

// A connection of ODBC's own, which fetches rows in blocks.
class Odbc {
 public:
  static constexpr std::size_t rowsPerBlock = 500;

  explicit Odbc(const std::string& file) {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    std::string text = "DRIVER=SQLite3;StepAPI=1;BigInt=1;Database=" + (directory() / file).string();
    SQLDriverConnect(connection_, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0, nullptr,
                     SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &statement_);
    SQLSetStmtAttr(statement_, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(rowsPerBlock), 0);
    SQLSetStmtAttr(statement_, SQL_ATTR_ROWS_FETCHED_PTR, &fetched_, 0);
  }
  ~Odbc() {
    SQLFreeHandle(SQL_HANDLE_STMT, statement_);
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
  }
  Odbc(const Odbc&) = delete;
  Odbc& operator=(const Odbc&) = delete;

  void execute(std::string text) { SQLExecDirect(statement_, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS); }
  std::size_t nextBlock() { return SQL_SUCCEEDED(SQLFetch(statement_)) ? fetched_ : 0; }
  SQLHSTMT statement() const { return statement_; }

 private:
  SQLHENV environment_ = nullptr;
  SQLHDBC connection_ = nullptr;
  SQLHSTMT statement_ = nullptr;
  SQLULEN fetched_ = 0;
};

struct Numbers {
  std::vector<SQLINTEGER> cells = std::vector<SQLINTEGER>(Odbc::rowsPerBlock);
  std::array<SQLLEN, Odbc::rowsPerBlock> lengths;

  Numbers(const Odbc& odbc, SQLUSMALLINT ordinal) {
    SQLBindCol(odbc.statement(), ordinal, SQL_C_SLONG, cells.data(), sizeof(SQLINTEGER), lengths.data());
  }
};
struct Texts {
  std::vector<std::array<char, 4 * 40 + 1>> cells{Odbc::rowsPerBlock};
  std::array<SQLLEN, Odbc::rowsPerBlock> lengths;

  Texts(const Odbc& odbc, SQLUSMALLINT ordinal) {
    SQLBindCol(odbc.statement(), ordinal, SQL_C_CHAR, cells.data(), sizeof cells[0], lengths.data());
  }
  Variant operator[](std::size_t row) const {
    return Variant(fromUtf8({cells[row].data(), static_cast<std::size_t>(lengths[row])}));
  }
};

void makeTable(const std::string& file, const std::string& keyType, int count) {
  Odbc odbc(file);
  odbc.execute("CREATE TABLE t (id " + keyType + ", name VARCHAR(40))");
  odbc.execute("INSERT INTO t WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " +
               std::to_string(count) + ") SELECT n, 'Name ' || n FROM r");
}

// By the names of their files.
void makeDatabases() {
  static const bool isMade = [] {
    makeTable("left.db", "INTEGER", rowCount);
    makeTable("right.db", "INTEGER", rowCount);
    makeTable("few.db", "INTEGER", fewRows);
    return true;
  }();
  (void)isMade;
}

template <class Object, class Interface, class Result>
ComPtr<Result> get(Object* object, HRESULT (Interface::*getter)(Result**)) {
  ComPtr<Result> result;
  ThrowIfFailed((object->*getter)(result.put()));
  return result;
}

void addTable(const ComPtr<CQESession>& session, const ComPtr<IQEQueryInfo>& query, const std::string& file,
              std::vector<ComPtr<IQEField>>& keys) {
  const auto connection = get(session.get(), &IQESession::CreateConnection);
  ThrowIfFailed(connection->put_ConnectionString(Bstr(u"Data File=" + (directory() / file).u16string()).get()));
  ThrowIfFailed(connection->Open(QEOpenConnection_Default));
  ComPtr<IQETable> table;
  ThrowIfFailed(get(connection.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"t"), table.put()));
  for (const char16_t* const name : {u"id", u"name"}) {
    ComPtr<IQEField> field;
    ThrowIfFailed(get(table.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put()));
    ThrowIfFailed(get(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get()));
    if (name == std::u16string_view(u"id")) keys.push_back(field);
  }
}

void joinByEngine(benchmark::State& state, const std::string& left, const std::string& right, int expected) {
  makeDatabases();
  const auto session = make<CQESession>();
  const auto query = get(session.get(), &IQESession::CreateQueryInfo);
  std::vector<ComPtr<IQEField>> keys;
  addTable(session, query, left, keys);
  addTable(session, query, right, keys);
  const auto link = get(session.get(), &IQESession::CreateLink);
  ThrowIfFailed(link->put_FromField(keys[0].get()));
  ThrowIfFailed(link->put_ToField(keys[1].get()));
  ThrowIfFailed(get(query.get(), &IQEQueryInfo::get_Links)->Add(link.get()));

  for (auto _ : state) {
    ComPtr<IQERowset> rowset;
    ThrowIfFailed(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()));
    const auto columns = itemsOf<IQERowsetColumn>(get(rowset.get(), &IQERowset::get_Columns).get());
    int rows = 0;
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd; rowset->MoveNext()) {
      std::array<Variant, 4> row;
      for (std::size_t i = 0; i < row.size(); ++i) columns[i]->get_Value(&row[i]);
      benchmark::DoNotOptimize(row);
      ++rows;
    }
    if (rows != expected) state.SkipWithError("rows are missing");
  }
}
BENCHMARK_CAPTURE(joinByEngine, asManyRows, "left.db", "right.db", rowCount)->Unit(benchmark::kMillisecond);

void joinPlainly(benchmark::State& state) {
  makeDatabases();
  for (auto _ : state) {
    std::unordered_multimap<SQLINTEGER, Variant> names;
    Odbc right("right.db");
    right.execute("SELECT id, name FROM t");
    const Numbers rightIds(right, 1);
    const Texts rightNames(right, 2);
    while (const std::size_t count = right.nextBlock())
      for (std::size_t i = 0; i < count; ++i) names.emplace(rightIds.cells[i], rightNames[i]);

    Odbc left("left.db");
    left.execute("SELECT id, name FROM t");
    const Numbers leftIds(left, 1);
    const Texts leftNames(left, 2);
    int rows = 0;
    while (const std::size_t count = left.nextBlock()) {
      for (std::size_t i = 0; i < count; ++i) {
        const auto [first, last] = names.equal_range(leftIds.cells[i]);
        for (auto found = first; found != last; ++found) {
          const std::array row = {Variant(leftIds.cells[i]), leftNames[i], Variant(found->first), found->second};
          benchmark::DoNotOptimize(row);
          ++rows;
        }
      }
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(joinPlainly)->Unit(benchmark::kMillisecond);

void joinBySqlite(benchmark::State& state) {
  makeDatabases();
  for (auto _ : state) {
    Odbc odbc("left.db");
    odbc.execute("ATTACH '" + (directory() / "right.db").string() + "' AS other");
    odbc.execute("SELECT a.id, a.name, b.id, b.name FROM t a JOIN other.t b ON a.id = b.id");
    const Numbers leftIds(odbc, 1), rightIds(odbc, 3);
    const Texts leftNames(odbc, 2), rightNames(odbc, 4);
    int rows = 0;
    while (const std::size_t count = odbc.nextBlock()) {
      for (std::size_t i = 0; i < count; ++i) {
        const std::array row = {Variant(leftIds.cells[i]), leftNames[i], Variant(rightIds.cells[i]), rightNames[i]};
        benchmark::DoNotOptimize(row);
        ++rows;
      }
    }
    if (rows != rowCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK(joinBySqlite)->Unit(benchmark::kMillisecond);

// A child far too large to be fetched for that.
void joinFewWithMany(benchmark::State& state) {
  static const bool isMade = (makeTable("many.db", "INTEGER PRIMARY KEY", manyRows), true);
  (void)isMade;
  joinByEngine(state, "few.db", "many.db", fewRows);
}
BENCHMARK(joinFewWithMany)->Unit(benchmark::kMillisecond);

}  // namespace
