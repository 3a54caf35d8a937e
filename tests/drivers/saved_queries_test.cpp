// A query that was saved with what it refers to gives the same rows after loading.

#include <tvqe/saving.h>

#include "drivers/host_connection.h"
#include "engine/rowset/rowset_reading.h"

namespace tv {
namespace {

struct SavedQueries : HostConnection {
  SavedQueries() { session_->CreateQueryInfo(query.put()); }

  ComPtr<IQETable> commandTable(const std::u16string& command) {
    ComPtr<IQETable> table;
    const Bstr name(u"made");
    hostConnection_->MakeTable(name.get(), nullptr, nullptr, name.get(), QETableType_RowsetTable, VARIANT_TRUE,
                               table.put());
    table->put_RowsetCommandText(Bstr(command).get());
    return table;
  }
  static void describeFields(const ComPtr<IQETable>& table) {
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  }
  void require(const ComPtr<IQETable>& table, const char16_t* name) {
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put()), S_OK);
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  }

  // Its tables are on the open connection, since no file has the password.
  ComPtr<IQEQueryInfo> reloaded() {
    const Bstr file((directory_.path() / "saved").u16string());
    ComPtr<IQESessionSaver> saver;
    ComPtr<IQESessionLoader> loader;
    session_->CreateSessionSaver(saver.put());
    session_->CreateSessionLoader(loader.put());
    saver->put_FileName(file.get());
    loader->put_FileName(file.get());
    EXPECT_EQ(saver->Save(Variant(query.get()), QESaveFormat_Default, QESave_Default), S_OK);
    EXPECT_EQ(loader->Load(QESaveFormat_Default), S_OK);
    ComPtr<IQEQueryInfo> loaded;
    for (const auto& object : itemsOf<IQEBase>(ask(loader.get(), &IQESessionLoader::get_PersistedObjects).get())) {
      if (const auto table = tv::query<IQETable>(object)) table->ChangeConnection(hostConnection_.get());
      if (const auto found = tv::query<IQEQueryInfo>(object)) loaded = found;
    }
    return loaded;
  }
  static Texts firstRow(const ComPtr<IQEQueryInfo>& query) {
    ComPtr<IQERowset> rowset;
    if (!query || FAILED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) return {u"failed"};
    return currentRow(rowset.get());
  }
  void expectBeforeAndAfterLoading(const Texts& row) {
    const auto loaded = reloaded();
    EXPECT_EQ(firstRow(query), row);
    EXPECT_EQ(firstRow(loaded), row);
  }

  ComPtr<IQEQueryInfo> query;
};

TEST_F(SavedQueries, GiveValuesToTheSameParametersOfAProcedure) {
  if (!isPostgres()) return;  // only there has a procedure fields before it runs
  run(u"CREATE OR REPLACE FUNCTION saved_pair(a INTEGER, b INTEGER DEFAULT 5) RETURNS TABLE(x INTEGER, y INTEGER) "
      u"LANGUAGE sql AS 'SELECT a, b'");
  ComPtr<IQETable> table;
  ComPtr<IQEParameter> b;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"saved_pair"), table.put()),
            S_OK);
  require(table, u"x");
  require(table, u"y");
  ask(table.get(), &IQETable::get_Parameters)->get_Item(Variant(u"b"), b.put());
  ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(b.get(), Variant(7));
  expectBeforeAndAfterLoading({u"-", u"7"});
  run(u"DROP FUNCTION saved_pair");
}

TEST_F(SavedQueries, RunAProcedureThatHasLostAParameter) {
  if (!isPostgres()) return;
  run(u"CREATE OR REPLACE FUNCTION shrunk(a INTEGER, b INTEGER) RETURNS TABLE(x INTEGER) LANGUAGE sql AS 'SELECT a + "
      u"b'");
  ComPtr<IQETable> table;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"shrunk"), table.put()), S_OK);
  require(table, u"x");
  for (const auto& parameter : itemsOf<IQEParameter>(ask(table.get(), &IQETable::get_Parameters).get()))
    ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(parameter.get(), Variant(7));
  expectBeforeAndAfterLoading({u"14"});

  const auto loaded = reloaded();
  run(u"DROP FUNCTION shrunk");
  run(u"CREATE FUNCTION shrunk(a INTEGER) RETURNS TABLE(x INTEGER) LANGUAGE sql AS 'SELECT a'");
  for (const auto& changed : {query, loaded}) {
    ComPtr<IQEParameter> parameter;
    ask(changed.get(), &IQEQueryInfo::get_ParameterInputValues)->GetNthParameter(0, parameter.put());
    const auto procedure = ask(parameter.get(), &IQEParameter::get_table);
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(procedure->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
    EXPECT_EQ(changes[2], QEChange_Removed);
    EXPECT_EQ(firstRow(changed), Texts{u"7"});
  }
  run(u"DROP FUNCTION shrunk");
}

TEST_F(SavedQueries, HaveTheDefaultValuesOfACommand) {
  const auto table = commandTable(u"SELECT {?p} AS n");
  table->MakeParameter(Bstr(u"p").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_FALSE, VARIANT_FALSE,
                       VARIANT_FALSE, Variant(5), ComPtr<IQEParameter>().put());
  describeFields(table);
  require(table, u"n");
  expectBeforeAndAfterLoading({u"5"});
}

TEST_F(SavedQueries, FindANamelessColumnOfACommand) {
  if (isPostgres()) return;  // it has a name for each
  const auto table = commandTable(u"SELECT 11 AS a, 22 AS b, 33 AS ''");
  describeFields(table);
  require(table, u"Expr1002");
  expectBeforeAndAfterLoading({u"11", u"22", u"33"});  // a command gives all of its columns
}

}  // namespace
}  // namespace tv
