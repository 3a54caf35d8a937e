/*
 * Checks rowsets whose rows come from a database driver, from the first execution to the last
 * release. A CQERowset passes the host's moves to DriverRows, which executes the prepared query,
 * binds its fields and reads records from a scripted driver; the script can fail, delay or forget
 * at a chosen step and logs each call. The tests compare what the host sees with those calls and
 * with the events of a sink. After each test the fixture balances what the driver handed out
 * against what it got back.
 */
#include "rowset/driver/driver_rows.h"

#include <set>

#include "core/value_conversion.h"
#include "engine/rowset/rowset_fixture.h"
#include "host_buffers.h"
#include "query/prepare_query.h"
#include "query/query_parts.h"
#include "session/tables/cqe_parameter.h"

namespace tv {
namespace {

// Orders has Ids 1 to 3, a null Note in the second row and a null Name in the third, so a mixed-up
// row or column is noticed. Empty has a field but no rows.
struct DriverRowsTest : RowsetTest {
  explicit DriverRowsTest(const std::vector<std::string>& missingExports = {}) : RowsetTest(missingExports) {
    driver->tables = {{u"Orders",
                       {{u"Id", QEInt32sValue}, {u"Note", QEMemoValue}, {u"Name", QEStringValue, 20}},
                       {{Variant(1), Variant(u"first"), Variant(u"Ada")},
                        {Variant(2), Variant(), Variant(u"Bob")},
                        {Variant(3), Variant(u"third"), Variant()}}},
                      {u"Empty", {{u"Id", QEInt32sValue}}}};
    driver->info[DbInfo_CanExecuteCommand] = 1;
    reopen();
    // Opening the connection has called the driver already. The counts of the tests and of
    // TearDown start here.
    driver->forgetCalls();
  }

  // Whatever happened, the driver has everything back.
  void TearDown() override {
    connection->Close();
    // Only a binding that succeeded has to be freed, and likewise only an execution that gave a
    // rowset has to be closed. A test that makes calls fail, or forgets calls while a rowset is
    // open, must keep the two corrections below in step.
    EXPECT_EQ(driver->countCalls("DbBindToFieldEx") - failedBindings, driver->countCalls("DbFreeFieldBinding"));
    EXPECT_EQ(driver->countCalls("DbGetBookmark"), driver->countCalls("DbFreeBookmark"));
    EXPECT_EQ(executions() - unfinishedExecutions, driver->countCalls("DbCloseRowset"));
    EXPECT_EQ(driver.handedOutResults(), 0);
  }
  std::ptrdiff_t executions() const {
    return driver->countCalls("DbExecuteQueryEx") + driver->countCalls("DbExecuteQuery");  // the driver has one of them
  }

  // Only puts the objects together. The driver hears nothing of the query before the first move.
  ComPtr<CQERowset> rowsetOf(PreparedQuery query, bool forSchemaOnly = false) {
    return make<CQERowset>(
        session->sessionLink(), RowsetDescription{.connection = connection},
        std::make_unique<DriverRows>(engineObject<CQEConnection>(connection.get()), std::move(query), forSchemaOnly));
  }
  // The text decides whether the command may be repeated: one that starts with SELECT may run
  // again, while the plain name of a table, as some tests pass it, counts as a command that may
  // write.
  ComPtr<CQERowset> command(const char16_t* text = u"SELECT Orders", bool forSchemaOnly = false) {
    PreparedQuery query;
    query.type = QueryType_CommandText;
    query.commandText = text;
    return rowsetOf(std::move(query), forSchemaOnly);
  }
  // Of all fields of the table.
  ComPtr<CQERowset> query(const ComPtr<IQERangeInfoNode>& criteria = nullptr) {
    // The parts belong to the fixture and collect the fields with each call, so a test calls this
    // once.
    parts.type = QueryType_Tables;
    parts.rangeInfo = criteria;
    for (const auto& field : itemsOf<IQEField>(ask(orders().get(), &IQETable::get_Fields).get()))
      parts.requiredFields->addObject(field.get());
    return rowsetOf(PrepareQuery(parts, session->session()));
  }
  ComPtr<IQETable> orders() { return table(u"Orders"); }

  // The first column of the rows that a host sees on its way to the end.
  static std::vector<std::int32_t> read(IQERowset* rowset) {
    std::vector<std::int32_t> numbers;
    // Stops at the first result that isn't S_OK. The end gives S_FALSE, but a failure ends the
    // list as well and makes it too short.
    for (HRESULT result = rowset->MoveFirst(); result == S_OK; result = rowset->MoveNext())
      numbers.push_back(number(rowset));
    return numbers;
  }
  static std::vector<std::int32_t> readBackwards(IQERowset* rowset) {
    std::vector<std::int32_t> numbers;
    for (HRESULT result = rowset->MoveLast(); result == S_OK; result = rowset->MovePrevious())
      numbers.push_back(number(rowset));
    return numbers;
  }
  static QERowsetStateEnum stateOf(IQERowset* rowset) { return ask(rowset, &IQERowset::get_State, QERowsetClosed); }

