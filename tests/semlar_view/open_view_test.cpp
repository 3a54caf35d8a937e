/*
 * Checks how a connection to a view behaves from opening to closing: what it loads from the
 * repository, which states it passes through, what it reports on failure and how its tables and
 * parameters look to a host. The fixture builds one view, "Sales", over two tables of one data
 * connection, and leaves the connection closed. Opening for design loads the view alone, while a
 * default open also opens the data connections under it. Many tests read the repository's call
 * counts, so what is called before a count is taken matters.
 */
#include <tvplatform/event_source.h>
#include <tvplatform/text.h>

#include "engine/session/connection_sink.h"
#include "semlar_view/view_fixture.h"

namespace tv {
namespace {

struct OpenView : SemlarViewTest {
  OpenView() {
    // Both tables share this one data connection, so the view has a single child connection.
    auto& shop = addFile(u"shop");
    auto& orders = repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"customer", 12, 40}});
    auto& customers = repository.addTable(shop, u"customers", {{u"name", 250, 40}});
    sales = &repository.addView(u"Sales");
    sales->description = u"What was sold";
    sales->tables = {&orders, &customers};
    sales->addElement(u"All orders", orders.fields).description = u"Each order";
    sales->addElement(u"Customers", customers.fields);
    connection = connectTo(u"Sales");
    // Has to come last: the tests count from zero, and nothing done while building the view may
    // show up in their numbers.
    repository.forgetCalls();
  }

  HRESULT openForDesign() { return connection->Open(QEOpenConnection_DesignOnly); }
  Variant logonProperty(const char16_t* name) {
    const auto properties = ask(connection.get(), &IQEConnection::get_LogonProperties);
    return ask(findItem<IQEProperty>(properties.get(), Variant(name)).get(), &IQEProperty::get_Value);
  }
  // Gives null where no table has the name, which ResynchronisesItsTables makes use of.
  ComPtr<IQETable> table(std::u16string_view name) {
    return findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(name));
  }

  MemoryView* sales = nullptr;
  ComPtr<IQEConnection> connection;
};

TEST_F(OpenView, ForDesignShowsTheElementsAsTables) {
  EXPECT_EQ(stateOf(connection), QEConnectionClosed);
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_ServerName), u"Disconnected Semlar View");
  EXPECT_EQ(VariantGetString(logonProperty(u"InfoID")), u"Sales");
  // Starts out with a pointer of its own, to show that the call succeeds without writing to it. It
  // is a plain pointer, so nothing is released.
  IUnknown* untouched = connection.get();
  EXPECT_EQ(connection->get_NativeConnectionPtr(&untouched), S_OK);
  EXPECT_EQ(untouched, connection.get());
  // Up to here the answers came from the connection itself, without the repository.
  EXPECT_EQ(repository.countAll(), 0);

  ASSERT_EQ(openForDesign(), S_OK);
  EXPECT_EQ(stateOf(connection), QEConnectionOpenDesignOnly);
  // Opening for design doesn't go as far as the databases.
  EXPECT_EQ(repository.count("get_DataConnection"), 0);
  // Taken after the first open. The second open and the list of tables have to leave it unchanged,
  // which shows that both are served from what is loaded.
  const int calls = repository.countAll();
  EXPECT_EQ(openForDesign(), S_FALSE);
  EXPECT_EQ(tableNames(connection), (std::vector<std::u16string>{u"All orders", u"Customers"}));
  EXPECT_EQ(repository.countAll(), calls);

  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_ServerName), u"Sales");
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_DatabaseDLL), u"tvdb_semlarview.dll");
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_DatabaseType), u"SemlarView");
  EXPECT_EQ(logonProperty(u"Info Object TimeStamp").date, 46000);
  EXPECT_EQ(VariantGetString(logonProperty(u"Info Object Description")), u"What was sold");
  EXPECT_EQ(logonProperty(u"Restrict Security Type").lVal, 0);

  const auto orders = table(u"All orders");
  // Hosts get the element's key as the table id, and below the CUID of the element's field as the
  // field id. Later resynchronising relies on such ids.
  EXPECT_EQ(ask(orders.get(), &IQETable::get_TableId), sales->elements[0]->key);
  EXPECT_EQ(ask(orders.get(), &IQETable::get_Description), u"Each order");
  const auto fields = itemsOf<IQEField>(ask(orders.get(), &IQETable::get_Fields).get());
  ASSERT_EQ(fields.size(), 2u);
  EXPECT_EQ(ask(fields[0].get(), &IQEField::get_DataType), QEInt32sValue);
  EXPECT_EQ(ask(fields[1].get(), &IQEField::get_DataType), QEStringValue);
  EXPECT_EQ(ask(fields[1].get(), &IQEField::get_Id),
            ask(query<IRepositoryObject>(sales->elements[0]->fields[1]).get(), &IRepositoryObject::get_CUID));
  EXPECT_EQ(ask(ask(orders.get(), &IQETable::get_Parameters).get(), &IQEParameters::get_Count, -1), 0);
  EXPECT_EQ(ask(ask(orders.get(), &IQETable::get_Indexes).get(), &IQEIndexes::get_Count, -1), 0);
}

