#include "session/tables/cqe_table.h"

#include <tvplatform/registry.h>

#include "engine/session/tables/tables_fixture.h"
#include "session/tables/aliases.h"
#include "temporary_directory.h"

namespace tv {
namespace {

Owned<DbIndexInfo> index(const char16_t* name, const char16_t* field, bool isUnique = false) {
  Owned<DbIndexInfo> index;
  setText(index->name, name);
  index->fieldNames = new char16_t* [1] {};
  index->fieldCount = 1;
  setText(index->fieldNames[0], field);
  index->hasUniqueValues = isUnique;
  return index;
}
Owned<DbParameterInfo> parameter(const char16_t* name) {
  Owned<DbParameterInfo> parameter;
  if (name) setText(parameter->name, name);
  parameter->valueType = QEInt32sValue;
  return parameter;
}

struct Changes {
  QEChangeTypeEnum table = QEChange_None;
  QEChangeTypeEnum fields = QEChange_None;
  QEChangeTypeEnum parameters = QEChange_None;
  QEChangeTypeEnum indexes = QEChange_None;
  bool operator==(const Changes&) const = default;
  friend void PrintTo(const Changes& c, std::ostream* out) {
    *out << c.table << ' ' << c.fields << ' ' << c.parameters << ' ' << c.indexes;
  }
};
constexpr auto addedAndRemoved = static_cast<QEChangeTypeEnum>(QEChange_Added | QEChange_Removed);

struct Table : TablesTest {
  explicit Table(const std::vector<std::string>& missingExports = {}) : TablesTest(missingExports) {
    driver->tables = {{.name = u"Orders",
                       .columns = {{u"Id", QEInt32sValue, 4}, {u"Name", QEStringValue, 20}, {u"Day", QEDateValue}},
                       .children = {u"Lines", u"Lines"},
                       .parameters = {parameter(u"Year"), parameter(nullptr)},
                       .indexes = {index(u"ById", u"Id"), index(u"ByDay", u"Day")}},
                      {u"Lines", {{u"No"}}}};
    driver->forgetCalls();
    orders = table(u"Orders");
  }

  ComPtr<IQEFields> fields() { return ask(orders.get(), &IQETable::get_Fields); }
  ComPtr<IQEField> field(const char16_t* name) { return item<IQEField>(fields(), Variant(name)); }
  ComPtr<IQEParameters> parameters() { return ask(orders.get(), &IQETable::get_Parameters); }
  ComPtr<IQEIndexes> indexes() { return ask(orders.get(), &IQETable::get_Indexes); }
  Script::Table& source() { return driver->tables[0]; }

  Changes resync(std::int32_t options = QEResyncOptions_Default, HRESULT expected = S_OK) {
    Changes changes;
    EXPECT_EQ(orders->ResyncEx(nullptr, &changes.table, &changes.fields, &changes.parameters, &changes.indexes,
                               static_cast<QEResyncOptionEnum>(options)),
              expected);
    return changes;
  }
  // Everything that can be has been fetched.
  void fetchAll() {
    fields();
    parameters();
    indexes();
  }

