/*
 * Checks how a connection to a view builds the data connections beneath it, one for each file that
 * the view's tables come from. The fixture's view has three tables in two files. children() asks
 * for the child connections, which makes the engine build them, and built() then looks at the
 * result inside the engine. The tests cover what is built and how many repository calls it costs,
 * logons and stored passwords, rights, parameters that force a rebuild, and failures halfway.
 * Several tests put a new connection in place of the fixture's, and built() follows whichever is
 * current.
 */
#include <tvplatform/registry.h>

#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_fixture.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

using Names = std::vector<std::u16string>;

// Orders and customers lie in one file, parts in another.
struct DataConnectionsOfAView : SemlarViewTest {
  DataConnectionsOfAView() {
    // Parts stands between the two tables of shop, so the expected order of orders, customers,
    // parts shows that tables are grouped by their data connection.
    sales->tables = {&orders, &parts, &customers};
    sales->addElement(u"Orders", orders.fields);
    connection = connectTo(u"Sales");
  }

  // Belongs to the connection of the moment, so the reference mustn't be kept once that is
  // replaced.
  DataConnections& built() { return SemlarViewSource::of(connection.get())->dataConnections(); }
  ComPtr<IQEConnections> children() {
    ComPtr<IQEConnections> list;
    EXPECT_EQ(connection->get_ChildConnections(list.put()), S_OK) << toUtf8(errorText());
    return list;
  }
  // By the files that they lead to.
  Names sources(IQEConnections* list) {
    Names names;
    for (const auto& item : itemsOf<IQEConnection>(list)) {
      const std::u16string text = logonValue(item.get(), u"Connection String");
      // A text that ends in /shop.db gives shop.db. Without a slash, rfind returns npos, adding 1
      // wraps to 0, and the whole text is kept.
      names.push_back(text.substr(text.rfind(u'/') + 1));
    }
    return names;
  }
  Names aliases() {
    Names names;
    for (const auto& table : built().tables()) names.push_back(ask(table.get(), &IQETable::get_Alias));
    return names;
  }
  // Also of a password, as the driver gets it.
  static std::u16string logonValue(IQEConnection* connection, std::u16string_view name) {
    // Goes through the engine's own property object because get_Value refuses to show a password.
    // The text (none) means that the property doesn't exist, as distinct from one that is empty.
    const auto properties = ask(connection, &IQEConnection::get_LogonProperties);
    const auto property = engineObject<CQEProperty>(findItem<IQEProperty>(properties.get(), Variant(name)).get());
    return property ? std::u16string(VariantGetString(property->value())) : u"(none)";
  }
  void logOn(IQEConnection* child, const char16_t* userName, const char16_t* user, const char16_t* password) {
    const std::u16string text = logonValue(child, u"Connection String");
    // The child's own connection string goes along, in quotes so that separators inside it don't
    // end it early.
    const std::u16string properties =
        u"Connection String=\"" + text + u"\";" + userName + u"=" + user + u";Password=" + password;
    EXPECT_EQ(child->put_ConnectionString(Bstr(properties).get()), S_OK);
  }
  ComPtr<IQEParameterValues> values(std::u16string_view name, const Variant& value) {
    const auto list = make<CQEParameterValues>(session->sessionLink());
    const auto parameter =
        make<CQEParameter>(session->sessionLink(), ParameterDescription{.name = std::u16string(name)});
    EXPECT_EQ(list->Add(parameter.get(), value), S_OK);
    return list;
  }

  // Members are initialised in the order of their declaration, so the files have to stand before
  // the tables that are added to them.
  MemoryDataConnection& shop = addFile(u"shop");
  MemoryDataConnection& stock = addFile(u"stock");
  MemoryTable& orders = repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"part", QEInt32sValue}});
  MemoryTable& customers = repository.addTable(shop, u"customers", {{u"name"}});
  MemoryTable& parts = repository.addTable(stock, u"parts", {{u"id", QEInt32sValue}});
  MemoryView* sales = &repository.addView(u"Sales");
  ComPtr<IQEConnection> connection;
};

