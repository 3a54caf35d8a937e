/*
 * Checks which rows a joined rowset shows for a parent and its children, in which order, and what
 * its moves return at the ends and after failures. Tables of keys and names in memory become
 * rowsets, attach() links a child to its parent by their first columns, and joined() makes one
 * flat rowset of the tree. all() then walks it and turns each row into a text such as "p1 c1", so
 * that a whole result is compared at once. The rowsets read the data they were made from and count
 * their moves in it, so the data must outlive them.
 */
#include "rowset/joining/joined_rows.h"

#include <tvplatform/text.h>

#include "criteria/cqe_link_node.h"
#include "engine/rowset/rowset_fixture.h"
#include "rowset/keeping/arranged_rows.h"

namespace tv {
namespace {

using Rows = std::vector<std::string>;

struct JoinedRowset : RowsetTest {
  // Rows of a key and a name. A key of 0 is a null.
  static MemoryRows::Data rowsNamed(std::vector<std::pair<int, const char16_t*>> rows) {
    MemoryRows::Data data{.fields = {{.name = u"Key", .type = QEInt32sValue}, {.name = u"Name", .type = QEStringValue}},
                          .rows = {}};
    for (const auto& [key, name] : rows) data.rows.push_back({key ? Variant(key) : Variant(), Variant(name)});
    return data;
  }
  // Without isLinked the child gets no link node at all, so its rows go with any row of the
  // parent, whatever their keys are. The order of the calls matters: the columns of children
  // attached earlier come first in a joined row.
  void attach(const ComPtr<CQERowset>& parent, const ComPtr<CQERowset>& child, bool isOuter = false,
              bool isLinked = true) {
    const auto keyOf = [](const ComPtr<CQERowset>& rowset) {
      return ask(column(rowset.get(), 0).get(), &IQERowsetColumn::get_Field);
    };
    const auto link = make<CQELinkNode>(session->sessionLink());
    link->put_LinkOperator(QEEqualLink);
    link->put_FromField(keyOf(parent).get());
    link->put_ToField(keyOf(child).get());
    child->put_DoOuterJoinWithParent(isOuter ? VARIANT_TRUE : VARIANT_FALSE);
    // A failed ASSERT_EQ leaves just this method, not the test that called it, so the test goes on
    // with a child that isn't attached.
    ASSERT_EQ(parent->AttachChildRowset(child.get(), isLinked ? link.get() : nullptr), S_OK);
  }
  ComPtr<IQERowset> joined(const ComPtr<CQERowset>& root) {
    return makeJoinedRowset(ComPtr<IQERowset>(root.get()), session->sessionLink(), false, {});
  }
  // The names in each row, with a minus sign for nulls.
  static std::string names(IQERowset* rowset) {
    std::string names;
    const Texts row = currentRow(rowset);
    // A row holds a key and a name for each joined rowset in turn. Starting at 1 and going on by
    // two picks the names: 1, p, 1, a1 becomes "p a1".
    for (std::size_t i = 1; i < row.size(); i += 2) names += (names.empty() ? "" : " ") + toUtf8(row[i]);
    return names;
  }
  static Rows all(IQERowset* rowset) {
    Rows rows;
    HRESULT moved = rowset->MoveFirst();
    for (; moved == S_OK; moved = rowset->MoveNext()) rows.push_back(names(rowset));
    // The end of the rows gives S_FALSE, and a rowset without rows gives QE_E_ROWSET_EMPTY. Any
    // other result adds "failed" after the rows read so far, so that a failure can't pass for an
    // end.
    if (moved != S_FALSE && moved != QE_E_ROWSET_EMPTY) rows.push_back("failed");
    return rows;
  }
};

// One parent row with two children under each order. Combinations pair every a with every b, and a
// turns faster. At once, the rows of a and b stand side by side, and the shorter child is filled
// up with nulls or, in the backward compatible order, keeps its row: b1 stands beside a2 too. One
// at a time, the rows of a come before those of b, with nulls for the other child. When both
// children are empty, an outer join still shows the parent.
TEST_F(JoinedRowset, CombinesChildrenAsTheirParentSays) {
  constexpr auto combinations = QEChildLookup_AllCombinations;
  constexpr auto atOnce = QEChildLookup_AllAtOnce;
  constexpr auto repeating = QEChildLookup_AllAtOnce_BackwardCompatible;
  constexpr auto oneAtATime = QEChildLookup_OneAtATime;
  const std::vector<std::pair<int, const char16_t*>> a = {{1, u"a1"}, {1, u"a2"}}, b = {{1, u"b1"}, {1, u"b2"}},
                                                     b1 = {{1, u"b1"}}, none;
  const struct {
    QEChildLookupOrderEnum order;
    std::vector<std::pair<int, const char16_t*>> a, b;
    bool isOuter;  // both
    Rows rows;
  } cases[] = {
      {combinations, a, b, false, {"p a1 b1", "p a2 b1", "p a1 b2", "p a2 b2"}},
      {combinations, a, none, false, {}},
      {combinations, a, none, true, {"p a1 -", "p a2 -"}},
      {combinations, none, none, true, {"p - -"}},
      {atOnce, a, b, false, {"p a1 b1", "p a2 b2"}},
      {atOnce, a, b1, false, {"p a1 b1", "p a2 -"}},
      {atOnce, a, none, false, {"p a1 -", "p a2 -"}},
      {atOnce, none, none, false, {}},
      {atOnce, none, none, true, {"p - -"}},
      {repeating, a, b1, false, {"p a1 b1", "p a2 b1"}},
      {repeating, a, b, false, {"p a1 b1", "p a2 b2"}},
      {oneAtATime, a, b, false, {"p a1 -", "p a2 -", "p - b1", "p - b2"}},
      {oneAtATime, none, b, false, {"p - b1", "p - b2"}},
      {oneAtATime, none, none, false, {}},
      {oneAtATime, none, none, true, {"p - -"}},
  };
  for (const auto& test : cases) {
    auto parentData = rowsNamed({{1, u"p"}});
    auto aData = rowsNamed(test.a);
    auto bData = rowsNamed(test.b);
    const auto parent = rowsetOf(parentData);
    attach(parent, rowsetOf(aData), test.isOuter);
    attach(parent, rowsetOf(bData), test.isOuter);
    parent->put_ChildLookupOrder(test.order);
    const auto rowset = joined(parent);
    EXPECT_EQ(all(rowset.get()), test.rows) << "order " << test.order;
    // The second walk starts from the state that the first one left at its end, so MoveFirst must
    // reset the children as well as the parent.
    EXPECT_EQ(all(rowset.get()), test.rows) << "again, order " << test.order;
  }
}

// A null key equals nothing, not even the null key of the child. The child's rows are in another
// order than the parent's, so the result shows that the parent's order counts: c3 is the child's
// first row but comes last.
TEST_F(JoinedRowset, LeavesOutParentsThatLackARow) {
  for (const bool isOuter : {false, true}) {
    auto parentData = rowsNamed({{1, u"p1"}, {2, u"p2"}, {0, u"null"}, {3, u"p3"}});
    auto childData = rowsNamed({{3, u"c3"}, {1, u"c1"}, {0, u"null"}});
    const auto parent = rowsetOf(parentData);
    attach(parent, rowsetOf(childData), isOuter);
    const Rows expected = isOuter ? Rows{"p1 c1", "p2 -", "null -", "p3 c3"} : Rows{"p1 c1", "p3 c3"};
    EXPECT_EQ(all(joined(parent).get()), expected);
  }
}

// With two linked children the first one turns faster, but a child without a link turns faster
// than a linked one even when it is attached later. Below a child, the grandchild turns fastest:
// a1 stays while d1 and d2 pass.
TEST_F(JoinedRowset, TurnsUnlinkedChildrenFasterAndTheDeepestFastest) {
  auto parentData = rowsNamed({{1, u"p"}});
  auto aData = rowsNamed({{1, u"a1"}, {1, u"a2"}});
  auto uData = rowsNamed({{7, u"u1"}, {8, u"u2"}});
  auto parent = rowsetOf(parentData);
  attach(parent, rowsetOf(aData));
  attach(parent, rowsetOf(uData), false, false);
  EXPECT_EQ(all(joined(parent).get()), (Rows{"p a1 u1", "p a1 u2", "p a2 u1", "p a2 u2"}));

  auto topData = rowsNamed({{1, u"p"}});
  auto middleData = rowsNamed({{1, u"a1"}, {1, u"a2"}});
  auto deepData = rowsNamed({{1, u"d1"}, {1, u"d2"}});
  parent = rowsetOf(topData);
  const auto middle = rowsetOf(middleData);
  attach(parent, middle);
  // The deepest rowset is linked to the middle one and not to the top, so its rows start again for
  // each row of the middle.
  attach(middle, rowsetOf(deepData));
  EXPECT_EQ(all(joined(parent).get()), (Rows{"p a1 d1", "p a1 d2", "p a2 d1", "p a2 d2"}));
}

TEST_F(JoinedRowset, TellsOfItsEndsAndGoesForwardOnly) {
  auto parentData = rowsNamed({{1, u"p"}});
  auto childData = rowsNamed({{1, u"c"}});
  auto parent = rowsetOf(parentData, u"Parents");
  attach(parent, rowsetOf(childData));
  auto rowset = joined(parent);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_Name), u"Parents");
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  // The move that leaves the last row succeeds with S_FALSE and still sends both events. Only the
  // next one is an error, QE_E_PAST_END.
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
  EXPECT_EQ(takeLog(), (Log{"WillMove 0", "MoveComplete 0", "WillMove 1", "MoveComplete 0"}));
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(rowset->MoveNext(), QE_E_PAST_END);
  for (const auto move : {&IQERowset::MoveLast, &IQERowset::MovePrevious}) {
    EXPECT_EQ((rowset.get()->*move)(), QE_E_FORWARD_ONLY);
    EXPECT_EQ(errorText(), u"This rowset does not support moving to the previous or last row.");
  }
  Variant bookmark;
  EXPECT_EQ(rowset->get_Bookmark(&bookmark), E_NOTIMPL);
  EXPECT_EQ(rowset->Close(), S_OK);
  // Closing works once. The second call fails with a text of its own, so callers must not close
  // twice.
  EXPECT_EQ(rowset->Close(), E_FAIL);
  EXPECT_EQ(errorText(), u"This operation is not valid for a closed rowset.");

