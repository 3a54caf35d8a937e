/*
 * Runs queries on views against real SQLite files and compares their rows, errors and
 * capabilities. The fixture spreads one view over two files and adds a formula for the database
 * and one for the repository, so a test can choose whether one source can do the work or the view
 * has to join, compute, filter or refuse. A test requires fields, adds sorting, conditions or
 * groups, and then opens the query. Several tests make views of their own or change the repository
 * between two runs, to see what is kept and what is asked again.
 */
#include <tvqe/query.h>

#include <array>

#include "engine/rowset/memory_rows.h"
#include "host_buffers.h"
#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_query_fixture.h"
#include "semlar_view/view_rows.h"

namespace tv {
namespace {

// Orders and customers lie in one file, parts in another. Names of the view aren't those of the sources.
struct ViewQueries : ViewQueryTest {
  // The rows that the expected values below follow from: order 1 is Ada's, bolt, amount 5, cost
  // 10; order 2 is Ada's, nut, 7, 21; order 3 is Bob's, bolt, 1, 2; order 4 is Bob's, gear, 9, 36.
  ViewQueries() {
    run(shop, {u"CREATE TABLE orders (id INTEGER, part INTEGER, customer INTEGER, amount INTEGER)",
               u"INSERT INTO orders VALUES (1, 10, 1, 5), (2, 20, 1, 7), (3, 10, 2, 1), (4, 30, 2, 9)",
               u"CREATE TABLE customers (id INTEGER, name VARCHAR(20), boss INTEGER)",
               u"INSERT INTO customers VALUES (1, 'Ada', 2), (2, 'Bob', 1)"});
    run(stock, {u"CREATE TABLE parts (id INTEGER, title VARCHAR(20), price INTEGER)",
                u"INSERT INTO parts VALUES (10, 'bolt', 2), (20, 'nut', 3), (30, 'gear', 4)"});
    sales->tables = {&orders, &customers, &parts};
    // Both tables lie in the shop file, so that source can do this join itself.
    sales->addJoin({{orders.fields[2], customers.fields[0]}}, QEInnerJoin);
    // This one crosses the two files, so no single source can do it.
    sales->addJoin({{orders.fields[1], parts.fields[0]}}, QEInnerJoin);

    twice = repository.addFormula({u"Twice", QEInt32sValue}, u"orders.amount * 2", evaluatedByDatabase);
    // Ties the formula to the shop file, whose database evaluates its text.
    twice->properties->values[u"ConnectionCUID"] = Variant(shop.cuid);
    twice->usedTables = {&orders};
    cost = repository.addFormula({u"Cost", QEInt32sValue}, u"amount * price", 1);
    // The order matters: compute gets its values in the order of these fields, the amount first
    // and the price second. For order 2 that is 7 * 3 = 21.
    cost->usedFields = {orders.fields[3], parts.fields[2]};
    cost->compute = [](const std::vector<Variant>& values) {
      return Variant(VariantGetInt32(values[0]) * VariantGetInt32(values[1]));
    };
    // The two lists run in parallel. The first field, orders.id, is called Number in the view, and
    // so on.
    name(sales->addElement(u"Sales",
                           {orders.fields[0], orders.fields[3], customers.fields[1], parts.fields[1], twice, cost}),
         {u"Number", u"Amount", u"Customer", u"Part", u"Twice", u"Cost"});
    // Comes after all changes to the view, so that the connection sees the whole of it.
    open(*sales);
  }