  static constexpr auto all = {1, 2, 3};
  QueryParts parts{session->sessionLink()};
  // Counted by the tests themselves, because the log of the driver holds failed calls too.
  int failedBindings = 0;
  int unfinishedExecutions = 0;  // that failed, or that the driver was asked about again
};

using Numbers = std::vector<std::int32_t>;

// ---- Opening ----

TEST_F(DriverRowsTest, RunsItsQueryWithTheFirstMove) {
  for (const auto& rowset : {command(), query()}) {
    driver->forgetCalls();
    EXPECT_EQ(stateOf(rowset.get()), QERowsetClosed);
    EXPECT_TRUE(driver->calls().empty());
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
    // The rowset is on its first row already, so the second MoveFirst neither reads nor executes.
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
    EXPECT_EQ(driver->countCalls("DbReadRecord"), 1);
    EXPECT_EQ(executions(), 1);
    EXPECT_EQ(currentRow(rowset.get()), (Texts{u"1", u"first", u"Ada"}));
    EXPECT_EQ(read(rowset.get()), Numbers(all));
    // Closed before the next round forgets the calls. Otherwise the close would be counted at the
    // end without its execution.
    rowset->Close();
    EXPECT_EQ(stateOf(rowset.get()), QERowsetClosed);
  }
}

TEST_F(DriverRowsTest, GoesBackToTheFirstRowOfACommandWithoutRunningItAgain) {
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(read(rowset.get()), Numbers(all));
  takeLog();
  EXPECT_EQ(read(rowset.get()), Numbers(all));
  // One MoveFirst and three MoveNext, the last of them onto the end, with two events each: 4 * 2 =
  // 8. Another execution would add events of closing and opening.
  EXPECT_EQ(takeLog().size(), 8u);  // of moves alone
  EXPECT_EQ(readBackwards(rowset.get()), Numbers({3, 2, 1}));
  EXPECT_EQ(read(rowset.get()), Numbers(all));
  EXPECT_EQ(executions(), 1);
}

TEST_F(DriverRowsTest, RunsTheQueryAgainWhereItCantGoBack) {
  const auto expectNewExecution = [&](const ComPtr<CQERowset>& rowset) {
    const auto sink = listenTo(rowset.get());
    ASSERT_EQ(rowset->MoveFirst(), S_OK);
    ASSERT_EQ(rowset->MoveNext(), S_OK);
    for (int i = 1; i < 3; ++i) {
      takeLog();
      driver->forgetCalls();
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      // The old rowset closes and the new one opens within a single move, so a sink sees both
      // between WillMove and MoveComplete.
      EXPECT_EQ(takeLog(), (Log{"WillMove 0", "WillClose", "Closed 0", "OpenComplete 0", "MoveComplete 0"}));
      EXPECT_EQ(executions(), 1);
      EXPECT_EQ(number(rowset.get()), 1);
      rowset->MoveNext();
    }
    driver->forgetCalls();
    unfinishedExecutions = -1;  // the latest one is still open
  };
  expectNewExecution(query());
  // A query on tables has just run again although the driver could go back. A command of the host
  // does so only when the driver can't.
  driver->canGoBack = false;
  const auto rowset = command();
  expectNewExecution(rowset);
  // The last row can't be reached either by a driver that only goes forward, and running the query
  // again wouldn't help.
  EXPECT_EQ(rowset->MoveLast(), QE_E_FORWARD_ONLY);
  rowset->Close();
  // The rounds above forgot executions and bindings whose releases were counted later. With
  // everything closed, an empty log balances again.
  driver->forgetCalls();
  unfinishedExecutions = 0;
}

TEST_F(DriverRowsTest, NeverRepeatsWhatMayWrite) {
  // This text doesn't start with SELECT, so a second execution might write a second time.
  const auto rowset = command(u"Orders");
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  ASSERT_EQ(rowset->MoveNext(), S_OK);
  // Going back within the open rowset is allowed, since it executes nothing.
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  driver->canGoBack = false;
  EXPECT_EQ(rowset->MoveFirst(), QE_E_FORWARD_ONLY);
  // The refused move leaves the second row in place, and the next one goes on to the third.
  EXPECT_EQ(number(rowset.get()), 2);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(rowset.get()), 3);
  EXPECT_EQ(executions(), 1);
}

TEST_F(DriverRowsTest, KnowsAnEmptyRowset) {
  const auto rowset = command(u"Empty");
  EXPECT_EQ(rowset->MoveFirst(), QE_E_ROWSET_EMPTY);
  EXPECT_EQ(rowset->MoveLast(), QE_E_ROWSET_EMPTY);
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_BOF));
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  // One attempt to read has shown that there are no rows, and both moves answer from it.
  EXPECT_EQ(driver->countCalls("DbReadRecord"), 1);
  EXPECT_EQ(rowset->Cancel(), S_OK);
  VARIANT_BOOL isBehind = VARIANT_FALSE;
  // After the cancel there is no open rowset that could have an end.
  EXPECT_EQ(rowset->get_EOF(&isBehind), E_FAIL);
}

TEST_F(DriverRowsTest, FinishesAnAsynchronousOpenWhenItsStateIsAskedFor) {
  driver->pendingExecutions = 2;
  // The driver is asked three times: twice it is still busy and the third time it gives the
  // rowset. That makes 3 - 2 = 1 to close.
  unfinishedExecutions = 2;
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  // The move succeeds while there is no row yet. Each question for the state then asks the driver
  // once more, and the one that finds it ready also sends OpenComplete.
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(stateOf(rowset.get()), QERowsetOpening);
  EXPECT_EQ(takeLog(), (Log{"WillMove 0", "MoveComplete 0"}));
  EXPECT_EQ(stateOf(rowset.get()), QERowsetOpen);
  EXPECT_EQ(takeLog(), Log{"OpenComplete 0"});
  // The first row is read as part of finishing the open, to make good the move that came too
  // early.
  EXPECT_EQ(driver->countCalls("DbReadRecord"), 1);
  EXPECT_EQ(read(rowset.get()), Numbers(all));
}

TEST_F(DriverRowsTest, TellsOfAnAsynchronousOpenThatFails) {
  driver->pendingExecutions = 1;
  // The first execution is pending and the second fails. Only the third, after the failure is
  // cleared, leaves something to close.
  unfinishedExecutions = 2;
  driver->failures.insert({"execution", DriverError(1000, u"Out of order.")});
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  takeLog();
  QERowsetStateEnum state = QERowsetOpen;
  // The question for the state is what finishes the open, so it is also what returns the failure.
  // The state itself is still written, as closed.
  EXPECT_TRUE(FAILED(rowset->get_State(&state)));
  EXPECT_EQ(state, QERowsetClosed);
  EXPECT_EQ(takeLog(), Log{"OpenComplete 1"});
  // The failure is told once. From then on the rowset is simply closed and can be opened again.
  EXPECT_EQ(rowset->get_State(&state), S_OK);
  driver->failures.clear();
  driver->pendingExecutions = 0;
  EXPECT_EQ(read(rowset.get()), Numbers(all));
}

