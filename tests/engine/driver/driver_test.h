/*
 * Starts the driver threads before a test and ends them after it, and offers the short way from a
 * scripted driver to an open rowset: use(), logon(), execute(). The last two expect success
 * themselves, so tests of failures call DbDll directly. A test that ends the pool itself must
 * allow for the destructor's call.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "driver/db_dll.h"
#include "scripted_driver/scripted_driver.h"

namespace tv {

// Tests of the driver layer as sessions use it: with driver threads, and through a scripted driver.
class DriverTest : public testing::Test {
 protected:
  DriverTest() { InitDbThreadPool(); }
  ~DriverTest() override { TermDbThreadPool(); }

  // A local variable named settings hides this function, hence this->settings() in the tests.
  static DbDllSettings settings(const ScriptedDriver& driver, std::uint32_t recordPoolSize = 0) {
    DbDllSettings settings;
    settings.dllName = driver.name();
    settings.searchPath = driver.searchPath();
    settings.recordPoolSize = recordPoolSize;
    return settings;
  }
  static std::shared_ptr<DbDll> use(const ScriptedDriver& driver, std::uint32_t recordPoolSize = 0) {
    return std::make_shared<DbDll>(settings(driver, recordPoolSize));
  }

  static DbHandle logon(DbDll& dbDll) {
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    EXPECT_EQ(dbDll.DbLogonServer(*Owned<DbLogonInfo>(), returned, false, u"", connection), DbErr_NoError);
    return connection;
  }
  static DbHandle execute(DbDll& dbDll, DbHandle connection, const std::u16string& table) {
    DbHandle rowset = 0;
    EXPECT_EQ(dbDll.DbExecuteQuery(connection, 0, nullptr, nullptr, table, {}, rowset, nullptr), DbErr_NoError);
    return rowset;
  }
};

// A table of one column with the numbers from 0.
inline Script::Table numbers(std::int32_t count) {
  Script::Table table{u"Numbers", {{u"Number", QEInt32sValue}}};
  for (std::int32_t i = 0; i < count; ++i) table.rows.push_back({Variant(i)});
  return table;
}

}  // namespace tv
