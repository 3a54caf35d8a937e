/*
 * Gives the tests of views a session, a repository in memory and a directory for database files. A
 * test adds files, tables and views to the repository first and then connects to a view by its
 * name.
 */
#pragma once

#include "engine/session/session_fixture.h"
#include "semlar_view/cqtv_enterprise_session_manager.h"
#include "semlar_view/memory_repository.h"
#include "temporary_directory.h"

namespace tv {

// A session that is logged on to a repository in memory, whose data lies in files of SQLite.
struct SemlarViewTest : SessionTest {
  SemlarViewTest() { session->put_EnterpriseSessionManager(manager->unknown()); }

  MemoryDataConnection& addFile(std::u16string name) {
    // The path is built before the name is moved into the repository. For shop the file is shop.db
    // in the directory of the test.
    const std::u16string file = (directory.path() / name).u16string() + u".db";
    return repository.addDataConnection(std::move(name), u"DRIVER=SQLite3;NoCreat=0;Database=" + file);
  }
  ComPtr<IQEConnection> connectTo(std::u16string_view viewName) {
    ComPtr<IQEConnection> connection;
    EXPECT_EQ(session->CreateSemlarViewConnection(Bstr(viewName).get(), connection.put()), S_OK);
    return connection;
  }
  static QEConnectionStateEnum stateOf(const ComPtr<IQEConnection>& connection) {
    return ask(connection.get(), &IQEConnection::get_State, QEConnectionOpening);
  }
  static std::vector<std::u16string> tableNames(const ComPtr<IQEConnection>& connection) {
    std::vector<std::u16string> names;
    for (const auto& table : itemsOf<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get()))
      names.push_back(ask(table.get(), &IQETable::get_Name));
    return names;
  }

  // Declared first and so destroyed last of these, after the repository whose connections lead to
  // files in it.
  TemporaryDirectory directory;
  MemoryRepository repository;
  ComPtr<CQTVEnterpriseSessionManager> manager = make<CQTVEnterpriseSessionManager>();
};

}  // namespace tv