  MemoryDataConnection& shop = addFile(u"shop");
  MemoryDataConnection& stock = addFile(u"stock");
  MemoryTable& orders = repository.addTable(
      shop, u"orders",
      {{u"id", QEInt32sValue}, {u"part", QEInt32sValue}, {u"customer", QEInt32sValue}, {u"amount", QEInt32sValue}});
  MemoryTable& customers =
      repository.addTable(shop, u"customers", {{u"id", QEInt32sValue}, {u"name", QEStringValue, 20}});
  MemoryTable& parts = repository.addTable(
      stock, u"parts", {{u"id", QEInt32sValue}, {u"title", QEStringValue, 20}, {u"price", QEInt32sValue}});
  MemoryView* sales = &repository.addView(u"Sales");
  ComPtr<MemoryFormula> twice;
  ComPtr<MemoryFormula> cost;
};

TEST_F(ViewQueries, ReadTheSourcesBehindTheFields) {
  require({u"Customer", u"Number"});
  sort(u"Number");
  EXPECT_EQ(rows(), (Rows{{"Ada", "1"}, {"Ada", "2"}, {"Bob", "3"}, {"Bob", "4"}}));
  // Taken after the first run, so the second one must add no further calls.
  const int calls = repository.count("FindObject");
  EXPECT_EQ(rows().size(), 4u);
  EXPECT_EQ(repository.count("FindObject"), calls);  // the fields are known

  const auto rowset = open();
  ASSERT_TRUE(rowset);
  // The column refers to the field of the view that the host required, not to the field of the
  // source behind it.
  EXPECT_EQ(ask(itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get())[0].get(),
                &IQERowsetColumn::get_Field),
            field(u"Customer"));
  EXPECT_EQ(rowset->Close(), S_OK);
  // A closed rowset refuses everything that follows, a second Close included.
  EXPECT_EQ(rowset->Close(), E_FAIL);
  std::int32_t count = 0;
  EXPECT_EQ(rowset->get_RowCount(&count), E_FAIL);
  ComPtr<IQEParameterValues> output;
  EXPECT_EQ(rowset->get_ParameterOutputValues(output.put()), E_FAIL);
}

// Each of the rowsets below another one is opening, too.
TEST_F(ViewQueries, HaveTheirRowsWhenTheSourceOpensLater) {
  const ComPtr<IQEField> number = field(u"Number");
  // The engine's own object behind the connection, which ViewRows needs to be built by hand here.
  auto& view = static_cast<SemlarViewSource&>(engineObject<CQEConnection>(connection.get())->source());
  // Six different delays, from rows that are ready at once to rows that take several steps.
  for (int late = 0; late < 6; ++late) {
    for (const bool isInvalidated : {false, true}) {
      MemoryRows::Data data{.fields = {}, .rows = {{Variant(1)}, {Variant(2)}}, .queryFields = {number}};
      data.pendingStates = late;
      // Kept in a variable of its own, since the stack built on it hides it and the test has to
      // look at its state later.
      const auto lowest =
          make<CQERowset>(session->sessionLink(), RowsetDescription{}, std::make_unique<MemoryRows>(data));
      auto rowset = lowest;
      // Two layers, so that one view's rows also read from another's. Each layer takes over the
      // rowset below and becomes the new top.
      for (int i = 0; i < 2; ++i)
        rowset = make<CQERowset>(
            session->sessionLink(), RowsetDescription{},
            std::make_unique<ViewRows>(view, std::move(rowset), std::vector<ViewColumn>{{number, {number}}}));
      // Moving is allowed before the rows have arrived. The loop further down waits until the top
      // is no longer opening.
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      if (isInvalidated) {
        // Invalidating the top has to reach the lowest rowset through both layers.
        EXPECT_EQ(rowset->Invalidate(), S_OK);
        EXPECT_TRUE(lowest->isFresh());
      }
      while (ask(rowset.get(), &IQERowset::get_State) == QERowsetOpening) continue;
      EXPECT_EQ(rowsOf(ComPtr<IQERowset>(rowset.get())), (Rows{{"1"}, {"2"}})) << late << isInvalidated;
    }
  }
}

// Over one source a view scrolls as that does.
TEST_F(ViewQueries, GoBackAndToBookmarks) {
  // Number alone needs only the shop file. JoinSourcesAsTheViewDoes shows the contrast with two.
  require({u"Number"});
  sort(u"Number");
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_ScrollableCursorRequired, rowset.put()), S_OK);
  const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
  // Reads the value at each call, so it follows the rowset from row to row.
  const auto number = [&] { return ask(columns[0].get(), &IQERowsetColumn::get_Value).lVal; };
  // An opened rowset stands on its first row without a MoveFirst.
  EXPECT_EQ(number(), 1);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number(), 2);
  const Variant second = ask(rowset.get(), &IQERowset::get_Bookmark);
  EXPECT_EQ(rowset->MovePrevious(), S_OK);
  EXPECT_EQ(number(), 1);
  // Leads back to order 2. From there two moves reach orders 3 and 4, and the third goes past the
  // end with S_FALSE, which is no failure.
  EXPECT_EQ(rowset->put_Bookmark(second), S_OK);
  EXPECT_EQ(number(), 2);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_EOF), VARIANT_TRUE);
}

TEST_F(ViewQueries, FillTheBuffersOfHosts) {
  require({u"Number", u"Cost"});
  sort(u"Number");
  // Both start with zeros, so a buffer that nobody writes to can be told from a filled one.
  std::array<std::int32_t, 2> number{};
  std::array<std::int32_t, 2> cost{};
  const std::vector<HostBuffer> buffers{{u"Sales.Number", number.data(), sizeof number},
                                        {u"Sales.Cost", cost.data(), sizeof cost}};
  const Variant bindings = bindingsOf(*session, buffers);
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowsetWithBindingInfo(bindings, QEOpenRowset_CreateComposite, rowset.put()), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(number[0], 2);
  // The buffer of the computed field stays untouched, though the open succeeded. A host has to
  // read the value from the column instead, as is done at the end.
  EXPECT_EQ(cost[0], 0);
  const SafeArrayElements elements(VariantGetArray(bindings));
  // Reads the same binding objects that were passed in. The first one now has the name of the
  // source's field, while the second keeps that of the view.
  const auto nameOf = [&](std::size_t i) {
    return ask(tv::query<IQEClientBindingInfo>(VariantGetInterface(elements[i])).get(),
               &IQEClientBindingInfo::get_fieldName);
  };
  EXPECT_EQ(nameOf(0), u"orders.id");
  EXPECT_EQ(nameOf(1), u"Sales.Cost");
  const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
  EXPECT_EQ(ask(columns[0].get(), &IQERowsetColumn::get_UsingClientBindingInfo), VARIANT_TRUE);
  EXPECT_EQ(ask(columns[1].get(), &IQERowsetColumn::get_UsingClientBindingInfo), VARIANT_FALSE);
  // Order 2 again: 7 * 3.
  EXPECT_EQ(ask(columns[1].get(), &IQERowsetColumn::get_Value).lVal, 21);
}

