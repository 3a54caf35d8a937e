#include <tvplatform/text.h>
#include <tvqe/saving.h>

#include "semlar_view/view_fixture.h"

namespace tv {
namespace {

struct SavedView : SemlarViewTest, testing::WithParamInterface<QESaveFormatEnum> {
  SavedView() {
    auto& orders = repository.addTable(addFile(u"shop"), u"orders", {{u"id", QEInt32sValue}, {u"customer"}});
    sales->tables = {&orders};
    sales->addElement(u"Orders", orders.fields);
    sales->addParameter({u"Region"});
  }

  void save(const ComPtr<IQEConnection>& connection) {
    ComPtr<IQESessionSaver> saver;
    ASSERT_EQ(session->CreateSessionSaver(saver.put()), S_OK);
    saver->put_FileName(Bstr(file).get());
    ASSERT_EQ(saver->Save(Variant(connection.get()), GetParam(), QESave_Default), S_OK) << toUtf8(errorText());
    repository.forgetCalls();
  }
  // Into a new session.
  HRESULT load(std::int32_t runtimeLocation = 0) {
    session = make<CQESession>();
    session->put_EnterpriseSessionManager(manager->unknown());
    const auto properties = ask(session.get(), &IQESession::get_Properties);
    findItem<IQEProperty>(properties.get(), Variant(u"Runtime Location"))->put_Value(Variant(runtimeLocation));
    ComPtr<IQESessionLoader> loader;
    EXPECT_EQ(session->CreateSessionLoader(loader.put()), S_OK);
    loader->put_FileName(Bstr(file).get());
    const HRESULT result = loader->Load(GetParam());
    const auto connections = itemsOf<IQEConnection>(ask(session.get(), &IQESession::get_Connections).get());
    loaded = connections.empty() ? nullptr : connections[0];
    loader->LoadFinished();
    return result;
  }

  MemoryView* const sales = &repository.addView(u"Sales");
  const std::u16string file = (directory.path() / "saved").u16string();
  ComPtr<IQEConnection> loaded;
};

INSTANTIATE_TEST_SUITE_P(Formats, SavedView, testing::Values(QESaveFormat_Tslv, QESaveFormat_Xml));

TEST_P(SavedView, IsLoadedInFullWhenItIsNeeded) {
  auto connection = connectTo(u"Sales");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  save(connection);
  connection.reset();
  ASSERT_EQ(load(), S_OK) << toUtf8(errorText());
  ASSERT_TRUE(loaded);
  EXPECT_EQ(stateOf(loaded), QEConnectionOpenDesignOnly);
  EXPECT_EQ(repository.count("LoadObject"), 1);
  EXPECT_EQ(repository.count("get_Elements"), 0);
  EXPECT_EQ(ask(loaded.get(), &IQEConnection::get_ServerName), u"Sales");
  const auto parameters = ask(loaded.get(), &IQEConnection::get_ConnectionParameters);
  EXPECT_EQ(ask(parameters.get(), &IQEParameters::get_Count), 1);

  EXPECT_EQ(tableNames(loaded), std::vector<std::u16string>{u"Orders"});
  EXPECT_EQ(repository.count("LoadObject"), 1);
  EXPECT_EQ(loaded->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
  EXPECT_EQ(stateOf(loaded), QEConnectionOpen);
}

TEST_P(SavedView, IsLoadedAtOnceWhenItHasChanged) {
  auto connection = connectTo(u"Sales");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  save(connection);
  ++sales->timeStamp;
  ASSERT_EQ(load(), S_OK);
  EXPECT_GT(repository.count("get_Elements"), 0);
  const auto properties = ask(loaded.get(), &IQEConnection::get_LogonProperties);
  const auto timeStamp = findItem<IQEProperty>(properties.get(), Variant(u"Info Object TimeStamp"));
  EXPECT_EQ(ask(timeStamp.get(), &IQEProperty::get_Value).date, sales->timeStamp);
}

TEST_P(SavedView, NeedsTheRepositoryButOnAClient) {
  save(connectTo(u"Sales"));
  repository.fail("LoadObject", 0x80047000);
  EXPECT_EQ(load(2), QE_E_BUSY);
  EXPECT_EQ(load(1), S_OK);
  EXPECT_TRUE(loaded);
  EXPECT_EQ(repository.openScopes, 0);
}

TEST_P(SavedView, MayHaveLostItsView) {
  save(connectTo({}));
  ASSERT_EQ(load(), S_OK);
  EXPECT_EQ(repository.countAll(), 0);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(ask(loaded.get(), &IQEConnection::get_ServerName), u"Disconnected Semlar View");
  EXPECT_EQ(loaded->Open(QEOpenConnection_Default), QE_E_VIEW_DISCONNECTED);
}

}  // namespace
}  // namespace tv