  ComPtr<IQETable> orders;
};

// ---- Members ----

TEST_F(Table, MembersAreFetchedOnce) {
  EXPECT_EQ(names(indexes()), (Names{u"ById", u"ByDay"}));
  EXPECT_EQ(driver->countCalls("DbFetchTableFields"), 1);  // indexes refer to them
  EXPECT_EQ(names(fields()), (Names{u"Id", u"Name", u"Day"}));
  EXPECT_EQ(names(parameters()), (Names{u"Year", u"Param2"}));
  fetchAll();
  for (const char* entryPoint : {"DbFetchTableFields", "DbFetchTableParameters", "DbFetchTableIndexes"})
    EXPECT_EQ(driver->countCalls(entryPoint), 1) << entryPoint;
  EXPECT_EQ(fields()->Add(field(u"Id").get()), QE_E_READ_ONLY);
}

TEST_F(Table, FailedFetchIsTriedAgainExceptOfIndexes) {
  const DriverError failure(1000, u"Locked.");
  driver->failures = {{"DbFetchTableFields", failure}, {"DbFetchTableParameters", failure}};
  ComPtr<IQEFields> noFields;
  ComPtr<IQEParameters> noParameters;
  ComPtr<IQEIndexes> noIndexes;
  EXPECT_TRUE(FAILED(orders->get_Fields(noFields.put())));
  EXPECT_EQ(errorText(), u"Locked.");
  EXPECT_TRUE(FAILED(orders->get_Parameters(noParameters.put())));
  EXPECT_TRUE(FAILED(orders->get_Indexes(noIndexes.put())));
  driver->failures = {{"DbFetchTableIndexes", failure}};
  EXPECT_EQ(names(fields()).size(), 3u);
  EXPECT_EQ(names(parameters()).size(), 2u);
  EXPECT_TRUE(FAILED(orders->get_Indexes(noIndexes.put())));
  driver->failures.clear();
  EXPECT_EQ(names(indexes()), Names{});
}

struct OldDriver : Table {
  OldDriver()
      : Table({"DbFetchTableParameters", "DbFetchTableIndexes", "DbCheckValidAlias", "DbFetchChildTableAndFieldList"}) {
  }
};

TEST_F(OldDriver, KnowsNoParametersIndexesAndChildren) {
  EXPECT_EQ(names(parameters()), Names{});
  EXPECT_EQ(names(indexes()), Names{});
  ComPtr<IQETables> children;
  EXPECT_EQ(orders->get_ChildTables(children.put()), S_OK);
  EXPECT_FALSE(children);
}

TEST_F(Table, TableMadeByHandHasNoSourceUntilItsConnectionIsOpen) {
  const auto early = secondConnection();
  connection = early;
  orders = makeTable(u"Orders");
  const auto empty = fields();
  EXPECT_EQ(names(empty), Names{});
  EXPECT_EQ(names(parameters()), Names{});
  EXPECT_EQ(resync(0, QE_E_CONNECTION_CLOSED), Changes{});
  early->Open(QEOpenConnection_Default);
  EXPECT_EQ(fields(), empty);
  EXPECT_EQ(resync().fields, QEChange_Added);
  EXPECT_EQ(names(fields()).size(), 3u);
}

TEST_F(Table, MemberMadeByHandIsAllThereIs) {
  ComPtr<IQEField> made;
  EXPECT_EQ(orders->MakeFieldWithId(Bstr(u"f1").get(), Bstr(u"Mine").get(), nullptr, QEStringValue,
                                    QEFieldKind_Database, 5, 0, made.put()),
            S_OK);
  EXPECT_EQ(ask(made.get(), &IQEField::get_Id), u"f1");
  ComPtr<IQEParameter> parameter;
  EXPECT_EQ(orders->MakeParameter(Bstr(u"P").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_TRUE,
                                  VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put()),
            S_OK);
  EXPECT_EQ(names(fields()), Names{u"Mine"});
  EXPECT_EQ(names(parameters()), Names{u"P"});
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_table), orders);
  EXPECT_EQ(driver->countCalls("DbFetchTableFields") + driver->countCalls("DbFetchTableParameters"), 0);
}

TEST_F(Table, ChildTablesAreNewEachTime) {
  const auto children = ask(orders.get(), &IQETable::get_ChildTables);
  EXPECT_EQ(names(children), (Names{u"Lines", u"Lines"}));
  const auto lines = item<IQETable>(children, Variant(0));
  EXPECT_EQ(names(ask(lines.get(), &IQETable::get_Fields)), Names{u"No"});
  EXPECT_NE(item<IQETable>(ask(orders.get(), &IQETable::get_ChildTables), Variant(0)), lines);
  EXPECT_EQ(children->Add(orders.get()), S_OK);
  EXPECT_EQ(children->Refresh(), E_NOTIMPL);
}

TEST_F(Table, CopyHasMembersOfItsOwn) {
  fetchAll();
  orders->put_FileName(Bstr(u"orders.db").get());
  ComPtr<IQETable> copy;
  ASSERT_EQ(orders->MakeCopy(copy.put()), S_OK);
  const auto copiedFields = ask(copy.get(), &IQETable::get_Fields);
  EXPECT_EQ(names(copiedFields), names(fields()));
  EXPECT_NE(item<IQEField>(copiedFields, Variant(0)), field(u"Id"));
  EXPECT_EQ(ask(item<IQEIndex>(ask(copy.get(), &IQETable::get_Indexes), Variant(0)).get(), &IQEIndex::get_table), copy);
  EXPECT_EQ(names(ask(copy.get(), &IQETable::get_Parameters)), names(parameters()));
  EXPECT_EQ(ask(copy.get(), &IQETable::get_FileName), u"");
  EXPECT_EQ(driver->countCalls("DbFetchTableFields"), 1);
}