TEST_F(DriverRowsTest, ClosesWhileItOpens) {
  driver->pendingExecutions = 5;
  const auto rowset = command();
  const auto other = command();
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(rowset->Close(), S_OK);
  EXPECT_EQ(other->MoveFirst(), S_OK);
  EXPECT_EQ(other->Cancel(), S_OK);
  EXPECT_EQ(stateOf(rowset.get()), QERowsetClosed);
  EXPECT_EQ(stateOf(other.get()), QERowsetClosed);
  // Both rowsets go back to the driver once each, however often it was asked while they opened.
  unfinishedExecutions = static_cast<int>(executions()) - 2;
}

// Without the newer export the engine has to use DbExecuteQuery, so the tests on this fixture go
// through that path.
struct OldDriverRows : DriverRowsTest {
  OldDriverRows() : DriverRowsTest({"DbExecuteQueryEx"}) {}
};

// A driver may go on with what it got at first.
TEST_F(OldDriverRows, AsksOnWithTheSameArguments) {
  driver->pendingExecutions = 2;
  unfinishedExecutions = 2;
  const auto rowset = query();
  rowset->MoveFirst();
  // A move during the open asks the driver again. These two and the one in read() make the three
  // executions below.
  rowset->MoveFirst();
  EXPECT_EQ(read(rowset.get()), Numbers(all));
  const auto& arguments = driver->executionArguments;
  ASSERT_EQ(arguments.size(), 3u);
  // Equal arguments at every call, because a busy driver may still use what the first call gave
  // it.
  EXPECT_EQ(arguments[1], arguments[0]);
  EXPECT_EQ(arguments[2], arguments[0]);
}

TEST_F(DriverRowsTest, AFailureAtAnyStepLeavesItReadyForTheNextMove) {
  // The steps in the order in which the first move takes them. Each round lets one fail, so the
  // steps before it have succeeded.
  for (const char* step : {"DbExecuteQueryEx", "DbFetchRowsetFields", "DbBindToFieldEx", "DbReadRecord"}) {
    SCOPED_TRACE(step);
    const bool wasExecuted = step != std::string_view("DbExecuteQueryEx");
    driver->failures.insert({step, DriverError(1000, u"Not now.")});
    const auto rowset = command();
    const auto sink = listenTo(rowset.get());
    EXPECT_TRUE(FAILED(rowset->MoveFirst()));
    // Once the execution has worked the rowset stays open, whichever later step fails, and the
    // next MoveFirst takes up from there.
    EXPECT_EQ(stateOf(rowset.get()), wasExecuted ? QERowsetOpen : QERowsetClosed);
    driver->failures.clear();
    EXPECT_EQ(read(rowset.get()), Numbers(all));
    // A failed execution leaves nothing to close and a failed binding nothing to free, so both are
    // taken out of the sums in TearDown.
    unfinishedExecutions += !wasExecuted;
    failedBindings += step == std::string_view("DbBindToFieldEx");
  }
}

TEST_F(OldDriverRows, FailWhenTheDriverSucceedsWithoutARowset) {
  // The driver reports success but hands out nothing. Success alone must not make the rowset count
  // as open.
  driver->forgets = "rowset";
  for (const auto& rowset : {command(), query(), command(u"SELECT Orders", true)}) {
    EXPECT_TRUE(FAILED(rowset->MoveFirst()));
    EXPECT_NE(errorText().find(u"no rowset"), std::u16string::npos);
    EXPECT_EQ(stateOf(rowset.get()), QERowsetClosed);
    // Each of the three attempts executes once and leaves nothing to close, so both numbers go 1,
    // 2, 3.
    EXPECT_EQ(executions(), ++unfinishedExecutions);
  }
}

TEST_F(DriverRowsTest, FailsWhenTheDriverForgetsTheRowset) {
  driver->forgets = "rowset";
  EXPECT_TRUE(FAILED(command()->MoveFirst()));
  EXPECT_NE(errorText().find(u"no rowset"), std::u16string::npos);
  ++unfinishedExecutions;
}

TEST_F(DriverRowsTest, GoesOnBehindARowThatCantBeRead) {
  // The script counts rows from 0, so this is the row with Id 2.
  driver->tables[0].failures.insert({1, DriverError(1000, u"A bad row.")});
  const auto rowset = command();
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_TRUE(FAILED(rowset->MoveNext()));
  // The failed move has still used up the bad row. Without that the rowset would stay before it
  // for good.
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(rowset.get()), 3);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  // Going back doesn't hide the bad row: it fails again when its turn comes.
  EXPECT_TRUE(FAILED(rowset->MoveNext()));
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);
}

TEST_F(DriverRowsTest, NeverTakesAValueThatCantBeReadForANull) {
  const auto rowset = command();
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);  // from now on it is read with the row
  driver->failures.insert({"DbReadVariantColumnValue", DriverError(1000, u"A bad value.")});
  EXPECT_TRUE(FAILED(rowset->MoveNext()));
  Variant value;
  // Asked twice, because the first failure must not leave an empty value behind that the second
  // look would take for a null.
  for (int look = 0; look < 2; ++look) EXPECT_TRUE(FAILED(column(rowset.get(), 0)->get_Value(&value)));
  driver->failures.clear();
  // The rowset did move to the second row, and its value can be read as soon as the driver gives
  // it.
  EXPECT_EQ(number(rowset.get()), 2);
}