// The data connections log on, and tell their own sinks. The view has no logon to tell of.
TEST_F(OpenView, OpensAndClosesTheDataConnections) {
  const auto sink = make<Sink>();
  ComPtr<IConnectionPoint> point;
  std::uint32_t cookie = 0;
  ASSERT_EQ(query<IConnectionPointContainer>(connection)->FindConnectionPoint(_IQEConnectionEvents::iid, point.put()),
            S_OK);
  ASSERT_EQ(point->Advise(sink.get(), &cookie), S_OK);

  // The first round starts from a closed connection, the second from one that is open for design,
  // as Close leaves it.
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
    EXPECT_EQ(stateOf(connection), QEConnectionOpen);
    const auto children = ask(connection.get(), &IQEConnection::get_ChildConnectionsNoLoad);
    // Kept beyond Close, so that the state of the same child can be checked afterwards.
    const auto shop = itemsOf<IQEConnection>(children.get()).at(0);
    EXPECT_EQ(stateOf(shop), QEConnectionOpen);
    EXPECT_TRUE(sink->events.empty());

    EXPECT_EQ(connection->Close(), S_OK);
    EXPECT_EQ(sink->events, (Events{"WillDisconnect", "Disconnected 0"}));
    // Closing lets go of the databases but not of the view: its two tables are still there and
    // opening for design has nothing left to do.
    EXPECT_EQ(stateOf(connection), QEConnectionOpenDesignOnly);
    EXPECT_EQ(stateOf(shop), QEConnectionClosed);
    EXPECT_EQ(tableNames(connection).size(), 2u);
    EXPECT_EQ(openForDesign(), S_FALSE);
    // Otherwise the events of the first round would fail the check for silence in the second.
    sink->events.clear();
  }
  point->Unadvise(cookie);
}

TEST_F(OpenView, SaysWhyADataConnectionDoesNotOpen) {
  // Gives the connection a state to fall back to. The failed open below has to leave it open for
  // design, not closed.
  ASSERT_EQ(openForDesign(), S_OK);
  auto& shop = *sales->tables[0]->dataConnection;
  shop.usersWithoutRight = {repository.userId};
  shop.setPromptMode(1);  // not the host's to log on to
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_OPEN_FAILED);
  EXPECT_NE(errorText().find(u"Failed to open the connection"), std::u16string::npos);
  EXPECT_EQ(stateOf(connection), QEConnectionOpenDesignOnly);
}

TEST_F(OpenView, CallsTheRepositoryInTheSessionsLanguage) {
  // Set before opening, since the locale is noted while the repository is being called. 1031 is
  // 0x0407, German in Germany.
  session->put_LanguageCode(Bstr(u"de-DE").get());
  ASSERT_EQ(openForDesign(), S_OK);
  EXPECT_EQ(repository.locale, 1031u);
}

