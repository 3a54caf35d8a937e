// run_saved_query FILE [PASSWORD]...: prints the rows of a query that query_two_databases has saved. Files hold no
// passwords; each one given here is for one of the query's connections, in the file's order: orders, then stock.

#include <tvplatform/classes.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/query.h>
#include <tvqe/rowset.h>
#include <tvqe/saving.h>
#include <tvqe/session.h>

#include <iostream>
#include <vector>

using namespace tv;

namespace {

void check(HRESULT result) {
  if (FAILED(result)) throw ResultError(result);
}

void logOn(const ComPtr<IQEConnection>& connection, const char* password) {
  ComPtr<IQEProperties> properties;
  ComPtr<IQEProperty> property;
  check(connection->get_LogonProperties(properties.put()));
  if (password) {
    if (FAILED(properties->get_Item(Variant(u"Password"), property.put()))) {
      ComPtr<IQESession> session;
      check(connection->get_Session(session.put()));
      check(session->CreateProperty(property.put()));
      check(property->put_Name(Bstr(u"Password").get()));
      check(properties->Add(property.get()));
    }
    check(property->put_Value(Variant(fromUtf8(password))));
  }
  check(connection->Open(QEOpenConnection_Default));
}

void printRows(const ComPtr<IQEQueryInfo>& savedQuery) {
  ComPtr<IQERowset> rowset;
  ComPtr<IQERowsetColumns> columns;
  std::int32_t count = 0;
  check(savedQuery->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()));
  check(rowset->get_Columns(columns.put()));
  check(columns->get_Count(&count));
  VARIANT_BOOL isAtEnd = VARIANT_FALSE;
  for (check(rowset->get_EOF(&isAtEnd)); !isAtEnd; check(rowset->get_EOF(&isAtEnd))) {
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IQERowsetColumn> column;
      Variant value;
      check(columns->get_Item(Variant(i), column.put()));
      check(column->get_Value(value.put()));
      check(VariantChangeType(&value, &value, 0, VT_BSTR));
      std::cout << (i > 0 ? " | " : "") << toUtf8(view(value.bstrVal));
    }
    std::cout << '\n';
    check(rowset->MoveNext());
  }
}

}  // namespace

int main(int count, char** arguments) {
  const auto session = createObject<IQESession>(u"QueryEngine.QESession");
  if (!session || count < 2) {
    std::cerr << (session ? "usage: run_saved_query FILE [PASSWORD]...\n" : "Run register_engine first.\n");
    return 2;
  }
  try {
    ComPtr<IQESessionLoader> loader;
    ComPtr<IQEObjects> objects;
    check(session->CreateSessionLoader(loader.put()));
    check(loader->put_FileName(Bstr(fromUtf8(arguments[1])).get()));
    check(loader->Load(QESaveFormat_Tslv));
    check(loader->get_PersistedObjects(objects.put()));
    check(loader->LoadFinished());

    ComPtr<IQEBase> object;
    int next = 2;
    for (std::int32_t i = 0; SUCCEEDED(objects->get_Item(i, object.put())); ++i) {
      if (const auto connection = query<IQEConnection>(object))
        logOn(connection, next < count ? arguments[next++] : nullptr);
      if (const auto savedQuery = query<IQEQueryInfo>(object)) printRows(savedQuery);
    }
  } catch (const ResultError&) {
    std::cerr << "The saved query failed.\n";
    ComPtr<IQEErrors> errors;
    ComPtr<IQEError> error;
    session->get_Errors(errors.put());
    for (std::int32_t i = 0; SUCCEEDED(errors->get_Item(i, error.put())); ++i) {
      Bstr text;
      error->get_ErrorMessage(text.put());
      std::cerr << "  " << toUtf8(text.view()) << '\n';
    }
    return 1;
  }
}
