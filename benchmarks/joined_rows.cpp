// Rows of one database joined with those of another: through the engine, as a good plain program does it, with block
// reads and a hash table, and for one of them by SQLite itself with both files attached. Each ratio is asked for in the
// same run. One join is of a server's tables, where TVQE_TEST_CONNECTION leads to one.

#include <benchmark/benchmark.h>
#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <array>
#include <deque>
#include <filesystem>
#include <map>
#include <unordered_map>

#include "core/getters.h"
#include "odbc/odbc_api.h"
#include "query/cqe_query_info.h"
#include "session/cqe_session.h"
#include "tests/temporary_directory.h"

namespace {

using namespace tv;

// Made on first use and kept to the end of the program, so the benchmarks of a join share its
// files.
const std::filesystem::path& directory() {
  static const TemporaryDirectory directory;
  static const std::filesystem::path path = directory.path();
  return path;
}

enum class Child { Table, Command, Procedure };

// The tables of a join. Rows have a number and texts, by one of which they may be linked.
struct Join {
  const char* name;
  int parentRows;
  int childRows;
  int textCount = 1;
  int tableCount = 2;
  const char* keyType = "INTEGER";  // of the child's numbers
  // A piece of SQL with its quotes, put in front of the row's number. "'NAME '" gives the child
  // "NAME 7" where the parent has "Name 7".
  const char* childText = "'Name '";
  bool isByText = false;
  bool ignoresCase = false;
  bool hasFormula = false;     // the child has one
  bool isOrdered = false;      // links are by the group, and the parent's number is no greater
  int tablesOnServer = 0;      // the last ones; the others are in a file each
  Child child = Child::Table;  // what gives the rows of the second table
};

// joinPlainly is compiled for one text and for this many, so textCount has to be one of the two.
constexpr int mostTexts = 4;

// Table 1 of the join "numbers" is in numbers1.db. The table's number has to be a single digit.
std::filesystem::path fileOf(const Join& join, int table) {
  return directory() / (std::string(join.name) + static_cast<char>('0' + table) + ".db");
}
// With two tables of which one is on the server, table 1 is there (1 >= 2 - 1) and table 0 in a
// file.
bool isOnServer(const Join& join, int table) { return table >= join.tableCount - join.tablesOnServer; }
// A file holds one table, t. The server's names don't contain the join's, so joins replace each
// other's tables there; makeTables keeps track of whose they are.
std::string tableOf(const Join& join, int table) {
  return isOnServer(join, table) ? "joined_rows" + std::to_string(table) : "t";
}
std::u16string server() { return environmentValue(u"TVQE_TEST_CONNECTION"); }

// A connection of ODBC's own, which fetches rows in blocks.
class Odbc {
 public:
  static constexpr std::size_t rowsPerBlock = 500;

  Odbc(const Join& join, int table) {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    // ODBC wants the version before a connection can be allocated.
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    // PostgreSQL's rows come as they are read, as the engine gets them: large tables needn't fit into memory.
    std::string text = isOnServer(join, table)
                           ? toUtf8(server()) + ";UseDeclareFetch=1;Fetch=2000"
                           : "DRIVER=SQLite3;StepAPI=1;BigInt=1;Database=" + fileOf(join, table).string();
    SQLDriverConnect(connection_, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0, nullptr,
                     SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &statement_);
    SQLSetStmtAttr(statement_, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(rowsPerBlock), 0);
    // The driver writes the number of rows to this member at each fetch, so the object has to stay
    // where it is; hence no copies.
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

  // Taken by value, as ODBC wants a text that isn't const.
  void execute(std::string text) { SQLExecDirect(statement_, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS); }
  // 100,000 rows come as 200 blocks of 500, and then 0. A failed fetch gives 0 too and looks like
  // the end; the callers compare their count of rows with the expected one.
  std::size_t nextBlock() { return SQL_SUCCEEDED(SQLFetch(statement_)) ? fetched_ : 0; }
  SQLHSTMT statement() const { return statement_; }

 private:
  SQLHENV environment_ = nullptr;
  SQLHDBC connection_ = nullptr;
  SQLHSTMT statement_ = nullptr;
  SQLULEN fetched_ = 0;
};

// Ties a column to these arrays: from then on each fetch overwrites them. lengths lies in the
// object itself, so the object must neither move nor go before the last fetch.
struct Numbers {
  std::vector<SQLINTEGER> cells = std::vector<SQLINTEGER>(Odbc::rowsPerBlock);
  std::array<SQLLEN, Odbc::rowsPerBlock> lengths;

