// The smallest host: makes a session, gives it a property list and reads it back.

#include <tvplatform/classes.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/session.h>

#include <iostream>

int main() {
  const auto session = tv::createObject<IQESession>(u"QueryEngine.QESession");
  if (!session) {
    std::cerr << "The engine is not registered: run register_engine first.\n";
    return 1;
  }

  tv::ComPtr<IQEProperties> properties;
  tv::Bstr list;
  if (FAILED(session->get_Properties(properties.put())) ||
      FAILED(properties->FromString(tv::Bstr(u"Database=orders.db;;Timeout=30").get())) ||
      FAILED(properties->ToString(list.put()))) {
    std::cerr << "The session refuses its properties.\n";
    return 1;
  }
  std::cout << "A session with the properties " << tv::toUtf8(list.view()) << '\n';
}
