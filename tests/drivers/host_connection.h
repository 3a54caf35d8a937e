/*
 * Gives driver tests the host's view of the source: a session with a connection opened through the
 * ODBC driver DLL, made anew for each test, and a helper that sends objects through a file and
 * back. Test fixtures derive from HostConnection and work on hostConnection_, or call connect()
 * for a further one.
 */
#pragma once

#include <tvqe/query.h>
#include <tvqe/saving.h>

#include "core/getters.h"
#include "drivers/source_under_test.h"
#include "session/cqe_session.h"
#include "temporary_directory.h"

namespace tv {

// What a file gives back of objects and all that they refer to.
inline std::vector<ComPtr<IQEBase>> savedAndLoaded(CQESession& session, const Variant& objects,
                                                   QESaveOptionEnum options = QESave_Default) {
  const TemporaryDirectory directory;
  const Bstr file((directory.path() / "saved").u16string());
  ComPtr<IQESessionSaver> saver;
  ComPtr<IQESessionLoader> loader;
  session.CreateSessionSaver(saver.put());
  session.CreateSessionLoader(loader.put());
  saver->put_FileName(file.get());
  loader->put_FileName(file.get());
  EXPECT_EQ(saver->Save(objects, QESaveFormat_Default, options), S_OK);
  EXPECT_EQ(loader->Load(QESaveFormat_Default), S_OK);
  return itemsOf<IQEBase>(ask(loader.get(), &IQESessionLoader::get_PersistedObjects).get());
}

// The source as hosts reach it.
class HostConnection : public SourceUnderTest {
 protected:
  ComPtr<IQEConnection> connect() {
    ComPtr<IQEConnection> connection;
    session_->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
    ask(connection.get(), &IQEConnection::get_LogonProperties)
        ->FromString(Bstr(u"Connection String=" + connectionString()).get());
    // A failure is reported but the connection is returned all the same, so callers go on with one
    // that isn't open.
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    return connection;
  }

  void link(const ComPtr<IQEQueryInfo>& query, const ComPtr<IQEField>& from, const ComPtr<IQEField>& to) {
    ComPtr<IQELink> link;
    session_->CreateLink(link.put());
    link->put_FromField(from.get());
    link->put_ToField(to.get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  }

  // Must stay ahead of hostConnection_: members are initialised in the order they are declared,
  // and connect() already uses the session.
  const ComPtr<CQESession> session_ = make<CQESession>();
  const ComPtr<IQEConnection> hostConnection_ = connect();
};

}  // namespace tv