// In blocks of records, where a bad one keeps its place.
TEST_F(DriverRowsTest, GivesAllRowsWhenItGoesForwardOnly) {
  constexpr std::int32_t count = 1000;
  // Two bad rows in succession, some in the middle and the very last one, so that a failure at the
  // end has to be told apart from the end itself.
  constexpr std::int32_t badRows[] = {1, 2, 85, 500, 999};
  auto& table = driver->tables.emplace_back(Script::Table{u"Many", {{u"Id", QEInt32sValue}}});
  for (std::int32_t i = 0; i < count; ++i) table.rows.push_back({Variant(i)});
  for (const std::int32_t row : badRows) table.failures.insert({row, DriverError(1000, u"A bad row.")});
  const auto forwardOnly = [&] {
    PreparedQuery query;
    query.type = QueryType_CommandText;
    query.commandText = u"Many";
    auto rows = std::make_unique<DriverRows>(engineObject<CQEConnection>(connection.get()), std::move(query));
    rows->goForwardOnly();
    return rows;
  };

  const auto rowset =
      make<CQERowset>(session->sessionLink(), RowsetDescription{.connection = connection}, forwardOnly());
  for (int pass = 0; pass < 2; ++pass) {
    HRESULT result = rowset->MoveFirst();
    // A bad row fails in its own place: the move to row 85 fails, and the one after it lands on
    // 86.
    for (std::int32_t row = 0; row < count; ++row, result = rowset->MoveNext()) {
      const bool isBad = std::ranges::find(badRows, row) != std::end(badRows);
      ASSERT_EQ(FAILED(result), isBad) << row;
      if (isBad) continue;
      ASSERT_EQ(number(rowset.get()), row);
    }
    EXPECT_EQ(result, S_FALSE);
  }
  // Refused because of goForwardOnly(), as the driver itself could still go back here.
  EXPECT_EQ(rowset->MovePrevious(), QE_E_FORWARD_ONLY);

  // The same for who takes many rows at once.
  table.failures.clear();
  const auto source = forwardOnly();
  std::vector<Variant> values;
  const std::size_t columns[] = {0};
  ASSERT_EQ(source->move(RowMove::First), Landing::Row);
  ASSERT_EQ(source->move(RowMove::Next), Landing::Row);
  driver->canGoBack = false;
  EXPECT_THROW(source->move(RowMove::First), QEException);  // which loses no row
  // The two moves went over row 0 and failed on none but landed on row 1, whose failure is cleared
  // by now. Reading goes on behind it, with rows 2, 3 and 4.
  EXPECT_EQ(source->readRows(columns, 3, values), 3u);
  // More is asked for than there is. Rows 0 to 4 are gone, so 1000 - 5 = 995 remain.
  EXPECT_EQ(source->readRows(columns, 2 * count, values), count - 5u);
  // Both calls append to the same values: 3 + 995 = 998 of them, where position 0 holds row 2 and
  // position 997 holds row 999.
  for (std::int32_t i = 0; i < std::ssize(values); ++i) ASSERT_EQ(values[i].lVal, i + 2);
}

// So that the keys of many rows are looked up at once.
TEST_F(DriverRowsTest, LooksAheadAtRowsWithLongTexts) {
  constexpr std::size_t count = 200;
  auto& table = driver->tables.emplace_back(Script::Table{u"Many", {{u"Note", QEMemoValue}}});
  table.rows.assign(count, {Variant(u"a note")});
  PreparedQuery query;
  query.type = QueryType_CommandText;
  query.commandText = u"Many";
  DriverRows rows(engineObject<CQEConnection>(connection.get()), std::move(query));
  rows.goForwardOnly();
  ASSERT_EQ(rows.move(RowMove::First), Landing::Row);
  std::vector<Variant> values;
  const std::size_t columns[] = {0};
  // Up to 400 rows are wanted within a second. The row on which move() landed isn't counted, so
  // 200 - 1 = 199 come.
  EXPECT_EQ(rows.readAhead(columns, 2 * count, std::chrono::seconds(1), values).count, count - 1);
}

TEST_F(DriverRowsTest, CountsItsRowsWhileItIsOpen) {
  const auto rowset = command();
  std::int32_t count = -1;
  // There is nothing to count before the first move has run the query.
  EXPECT_EQ(rowset->get_RowCount(&count), E_FAIL);
  rowset->MoveFirst();
  EXPECT_EQ(rowset->get_RowCount(&count), S_OK);
  EXPECT_EQ(count, 3);
  driver->failures.insert({"DbGetNRecords", DriverError(1000, u"Who knows?")});
  // A driver that can't count doesn't make the call fail: the host gets S_OK and 0.
  EXPECT_EQ(rowset->get_RowCount(&count), S_OK);
  EXPECT_EQ(count, 0);
}

// ---- Bookmarks ----

TEST_F(DriverRowsTest, GoesToBookmarksFromEverywhere) {
  const auto rowset = command();
  ASSERT_EQ(rowset->MoveLast(), E_FAIL);  // not before it is open
  ASSERT_EQ(read(rowset.get()), Numbers(all));
  rowset->MoveLast();
  Variant last;
  Variant again;
  EXPECT_EQ(rowset->get_Bookmark(&last), S_OK);
  // Asking again on the same row gives the same number. The driver's own bookmark is fetched once
  // and kept, as the single DbFreeBookmark below shows.
  EXPECT_EQ(rowset->get_Bookmark(&again), S_OK);
  EXPECT_EQ(last.vt, VT_I4);
  EXPECT_EQ(last.lVal, again.lVal);
  driver->forgetCalls();
  EXPECT_EQ(rowset->put_Bookmark(last), S_OK);
  // The rowset is on that row already, so the driver isn't troubled.
  EXPECT_TRUE(driver->calls().empty());

  rowset->MoveNext();
  ASSERT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  // A bookmark leads back from behind the end, and ordinary moves go on from where it landed.
  EXPECT_EQ(rowset->put_Bookmark(last), S_OK);
  EXPECT_FALSE(ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(number(rowset.get()), 3);
  EXPECT_EQ(rowset->MovePrevious(), S_OK);
  EXPECT_EQ(number(rowset.get()), 2);
  rowset->MoveFirst();
  EXPECT_EQ(rowset->put_Bookmark(last), S_OK);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);
  // Only numbers that were given out are accepted: not one too high, not a negative one, and not a
  // text that looks like a number.
  for (const Variant& bad : {Variant(1), Variant(-1), Variant(u"0")})
    EXPECT_EQ(rowset->put_Bookmark(bad), E_INVALIDARG);
  rowset->Close();
  EXPECT_EQ(driver->countCalls("DbFreeBookmark"), 1);
  rowset->MoveFirst();
  // Closing freed the driver's bookmark. The old number must not mean some row of the new
  // execution.
  EXPECT_EQ(rowset->put_Bookmark(last), E_INVALIDARG);
  rowset->Close();
  // The calls forgotten above included the first execution and its bindings, but their releases
  // were logged. Dropping the rest makes both sides equal again.
  driver->forgetCalls();
}

