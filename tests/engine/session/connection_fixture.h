/*
 * Gives a test a session and a closed connection that names a scripted driver, which can lack
 * chosen exports. The search path is set before the driver is named, so that the engine can find
 * it.
 */
#pragma once

#include "engine/session/session_fixture.h"
#include "scripted_driver/scripted_driver.h"

namespace tv {

// A closed connection to a driver of the test's own.
struct ConnectionTest : SessionTest {
  explicit ConnectionTest(const std::vector<std::string>& missingExports = {})
      : driver(ScriptedDriver::Exports::AllBut, missingExports) {
    put(u"DLL Search Path", Variant(driver.searchPath()));
    connection = newConnection();
    EXPECT_EQ(connection->put_DatabaseDLL(Bstr(driver.name()).get()), S_OK);
  }

  void put(const char16_t* setting, const Variant& value) {
    ComPtr<IQEProperties> properties;
    ComPtr<IQEProperty> property;
    session->get_Properties(properties.put());
    ASSERT_EQ(properties->get_Item(Variant(setting), property.put()), S_OK);
    ASSERT_EQ(property->put_Value(value), S_OK);
  }
  ComPtr<IQEConnection> newConnection() {
    ComPtr<IQEConnection> created;
    EXPECT_EQ(session->CreateConnection(created.put()), S_OK);
    return created;
  }
  // A failed assertion leaves only this function; the test that called it goes on.
  void open() { ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK); }
  // Has the engine ask again what the driver can do.
  void reopen() {
    connection->Close();
    open();
  }

  // Declared before connection and so destroyed after it: the connection is released while its
  // driver still exists.
  ScriptedDriver driver;
  ComPtr<IQEConnection> connection;
};

}  // namespace tv
