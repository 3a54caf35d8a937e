// A million rows of a repository's view, and the same rows from the table behind it. Both are queries, whose values a
// host reads. A column that the repository computes is also computed by the host itself.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>
#include <tvqe/query.h>

#include "core/getters.h"
#include "semlar_view/cqtv_enterprise_session_manager.h"
#include "semlar_view/memory_repository.h"
#include "session/cqe_session.h"
#include "temporary_directory.h"

namespace {

using namespace tv;

constexpr int rowCount = 1'000'000;

// Sets up a view over one SQLite table and opens both ways to it: view_ through the repository,
// and direct_, the view's own child connection to the file.
class Orders {
 public:
  Orders() {
    MemoryRepository& repository = repository_;
    auto& file = repository.addDataConnection(u"shop", u"DRIVER=SQLite3;NoCreat=0;StepAPI=1;BigInt=1;Database=" +
                                                           (directory_.path() / "shop.db").u16string());
    auto& orders = repository.addTable(
        file, u"orders",
        {{u"id", QEInt32sValue}, {u"amount", QENumberValue}, {u"name", QEStringValue, 40}, {u"part", QEInt32sValue}});
    // The computed column exists as an expression and as a function; both give id + 1.
    const auto next = repository.addFormula({u"next", QEInt32sValue}, u"id + 1", 1);
    // The function's values come from these fields, so values[0] is the id.
    next->usedFields = {orders.fields[0]};
    next->compute = [](const std::vector<Variant>& values) { return Variant(values[0].lVal + 1); };
    auto& view = repository.addView(u"Sales");
    view.tables = {&orders};
    // A copy, so that the formula joins the columns of the view but not those of the table itself.
    auto shown = orders.fields;
    shown.emplace_back(next);
    view.addElement(u"orders", shown);

    // The session needs its manager before it is asked for a connection to a view by name.
    session_->put_EnterpriseSessionManager(manager_->unknown());
    session_->CreateSemlarViewConnection(Bstr(u"Sales").get(), view_.put());
    ThrowIfFailed(view_->Open(QEOpenConnection_Default));
    const auto connections = ask(view_.get(), &IQEConnection::get_ChildConnections);
    // at() throws when the view has no child connection, so the setup can't go on without one.
    direct_ = itemsOf<IQEConnection>(connections.get()).at(0);
    run(u"CREATE TABLE orders (id INTEGER, amount DOUBLE, name VARCHAR(40), part INTEGER)");
    // Numbers run from 1 to 1,000,000. The part is the number modulo 100, which gives the sum that
    // plainFields expects.
    run(u"INSERT INTO orders WITH RECURSIVE r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r WHERE n < " +
        toText(std::int64_t{rowCount}) + u") SELECT n, n * 1.25, 'Customer ' || n, n % 100 FROM r");
  }

  enum class Source { Table, View };
  // The sum of the last column, which is a number.
  std::int64_t read(Source source, const std::vector<const char16_t*>& fields, int added = 0) const {
    const auto& connection = source == Source::View ? view_ : direct_;
    const auto table = findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"orders"));
    ComPtr<IQEQueryInfo> query;
    session_->CreateQueryInfo(query.put());
    for (const char16_t* name : fields) {
      const auto field = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(name));
      ThrowIfFailed(ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get()));
    }
    ComPtr<IQERowset> rowset;
    ThrowIfFailed(query->OpenRowset(QEOpenRowset_Default, rowset.put()));
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    // One row of variants serves all rows, each value replacing the one before.
    std::vector<Variant> row(columns.size());
    std::int64_t sum = 0;
    // The end is asked for before each row is read, so an empty rowset gives a sum of 0. A failing
    // get_EOF also ends the loop, and the sum then comes out too small.
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd; rowset->MoveNext()) {
      for (std::size_t i = 0; i < row.size(); ++i) columns[i]->get_Value(row[i].put());
      // Changes the variant itself, so the computed value stands in the row as it does when it
      // comes from the view.
      if (added) row.back().lVal += added;
      benchmark::DoNotOptimize(row);
      sum += row.back().lVal;
    }
    return sum;
  }

 private:
  void run(const std::u16string& command) const {
    ComPtr<IQERowset> rowset;
    ThrowIfFailed(direct_->OpenRowset(Variant(command), QEOpenRowset_CommandTextType, Variant(), rowset.put()));
  }

  // Declared first and so destroyed last, after the connections to the file in it are released.
  TemporaryDirectory directory_;
  MemoryRepository repository_;
  ComPtr<CQTVEnterpriseSessionManager> manager_ = make<CQTVEnterpriseSessionManager>();
  ComPtr<CQESession> session_ = make<CQESession>();
  ComPtr<IQEConnection> view_;
  ComPtr<IQEConnection> direct_;
};

// Made at the first call and shared by all benchmarks here, so the million rows are written once
// and outside the timed loops.
Orders& orders() {
  static Orders orders;
  return orders;
}

// The parts 0 to 99 add up to 4,950, and there are 10,000 such runs, so the sum must be
// 49,500,000.
void plainFields(benchmark::State& state, Orders::Source source) {
  const Orders& data = orders();
  for (auto _ : state)
    if (data.read(source, {u"id", u"amount", u"name", u"part"}) != std::int64_t{rowCount / 100} * 4950)
      state.SkipWithError("rows are missing");
}
BENCHMARK_CAPTURE(plainFields, view, Orders::Source::View)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plainFields, table, Orders::Source::Table)->Unit(benchmark::kMillisecond);

// The view computes id + 1, while for the table the host adds the 1. Either way the sum is n(n +
// 1)/2 + n, or n(n + 3)/2: 500,001,500,000 for a million rows, which needs 64 bits.
void computedField(benchmark::State& state, Orders::Source source) {
  const Orders& data = orders();
  const bool isView = source == Orders::Source::View;
  for (auto _ : state)
    if (data.read(source, {u"name", isView ? u"next" : u"id"}, isView ? 0 : 1) !=
        std::int64_t{rowCount} * (rowCount + 3) / 2)
      state.SkipWithError("rows are missing");
}
BENCHMARK_CAPTURE(computedField, view, Orders::Source::View)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(computedField, table, Orders::Source::Table)->Unit(benchmark::kMillisecond);

}  // namespace