TEST_F(DriverRowsTest, ForgetsItsBookmarksWhenTheQueryRunsAgain) {
  const auto rowset = query();
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  const Variant former = ask(rowset.get(), &IQERowset::get_Bookmark);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(executions(), 2);
  const Variant first = ask(rowset.get(), &IQERowset::get_Bookmark);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  // The number from the first execution is refused even though the second has given out one of its
  // own, so the two can't be mixed up. The row stays the second.
  EXPECT_EQ(rowset->put_Bookmark(former), E_INVALIDARG);
  EXPECT_EQ(number(rowset.get()), 2);
  EXPECT_EQ(rowset->put_Bookmark(first), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);
}

// ---- Rows that the driver should have left out ----

TEST_F(DriverRowsTest, ShowsOnlyRowsThatMeetTheCriteria) {
  ComPtr<IQERangeInfoNode> criteria;
  session->CreateRangeInfoNode(criteria.put());
  criteria->put_NodeType(QERange_FieldRangeNode);
  criteria->put_Field(item<IQEField>(ask(orders().get(), &IQETable::get_Fields), Variant(u"Id")).get());
  criteria->put_Operator(QESelectIfGreaterThan);
  criteria->put_Value(Variant(1));
  bool hasCriteria = false;
  // Notes that the driver was given the criteria. The script returns all three rows regardless, so
  // leaving out Id 1 is the work of the engine.
  driver->onQuery = [&](const DriverQuery& query) { hasCriteria = query.definition->recordSelection; };
  const auto rowset = query(criteria);
  EXPECT_EQ(read(rowset.get()), Numbers({2, 3}));
  EXPECT_TRUE(hasCriteria);
  EXPECT_EQ(readBackwards(rowset.get()), Numbers({3, 2}));
  // A row that couldn't be tested is none the next time either.
  criteria->put_Operator(QESelectIfLike);
  // The test now compares a number by a pattern and can't be made. The second MoveFirst must fail
  // like the first and not show the untested row.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(rowset->MoveFirst(), E_INVALIDARG);
}

TEST_F(DriverRowsTest, BindsLongValuesLastButShowsThemInTheirPlace) {
  std::vector<std::u16string> bound;
  driver->onQuery = [&](const DriverQuery& query) {
    // Only the first query counts; later ones would add the same names again.
    if (!bound.empty()) return;
    for (const DbFieldInfo* field : std::span(query.definition->fields, query.definition->fieldCount))
      bound.emplace_back(textOf(field->name));
  };
  const auto rowset = query();
  rowset->MoveFirst();
  // The driver gets the memo Note behind Name, while the columns of the rowset keep the order of
  // the table. Values must therefore be assigned by column and not by the position of their
  // binding.
  EXPECT_EQ(bound, (Texts{u"Id", u"Name", u"Note"}));
  EXPECT_EQ(columnNames(rowset.get()), (Texts{u"Id", u"Note", u"Name"}));
  EXPECT_EQ(currentRow(rowset.get()), (Texts{u"1", u"first", u"Ada"}));
}

// ---- Reading ahead, and drivers that want their own thread ----

struct DriverKind {
  bool isThreadSafe;
  int poolSize;

  friend void PrintTo(const DriverKind& kind, std::ostream* out) {
    *out << (kind.isThreadSafe ? "thread-safe, " : "on one thread, ") << kind.poolSize << " ahead";
  }
};
// Runs its tests once for each kind of driver. The kind is set while no connection is open, since
// it has to be known when the driver is taken into use.
struct DriverKindTest : DriverRowsTest, testing::WithParamInterface<DriverKind> {
  DriverKindTest() {
    connection->Close();
    driver->isThreadSafe = GetParam().isThreadSafe;
    put(u"Record Pool Size", Variant(GetParam().poolSize));
    connection = secondConnection();  // with a use of the driver that knows it
    open();
    driver->forgetCalls();
  }
};

TEST_P(DriverKindTest, GivesTheSameRows) {
  const std::vector<Texts> rows = {{u"1", u"first", u"Ada"}, {u"2", u"-", u"Bob"}, {u"3", u"third", u"-"}};
  for (const auto& rowset : {command(), query()}) {
    // Several passes, so that starting over is covered too, with rows still read ahead from the
    // pass before.
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(remainingRows(rowset.get()), rows);
    }
    const bool readsAhead = GetParam().poolSize > 0;
    // Reading ahead leaves the driver on a later row than the host, so previous rows and bookmarks
    // are given up. Without it both work.
    EXPECT_EQ(rowset->MovePrevious(), readsAhead ? QE_E_FORWARD_ONLY : S_OK);
    Variant bookmark;
    EXPECT_EQ(rowset->get_Bookmark(&bookmark), readsAhead ? E_NOTIMPL : S_OK);
  }
  std::set<std::thread::id> threads;
  for (const Script::Call& call : driver->calls()) threads.insert(call.thread);
  // A driver that isn't thread-safe gets all its calls on one thread, and that isn't the thread of
  // the host. For a thread-safe one nothing is demanded here.
  if (!GetParam().isThreadSafe) {
    EXPECT_EQ(threads.size(), 1u);
    EXPECT_FALSE(threads.contains(std::this_thread::get_id()));
  }
}

