/*
 * Checks rowsets that are linked as parent and child, where the child shows only the rows that fit
 * the current row of its parent. Asking a child for rows makes its parents find their own row
 * first, so one move can run through several rowsets and call the host in between. Many tests
 * change parents, positions or references at just such a moment. The others cover what links mean
 * for nulls and unlike types, how circles are kept out, and who keeps whom alive.
 */
#include <random>

#include "criteria/cqe_link_node.h"
#include "criteria/cqe_range_info_node.h"
#include "engine/rowset/rowset_fixture.h"
#include "rowset/keeping/rowset_rows.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

struct RowsetHierarchy : RowsetTest {
  ComPtr<IQELinkNode> join(const ComPtr<IQELinkNode>& from, QELinkOperatorEnum linkOperator,
                           const ComPtr<IQELinkNode>& to) {
    auto node = make<CQELinkNode>(session->sessionLink());
    node->put_FromSubTree(from.get());
    node->put_LinkOperator(linkOperator);
    node->put_ToSubTree(to.get());
    return node;
  }
  // Every row of the rowset from the first one on.
  static std::vector<std::int32_t> all(IQERowset* rowset) {
    // Ends behind the last row, so the next question for a value needs a new move.
    std::vector<std::int32_t> values;
    for (HRESULT moved = rowset->MoveFirst(); moved == S_OK; moved = rowset->MoveNext())
      values.push_back(number(rowset));
    return values;
  }
};
using Values = std::vector<std::int32_t>;

TEST_F(RowsetHierarchy, ChildShowsTheRowsOfItsParentsCurrentRow) {
  auto parentData = numbers({1, 2, 3});
  auto childData = numbers({1, 2, 2, 3});
  const auto parent = rowsetOf(parentData);
  const auto child = rowsetOf(childData, u"Child");
  const auto above = field(parent.get());
  const auto below = field(child.get());
  const struct {
    ComPtr<IQELinkNode> link;
    std::vector<Values> rows;  // for each row of the parent
  } cases[] = {
      {link(above, QEEqualLink, below), {{1}, {2, 2}, {3}}},
      {link(above, QENotEqualLink, below), {{2, 2, 3}, {1, 3}, {1, 2, 2}}},
      {link(above, QELessThanLink, below), {{2, 2, 3}, {3}, {}}},
      {link(below, QELessThanLink, above), {{}, {1}, {1, 2, 2}}},
      {link(above, QELessThanOrEqualLink, below), {{1, 2, 2, 3}, {2, 2, 3}, {3}}},
      {link(below, QEGreaterThanOrEqualLink, above), {{1, 2, 2, 3}, {2, 2, 3}, {3}}},
      {link(above, QEGreaterThanLink, below), {{}, {1}, {1, 2, 2}}},
      {nullptr, {{1, 2, 2, 3}, {1, 2, 2, 3}, {1, 2, 2, 3}}},
  };
  // Each case attaches the same child again with another link, which must replace the old one. For
  // the parent's row 2, "not equal" leaves 1 and 3. A link with the child's field on the left is
  // read that way round: "below less than above" gives nothing for row 1, and 1, 2, 2 for row 3.
  for (const auto& test : cases) {
    ASSERT_EQ(parent->AttachChildRowset(child.get(), test.link.get()), S_OK);
    std::vector<Values> rows;
    for (HRESULT moved = parent->MoveFirst(); moved == S_OK; moved = parent->MoveNext())
      rows.push_back(all(child.get()));
    EXPECT_EQ(rows, test.rows);
  }
  // Attached eight times, and still listed once.
  EXPECT_EQ(ask(ask(parent.get(), &IQERowset::get_ChildRowsets).get(), &IQERowsets::get_Count), 1);
  EXPECT_EQ(item<IQERowset>(ask(parent.get(), &IQERowset::get_ChildRowsets), Variant(u"CHILD")), child);
}

TEST_F(RowsetHierarchy, FieldsAreLookedForUpwards) {
  auto rootData = numbers({2});
  auto middleData = numbers({7, 8});
  auto childData = numbers({1, 2, 7, 8});
  const auto root = rowsetOf(rootData);
  const auto middle = rowsetOf(middleData);
  const auto child = rowsetOf(childData);
  root->AttachChildRowset(middle.get(), nullptr);
  // One side of the Or names a field of the root, which is not the direct parent of the child.
  // With 2 in the root and 7 in the middle, the child shows 2 and 7.
  middle->AttachChildRowset(child.get(), join(link(field(root.get()), QEEqualLink, field(child.get())), QEOrLink,
                                              link(field(middle.get()), QEEqualLink, field(child.get())))
                                             .get());
  EXPECT_EQ(all(child.get()), (Values{2, 7}));
  // The child's move has already put the middle rowset on its first row, so this step leads to 8.
  EXPECT_EQ(middle->MoveNext(), S_OK);
  EXPECT_EQ(all(child.get()), (Values{2, 8}));
}

