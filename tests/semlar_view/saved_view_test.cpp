/*
 * Runs a round trip for each saved format: a connection or a query is written to a file, read into
 * a fresh session and compared with what the repository in memory was asked for meanwhile. The
 * tests call save before load, since load replaces the session and finds the saved object again by
 * the ID that save noted. Between the two a test may change the view, take a field away or make
 * the repository fail. What load finds is left in the fixture's members for the checks.
 */
#include <tvplatform/text.h>
#include <tvqe/query.h>
#include <tvqe/saving.h>

#include "semlar_view/view_fixture.h"

namespace tv {
namespace {

struct SavedView : SemlarViewTest, testing::WithParamInterface<QESaveFormatEnum> {
  // The view must have its table, element and parameter before a test connects to it. The base
  // class has made the repository by then, and the member initializers have run, so sales is valid
  // here.
  SavedView() {
    auto& orders = repository.addTable(addFile(u"shop"), u"orders", {{u"id", QEInt32sValue}, {u"customer"}});
    sales->tables = {&orders};
    sales->addElement(u"Orders", orders.fields);
    sales->addParameter({u"Region"});
  }

  // Returns nothing because ASSERT_EQ leaves a function by a plain return. A failed assertion
  // therefore ends only this helper, and the test goes on.
  void save(const ComPtr<IQEBase>& object) {
    ComPtr<IQESessionSaver> saver;
    ASSERT_EQ(session->CreateSessionSaver(saver.put()), S_OK);
    saver->put_FileName(Bstr(file).get());
    ASSERT_EQ(saver->Save(Variant(object.get()), GetParam(), QESave_Default), S_OK) << toUtf8(errorText());
    // The ID comes from the saver that wrote the file, and is what load hands to the loader to get
    // this very object back.
    ASSERT_EQ(saver->GetSaveIDForObject(object.get(), &saveId), S_OK);
    // From here on the counts cover the load alone, not the connecting and saving before it.
    repository.forgetCalls();
  }
  // For the ids of the orders.
  ComPtr<IQEQueryInfo> queryOn(const ComPtr<IQEConnection>& connection) {
    EXPECT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
    const auto table = findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"Orders"));
    const auto id = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(u"id"));
    ComPtr<IQEQueryInfo> query;
    session->CreateQueryInfo(query.put());
    EXPECT_EQ(ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(id.get()), S_OK);
    return query;
  }
  // Into a new session.
  HRESULT load(std::int32_t runtimeLocation = QERuntimeLocation_Unknown) {
    // Objects that a test still holds from before belong to the former session. A later save goes
    // through this new one.
    session = make<CQESession>();
    session->put_EnterpriseSessionManager(manager->unknown());
    const auto properties = ask(session.get(), &IQESession::get_Properties);
    // Must be set before the load, whose result depends on it when the repository is away.
    findItem<IQEProperty>(properties.get(), Variant(u"Runtime Location"))->put_Value(Variant(runtimeLocation));
    ComPtr<IQESessionLoader> loader;
    EXPECT_EQ(session->CreateSessionLoader(loader.put()), S_OK);
    loader->put_FileName(Bstr(file).get());
    // Kept and returned instead of being checked here, as some tests expect the load to fail. The
    // steps after it run either way.
    const HRESULT result = loader->Load(GetParam());
    const auto connections = itemsOf<IQEConnection>(ask(session.get(), &IQESession::get_Connections).get());
    // Null when nothing was loaded, so a connection of an earlier load can't be mistaken for a new
    // one.
    loaded = connections.empty() ? nullptr : connections[0];
    loader->GetObjectForSaveID(saveId, loadedObject.put());
    loader->LoadFinished();
    return result;
  }

  MemoryView* const sales = &repository.addView(u"Sales");
  const std::u16string file = (directory.path() / "saved").u16string();
  std::int32_t saveId = 0;
  ComPtr<IQEConnection> loaded;
  ComPtr<IUnknown> loadedObject;  // in the place of the one that was saved
};

INSTANTIATE_TEST_SUITE_P(Formats, SavedView, testing::Values(QESaveFormat_Tslv, QESaveFormat_Xml));