  Numbers(const Odbc& odbc, SQLUSMALLINT ordinal) {
    SQLBindCol(odbc.statement(), ordinal, SQL_C_SLONG, cells.data(), sizeof(SQLINTEGER), lengths.data());
  }
};
struct Texts {
  // Room for the 40 characters of VARCHAR(40) at up to 4 bytes each in UTF-8, and the closing
  // zero. This size is also the step from one row to the next that SQLBindCol is given.
  std::vector<std::array<char, 4 * 40 + 1>> cells{Odbc::rowsPerBlock};
  std::array<SQLLEN, Odbc::rowsPerBlock> lengths;

  Texts(const Odbc& odbc, SQLUSMALLINT ordinal) {
    SQLBindCol(odbc.statement(), ordinal, SQL_C_CHAR, cells.data(), sizeof cells[0], lengths.data());
  }
  Variant operator[](std::size_t row) const {
    // Uses the length that the driver reported. A null would have a negative one, but makeTables
    // writes no nulls.
    return Variant(fromUtf8({cells[row].data(), static_cast<std::size_t>(lengths[row])}));
  }
};

void makeTables(const Join& join) {
  // By the table's name, the join that it was last made for. When "serverMillion" follows
  // "server", the names differ and the tables are made again; a second way of running "server"
  // finds its own name and goes on. Files have names of their own, so it is enough that they
  // exist.
  static std::map<std::string, std::string> madeBefore;  // the joins whose tables the server has
  for (int table = 0; table < join.tableCount; ++table) {
    if (isOnServer(join, table) ? std::exchange(madeBefore[tableOf(join, table)], join.name) == join.name
                                : exists(fileOf(join, table)))
      continue;
    Odbc odbc(join, table);
    if (isOnServer(join, table)) {
      // ANSI mode makes || join texts, and the recursive query below takes a step for each row, of
      // which there may be millions.
      odbc.execute("SET SESSION max_recursive_iterations = 100000000, sql_mode = 'ANSI'");  // for MariaDB alone
      odbc.execute("DROP TABLE IF EXISTS " + tableOf(join, table));
    }
    std::string columns = std::string("id ") + (table == 0 ? "INTEGER" : join.keyType) + ", g INTEGER";
    // n / 2 divides integers, so the groups are {1}, {2, 3}, {4, 5} and so on. The order here has
    // to be that of the columns, with the texts from the third on, as PlainRows binds them.
    std::string values = "n, n / 2";
    for (int text = 0; text < join.textCount; ++text) {
      columns += ", t" + std::to_string(text) + " VARCHAR(40)" + (join.ignoresCase ? " COLLATE NOCASE" : "");
      values += std::string(", ") + (table == 0 ? "'Name '" : join.childText) + " || n";
    }
    odbc.execute("CREATE TABLE " + tableOf(join, table) + " (" + columns + ")");
    odbc.execute("INSERT INTO " + tableOf(join, table) +
                 " WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " +
                 std::to_string(table == 0 ? join.parentRows : join.childRows) + ") SELECT " + values + " FROM r");
    if (isOnServer(join, table)) odbc.execute("ANALYZE " + tableOf(join, table));  // as servers do it after a while
    if (join.child == Child::Procedure && table == 1)
      odbc.execute(
          "CREATE OR REPLACE FUNCTION joined_rows_call() RETURNS TABLE (id INTEGER, t0 VARCHAR(40)) "
          "LANGUAGE sql AS 'SELECT id, t0 FROM " +
          tableOf(join, table) + "'");
  }
}

int expectedRows(const Join& join) {
  const int both = std::min(join.parentRows, join.childRows);
  // Without order, a number up to the smaller count has one match. In order, a group {2, 3} gives
  // the pairs 2-2, 2-3 and 3-3, which is one more than its rows. An even count leaves its last
  // number alone in a group: 4 rows give 4 + 2 - 1 = 5 pairs, and 20,000 give 29,999.
  return join.isOrdered ? both + both / 2 - (both % 2 == 0) : both;
}

// ---- Through the engine ----

template <class Object, class Interface, class Result>
ComPtr<Result> get(Object* object, HRESULT (Interface::*getter)(Result**)) {
  // Turns a getter with an out parameter into a return value and a failure into an exception.
  // Object and Interface are deduced apart, so a pointer to a class can go with a getter of its
  // interface.
  ComPtr<Result> result;
  ThrowIfFailed((object->*getter)(result.put()));
  return result;
}

class EngineJoin {
 public:
  explicit EngineJoin(const Join& join) : join_(join) {
    for (int table = 0; table < join.tableCount; ++table) {
      // A table comes before its links, as link looks up the fields of this table and of the one
      // before it.
      addTable(table);
      if (table == 0) continue;
      const std::string key = join.isByText ? "t0" : join.isOrdered ? "g" : "id";
      link(table, key, QEEqualLink);
      // A second link between the same two tables: the parent's id is no greater than the child's,
      // in the same group.
      if (join.isOrdered) link(table, "id", QELessThanOrEqualLink);
    }
  }