TEST_F(RowsetHierarchy, FractionEqualsNoWholeNumber) {
  auto parentData = numbers({});
  parentData.fields[0].type = QENumberValue;
  // Were the parent's value rounded to the type of the child's field, 0.5 and 1.5 would find rows.
  // Only 2.0 may, since it is a whole number.
  parentData.rows = {{Variant(0.5)}, {Variant(1.5)}, {Variant(2.0)}};
  auto childData = numbers({0, 1, 2});
  const auto parent = rowsetOf(parentData);
  const auto child = rowsetOf(childData);
  parent->AttachChildRowset(child.get(), link(field(parent.get()), QEEqualLink, field(child.get())).get());
  std::vector<Values> rows;
  for (HRESULT moved = parent->MoveFirst(); moved == S_OK; moved = parent->MoveNext()) rows.push_back(all(child.get()));
  EXPECT_EQ(rows, (std::vector<Values>{{}, {}, {2}}));
}

TEST_F(RowsetHierarchy, WhatAFieldCantHoldDiffersFromAllItsValues) {
  const auto data = [](QEValueTypeEnum type, std::initializer_list<Variant> values) {
    MemoryRows::Data data{.fields = {{.name = u"N", .type = type}}, .rows = {}};
    for (const Variant& value : values) data.rows.push_back({value});
    return data;
  };
  // The two counts never add up to the three rows of the child, as its empty row is neither equal
  // nor different. In the first case 5 is no value of a Boolean field, so it equals none and
  // differs from both; in the second, 1 matches true.
  const struct {
    MemoryRows::Data parent;
    MemoryRows::Data child;
    std::size_t equal;
    std::size_t different;
  } cases[] = {
      {data(QEInt32sValue, {Variant(5)}), data(QEBooleanValue, {Variant(true), Variant(), Variant(false)}), 0, 2},
      {data(QEInt32sValue, {Variant(1)}), data(QEBooleanValue, {Variant(true), Variant(), Variant(false)}), 1, 1},
      {data(QEStringValue, {Variant(u"x")}), data(QEInt32sValue, {Variant(0), Variant(), Variant(1)}), 0, 2},
  };
  // Copied, because the cases are const and the rows in memory write their counters into the data.
  for (auto test : cases) {
    const auto parent = rowsetOf(test.parent);
    const auto child = rowsetOf(test.child);
    for (const auto& [comparison, count] : {std::pair(QEEqualLink, test.equal), {QENotEqualLink, test.different}}) {
      parent->AttachChildRowset(child.get(), link(field(parent.get()), comparison, field(child.get())).get());
      EXPECT_EQ(all(child.get()).size(), count);
    }
  }
}

TEST_F(RowsetHierarchy, HostMayLetGoOfAParentWhoseValueIsRead) {
  auto parentData = numbers({2});
  auto childData = numbers({1, 2});
  auto parent = rowsetOf(parentData);
  const auto child = rowsetOf(childData);
  parent->AttachChildRowset(child.get(), link(field(parent.get()), QEEqualLink, field(child.get())).get());
  // The child's move needs a value of the parent, and so the parent moves. In that move the test
  // gives up its only reference. The parent must be held from inside until its value is read, or
  // the child would find no 2.
  parentData.whileMoving = [&](RowSourceListener*) { parent.reset(); };
  EXPECT_EQ(all(child.get()), Values{2});
}