TEST_P(SavedView, IsLoadedInFullWhenItIsNeeded) {
  auto connection = connectTo(u"Sales");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  save(connection);
  // The test lets go of its own connection, so that the loaded one doesn't merely stand beside it.
  connection.reset();
  ASSERT_EQ(load(), S_OK) << toUtf8(errorText());
  ASSERT_TRUE(loaded);
  EXPECT_EQ(stateOf(loaded), QEConnectionOpenDesignOnly);
  EXPECT_EQ(repository.count("LoadObject"), 1);
  // The view object was fetched once, but its elements weren't read: the load alone doesn't need
  // them.
  EXPECT_EQ(repository.count("get_Elements"), 0);
  EXPECT_EQ(ask(loaded.get(), &IQEConnection::get_ServerName), u"Sales");
  const auto parameters = ask(loaded.get(), &IQEConnection::get_ConnectionParameters);
  EXPECT_EQ(ask(parameters.get(), &IQEParameters::get_Count), 1);

  // Asking for the tables is what needs the whole view. The count below is still 1, so the object
  // fetched by the load is used again.
  EXPECT_EQ(tableNames(loaded), std::vector<std::u16string>{u"Orders"});
  EXPECT_EQ(repository.count("LoadObject"), 1);
  EXPECT_EQ(loaded->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
  EXPECT_EQ(stateOf(loaded), QEConnectionOpen);
}

TEST_P(SavedView, IsLoadedAtOnceWhenItHasChanged) {
  auto connection = connectTo(u"Sales");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  save(connection);
  // The file now has an older time stamp than the view, which makes the load read the elements at
  // once. The loaded connection then shows the new stamp.
  ++sales->timeStamp;
  ASSERT_EQ(load(), S_OK);
  EXPECT_GT(repository.count("get_Elements"), 0);
  const auto properties = ask(loaded.get(), &IQEConnection::get_LogonProperties);
  const auto timeStamp = findItem<IQEProperty>(properties.get(), Variant(u"Info Object TimeStamp"));
  EXPECT_EQ(ask(timeStamp.get(), &IQEProperty::get_Value).date, sales->timeStamp);
}

TEST_P(SavedView, NeedsTheRepositoryButOnAClient) {
  save(connectTo(u"Sales"));
  // The failure stays in force for both loads below. The file is written once and can be read
  // twice.
  repository.fail("LoadObject", 0x80047000);
  EXPECT_EQ(load(QERuntimeLocation_Server), QE_E_BUSY);
  EXPECT_EQ(load(QERuntimeLocation_Client), S_OK);
  EXPECT_TRUE(loaded);
  // Scopes must be closed after the failed load as well as after the good one.
  EXPECT_EQ(repository.openScopes, 0);
}

TEST_P(SavedView, KeepsItsRowFiltersThoughTheRepositoryWasAway) {
  // The filter is on fields[1], the customer, which the query itself doesn't require. That is why
  // it appears as a hidden field below.
  sales->filters = {ComPtr<IUnknown>(make<MemoryFilter>(std::vector{sales->tables[0]->fields[1]})->unknown())};
  save(queryOn(connectTo(u"Sales")));
  repository.fail("LoadObject", 0x80047000);
  ASSERT_EQ(load(QERuntimeLocation_Client), S_OK);
  const auto saved = query<IQEQueryInfo>(loadedObject);
  ComPtr<IQEFields> hidden;
  // The loaded query can't tell its hidden fields while the repository still fails.
  EXPECT_TRUE(FAILED(saved->get_HiddenFields(hidden.put())));

  // A result of 0 lifts the failure, and the same query object must recover without another load.
  repository.fail("LoadObject", 0);
  EXPECT_EQ(saved->get_HiddenFields(hidden.put()), S_OK) << toUtf8(errorText());
  EXPECT_TRUE(findItem<IQEField>(hidden.get(), Variant(u"customer")));
  EXPECT_EQ(sales->lastUsedFields, std::vector<std::u16string>{u"id"});
}

// A field that a host adds on the second day is another one than the loaded field of its name.
TEST_P(SavedView, KeepsFieldsOfOneNameApart) {
  // Both fields, id and customer, get the name id before anything connects, so only their IDs tell
  // them apart.
  for (const auto& field : sales->elements[0]->fields) static_cast<MemoryViewField&>(*field).field.name = u"id";
  save(queryOn(connectTo(u"Sales")));
  ASSERT_EQ(load(), S_OK);
  ask(loaded.get(), &IQEConnection::get_Tables)->Refresh();
  const auto idsOf = [](const ComPtr<IQEFields>& fields) {
    std::vector<std::u16string> ids;
    for (const auto& field : itemsOf<IQEField>(fields.get())) ids.push_back(ask(field.get(), &IQEField::get_Id));
    return ids;
  };
  const auto table = findItem<IQETable>(ask(loaded.get(), &IQEConnection::get_Tables).get(), Variant(u"Orders"));
  const auto listed = ask(table.get(), &IQETable::get_Fields);
  // The variable hides the function of the same name from its own declaration on, hence the
  // qualified call.
  const ComPtr<IQEQueryInfo> query = tv::query<IQEQueryInfo>(loadedObject);
  // Item 1 is the second field called id. The query then has the loaded field and this one, in the
  // order of the table's list.
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(itemsOf<IQEField>(listed.get()).at(1).get());
  save(query);
  // Taken before the next load, and compared in order as well as in content.
  const std::vector<std::u16string> ids = idsOf(listed);
  ASSERT_EQ(load(), S_OK);
  const auto reloaded = tv::query<IQEQueryInfo>(loadedObject);
  EXPECT_EQ(idsOf(ask(reloaded.get(), &IQEQueryInfo::get_RequiredFields)), ids);
}

TEST_P(SavedView, MayHaveLostAFieldOfAQuery) {
  save(queryOn(connectTo(u"Sales")));
  auto& fields = sales->elements[0]->fields;
  // Has to come before the erase, since afterwards fields[0] is the customer and its cuid would be
  // used instead.
  repository.list(static_cast<MemoryViewField&>(*fields[0]).cuid, ComPtr<IUnknown>(make<ReportFields>()->unknown()));
  fields.erase(fields.begin());
  // Without a new time stamp the load would have no reason to read the changed elements.
  ++sales->timeStamp;
  ASSERT_EQ(load(), S_OK);
  ComPtr<IQERowset> rowset;
  // The loss doesn't prevent loading. It is reported when the query is run, with the name of the
  // field.
  EXPECT_EQ(query<IQEQueryInfo>(loadedObject)->OpenRowset(QEOpenRowset_Default, rowset.put()), QE_E_SV_PROCESS_FAILED);
  EXPECT_EQ(errorText(), u"Failed to process Semlar View (Orders.id)");
}

TEST_P(SavedView, MayHaveLostItsView) {
  save(connectTo({}));
  ASSERT_EQ(load(), S_OK);
  // The calls were forgotten at the end of save, so this says that loading asked nothing of the
  // repository.
  EXPECT_EQ(repository.countAll(), 0);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(ask(loaded.get(), &IQEConnection::get_ServerName), u"Disconnected Semlar View");
  EXPECT_EQ(loaded->Open(QEOpenConnection_Default), QE_E_VIEW_DISCONNECTED);
}

}  // namespace
}  // namespace tv