TEST_F(ViewQueries, JoinSourcesAsTheViewDoes) {
  require({u"Number", u"Part"});
  sort(u"Number");
  EXPECT_EQ(rows(), (Rows{{"1", "bolt"}, {"2", "nut"}, {"3", "bolt"}, {"4", "gear"}}));
  const auto rowset = open();
  ASSERT_TRUE(rowset);
  // Rows joined from two files come forward only, though the open itself succeeded.
  EXPECT_EQ(rowset->MovePrevious(), QE_E_FORWARD_ONLY);
  EXPECT_EQ(errorText(), u"This rowset does not support moving to the previous or last row.");

  ComPtr<IQEConnections> used;
  EXPECT_EQ(connection->get_ConnectionsUsed(query.get(), used.put()), S_OK);
  // One for each file.
  EXPECT_EQ(ask(used.get(), &IQEConnections::get_Count), 2);
}

TEST_F(ViewQueries, HaveFormulasOfTheDatabaseAndOfTheRepository) {
  require({u"Number", u"Twice", u"Cost"});
  sort(u"Number");
  EXPECT_EQ(rows(), (Rows{{"1", "10", "10"}, {"2", "14", "21"}, {"3", "2", "2"}, {"4", "18", "36"}}));
  // Once per row and for Cost alone. Twice is computed by the database, or there would be 8 calls.
  // The formula is prepared just once for all rows.
  EXPECT_EQ(repository.count("EvaluateFormula"), 4);
  EXPECT_EQ(repository.count("PrepareFormula"), 1);
}

