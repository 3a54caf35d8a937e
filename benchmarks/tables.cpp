// Listing all tables of a connection and asking one for its fields, or showing them in an explorer, against the
// driver's calls for the same. The ratio must not grow with the number of tables.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>
#include <tvqe/tables.h>

#include "benchmarks/scripted_session.h"
#include "session/cqe_connection.h"

namespace {

using namespace tv;

// The base is constructed first, so the driver is there to take the tables; they are added before
// connect() opens the connection.
struct Connected : ScriptedSession {
  explicit Connected(std::int64_t tableCount) {
    for (std::int64_t i = 0; i < tableCount; ++i)
      driver->tables.push_back({u"Table" + toText(i), {{u"Id", QEInt32sValue}, {u"Name"}}});
    connection = connect();
  }

  ComPtr<IQEConnection> connection;
};

// Refreshes the list in each round, then asks the last table for its fields. The list is held from
// before the loop, so opening the connection isn't timed.
void browse(benchmark::State& state) {
  const Connected host(state.range(0));
  const auto tables = ask(host.connection.get(), &IQEConnection::get_Tables);
  for (auto _ : state) {
    tables->Refresh();
    ComPtr<IQETable> last;
    // Indexes start at 0, so the last of 1,000 tables is item 999.
    tables->get_Item(Variant(ask(tables.get(), &IQETables::get_Count) - 1), last.put());
    // Connected gives each table two fields, Id and Name; another count means that the fields
    // didn't arrive.
    if (ask(ask(last.get(), &IQETable::get_Fields).get(), &IQEFields::get_Count) != 2) state.SkipWithError("no fields");
  }
  // Items are tables, so the rates of different sizes can be compared directly: an even rate means
  // that time grows in step with the tables.
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(browse)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

// All tables as nodes of an explorer, the last of which is looked for.
void explore(benchmark::State& state) {
  const Connected host(state.range(0));
  const auto explorer = ask(host.session.get(), &IQESession::get_DatabaseExplorer);
  const auto tables = ask(host.connection.get(), &IQEConnection::get_Tables);
  ComPtr<IQEExplorerNode> connection;
  // The connection's node is found once and kept; only its child nodes are refreshed in the loop.
  explorer->FindNode(Variant(host.connection.get()), connection.put());
  for (auto _ : state) {
    tables->Refresh();
    connection->RefreshChildNodes();
    const auto nodes = ask(connection.get(), &IQEExplorerNode::get_ChildNodes);
    ComPtr<IQEExplorerNode> last;
    ComPtr<IQEExplorerNode> found;
    nodes->get_Item(ask(nodes.get(), &IQEExplorerNodes::get_Count) - 1, last.put());
    // Looks for the node by the table it stands for. The search must give back the very node taken
    // from the list, as the pointers are compared and not the names.
    explorer->FindNode(Variant(ask(last.get(), &IQEExplorerNode::get_table).get()), found.put());
    if (found != last) state.SkipWithError("not found");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(explore)->Arg(1'000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

// The measure for the others: the same list and the fields of its last table, taken from the
// connection's table source without the collections above it.
void driverAlone(benchmark::State& state) {
  const Connected host(state.range(0));
  auto& connection = *engineObject<CQEConnection>(host.connection.get());
  for (auto _ : state) {
    auto tables = connection.tableSource().fetchTableList();
    // back() needs at least one table, which the arguments below ensure.
    benchmark::DoNotOptimize(connection.tableSource().fetchTableFields(*tables.back(), nullptr));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(driverAlone)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

}  // namespace