// Whatever call fails, nothing of the view stays behind, and the next attempt loads it once.
TEST_F(OpenView, IsLoadedAsAWholeOrNotAtAll) {
  // Without a parameter the view would load without calls such as get_DefaultValues and
  // get_PromptingKind, and failures set for them would have no effect.
  sales->addParameter({u"Region"});
  for (const char* function : {"LoadObject", "get_TimeStamp", "get_RestrictSecurityType", "get_Elements", "get_Item",
                               "get_Key", "get_Fields", "get_CUID", "GetViewMetaData", "GetParameterFields",
                               "get_DefaultValues", "get_PromptingKind", "get_DisplayName"}) {
    // Fails from the very first call of the function. The failure is lifted at the end of the
    // round, so each round tests one function alone.
    repository.fail(function, 0x80047000, 0);
    EXPECT_EQ(openForDesign(), QE_E_BUSY) << function;
    EXPECT_EQ(repository.openScopes, 0) << function;
    // Elements that were read before the failing call must not be left in the list.
    EXPECT_TRUE(tableNames(connection).empty()) << function;
    repository.fail(function, 0);
  }
  // One success lets the first element through, so this attempt breaks off with half of the view
  // read.
  repository.fail("get_Fields", 0x80047000, 1);  // of the second element
  EXPECT_EQ(openForDesign(), QE_E_BUSY);
  repository.fail("get_Fields", 0);
  EXPECT_EQ(openForDesign(), S_OK);
  // After 14 failed attempts there are still two tables and one parameter, so none of them left
  // anything behind that the last one added to.
  EXPECT_EQ(tableNames(connection).size(), 2u);
  const auto parameters = ask(connection.get(), &IQEConnection::get_ConnectionParameters);
  EXPECT_EQ(ask(parameters.get(), &IQEParameters::get_Count), 1);
}

TEST_F(OpenView, IsAvailableOnceItIsLoaded) {
  // The two start with different values, so that a write to either of them before loading would be
  // noticed.
  QEDataSourceAvailabilityEnum dll = QEDataSourceAvailabilityUnknown;
  QEDataSourceAvailabilityEnum server = QEDataSourceNotAvailable;
  EXPECT_EQ(connection->CheckDataSourceAvailability(&dll, &server), S_OK);
  EXPECT_EQ(dll, QEDataSourceAvailabilityUnknown);  // as the host has set them
  EXPECT_EQ(server, QEDataSourceNotAvailable);
  ASSERT_EQ(openForDesign(), S_OK);
  EXPECT_EQ(connection->CheckDataSourceAvailability(&dll, &server), S_OK);
  EXPECT_EQ(dll, QEDataSourceAvailable);
  EXPECT_EQ(server, QEDataSourceAvailable);
}

TEST_F(OpenView, NeedsALogonToTheRepository) {
  manager->put_ClientMode(VARIANT_TRUE);
  repository.logonResult = E_ABORT;
  repository.clientStatus = 2;
  ComPtr<IQEConnections> children;
  EXPECT_EQ(connection->get_ChildConnections(children.put()), QE_E_INVALID_ENTERPRISE_SESSION);
  EXPECT_TRUE(errorText().starts_with(u"Invalid Tavrin Enterprise session:"));

  // The session is replaced first and the connection made anew after it, so that this connection
  // belongs to the session without a manager.
  session = make<CQESession>();  // has no manager
  connection = connectTo(u"Sales");
  EXPECT_EQ(connection->get_ChildConnections(children.put()), QE_E_INVALID_ENTERPRISE_SESSION);
  // The variant that doesn't load needs no logon, and gives a collection even here.
  EXPECT_EQ(connection->get_ChildConnectionsNoLoad(children.put()), S_OK);
  EXPECT_TRUE(children);
}

TEST_F(OpenView, IsRefusedWithoutAViewToOpen) {
  connection = connectTo({});
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_VIEW_DISCONNECTED);
  EXPECT_EQ(errorText(), u"Report that has been disconnected from Semlar View cannot be refreshed.");
  // The refusal comes before anything is asked of the repository.
  EXPECT_EQ(repository.countAll(), 0);
}