TEST_P(DriverKindTest, TellsOfAFailureBehindTheGoodRows) {
  // The third row. A driver that is read ahead meets it while the host is still on the first, but
  // the failure may show only when the host gets there.
  driver->tables[0].failures.insert({2, DriverError(1000, u"A bad row.")});
  const auto rowset = command();
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(rowset.get()), 2);
  EXPECT_TRUE(FAILED(rowset->MoveNext()));
  driver->tables[0].failures.clear();
  EXPECT_EQ(read(rowset.get()), Numbers(all));
}

TEST_P(DriverKindTest, LetsSinksReadTheRowUntilItCloses) {
  const auto rowset = query();
  const auto sink = listenTo(rowset.get());
  ASSERT_EQ(rowset->MoveFirst(), S_OK);
  ASSERT_EQ(rowset->MoveNext(), S_OK);
  std::vector<Texts> rows;
  sink->onEvent = [&](const std::string& event) {
    // The old row must still be readable at this moment, even if the driver has been read further.
    if (event == "WillClose") rows.push_back(currentRow(rowset.get()));
    if (event == "Closed") currentRow(rowset.get());  // there is none, and nothing of the old one
  };
  EXPECT_EQ(rowset->MoveFirst(), S_OK);  // runs the query again
  EXPECT_EQ(rowset->Close(), S_OK);
  // The first entry comes from running the query again on row 2, the second from the Close on row
  // 1.
  EXPECT_EQ(rows, (std::vector<Texts>{{u"2", u"-", u"Bob"}, {u"1", u"first", u"Ada"}}));
  // The handler refers to rows, which is destroyed before the sink.
  sink->onEvent = {};
}

// Both kinds of threading, each without reading ahead, with a pool smaller than the three rows and
// with one larger.
INSTANTIATE_TEST_SUITE_P(Drivers, DriverKindTest,
                         testing::Values(DriverKind{false, 0}, DriverKind{false, 1}, DriverKind{false, 30},
                                         DriverKind{true, 0}, DriverKind{true, 1}, DriverKind{true, 30}));

// ---- Rowsets that were opened for their columns ----

TEST_F(DriverRowsTest, ClosesWhatWasOpenedForItsColumns) {
  const auto schema = command(u"SELECT Orders", true);
  EXPECT_EQ(schema->MoveFirst(), S_OK);
  EXPECT_EQ(columnNames(schema.get()), (Texts{u"Id", u"Note", u"Name"}));
  // The columns are known after the execution, so the driver's rowset goes back at once and no
  // record is read. The columns remain available.
  EXPECT_EQ(driver->countCalls("DbCloseRowset"), 1);
  EXPECT_EQ(driver->countCalls("DbReadRecord"), 0);

  // Whoever reads rows gets those of that time.
  EXPECT_EQ(read(command().get()), Numbers(all));
  EXPECT_EQ(executions(), 2);
  // The first move that needs a row executes the query again. No row had been taken before, so
  // MoveNext lands on the first.
  EXPECT_EQ(schema->MoveNext(), S_OK);
  EXPECT_EQ(number(schema.get()), 1);
  EXPECT_EQ(executions(), 3);
}

// ---- Buffers of the host ----

struct ClientBuffers : DriverRowsTest {
  struct Buffers {
    // No row has this Id, so a buffer that wasn't written shows.
    std::int32_t id = -1;
    // Room for the 20 characters of Name and the terminating zero.
    std::array<char16_t, 21> name{};
  };

  void bind(CQERowset& rowset, Buffers& buffers) {
    // Buffers are matched by table and field name. Sizes are in bytes, so the 21 characters of the
    // name count as 42.
    const HostBuffer bound[] = {{u"Orders.Id", &buffers.id, sizeof buffers.id},
                                {u"Orders.Name", buffers.name.data(), sizeof buffers.name}};
    ASSERT_EQ(rowset.SetupClientBindingInfo(bindingsOf(*session, bound)), S_OK);
  }
};

TEST_F(ClientBuffers, GetEachRowUntilTheyAreTakenBack) {
  for (const auto& rowset : {command(), query()}) {
    Buffers buffers;
    bind(*rowset, buffers);
    ASSERT_EQ(rowset->MoveFirst(), S_OK);
    EXPECT_EQ(buffers.id, 1);
    EXPECT_EQ(std::u16string(buffers.name.data()), u"Ada");
    EXPECT_EQ(currentRow(rowset.get()), (Texts{u"1", u"first", u"Ada"}));
    const auto name = column(rowset.get(), 2);
    EXPECT_TRUE(ask(name.get(), &IQERowsetColumn::get_UsingClientBindingInfo));
    EXPECT_FALSE(ask(name.get(), &IQERowsetColumn::get_IsCurrentValueNull));
    rowset->MoveNext();
    rowset->MoveNext();
    EXPECT_EQ(buffers.id, 3);
    // A buffer can't hold a null: it gets an empty text, and only the column tells the two apart.
    EXPECT_TRUE(ask(name.get(), &IQERowsetColumn::get_IsCurrentValueNull));
    EXPECT_EQ(buffers.name[0], u'\0');
    rowset->MovePrevious();

    // An empty variant takes the buffers back. The marker 77 set next would be overwritten if the
    // rowset still wrote to them.
    ASSERT_EQ(rowset->SetupClientBindingInfo(Variant()), S_OK);
    buffers.id = 77;
    EXPECT_EQ(currentRow(rowset.get()), (Texts{u"2", u"-", u"Bob"}));
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(number(rowset.get()), 3);
    EXPECT_EQ(buffers.id, 77);

    bind(*rowset, buffers);  // in the middle
    // Binding in the middle must not lose the row that was read without the buffers. They are
    // filled from the next move on.
    EXPECT_EQ(number(rowset.get()), 3);
    EXPECT_EQ(rowset->MovePrevious(), S_OK);
    EXPECT_EQ(buffers.id, 2);
    EXPECT_EQ(number(rowset.get()), 2);
  }
}