// Though a computed field or a condition on one needs more than what is shown.
TEST_F(ViewQueries, CountAndCompareWhatTheyShow) {
  require({u"Customer"});
  query->put_SelectDistinctRecords(VARIANT_TRUE);
  // Orders 1, 2 and 4 cost more than 5. Two of them are Ada's at different costs, so she would
  // come twice if the hidden cost counted in the comparison.
  query->put_RangeInfo(condition(u"Cost", QESelectIfGreaterThan, Variant(5)).get());
  EXPECT_EQ(rows(), (Rows{{"Ada"}, {"Bob"}}));

  // A new query, free of the condition and the distinct records of the first.
  session->CreateQueryInfo(query.put());
  require({u"Number"});
  sort(u"Number");
  ask(query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(2);
  EXPECT_EQ(rows(), (Rows{{"1"}, {"2"}}));
  query->put_RangeInfo(condition(u"Cost", QESelectIfGreaterThan, Variant(15)).get());
  // The limit of 2 applies to rows that pass. Orders 2 and 4 cost more than 15, and reading only
  // the first two orders would have lost the fourth.
  EXPECT_EQ(rows(), (Rows{{"2"}, {"4"}}));
}

// What no source can test is tested on the view's rows, with fields that don't show.
TEST_F(ViewQueries, LoseNoCondition) {
  require({u"Number"});
  sort(u"Number");
  // True for orders 2 and 4. The next condition is true for order 1, and the one on Bob for orders
  // 3 and 4.
  const auto dear = condition(u"Cost", QESelectIfGreaterThan, Variant(15));
  const auto first = condition(u"Number", QESelectIfEqual, Variant(1));
  const auto ofBob = condition(u"Customer", QESelectIfEqual, Variant(u"Bob"));
  // A source could test only the part on the number. Doing so would drop orders 2 and 4, so this
  // kind of condition can't be split.
  query->put_RangeInfo(join(QERange_OrNode, {dear, first}).get());
  EXPECT_EQ(rows(), (Rows{{"1"}, {"2"}, {"4"}}));
  // Here each part may be tested on its own, as a row must pass both. Only order 4 does.
  query->put_RangeInfo(join(QERange_AndNode, {dear, ofBob}).get());
  EXPECT_EQ(rows(), (Rows{{"4"}}));
  query->put_RangeInfo(join(QERange_OrNode, {first, ofBob}).get());
  EXPECT_EQ(rows(), (Rows{{"1"}, {"3"}, {"4"}}));
  // A node without children must count as no condition, neither failing nor shutting rows out.
  query->put_RangeInfo(join(QERange_AndNode, {join(QERange_UnspecifiedNode, {}), first}).get());
  EXPECT_EQ(rows(), (Rows{{"1"}}));
  // No order has this number. The result is empty, not an error.
  query->put_RangeInfo(condition(u"Number", QESelectIfEqual, Variant(9)).get());
  EXPECT_TRUE(rows().empty());
}

TEST_F(ViewQueries, SelectByParameters) {
  const MemoryParameter& known = sales->addParameter({u"Who"});
  // The constructor's connection was opened before the view got its parameter, so the test makes
  // another.
  connection = connectTo(u"Sales");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  const auto who = itemsOf<IQEParameter>(ask(connection.get(), &IQEConnection::get_ConnectionParameters).get()).front();
  require({u"Number"});
  sort(u"Number");
  // The first field is tested by a source, the second on the view's rows. Both ways must fail
  // without a value and name the parameter.
  for (const char16_t* tested : {u"Customer", u"Cost"}) {
    query->put_RangeInfo(condition(tested, QESelectIfEqual, Variant(who.get())).get());
    // Clears what the thread has left from earlier, so that the text below comes from this open.
    SetErrorInfo(0, nullptr);
    ComPtr<IQERowset> rowset;
    EXPECT_TRUE(FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put())));
    EXPECT_NE(errorText().find(u"Who"), std::u16string::npos) << toUtf8(errorText());
  }
  query->put_RangeInfo(condition(u"Customer", QESelectIfEqual, Variant(who.get())).get());
  ComPtr<IQEParameterValues> values;
  session->CreateParameterValues(values.put());
  values->Add(who.get(), Variant(u"Bob"));
  // A value set on the connection serves a query that has none of its own: Bob's orders are 3 and
  // 4.
  ASSERT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
  EXPECT_EQ(rows(), (Rows{{"3"}, {"4"}}));
  // The query's own value goes before that of the connection, which is still Bob.
  ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(who.get(), Variant(u"Ada"));
  EXPECT_EQ(rows(), (Rows{{"1"}, {"2"}}));

  // A connection that takes the place of this one has another object for the parameter.
  const auto other = connectTo(u"Sales");
  ASSERT_EQ(other->Open(QEOpenConnection_Default), S_OK);
  ComPtr<IQEConnection> match;
  ASSERT_EQ(session->FindMatchingConnection(connection.get(), QEMatchConnection_Default, match.put()), S_OK);
  ASSERT_EQ(match, other);
  connection = match;
  const auto same = itemsOf<IQEParameter>(ask(match.get(), &IQEConnection::get_ConnectionParameters).get()).front();
  const auto inputs = ask(query.get(), &IQEQueryInfo::get_ParameterInputValues);
  // Goes to and fro twice, so each object replaces the value of the other. The condition still has
  // the former connection's object, yet the last value added counts.
  for (int i = 0; i < 2; ++i) {
    inputs->Add(same.get(), Variant(u"Bob"));
    EXPECT_EQ(rows(), (Rows{{"3"}, {"4"}}));
    inputs->Add(who.get(), Variant(u"Ada"));
    EXPECT_EQ(rows(), (Rows{{"1"}, {"2"}}));
  }
  inputs->Add(same.get(), Variant(u"Bob"));
  // The values pass from the connection to the view's parameter in the repository, where the next
  // lines look for Bob.
  EXPECT_EQ(match->SetConnectionParameterValues(inputs.get()), S_OK);
  const auto passed = tv::query<IDiscreteParameterValue>(known.currentValues->items.at(0));
  EXPECT_EQ(VariantGetString(ask(passed.get(), &IParameterValue::get_Value)), u"Bob");

  // One with the same name in another view is another one.
  MemoryView& stock = repository.addView(u"Stock");
  stock.addParameter({u"Who"});
  const auto stockConnection = connectTo(u"Stock");
  ASSERT_EQ(stockConnection->Open(QEOpenConnection_DesignOnly), S_OK);
  const auto ofStock =
      itemsOf<IQEParameter>(ask(stockConnection.get(), &IQEConnection::get_ConnectionParameters).get()).front();
  // If the name alone decided, this would turn the result into Ada's orders 1 and 2.
  inputs->Add(ofStock.get(), Variant(u"Ada"));
  EXPECT_EQ(rows(), (Rows{{"3"}, {"4"}}));
  // Both removals succeed, so the two parameters had separate entries.
  EXPECT_EQ(inputs->Remove(Variant(ofStock.get())), S_OK);
  EXPECT_EQ(inputs->Remove(Variant(same.get())), S_OK);

  // One of the values may stand for every row.
  const auto isForAll = make<CQERangeInfoNode>(session->sessionLink());
  isForAll->put_NodeType(QERange_FieldRangeNode);
  isForAll->put_Field(who.get());
  isForAll->put_Operator(QESelectIfEqual);
  isForAll->put_Value(Variant(u"All"));
  const auto ofWho = condition(u"Customer", QESelectIfEqual, Variant(who.get()));
  const auto dearest = condition(u"Cost", QESelectIfGreaterThan, Variant(30));  // no source can test it
  // The first one could go to a source, the second has to be tested on the view's rows. With All,
  // each must give the 4 orders.
  for (const auto& criteria : {join(QERange_OrNode, {isForAll, ofWho}), join(QERange_OrNode, {isForAll, dearest})}) {
    query->put_RangeInfo(criteria.get());
    ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(who.get(), Variant(u"All"));
    EXPECT_EQ(rows().size(), 4u);
    ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(who.get(), Variant(u"Bob"));
    // For Bob the first one leaves orders 3 and 4, and the second only order 4, whose cost of 36
    // is above 30. Both end with 4 and have fewer rows than before.
    EXPECT_EQ(rows().back(), std::vector<std::string>{"4"});
    EXPECT_LT(rows().size(), 4u);
  }
}

TEST_F(ViewQueries, SummarizeWhatASourceComputes) {
  require({u"Customer"});
  ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(u"Customer").get());
  sort(u"Customer");
  const auto required = ask(query.get(), &IQEQueryInfo::get_RequiredFields);
  required->Add(sum(u"Amount").get());
  // 5 + 7 for Ada and 1 + 9 for Bob.
  EXPECT_EQ(rows(), (Rows{{"Ada", "12"}, {"Bob", "10"}}));
  EXPECT_TRUE(capability(u"Can Push Down Aggregation"));
  // The cost is computed outside the sources, so none of them can add it up, and the whole query
  // is refused.
  required->Add(sum(u"Cost").get());
  open(QE_E_JOIN);
  EXPECT_FALSE(capability(u"Can Push Down Aggregation"));
}

