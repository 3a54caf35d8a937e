// A host's query as a definition for the driver, against a copy of that definition's records. The ratio must not
// grow with the query.

#include <benchmark/benchmark.h>
#include <tvplatform/text.h>

#include "benchmarks/scripted_session.h"
#include "query/cqe_query_info.h"
#include "query/prepare_query.h"
#include "session/cqe_connection.h"

namespace {

using namespace tv;

// A table for each dozen of fields.
struct DescribedQuery : ScriptedSession {
  // A table is made whenever i is a multiple of 12. That includes 0, so there is a table before
  // the first field needs one. 50 fields make five tables, at 0, 12, 24, 36 and 48.
  explicit DescribedQuery(std::int64_t fieldCount) {
    connection = connect();
    ComPtr<IQETable> table;
    for (std::int64_t i = 0; i < fieldCount; ++i) {
      const Bstr name(u"Name" + toText(i));
      if (i % 12 == 0)
        connection->MakeTable(name.get(), nullptr, name.get(), nullptr, QETableType_BaseTable, VARIANT_TRUE,
                              table.put());
      ComPtr<IQEField> field;
      table->MakeField(name.get(), nullptr, QEStringValue, QEFieldKind_Database, 20, 0, field.put());
      info->parts().requiredFields->Add(field.get());
    }
    info->parts().type = QueryType_Tables;
  }

  ComPtr<IQEConnection> connection;
  // The session comes from the base class, which is complete before this initializer runs.
  ComPtr<CQEQueryInfo> info = make<CQEQueryInfo>(session->sessionLink());
};

void prepare(benchmark::State& state) {
  const DescribedQuery query(state.range(0));
  // The same parts are prepared again in each iteration, so describing the query is not in the
  // time.
  for (auto _ : state) benchmark::DoNotOptimize(PrepareQuery(query.info->parts(), query.session->session()));
}

void copyRecords(benchmark::State& state) {
  const DescribedQuery query(state.range(0));
  // Prepared once, outside the loop. It owns the definition and must live as long as the reference
  // below is used.
  const PreparedQuery prepared = PrepareQuery(query.info->parts(), query.session->session());
  const DbQueryDefinition& definition = *prepared.definition;
  for (auto _ : state) {
    // Copying the two lists costs time in proportion to their records, which makes it the measure
    // for growth in prepare.
    benchmark::DoNotOptimize(copyList(definition.tables, definition.nTables));
    benchmark::DoNotOptimize(copyList(definition.fields, definition.fieldCount));
  }
}

BENCHMARK(prepare)->Arg(50)->Arg(500)->Arg(5000)->Unit(benchmark::kMicrosecond);
BENCHMARK(copyRecords)->Arg(50)->Arg(500)->Arg(5000)->Unit(benchmark::kMicrosecond);

}  // namespace
