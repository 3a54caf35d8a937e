/*
 * Moves a rowset over rows held in memory and checks the result of a call, the row it ends on and
 * the events a sink logs meanwhile. The rowset reads through the test's own data, so changing
 * rows, canScroll or isOpen halfway changes what the next call meets. takeLog() also empties the
 * log. A sink's onEvent and the source's whileMoving run inside a move and let a test call back
 * into the rowset before it is done.
 */
#include "engine/rowset/rowset_fixture.h"

namespace tv {
namespace {

struct RowsetMoves : RowsetTest {};

TEST_F(RowsetMoves, EachMoveTellsItsSinksBeforeAndAfter) {
  auto data = numbers({1, 2});
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  // The number behind WillMove tells the kind of move, 0 for the first row and 1 for the next;
  // behind MoveComplete, 0 stands for success and 1 for failure.
  EXPECT_EQ(takeLog(), (Log{"WillMove 0", "MoveComplete 0", "WillMove 1", "MoveComplete 0"}));

  // Running off the end is no failure yet.
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(rowset->MoveNext(), QE_E_PAST_END);
  // Of the two moves since the last look, the one that reached the end was told to the sink; the
  // one refused with QE_E_PAST_END was not.
  EXPECT_EQ(takeLog(), (Log{"WillMove 1", "MoveComplete 0"}));

  data.rows.clear();
  EXPECT_EQ(rowset->MoveFirst(), QE_E_ROWSET_EMPTY);
  EXPECT_EQ(errorText(), u"Unable to move because the rowset is empty.");
  EXPECT_EQ(takeLog(), (Log{"WillMove 0", "MoveComplete 1"}));
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_BOF) && ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(rowset->MoveNext(), QE_E_PAST_END);
  EXPECT_EQ(rowset->MovePrevious(), QE_E_PAST_END);
}

TEST_F(RowsetMoves, GoesBothWaysWhereTheSourceCan) {
  auto data = numbers({1, 2, 3});
  const auto rowset = rowsetOf(data);
  EXPECT_EQ(rowset->MoveLast(), S_OK);
  EXPECT_EQ(number(rowset.get()), 3);
  EXPECT_EQ(rowset->MovePrevious(), S_OK);
  EXPECT_EQ(rowset->MovePrevious(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);
  // From row 1 the step back leaves the rows and answers S_FALSE. A further one fails, but
  // MoveNext then comes to row 1, not to 2.
  EXPECT_EQ(rowset->MovePrevious(), S_FALSE);
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_BOF));
  EXPECT_EQ(rowset->MovePrevious(), QE_E_PAST_END);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);

  // Whether the source can scroll is asked again at a move, not remembered from opening, and a
  // refused move leaves the current row as it was.
  data.canScroll = false;
  EXPECT_EQ(rowset->MoveLast(), QE_E_FORWARD_ONLY);
  EXPECT_EQ(rowset->MovePrevious(), QE_E_FORWARD_ONLY);
  EXPECT_EQ(number(rowset.get()), 1);
}

TEST_F(RowsetMoves, BookmarksLeadBackFromAnywhere) {
  auto data = numbers({1, 2, 3, 4});
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  rowset->MoveFirst();
  rowset->MoveNext();
  Variant bookmark;
  ASSERT_EQ(rowset->get_Bookmark(&bookmark), S_OK);
  while (rowset->MoveNext() == S_OK) continue;
  takeLog();
  // The loop ran off the end, so this has to clear EOF as well as find row 2. The MoveNext after
  // it gives 3, so the position goes on from the bookmark.
  EXPECT_EQ(rowset->put_Bookmark(bookmark), S_OK);
  EXPECT_EQ(takeLog(), (Log{"WillMove 4", "MoveComplete 0"}));
  EXPECT_EQ(number(rowset.get()), 2);
  EXPECT_FALSE(ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(rowset.get()), 3);

  EXPECT_EQ(rowset->put_Bookmark(Variant(u"2")), E_INVALIDARG);
  // Four rows have no ninth. The line before fails for its type: a text is no bookmark, even where
  // it spells a number that would do.
  EXPECT_EQ(rowset->put_Bookmark(Variant(9)), E_INVALIDARG);
  data.canScroll = false;
  EXPECT_EQ(rowset->get_Bookmark(&bookmark), E_NOTIMPL);
  EXPECT_EQ(rowset->put_Bookmark(Variant(1)), E_NOTIMPL);
}

TEST_F(RowsetMoves, AskingForTheStateCarriesAnOpenOn) {
  auto data = numbers({7, 8});
  data.isOpen = false;
  // The source stays opening for two questions: get_State uses up the first, MoveNext the second
  // and fails, and the next get_State finds it open on its first row, 7.
  data.pendingStates = 2;
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State), QERowsetClosed);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State), QERowsetOpening);
  EXPECT_EQ(rowset->MoveNext(), E_FAIL);  // asks, too
  takeLog();
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State, QERowsetClosed), QERowsetOpen);
  EXPECT_EQ(takeLog(), Log());
  EXPECT_EQ(number(rowset.get()), 7);

  data.isOpen = false;
  data.pendingStates = 1;
  data.openFailure.emplace(QE_E_QUERY);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  QERowsetStateEnum state = QERowsetOpen;
  EXPECT_EQ(rowset->get_State(&state), S_OK);
  EXPECT_EQ(state, QERowsetOpening);
  EXPECT_EQ(rowset->get_State(&state), QE_E_QUERY);
  EXPECT_EQ(state, QERowsetClosed);
}

