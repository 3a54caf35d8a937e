/*
 * Changes the logged-on user under a query and a connection that stay in use, and checks that what
 * they give afterwards belongs to the new user. The fixture holds two views of the same name over
 * one table, and logOnAs decides which of them the repository hands out and drops the manager's
 * enterprise session. The tests then use the same objects again and compare rows, fields, rights
 * to the data, child connections and parameter values. Some of them log on as the same user again,
 * which has to keep what a change of user has to drop.
 */
#include <tvqe/query.h>

#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_query_fixture.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

using Names = std::vector<std::u16string>;

constexpr std::int32_t ann = 7;
constexpr std::int32_t bob = 8;

// A view of which Ann sees the regions, and Bob the prices. A connection to it outlives their logons.
struct AnotherLogon : ViewQueryTest {
  // The indexes count the columns of orders: 0 is id, 1 region, 2 price. So show(ofAnn, 1, 2)
  // gives Ann id and region and a filter on price, and Bob gets the reverse.
  AnotherLogon() {
    run(shop, {u"CREATE TABLE orders (id INTEGER, region VARCHAR(20), price INTEGER)",
               u"INSERT INTO orders VALUES (1, 'north', 5), (2, 'south', 7)"});
    const auto show = [&](MemoryView& view, std::size_t shown, std::size_t filtered) {
      view.tables = {&orders};
      view.addElement(u"Sales", {orders.fields[0], orders.fields[shown]});
      view.filters = {ComPtr<IUnknown>(make<MemoryFilter>(std::vector{orders.fields[filtered]})->unknown())};
    };
    show(ofAnn, 1, 2);
    show(ofBob, 2, 1);
    // The id that the query requires is taken from Ann's view. Bob's view has to share the
    // element's key and this field, or the query couldn't go on under his logon.
    ofBob.elements[0]->key = ofAnn.elements[0]->key;
    ofBob.elements[0]->fields[0] = ofAnn.elements[0]->fields[0];
    logOnAs(ann);
    open(ofAnn);
    require({u"id"});
  }

  // The session is dropped even if the user is the same as before, so logOnAs(ann) after Ann
  // stands for a renewed logon. The connection itself isn't told.
  void logOnAs(std::int32_t user) {
    repository.userId = user;
    repository.views[u"Sales"] = user == ann ? &ofAnn : &ofBob;
    manager->put_EnterpriseSession(nullptr);
  }
  Names hiddenFields(HRESULT expected = S_OK) {
    ComPtr<IQEFields> fields;
    EXPECT_EQ(query->get_HiddenFields(fields.put()), expected) << toUtf8(errorText());
    return namesOf(fields);
  }
  static Names namesOf(const ComPtr<IQEFields>& fields) {
    Names names;
    for (const auto& field : itemsOf<IQEField>(fields.get())) names.push_back(ask(field.get(), &IQEField::get_Name));
    return names;
  }
  // Null unless there is exactly one child, so callers check the result before they use it.
  ComPtr<CQEConnection> child() {
    ComPtr<IQEConnections> children;
    EXPECT_EQ(query->get_ChildConnections(connection.get(), children.put()), S_OK) << toUtf8(errorText());
    const auto items = itemsOf<IQEConnection>(children.get());
    return items.size() == 1 ? engineObject<CQEConnection>(items[0].get()) : nullptr;
  }

  MemoryDataConnection& shop = addFile(u"shop");
  MemoryTable& orders =
      repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"region"}, {u"price", QEInt32sValue}});
  MemoryView& ofAnn = repository.addView(u"Sales");
  MemoryView& ofBob = repository.addView(u"Sales");
};

TEST_F(AnotherLogon, HasItsOwnRowFiltersAndFields) {
  // Fetched while Ann is logged on, since Bob's view doesn't show it.
  const auto region = field(u"region");
  for (const std::int32_t user : {ann, bob, ann}) {
    logOnAs(user);
    // The hidden field is the one that the user's filter needs but the view doesn't show.
    EXPECT_EQ(hiddenFields(), Names{user == ann ? u"price" : u"region"});
    EXPECT_EQ(rows(), (Rows{{"1"}, {"2"}}));
    const auto table = findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"Sales"));
    EXPECT_EQ(namesOf(ask(table.get(), &IQETable::get_Fields)), (Names{u"id", user == ann ? u"region" : u"price"}));

    // Region lies in Ann's view only, so the same query opens for her and fails for Bob. It stands
    // behind id, at index 1, and is removed in either case so that the next round starts with id
    // alone.
    const auto required = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    required->Add(region.get());
    open(user == ann ? S_OK : QE_E_SV_PROCESS_FAILED);
    required->Remove(Variant(1));
  }
}

