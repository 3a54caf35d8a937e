// Trimming the joins of a report with 50 fields of each table, against a walk through the same objects that only finds
// out which tables are needed. Time must grow with the fields; the ratio tells what planning costs.

#include <benchmark/benchmark.h>

#include <set>

#include "engine/report_objects.h"
#include "trimmer/cqtv_query_trimmer.h"

namespace {

using namespace tv;

// A tree of tables, each linked with one before it. Fields are those of every other table.
struct Report {
  explicit Report(std::size_t tableCount) {
    const auto aliasOf = [](std::size_t table) { return u"Table" + toText(static_cast<std::int64_t>(table)); };
    for (std::size_t i = 0; i < tableCount * 50; ++i)
      fields->Add(make<ReportDatabaseField>(aliasOf(i % tableCount / 2 * 2), aliasOf(i)).get());
    for (std::size_t i = 1; i < tableCount; ++i) {
      const auto join = make<ReportTableJoin>();
      const auto link = make<ReportFieldLink>();
      join->from = aliasOf(i / 2);
      join->to = aliasOf(i);
      link->from = make<ReportDatabaseField>(join->from, u"Id");
      link->to = make<ReportDatabaseField>(join->to, u"Parent");
      join->links->Add(link.get());
      joins->Add(join.get());
    }
  }

  const RegisteredClass<ReportTableJoins> joinsClass{IReportTableJoins::classId};
  const ComPtr<ReportFields> fields = make<ReportFields>();
  const ComPtr<ReportTableJoins> joins = make<ReportTableJoins>();
};

void trim(benchmark::State& state) {
  const Report report(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) {
    const auto trimmer = make<CQTVQueryTrimmer>();
    trimmer->put_RequiredFields(report.fields.get());
    trimmer->put_TableJoins(report.joins.get());
    ComPtr<IReportTableJoins> left;
    if (FAILED(trimmer->Trim()) || FAILED(trimmer->get_TableJoins(left.put())) ||
        left == ComPtr<IReportTableJoins>(report.joins))
      state.SkipWithError("nothing was trimmed");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) * 50);
}
BENCHMARK(trim)->Arg(60)->Arg(600)->Unit(benchmark::kMillisecond);

// The joins make a tree, which is known: a table is needed when one of those below it is.
void markNeededTables(benchmark::State& state) {
  const Report report(static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) {
    std::set<std::u16string> needed;
    for (std::int64_t i = 0; i < state.range(0) * 50; ++i) {
      ComPtr<IUnknown> field;
      Bstr alias;
      report.fields->get_Item(static_cast<std::int32_t>(i), field.put());
      query<IReportDatabaseField>(field)->get_TableAlias(alias.put());
      needed.emplace(alias.view());
    }
    for (std::int64_t i = state.range(0) - 1; i-- > 0;) {
      ComPtr<IReportTableJoin> join;
      Bstr from;
      Bstr to;
      report.joins->get_Item(static_cast<std::int32_t>(i), join.put());
      join->get_FromTableAlias(from.put());
      join->get_ToTableAlias(to.put());
      if (needed.contains(to.str())) needed.emplace(from.view());
    }
    benchmark::DoNotOptimize(needed);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) * 50);
}
BENCHMARK(markNeededTables)->Arg(60)->Arg(600)->Unit(benchmark::kMillisecond);

}  // namespace
