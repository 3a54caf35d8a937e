/*
 * Checks a connection's table list against a scripted driver: how a name leads to a table object,
 * what is remembered, and what refreshing, closing or a failing server does to it. The tests put
 * tables, plain names and failures into the driver, look tables up through the list, and compare
 * both the objects they get and the number of driver calls. The counts tell a remembered answer
 * from a fetched one, so they have to be reset just before the part that is measured.
 */
#include "session/tables/cqe_tables.h"

#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

struct Tables : TablesTest {
  Tables() {
    driver->tables = {{u"Orders", {{u"Id", QEInt32sValue}}}, {u"Order Details", {{u"Id", QEInt32sValue}}}};
    // Resets the counts after set-up, so that a test sees just the calls it causes itself.
    driver->forgetCalls();
  }
  // Goes from the public interface to the engine object, because findKnown, findOrAddTables and
  // size are called on the class itself.
  CQETables& list() { return engineObject<CQEConnection>(connection.get())->tables(); }
};

// Blanks around a name don't count, and the second lookup gets the same object without another
// fetch. One info call and no list call show that a single table is read without listing the
// others.
TEST_F(Tables, TableAskedForByNameIsFetchedAlone) {
  const auto orders = table(u" Orders ");
  ASSERT_TRUE(orders);
  EXPECT_EQ(table(u"Orders"), orders);
  EXPECT_EQ(driver->countCalls("DbFetchTableInfoEx"), 1);
  EXPECT_EQ(driver->countCalls("DbFetchTableList"), 0);

  EXPECT_EQ(names(tables()), (Names{u"Orders", u"Order Details"}));
  EXPECT_EQ(driver->countCalls("DbFetchTableList"), 1);
  // Listing must take over the table that was fetched earlier. With a second object for Orders, a
  // host's pointer would no longer equal the one in the list.
  EXPECT_EQ(item<IQETable>(tables(), Variant(0)), orders);
}

// A plain name can stand for either of two qualified tables, and the driver decides which. The
// list keeps the first answer until one of these causes makes it ask again; each cause runs
// against the same starting state.
TEST_F(Tables, PlainNameIsAskedForOnceUntilItMayMeanAnotherTable) {
  struct {
    const char* name;
    std::function<void()> happen;
  } const causes[] = {
      {"refresh", [&] { tables()->Refresh(); }},
      {"next opening",
       [&] {
         connection->Close();
         // While the connection is closed the plain name finds nothing, although public.orders was
         // found through it before.
         EXPECT_FALSE(table(u"orders"));
         connection->Open(QEOpenConnection_Default);
       }},
      {"removal",
       [&] {
         // Entry 0 is public.orders. Renaming it lets Resync find that the table behind the
         // remembered name is gone, and that report has to drop the name as well.
         driver->tables[0].name = u"dropped";
         QEChangeTypeEnum changes[4] = {};
         table(u"orders")->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]);
         EXPECT_EQ(changes[0], QEChange_Removed);
       }},
  };
  for (const auto& cause : causes) {
    SCOPED_TRACE(cause.name);
    driver->tables = {{u"public.orders", {{u"Id"}}}, {u"archive.orders", {{u"Id"}}}};
    driver->plainNames = {{u"orders", u"public.orders"}};
    tables()->Refresh();
    driver->forgetCalls();
    const auto orders = table(u"orders");
    EXPECT_EQ(orders, table(u"public.orders"));
    // From here the driver would answer archive.orders. The list still returns the first table,
    // and one fetch covers all three lookups, the one by qualified name included.
    driver->plainNames = {{u"orders", u"archive.orders"}};
    EXPECT_EQ(table(u"orders"), orders);
    EXPECT_EQ(driver->countCalls("DbFetchTableInfoEx"), 1);
    cause.happen();
    EXPECT_EQ(ask(table(u"orders").get(), &IQETable::get_QualifiedName), u"archive.orders");
  }
}