TEST_F(AnotherLogon, HasItsOwnRightsToTheData) {
  shop.usersWithoutRight = {ann};
  open(QE_E_OPEN_FAILED);
  logOnAs(bob);
  EXPECT_EQ(rows().size(), 2u);
  // Leaves the connection open under Bob's logon. Ann is then refused twice: while it is still
  // open, and after Close, when the query has to open it itself.
  EXPECT_EQ(query->Open(connection.get(), QEOpenConnection_Default), S_OK);
  logOnAs(ann);
  open(QE_E_OPEN_FAILED);
  EXPECT_EQ(connection->Close(), S_OK);
  EXPECT_EQ(query->Open(connection.get(), QEOpenConnection_Default), QE_E_OPEN_FAILED);
}

TEST_F(AnotherLogon, CountsForAllViewsOfAQuery) {
  MemoryDataConnection& stock = addFile(u"stock");
  run(stock, {u"CREATE TABLE parts (title VARCHAR(20))", u"INSERT INTO parts VALUES ('bolt')"});
  MemoryTable& parts = repository.addTable(stock, u"parts", {{u"title"}});
  MemoryView& view = repository.addView(u"Stock");
  view.tables = {&parts};
  view.addElement(u"Sales", parts.fields);
  connection = connectTo(u"Stock");
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
  require({u"title"});
  // Bob keeps his right to shop, so the failure can only come from the second view.
  stock.usersWithoutRight = {bob};
  logOnAs(bob);
  open(QE_E_OPEN_FAILED);
}

TEST_F(AnotherLogon, MayFailAndBeCorrected) {
  connection = connectTo(u"Sales");
  for (const std::int32_t user : {ann, bob}) {
    logOnAs(user);
    // The failed logon shows as QE_E_BUSY at the connection but as an invalid session at the
    // query. Once logonResult is mended, the next Open must succeed without another logOnAs.
    repository.logonResult = E_ABORT;
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_BUSY);
    open(QE_E_INVALID_ENTERPRISE_SESSION);
    hiddenFields(QE_E_INVALID_ENTERPRISE_SESSION);
    repository.logonResult = S_OK;
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
    EXPECT_EQ(hiddenFields(), Names{user == ann ? u"price" : u"region"});
    EXPECT_EQ(connection->Close(), S_OK);
  }
}

// What the host typed for one user isn't for the next.
TEST_F(AnotherLogon, TakesNoOthersLogonToTheData) {
  const auto userOf = [](const ComPtr<CQEConnection>& connection) {
    return connection->logonProperties().findProperty(u"UserID") != nullptr;
  };
  const auto first = child();
  ASSERT_TRUE(first);
  EXPECT_EQ(ask(first.get(), &IQEConnection::get_LogonProperties)->FromString(Bstr(u"UserID=ann;Password=a").get()),
            S_OK);
  logOnAs(ann);  // again, as when a logon has run out
  const auto again = child();
  ASSERT_TRUE(again);
  // A renewed logon makes a new child, but the same user's logon properties are carried over to
  // it.
  EXPECT_NE(again, first);
  EXPECT_TRUE(userOf(again));
  logOnAs(bob);
  ASSERT_TRUE(child());
  EXPECT_FALSE(userOf(child()));
}

TEST_F(AnotherLogon, TakesNoOthersParameterValues) {
  const MemoryParameter& first = ofAnn.addParameter({u"Region"});
  const MemoryParameter& second = ofBob.addParameter({u"Region"});
  const auto give = [&](const char16_t* value) {
    const auto values = make<CQEParameterValues>(session->sessionLink());
    values->Add(make<CQEParameter>(session->sessionLink(), ParameterDescription{.name = u" region"}).get(),
                Variant(value));
    EXPECT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
  };
  // Running the query passes the values on to the view. The list is emptied after counting, so the
  // next count shows only what has been passed since.
  const auto valuesOf = [&](const MemoryParameter& parameter) {
    EXPECT_EQ(rows().size(), 2u);
    return std::exchange(parameter.currentValues->items, {}).size();
  };
  give(u"north");
  EXPECT_EQ(valuesOf(first), 1u);
  logOnAs(ann);  // again
  EXPECT_EQ(valuesOf(first), 1u);
  logOnAs(bob);
  EXPECT_EQ(valuesOf(second), 0u);
  // Ann's value was dropped when Bob's logon took effect, so it doesn't come back with her.
  logOnAs(ann);
  EXPECT_EQ(valuesOf(first), 0u);
  logOnAs(bob);
  // No call has noticed the new logon yet. The value must still count as Bob's and not be dropped
  // along with those of the user before him.
  give(u"south");  // before anything else
  EXPECT_EQ(valuesOf(second), 1u);
}

}  // namespace
}  // namespace tv
