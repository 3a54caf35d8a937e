// Planning queries over many tables of four connections, against making the objects that describe the same tables
// and links. The ratio must grow little with the number of tables.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>

#include <random>

#include "benchmarks/scripted_session.h"
#include "planner/query_plan.h"

namespace {

using namespace tv;

// Builds queries whose tables are linked in a chain, around the first table, or each with an
// earlier one picked at random, and times their planning. Query owns a scripted session with four
// connections and turns a number of tables and a shape into QueryParts. planQuery describes its
// query once, outside the loop, and times PlanQuery alone; describeQuery times the describing
// itself and is the yardstick for it.
enum Shape : std::int64_t { chain, star, random };

// One table after the other, each linked with an earlier one.
class Query {
 public:
  Query() {
    for (ComPtr<IQEConnection>& connection : connections_) connection = host_.connect();
  }

  std::unique_ptr<QueryParts> describe(std::size_t tableCount, Shape shape) {
    auto query = std::make_unique<QueryParts>(SessionLink::counted(host_.session.get()));
    // The fixed seed gives the same links in every run and iteration.
    std::mt19937 numbers(1);
    std::vector<ComPtr<IQEField>> fields;
    for (std::size_t i = 0; i < tableCount; ++i) {
      // Neighbours of a chain are often on one connection.
      const std::size_t connection = shape == chain ? i * connections_.size() / tableCount : i % connections_.size();
      fields.push_back(makeField(connection, i));
      query->requiredFields->addObject(fields.back().get());
      if (i == 0) continue;
      // Always below i, so that field exists already, and n tables get n - 1 links that join them
      // all without a cycle.
      const std::size_t earlier = shape == chain ? i - 1 : shape == star ? 0 : numbers() % i;
      ComPtr<IQELink> link;
      host_.session->CreateLink(link.put());
      link->put_FromField(fields[earlier].get());
      link->put_ToField(fields[i].get());
      query->links->addObject(link.get());
    }
    return query;
  }
  SessionRef session() const { return SessionRef(host_.session.get()); }

 private:
  ComPtr<IQEField> makeField(std::size_t connection, std::size_t number) {
    ComPtr<IQETable> table;
    ComPtr<IQEField> field;
    const Bstr name(u"Table" + toText(static_cast<std::int64_t>(number)));
    // The scripted driver is told of the table and its column before the connection makes an
    // object for it.
    host_.driver->tables.push_back({name.str(), {{u"Id", QEInt32sValue}}});
    connections_[connection]->MakeTable(name.get(), nullptr, name.get(), name.get(), QETableType_BaseTable,
                                        VARIANT_TRUE, table.put());
    table->MakeField(Bstr(u"Id").get(), nullptr, QEInt32sValue, QEFieldKind_Database, 0, 0, field.put());
    return field;
  }

  // Declared before the connections, because the constructor opens them from it and they must be
  // released first.
  ScriptedSession host_;
  std::array<ComPtr<IQEConnection>, 4> connections_;
};

void planQuery(benchmark::State& state) {
  Query query;
  const auto parts = query.describe(static_cast<std::size_t>(state.range(0)), static_cast<Shape>(state.range(1)));
  for (auto _ : state) benchmark::DoNotOptimize(PlanQuery(*parts, query.session(), {}));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(planQuery)->ArgsProduct({{40, 400}, {chain, star, random}})->Unit(benchmark::kMillisecond);

void describeQuery(benchmark::State& state) {
  Query query;
  for (auto _ : state)
    benchmark::DoNotOptimize(query.describe(static_cast<std::size_t>(state.range(0)), Shape::random));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(describeQuery)->Arg(40)->Arg(400)->Unit(benchmark::kMillisecond);

}  // namespace