  // The parent has a row, but its key 1 meets only a 2. As this is no outer join, no joined row is
  // left, and the rowset counts as empty although its parent isn't.
  auto lonely = rowsNamed({{1, u"p"}});
  auto strangers = rowsNamed({{2, u"s"}});
  parent = rowsetOf(lonely);
  attach(parent, rowsetOf(strangers));
  rowset = joined(parent);
  EXPECT_EQ(rowset->MoveFirst(), static_cast<HRESULT>(0x80049010));
  EXPECT_EQ(errorText(), u"Unable to move because the rowset is empty.");
}

// Cancel must leave the rowset on its current row with the same values, and the next MoveNext must
// go on from there. The sorted case puts ArrangedRows on top of the joined rowset, so there the
// row comes through both.
TEST_F(JoinedRowset, GoesOnAfterACancelWhetherSortedOrNot) {
  for (const bool isSorted : {false, true}) {
    auto parentData = rowsNamed({{2, u"q"}, {1, u"p"}});
    auto childData = rowsNamed({{1, u"c"}, {2, u"d"}});
    const auto parent = rowsetOf(parentData);
    attach(parent, rowsetOf(childData));
    auto rowset = engineObject<CQERowset>(joined(parent).get());
    if (isSorted) {
      RowArrangement arrangement;
      // Sorts upwards, which turns the parent's order of 2, 1 into 1, 2, so "p c" comes before "q
      // d".
      arrangement.order.push_back({field(rowset.get()), true});
      rowset = make<CQERowset>(session->sessionLink(), RowsetDescription{},
                               std::make_unique<ArrangedRows>(rowset, arrangement, false));
    }
    Rows rows;
    for (HRESULT moved = rowset->MoveFirst(); moved == S_OK; moved = rowset->MoveNext()) {
      const std::string row = names(rowset.get());
      EXPECT_EQ(rowset->Cancel(), S_OK);
      rows.push_back(names(rowset.get()));
      EXPECT_EQ(rows.back(), row);
    }
    EXPECT_EQ(rows, isSorted ? (Rows{"p c", "q d"}) : (Rows{"q d", "p c"}));
  }
}

