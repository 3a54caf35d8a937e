// query_two_databases ORDERS STOCK [FILE]: prints what still has to be delivered to whom, and where it lies. Orders and
// stock are in two databases, those of orders.sql and stock.sql; each is given by its connection string, such as
// "Data File=orders.db" or "Database DLL=odbc;DSN=sales". The query is saved to the file, for run_saved_query.

#include <tvplatform/classes.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/query.h>
#include <tvqe/rowset.h>
#include <tvqe/saving.h>
#include <tvqe/session.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <string>
#include <vector>

using namespace tv;

namespace {

// What it throws carries only the code; main gets the words from the session's errors.
void check(HRESULT result) {
  if (FAILED(result)) throw ResultError(result);
}

// The string has to be set before Open, which takes no source of its own. The connection comes
// back open, or not at all.
ComPtr<IQEConnection> connect(const ComPtr<IQESession>& session, const char* connectionString) {
  ComPtr<IQEConnection> connection;
  check(session->CreateConnection(connection.put()));
  check(connection->put_ConnectionString(Bstr(fromUtf8(connectionString)).get()));
  check(connection->Open(QEOpenConnection_Default));
  return connection;
}

// Both lookups go by name. A failed one throws an error with its own text, which main prints
// instead of the session's errors, so a database without the expected tables gets a clear message.
ComPtr<IQEField> findField(const ComPtr<IQEConnection>& connection, const char16_t* tableName, const char16_t* name) {
  ComPtr<IQETables> tables;
  ComPtr<IQETable> table;
  ComPtr<IQEFields> fields;
  ComPtr<IQEField> field;
  check(connection->get_Tables(tables.put()));
  if (FAILED(tables->get_Item(Variant(tableName), table.put())))
    throw std::runtime_error("There is no table " + toUtf8(tableName) + '.');
  check(table->get_Fields(fields.put()));
  if (FAILED(fields->get_Item(Variant(name), field.put())))
    throw std::runtime_error("There is no field " + toUtf8(name) + " in the table " + toUtf8(tableName) + '.');
  return field;
}

// The two fields may belong to different connections, as in the last link of describeQuery. The
// link is added once both ends are set.
void join(const ComPtr<IQESession>& session, const ComPtr<IQELinks>& links, const ComPtr<IQEField>& from,
          const ComPtr<IQEField>& to) {
  ComPtr<IQELink> link;
  check(session->CreateLink(link.put()));
  check(link->put_FromField(from.get()));
  check(link->put_ToField(to.get()));
  check(links->Add(link.get()));
}

// Builds the query in memory; nothing is read from its tables by opening rows yet. The fields come
// from four tables, customer, order, order_line and article, which three links tie into one chain.
ComPtr<IQEQueryInfo> describeQuery(const ComPtr<IQESession>& session, const ComPtr<IQEConnection>& orders,
                                   const ComPtr<IQEConnection>& stock) {
  ComPtr<IQEQueryInfo> query;
  check(session->CreateQueryInfo(query.put()));

  // Kept in a variable because the same field object serves as the first column and as the sort
  // field.
  const auto customer = findField(orders, u"customer", u"name");
  ComPtr<IQEFields> columns;
  // The getter gives the query's own collection, so adding to it changes the query, and nothing
  // has to be put back. The links and sort fields below work the same way.
  check(query->get_RequiredFields(columns.put()));
  for (const auto& field : {customer, findField(orders, u"order", u"placed_on"),
                            findField(orders, u"order_line", u"quantity"), findField(stock, u"article", u"name"),
                            findField(stock, u"article", u"shelf"), findField(stock, u"article", u"in_stock")})
    check(columns->Add(field.get()));

  ComPtr<IQELinks> links;
  check(query->get_Links(links.put()));
  join(session, links, findField(orders, u"customer", u"id"), findField(orders, u"order", u"customer_id"));
  join(session, links, findField(orders, u"order", u"id"), findField(orders, u"order_line", u"order_id"));
  // The only link between the two databases: an order line names its article by the text that
  // article.name holds in the other one.
  join(session, links, findField(orders, u"order_line", u"article"), findField(stock, u"article", u"name"));

  // Keeps the rows whose order has paid equal to false. As there is just one condition, its node
  // is the whole range of the query.
  ComPtr<IQERangeInfoNode> isUnpaid;
  check(session->CreateRangeInfoNode(isUnpaid.put()));
  check(isUnpaid->put_Field(findField(orders, u"order", u"paid").get()));
  check(isUnpaid->put_Operator(QESelectIfEqual));
  check(isUnpaid->put_Value(Variant(false)));
  check(query->put_RangeInfo(isUnpaid.get()));

  ComPtr<IQESortFields> order;
  check(query->get_SortFields(order.put()));
  check(order->Add(customer.get(), VARIANT_TRUE));
  return query;
}

void printCommands(const ComPtr<IQEQueryInfo>& query) {
  Variant commands;  // an array: one for each source
  check(query->BuildCommands(VARIANT_TRUE, commands.put()));
  const ArrayAccess<BSTR> texts(commands.parray);
  std::int32_t last = -1;
  // Gives the last index, not a count: with two commands it is 1, and the loop below runs for 0
  // and 1.
  check(SafeArrayGetUBound(commands.parray, 1, &last));
  for (std::int32_t i = 0; i <= last; ++i) std::cout << toUtf8(view(texts[i])) << "\n\n";
}

void printRow(const std::vector<std::u16string>& texts) {
  for (const std::u16string& text : texts) {
    // Pads to 14 characters but leaves at least two spaces. A text of 5 gets 9 spaces; one of 20
    // is printed whole with 2, and the rest of its row moves right. Without the limit of 12, the
    // unsigned subtraction would wrap around for texts longer than 14.
    const std::size_t width = 14;
    std::cout << toUtf8(text) << std::string(width - std::min(text.size(), width - 2), ' ');
  }
  std::cout << '\n';
}

void printRows(const ComPtr<IQEQueryInfo>& query, const ComPtr<IQERowset>& rowset) {
  ComPtr<IQEFields> fields;
  ComPtr<IQERowsetColumns> columns;  // those of the fields, and some that the sources are joined by
  std::int32_t count = 0;
  check(query->get_RequiredFields(fields.put()));
  check(fields->get_Count(&count));
  check(rowset->get_Columns(columns.put()));

  // One place for each required field, in the order of the query, which is thus the order of the
  // printed columns.
  std::vector<ComPtr<IQERowsetColumn>> wanted(static_cast<std::size_t>(count));
  std::vector<std::u16string> texts;
  for (auto& column : wanted) {
    ComPtr<IQEField> field;
    Bstr name;
    // The number of names gathered so far is also the index of the next field: 0 in the first
    // round, 1 in the second.
    check(fields->get_Item(Variant(static_cast<std::int32_t>(texts.size())), field.put()));
    check(field->get_Name(name.put()));
    // Looked up by the field object, not by its name, because two of the columns are called name:
    // the customer's and the article's.
    check(columns->get_Item(Variant(field.get()), column.put()));
    texts.emplace_back(name.view());
  }
  printRow(texts);

  VARIANT_BOOL isAtEnd = VARIANT_FALSE;
  // The end is tested before the first row is read, so an empty result prints just the headings,
  // and again after each MoveNext.
  for (check(rowset->get_EOF(&isAtEnd)); !isAtEnd; check(rowset->get_EOF(&isAtEnd))) {
    texts.clear();
    for (const auto& column : wanted) {
      Variant value;
      check(column->get_Value(value.put()));
      // Converts in place, whatever type the column has; bstrVal may be read only after this has
      // succeeded.
      check(VariantChangeType(&value, &value, 0, VT_BSTR));
      texts.emplace_back(view(value.bstrVal));
    }
    printRow(texts);
    check(rowset->MoveNext());
  }
}

void save(const ComPtr<IQESession>& session, const ComPtr<IQEQueryInfo>& query, const char* file) {
  ComPtr<IQESessionSaver> saver;
  check(session->CreateSessionSaver(saver.put()));
  check(saver->put_FileName(Bstr(fromUtf8(file)).get()));
  check(saver->Save(Variant(query.get()), QESaveFormat_Tslv, QESave_Default));  // with all that it refers to
}

}  // namespace