TEST_F(DataConnectionsOfAView, AreMadeOnceWithTheirTables) {
  const auto list = children();
  EXPECT_EQ(sources(list.get()), (Names{u"shop.db", u"stock.db"}));
  EXPECT_EQ(aliases(), (Names{u"orders", u"customers", u"parts"}));
  for (const auto& child : itemsOf<IQEConnection>(list.get())) {
    EXPECT_EQ(ask(child.get(), &IQEConnection::get_Hidden), VARIANT_TRUE);
    EXPECT_EQ(stateOf(child), QEConnectionClosed);
  }
  EXPECT_EQ(built().find(shop.cuid), engineObjectPointer<CQEConnection>(itemsOf<IQEConnection>(list.get())[0].get()));
  EXPECT_FALSE(built().find(u"another"));

  const int calls = repository.countAll();
  // The second request returns the very same list and doesn't go to the repository at all.
  EXPECT_EQ(children(), list);
  EXPECT_EQ(repository.countAll(), calls);
}

// The repository is asked about each table once, however many data connections there are.
TEST_F(DataConnectionsOfAView, CostCallsInProportionToTheTables) {
  // Each table gets a file of its own, so count is the number of tables and of data connections
  // alike.
  const auto callsFor = [&](int count) {
    const std::u16string name = u"Wide" + toText(std::int64_t{count});
    MemoryView& view = repository.addView(name);
    view.addElement(u"Element", {});
    for (int i = 0; i < count; ++i)
      view.tables.push_back(&repository.addTable(addFile(name + toText(std::int64_t{i})), u"t", {{u"a"}, {u"b"}}));
    connection = connectTo(name);
    const int before = repository.countAll();
    children();
    return repository.countAll() - before;
  };
  const int none = callsFor(0);
  // If the cost is linear, 36 more tables cost 9 times what 4 more do. Were it to grow with the
  // square, the left side would go with 1600 - 16 = 1584 and the right with 9 * (64 - 16) = 432.
  EXPECT_EQ(callsFor(40) - callsFor(4), 9 * (callsFor(8) - callsFor(4)));
  // Keeps the equation above from holding merely because no calls were counted.
  EXPECT_GT(callsFor(4), none);
}

TEST_F(DataConnectionsOfAView, AreLoggedOnToByTheHostOrWithTheStoredPassword) {
  const TemporaryDirectory store;
  // Sends registry access to a temporary directory, so the key below doesn't touch the machine's
  // own settings.
  useRegistryStore(store.path() / "user", store.path() / "machine");
  ASSERT_EQ(writeRegistryValue(RegistryRoot::currentUser, u"Software\\Orvella\\10.2\\Tavrin Reports\\QueryEngine",
                               u"StoredPasswordKey", u"00CF3BA3E3CC6CC2887CA4115725F521"),
            S_OK);
  MemoryDataConnection& archive = addFile(u"archive");
  sales->tables.push_back(&repository.addTable(archive, u"old", {}));
  // All three have the same stored password, so only the prompt mode makes the difference. Shop,
  // left as it is, is offered to the host without a password. Stock, with mode 1, gets the stored
  // one. Archive, with mode 2, is neither offered nor given a password.
  for (MemoryDataConnection* each : {&shop, &stock, &archive})
    each->info->storedPassword = u"AAUBYlFAFyuBQGbH5U/AvWDs1ZiieAU8xeFciYv+WUNJec==";  // "s3cret"
  stock.setPromptMode(1);
  archive.setPromptMode(2);

  EXPECT_EQ(sources(children().get()), Names{u"shop.db"});
  EXPECT_EQ(sources(built().all().get()), (Names{u"shop.db", u"stock.db", u"archive.db"}));
  EXPECT_EQ(logonValue(built().find(shop.cuid), u"Password"), u"(none)");
  EXPECT_EQ(logonValue(built().find(stock.cuid), u"Password"), u"s3cret");
  EXPECT_EQ(logonValue(built().find(archive.cuid), u"Password"), u"(none)");

  // One that has been corrected meanwhile counts at the next opening.
  archive.setPromptMode(0);
  for (const auto& [stored, password] :
       {std::pair{stock.info->storedPassword, u"s3cret"},
        std::pair{std::u16string(u"DA0ODxAREhMUFRYX+gGryz/W758ROjeTLzRY4oOSGVud"), u"n3wer"}}) {
    // Changed while the connection is closed. Each round closes it again, since the stored
    // password is read anew at an opening.
    stock.info->storedPassword = stored;
    ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
    EXPECT_EQ(logonValue(built().find(stock.cuid), u"Password"), password);
    EXPECT_EQ(connection->Close(), S_OK);
  }
  // A password that can't be read fails the opening; it isn't just left out.
  stock.info->storedPassword = u"damaged";
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), E_INVALIDARG);
  EXPECT_NE(errorText().find(u"can't be deciphered"), std::u16string::npos) << toUtf8(errorText());
}