TEST_F(ViewQueries, SelectGroups) {
  require({u"Customer"});
  ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(u"Customer").get());
  const auto total = sum(u"Amount");
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(total.get());
  // Built on the amount and then turned to its sum, as the helper makes conditions from a field's
  // name.
  const auto large = condition(u"Amount", QESelectIfGreaterThan, Variant(10));
  large->put_Field(total.get());
  query->put_GroupRangeInfo(large.get());
  // Bob's sum is exactly 10 and the comparison is strict, so only Ada's 12 passes.
  EXPECT_EQ(rows(), (Rows{{"Ada", "12"}}));
  query->put_GroupRangeInfo(condition(u"Cost", QESelectIfGreaterThan, Variant(10)).get());
  open(QE_E_GROUPING);  // no source can test it
}

// They don't show, but their tables are joined.
TEST_F(ViewQueries, HaveDetailFields) {
  run(shop, {u"INSERT INTO customers VALUES (3, 'Cy', 1)"});  // has no orders
  require({u"Customer"});
  sort(u"Customer");
  // Only the customers are read, so Cy shows up without an order.
  EXPECT_EQ(rows(), (Rows{{"Ada"}, {"Bob"}, {"Cy"}}));
  // Now the orders are joined in: each customer comes once per order, and Cy drops out of the
  // inner join.
  ask(query.get(), &IQEQueryInfo::get_DetailFields)->Add(field(u"Amount").get());
  EXPECT_EQ(rows(), (Rows{{"Ada"}, {"Ada"}, {"Bob"}, {"Bob"}}));
}

TEST_F(ViewQueries, GiveACommandTheValueOfItsParameter) {
  MemoryView& view = repository.addView(u"Large");
  MemoryTable& large = repository.addTable(shop, u"large", {{u"id", QEInt32sValue}});
  // Lets the table be found as a command with parameters. Its rows come from the command text, not
  // from a table called large in the file.
  large.kinds = {ICommandTable::iid, IDataProcedure::iid};
  large.commandText = u"SELECT id FROM orders WHERE amount > {?Least} ORDER BY id";
  // The command shares the parameter object of the view, so a value for one is a value for the
  // other.
  large.parameters = {ComPtr<IUnknown>(view.addParameter({u"Least", QEInt32sValue}).unknown())};
  view.tables = {&large};
  view.addElement(u"Sales", large.fields);
  open(view);
  require({u"id"});
  const auto least = itemsOf<IQEParameter>(ask(connection.get(), &IQEConnection::get_ConnectionParameters).get()).at(0);
  // The query stays the same and only the value on the connection changes between runs.
  const auto rowsAbove = [&](std::int32_t amount) {
    ComPtr<IQEParameterValues> values;
    session->CreateParameterValues(values.put());
    values->Add(least.get(), Variant(amount));
    EXPECT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
    return rows();
  };
  repository.fail("get_Name", 0x80047000, 2);  // the parameter's, after those of the table and of its field
  EXPECT_TRUE(FAILED(connection->Open(QEOpenConnection_Default)));
  // The failed open must leave nothing behind that spoils the runs below.
  repository.fail("get_Name", 0);
  // The amounts are 5, 7, 1 and 9: above 6 are orders 2 and 4, above 8 only order 4.
  EXPECT_EQ(rowsAbove(6), (Rows{{"2"}, {"4"}}));
  EXPECT_EQ(rowsAbove(8), (Rows{{"4"}}));
}

// Without the value a command may give other rows than those that the host asks for.
TEST_F(ViewQueries, FailForAValueThatDoesntSuitTheParameterOfATableThatTheyRead) {
  MemoryTable& large = repository.addTable(shop, u"large", {{u"id", QEInt32sValue}, {u"customer", QEInt32sValue}});
  // An integer parameter of the command's own. The view has another one of the same name without
  // that type, so a text such as abc gets as far as the query.
  const auto least = make<MemoryParameter>(repository, MemoryFieldDescription{u"Least", QEInt32sValue});
  large.kinds = {ICommandTable::iid, IDataProcedure::iid};
  // The second half makes a lost value visible: with NULL the command would give all orders
  // instead of failing.
  large.commandText = u"SELECT id, customer FROM orders WHERE amount > {?Least} OR {?Least} IS NULL";
  large.parameters = {ComPtr<IUnknown>(least->unknown())};
  MemoryView& view = repository.addView(u"Large");
  view.addParameter({u"Least"});
  view.tables = {&orders, &large, &customers};
  view.addJoin({{orders.fields[0], large.fields[0]}}, QEInnerJoin);
  view.addJoin({{large.fields[1], customers.fields[0]}}, QEInnerJoin);
  name(view.addElement(u"Sales", {orders.fields[0], large.fields[0], customers.fields[1]}),
       {u"Number", u"Large", u"Customer"});
  // Gives either the rows or the error as a single row, so both outcomes can be compared in the
  // same way. Any failure but a type mismatch comes out as "another".
  const auto rowsAbove = [&](const char16_t* amount, const std::vector<const char16_t*>& fields) {
    // A new connection for each call, so no value of an earlier one remains.
    open(view);
    require(fields);
    const auto parameters = ask(connection.get(), &IQEConnection::get_ConnectionParameters);
    ComPtr<IQEParameterValues> values;
    session->CreateParameterValues(values.put());
    values->Add(itemsOf<IQEParameter>(parameters.get()).at(0).get(), Variant(amount));
    EXPECT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
    ComPtr<IQERowset> rowset;
    const HRESULT result = query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put());
    return SUCCEEDED(result) ? rowsOf(rowset) : Rows{{result == DISP_E_TYPEMISMATCH ? toUtf8(errorText()) : "another"}};
  };
  const Rows refused{{"The value doesn't suit the parameter 'Least'. Give it another one and run the query again."}};
  // The text 8 can be converted, and only order 4 has a larger amount.
  EXPECT_EQ(rowsAbove(u"8", {u"Large"}), Rows{{"4"}});
  EXPECT_EQ(rowsAbove(u"abc", {u"Large"}), refused);
  // Neither field is the command's, but the way from orders to customers leads through it, so its
  // parameter matters.
  EXPECT_EQ(rowsAbove(u"abc", {u"Number", u"Customer"}), refused);  // only the command joins them
  // Only the orders are read here. The unsuitable value touches nothing that the query needs, so
  // it does no harm.
  EXPECT_EQ(rowsAbove(u"abc", {u"Number"}).size(), 4u);
}