TEST_F(OpenView, ResynchronisesItsTables) {
  ASSERT_EQ(openForDesign(), S_OK);
  const auto orders = table(u"All orders");
  QEChangeTypeEnum changes[4] = {};
  EXPECT_EQ(orders->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  for (const auto change : changes) EXPECT_EQ(change, QEChange_None);

  // Hosts keep the tables that they have, and a new list is made of the view.
  EXPECT_EQ(ask(connection.get(), &IQEConnection::get_Tables)->Refresh(), S_OK);
  // The old table is still held in `orders`, so the comparison below can't be misled by a new
  // object at the same address.
  const auto again = table(u"All orders");
  EXPECT_NE(again, orders);
  EXPECT_EQ(ask(ask(again.get(), &IQETable::get_Fields).get(), &IQEFields::get_Count), 2);
  // Differs in case and has two spaces.
  EXPECT_FALSE(table(u"all  orders"));
}

TEST_F(OpenView, LosesATableThatMovesToADatabase) {
  ASSERT_EQ(openForDesign(), S_OK);
  const auto orders = table(u"All orders");
  ComPtr<IQEConnection> database;
  session->CreateConnection(database.put());
  database->put_DatabaseDLL(Bstr(u"odbc").get());
  const std::u16string file = (directory.path() / "new.db").u16string();
  // With NoCreat=0 the SQLite driver creates the file when it isn't there yet.
  database->put_ConnectionString(Bstr(u"DRIVER=SQLite3;NoCreat=0;Database=" + file).get());
  ASSERT_EQ(database->Open(QEOpenConnection_Default), S_OK);
  ComPtr<IQERowset> none;
  // The database gets a table of the very same name, so the removal that is reported below isn't
  // for want of the name.
  database->OpenRowset(Variant(u"CREATE TABLE \"All orders\" (id INTEGER)"), QEOpenRowset_Default, Variant(),
                       none.put());
  EXPECT_EQ(orders->ChangeConnection(database.get()), S_OK);
  QEChangeTypeEnum changes[4] = {};
  EXPECT_EQ(orders->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(changes[0], QEChange_Removed);
}

// Two elements of one name have their own fields.
TEST_F(OpenView, FindsATableByItsIdFirst) {
  // The new element has one field where the first "All orders" has two. Looked up by name, it
  // could be compared with the first and seem changed; by id it is compared with itself.
  sales->addElement(u"All orders", {sales->elements[1]->fields[0]});
  ASSERT_EQ(openForDesign(), S_OK);
  const auto tables = itemsOf<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get());
  ASSERT_EQ(tables.size(), 3u);
  QEChangeTypeEnum changes[4] = {};
  EXPECT_EQ(tables[2]->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(changes[1], QEChange_None);
}

TEST_F(OpenView, SharesTheViewOfAConnectionThatMatches) {
  ASSERT_EQ(openForDesign(), S_OK);
  auto second = connectTo(u"Sales");
  EXPECT_EQ(second->Open(QEOpenConnection_DesignOnly), S_OK);
  // One load for each of the two connections.
  EXPECT_EQ(repository.count("LoadObject"), 2);  // a new connection doesn't know how old its view may be

  // Captures `second` by reference, so after it is assigned a new connection further down, the
  // same lambda compares with that one.
  const auto matches = [&](QEMatchConnectionOptionEnum options) {
    VARIANT_BOOL answer = VARIANT_FALSE;
    EXPECT_EQ(connection->MatchesConnection(second.get(), options, &answer), S_OK);
    return answer == VARIANT_TRUE;
  };
  EXPECT_TRUE(matches(QEMatchConnection_Default));
  EXPECT_TRUE(matches(QEMatchConnection_MatchAuthentication));
  // Dropping the session and asking for one again gives the manager a new one. The view is still
  // the same, so just the match that includes authentication is lost.
  manager->put_EnterpriseSession(nullptr);
  ask(manager.get(), &IQTVEnterpriseSessionManager::get_EnterpriseSession);  // another user's
  EXPECT_TRUE(matches(QEMatchConnection_Default));
  EXPECT_FALSE(matches(QEMatchConnection_MatchAuthentication));

  // The third connection loads the newer view, while `connection` keeps the one that it loaded
  // before.
  ++sales->timeStamp;
  second = connectTo(u"Sales");
  ASSERT_EQ(second->Open(QEOpenConnection_DesignOnly), S_OK);
  EXPECT_FALSE(matches(QEMatchConnection_Default));  // what it has is older
}

// `kind` is used for both the value kind and the prompting kind of the parameter.
struct ParameterCase {
  const char* name;
  std::int32_t kind;
  bool ranges;
  bool discrete;
};

TEST_F(OpenView, DescribesTheViewsParameters) {
  // The first element names its type, from which the braces after it take theirs. The order
  // matters: kinds 0 to 3 become positions 0 to 3 in the list that is checked below.
  for (const ParameterCase& expected : {ParameterCase{"ranges", 0, true, false},
                                        {"discrete", 1, false, true},
                                        {"both", 2, true, true},
                                        {"neither", 3, false, false}}) {
    // Widens the name character by character, which is right for ASCII.
    auto& parameter = sales->addParameter({std::u16string(expected.name, expected.name + strlen(expected.name)),
                                           expected.kind == 0 ? 300 : static_cast<std::int32_t>(QEDateValue), 10});
    parameter.valueKind = expected.kind;
    parameter.promptingKind = expected.kind;
    parameter.editMask = u"##";
    // Just the parameter of kind 2 gets a bound and default values; the checks at position 2 rely
    // on it.
    if (expected.kind != 2) continue;
    parameter.minimumValue = make<MemoryValue>(Variant::fromDate(5));
    parameter.defaultValues->add(Variant::fromDate(7), u"the seventh");
    parameter.defaultValues->items.push_back(ComPtr<IUnknown>(make<ReportFields>()->unknown()));  // no value
    parameter.defaultValues->add(Variant::fromDate(9));
  }
  ASSERT_EQ(openForDesign(), S_OK);
  const auto parameters = itemsOf<IQEParameter>(ask(connection.get(), &IQEConnection::get_ConnectionParameters).get());
  ASSERT_EQ(parameters.size(), 4u);
  const auto isSet = [](const auto& parameter, auto getter) { return ask(parameter.get(), getter) == VARIANT_TRUE; };
  for (std::int32_t kind = 0; kind < 4; ++kind) {
    const auto& parameter = parameters[static_cast<std::size_t>(kind)];
    EXPECT_EQ(isSet(parameter, &IQEParameter::get_AllowsRanges), kind == 0 || kind == 2);
    EXPECT_EQ(isSet(parameter, &IQEParameter::get_AllowsDiscreteValues), kind == 1 || kind == 2);
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_promptingTime),
              kind == 0 ? QEParameterExternalUsage : QEParameterDataFetchingPrompting);
    EXPECT_EQ(ask(parameter.get(), &IQEField::get_DataType), kind == 0 ? QEStringValue : QEDateValue);
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_EditMask), u"##");
  }
  EXPECT_EQ(ask(parameters[2].get(), &IQEParameter::get_MinimumValue).date, 5);
  // No maximum was set.
  EXPECT_EQ(ask(parameters[2].get(), &IQEParameter::get_MaximumValue).vt, VT_EMPTY);
  const Variant descriptions = ask(parameters[2].get(), &IQEParameter::get_DefaultValueDescriptions);
  const SafeArrayElements texts(VariantGetArray(descriptions));
  // Three defaults give three descriptions: the object without a value keeps its place, so
  // descriptions and values stay in step. The last default has no description and shows as an
  // empty variant.
  ASSERT_EQ(texts.size(), 3u);
  EXPECT_EQ(VariantGetString(texts[0]), u"the seventh");
  EXPECT_EQ(texts[2].vt, VT_EMPTY);

  // Starts as modified, so that the answer has to be written for the check to pass.
  QEChangeTypeEnum changes = QEChange_Modified;
  EXPECT_EQ(connection->ResyncConnectionParameters(&changes), S_OK);
  EXPECT_EQ(changes, QEChange_None);
}

// A wide view: what is asked of the repository grows with its fields, and with nothing else.
TEST_F(OpenView, AsksForEachFieldOnce) {
  const auto callsFor = [&](int elements) {
    const std::u16string name = u"Wide" + toText(static_cast<std::int64_t>(elements));
    auto& wide = repository.addView(name);
    for (int i = 0; i < elements; ++i) wide.addElement(name, sales->elements[0]->fields);
    // Taken once the view is built, so that only connecting and opening are measured.
    const int before = repository.countAll();
    EXPECT_EQ(connectTo(name)->Open(QEOpenConnection_DesignOnly), S_OK);
    return repository.countAll() - before;
  };
  // The first open would otherwise carry the calls of the logon and distort the smallest
  // measurement.
  openForDesign();  // logs on
  const int none = callsFor(0);
  // Opening an empty view is the fixed cost and is taken off both sides. At c calls for each
  // element, 40 elements cost 40c and 4 cost 4c, exactly ten times less. If the cost grew with the
  // square, the ratio would be 100.
  EXPECT_EQ(callsFor(40) - none, 10 * (callsFor(4) - none));
}

}  // namespace
}  // namespace tv