// ---- Settings ----

TEST_F(Table, DriverDecidesOnAliases) {
  EXPECT_EQ(orders->put_Alias(Bstr(u"a-b").get()), S_OK);
  EXPECT_EQ(orders->put_Alias(Bstr(u"a b").get()), E_INVALIDARG);  // another one is suggested
  EXPECT_EQ(errorText(),
            u"The alias requested 'a b', contains a combination of characters which is not considered to be valid.");
  EXPECT_EQ(orders->put_Alias(nullptr), E_INVALIDARG);
  EXPECT_EQ(errorText(),
            u"The alias requested '', contains a combination of characters which is not considered to be valid.");
  EXPECT_EQ(ask(orders.get(), &IQETable::get_Alias), u"a-b");
}

TEST_F(OldDriver, InstallationDecidesOnAliases) {
  const TemporaryDirectory directory;
  useRegistryStore(directory.path() / "user", directory.path() / "machine");
  EXPECT_EQ(orders->put_Alias(Bstr(u"a-b").get()), E_INVALIDARG);
  EXPECT_EQ(orders->put_Alias(Bstr(u"it's_[ok]").get()), S_OK);
  EXPECT_EQ(MakeValidTableAlias(u"a-b c'd"), u"a_b_c'd");

  const char16_t* const key = u"Software\\Orvella\\10.2\\Tavrin Reports\\Database";
  writeRegistryValue(RegistryRoot::currentUser, key, u"InvalidAliasCharList", std::u16string(200, u'-'));
  writeRegistryValue(RegistryRoot::localMachine, key, u"InvalidAliasCharList", u"#");
  EXPECT_EQ(MakeValidTableAlias(u"a-b c#d\t"), u"a-b c_d_");
  EXPECT_EQ(orders->put_Alias(Bstr(u"a b").get()), S_OK);
  useRegistryStore({}, {});
}

TEST_F(Table, BinaryDataIsBytesOrNothing) {
  const std::uint8_t bytes[] = {1, 2};
  EXPECT_EQ(orders->put_BinaryData(BytesToVariant(bytes)), S_OK);
  EXPECT_EQ(orders->put_BinaryData(Variant(u"text")), E_INVALIDARG);
  EXPECT_EQ(VariantToBytes(ask(orders.get(), &IQETable::get_BinaryData)).size(), 2u);
  EXPECT_EQ(orders->put_BinaryData(Variant()), S_OK);
  const Variant none = ask(orders.get(), &IQETable::get_BinaryData);
  EXPECT_TRUE(VariantIsByteArray(none));
  EXPECT_TRUE(VariantToBytes(none).empty());
}

TEST_F(Table, DriverSeesTheNameThatTheHostChose) {
  auto& owner = *engineObject<CQEConnection>(connection.get());
  const auto table = make<CQETable>(
      owner, TableDescription{.name = u"T", .qualifiedName = u"db.dbo.T", .qualifiers = {u"db", u"dbo"}});
  EXPECT_EQ(textOf(table->toRecord()->qualifiers[1]), u"dbo");
  EXPECT_EQ(textOf(table->toRecord()->alias), u"T");
  table->put_OverriddenQualifiedTableName(Bstr(u"other.T").get());

  const auto setProperty = [&](const char16_t* name, const Variant& value) {
    const auto properties = ask(connection.get(), &IQEConnection::get_Properties);
    properties->Remove(Variant(name));
    ComPtr<IQEProperty> property;
    session->CreateProperty(property.put());
    property->put_Name(Bstr(name).get());
    property->put_Value(value);
    EXPECT_EQ(properties->Add(property.get()), S_OK);
  };
  setProperty(u"QE_UseOwnerProperty", Variant(u"false"));
  setProperty(u"QE_UseCatalogProperty", Variant(false));
  const auto record = TableToDbTableInfo(table.get());
  EXPECT_EQ(textOf(record->qualifiedName), u"other.T");
  ASSERT_EQ(record->qualifierCount, 2u);
  EXPECT_EQ(record->qualifiers[0], nullptr);
  EXPECT_EQ(record->qualifiers[1], nullptr);
  EXPECT_EQ(record->omitOwner, 1);
  EXPECT_EQ(record->omitCatalog, 0);

  Bstr qualifier;
  EXPECT_EQ(table->get_NthQualifier(1, qualifier.put()), S_OK);
  EXPECT_EQ(table->get_NthQualifier(2, qualifier.put()), E_INVALIDARG);
  EXPECT_EQ(table->get_NthQualifier(-1, qualifier.put()), E_INVALIDARG);
}

