/*
 * Lets code of the host run in the midst of an engine call and checks that both come out well. The
 * repository's interrupt runs a function of the test inside a named repository call, and a sink
 * does the same during a connection's events. The inner code replaces or releases what the outer
 * call is using. The outer call must still deliver its rows, and inner calls that would take its
 * connections away get QE_E_BUSY.
 */
#include <tvplatform/event_source.h>
#include <tvqe/explorer.h>
#include <tvqe/query.h>

#include "engine/session/connection_sink.h"
#include "semlar_view/view_query_fixture.h"

namespace tv {
namespace {

// A repository's calls and a connection's events run code of the host.
struct CallsWithinCalls : ViewQueryTest {
  CallsWithinCalls() {
    run(shop, {u"CREATE TABLE orders (id INTEGER, price INTEGER)", u"INSERT INTO orders VALUES (1, 5), (2, 7)"});
    sales.tables = {&orders};
    sales.addElement(u"Sales", orders.fields);
  }

  MemoryDataConnection& shop = addFile(u"shop");
  MemoryTable& orders = repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"price", QEInt32sValue}});
  MemoryView& sales = repository.addView(u"Sales");
};

TEST_F(CallsWithinCalls, MayReplaceTheSessionManager) {
  repository.interrupt("CreateMetaDataSession", [&] {
    manager = make<CQTVEnterpriseSessionManager>();
    session->put_EnterpriseSessionManager(manager->unknown());
  });
  open(sales);
  require({u"id"});
  EXPECT_EQ(rows().size(), 2u);
  // The logon made through the replaced manager doesn't serve the new one, so there are two.
  EXPECT_EQ(repository.logons.size(), 2u);
}

// The tables would go to the other connection, and the last reference on this one with them.
TEST_F(CallsWithinCalls, MayNotTakeAwayTheConnection) {
  // It is open and leads to the same view, so FindMatchingConnection has something to offer.
  const auto other = connectTo(u"Sales");
  ASSERT_EQ(other->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
  // Starts as S_OK and is set back after each round, so a round in which takeAway didn't run fails
  // the check for QE_E_BUSY.
  HRESULT matched = S_OK;
  const auto takeAway = [&] {
    ComPtr<IQEConnection> match;
    matched = session->FindMatchingConnection(connection.get(), QEMatchConnection_Default, match.put());
  };
  for (const char* function : {"get_Fields", "GetParameterFields"}) {
    connection = connectTo(u"Sales");
    repository.interrupt(function, takeAway);
    EXPECT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
    EXPECT_EQ(std::exchange(matched, S_OK), QE_E_BUSY) << function;
  }
  for (const char* function : {"get_DataConnection", "FindObject", "get_TableJoins"}) {
    open(sales);
    require({u"id"});
    repository.interrupt(function, [&] {
      takeAway();
      // Gives up the test's own reference too, so the running query has to keep the connection
      // alive by itself.
      connection.reset();
    });
    EXPECT_EQ(rows().size(), 2u) << function;
    EXPECT_EQ(std::exchange(matched, S_OK), QE_E_BUSY) << function;
  }
}

// Other data connections take the place of those that the interrupted call uses.
TEST_F(CallsWithinCalls, MayNotTakeAwayTheDataConnections) {
  shop.isDynamic = true;
  open(sales);
  require({u"id"});
  HRESULT result = S_OK;
  // With a dynamic data connection, new parameter values call for new data connections. Setting
  // them is allowed here, but the inner OpenRowset, which would need the new ones, is refused. The
  // outer call finishes with the old ones.
  repository.interrupt("FindObject", [&] {
    ComPtr<IQEParameterValues> values;
    session->CreateParameterValues(values.put());
    EXPECT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
    ComPtr<IQERowset> rowset;
    result = query->OpenRowset(QEOpenRowset_Default, rowset.put());
  });
  EXPECT_EQ(rows().size(), 2u);
  EXPECT_EQ(result, QE_E_BUSY);
  EXPECT_EQ(rows().size(), 2u);
}

// Nobody else may hold them.
TEST_F(CallsWithinCalls, MayTakeAwayTheFieldsOfTheQuery) {
  open(sales);
  require({u"id"});
  EXPECT_EQ(rows().size(), 2u);  // the field is known from now on
  const auto required = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
  // The sum is a temporary, so the list may hold the last reference to it. Its removal during the
  // call must neither break the call nor change its columns: id 1 still comes with 5, id 2 with 7.
  required->Add(sum(u"price").get());
  repository.interrupt("FindObject", [&] { required->Remove(Variant(1)); });
  EXPECT_EQ(rows(), (Rows{{"1", "5"}, {"2", "7"}}));

  open(sales);
  require({u"id"});
  const auto sorts = ask(query.get(), &IQEQueryInfo::get_SortFields);
  EXPECT_EQ(rows().size(), 2u);
  // Descending by price puts id 2 (price 7) before id 1 (price 5). That order must hold though the
  // sort field is removed on the way.
  sorts->Add(field(u"price").get(), VARIANT_FALSE);
  repository.interrupt("FindObject", [&] { sorts->Remove(Variant(0)); });
  EXPECT_EQ(rows(), (Rows{{"2"}, {"1"}}));
}

// An explorer's list is made anew when a connection has changed, and may have kept another one open.
TEST_F(CallsWithinCalls, DoNotFindAViewThatIsBeingDestroyed) {
  const auto explorer = ask(session.get(), &IQESession::get_DatabaseExplorer);
  const auto listed = [&] {
    const auto node = ask(explorer.get(), &IQEExplorer::get_CurrentConnections);
    return ask(ask(node.get(), &IQEExplorerNode::get_ChildNodes).get(), &IQEExplorerNodes::get_Count, -1);
  };
  std::vector<int> found;
  const auto sink = make<Sink>();
  sink->onEvent = [&](IQEConnection*) { found.push_back(listed()); };
  auto direct = openFile(shop);
  EXPECT_EQ(listed(), 1);
  ComPtr<IConnectionPoint> point;
  std::uint32_t cookie = 0;
  // Qualified because the fixture's member query hides the function.
  tv::query<IConnectionPointContainer>(direct)->FindConnectionPoint(_IQEConnectionEvents::iid, point.put());
  ASSERT_EQ(point->Advise(sink.get(), &cookie), S_OK);
  point.reset();
  // From here on the test holds no reference to this connection. Dropping the one to Sales makes
  // the list be renewed, and the sink then asks for the list again while that view is going away.
  direct.reset();
  connectTo(u"Sales").reset();
  EXPECT_EQ(listed(), 0);
  EXPECT_EQ(sink->events, (Events{"WillDisconnect", "Disconnected 0"}));
}

}  // namespace
}  // namespace tv