  int readAll() const {
    ComPtr<IQERowset> rowset;
    ThrowIfFailed(query_->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()));
    auto columns = itemsOf<IQERowsetColumn>(get(rowset.get(), &IQERowset::get_Columns).get());
    // The ids and texts: four columns for two tables with one text each. The number stays the same
    // when the child has a formula.
    columns.resize(static_cast<std::size_t>(join_.tableCount * (1 + join_.textCount)));
    std::vector<Variant> row(columns.size());
    int rows = 0;
    // An error from get_EOF ends the loop as well. If rows were still to come, the count falls
    // short and joinByEngine reports it.
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd; rowset->MoveNext()) {
      for (std::size_t i = 0; i < row.size(); ++i) columns[i]->get_Value(row[i].put());
      benchmark::DoNotOptimize(row);
      ++rows;
    }
    return rows;
  }

 private:
  ComPtr<IQEField> field(int table, const std::string& name) const {
    ComPtr<IQEField> field;
    const auto fields = get(tables_[static_cast<std::size_t>(table)].get(), &IQETable::get_Fields);
    ThrowIfFailed(fields->get_Item(Variant(fromUtf8(name)), field.put()));
    return field;
  }
  ComPtr<IQETable> openTable(IQEConnection& connection, int number) const {
    ComPtr<IQETable> table;
    // The command's rowset is opened first, and a table is then built from it that can be linked
    // like one with a name.
    if (number == 1 && join_.child == Child::Command) {
      ComPtr<IQERowset> rowset;
      ThrowIfFailed(connection.OpenRowset(Variant(u"SELECT id, t0 FROM " + fromUtf8(tableOf(join_, number))),
                                          QEOpenRowset_CommandTextType, Variant(), rowset.put()));
      return get(rowset.get(), &IQERowset::BuildTableForRowset);
    }
    const std::string name =
        number == 1 && join_.child == Child::Procedure ? "joined_rows_call" : tableOf(join_, number);
    ThrowIfFailed(get(&connection, &IQEConnection::get_Tables)->get_Item(Variant(fromUtf8(name)), table.put()));
    return table;
  }
  void addTable(int table) {
    // A connection for each table, even where two are on the same server, so the rows have to be
    // brought together across connections.
    const auto connection = get(session_.get(), &IQESession::CreateConnection);
    if (isOnServer(join_, table)) ThrowIfFailed(connection->put_DatabaseDLL(Bstr(u"odbc").get()));
    const std::u16string source =
        isOnServer(join_, table) ? server() : u"Data File=" + fileOf(join_, table).u16string();
    ThrowIfFailed(connection->put_ConnectionString(Bstr(source).get()));
    ThrowIfFailed(connection->Open(QEOpenConnection_Default));
    tables_.push_back(openTable(*connection.get(), table));
    const auto required = get(query_.get(), &IQEQueryInfo::get_RequiredFields);
    ThrowIfFailed(required->Add(field(table, "id").get()));
    for (int text = 0; text < join_.textCount; ++text)
      ThrowIfFailed(required->Add(field(table, "t" + std::to_string(text)).get()));
    // Children alone get the formula; the parent's table is finished here.
    if (table == 0 || !join_.hasFormula) return;
    ComPtr<IQEExpressionField> formula;
    ThrowIfFailed(
        connection->CreateExpressionField(Bstr(u"UPPER(t0)").get(), nullptr, QEStringValue, 40, 0, 0, formula.put()));
    ThrowIfFailed(required->Add(formula.get()));
  }
  void link(int table, const std::string& key, QELinkOperatorEnum linkOperator) const {
    const auto link = get(session_.get(), &IQESession::CreateLink);
    // Links form a chain, from each table to the next, by a field that has the same name on both
    // sides.
    ThrowIfFailed(link->put_FromField(field(table - 1, key).get()));
    ThrowIfFailed(link->put_ToField(field(table, key).get()));
    ThrowIfFailed(link->put_LinkOperator(linkOperator));
    ThrowIfFailed(get(query_.get(), &IQEQueryInfo::get_Links)->Add(link.get()));
  }

