// open_connection STRING: logs on to a data source, such as "Data File=orders.db" or
// "Database DLL=odbc;DSN=sales;UserID=me;Password=secret", and prints what the connection can do.

#include <tvplatform/classes.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/session.h>

#include <iostream>

int main(int count, char** arguments) {
  const auto session = tv::createObject<IQESession>(u"QueryEngine.QESession");
  if (!session || count != 2) {
    std::cerr << (session ? "usage: open_connection STRING\n" : "Run register_engine first.\n");
    return 2;
  }
  tv::ComPtr<IQEConnection> connection;
  session->CreateConnection(connection.put());
  connection->put_ConnectionString(tv::Bstr(tv::fromUtf8(arguments[1])).get());

  tv::Bstr text;
  if (FAILED(connection->Open(QEOpenConnection_Default))) {
    // The engine's or the driver's own words come first, then those of the source.
    std::cerr << "The connection can't be opened.\n";
    tv::ComPtr<IQEErrors> errors;
    session->get_Errors(errors.put());
    tv::ComPtr<IQEError> error;
    for (std::int32_t i = 0; SUCCEEDED(errors->get_Item(i, error.put())); ++i) {
      error->get_ErrorMessage(text.put());
      std::cerr << "  " << tv::toUtf8(text.view()) << '\n';
    }
    return 1;
  }
  tv::ComPtr<IQEProperties> abilities;
  connection->get_ServerName(text.put());
  std::cout << "Connected to " << tv::toUtf8(text.view());
  connection->get_Properties(abilities.put());
  abilities->ToString(text.put());
  std::cout << ", which can do this:\n";
  for (const auto ability : tv::splitWords(text.view(), u';')) std::cout << "  " << tv::toUtf8(ability) << '\n';
}
