#pragma once

#include <tvqe/query.h>

#include "core/getters.h"
#include "drivers/source_under_test.h"
#include "session/cqe_session.h"

namespace tv {

// The source as hosts reach it.
class HostConnection : public SourceUnderTest {
 protected:
  ComPtr<IQEConnection> connect() {
    ComPtr<IQEConnection> connection;
    session_->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
    ask(connection.get(), &IQEConnection::get_LogonProperties)
        ->FromString(Bstr(u"Connection String=" + connectionString()).get());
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

  const ComPtr<CQESession> session_ = make<CQESession>();
  const ComPtr<IQEConnection> hostConnection_ = connect();
};

}  // namespace tv
