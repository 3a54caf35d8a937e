// A view's parameter is one, whichever connection to the view has the object for it, and however often a report is
// saved, loaded, matched with an open connection and changed.

#include "drivers/host_connection.h"
#include "semlar_view/view_query_fixture.h"

namespace tv {
namespace {

// Two orders are Ada's and one is Bob's, so the number of rows tells which value the parameter
// had: 2 for Ada, 1 for Bob.
struct ViewParameters : ViewQueryTest {
  ViewParameters() {
    run(shop, {u"CREATE TABLE orders (id INTEGER, customer VARCHAR(20), amount INTEGER)",
               u"INSERT INTO orders VALUES (1, 'Ada', 5), (2, 'Ada', 7), (3, 'Bob', 1)"});
    sales.tables = {&orders};
    sales.addElement(u"Sales", orders.fields);
    sales.addParameter({u"Who"});
    // Comes last, when the view has its element and its parameter.
    open(sales);
  }

  // The parameter object in the connection's own list. The function at throws if the connection
  // has none.
  static ComPtr<IQEParameter> ownParameter(const ComPtr<IQEConnection>& connection) {
    return itemsOf<IQEParameter>(ask(connection.get(), &IQEConnection::get_ConnectionParameters).get()).at(0);
  }
  // The object that the connection gives for the query's required fields, which may be another one
  // than that of ownParameter. The tests call require before this.
  ComPtr<IQEParameter> usedParameter(const ComPtr<IQEConnection>& connection) {
    ComPtr<IQEParameters> used;
    const auto fields = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
    EXPECT_EQ(connection->get_UsedConnectionParameters(0, fields.get(), used.put()), S_OK);
    return itemsOf<IQEParameter>(used.get()).at(0);
  }
  // Asked of the current query at each call, so after reload it gives the values of the loaded
  // query.
  ComPtr<IQEParameterValues> values() { return ask(query.get(), &IQEQueryInfo::get_ParameterInputValues); }

  // The query in the place of the former one. Gives the connections that came with it.
  std::vector<ComPtr<IQEConnection>> reload(const Variant& objects) {
    std::vector<ComPtr<IQEConnection>> connections;
    for (const auto& object : savedAndLoaded(*session, objects)) {
      // Each loaded object is asked for both interfaces. The member query hides the function of
      // that name, hence the qualified calls.
      if (auto found = tv::query<IQEQueryInfo>(object)) query = std::move(found);
      if (auto found = tv::query<IQEConnection>(object)) connections.push_back(std::move(found));
    }
    return connections;
  }

