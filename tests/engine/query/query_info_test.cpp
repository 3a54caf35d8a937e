/*
 * Checks what a query info answers before and after its parts are set, which connection it works
 * with, and which block of options a driver gets from it. Hosts write through the COM interfaces,
 * and the driver's side reads the same state through info->parts().
 */
#include "engine/query/query_fixture.h"

namespace tv {
namespace {

using QueryInfo = QueryTest;

TEST_F(QueryInfo, CriteriaAndJoinsAreFailuresUntilTheyAreSet) {
  const auto condition = makeCondition(makeField(makeTable(u"A"), u"x"), Variant(1));
  ComPtr<IQERangeInfoNode> found;
  EXPECT_EQ(info->get_RangeInfo(found.put()), E_FAIL);
  EXPECT_FALSE(found);
  info->put_RangeInfo(condition.get());
  EXPECT_EQ(info->get_RangeInfo(found.put()), S_OK);
  EXPECT_EQ(found, condition);
  // Setting null takes the criteria away again, and the getter goes back to E_FAIL instead of S_OK
  // with a null.
  info->put_RangeInfo(nullptr);
  EXPECT_EQ(info->get_RangeInfo(found.put()), E_FAIL);
  EXPECT_EQ(info->get_RangeInfo(nullptr), E_POINTER);
}

TEST_F(QueryInfo, ListsAreFilledInPlace) {
  const auto field = makeField(makeTable(u"A"), u"x");
  // The same field twice: the list keeps duplicates and their order.
  require({field, field});
  EXPECT_EQ(names(ask(info.get(), &IQEQueryInfo::get_RequiredFields)), (Names{u"x", u"x"}));
  EXPECT_EQ(ask(info.get(), &IQEQueryInfo::get_QueryOptions), ask(info.get(), &IQEQueryInfo::get_QueryOptions));
  EXPECT_EQ(info->put_SelectDistinctRecords(1), S_OK);
  EXPECT_EQ(ask(info.get(), &IQEQueryInfo::get_SelectDistinctRecords), VARIANT_TRUE);
}

TEST_F(QueryInfo, PropertiesAreThoseOfTheFirstFieldsConnection) {
  // An expression doesn't lead to a connection, even with a table of its own. The refusal also
  // leaves no entry among the session's errors.
  require({makeExpression({makeTable(u"A")})});
  ComPtr<IQEProperties> properties;
  EXPECT_EQ(info->get_Properties(properties.put()), E_INVALIDARG);
  EXPECT_EQ(errorCount(), 0);
  EXPECT_EQ(info->Open(nullptr, QEOpenConnection_Default), E_UNEXPECTED);

  require({makeField(makeTable(u"B"), u"x")});
  EXPECT_EQ(info->get_Properties(properties.put()), S_OK);
  EXPECT_EQ(properties, ask(connection.get(), &IQEConnection::get_Properties));
  // Open() on the query info has to open the connection of the field's table again.
  connection->Close();
  EXPECT_EQ(info->Open(nullptr, QEOpenConnection_Default), S_OK);
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_State, QEConnectionClosed), QEConnectionOpen);

  ComPtr<IQEConnections> children;
  EXPECT_EQ(info->get_ChildConnections(connection.get(), children.put()), S_OK);
  EXPECT_EQ(ask(children.get(), &IQEConnections::get_Count, -1), 0);
}

TEST_F(QueryInfo, DriversSeeModificationsAsTheyFirstWereAndOtherOptionsAsTheyAre) {
  DriverQueryOptions& driverOptions = *info->parts().options;
  // Asking before there are modifications must not settle on having none: the same call finds them
  // further down.
  EXPECT_FALSE(driverOptions.read(true).modifications);

  const auto options = ask(info.get(), &IQEQueryInfo::get_QueryOptions);
  const auto modifications = ask(options.get(), &IQEQueryOptions::get_SQLModifications);
  modifications->put_WherePrefix(Bstr(u"first").get());
  // 2 is neither 0 nor VARIANT_TRUE. It reads back as VARIANT_TRUE, and the driver's block gets 1.
  modifications->put_OverrideOrderBy(2);
  options->put_MaxRecordsToRead(7);
  EXPECT_EQ(ask(modifications.get(), &IQEQueryModifications::get_OverrideOrderBy), VARIANT_TRUE);
  EXPECT_FALSE(driverOptions.read(false).modifications);
  ASSERT_TRUE(driverOptions.read(true).modifications);

  modifications->put_WherePrefix(Bstr(u"second").get());
  // The largest unsigned 32-bit number, which a signed one on the way would turn into -1.
  options->put_MaxRecordsToRead(4294967295);
  options->put_UseRobustPlan(VARIANT_TRUE);
  driverOptions.bookmarksRequired = true;
  const DbQueryOptionsBlock& block = driverOptions.read(true);
  EXPECT_EQ(textOf(block.modifications->where.prefix), u"first");
  EXPECT_FALSE(block.modifications->from.prefix);
  EXPECT_EQ(block.modifications->orderBy.isOverridden, 1);
  EXPECT_EQ(block.maximumRecords, 4294967295);
  EXPECT_EQ(block.useRobustPlan, 1);
  EXPECT_EQ(block.bookmarksRequired, 1);
}

}  // namespace
}  // namespace tv
