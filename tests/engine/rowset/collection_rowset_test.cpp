/*
 * Checks the rowsets that collections build of themselves: one row for each item, or several where
 * an item has parts, and columns that depend on the kind of collection. The first tests cover
 * moving, closing and the connection that is needed; the others compare whole tables of texts, in
 * which "-" stands for a cell without a value. The driver's tables are scripted in the fixture,
 * and a test adds indexes, parameters or keys to the script before it asks the engine for them.
 */
#include "core/cqe_properties.h"
#include "criteria/cqe_link.h"
#include "criteria/cqe_sort_fields.h"
#include "engine/rowset/rowset_reading.h"
#include "engine/session/tables/tables_fixture.h"
#include "query/cqe_top_n_info.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

using Rows = std::vector<Texts>;

// Builds what a driver would hand out for an index. The count and the list of names must agree,
// since the list carries no length of its own; with no fields the count is 0.
Owned<DbIndexInfo> index(const char16_t* name, const Names& fields) {
  Owned<DbIndexInfo> index;
  setText(index->name, name);
  index->hasUniqueValues = 1;
  index->fieldCount = static_cast<std::uint32_t>(fields.size());
  index->fieldNames = newList<char16_t>(fields.size());
  for (std::size_t i = 0; i < fields.size(); ++i) setText(index->fieldNames[i], fields[i]);
  return index;
}

// The fields without a type and size take the defaults of the script. Only Id of Orders has its
// own, which the row of that field shows later.
struct CollectionRowset : TablesTest {
  CollectionRowset() {
    driver->tables = {
        {u"Orders", {{u"Id", QEInt32sValue, 4}, {u"Country"}, {u"Customer"}}},
        {u"Customers", {{u"Country"}, {u"Id"}}},
    };
  }

  template <class Collection>
  ComPtr<IQERowset> rowsetOf(const ComPtr<Collection>& collection) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(collection->BuildSchemaRowset(connection.get(), rowset.put()), S_OK);
    return rowset;
  }
  template <class Collection>
  Rows rowsOf(const ComPtr<Collection>& collection) {
    // Without the qualifier the name would mean this member, which hides the free function.
    return tv::rowsOf(collection, connection);
  }

  ComPtr<IQEProperties> properties(std::initializer_list<const char16_t*> names) {
    auto properties = make<CQEProperties>(session->sessionLink());
    for (const char16_t* name : names) {
      const auto property = make<CQEProperty>(session->sessionLink(), name, QEStringValue);
      // Each property has its own name as its value, so a cell can be traced to its row.
      property->put_Value(Variant(name));
      properties->addObject(property.get());
    }
    return properties;
  }
};

TEST_F(CollectionRowset, IsReadFromItsFirstRowToTheLast) {
  const auto rowset = rowsetOf(properties({u"a", u"b", u"c"}));
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_Name), u"QEProperties");
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State, QERowsetClosed), QERowsetOpen);
  EXPECT_EQ(columnNames(rowset.get()),
            (Texts{u"Name", u"LocalizedName", u"Description", u"Value", u"DataType", u"Attributes"}));
  EXPECT_EQ(currentRow(rowset.get()).front(), u"a");
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(currentRow(rowset.get()).front(), u"c");
  // Rows are given forwards only. The refused move leaves the position alone, as the next look at
  // row c shows.
  EXPECT_EQ(rowset->MovePrevious(), QE_E_FORWARD_ONLY);
  EXPECT_EQ(errorText(), u"This rowset does not support moving to the previous or last row.");
  EXPECT_EQ(currentRow(rowset.get()).front(), u"c");
  // This step from c past the end still succeeds; the next one is the error. There is no row then,
  // so the cells read "-".
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  EXPECT_EQ(currentRow(rowset.get()).front(), u"-");
  EXPECT_EQ(rowset->MoveNext(), QE_E_PAST_END);
  EXPECT_EQ(errorText(), u"The position is already past the end of the rowset.");

  // MoveFirst works from behind the end too, although MovePrevious doesn't work at all.
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(currentRow(rowset.get()).front(), u"a");
}

TEST_F(CollectionRowset, FollowsItsCollectionFromMoveFirstOn) {
  const auto list = properties({});
  const auto rowset = rowsetOf(list);
  // Without items the rowset stands before the first row and behind the last at the same time.
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_BOF));
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
  list->Add(make<CQEProperty>(session->sessionLink(), u"late", QEStringValue).get());
  // The item came after the rowset was built. MoveFirst looks at the collection anew and finds it.
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(currentRow(rowset.get()).front(), u"late");
  // A row whose item has left still reads.
  list->RemoveAll();
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_EOF, VARIANT_TRUE), VARIANT_FALSE);

  EXPECT_EQ(rowset->Close(), S_OK);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_State), QERowsetClosed);
  // A closed rowset refuses every further step tried here, a second Close included.
  EXPECT_EQ(rowset->MoveNext(), E_FAIL);
  EXPECT_EQ(rowset->Close(), E_FAIL);
  EXPECT_EQ(errorText(), u"This operation is not valid for a closed rowset.");
}