TEST_F(DataConnectionsOfAView, CannotBeOpenedWithoutTheRight) {
  // Starts from a new connection each time, so nothing learned about the right in an earlier call
  // can decide the answer. OpenUsedChildren has to give the same result as opening the child
  // directly.
  const auto isRefused = [&] {
    connection = connectTo(u"Sales");
    const auto child = itemsOf<IQEConnection>(children().get()).front();
    const HRESULT opened = child->Open(QEOpenConnection_Default);
    EXPECT_EQ(child->OpenUsedChildren(nullptr, QEOpenConnection_Default), opened);
    return child->Open(QEOpenConnection_Default) == QE_E_OPEN_FAILED && errorText() == u"Failed to open the connection";
  };
  EXPECT_FALSE(isRefused());
  shop.usersWithoutRight = {repository.userId};
  EXPECT_TRUE(isRefused());
  // The view's own connection can't be opened either if one of its data connections is refused.
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_OPEN_FAILED);
  shop.usersWithoutRight.clear();
  EXPECT_FALSE(isRefused());
  repository.fail("HasRight", 0x80047000);
  EXPECT_TRUE(isRefused());  // a right that nobody can tell of is none
}

TEST_F(DataConnectionsOfAView, HaveTablesOfAllKinds) {
  const auto parameter = make<MemoryParameter>(repository, MemoryFieldDescription{u"region"});
  // Apart from name, kinds and linkability the tables are set up alike, each with a parameter and
  // a command text. Differences in the result therefore come from these alone.
  const auto add = [&](const char16_t* name, std::vector<GUID> kinds, bool isLinkable = true) {
    MemoryTable& table = repository.addTable(shop, name, {{u"a"}});
    table.kinds = std::move(kinds);
    table.properties->values[u"Table_IsLinkable"] = Variant(isLinkable);
    table.parameters = {ComPtr<IUnknown>(make<ReportFields>()->unknown()), ComPtr<IUnknown>(parameter->unknown())};
    table.commandText = u"SELECT 1 AS a";
    return &table;
  };
  sales->tables = {
      add(u"base", {}),
      add(u"unlinkable", {}, false),
      add(u"a", {IRepositoryTableKindA::iid}),
      add(u"b", {IRepositoryTableKindB::iid}),
      add(u"c", {IRepositoryTableKindC::iid}),
      add(u"procedure", {IDataProcedure::iid}),
      add(u"command", {ICommandTable::iid}),
      add(u"both", {IDataProcedure::iid, ICommandTable::iid}),
      add(u"silent", {}),
  };
  // The table named silent has no properties to ask; it is to count as a linkable base table.
  sales->tables.back()->properties = nullptr;
  children();

  struct Expected {
    QETableTypeEnum type;
    bool isLinkable;
    int parameters;
  };
  // In the order of the tables above. Kinds B and C aren't linkable although their property says
  // so. The one that is both procedure and command becomes a rowset table but keeps the
  // procedure's parameter.
  constexpr Expected expected[] = {
      {QETableType_BaseTable, true, 0},   {QETableType_BaseTable, false, 0},  {QETableType_BaseTable, true, 0},
      {QETableType_BaseTable, false, 0},  {QETableType_BaseTable, false, 0},  {QETableType_StoredProc, true, 1},
      {QETableType_RowsetTable, true, 0}, {QETableType_RowsetTable, true, 1}, {QETableType_BaseTable, true, 0}};
  ASSERT_EQ(built().tables().size(), std::size(expected));
  for (std::size_t i = 0; i < std::size(expected); ++i) {
    CQETable* const table = built().tables()[i].get();
    const std::string name = toUtf8(ask(table, &IQETable::get_Name));
    const auto parameters = ask(table, &IQETable::get_Parameters);
    EXPECT_EQ(ask(table, &IQETable::get_Type), expected[i].type) << name;
    EXPECT_EQ(ask(table, &IQETable::get_IsLinkable) == VARIANT_TRUE, expected[i].isLinkable) << name;
    EXPECT_EQ(ask(parameters.get(), &IQEParameters::get_Count), expected[i].parameters) << name;
    EXPECT_EQ(ask(ask(table, &IQETable::get_Fields).get(), &IQEFields::get_Count), 1) << name;
    // Every table has a command text, but only a rowset table may show it.
    EXPECT_EQ(ask(table, &IQETable::get_RowsetCommandText).empty(), expected[i].type != QETableType_RowsetTable);
  }
}