TEST_F(RowsetHierarchy, NullMatchesNothing) {
  auto parentData = numbers({1});
  parentData.fields.push_back({.name = u"M", .type = QEInt32sValue});
  // The one row is now 1 and null, so a link can be made to either.
  parentData.rows[0].emplace_back();
  auto childData = numbers({1, 2});
  childData.isOpen = false;  // as a driver's rows are until they are asked for
  const auto parent = rowsetOf(parentData);
  const auto child = rowsetOf(childData);
  const auto sink = listenTo(child.get());
  const auto null = ask(column(parent.get(), 1).get(), &IQERowsetColumn::get_Field);
  const auto toNull = link(null, QEEqualLink, field(child.get()));
  const auto toOne = link(field(parent.get()), QEEqualLink, field(child.get()));
  // In all three no row can match: a null on one side decides an And, and an Or needs one side
  // that isn't null.
  for (const auto& links : {toNull, join(toNull, QEAndLink, toOne), join(toNull, QEOrLink, toNull)}) {
    parent->AttachChildRowset(child.get(), links.get());
    // Drops what attaching may have logged, so that only the events of the move are compared.
    takeLog();
    EXPECT_EQ(child->MoveFirst(), QE_E_NULL_LOOKUP_VALUE);
    EXPECT_EQ(errorText(), u"Unable to move because the rowset is empty.");
    EXPECT_EQ(takeLog(), (Log{"WillMove 0", "MoveComplete 1"}));
    EXPECT_TRUE(ask(child.get(), &IQERowset::get_BOF) && ask(child.get(), &IQERowset::get_EOF));
  }
  // The rowset knew the result from the links alone and never moved the source, which matters
  // where a move would run a query.
  EXPECT_EQ(childData.moves, 0);
  // The other side of an Or still counts.
  parent->AttachChildRowset(child.get(), join(toNull, QEOrLink, toOne).get());
  EXPECT_EQ(all(child.get()), Values{1});
  // Nothing is left of a row that it stood on.
  child->MoveFirst();
  EXPECT_EQ(number(child.get()), 1);
  // The child stands on row 1 as its link changes. After the failed move, the old value must not
  // show through.
  parent->AttachChildRowset(child.get(), toNull.get());
  EXPECT_EQ(child->MoveFirst(), QE_E_NULL_LOOKUP_VALUE);
  EXPECT_EQ(number(child.get()), -1);
}

TEST_F(RowsetHierarchy, LinksThatSayNothingFailWithoutAnEvent) {
  auto data = numbers({1});
  const auto parent = rowsetOf(data);
  const auto child = rowsetOf(data);
  const auto sink = listenTo(child.get());
  const auto above = field(parent.get());
  // The links are, in turn: an operator that doesn't compare, both sides from the parent, a side
  // that is missing, and an And without its parts. They are refused before WillMove, so the log
  // stays empty.
  for (const auto& links : {link(above, QEPlusLink, field(child.get())), link(above, QEEqualLink, above),
                            link(above, QEEqualLink, nullptr), join(nullptr, QEAndLink, nullptr)}) {
    parent->AttachChildRowset(child.get(), links.get());
    EXPECT_EQ(child->MoveFirst(), E_INVALIDARG);
  }
  EXPECT_EQ(takeLog(), Log());
  EXPECT_EQ(parent->AttachChildRowset(nullptr, nullptr), E_POINTER);
}

TEST_F(RowsetHierarchy, NullRecordStandsForAWholeSubtree) {
  auto data = numbers({1, 2});
  const auto root = rowsetOf(data);
  const auto middle = rowsetOf(data);
  const auto child = rowsetOf(data);
  root->AttachChildRowset(middle.get(), nullptr);
  middle->AttachChildRowset(child.get(), nullptr);
  // The root is above the child already, so this would close a circle.
  EXPECT_EQ(child->AttachChildRowset(root.get(), nullptr), E_INVALIDARG);
  // Gives all three a current row, so the null record has something to replace.
  all(child.get());
  EXPECT_EQ(middle->UseNullRecord(), S_OK);
  for (const auto& rowset : {middle, child}) {
    // The null record counts as one row with empty values. That is why EOF is false on it, one
    // step leads to the end, and only the second step fails. MoveFirst comes back to it.
    EXPECT_EQ(number(rowset.get()), -1);
    EXPECT_FALSE(ask(rowset.get(), &IQERowset::get_EOF));
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
    EXPECT_EQ(rowset->MoveNext(), QE_E_PAST_END);
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
  }
  // Invalidating the root reaches down to the child and ends the null record there, so the real
  // first row shows again.
  EXPECT_EQ(root->Invalidate(), S_OK);
  EXPECT_EQ(number(child.get()), 1);
}

struct RowsetCircles : RowsetHierarchy {
  static std::int32_t childCount(const ComPtr<CQERowset>& rowset) {
    return ask(ask(rowset.get(), &IQERowset::get_ChildRowsets).get(), &IQERowsets::get_Count);
  }
  // Moving goes up through the parents; the null record and invalidating concern the rowsets
  // below. A circle would leave such a walk without an end, so coming back from here with the
  // right rows shows that there is none.
  void expectAllToMove() {
    for (const auto& rowset : {a, b, c}) {
      EXPECT_EQ(all(rowset.get()), (Values{1, 2}));
      EXPECT_EQ(rowset->UseNullRecord(), S_OK);
      EXPECT_EQ(rowset->Invalidate(), S_OK);
    }
  }