TEST_F(CollectionRowset, NeedsAConnectionOfTheSession) {
  const auto list = properties({});
  ComPtr<IQERowset> rowset;
  EXPECT_EQ(list->BuildSchemaRowset(nullptr, rowset.put()), E_POINTER);
  EXPECT_EQ(list->BuildSchemaRowset(connection.get(), nullptr), E_POINTER);
  ComPtr<IQEConnection> foreign;
  // A connection of another session is refused although it is a valid object, and the target stays
  // null.
  make<CQESession>()->CreateConnection(foreign.put());
  EXPECT_EQ(list->BuildSchemaRowset(foreign.get(), rowset.put()), E_UNEXPECTED);
  EXPECT_EQ(rowset, nullptr);
}

TEST_F(CollectionRowset, ShowsTablesAndTheirMembers) {
  Script::Table& orders = driver->tables[0];
  orders.indexes.push_back(index(u"byPlace", {u"Country", u"Customer"}));
  // An index without fields, to see that it doesn't vanish from the rowset.
  orders.indexes.push_back(index(u"empty", {}));
  Owned<DbParameterInfo> year;
  setText(year->name, u"Year");
  year->valueType = QEInt16sValue;
  orders.parameters.push_back(std::move(year));

  EXPECT_EQ(rowsOf(tables()),
            (Rows{{u"Orders", u"Orders", u"", u"", u"Orders", u"1", u"False", u"False", u"", u""},
                  {u"Customers", u"Customers", u"", u"", u"Customers", u"1", u"False", u"False", u"", u""}}));
  const auto table = this->table(u"Orders");
  EXPECT_EQ(
      rowsOf(ask(table.get(), &IQETable::get_Fields)).front(),
      (Texts{u"Id", u"", u"False", u"4", u"4", u"1", u"Orders.Id", u"0", u"0", u"Orders", u"-", u"-", u"-", u"-"}));
  // An index takes one row for each of its fields, numbered from 1: byPlace has Country as 1 and
  // Customer as 2. The empty index still gets a single row, with "-" for the field.
  EXPECT_EQ(rowsOf(ask(table.get(), &IQETable::get_Indexes)),
            (Rows{{u"byPlace", u"Orders", u"False", u"True", u"1", u"Country"},
                  {u"byPlace", u"Orders", u"False", u"True", u"2", u"Customer"},
                  {u"empty", u"Orders", u"False", u"True", u"1", u"-"}}));
  EXPECT_EQ(rowsOf(ask(table.get(), &IQETable::get_Parameters)),
            (Rows{{u"Year", u"", u"True", u"2", u"0", u"4", u"Orders.Year", u"0", u"0", u"Orders", u"0", u"False",
                   u"False", u"False", u"-"}}));
}

// Puts an expression and a summary into one collection. All rows share the same columns, so each
// kind leaves "-" in those that belong to the other.
TEST_F(CollectionRowset, ShowsWhatOnlyOneKindOfFieldHas) {
  driver->info[DbInfo_ExpressionsSupported] = 1;
  reopen();
  ComPtr<IQEExpressionField> expression;
  ASSERT_EQ(connection->CreateExpressionField(Bstr(u"1 + 1").get(), Bstr(u"Two").get(), QEInt32sValue, 4, 0, 0,
                                              expression.put()),
            S_OK);
  ComPtr<IQESummaryField> summary;
  session->CreateSummaryField(summary.put());
  summary->put_SummarizedField(expression.get());
  summary->put_SummaryOperation(QESummaryOp_Max);
  const auto fields = make<CQEFields>(session->sessionLink());
  fields->addObject(expression.get());
  fields->addObject(summary.get());
  const Rows rows = rowsOf(fields);
  ASSERT_EQ(rows.size(), 2U);
  // The last five cells are the ones that differ by kind of field.
  const auto ending = [](const Texts& row) { return Texts(row.end() - 5, row.end()); };
  EXPECT_EQ(ending(rows[0]), (Texts{u"-", u"1 + 1", u"True", u"-", u"-"}));
  // The summary shows its operation and the name of the field it sums up. That name is "Two",
  // given to the expression above, and not its text "1 + 1".
  EXPECT_EQ(ending(rows[1]), (Texts{u"-", u"-", u"-", u"3", u"Two"}));
}