// Parameters may lead a data connection elsewhere. The host needn't log on to the others again.
TEST_F(DataConnectionsOfAView, FollowTheParametersOfADynamicOne) {
  const auto region = make<MemoryParameter>(repository, MemoryFieldDescription{u"region"});
  stock.isDynamic = true;
  stock.parameters = {region};
  region->defaultValues->add(Variant(u"north"));
  region->defaultValues->add(Variant(u"south"));
  const auto current = [&] {
    // Anything but exactly one value counts as none, so a refused value left beside the next one
    // wouldn't pass for it.
    const auto& items = region->currentValues->items;
    return items.size() == 1 ? ask(query<IDiscreteParameterValue>(items[0]).get(), &IParameterValue::get_Value)
                             : Variant();
  };
  stock.checkAccess = [&] { return VariantGetString(current()) == u"south" ? S_OK : failureCode(0x80047012); };

  const auto list = children();
  EXPECT_EQ(sources(list.get()), Names{u"shop.db"});  // a dynamic one is never the host's to log on to
  // North comes first among the defaults and is refused by checkAccess; south is the one that
  // stays.
  EXPECT_EQ(VariantGetString(current()), u"south");
  ComPtr<IQEConnection> child = itemsOf<IQEConnection>(list.get()).front();
  // Given as User, and read back below as UserID.
  logOn(child.get(), u"User", u"ann", u"secret");

  // Each setting of values leads to exactly one rebuild, even though the view has no parameter
  // called any. The list object stays the same while the children in it are new, and the host's
  // logon is carried over to them.
  for (int i = 0; i < 2; ++i) {
    const auto before = built().buildNumber();
    const int rights = repository.count("CheckAccess");
    EXPECT_EQ(connection->SetConnectionParameterValues(values(u"any", Variant(i)).get()), S_OK);
    EXPECT_EQ(children(), list);
    EXPECT_EQ(built().buildNumber(), before + 1);
    EXPECT_EQ(repository.count("CheckAccess"), rights);  // it has its value
    const auto next = itemsOf<IQEConnection>(list.get()).front();
    EXPECT_NE(next, child);
    child = next;
    EXPECT_EQ(logonValue(child.get(), u"UserID"), u"ann");
    EXPECT_EQ(logonValue(child.get(), u"Password"), u"secret");
    Variant shown;
    const auto password =
        findItem<IQEProperty>(ask(child.get(), &IQEConnection::get_LogonProperties).get(), Variant(u"Password"));
    // The password that was carried over is there for the driver but still can't be read by the
    // host.
    EXPECT_EQ(password->get_Value(&shown), QE_E_WRITE_ONLY);
  }
  // The rebuilds replaced the tables and didn't add to them.
  EXPECT_EQ(aliases().size(), 3u);
}

// The user may reach only the south. The repository fails to take back the north, which is tried first.
struct RefusedDefaultValue : DataConnectionsOfAView {
  RefusedDefaultValue() {
    stock.isDynamic = true;
    stock.parameters = {ComPtr<MemoryParameter>(&region)};
    // Compares the whole list. North left over beside south makes two values and is refused, just
    // like north alone.
    stock.checkAccess = [this] { return current() == Names{u"south"} ? S_OK : failureCode(0x80047012); };
    region.defaultValues->add(Variant(u"north"));
    region.defaultValues->add(Variant(u"south"));
    // Both ways of getting rid of a value fail: emptying the list and putting another in its
    // place.
    repository.fail("RemoveAll", 0x80047000);
    repository.fail("put_CurrentValues", 0x80047000);
  }
  Names current() const {
    Names texts;
    for (const auto& item : region.currentValues->items)
      texts.emplace_back(
          VariantGetString(ask(query<IDiscreteParameterValue>(item).get(), &IParameterValue::get_Value)));
    return texts;
  }
  HRESULT open() { return connection->Open(QEOpenConnection_Default); }
  // A code of 0 lifts the failure that was set for the function.
  void mendRepository() {
    repository.fail("RemoveAll", 0);
    repository.fail("put_CurrentValues", 0);
  }

  MemoryParameter& region = sales->addParameter({u"Region"});
};

