// Reading rows through the public rowset, against the same source read directly. A value may cost 100 ns more.

#include <benchmark/benchmark.h>

#include "core/getters.h"
#include "rowset/surface/cqe_rowset.h"
#include "session/cqe_session.h"

namespace {

using namespace tv;

// Reads rows of eight values from a source that costs almost nothing, once by calling the source
// and once through the columns of a CQERowset on top of it. Both count rows times columns as
// items, so the difference of their times per item is what the rowset adds to one value.
constexpr std::size_t columnCount = 8;  // texts and numbers in turn

class EndlessRows final : public RowSource {
 public:
  QERowsetStateEnum state() override { return QERowsetOpen; }
  void close() override {}
  ColumnFields columnFields() override {
    std::vector<FieldDescription> fields;
    for (std::size_t i = 0; i < columnCount; ++i)
      fields.push_back({.name = u"F", .type = i % 2 ? QEInt32sValue : QEStringValue});
    return fields;
  }
  // Any move goes one row on and succeeds, so the benchmark may run for as many iterations as it
  // likes.
  Landing move(RowMove) override {
    ++row_;
    return Landing::Row;
  }
  void read(std::size_t column, Variant& value) override {
    value = column % 2 ? Variant(row_) : Variant(u"twelve chars");
  }

 private:
  std::int32_t row_ = 0;
};

void directly(benchmark::State& state) {
  const std::unique_ptr<RowSource> source = std::make_unique<EndlessRows>();
  Variant value;
  for (auto _ : state) {
    source->move(RowMove::Next);
    for (std::size_t i = 0; i < columnCount; ++i) {
      source->read(i, value);
      benchmark::DoNotOptimize(value);
    }
  }
  state.SetItemsProcessed(state.iterations() * columnCount);
}

void throughRowset(benchmark::State& state) {
  const auto session = make<CQESession>();
  const ComPtr<IQERowset> rowset =
      make<CQERowset>(session->sessionLink(), RowsetDescription{}, std::make_unique<EndlessRows>());
  const auto columns = ask(rowset.get(), &IQERowset::get_Columns);
  std::vector<ComPtr<IQERowsetColumn>> list(columnCount);
  // The columns are looked up before the loop, as a host would keep them, and stay valid from row
  // to row.
  for (std::size_t i = 0; i < columnCount; ++i) columns->get_Item(Variant(static_cast<std::int32_t>(i)), list[i].put());
  // Puts the rowset on a row before the timed moves begin.
  rowset->MoveFirst();
  Variant value;
  for (auto _ : state) {
    rowset->MoveNext();
    for (const auto& column : list) {
      column->get_Value(value.put());
      benchmark::DoNotOptimize(value);
    }
  }
  state.SetItemsProcessed(state.iterations() * columnCount);
}

BENCHMARK(directly);
BENCHMARK(throughRowset);

}  // namespace
