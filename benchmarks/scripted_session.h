/*
 * Gives a benchmark a session whose driver is scripted: the constructor points the session's
 * search path at the driver, and connect() opens a connection by the driver's name.
 */
#pragma once

#include "core/getters.h"
#include "scripted_driver/scripted_driver.h"
#include "session/cqe_session.h"

namespace tv {

// A session that finds a driver of its own, which records no calls.
struct ScriptedSession {
  // Declared before the session, so that it outlives it.
  ScriptedDriver driver;
  ComPtr<CQESession> session = make<CQESession>();

  ScriptedSession() {
    driver->recordsCalls = false;
    ComPtr<IQEProperty> searchPath;
    ask(session.get(), &IQESession::get_Properties)->get_Item(Variant(u"DLL Search Path"), searchPath.put());
    searchPath->put_Value(Variant(driver.searchPath()));
  }

  ComPtr<IQEConnection> connect() const {
    ComPtr<IQEConnection> connection;
    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(driver.name()).get());
    connection->Open(QEOpenConnection_Default);
    return connection;
  }
};

}  // namespace tv
