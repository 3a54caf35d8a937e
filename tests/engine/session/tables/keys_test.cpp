/*
 * Checks foreign keys and indexes, which the driver describes by table and column names and hosts
 * see as tables and fields. Foreign keys are fetched through the connection, which turns each
 * table name into its own table object; an index is built directly on a table. Column names are
 * matched to the table's fields regardless of case, and those without a field are left out.
 */
#include "engine/session/tables/tables_fixture.h"
#include "session/tables/cqe_index.h"

namespace tv {
namespace {

// Builds a key from Orders to Customers as a driver would return it. Entry i of one list belongs
// to entry i of the other, so the second must be at least as long as the first.
Owned<DbForeignKeyInfo> foreignKey(const std::vector<std::u16string>& columns,
                                   const std::vector<std::u16string>& primaryKeyColumns) {
  Owned<DbForeignKeyInfo> key;
  setText(key->primaryKeyName, u"pk");
  setText(key->foreignKeyName, u"fk");
  key->preferredJoinType = QEInnerJoin;
  key->preferredLinkOperator = QEEqualLink;
  DbForeignKeyColumns& pairs = *key->columns;
  setText(pairs.foreignKeyTable, u"Orders");
  setText(pairs.primaryKeyTable, u"Customers");
  pairs.foreignKeyColumns = newList<char16_t>(columns.size());
  pairs.primaryKeyColumns = newList<char16_t>(columns.size());
  pairs.columnCount = static_cast<std::uint32_t>(columns.size());
  for (std::size_t i = 0; i < columns.size(); ++i) {
    setText(pairs.foreignKeyColumns[i], columns[i]);
    setText(pairs.primaryKeyColumns[i], primaryKeyColumns[i]);
  }
  return key;
}

struct Keys : TablesTest {
  Keys() {
    driver->tables = {{u"Orders", {{u"Id"}, {u"Country"}, {u"Customer"}}}, {u"Customers", {{u"Country"}, {u"Id"}}}};
  }
  // Empty variants, the defaults, set no restriction. The result goes to keys, which replaces an
  // earlier list.
  HRESULT fetch(const Variant& primaryKeyTable = {}, const Variant& foreignKeyTable = {}) {
    return connection->GetForeignKeyInfo(primaryKeyTable, foreignKeyTable, keys.put());
  }

  ComPtr<IQEForeignKeyInfoItems> keys;
};

// Orders has no column Gone, so that pair is dropped on both sides. Dropping it on one side only
// would join Customer to Country instead of Id. COUNTRY shows up as Country because the names come
// from the fields found.
TEST_F(Keys, ForeignKeyHasTheTablesOfTheConnectionAndItsFieldsInPairs) {
  driver->foreignKeys = {foreignKey({u"COUNTRY", u"Gone", u"Customer"}, {u"Country", u"Country", u"Id"})};
  ASSERT_EQ(fetch(), S_OK);
  ComPtr<IQEForeignKeyInfo> key;
  ASSERT_EQ(keys->get_Item(0, key.put()), S_OK);
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyName), u"pk");
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_ForeignKeyName), u"fk");
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyTable), table(u"Customers"));
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_ForeignKeyTable), table(u"Orders"));
  EXPECT_EQ(names(ask(key.get(), &IQEForeignKeyInfo::get_ForeignKeyFields)), (Names{u"Country", u"Customer"}));
  EXPECT_EQ(names(ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyFields)), (Names{u"Country", u"Id"}));
  // The key hands out the same collection each time.
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyFields),
            ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyFields));
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_JoinType), QEInnerJoin);
  EXPECT_EQ(ask(key.get(), &IQEForeignKeyInfo::get_LinkOperator), QEEqualLink);

  // It keeps its tables.
  connection.reset();
  keys.reset();
  EXPECT_EQ(ask(ask(key.get(), &IQEForeignKeyInfo::get_PrimaryKeyTable).get(), &IQETable::get_Name), u"Customers");
}

