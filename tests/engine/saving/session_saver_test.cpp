#include "engine/saving/saving_fixture.h"

namespace tv {
namespace {

struct SessionSaver : SavingTest {
  SessionSaver() { info = engineObject<CQEQueryInfo>(newQuery().get()); }

  ComPtr<IQEQueryInfo> newQuery() {
    ComPtr<IQEQueryInfo> query;
    EXPECT_EQ(session->CreateQueryInfo(query.put()), S_OK);
    return query;
  }
};

TEST_F(SessionSaver, QueriesGiveTheSameRowsAfterLoading) {
  const auto orders = table(u"Orders");
  const auto fields = ask(orders.get(), &IQETable::get_Fields);
  require({item<IQEField>(fields, Variant(u"City"))});
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    driver->forgetCalls();
    const auto query = reloaded<IQEQueryInfo>(info);
    ASSERT_TRUE(query);
    EXPECT_EQ(driver->countCalls("DbLogon"), 0);
    loader->LoadFinished();

    const auto field = item<IQEField>(ask(query.get(), &IQEQueryInfo::get_RequiredFields), Variant(0));
    const auto loadedTable = ask(tv::query<IQEDatabaseField>(field).get(), &IQEDatabaseField::get_table);
    const auto loadedConnection = ask(loadedTable.get(), &IQETable::get_Connection);
    EXPECT_EQ(ask(loadedConnection.get(), &IQEConnection::get_State, QEConnectionOpen), QEConnectionClosed);
    ASSERT_EQ(loadedConnection->Open(QEOpenConnection_Default), S_OK);
    ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);
    EXPECT_EQ(remainingRows(rowset.get()), (std::vector<Texts>{{u"Bern"}}));
  }
}

}  // namespace
}  // namespace tv