// A key over two pairs of columns gives two rows that repeat the names of the key and its tables.
TEST_F(CollectionRowset, ShowsForeignKeysByTheirPairs) {
  Owned<DbForeignKeyInfo> key;
  setText(key->primaryKeyName, u"pk");
  setText(key->foreignKeyName, u"fk");
  DbForeignKeyColumns& pairs = *key->columns;
  setText(pairs.foreignKeyTable, u"Orders");
  setText(pairs.primaryKeyTable, u"Customers");
  pairs.columnCount = 2;
  // Both lists need room for columnCount names, and equal positions form a pair: Customer of
  // Orders refers to Id of Customers.
  pairs.foreignKeyColumns = newList<char16_t>(2);
  pairs.primaryKeyColumns = newList<char16_t>(2);
  setText(pairs.foreignKeyColumns[0], u"Country");
  setText(pairs.primaryKeyColumns[0], u"Country");
  setText(pairs.foreignKeyColumns[1], u"Customer");
  setText(pairs.primaryKeyColumns[1], u"Id");
  driver->foreignKeys.push_back(std::move(key));
  ComPtr<IQEForeignKeyInfoItems> keys;
  ASSERT_EQ(connection->GetForeignKeyInfo(Variant(), Variant(), keys.put()), S_OK);
  // The primary side comes first in each couple of cells, so the second pair reads Id and then
  // Customer.
  EXPECT_EQ(rowsOf(keys), (Rows{{u"pk", u"fk", u"Customers", u"Orders", u"1", u"Country", u"Country"},
                                {u"pk", u"fk", u"Customers", u"Orders", u"2", u"Id", u"Customer"}}));
}

TEST_F(CollectionRowset, ShowsWhatAQueryIsMadeOf) {
  const auto id = item<IQEField>(ask(table(u"Orders").get(), &IQETable::get_Fields), Variant(u"Id"));
  const auto link = make<CQELink>(session->sessionLink());
  // The other end of the link is left unset and shows as "-".
  link->put_FromField(id.get());
  link->put_LinkOperator(QELessThanLink);
  const auto links = make<CQELinks>(session->sessionLink());
  links->addObject(link.get());
  EXPECT_EQ(rowsOf(links), (Rows{{u"Orders.Id", u"-", u"16", u"1"}}));

  const auto sortFields = make<CQESortFields>(session->sessionLink());
  sortFields->Add(id.get(), VARIANT_FALSE);
  EXPECT_EQ(rowsOf(sortFields), (Rows{{u"Orders.Id", u"False"}}));

  const auto topN = make<CQETopNInfos>(session->sessionLink());
  topN->addObject(make<CQETopNInfo>(session->sessionLink()).get());
  // One row without any cells: the item is counted, but this kind of collection has no columns.
  EXPECT_EQ(rowsOf(topN), Rows{{}});

  const auto values = make<CQEParameterValues>(session->sessionLink());
  const auto parameter = make<CQEParameter>(session->sessionLink(), ParameterDescription{.name = u"Year"});
  values->Add(parameter.get(), Variant(2024));
  EXPECT_EQ(rowsOf(values), (Rows{{u"Year", u"2024"}}));
}

TEST_F(CollectionRowset, ShowsErrorsAndTheColumnsOfRowsets) {
  session->report(E_FAIL, message::rowsetIsClosed);
  ComPtr<IQEErrors> errors;
  session->get_Errors(errors.put());
  // The number is E_FAIL, 0x80004005, written as a signed 32-bit integer.
  EXPECT_EQ(rowsOf(errors), (Rows{{u"-2147467259", u"This operation is not valid for a closed rowset.", u"0"}}));

  const auto rowset = rowsetOf(properties({u"a"}));
  const Rows columns = rowsOf(ask(rowset.get(), &IQERowset::get_Columns));
  // One row for each of the six columns of a rowset of properties. The value is that of the row on
  // which the rowset stands, here a.
  ASSERT_EQ(columns.size(), 6U);
  EXPECT_EQ(columns[0], (Texts{u"QEProperties.Name", u"a"}));
}

// The password appears under three keys and once more inside a quoted connection string, and no
// cell of either rowset may contain it.
TEST_F(CollectionRowset, ShowsNoPassword) {
  connection->Close();
  connection->put_ConnectionString(
      Bstr(u"Server=s;PWD=hush;password=hush;TLSKEYPWD=hush;Text=\"DSN=d;PWD=hush\"").get());
  ComPtr<IQEConnections> connections;
  session->get_Connections(connections.put());
  const auto logon = ask(connection.get(), &IQEConnection::get_LogonProperties);
  for (const Rows& rows : {rowsOf(connections), rowsOf(logon)})
    for (const Texts& row : rows)
      for (const std::u16string& cell : row) EXPECT_EQ(cell.find(u"hush"), std::u16string::npos) << row.size();
  // The outer keys stay, with nothing behind the equals sign. In the nested string the whole PWD
  // pair is gone, and so are the quotes.
  EXPECT_EQ(rowsOf(connections)[0][3], u"Server=s;;PWD=;;password=;;TLSKEYPWD=;;Text=DSN=d");
}

}  // namespace
}  // namespace tv