// A miss must not be remembered: the table appears in the driver after the first lookup, and the
// next lookup has to find it without a refresh.
TEST_F(Tables, PlainNameThatMeantNothingIsAskedForAgain) {
  EXPECT_FALSE(table(u"invoices"));
  driver->tables.push_back({u"public.invoices", {{u"Id"}}});
  driver->plainNames = {{u"invoices", u"public.invoices"}};
  const auto invoices = table(u"invoices");
  EXPECT_TRUE(invoices);
  // A table that is listed by exactly this name comes first.
  driver->tables.push_back({u"invoices", {{u"Id"}}});
  // Two tables from the fixture, public.invoices and invoices make four. Once listed, the exact
  // name wins over the plain name that led to public.invoices before.
  EXPECT_EQ(names(tables()).size(), 4u);
  EXPECT_EQ(ask(table(u"invoices").get(), &IQETable::get_QualifiedName), u"invoices");
}

TEST_F(Tables, UnknownNameIsNoPlaceInTheList) {
  ComPtr<IQETable> none;
  EXPECT_EQ(tables()->get_Item(Variant(u"Customers"), none.put()), DISP_E_BADINDEX);
  EXPECT_EQ(errorText(), u"The connection has no table 'Customers'.");
  // With two tables the valid positions are 0 and 1, so 2 is a bad index. A fraction is neither a
  // name nor a position and counts as an invalid argument instead.
  EXPECT_EQ(tables()->get_Item(Variant(2), none.put()), DISP_E_BADINDEX);
  EXPECT_EQ(tables()->get_Item(Variant(1.5), none.put()), E_INVALIDARG);
}

// A driver error must not be reported as a missing table, or a host would take an outage for a
// wrong name. The driver's own text is passed on.
TEST_F(Tables, LostServerIsNoUnknownName) {
  ComPtr<IQETable> none;
  driver->failures.insert({"DbFetchTableInfoEx", DriverError(301, u"The server is gone.")});
  EXPECT_EQ(tables()->get_Item(Variant(u"Orders"), none.put()), QE_E_QUERY);
  EXPECT_EQ(errorText(), u"The server is gone.");
  driver->failures.insert({"DbFetchTableList", DriverError(301, u"It still is.")});
  EXPECT_EQ(tables()->get_Item(Variant(u"Customers"), none.put()), QE_E_QUERY);
  // This error code is an answer, not a failure: the name is unknown, so the result is a bad
  // index. It also settles the matter without fetching the whole list.
  driver->failures = {{"DbFetchTableInfoEx", DriverError(DbErr_NoSuchTable, u"")}};
  driver->forgetCalls();
  EXPECT_EQ(tables()->get_Item(Variant(u"Customers"), none.put()), DISP_E_BADINDEX);
  EXPECT_EQ(driver->countCalls("DbFetchTableList"), 0);
}

// Listing while closed gives an empty list and no error. That emptiness must not be kept, since
// the same connection shows both tables after opening.
TEST_F(Tables, ClosedConnectionHasNoTablesYet) {
  connection->Close();
  EXPECT_EQ(names(tables()), Names{});
  connection->Open(QEOpenConnection_Default);
  EXPECT_EQ(names(tables()).size(), 2u);
}

TEST_F(Tables, HostsCantAddOrRemove) {
  EXPECT_EQ(tables()->Add(makeTable(u"Mine").get()), QE_E_READ_ONLY);
  EXPECT_EQ(tables()->Remove(Variant(0)), QE_E_READ_ONLY);
  EXPECT_EQ(errorText(), u"This property is currently in a read-only state and cannot be modified.");
  EXPECT_EQ(names(tables()).size(), 2u);
}

// Names that differ in case are separate tables. The one fetched before listing keeps its object,
// and the field B shows that t did not get the fields of T.
TEST_F(Tables, TablesThatDifferInCaseAreAllListed) {
  driver->tables = {{u"T", {{u"A"}}}, {u"t", {{u"B"}}}};
  const auto upper = table(u"T");
  EXPECT_EQ(names(tables()), (Names{u"T", u"t"}));
  EXPECT_EQ(table(u"T"), upper);
  EXPECT_EQ(names(ask(table(u"t").get(), &IQETable::get_Fields)), Names{u"B"});
}