TEST_F(ViewQueries, TellWhatTheViewCantDoForThem) {
  require({u"Number"});
  sort(u"Number");
  EXPECT_TRUE(capability(u"Can Push Down Sorting"));
  EXPECT_TRUE(capability(u"Can Push Down Grouping"));
  // Added to the sorting by number. One field that no source can sort by is enough to change the
  // answer.
  sort(u"Cost");
  EXPECT_FALSE(capability(u"Can Push Down Sorting"));
  ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(u"Cost").get());
  EXPECT_FALSE(capability(u"Can Push Down Grouping"));
}

// Hosts ask, and group themselves what the view can't.
TEST_F(ViewQueries, TellWhetherTheyCanBeGrouped) {
  // Returns a pair of references, so the names bound below are the repository's own objects and
  // changes to them take effect.
  const auto viewOn = [&](const char16_t* tableName) -> std::pair<MemoryTable&, MemoryView&> {
    MemoryTable& table =
        repository.addTable(shop, tableName, {{u"customer", QEInt32sValue}, {u"amount", QEInt32sValue}});
    MemoryView& view = repository.addView(tableName);
    view.tables = {&table};
    name(view.addElement(u"Sales", table.fields), {u"Customer", u"Amount"});
    return {table, view};
  };
  const auto [command, ofCommand] = viewOn(u"command");
  command.kinds = {ICommandTable::iid, IDataProcedure::iid};
  command.commandText = u"SELECT customer, amount FROM orders";
  const auto [unlinkable, ofUnlinkable] = viewOn(u"orders");
  // Changed after the view was made but before the loop connects to it.
  unlinkable.properties->values[u"Table_IsLinkable"] = Variant(false);

  // The group field and the summed field are names in the view, and a null for the latter means a
  // query without a sum. The last two members are what the view should answer.
  struct Case {
    MemoryView& view;
    const char16_t* group;
    const char16_t* summed;
    bool canGroup;
    std::int32_t connections;
  };
  // Part lies in the stock file, so grouping by it needs 2 connections and can't be pushed down.
  // The command and the unlinkable table use 1 and still can't be grouped.
  for (const auto& [view, group, summed, canGroup, connections] :
       {Case{*sales, u"Customer", u"Amount", true, 1}, Case{*sales, u"Part", u"Amount", false, 2},
        Case{*sales, u"Part", nullptr, false, 2}, Case{ofCommand, u"Customer", u"Amount", false, 1},
        Case{ofCommand, u"Customer", nullptr, false, 1}, Case{ofUnlinkable, u"Customer", u"Amount", false, 1},
        Case{ofUnlinkable, u"Customer", nullptr, false, 1}}) {
    SCOPED_TRACE(toUtf8(view.name + u" by " + group) + (summed ? " with a sum" : ""));
    open(view);
    require({u"Customer"});
    ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(group).get());
    if (summed) {
      const auto total = sum(summed);
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(total.get());
      // The group condition compares the sum, and its second part tests the group field, so both
      // kinds are covered.
      const auto large = condition(summed, QESelectIfGreaterThan, Variant(1));
      large->put_Field(total.get());
      query->put_GroupRangeInfo(join(QERange_AndNode, {large, condition(group, QESelectIfNotIsNull, {})}).get());
    }
    EXPECT_EQ(capability(u"Can Push Down Grouping"), canGroup);
    ComPtr<IQEConnections> used;
    EXPECT_EQ(connection->get_ConnectionsUsed(query.get(), used.put()), S_OK);
    EXPECT_EQ(ask(used.get(), &IQEConnections::get_Count), connections);
    // A query that can't be grouped still opens if it sums nothing, as the host can group its
    // rows. With a sum it has to fail, or the host would get details in place of totals.
    open(canGroup || !summed ? S_OK : QE_E_GROUPING);
  }
}