// Lets each of the child's moves fail in turn. In an outer join a failure that was taken for the
// end of the child's rows would show as "p2 -", a row that looks right but is wrong.
TEST_F(JoinedRowset, FailureOfAChildIsNoEndOfItsRows) {
  for (const bool isOuter : {false, true}) {
    for (int failing = 1; failing <= 13; ++failing) {
      auto parentData = rowsNamed({{1, u"p1"}, {2, u"p2"}, {3, u"p3"}});
      auto childData = rowsNamed({{1, u"c1"}, {2, u"c2"}, {3, u"c3"}});
      childData.whileMoving = [&](RowSourceListener*) {
        if (childData.moves == failing) throw QEException(E_FAIL);
      };
      const auto parent = rowsetOf(parentData);
      attach(parent, rowsetOf(childData), isOuter);
      // Each parent's row takes four moves: through three rows and to their end.
      Rows expected{"p1 c1", "p2 c2", "p3 c3"};
      if (failing <= 12) {
        // The child is read from its start for each parent's row, so p1 takes the moves 1 to 4, p2
        // 5 to 8 and p3 9 to 12. The matches come with the moves 1, 6 and 11. If move 6 fails,
        // just p1 has been shown; if move 7 fails, p2 has been shown too. Move 13 doesn't happen,
        // so that run has no failure.
        expected.resize(static_cast<std::size_t>(failing <= 1 ? 0 : failing <= 6 ? 1 : failing <= 11 ? 2 : 3));
        expected.push_back("failed");
      }
      EXPECT_EQ(all(joined(parent).get()), expected) << "move " << failing;
    }
  }
}

