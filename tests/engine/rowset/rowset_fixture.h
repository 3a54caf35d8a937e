/*
 * Gives the rowset tests their common ground: rowsets over rows in memory, a sink that logs
 * events, and short ways to a column, a value or a link. A rowset refers to the data of the test,
 * so the data must be declared first and live longer. Sinks made by the fixture write into its one
 * log, which a test takes and thereby empties before it looks at the next step.
 */
#pragma once

#include "criteria/cqe_link_node.h"
#include "engine/rowset/memory_rows.h"
#include "engine/rowset/rowset_reading.h"
#include "engine/session/tables/tables_fixture.h"

namespace tv {

// Writes down the events of a rowset.
class RowsetSink final : public ComObject<_IQERowsetEvents> {
 public:
  explicit RowsetSink(std::vector<std::string>& log) : log_(log) {}

  HRESULT WillOpen(IQERowset*, IQEQueryInfo*) override { return note("WillOpen"); }
  HRESULT OpenProgress(IQERowset*, std::int32_t, std::int32_t, QEEventStatusEnum) override { return note("Progress"); }
  HRESULT OpenComplete(IQERowset*, QEEventStatusEnum status) override { return note("OpenComplete", status); }
  HRESULT WillClose(IQERowset*) override { return note("WillClose"); }
  HRESULT Closed(IQERowset*, QEEventStatusEnum status) override { return note("Closed", status); }
  HRESULT WillMove(IQERowset*, QEMoveTypeEnum move, VARIANT_BOOL*) override { return note("WillMove", move); }
  HRESULT MoveComplete(IQERowset*, QEMoveTypeEnum, QEEventStatusEnum status) override {
    return note("MoveComplete", status);
  }

  std::function<void(const std::string&)> onEvent;

 private:
  // The log gets the event with its detail, as in "WillMove 0", while onEvent gets the bare name.
  // The entry is written first, so whatever onEvent sets off is logged behind it.
  HRESULT note(std::string event, std::int32_t detail = -1) {
    log_.push_back(detail < 0 ? event : event + " " + std::to_string(detail));
    if (onEvent) onEvent(event);
    return S_OK;
  }

  std::vector<std::string>& log_;
};

template <class Events>
void advise(IUnknown* source, IUnknown* sink) {
  ComPtr<IConnectionPoint> point;
  // The cookie is dropped, as no test takes its sink off again.
  std::uint32_t cookie = 0;
  ASSERT_EQ(query<IConnectionPointContainer>(source)->FindConnectionPoint(Events::iid, point.put()), S_OK);
  ASSERT_EQ(point->Advise(sink, &cookie), S_OK);
}

struct RowsetTest : TablesTest {
  using TablesTest::TablesTest;

  ComPtr<CQERowset> rowsetOf(MemoryRows::Data& data, const char16_t* name = u"Rows") {
    return make<CQERowset>(session->sessionLink(), RowsetDescription{.name = name, .connection = connection},
                           std::make_unique<MemoryRows>(data));
  }
  ComPtr<RowsetSink> listenTo(IQERowset* rowset) {
    const auto sink = make<RowsetSink>(log);
    advise<_IQERowsetEvents>(rowset, sink.get());
    return sink;
  }
  std::vector<std::string> takeLog() { return std::exchange(log, {}); }

  static MemoryRows::Data numbers(std::initializer_list<int> values) {
    MemoryRows::Data data{.fields = {{.name = u"N", .type = QEInt32sValue}}, .rows = {}};
    for (const int value : values) data.rows.push_back({Variant(value)});
    return data;
  }
  // Of the first column; -1 for nothing.
  static std::int32_t number(IQERowset* rowset) {
    // Asking for the value may itself move: a rowset that hasn't been moved yet goes to its first
    // row.
    const Variant value = ask(column(rowset, 0).get(), &IQERowsetColumn::get_Value);
    // A row that holds -1 would look like no value, so test data should do without it.
    return value.vt == VT_EMPTY ? -1 : VariantGetInt32(value);
  }
  static ComPtr<IQERowsetColumn> column(IQERowset* rowset, std::int32_t position) {
    return item<IQERowsetColumn>(ask(rowset, &IQERowset::get_Columns), Variant(position));
  }
  static ComPtr<IQEField> field(IQERowset* rowset) { return ask(column(rowset, 0).get(), &IQERowsetColumn::get_Field); }
  ComPtr<IQELinkNode> link(const ComPtr<IQEField>& from, QELinkOperatorEnum linkOperator, const ComPtr<IQEField>& to) {
    auto node = make<CQELinkNode>(session->sessionLink());
    // The results aren't checked here. Tests also build links that make no sense, and look for the
    // error when the rowset moves.
    node->put_FromField(from.get());
    node->put_LinkOperator(linkOperator);
    node->put_ToField(to.get());
    return node;
  }

  std::vector<std::string> log;
};

using Log = std::vector<std::string>;

}  // namespace tv