// Hosts may do anything in an event, or while their thread waits for a driver.
TEST_F(RowsetMoves, CallsInTheMiddleOfAMoveAreRefused) {
  auto data = numbers({1, 2, 3});
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  rowset->MoveFirst();

  std::vector<HRESULT> results;
  const auto interfere = [&] {
    VARIANT_BOOL isBehind = VARIANT_FALSE;
    results = {rowset->Close(),  rowset->MoveFirst(),    rowset->MoveNext(), rowset->put_Bookmark(Variant(1)),
               rowset->Cancel(), rowset->UseNullRecord()};
    EXPECT_EQ(rowset->get_EOF(&isBehind), S_OK);
    currentRow(rowset.get());
  };
  sink->onEvent = [&](const std::string& event) {
    if (event == "WillMove") interfere();
  };
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(results, std::vector<HRESULT>(6, QE_E_BUSY));
  EXPECT_EQ(number(rowset.get()), 2);

  // Emptied so that the refusals of the first round cannot pass for those of the second, which
  // come while the source moves and not from a sink.
  results.clear();
  sink->onEvent = nullptr;
  data.whileMoving = [&](RowSourceListener*) { interfere(); };
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(results, std::vector<HRESULT>(6, QE_E_BUSY));
  data.whileMoving = nullptr;
  EXPECT_EQ(number(rowset.get()), 3);

  // Once the move is done, a sink may go on by itself.
  sink->onEvent = [&](const std::string& event) {
    if (event == "MoveComplete") rowset->Close();
  };
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State), QERowsetClosed);
}

TEST_F(RowsetMoves, InvalidatedInTheMiddleOfAMoveItStartsAnew) {
  auto data = numbers({1, 2, 3});
  const auto rowset = rowsetOf(data);
  for (const HRESULT result : {S_OK, E_FAIL}) {
    rowset->MoveFirst();
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    data.whileMoving = [&](RowSourceListener*) {
      EXPECT_EQ(rowset->MoveNext(), QE_E_BUSY);
      EXPECT_EQ(rowset->Invalidate(), S_OK);
      if (FAILED(result)) throw QEException(result);
    };
    EXPECT_EQ(rowset->MoveNext(), result);
    data.whileMoving = nullptr;
    // The move set out from row 2 and would have reached 3. After Invalidate, which is accepted
    // where MoveNext is busy, reading begins at row 1 again, whether the source finished or threw.
    EXPECT_EQ(number(rowset.get()), 1);
  }
}

TEST_F(RowsetMoves, SinksMayAskWhileTheSourceTells) {
  auto data = numbers({1, 2});
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  rowset->MoveFirst();
  data.whileMoving = [](RowSourceListener* listener) { listener->willClose(); };
  sink->onEvent = [&](const std::string& event) {
    if (event != "WillClose") return;
    std::int32_t count = 0;
    EXPECT_EQ(rowset->get_RowCount(&count), S_OK);
    // The move to row 2 is under way, yet a sink still reads row 1 and an open state; closing has
    // to wait.
    EXPECT_EQ(number(rowset.get()), 1);
    EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State, QERowsetClosed), QERowsetOpen);
    EXPECT_EQ(rowset->Close(), QE_E_BUSY);
  };
  takeLog();
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(takeLog(), (Log{"WillMove 1", "WillClose", "MoveComplete 0"}));
}

TEST_F(RowsetMoves, ManyRowsComeAtOnce) {
  auto data = numbers({1, 2, 3, 4, 5});
  MemoryRows rows(data);
  std::vector<Variant> values;
  const std::size_t column = 0;
  rows.move(RowMove::First);
  // Reading starts behind the current row, so the first call brings 2, 3 and 4 and the second
  // finds just 5. Both append to values, which makes four.
  EXPECT_EQ(rows.readRows({&column, 1}, 3, values), 3U);
  EXPECT_EQ(rows.readRows({&column, 1}, 3, values), 1U);
  ASSERT_EQ(values.size(), 4U);
  EXPECT_EQ(VariantGetInt32(values.front()), 2);
  EXPECT_EQ(VariantGetInt32(values.back()), 5);
}

TEST_F(RowsetMoves, ClosedRowsetOnlyOpensAgain) {
  auto data = numbers({1, 2});
  const auto rowset = rowsetOf(data);
  rowset->MoveFirst();
  EXPECT_EQ(rowset->Close(), S_OK);
  VARIANT_BOOL flag = VARIANT_FALSE;
  Variant value;
  // Close stands in the list too: closing a second time fails as the moves do, with the same text.
  for (const HRESULT result :
       {column(rowset.get(), 0)->get_Value(&value), rowset->MoveNext(), rowset->MovePrevious(), rowset->MoveLast(),
        rowset->get_EOF(&flag), rowset->get_BOF(&flag), rowset->get_Bookmark(&value), rowset->put_Bookmark(Variant(1)),
        rowset->Cancel(), rowset->Close()}) {
    EXPECT_EQ(result, E_FAIL);
    EXPECT_EQ(errorText(), u"This operation is not valid for a closed rowset.");
  }
}

}  // namespace
}  // namespace tv
