// Rows whose number or name is one of 10,000, of 100,000 in SQLite: given to a query as a list or as conditions joined
// by Or, beside SQLite's own IN, as a plain ODBC program writes it.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/query.h>

#include "core/collection.h"
#include "core/getters.h"
#include "core/variants.h"
#include "odbc/source.h"
#include "odbc/statement.h"
#include "session/cqe_session.h"
#include "tests/temporary_directory.h"

namespace {

using namespace tv;

// The values searched for are a tenth of the 100,000 rows in the table.
constexpr int valueCount = 10'000;

void run(odbc::Statement& statement, const std::u16string& text) {
  statement.prepare(text);
  statement.execute();
}

// The order of members matters: the path needs the directory, and the source needs the path.
struct Database {
  const TemporaryDirectory directory;
  const std::u16string path = (directory.path() / "lists.db").u16string();
  const std::shared_ptr<odbc::Source> source =
      std::make_shared<odbc::Source>(u"DRIVER=SQLite3;StepAPI=1;Database=" + path);

  Database() {
    // Both statements share the source. The second is prepared only in its run(), when the table
    // already exists.
    odbc::Statement create(source), fill(source);
    run(create, u"CREATE TABLE t (id INTEGER PRIMARY KEY, name VARCHAR(40))");
    run(fill,
        u"INSERT INTO t WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < 100000) "
        u"SELECT n, 'Customer ' || n FROM r");
  }
};

// Every seventh number from 1 on: i = 0 gives 1 and i = 9,999 gives 69,994. That is below 100,000,
// so each value is found in exactly one row.
Variant valueOf(bool isText, int i) {
  return isText ? Variant(u"Customer " + toText(std::int64_t{7 * i + 1})) : Variant(7 * i + 1);
}

enum Way { List, Or, Plain };

// The text of the command is built within the timed loop, as the engine's queries are built within
// theirs.
void plain(benchmark::State& state, const Database& database, bool isText) {
  for (auto _ : state) {
    std::u16string text = isText ? u"SELECT name FROM t WHERE name IN (" : u"SELECT id FROM t WHERE id IN (";
    for (int i = 0; i < valueCount; ++i) {
      if (i) text += u", ";
      const std::u16string value = VariantToString(valueOf(isText, i));
      // The texts hold no apostrophe, so none needs doubling between the quotes.
      text += isText ? u"'" + value + u"'" : value;
    }
    odbc::Statement statement(database.source);
    run(statement, text + u")");
    int rows = 0;
    while (statement.fetch()) ++rows;
    benchmark::DoNotOptimize(rows);
  }
}

// Each benchmark gets a database of its own, filled before the timing starts. The plain way leaves
// before a session is made; the other two open the same file through the engine.
void find(benchmark::State& state, Way way, bool isText) {
  const Database database;
  if (way == Plain) return plain(state, database, isText);
  const auto session = make<CQESession>();
  ComPtr<IQEConnection> connection;
  session->CreateConnection(connection.put());
  connection->put_ConnectionString(Bstr(u"Data File=" + database.path).get());
  connection->Open(QEOpenConnection_Default);
  const auto table = findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"t"));
  // Fields are taken by position, as the table was created: 0 is id, 1 is name. The same field is
  // shown and restricted.
  const auto field = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(isText ? 1 : 0));
  for (auto _ : state) {
    ComPtr<IQEQueryInfo> query;
    ComPtr<IQERangeInfoNode> criteria;
    session->CreateQueryInfo(query.put());
    session->CreateRangeInfoNode(criteria.put());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    // Makes a node a condition of equality on the field. The list needs it once, with an array as
    // the value; Or needs it for each of the 10,000 child nodes.
    const auto restrict = [&](IQERangeInfoNode& node, Variant value) {
      node.put_Field(field.get());
      node.put_Operator(QESelectIfEqual);
      node.put_Value(value);
    };
    if (way == List) {
      SafeArray values(VT_VARIANT, valueCount);
      for (int i = 0; i < valueCount; ++i) ArrayAccess<Variant>(values.get()).data()[i] = valueOf(isText, i);
      restrict(*criteria.get(), Variant(std::move(values), VT_VARIANT));
    } else {
      // The top node only joins the others here; field, operator and value are set on its
      // children.
      criteria->put_NodeType(QERange_OrNode);
      const auto nodes = ask(criteria.get(), &IQERangeInfoNode::get_ChildNodes);
      for (int i = 0; i < valueCount; ++i) {
        ComPtr<IQERangeInfoNode> node;
        session->CreateRangeInfoNode(node.put());
        restrict(*node.get(), valueOf(isText, i));
        nodes->Add(node.get());
      }
    }
    // The criteria are complete before the query gets them.
    query->put_RangeInfo(criteria.get());
    ComPtr<IQERowset> rowset;
    query->OpenRowset(QEOpenRowset_Default, rowset.put());
    if (!rowset) return state.SkipWithError("no rowset");
    // The rowset opens on its first row, which is counted without a move. 10,000 rows are thus
    // 9,999 successful moves and this one.
    int rows = 1;
    while (rowset->MoveNext() == S_OK) ++rows;
    // As each value matches one row, a lower count means lost values and a higher one rows that
    // weren't asked for.
    if (rows != valueCount) state.SkipWithError("rows are missing");
  }
}
BENCHMARK_CAPTURE(find, numbersInList, List, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, numbersByOr, Or, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, numbersPlain, Plain, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, textsInList, List, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, textsByOr, Or, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(find, textsPlain, Plain, true)->Unit(benchmark::kMillisecond);

}  // namespace