TEST_F(Table, OtherIndexFilesHaveIndexesFetchedAgain) {
  const auto former = indexes();
  orders->put_ExternalIndexes(nullptr);
  EXPECT_EQ(indexes(), former);
  orders->put_ExternalIndexes(Bstr(u"orders.ndx").get());
  EXPECT_NE(indexes(), former);
  EXPECT_EQ(names(former).size(), 2u);
}

TEST_F(Table, MovesToAnotherConnectionWithItsFields) {
  const auto former = fields();
  auto other = secondConnection();
  const auto formerTables = tables();
  EXPECT_EQ(orders->ChangeConnection(nullptr), E_INVALIDARG);
  EXPECT_EQ(orders->ChangeConnection(connection.get()), S_OK);
  EXPECT_EQ(orders->ChangeConnection(other.get()), S_OK);
  EXPECT_EQ(ask(orders.get(), &IQETable::get_Connection), other);
  EXPECT_EQ(fields(), former);
  orders.reset();
  other.reset();
  EXPECT_EQ(names(formerTables), (Names{u"Orders", u"Lines"}));
}

TEST_F(Table, MatchingConnectionTakesTheTablesOver) {
  driver->matches = true;
  const auto other = secondConnection();
  const auto byHand = makeTable(u"Lines");
  const auto lines = table(u"Lines");
  ComPtr<IQEConnection> match;
  ASSERT_EQ(session->FindMatchingConnection(connection.get(), QEMatchConnection_Default, match.put()), S_OK);
  for (const auto& table : {orders, lines, byHand}) EXPECT_EQ(ask(table.get(), &IQETable::get_Connection), other);
}

// ---- Changes ----

TEST_F(Table, UnchangedTableHasNoChanges) {
  source().columns.push_back({u"id", QEStringValue, 8});  // beside "Id"
  source().indexes.push_back(index(u"ByExpression", u"lower(Name)"));
  fetchAll();
  EXPECT_EQ(ask(field(u"id").get(), &IQEField::get_FieldSize), 8);
  const std::int32_t objects = ModuleUse::count();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(resync(), Changes{});
  EXPECT_EQ(names(fields()), (Names{u"Id", u"Name", u"Day", u"id"}));
  EXPECT_EQ(ModuleUse::count(), objects);
}

TEST_F(Table, FirstFetchIsAChangeOfFieldsOnly) {
  EXPECT_EQ(resync(), (Changes{.fields = QEChange_Added}));
  EXPECT_EQ(names(parameters()).size(), 2u);
  EXPECT_EQ(driver->countCalls("DbFetchTableParameters"), 1);
}

TEST_F(Table, FieldsFollowTheSource) {
  using Columns = std::vector<Script::Column>;
  const Columns original = source().columns;
  const struct {
    Columns columns;
    std::int32_t changes;
  } cases[] = {
      {{original[0], original[1]}, QEChange_Removed},
      {{original[0], original[1], original[2], {u"New"}}, QEChange_Added},
      {{original[0], original[1], {u"Date", QEDateValue}}, addedAndRemoved},
      {{original[2], original[0], original[1]}, QEChange_Reordered},
      {{{u"Id", QEInt32sValue, 8}, original[1], original[2]}, QEChanged_MinimallyModified},
      {{{u"Id", QEInt32sValue, 8}, {u"Name", QEStringValue, 30}, original[2]}, QEChange_Modified},
  };
  for (const auto& [columns, changes] : cases) {
    source().columns = original;
    resync();
    const auto id = field(u"Id");
    const auto day = field(u"Day");
    const auto former = fields();
    source().columns = columns;
    EXPECT_EQ(resync().fields, changes);
    EXPECT_EQ(names(fields()).size(), columns.size());
    EXPECT_EQ(field(u"Id"), id);
    EXPECT_EQ(ask(id.get(), &IQEField::get_FieldSize), static_cast<std::int32_t>(columns[0].size == 8 ? 8 : 4));
    // What hosts hold of former times stays as it was.
    EXPECT_EQ(names(former), (Names{u"Id", u"Name", u"Day"}));
    EXPECT_EQ(ask(day.get(), &IQEField::get_FullName), u"Orders.Day");
  }
}