  const Join join_;
  const ComPtr<CQESession> session_ = make<CQESession>();
  // Made from session_, so it has to be declared after it.
  const ComPtr<IQEQueryInfo> query_ = get(session_.get(), &IQESession::CreateQueryInfo);
  std::vector<ComPtr<IQETable>> tables_;
};

void joinByEngine(benchmark::State& state, const Join& join) try {
  makeTables(join);
  // The tables and the query are set up before the loop. A pass opens a new rowset and reads it to
  // the end.
  const EngineJoin query(join);
  for (auto _ : state)
    if (query.readAll() != expectedRows(join)) state.SkipWithError("rows are missing");
} catch (const QEException&) {
  // The try block spans the whole function, so an exception from setting up the query lands here
  // as well as one from reading; the run is then skipped and the others go on.
  state.SkipWithError("the server has no such procedures");
}

// ---- As a plain program does it ----

// The rows of a table, one after the other.
class PlainRows {
 public:
  PlainRows(const Join& join, int table) : odbc_(join, table), textCount_(join.textCount) {
    std::string columns = "id, g";
    for (int text = 0; text < textCount_; ++text) columns += ", t" + std::to_string(text);
    odbc_.execute("SELECT " + columns + " FROM " + tableOf(join, table));
    // Bound after the query is sent but before the first fetch, which is early enough.
    for (int text = 0; text < textCount_; ++text) texts_.emplace_back(odbc_, static_cast<SQLUSMALLINT>(3 + text));
  }

  bool next() {
    // Both numbers start at 0, so the first call goes straight on to fetch a block. Later ones
    // step through its rows and fetch again after the last.
    if (++row_ < count_) return true;
    row_ = 0;
    return (count_ = odbc_.nextBlock()) > 0;
  }
  int id() const { return ids_.cells[row_]; }
  int group() const { return groups_.cells[row_]; }
  Variant text(int number) const { return texts_[static_cast<std::size_t>(number)][row_]; }

 private:
  // Declared first, since the columns are bound to its statement, and so destroyed last.
  Odbc odbc_;
  const int textCount_;
  // Bound as integers, whatever the column's type: ODBC converts the ids that numbersAsTexts keeps
  // as VARCHAR, and so the join by id works there too.
  const Numbers ids_{odbc_, 1}, groups_{odbc_, 2};
  std::deque<Texts> texts_;  // which stay where the source writes to
  std::size_t row_ = 0, count_ = 0;
};

template <int textCount>
struct PlainRow {
  explicit PlainRow(const PlainRows& rows) : id(rows.id()) {
    // Copied out of the buffers, which the next block overwrites.
    for (int i = 0; i < textCount; ++i) texts[static_cast<std::size_t>(i)] = rows.text(i);
  }
  int id;
  std::array<Variant, textCount> texts;
};