  // The members are initialized in this order, and the table needs the data connection.
  MemoryDataConnection& shop = addFile(u"shop");
  MemoryTable& orders = repository.addTable(
      shop, u"orders", {{u"id", QEInt32sValue}, {u"customer", QEStringValue, 20}, {u"amount", QEInt32sValue}});
  MemoryView& sales = repository.addView(u"Sales");
};

TEST_F(ViewParameters, HaveOneValueDayAfterDay) {
  require({u"id"});
  sort(u"id");
  query->put_RangeInfo(condition(u"customer", QESelectIfEqual, Variant(usedParameter(connection).get())).get());
  // Collects every object known for the one parameter. The first round tries two of them, the
  // later rounds four.
  std::vector<ComPtr<IQEParameter>> parameters{ownParameter(connection)};
  std::size_t columns = 1;
  // Each round is one day: try the values, add a field, save, load and match. The last one
  // requires id again, which makes a column of its own, so the columns go from 1 to 4.
  for (const char16_t* const further : {u"amount", u"customer", u"id"}) {
    SCOPED_TRACE(toUtf8(further));
    parameters.push_back(usedParameter(connection));
    for (const auto& parameter : parameters) {
      // Ada comes last, so hers is the value that gets saved, and two rows are expected after
      // loading.
      for (const char16_t* const name : {u"Bob", u"Ada"}) {
        EXPECT_EQ(values()->Add(parameter.get(), Variant(name)), S_OK);
        // Adding through another object must replace the value, not put a second one beside it.
        EXPECT_EQ(ask(values().get(), &IQEParameterValues::get_Count), 1);
        EXPECT_EQ(rows().size(), name == std::u16string_view(u"Ada") ? 2u : 1u);
      }
    }
    require({further});
    ++columns;

    const auto loaded = reload(Variant(query.get()));
    ASSERT_EQ(loaded.size(), 1u);
    EXPECT_EQ(rows().size(), 2u);
    EXPECT_EQ(rows().at(0).size(), columns);
    EXPECT_EQ(ask(ask(loaded[0].get(), &IQEConnection::get_ConnectionParameters).get(), &IQEParameters::get_Count), 1);
    // Objects of the open connection and of the loaded one are mixed on purpose for the next
    // round.
    parameters = {ownParameter(connection), ownParameter(loaded[0]), usedParameter(loaded[0])};
    ComPtr<IQEConnection> match;
    // The loaded connection is matched with the one open since the start, as a host does before it
    // goes on with a loaded report.
    ASSERT_EQ(session->FindMatchingConnection(loaded[0].get(), QEMatchConnection_Default, match.put()), S_OK);
    EXPECT_EQ(match, connection);
  }
}

// As older files have it.
TEST_F(ViewParameters, HaveTheLastOfSeveralSavedValues) {
  const auto who = ownParameter(connection);
  require({u"id"});
  query->put_RangeInfo(condition(u"customer", QESelectIfEqual, Variant(who.get())).get());
  const auto file = openFile(shop);
  ComPtr<IQEParameter> other;
  // A parameter of an unrelated connection serves to get a second entry into the list, since
  // adding to the same parameter would replace the first value.
  file->MakeConnectionParameter(Bstr(u"Other").get(), nullptr, QEInputParameter, QEStringValue, 20, 0, VARIANT_TRUE,
                                VARIANT_FALSE, VARIANT_FALSE, Variant(), other.put());
  values()->Add(who.get(), Variant(u"Ada"));
  values()->Add(other.get(), Variant(u"Bob"));
  // Turns the second entry, Bob, into another value of the view's parameter. The list now has Ada
  // and Bob for the same one.
  findItem<IQEParameterValue>(values().get(), Variant(1))->put_Parameter(usedParameter(connection).get());
  EXPECT_EQ(reload(Variant(query.get())).size(), 1u);
  EXPECT_EQ(ask(values().get(), &IQEParameterValues::get_Count), 1);
  // Only order 3 is Bob's, so the later value has won.
  EXPECT_EQ(rows(), Rows{{"3"}});
}

TEST_F(ViewParameters, AreSavedWithWhateverConnectionsAre) {
  // A second connection to the same view. The condition uses its parameter object, while the value
  // is added through that of the first connection.
  const auto former = connectTo(u"Sales");
  ASSERT_EQ(former->Open(QEOpenConnection_DesignOnly), S_OK);
  require({u"id"});
  const auto who = ownParameter(former);
  query->put_RangeInfo(condition(u"customer", QESelectIfEqual, Variant(who.get())).get());
  values()->Add(ownParameter(connection).get(), Variant(u"Ada"));
  // The query and the second connection are saved together, so that both connections come back.
  SafeArray objects(VT_VARIANT, 2);
  ArrayAccess<Variant>(objects.get()).data()[0] = Variant(query.get());
  ArrayAccess<Variant>(objects.get()).data()[1] = Variant(former.get());
  const auto both = reload(Variant(std::move(objects), VT_VARIANT));
  ASSERT_EQ(both.size(), 2u);
  for (const auto& each : both)
    EXPECT_EQ(ask(ask(each.get(), &IQEConnection::get_ConnectionParameters).get(), &IQEParameters::get_Count), 1);
  EXPECT_EQ(rows().size(), 2u);

  // The view has got it since the connection's parameters were asked for.
  sales.addParameter({u"Later"});
  ComPtr<IQEParameters> used;
  const auto fields = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
  const auto id = findItem<IQEField>(fields.get(), Variant(u"id"));
  // Takes the connection that the loaded query really reads from, found by way of its field's
  // table.
  connection =
      ask(ask(tv::query<IQEDatabaseField>(id).get(), &IQEDatabaseField::get_table).get(), &IQETable::get_Connection);
  // The query doesn't read from this one, yet the new parameter is asked of it.
  const auto& other = both[0] == connection ? both[1] : both[0];
  ASSERT_EQ(other->get_UsedConnectionParameters(0, fields.get(), used.put()), S_OK);
  const auto later = findItem<IQEParameter>(used.get(), Variant(u"Later"));
  values()->Add(later.get(), Variant(u"Bob"));
  query->put_RangeInfo(condition(u"customer", QESelectIfEqual, Variant(later.get())).get());
  // The query alone is saved. The parameter's object came from the other connection, but just one
  // connection may come along.
  const auto one = reload(Variant(query.get()));
  ASSERT_EQ(one.size(), 1u);
  // Who and Later, each once.
  EXPECT_EQ(ask(ask(one[0].get(), &IQEConnection::get_ConnectionParameters).get(), &IQEParameters::get_Count), 2);
  // The condition now tests Later, which is Bob, so Ada's value for Who has no say.
  EXPECT_EQ(rows(), Rows{{"3"}});
}

}  // namespace
}  // namespace tv