// The count includes the program's own name, so it is 3 without a file and 4 with one. Gives 2 for
// a wrong call or a missing engine, and 1 when the query fails.
int main(int count, char** arguments) {
  const auto session = createObject<IQESession>(u"QueryEngine.QESession");
  if (!session || count < 3 || count > 4) {
    std::cerr << (session ? "usage: query_two_databases ORDERS STOCK [FILE]\n" : "Run register_engine first.\n");
    return 2;
  }
  try {
    // Both connections come from the one session that also makes the links and the query, so one
    // list of errors serves them all.
    const auto orders = connect(session, arguments[1]);
    const auto stock = connect(session, arguments[2]);
    const auto query = describeQuery(session, orders, stock);
    printCommands(query);
    ComPtr<IQERowset> rowset;
    check(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()));  // one flat list of rows
    printRows(query, rowset);
    // Comes last, so a query that couldn't be opened or printed isn't saved.
    if (count == 4) save(session, query, arguments[3]);
  } catch (const ResultError&) {
    std::cerr << "The query failed.\n";
    ComPtr<IQEErrors> errors;
    ComPtr<IQEError> error;
    session->get_Errors(errors.put());
    // Needs no count: the first index that get_Item refuses ends the list.
    for (std::int32_t i = 0; SUCCEEDED(errors->get_Item(i, error.put())); ++i) {
      Bstr text;
      error->get_ErrorMessage(text.put());
      std::cerr << "  " << toUtf8(text.view()) << '\n';
    }
    return 1;
  } catch (const std::runtime_error& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