template <class Key, int textCount, class KeyOf>
int joinRows(const Join& join, KeyOf&& keyOf) {
  // A hash table for each child table, filled in full before the parent's rows are read. A
  // multimap, because in an ordered join two children share a group.
  std::vector<std::unordered_multimap<Key, PlainRow<textCount>>> children(
      static_cast<std::size_t>(join.tableCount - 1));
  for (int table = 1; table < join.tableCount; ++table)
    for (PlainRows rows(join, table); rows.next();)
      children[static_cast<std::size_t>(table - 1)].emplace(keyOf(rows), PlainRow<textCount>(rows));

  int count = 0;
  for (PlainRows rows(join, 0); rows.next();) {
    const Key key = keyOf(rows);
    const PlainRow<textCount> parent(rows);
    // Further tables are linked by the same key, of which each has one row.
    const auto [first, last] = children[0].equal_range(key);
    for (auto child = first; child != last; ++child) {
      // The group matched through the hash table; the order of the numbers is left to test here.
      if (join.isOrdered && parent.id > child->second.id) continue;
      // A joined row is handed on as copies of its parts, so a match costs about what a program
      // that keeps its rows would pay.
      auto parentCopy = parent;
      benchmark::DoNotOptimize(parentCopy);
      for (const auto& table : children) {
        // Not tested for a missing key: the child tables have the same number of rows, so a key
        // found in the first is in the others too.
        auto row = table.find(key)->second;
        benchmark::DoNotOptimize(row);
      }
      ++count;
    }
  }
  return count;
}

std::u16string keyOfText(const PlainRows& rows) {
  const Variant text = rows.text(0);
  std::u16string key;
  // In the letterCase joins "Name 7" and "NAME 7" have to give the same key here, or the rows
  // would fall short of expectedRows.
  makeTextKey(view(text.bstrVal), true, key);
  return key;
}

template <int textCount>
int joinPlainRows(const Join& join) {
  // The keys are chosen in the same order as in EngineJoin: text, then group, then id.
  if (join.isByText) return joinRows<std::u16string, textCount>(join, keyOfText);
  if (join.isOrdered) return joinRows<int, textCount>(join, [](const PlainRows& rows) { return rows.group(); });
  return joinRows<int, textCount>(join, [](const PlainRows& rows) { return rows.id(); });
}

void joinPlainly(benchmark::State& state, const Join& join) {
  makeTables(join);
  for (auto _ : state) {
    const int rows = join.textCount == 1 ? joinPlainRows<1>(join) : joinPlainRows<mostTexts>(join);
    if (rows != expectedRows(join)) state.SkipWithError("rows are missing");
  }
}