TEST_F(RefusedDefaultValue, IsNotTakenForACurrentOne) {
  EXPECT_TRUE(FAILED(open()));
  // The second attempt finds north still in the list. It mustn't take it for a value that somebody
  // chose, or south would never be tried once the repository works again.
  EXPECT_TRUE(FAILED(open()));
  mendRepository();
  EXPECT_EQ(open(), S_OK);
  EXPECT_EQ(current(), Names{u"south"});
}

TEST_F(RefusedDefaultValue, IsNotUsedByAnotherConnectionToTheView) {
  EXPECT_TRUE(FAILED(open()));
  // The first connection stays alive, and the second one meets the value that it left behind in
  // the same view.
  const auto first = std::exchange(connection, connectTo(u"Sales"));
  EXPECT_TRUE(FAILED(open()));
  mendRepository();
  EXPECT_EQ(open(), S_OK);
  EXPECT_EQ(current(), Names{u"south"});
}

TEST_F(RefusedDefaultValue, IsReplacedWhereItCannotBeRemoved) {
  // RemoveAll still fails, but a new list can be put in place. The opening fails all the same, yet
  // north doesn't remain.
  repository.fail("put_CurrentValues", 0);
  EXPECT_TRUE(FAILED(open()));
  EXPECT_TRUE(current().empty());
}

TEST_F(RefusedDefaultValue, GivesWayToTheHostsValue) {
  EXPECT_TRUE(FAILED(open()));
  mendRepository();
  ASSERT_EQ(connection->SetConnectionParameterValues(values(u"Region", Variant(u"east")).get()), S_OK);
  EXPECT_EQ(open(), S_OK);
  // East wouldn't pass checkAccess, but a value from the host is taken as it is, and the defaults
  // aren't tried.
  EXPECT_EQ(current(), Names{u"east"});
}

TEST_F(DataConnectionsOfAView, StayAsTheyAreWithoutADynamicOne) {
  children();
  // Counts get_Tables because a rebuild would have to ask for the tables again.
  const int calls = repository.count("get_Tables");
  EXPECT_EQ(connection->SetConnectionParameterValues(values(u"any", Variant(1)).get()), S_OK);
  children();
  EXPECT_EQ(repository.count("get_Tables"), calls);
}

// Whatever call fails, the next attempt makes each of them once.
TEST_F(DataConnectionsOfAView, AreMadeAllOrNone) {
  // Opens the view beforehand, so the failures below hit the building of the data connections.
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  for (const char* function : {"get_TableModel", "get_Tables", "get_DataConnection", "get_CUID", "GetInteger",
                               "get_Attributes", "get_Alias", "get_QualifiedName", "get_Fields", "get_Properties"}) {
    // With 0 the first call of the function fails; with 1 it works once, so that the failure comes
    // when something has already been made. A function that is called only once then doesn't fail
    // at all, which is why the result is looked at below.
    for (const int successes : {0, 1}) {
      repository.fail(function, 0x80047012, successes);
      ComPtr<IQEConnections> list;
      const HRESULT result = connection->get_ChildConnections(list.put());
      if (successes == 0) {
        // The repository's 0x80047012 reaches the caller as 0x80049306, along with the
        // repository's own message.
        EXPECT_EQ(result, failureCode(0x80049306)) << function;
        EXPECT_EQ(errorText(), u"No Security Right:  - the repository's own words") << function;
      }
      EXPECT_EQ(repository.openScopes, 0) << function;
      // Either both data connections are there or none; a half-built set mustn't be seen.
      EXPECT_EQ(built().all()->size(), FAILED(result) ? 0u : 2u) << function;
      // After a success there would be nothing left to build, so the next round needs a new
      // connection. After a failure the same one is used again, which tests the new attempt.
      if (SUCCEEDED(result)) connection = connectTo(u"Sales");
      repository.fail(function, 0);
    }
  }
  EXPECT_EQ(sources(children().get()), (Names{u"shop.db", u"stock.db"}));
  EXPECT_EQ(aliases().size(), 3u);
}

// A value kind of the parameter, whether a range or a single value is passed, and how many
// discrete values and ranges should arrive.
struct ValueCase {
  std::int32_t kind;
  bool isRange;
  std::size_t discrete;
  std::size_t ranges;
};