TEST_F(JoinedRowset, FailedMoveToItsFirstRowIsNoEndOfThem) {
  auto parentData = rowsNamed({{1, u"p1"}, {2, u"p2"}});
  auto childData = rowsNamed({{1, u"c1"}, {2, u"c2"}});
  const auto parent = rowsetOf(parentData);
  attach(parent, rowsetOf(childData));
  const auto rowset = joined(parent);
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  parentData.whileMoving = [](RowSourceListener*) { throw QEException(QE_E_FORWARD_ONLY); };
  EXPECT_EQ(rowset->MoveFirst(), QE_E_FORWARD_ONLY);
  // After a failed MoveFirst the rowset stands before its first row, so MoveNext tries that first
  // move again and meets the same error instead of reporting an end.
  EXPECT_EQ(rowset->MoveNext(), QE_E_FORWARD_ONLY);
  parentData.whileMoving = nullptr;
  // Once the parent can move again, MoveNext gives the first row. Going on to p2 would skip a row
  // that nobody has seen.
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(names(rowset.get()), "p1 c1");
}

TEST_F(JoinedRowset, IsSortedAgainAfterAFailure) {
  auto data = rowsNamed({{2, u"second"}, {3, u"third"}, {1, u"first"}});
  const auto unsorted = rowsetOf(data);
  RowArrangement arrangement;
  arrangement.order = {{ask(column(unsorted.get(), 0).get(), &IQERowsetColumn::get_Field), true}};
  const auto rowset = make<CQERowset>(session->sessionLink(), RowsetDescription{},
                                      std::make_unique<ArrangedRows>(unsorted, arrangement, false));
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  int moves = 0;
  data.whileMoving = [&](RowSourceListener*) {
    // Fails once, after one row has been read again. The counter is local and starts when the hook
    // is set, so the moves of the first sorting don't count.
    if (++moves == 2) throw QEException(E_FAIL);
  };
  EXPECT_EQ(rowset->MoveFirst(), E_FAIL);
  // The rows must be read and sorted anew here. The part that was read before the failure holds
  // just "second", and showing it would lose "first".
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(names(rowset.get()), "first");
}

// Two children must not get out of step. When b fails for p2, a has already two rows for it, and
// "a2 too" must not appear beside a row of b that belongs to another parent.
TEST_F(JoinedRowset, ShowsNoRowsThatDontGoTogetherAfterAFailure) {
  auto parentData = rowsNamed({{1, u"p1"}, {2, u"p2"}, {3, u"p3"}});
  auto aData = rowsNamed({{1, u"a1"}, {2, u"a2"}, {2, u"a2 too"}, {3, u"a3"}});
  auto bData = rowsNamed({{1, u"b1"}, {2, u"b2"}, {3, u"b3"}});
  bData.whileMoving = [&](RowSourceListener*) {
    if (bData.moves == 6) throw QEException(E_FAIL);  // between b1 and b2, for p2
  };
  const auto parent = rowsetOf(parentData);
  attach(parent, rowsetOf(aData));
  attach(parent, rowsetOf(bData));
  const auto rowset = joined(parent);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(names(rowset.get()), "p1 a1 b1");
  EXPECT_TRUE(FAILED(rowset->MoveNext()));
  // After the failure there is no current row, so every column is null rather than a mixture of
  // old and new values.
  EXPECT_EQ(names(rowset.get()), "- - -");
  // The next move leaves p2 with its remaining rows and goes on to p3, where both children are
  // read from their start.
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(names(rowset.get()), "p3 a3 b3");
}

}  // namespace
}  // namespace tv