TEST_F(ClientBuffers, StartWithTheNextMoveWhereverItLeads) {
  for (const auto& rowset : {command(), query()}) {
    rowset->MoveFirst();
    Buffers buffers;
    bind(*rowset, buffers);
    Variant bookmark;
    EXPECT_EQ(rowset->get_Bookmark(&bookmark), S_OK);
    EXPECT_EQ(currentRow(rowset.get()), (Texts{u"1", u"first", u"Ada"}));
    EXPECT_EQ(buffers.id, -1);
    // This leads to the row on which the rowset already is. The shortcut for that case must not
    // apply while new buffers wait to be filled.
    EXPECT_EQ(rowset->put_Bookmark(bookmark), S_OK);
    EXPECT_EQ(buffers.id, 1);

    rowset->MoveFirst();
    Buffers others;
    bind(*rowset, others);
    // The same for MoveFirst on the first row, which would otherwise have nothing to do.
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
    EXPECT_EQ(others.id, 1);
    EXPECT_EQ(currentRow(rowset.get()), (Texts{u"1", u"first", u"Ada"}));
  }
}

TEST_F(ClientBuffers, MayMove) {
  const auto rowset = command();
  std::int32_t ids[] = {-1, -1};
  const HostBuffer bound{u"Orders.Id", &ids[0], sizeof ids[0]};
  const Variant bindings = bindingsOf(*session, {&bound, 1});
  rowset->SetupClientBindingInfo(bindings);
  rowset->MoveFirst();
  // The qualifier is needed because the fixture has a member named query.
  const auto binding = tv::query<IQEClientBindingInfo>(VariantGetInterface(ArrayAccess<VARIANT>(bindings.parray)[0]));
  // Changes the address in the same binding object and hands in the same array again. The move
  // after that has to write to the new place.
  binding->put_BufLocation(reinterpret_cast<std::int64_t>(&ids[1]));
  rowset->SetupClientBindingInfo(bindings);
  rowset->MoveNext();
  // The old place keeps the first row's value, so nothing was written there after the change.
  EXPECT_EQ(ids[0], 1);
  EXPECT_EQ(ids[1], 2);
}

// A host may give all rowsets of a report the same ones.
TEST_F(ClientBuffers, OfOtherRowsetsStayAsTheyAre) {
  const auto rowset = command();
  rowset->put_Name(Bstr(u"Late").get());
  std::int32_t ids[] = {-1, -1};
  // Both bindings name a field Id, but the rowset is now called Late, so only the second one is
  // its own.
  const HostBuffer bound[] = {{u"Orders.Id", &ids[0], sizeof ids[0]}, {u"Late.Id", &ids[1], sizeof ids[1]}};
  rowset->SetupClientBindingInfo(bindingsOf(*session, bound));
  rowset->MoveFirst();
  EXPECT_EQ(ids[0], -1);
  EXPECT_EQ(ids[1], 1);
}

TEST_F(ClientBuffers, ComeWithTheQueryForTheOneDriverThatWantsThem) {
  const ScriptedDriver queryDriver(ScriptedDriver::Exports::AllBut, {}, "tvdb_Query.dll");
  queryDriver->tables = driver->tables;
  using Binding = std::tuple<std::u16string, void*, std::size_t>;
  std::vector<Binding> seen;
  // Both drivers report to the same list, so seen shows which of them was given the buffers.
  driver->onQuery = queryDriver->onQuery = [&](const DriverQuery& query) {
    for (const DbBindInfo& binding : query.bindings)
      seen.emplace_back(textOf(binding.fieldName), binding.clientBuffer, binding.clientBufferSize);
  };
  Buffers buffers;
  const auto run = [&] {
    const auto rowset = command();
    bind(*rowset, buffers);
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
    // Reset to 0, so that the second run can't pass with the value of the first.
    EXPECT_EQ(std::exchange(buffers.id, 0), 1);
  };
  run();
  // The ordinary driver filled the buffers too, but its query said nothing about them.
  EXPECT_TRUE(seen.empty());

  put(u"DLL Search Path", Variant(queryDriver.searchPath()));
  // A new connection, as the driver is chosen by name before it opens.
  connection = newConnection();
  ASSERT_EQ(connection->put_DatabaseDLL(Bstr(queryDriver.name()).get()), S_OK);
  open();
  run();
  // The driver gets the host's own addresses and sizes and no copies of the buffers.
  EXPECT_EQ(seen, (std::vector<Binding>{{u"Orders.Id", &buffers.id, sizeof buffers.id},
                                        {u"Orders.Name", buffers.name.data(), sizeof buffers.name}}));
}

TEST_F(ClientBuffers, MustBeBuffers) {
  const auto rowset = command();
  std::int32_t id = 7;
  // No address, no room and a negative size. Such a binding is passed over without an error, and
  // the rows are read as if it weren't there.
  for (const HostBuffer& useless :
       {HostBuffer{u"Orders.Id", nullptr, 4}, {u"Orders.Id", &id, 0}, {u"Orders.Id", &id, -4}}) {
    rowset->SetupClientBindingInfo(bindingsOf(*session, {&useless, 1}));
    EXPECT_EQ(read(rowset.get()), Numbers(all));
    EXPECT_EQ(id, 7);
  }
}

// ---- Closing, cancelling, and a connection that is gone ----