  // Must stand before the rowsets, which refer to it and are destroyed first. All three share it,
  // so a callback set here runs in the moves of each.
  MemoryRows::Data data = numbers({1, 2});
  ComPtr<CQERowset> a = rowsetOf(data), b = rowsetOf(data), c = rowsetOf(data);
};

TEST_F(RowsetCircles, ChildLeavesItsParentForAnother) {
  ASSERT_EQ(a->AttachChildRowset(c.get(), nullptr), S_OK);
  ASSERT_EQ(b->AttachChildRowset(c.get(), nullptr), S_OK);
  // Allowed only because c has left a for b. Had a kept it in its list, a would now stand both
  // above and below c.
  ASSERT_EQ(c->AttachChildRowset(a.get(), nullptr), S_OK);
  expectAllToMove();
  EXPECT_EQ(childCount(a), 0);
}

TEST_F(RowsetCircles, ChildLeavesItsParentForNone) {
  ASSERT_EQ(a->AttachChildRowset(b.get(), nullptr), S_OK);
  // The way by the child has to clean the parent's list too, or the next line would close a
  // circle.
  ASSERT_EQ(b->put_ParentRowset(nullptr), S_OK);
  ASSERT_EQ(b->AttachChildRowset(a.get(), nullptr), S_OK);
  expectAllToMove();
  EXPECT_EQ(childCount(a), 0);
}

TEST_F(RowsetCircles, ComeOfNoSeriesOfChanges) {
  constexpr int changes = 3 * 7;  // for each rowset: one of three that takes it, one that it names as parent, or none
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    const ComPtr<CQERowset> rowsets[] = {a, b, c};
    // The remainder by 3 picks the child, the quotient what happens to it: 0 to 2 attach it, 3 to
    // 5 name the parent from the child's side, 6 takes the parent away. For 14 these are 2 and 4,
    // so c names b as its parent.
    const auto change = random() % changes;
    CQERowset* const child = rowsets[change % 3].get();
    CQERowset* const parent = change / 3 < 6 ? rowsets[change / 3 % 3].get() : nullptr;
    // The first branch has a parent in every case, as the quotient is below 3 there. Child and
    // parent may be the same rowset, which is one of the ways to a refusal.
    const HRESULT result = change / 3 < 3 ? parent->AttachChildRowset(child, nullptr) : child->put_ParentRowset(parent);
    ASSERT_TRUE(result == S_OK || result == E_INVALIDARG);
    expectAllToMove();
    // Both directions must agree: whoever is listed as a child has to name this rowset as its
    // parent.
    for (const auto& rowset : rowsets)
      for (const auto& listed : itemsOf<IQERowset>(ask(rowset.get(), &IQERowset::get_ChildRowsets).get()))
        ASSERT_EQ(ask(listed.get(), &IQERowset::get_ParentRowset), rowset);
  }
}

TEST_F(RowsetCircles, AreRefusedWithARowsetThatASinkKeptFromGoing) {
  struct ClosingRows final : RowSource {
    QERowsetStateEnum state() override { return QERowsetClosed; }
    void close() override {
      // Emptied before the call, so that a second close does nothing.
      if (onClose) std::exchange(onClose, nullptr)();
    }
    ColumnFields columnFields() override { return {}; }
    Landing move(RowMove) override { return Landing::NoRow; }
    void read(std::size_t, Variant&) override {}
    std::function<void()> onClose;
  };
  auto rows = std::make_unique<ClosingRows>();
  CQERowset* going = nullptr;
  // Runs while the rowset closes its rows, and takes a new reference to it. It reads the pointer
  // only then, so the pointer may be set after this line.
  rows->onClose = [&] { a = ComPtr<CQERowset>(going); };
  going = make<CQERowset>(session->sessionLink(), RowsetDescription{}, std::move(rows)).detach();
  // Gives up the last reference. The rowset begins to go, its rows are closed, and the callback
  // brings it back into a, where it must still know its parents and children.
  going->Release();
  ASSERT_EQ(a->AttachChildRowset(b.get(), nullptr), S_OK);
  EXPECT_EQ(b->AttachChildRowset(a.get(), nullptr), E_INVALIDARG);
}

TEST_F(RowsetCircles, ChildStaysWhileItsParentMoves) {
  ASSERT_EQ(a->AttachChildRowset(b.get(), nullptr), S_OK);
  // The shared data calls this in the middle of a's move. Letting the child go now would change
  // the list that the move may be working on, so the call is refused and the child is still there
  // afterwards.
  data.whileMoving = [&](RowSourceListener*) { EXPECT_EQ(b->put_ParentRowset(nullptr), QE_E_BUSY); };
  EXPECT_EQ(a->MoveFirst(), S_OK);
  EXPECT_EQ(childCount(a), 1);
}

