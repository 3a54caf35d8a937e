#include "rowset/keyed_rows.h"

#include "criteria/cqe_link_node.h"
#include "engine/rowset/rowset_fixture.h"

namespace tv {
namespace {

using Values = std::vector<std::int32_t>;

// A parent with one key in each row, and a child whose rows have a key and a number.
struct KeyedRowsTest : RowsetTest {
  static MemoryRows::Data keys(QEValueTypeEnum type, std::vector<Variant> values) {
    MemoryRows::Data data{.fields = {{.name = u"Number", .type = QEInt32sValue}, {.name = u"Key", .type = type}},
                          .rows = {}};
    for (Variant& value : values)
      data.rows.push_back({Variant(static_cast<std::int32_t>(data.rows.size() + 1)), std::move(value)});
    return data;
  }
  void open(MemoryRows::Data parentRows, MemoryRows::Data childRows, KeyedRowsLimits limits) {
    parent = child = nullptr;
    parentData = std::move(parentRows);
    childData = std::move(childRows);
    parent = rowsetOf(parentData);
    child = make<CQERowset>(session->sessionLink(), RowsetDescription{.name = u"Child", .connection = connection},
                            std::make_unique<KeyedRows>(std::make_unique<MemoryRows>(childData), limits));
    const auto link = make<CQELinkNode>(session->sessionLink());
    link->put_LinkOperator(QEEqualLink);
    link->put_FromField(ask(column(parent.get(), 1).get(), &IQERowsetColumn::get_Field).get());
    link->put_ToField(ask(column(child.get(), 1).get(), &IQERowsetColumn::get_Field).get());
    ASSERT_EQ(parent->AttachChildRowset(child.get(), link.get()), S_OK);
  }
  // The numbers of the child's rows for each of the parent's.
  std::vector<Values> found() {
    std::vector<Values> rows;
    for (HRESULT moved = parent->MoveFirst(); moved == S_OK; moved = parent->MoveNext()) {
      rows.emplace_back();
      for (moved = child->MoveFirst(); moved == S_OK; moved = child->MoveNext())
        rows.back().push_back(number(child.get()));
    }
    return rows;
  }

  MemoryRows::Data parentData{}, childData{};
  ComPtr<CQERowset> parent, child;
};

Variant decimal(std::uint64_t value, std::uint8_t scale) {
  DECIMAL decimal{};
  decimal.Lo64 = value;
  decimal.scale = scale;
  return Variant(decimal);
}

TEST_F(KeyedRowsTest, FindsWhatLookUpsFind) {
  const Variant null, day = Variant::fromDate(46053), noon = Variant::fromDate(46053.5);
  const struct {
    QEValueTypeEnum type;
    std::vector<Variant> wanted, rows;
  } cases[] = {
      {QEInt32sValue,
       {Variant(1), Variant(2), null, Variant(4), Variant(1)},
       {Variant(2), Variant(1), null, Variant(2)}},
      {QEStringValue,
       {Variant(u"a"), Variant(u"A"), Variant(u"b"), Variant(u"b  "), Variant(u""), Variant(u"c")},
       {Variant(u"A"), Variant(u"a"), Variant(u"b "), Variant(u"b"), Variant(u""), null}},
      {QENumberValue,
       {Variant(5.0), Variant(0.3), Variant(1e300), Variant(-5.0)},
       {Variant(5.0), Variant(5.0000000000000009), Variant(0.1 * 3), Variant(1e300), Variant(-5.0)}},
      {QEDecimalValue,
       {decimal(5, 0), decimal(500, 2), decimal(51, 1)},
       {decimal(50, 1), decimal(5, 0), decimal(51, 1), decimal(500000000000000001, 17)}},
      {QEDateValue, {day, noon, null}, {day, day, null}},
      {QEDatetimeValue, {day, noon, null}, {noon, day, noon}},
      {QEBooleanValue, {Variant(true), Variant(false)}, {Variant(true), Variant(false), Variant(true)}},
  };
  for (const auto& test : cases) {
    std::vector<std::vector<Values>> answers;
    for (const std::uint32_t lookUps : {1000u, 0u}) {
      open(keys(test.type, test.wanted), keys(test.type, test.rows), {.lookUps = lookUps});
      answers.push_back(found());
      EXPECT_EQ(found(), answers.back()) << "again";
    }
    EXPECT_EQ(answers[0], answers[1]) << "type " << test.type;
    EXPECT_FALSE(answers[0][0].empty()) << "type " << test.type;
  }
}

TEST_F(KeyedRowsTest, ReadsTheSourceOnce) {
  open(keys(QEInt32sValue, std::vector<Variant>(100, Variant(2))),
       keys(QEInt32sValue, {Variant(1), Variant(2), Variant(3), Variant(2)}), {.lookUps = 2});
  EXPECT_EQ(found(), std::vector<Values>(100, {2, 4}));
  EXPECT_EQ(childData.moves, 3 * 5);

  constexpr std::uint64_t large = std::uint64_t{1} << 60;  // as the keys that many systems make of the time
  open(keys(QEInt64sValue, std::vector<Variant>(100, decimal(large, 0))),
       keys(QEInt64sValue, {decimal(large, 0), decimal(large + 1, 0), decimal(large, 0)}), {.lookUps = 0});
  EXPECT_EQ(found(), std::vector<Values>(100, {1, 3}));
  EXPECT_EQ(childData.moves, 4);

  // Where only the source can tell, it is asked once for each value.
  open(keys(QEStringValue, std::vector<Variant>(100, Variant(u"a"))),
       keys(QEStringValue, {Variant(u"a"), Variant(u"A")}), {.lookUps = 0});
  EXPECT_EQ(found(), std::vector<Values>(100, {1, 2}));
  EXPECT_EQ(childData.moves, 2 * 3);

  // Without links, all rows go with each of the parent's.
  open(keys(QEInt32sValue, std::vector<Variant>(100, Variant(1))), keys(QEInt32sValue, {Variant(1), Variant(2)}),
       {.lookUps = 0});
  child->put_ParentRowsetLinks(nullptr);
  EXPECT_EQ(found(), std::vector<Values>(100, {1, 2}));
  EXPECT_EQ(childData.moves, 3);
}

TEST_F(KeyedRowsTest, LooksUpOnWhenThereIsTooMuch) {
  for (const KeyedRowsLimits limits : {KeyedRowsLimits{.lookUps = 0, .rows = 3}, {.bytes = 100, .lookUps = 0}}) {
    open(keys(QEInt32sValue, {Variant(1), Variant(2), Variant(3)}),
         keys(QEInt32sValue, {Variant(3), Variant(2), Variant(1), Variant(2)}), limits);
    EXPECT_EQ(found(), (std::vector<Values>{{3}, {2, 4}, {1}}));
    EXPECT_GE(childData.moves, 3 * 5);
  }
}

TEST_F(KeyedRowsTest, FailureWhileAllIsFetchedLeavesTheLookUps) {
  open(keys(QEInt32sValue, {Variant(1), Variant(2)}), keys(QEInt32sValue, {Variant(1), Variant(2)}), {.lookUps = 0});
  childData.whileMoving = [&](RowSourceListener&) {
    if (childData.moves == 2) throw QEException(E_FAIL);
  };
  EXPECT_EQ(found(), (std::vector<Values>{{1}, {2}}));
  EXPECT_EQ(childData.moves, 2 + 2 * 3);
}

}  // namespace
}  // namespace tv