TEST_F(DriverRowsTest, StartsAfreshAfterACancel) {
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  EXPECT_EQ(rowset->Cancel(), E_FAIL);
  rowset->MoveFirst();
  rowset->MoveNext();
  Variant bookmark;
  // Gives the cancel a bookmark to free as well, which TearDown counts.
  rowset->get_Bookmark(&bookmark);
  takeLog();
  EXPECT_EQ(rowset->Cancel(), S_OK);
  // A cancel is told as an OpenComplete with a status of its own, neither 0 for success nor 1 for
  // failure, and without the events of a close.
  EXPECT_EQ(takeLog(), Log{"OpenComplete 2"});
  EXPECT_EQ(rowset->Cancel(), E_FAIL);
  EXPECT_EQ(rowset->MoveNext(), E_FAIL);
  EXPECT_EQ(read(rowset.get()), Numbers(all));
  EXPECT_EQ(executions(), 2);
}

TEST_F(DriverRowsTest, NeedsAnOpenConnectionToRun) {
  const auto open = query();
  const auto closed = command();
  ASSERT_EQ(open->MoveFirst(), S_OK);
  connection->Close();
  EXPECT_EQ(closed->MoveFirst(), QE_E_CONNECTION_CLOSED);
  EXPECT_EQ(open->MoveNext(), S_OK);  // the driver still has them
  // A query on tables has to run again to go back, and for that the connection is needed, unlike
  // for the rows that are left.
  EXPECT_EQ(open->MoveFirst(), QE_E_CONNECTION_CLOSED);
  // The local variable open hides the method.
  this->open();
  EXPECT_EQ(read(closed.get()), Numbers(all));
  EXPECT_EQ(read(open.get()), Numbers(all));
}

TEST_F(DriverRowsTest, StopsOpeningWhenItsConnectionCloses) {
  driver->pendingExecutions = 5;
  const auto rowset = command();
  rowset->MoveFirst();
  connection->Close();
  QERowsetStateEnum state = QERowsetOpen;
  // The open has been pending since the move, and this question would carry it on. It finds the
  // connection closed, gives up and reports that.
  EXPECT_EQ(rowset->get_State(&state), QE_E_CONNECTION_CLOSED);
  EXPECT_EQ(state, QERowsetClosed);
}

TEST_F(DriverRowsTest, ReportsACloseThatFails) {
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  rowset->MoveFirst();
  driver->failures.insert({"DbCloseRowset", DriverError(1000, u"Not now.")});
  takeLog();
  // The host learns of the failure, and so does the sink by status 1. The rowset counts as closed
  // all the same, so that it isn't closed twice.
  EXPECT_TRUE(FAILED(rowset->Close()));
  EXPECT_EQ(takeLog(), (Log{"WillClose", "Closed 1"}));
  EXPECT_EQ(stateOf(rowset.get()), QERowsetClosed);
}

TEST_F(DriverRowsTest, RefusesToCloseWithinItsOwnMove) {
  const auto rowset = command();
  const auto sink = listenTo(rowset.get());
  int refused = 0;
  sink->onEvent = [&](const std::string& event) {
    if (event == "MoveComplete") return;
    // Counts an event only if all three calls are refused, since the first that isn't ends the
    // chain.
    refused += rowset->Close() == QE_E_BUSY && rowset->Cancel() == QE_E_BUSY && rowset->MoveNext() == QE_E_BUSY;
  };
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  sink->onEvent = {};
  // The handler skips MoveComplete, which leaves WillMove and OpenComplete.
  EXPECT_EQ(refused, 2);  // before the move and when it has opened
  EXPECT_EQ(number(rowset.get()), 1);
}

// ---- Parameters ----

TEST_F(DriverRowsTest, GivesTheParametersThatTheDriverSet) {
  const auto add = [&](const char16_t* name, QEParameterDirectionEnum direction) {
    const auto parameter = make<CQEParameter>(
        session->sessionLink(), ParameterDescription{.name = name, .direction = direction, .type = QEInt32sValue});
    parts.parameterInputValues->Add(parameter.get(), Variant(1));
  };
  add(u"in", QEInputParameter);
  add(u"out", QEOutputParameter);
  add(u"unset", QEReturnValueParameter);
  add(u"of another type", QEOutputParameter);
  driver->onQuery = [](const DriverQuery& query) {
    // Positions are those in which the parameters were added: 1 is out, 3 the one of another type.
    // Position 2 stays unset, and release() leaves the values to the caller of the driver.
    const std::int32_t number = 42;
    query.parameterOutput[1] = makeValue(QEInt32sValue, &number).release();
    query.parameterOutput[3] = makeTextValue(u"many").release();
  };
  parts.type = QueryType_CommandText;
  parts.commandText = u"Orders";
  const auto rowset = rowsetOf(PrepareQuery(parts, session->session()));
  ComPtr<IQEParameterValues> values;
  EXPECT_EQ(rowset->get_ParameterOutputValues(values.put()), E_FAIL);
  // The second round runs the command again after a close and must collect the values anew.
  for (int i = 0; i < 2; ++i) {
    rowset->MoveFirst();
    ASSERT_EQ(rowset->get_ParameterOutputValues(values.put()), S_OK);
    // Output and return values count even when the driver left them unset; the input parameter
    // doesn't: 4 - 1 = 3.
    EXPECT_EQ(ask(values.get(), &IQEParameterValues::get_Count), 3);
    Variant value;
    EXPECT_EQ(values->get_Value(Variant(u"out"), &value), S_OK);
    EXPECT_EQ(VariantGetInt32(value), 42);
    EXPECT_EQ(values->get_Value(Variant(u"of another type"), &value), S_OK);
    // The driver gave a text for a parameter that is declared as a number. The host gets an empty
    // value and no text.
    EXPECT_EQ(value.vt, VT_EMPTY);
    rowset->Close();
  }
}

}  // namespace
}  // namespace tv