TEST_F(Keys, DriverSeesTheTablesThatAreAskedFor) {
  Names seen;
  // Notes two names for each call, primary key table first, so a refused request leaves no trace
  // in the list.
  driver->onForeignKeys = [&](const DbTableInfo* primaryKeyTable, const DbTableInfo* foreignKeyTable) {
    for (const DbTableInfo* table : {primaryKeyTable, foreignKeyTable})
      seen.emplace_back(table ? textOf(table->name) : u"none");
  };
  // Only a table that the connection has already can be named.
  EXPECT_EQ(fetch(Variant(u"Orders")), E_INVALIDARG);
  EXPECT_EQ(fetch({}, Variant(connection.get())), E_INVALIDARG);
  const auto orders = table(u"Orders");
  EXPECT_EQ(fetch(Variant(u" ORDERS ")), S_OK);
  // A number names no table, yet it is no error: the driver sees none on that side. The two
  // successful calls thus give Orders, none, none, Orders.
  EXPECT_EQ(fetch(Variant(7), Variant(orders.get())), S_OK);
  EXPECT_EQ(seen, (Names{u"Orders", u"none", u"none", u"Orders"}));
  // No keys found means an empty list, not a missing one.
  EXPECT_EQ(ask(keys.get(), &IQEForeignKeyInfoItems::get_Count, -1), 0);
}

// The first key is complete, but the second names an unknown table. One such key fails the whole
// fetch, so a host never gets a list with keys silently left out.
TEST_F(Keys, FailureGivesNoList) {
  driver->foreignKeys = {foreignKey({}, {}), foreignKey({}, {})};
  setText(driver->foreignKeys[1]->columns->primaryKeyTable, u"Gone");
  EXPECT_EQ(fetch(), DISP_E_BADINDEX);
  EXPECT_EQ(keys, nullptr);
  driver->failures.insert({"DbGetForeignKeyInfo", DriverError(DbErr_NotImplemented, u"No.")});
  EXPECT_EQ(fetch(), E_NOTIMPL);
  connection->Close();
  EXPECT_EQ(fetch(), QE_E_CONNECTION_CLOSED);
}

// Fields come in the order of the index, not of the table. Gone has no field and is skipped, and
// ID finds Id.
TEST_F(Keys, IndexShowsTheFieldsThatItsTableHas) {
  const auto orders = table(u"Orders");
  const auto index = make<CQEIndex>(session->sessionLink(), *orders,
                                    IndexDescription{.name = u"i", .fieldNames = {u"Customer", u"Gone", u"ID"}});
  const auto fields = ask(index.get(), &IQEIndex::get_Fields);
  EXPECT_EQ(names(fields), (Names{u"Customer", u"Id"}));
  // Unlike a foreign key, the index makes a new collection for each request.
  EXPECT_NE(ask(index.get(), &IQEIndex::get_Fields), fields);

  // Names count, also those without a field.
  const auto changes = [&](std::vector<std::u16string> latest) {
    // Compares the index with a fresh description of the same name, so the column names alone
    // decide.
    const auto other =
        make<CQEIndex>(session->sessionLink(), *orders, IndexDescription{.name = u"i", .fieldNames = latest});
    VARIANT_BOOL isChanged = VARIANT_FALSE;
    EXPECT_EQ(index->Update(other.get(), &isChanged), S_OK);
    return isChanged != VARIANT_FALSE;
  };
  EXPECT_FALSE(changes({u"Customer", u"Gone", u"ID"}));
  // The visible fields would be the same with or without Gone, yet this is a change: the stored
  // names are compared, and their order counts as well.
  EXPECT_TRUE(changes({u"Customer", u"ID"}));
  EXPECT_TRUE(changes({u"ID", u"Customer"}));
}

// A flag is true for 1 and false for 2, so it is not enough to test for nonzero. The middle name
// is left unset and must be skipped, which turns three entries into two names.
TEST_F(Keys, IndexRecordIsTrueForOneOnly) {
  Owned<DbIndexInfo> record;
  setText(record->name, u"i");
  record->isPrimaryKey = 1;
  record->hasUniqueValues = 2;
  record->fieldNames = newList<char16_t>(3);
  record->fieldCount = 3;
  setText(record->fieldNames[0], u"Customer");
  setText(record->fieldNames[2], u"Id");
  EXPECT_EQ(describe(*record), (IndexDescription{u"i", true, false, {u"Customer", u"Id"}}));
}

}  // namespace
}  // namespace tv