TEST_F(ViewQueries, NameAParameterWithoutAValue) {
  ComPtr<IQEParameter> who;
  // Made by the host on the connection, not defined by the view, and it never gets a value.
  ASSERT_EQ(connection->MakeConnectionParameter(Bstr(u"Who").get(), nullptr, QEInputParameter, QEStringValue, 20, 0,
                                                VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE, Variant(), who.put()),
            S_OK);
  require({u"Number"});
  query->put_RangeInfo(condition(u"Customer", QESelectIfNotEqual, Variant(who.get())).get());
  ComPtr<IQERowset> rowset;
  EXPECT_LT(query->OpenRowset(QEOpenRowset_Default, rowset.put()), 0);
  EXPECT_NE(errorText().find(u"Who"), std::u16string::npos) << toUtf8(errorText());
}

TEST_F(ViewQueries, ShowTheirCommandsToThoseWhoMay) {
  require({u"Number"});
  Variant commands;
  EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, &commands), S_OK) << toUtf8(errorText());
  EXPECT_NE(VariantGetString(commands).find(u"orders"), std::u16string_view::npos);
  // Taken away after the connection was opened and the commands were shown once, so the right is
  // looked at again for each request.
  sales->usersWithoutRight = {repository.userId};
  EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, commands.put()), QE_E_NO_VIEW_RIGHT);
  EXPECT_EQ(query->BuildCommands(VARIANT_FALSE, commands.put()), QE_E_NO_VIEW_RIGHT);
}

TEST_F(ViewQueries, BeginWithAFieldOfTheView) {
  // The first required field decides. A summary in that place is refused, even though it sums a
  // field of the view and one of the view's fields follows.
  ComPtr<IQESummaryField> summary;
  session->CreateSummaryField(summary.put());
  summary->put_SummarizedField(field(u"Amount").get());
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(summary.get());
  require({u"Number"});
  open(QE_E_SV_PROCESS_FAILED);
  EXPECT_EQ(errorText(), u"Failed to process Semlar View");

  // The same with a plain field of a connection that goes straight to the file.
  const auto direct = openFile(shop);
  const auto table = findItem<IQETable>(ask(direct.get(), &IQEConnection::get_Tables).get(), Variant(u"orders"));
  const auto ordinary = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(u"id"));
  // A new query, without the summary.
  session->CreateQueryInfo(query.put());
  ASSERT_EQ(ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(ordinary.get()), S_OK);
  require({u"Number"});
  open(QE_E_SV_PROCESS_FAILED);
  EXPECT_EQ(errorText(), u"Failed to process Semlar View");
  Variant commands;
  EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, &commands), QE_E_SV_PROCESS_FAILED);
}

// The function runs when the fields have been required, and may add a detail field, a sorting or a
// condition. The second result is for a link that is enforced on both sides.
struct OtherTableCase {
  std::vector<const char16_t*> fields;  // required; "title" is the other table's
  std::function<void()> use;
  HRESULT result;
  HRESULT resultWhenEnforced;
};

// A view joins its own tables alone. Without the link, all combinations would come.
TEST_F(ViewQueries, AreNotLinkedWithOtherTables) {
  // Leads straight to the stock file. It is the same data that the view reads, but not a table of
  // the view.
  const auto direct = openFile(stock);
  const auto table = findItem<IQETable>(ask(direct.get(), &IQEConnection::get_Tables).get(), Variant(u"parts"));
  const auto title = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(u"title"));
  const auto addDetail = [&] { ask(query.get(), &IQEQueryInfo::get_DetailFields)->Add(title.get()); };
  const auto select = [&] { query->put_RangeInfo(condition(u"Number", QESelectIfEqual, Variant(1)).get()); };
  // With a field of the view first, the link fails as soon as the other table is read or the link
  // is enforced. With title first, any use of the view fails instead. Where only one side is read
  // and nothing is enforced, the link has no effect.
  const OtherTableCase cases[] = {
      {{u"Number", u"title"}, [] {}, QE_E_JOIN, QE_E_JOIN},
      {{u"Number"}, addDetail, QE_E_JOIN, QE_E_JOIN},
      {{u"Number"}, [] {}, S_OK, QE_E_JOIN},
      {{u"title", u"Number"}, [] {}, QE_E_SV_PROCESS_FAILED, QE_E_SV_PROCESS_FAILED},
      {{u"title"}, [&] { sort(u"Number"); }, QE_E_SV_PROCESS_FAILED, QE_E_SV_PROCESS_FAILED},
      {{u"title"}, select, QE_E_SV_PROCESS_FAILED, QE_E_SV_PROCESS_FAILED},
      {{u"title"}, [] {}, S_OK, QE_E_SV_PROCESS_FAILED},
  };
  for (const OtherTableCase& each : cases) {
    for (const auto enforced : {QETableJoinEnforcedNotEnforced, QETableJoinEnforcedBoth}) {
      // Each combination starts with an empty query, to which the functions above refer by way of
      // the member.
      session->CreateQueryInfo(query.put());
      for (const char16_t* name : each.fields)
        ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add((field(name) ? field(name) : title).get());
      each.use();
      ComPtr<IQELink> link;
      session->CreateLink(link.put());
      link->put_FromField(field(u"Part").get());
      link->put_ToField(title.get());
      link->put_EnforceJoin(enforced);
      ASSERT_EQ(ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get()), S_OK);

      const HRESULT expected = enforced == QETableJoinEnforcedBoth ? each.resultWhenEnforced : each.result;
      // A link error names both ends of the link. The other failure has a text without a field.
      const std::u16string text = expected == QE_E_JOIN ? u"Semlar View TableLink Error: Sales.Part - parts.title"
                                                        : u"Failed to process Semlar View";
      ComPtr<IQERowset> tree;
      EXPECT_EQ(query->OpenRowset(QEOpenRowset_Default, tree.put()), expected);
      // When success is expected, the text is compared with itself, since there is no error to
      // read.
      EXPECT_EQ(expected == S_OK ? text : errorText(), text);
      open(expected);
      Variant commands;
      // Building the commands must give the same answer as running the query.
      EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, &commands), expected);
      EXPECT_EQ(expected == S_OK ? text : errorText(), text);
    }
  }
}