TEST_F(DataConnectionsOfAView, PassParameterValuesToTheView) {
  MemoryParameter& parameter = sales->addParameter({u"Region"});
  MemoryParameter& other = sales->addParameter({u"Other"});
  other.currentValues->add(Variant(1));
  // Null is accepted even before the view is open, while a real value has nowhere to go yet and
  // fails.
  ASSERT_EQ(connection->SetConnectionParameterValues(nullptr), S_OK);
  EXPECT_EQ(connection->SetConnectionParameterValues(values(u"Region", Variant(1)).get()), E_FAIL);  // no view yet
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);

  ComPtr<IQERangeValue> range;
  session->CreateRangeValue(range.put());
  range->put_StartValue(Variant(3));
  // Only the start is made exclusive. The end keeps its default, which has to arrive as inclusive:
  // 3 is left out, 9 belongs to the range.
  range->put_StartInclusive(VARIANT_FALSE);
  range->put_EndValue(Variant(9));
  // Kind 0 takes ranges only, and a single value is dropped without an error. Kind 1 takes
  // discrete values only, so a range arrives as one of them. Kind 2 takes both as they are. The
  // counts don't add up over the rounds, since new values replace the earlier ones.
  for (const ValueCase& expected : {ValueCase{0, true, 0, 1}, ValueCase{0, false, 0, 0}, ValueCase{1, true, 1, 0},
                                    ValueCase{1, false, 1, 0}, ValueCase{2, true, 0, 1}, ValueCase{2, false, 1, 0}}) {
    parameter.valueKind = expected.kind;
    const Variant value = expected.isRange ? Variant(range.get()) : Variant(5);
    ASSERT_EQ(connection->SetConnectionParameterValues(values(u" region", value).get()), S_OK);
    ASSERT_EQ(parameter.currentValues->items.size(), expected.discrete) << expected.kind;
    ASSERT_EQ(parameter.currentValues->ranges.size(), expected.ranges) << expected.kind;
    if (expected.ranges > 0) {
      const auto& passed = parameter.currentValues->ranges[0];
      EXPECT_EQ(passed.start.lVal, 3);
      EXPECT_EQ(passed.startBound, RepositoryRangeBound_Exclusive);
      EXPECT_EQ(passed.end.lVal, 9);
      EXPECT_EQ(passed.endBound, RepositoryRangeBound_Inclusive);
    }
  }
  EXPECT_EQ(other.currentValues->items.size(), 1u);  // of which nothing was said
}

TEST_F(DataConnectionsOfAView, SayWhatTheViewCanDo) {
  const auto capability = [&](const ComPtr<IQEProperties>& properties, const char16_t* name) {
    return ask(findItem<IQEProperty>(properties.get(), Variant(name)).get(), &IQEProperty::get_Value);
  };
  // Asking for the properties is enough to build both data connections; the view needn't be opened
  // for it.
  const auto properties = ask(connection.get(), &IQEConnection::get_Properties);
  EXPECT_EQ(built().all()->size(), 2u);
  EXPECT_EQ(capability(properties, u"Can Push Down Sorting").boolVal, VARIANT_TRUE);
  EXPECT_EQ(capability(properties, u"Can Do Select Distinct").boolVal, VARIANT_FALSE);
  EXPECT_EQ(capability(properties, u"Supported Join Types").lVal, 0x7FFFFFFF);
  EXPECT_EQ(capability(properties, u"Can Push Down Or Selections").vt, VT_EMPTY);  // known once they are open
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
  EXPECT_EQ(capability(ask(connection.get(), &IQEConnection::get_Properties), u"Can Push Down Or Selections").boolVal,
            VARIANT_TRUE);
}

// A client reads what it knows without a way to the repository.
TEST_F(DataConnectionsOfAView, KeepTheirPropertiesOnAClient) {
  // With a dynamic data connection, new values normally mean a rebuild, and so calls to the
  // repository.
  stock.isDynamic = true;
  // Has the properties determined once, so that there is something known to answer from later.
  ask(connection.get(), &IQEConnection::get_Properties);
  const auto callsAfterNewValues = [&] {
    EXPECT_EQ(connection->SetConnectionParameterValues(values(u"any", Variant(1)).get()), S_OK);
    const int before = repository.countAll();
    EXPECT_TRUE(ask(connection.get(), &IQEConnection::get_Properties));
    return repository.countAll() - before;
  };
  EXPECT_GT(callsAfterNewValues(), 0);
  const auto settings = ask(session.get(), &IQESession::get_Properties);
  findItem<IQEProperty>(settings.get(), Variant(u"Runtime Location"))
      ->put_Value(Variant(std::int32_t{QERuntimeLocation_Client}));
  // On a client the same step has to return properties without a single repository call.
  EXPECT_EQ(callsAfterNewValues(), 0);
}

}  // namespace
}  // namespace tv