TEST_F(Table, ParametersHaveAnOrderAndIndexesHaveNone) {
  fetchAll();
  std::ranges::reverse(source().indexes);
  source().parameters = {parameter(u"Month"), parameter(u"Param2"), parameter(u"Year")};
  EXPECT_EQ(resync(), (Changes{.parameters = static_cast<QEChangeTypeEnum>(QEChange_Added | QEChange_Reordered)}));
  const auto byDay = item<IQEIndex>(indexes(), Variant(u"ByDay"));
  source().indexes = {index(u"ByDay", u"Day", true)};
  EXPECT_EQ(resync().indexes, QEChange_Modified | QEChange_Removed);
  EXPECT_EQ(ask(byDay.get(), &IQEIndex::get_HasUniqueValues), VARIANT_TRUE);
  QEChangeTypeEnum tableChanges = QEChange_Added;
  QEChangeTypeEnum parameterChanges = QEChange_None;
  source().parameters.clear();
  EXPECT_EQ(orders->ResyncParameters(&tableChanges, &parameterChanges), S_OK);
  EXPECT_EQ(tableChanges, QEChange_None);
  EXPECT_EQ(parameterChanges, QEChange_Removed);
}

TEST_F(Table, TableThatIsGoneLeavesTheList) {
  fetchAll();
  const Script::Table former = source();
  driver->tables.erase(driver->tables.begin());
  EXPECT_EQ(resync(), (Changes{.table = QEChange_Removed}));
  EXPECT_EQ(names(tables()), Names{u"Lines"});
  EXPECT_EQ(names(fields()).size(), 3u);
}

TEST_F(Table, LostServerTakesNoTableAway) {
  const DriverError failure(1000, u"The server has gone.");
  driver->failures = {{"DbFetchTableInfoEx", failure}, {"DbFetchTableList", failure}};
  EXPECT_EQ(resync(0, failureCode(0x800D4000)), Changes{});
  driver->failures.erase("DbFetchTableList");
  EXPECT_EQ(resync(0, failureCode(0x800D4000)), Changes{});  // the table is still listed
  driver->failures.clear();
  EXPECT_EQ(names(tables()), (Names{u"Orders", u"Lines"}));
  EXPECT_EQ(resync(7), Changes{});
}

TEST_F(Table, DescriptionFollowsTheSource) {
  orders->put_ExternalIndexes(Bstr(u"mine.ndx").get());
  source().type = QETableType_View;
  EXPECT_EQ(resync(7), (Changes{.table = QEChanged_MinimallyModified}));
  EXPECT_EQ(ask(orders.get(), &IQETable::get_Type), QETableType_View);
  EXPECT_EQ(ask(orders.get(), &IQETable::get_ExternalIndexes), u"mine.ndx");
  orders->put_OverriddenQualifiedTableName(Bstr(u"Lines").get());
  EXPECT_EQ(resync(7).table, QEChange_Modified);
  EXPECT_EQ(ask(orders.get(), &IQETable::get_Name), u"Lines");
  EXPECT_EQ(driver->countCalls("DbFetchTableFields"), 0);
}

TEST_F(Table, FieldsOfAnotherTableTakeTheirPlace) {
  const auto former = fields();
  ComPtr<IQETable> copy;
  orders->MakeCopy(copy.put());
  QEChangeTypeEnum changes = QEChange_Added;
  EXPECT_EQ(orders->UpdateFields(ask(copy.get(), &IQETable::get_Fields).get(), &changes), S_OK);
  EXPECT_EQ(changes, QEChange_None);
  EXPECT_EQ(fields(), former);

  const auto lines = ask(table(u"Lines").get(), &IQETable::get_Fields);
  EXPECT_EQ(orders->UpdateFields(lines.get(), &changes), S_OK);
  EXPECT_EQ(changes, addedAndRemoved);
  EXPECT_EQ(names(fields()), Names{u"No"});
  EXPECT_EQ(ask(field(u"No").get(), &IQEField::get_FullName), u"Orders.No");
}

}  // namespace
}  // namespace tv