// With an index, a plain program asks for each row.
void lookUpPlainly(benchmark::State& state, const Join& join) {
  makeTables(join);
  for (auto _ : state) {
    Odbc child(join, 1);
    // Takes the place of the block size set by Odbc: a key has one row in the child.
    SQLSetStmtAttr(child.statement(), SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(1), 0);
    SQLINTEGER key = 0;
    // ODBC keeps the address and reads the value at each SQLExecute, so assigning key is enough to
    // ask for another row. The statement is prepared once.
    SQLBindParameter(child.statement(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0, &key, 0, nullptr);
    // The name t fits tables in files, so this way is for joins without a server.
    std::string select = "SELECT id, t0 FROM t WHERE id = ?";
    SQLPrepare(child.statement(), reinterpret_cast<SQLCHAR*>(select.data()), SQL_NTS);
    const Numbers ids(child, 1);
    const Texts texts(child, 2);
    int count = 0;
    for (PlainRows rows(join, 0); rows.next();) {
      key = rows.id();
      SQLExecute(child.statement());
      while (child.nextBlock()) {
        std::array row = {Variant(rows.id()), rows.text(0), Variant(ids.cells[0]), texts[0]};
        benchmark::DoNotOptimize(row);
        ++count;
      }
      // Closes the cursor so that the statement can be executed again; the bound columns and the
      // parameter stay.
      SQLFreeStmt(child.statement(), SQL_CLOSE);
    }
    if (count != expectedRows(join)) state.SkipWithError("rows are missing");
  }
}

// ---- By SQLite ----

void joinBySqlite(benchmark::State& state, const Join& join) {
  makeTables(join);
  for (auto _ : state) {
    Odbc odbc(join, 0);
    // Connected to the first file, SQLite sees the second as "other" and can do the join in a
    // single statement.
    odbc.execute("ATTACH '" + fileOf(join, 1).string() + "' AS other");
    odbc.execute("SELECT a.id, a.t0, b.id, b.t0 FROM t a JOIN other.t b ON a.id = b.id");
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
    if (rows != expectedRows(join)) state.SkipWithError("rows are missing");
  }
}

constexpr Join hundredThousand{.name = "numbers", .parentRows = 100'000, .childRows = 100'000};
// The rows that come out follow the smaller table: manyChildren gives a million, and nine million
// children find no parent.
constexpr Join joins[] = {
    hundredThousand,
    {.name = "million", .parentRows = 1'000'000, .childRows = 1'000'000},
    {.name = "wide", .parentRows = 1'000'000, .childRows = 1'000'000, .textCount = mostTexts},
    {.name = "texts", .parentRows = 100'000, .childRows = 100'000, .isByText = true},
    {.name = "letterCase",
     .parentRows = 100'000,
     .childRows = 100'000,
     .childText = "'NAME '",
     .isByText = true,
     .ignoresCase = true},
    {.name = "letterCaseMillion",
     .parentRows = 1'000'000,
     .childRows = 1'000'000,
     .childText = "'NAME '",
     .isByText = true,
     .ignoresCase = true},
    {.name = "numbersAsTexts", .parentRows = 10'000, .childRows = 10'000, .keyType = "VARCHAR(10)"},
    {.name = "formula", .parentRows = 10'000, .childRows = 10'000, .hasFormula = true},
    {.name = "ordered", .parentRows = 20'000, .childRows = 20'000, .isOrdered = true},
    {.name = "threeTables", .parentRows = 100'000, .childRows = 100'000, .tableCount = 3},
    {.name = "command", .parentRows = 10'000, .childRows = 10'000, .child = Child::Command},
    {.name = "manyChildren", .parentRows = 1'000'000, .childRows = 10'000'000},
    {.name = "manyParents", .parentRows = 10'000'000, .childRows = 1'000'000},
};
constexpr Join onServer[] = {
    {.name = "server", .parentRows = 100'000, .childRows = 100'000, .tablesOnServer = 2},
    {.name = "serverMillion", .parentRows = 1'000'000, .childRows = 1'000'000, .tablesOnServer = 2},
    {.name = "serverThreeTables", .parentRows = 100'000, .childRows = 100'000, .tableCount = 3, .tablesOnServer = 3},
    {.name = "serverProcedure",
     .parentRows = 10'000,
     .childRows = 10'000,
     .tablesOnServer = 2,
     .child = Child::Procedure}};
// A short list in a file against three million rows on the server. The primary key gives the
// server an index to look ids up by; listWithoutIndex passes a plain INTEGER instead.
constexpr Join listWithServer(const char* name, int parentRows, const char* keyType = "INTEGER PRIMARY KEY") {
  return {.name = name, .parentRows = parentRows, .childRows = 3'000'000, .keyType = keyType, .tablesOnServer = 1};
}
constexpr Join listsWithServer[] = {listWithServer("list1500", 1'500), listWithServer("list15000", 15'000),
                                    listWithServer("list200000", 200'000), listWithServer("listMillion", 1'000'000),
                                    listWithServer("listWithoutIndex", 1'500, "INTEGER")};
constexpr Join fewWithMany{
    .name = "few", .parentRows = 1'000, .childRows = 10'000'000, .keyType = "INTEGER PRIMARY KEY"};

// Its initializer runs before main and registers the benchmarks under names like "numbers/engine".
const bool areRegistered = [] {
  const auto add = [](const char* way, const Join& join, auto* run) {
    const std::string name = std::string(join.name) + "/" + way;
    benchmark::RegisterBenchmark(name.c_str(), run, join)->Unit(benchmark::kMillisecond);
  };
  for (const Join& join : joins) {
    add("engine", join, joinByEngine);
    add("plain", join, joinPlainly);
  }
  for (const Join& join : onServer) {
    if (server().empty()) break;
    // The two ways are registered one after the other, so that in this order the second finds the
    // server's tables as the first made them.
    add("engine", join, joinByEngine);
    add("plain", join, joinPlainly);
  }
  for (const Join& join : listsWithServer) {
    if (server().empty()) break;
    add("engine", join, joinByEngine);
  }
  // Uses the same join, and so the same files, as "numbers/engine" and "numbers/plain", whose
  // times it is to be compared with.
  add("sqlite", hundredThousand, joinBySqlite);
  add("engine", fewWithMany, joinByEngine);
  add("plain", fewWithMany, lookUpPlainly);
  return true;
}();

}  // namespace