TEST_F(ViewQueries, NameAFieldThatTheViewDoesNotDefine) {
  const auto table = ask(tv::query<IQEDatabaseField>(field(u"Number")).get(), &IQEDatabaseField::get_table);
  ComPtr<IQEField> made;
  // The field is added to the table of the view by the host, so it can be found by name although
  // the view has no source for it.
  ASSERT_EQ(table->MakeField(Bstr(u"Made").get(), nullptr, QEInt32sValue, QEFieldKind_Database, 4, 0, made.put()),
            S_OK);
  // The unknown field comes first, second, in the sorting and in a condition. It must be named
  // each time.
  const std::function<void()> uses[] = {
      [&] {
        require({u"Made", u"Number"});
      },
      [&] {
        require({u"Number", u"Made"});
      },
      [&] { require({u"Number"}), sort(u"Made"); },
      [&] { require({u"Number"}), query->put_RangeInfo(condition(u"Made", QESelectIfEqual, Variant(1)).get()); },
  };
  for (const auto& use : uses) {
    session->CreateQueryInfo(query.put());
    use();
    open(QE_E_SV_PROCESS_FAILED);
    EXPECT_EQ(errorText(), u"Failed to process Semlar View (Sales.Made)");
    Variant commands;
    EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, &commands), QE_E_SV_PROCESS_FAILED);
    EXPECT_FALSE(capability(u"Can Push Down Grouping"));  // can still be asked
  }
}

TEST_F(ViewQueries, FailWhenTheRepositoryCannotTellWhatAFormulaUses) {
  require({u"Cost"});
  // S_FALSE is a success code, so a test for failure alone wouldn't notice that there is no
  // result.
  repository.fail("GetTableModelMetaData", S_FALSE);
  open(E_POINTER);
}

// The same query goes where the view's parameters lead now.
TEST_F(ViewQueries, FollowADynamicDataConnection) {
  // Set before the first run, which still reads the three parts of the stock file.
  stock.isDynamic = true;
  require({u"Part"});
  EXPECT_EQ(rows().size(), 3u);
  MemoryDataConnection& other = addFile(u"other");
  run(other, {u"CREATE TABLE parts (id INTEGER, title VARCHAR(20), price INTEGER)",
              u"INSERT INTO parts VALUES (30, 'wheel', 4)"});
  // The other file exists by now, but nothing leads to it yet.
  EXPECT_EQ(rows().size(), 3u);
  // The data connection now leads to the other file.
  stock.info = other.info;
  ComPtr<IQEParameterValues> values;
  session->CreateParameterValues(values.put());
  // The set of values is empty. Passing it on still has the query read from the new place: one
  // part instead of three.
  ASSERT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
  EXPECT_EQ(rows(), Rows{{"wheel"}});
}

// A formula may use one table under several aliases.
TEST_F(ViewQueries, TellTheAliasesOfATableApart) {
  // Two table objects for the same customers in the file. Only their aliases tell them apart, in
  // the join as well as in the formula.
  MemoryTable& staff = repository.addTable(shop, u"customers", {{u"id", QEInt32sValue}, {u"boss", QEInt32sValue}});
  MemoryTable& bosses = repository.addTable(shop, u"customers", {{u"id", QEInt32sValue}});
  staff.alias = u"staff";
  bosses.alias = u"bosses";
  const auto pair = repository.addFormula({u"Pair", QEStringValue, 40}, u"staff.name || ' under ' || bosses.name",
                                          evaluatedByDatabase);
  pair->properties->values[u"ConnectionCUID"] = Variant(shop.cuid);
  pair->usedTables = {&staff, &bosses};
  MemoryView& view = repository.addView(u"Staff");
  view.tables = {&staff, &bosses};
  // Joins staff.boss with bosses.id.
  view.addJoin({{staff.fields[1], bosses.fields[0]}}, QEInnerJoin);
  view.addElement(u"Sales", {staff.fields[0], pair});
  connection = connectTo(u"Staff");
  ASSERT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK);
  require({u"id", u"Pair"});
  sort(u"id");
  // Ada's boss is 2, which is Bob, and his is 1. If the aliases were mixed up, each would come out
  // under their own name.
  EXPECT_EQ(rows(), (Rows{{"1", "Ada under Bob"}, {"2", "Bob under Ada"}}));
}

}  // namespace
}  // namespace tv