// Each needs a row of the other one first.
TEST_F(RowsetCircles, ParentThatReadsItsOwnChildFails) {
  // The reader takes its rows from a, and a is attached to it as a child by the field that it
  // reads. Whichever of the two moves first comes back to itself through the other, and must fail
  // as busy instead of going round.
  const auto reader = make<CQERowset>(session->sessionLink(), RowsetDescription{},
                                      std::make_unique<RowsetRows>(a, std::vector{field(b.get())}));
  ASSERT_EQ(reader->AttachChildRowset(a.get(), link(field(b.get()), QEEqualLink, field(a.get())).get()), S_OK);
  EXPECT_EQ(reader->MoveFirst(), QE_E_BUSY);
  EXPECT_EQ(a->MoveFirst(), QE_E_BUSY);
}

TEST_F(RowsetHierarchy, ChildOutlivesItsParent) {
  auto parentData = numbers({1, 2});
  auto childData = numbers({1, 2});
  auto parent = rowsetOf(parentData);
  auto child = rowsetOf(childData);
  parent->AttachChildRowset(child.get(), link(field(parent.get()), QEEqualLink, field(child.get())).get());
  EXPECT_EQ(all(child.get()), Values{1});
  EXPECT_EQ(ask(child.get(), &IQERowset::get_ParentRowset), parent);

  // The links refer to fields of both, and yet keep neither.
  parent.reset();
  EXPECT_FALSE(parentData.isOpen);
  ComPtr<IQERowset> none;
  EXPECT_EQ(child->get_ParentRowset(none.put()), E_FAIL);
  EXPECT_EQ(child->Invalidate(), S_OK);
  // The link still asks for a value of the parent that is gone, so the child can't tell its rows
  // and the move fails.
  EXPECT_EQ(child->MoveFirst(), E_UNEXPECTED);
  child.reset();
  EXPECT_FALSE(childData.isOpen);
}

TEST_F(RowsetHierarchy, ParentThatMovesInItsChildsMoveStartsTheChildAnew) {
  auto parentData = numbers({1, 2});
  auto childData = numbers({1, 2});
  const auto parent = rowsetOf(parentData);
  const auto child = rowsetOf(childData);
  parent->AttachChildRowset(child.get(), link(field(parent.get()), QEEqualLink, field(child.get())).get());
  parent->MoveFirst();
  // The child begins its move for the parent's row 1, and the parent goes to row 2 before the
  // child has landed. A result for the old row would be 1; the child has to begin again and end on
  // 2.
  childData.whileMoving = [&](RowSourceListener*) {
    childData.whileMoving = nullptr;
    parent->MoveNext();
  };
  EXPECT_EQ(child->MoveFirst(), S_OK);
  EXPECT_EQ(number(child.get()), 2);
}

TEST_F(RowsetHierarchy, RowsAreHeldToWhatTheSourceLeavesToTheRowset) {
  auto data = numbers({1, 2, 3, 4, 5});
  const auto rowset = rowsetOf(data);
  const auto criteria = make<CQERangeInfoNode>(session->sessionLink());
  criteria->put_Field(field(rowset.get()).get());
  criteria->put_Operator(QESelectIfGreaterThan);
  criteria->put_Value(Variant(2));
  // The rows in memory only pass the conditions on and don't apply them. So it is the rowset that
  // has to leave out 1 and 2.
  data.conditions.criteria = criteria;
  EXPECT_EQ(all(rowset.get()), (Values{3, 4, 5}));

  const auto parameter = make<CQEParameter>(session->sessionLink(), ParameterDescription{}, nullptr);
  const auto values = make<CQEParameterValues>(session->sessionLink());
  values->Add(parameter.get(), Variant(4));
  // The criteria now hold the parameter itself, and its value 4 comes from the list beside them.
  // The same rowset has to take up both changes with its next move to the first row.
  criteria->put_Value(Variant(parameter->unknown()));
  data.conditions.parameterValues = values;
  EXPECT_EQ(all(rowset.get()), Values{5});
  EXPECT_EQ(rowset->MoveLast(), S_OK);
  // Going back from 5, the rowset must pass over 4, 3, 2 and 1, which don't fit, and report that
  // there is no row before it.
  EXPECT_EQ(rowset->MovePrevious(), S_FALSE);
}

}  // namespace
}  // namespace tv