TEST_F(Tables, AnotherLetterCaseDoesOnlyWhereTheDriverHasNoSuchTable) {
  driver->tables = {{u"Twin", {{u"A"}}}, {u"twin", {{u"B"}}}};
  const auto upper = table(u"Twin");
  // Just Twin has been looked up so far. A lookup that settled for a known name in another case
  // would return it here; the exact twin has to come first.
  EXPECT_EQ(ask(list().findKnown(u"twin").get(), &IQETable::get_Name), u"twin");
  EXPECT_EQ(ask(table(u"twin").get(), &IQETable::get_Name), u"twin");
  // No table is spelled TWIN, so a known one in another case will do, here the one found first.
  EXPECT_EQ(table(u"  TWIN "), upper);
  connection->Close();
  // Closing does not take away a table that is already known, and the looser match works on it
  // too.
  EXPECT_EQ(table(u"TWIN"), upper);
}

// Refresh gives the list new objects but leaves the old ones working: the held table still has its
// fields, while the same name now leads to another object.
TEST_F(Tables, RefreshLeavesWhatHostsHold) {
  auto orders = table(u"Orders");
  auto field = item<IQEField>(ask(orders.get(), &IQETable::get_Fields), Variant(0));
  EXPECT_EQ(tables()->Refresh(), S_OK);
  EXPECT_EQ(names(ask(orders.get(), &IQETable::get_Fields)), Names{u"Id"});
  EXPECT_NE(table(u"Orders"), orders);
  // After this the test holds the field alone, and the field still has to know its table's name.
  orders.reset();
  EXPECT_EQ(ask(field.get(), &IQEField::get_FullName), u"Orders.Id");
}

TEST_F(Tables, EverythingEndsWithTheLastReference) {
  // Compares the module's use count before and after the inner scope. Connection, list, table and
  // fields refer to each other, and a cycle that outlived the last outside reference would leave
  // the count higher.
  const std::int32_t before = ModuleUse::count();
  {
    const auto other = secondConnection();
    other->Open(QEOpenConnection_Default);
    const auto list = ask(other.get(), &IQEConnection::get_Tables);
    auto orders = item<IQETable>(list, Variant(u"Orders"));
    const auto fields = ask(orders.get(), &IQETable::get_Fields);
    // The list lets go of the table here and the test does so in the next step, which leaves the
    // fields to keep it.
    list->Refresh();
    orders.reset();
    // A list keeps the table that it came from.
    EXPECT_EQ(ask(item<IQEField>(fields, Variant(0)).get(), &IQEField::get_FullName), u"Orders.Id");
  }
  EXPECT_EQ(ModuleUse::count(), before);
}

// The alias is the one the driver suggests while it checks a name. Taking it from that call saves
// a second check, so two tables make two calls although just one alias is read.
TEST_F(Tables, DefaultAliasCostsOneCall) {
  EXPECT_EQ(ask(item<IQETable>(tables(), Variant(1)).get(), &IQETable::get_Alias), u"Suggested");
  EXPECT_EQ(driver->countCalls("DbCheckValidAlias"), 2);  // for two tables
}

// A record matches a table if both name and type agree. Callers rely on getting one table for each
// record, in the order of the records.
TEST_F(Tables, RecordsFindTheirTableByNameAndType) {
  using Tables = std::vector<ComPtr<IQETable>>;
  const auto find = [&](std::initializer_list<std::pair<const char16_t*, std::uint32_t>> wanted) {
    std::vector<Owned<DbTableInfo>> records;
    for (const auto& [name, type] : wanted) {
      setText(records.emplace_back()->name, name);
      setText(records.back()->qualifiedName, name);
      records.back()->tableType = type;
    }
    return list().findOrAddTables(std::move(records));
  };
  // Types 1 and 4 give two tables under one name. The third record repeats the first and gets its
  // table, so matching also covers tables added earlier in the same call.
  const Tables added = find({{u"Orders", 1}, {u"Orders", 4}, {u"Orders", 1}});
  EXPECT_NE(added[0], added[1]);
  EXPECT_EQ(added[0], added[2]);
  EXPECT_EQ(find({{u"Orders", 4}, {u"Orders", 1}}), (Tables{added[1], added[0]}));
  EXPECT_EQ(list().size(), 2u);
  // Case counts here, unlike in a lookup by a host: orders does not match Orders, so two more
  // tables make four. Asking again adds none.
  const Tables others = find({{u"orders", 4}, {u"orders", 1}});
  EXPECT_EQ(list().size(), 4u);
  EXPECT_EQ(find({{u"orders", 4}, {u"orders", 1}}), others);
}

}  // namespace
}  // namespace tv
