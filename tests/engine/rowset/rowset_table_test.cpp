/*
 * Checks the table that BuildTableForRowset makes: which objects keep each other alive, how its
 * fields follow the rowset's columns, and what it does without a connection. Resync takes the
 * fields from the columns again, while MakeField and UpdateFields change the table alone. The last
 * test goes the other way and gets a rowset from a table that holds just a command text.
 */
#include "engine/rowset/rowset_fixture.h"

namespace tv {
namespace {

// The table that describes a rowset.
struct RowsetTable : RowsetTest {
  // Expects instead of asserting, because GoogleTest's ASSERT macros cannot be used in a function
  // that returns a value.
  static ComPtr<IQETable> tableOf(IQERowset* rowset) {
    ComPtr<IQETable> table;
    EXPECT_EQ(rowset->BuildTableForRowset(table.put()), S_OK);
    return table;
  }

  MemoryRows::Data data = numbers({1, 2});
};

TEST_F(RowsetTable, KeepsRowsetAndConnection) {
  ComPtr<IQETable> table = tableOf(rowsetOf(data).get());
  auto field = item<IQEField>(ask(table.get(), &IQETable::get_Fields), Variant(u"N"));
  // A plain pointer, kept for comparing addresses. With the test's own reference dropped, the
  // table has to hold the connection itself, as it holds the rowset, which was a temporary.
  IQEConnection* const itsConnection = connection.get();
  connection.reset();
  EXPECT_EQ(ask(table.get(), &IQETable::get_Connection).get(), itsConnection);
  table.reset();

  // The field is now the one thing the test still holds; it has to lead back to the table, and the
  // table to the rowset and its rows.
  table = ask(query<IQEDatabaseField>(field).get(), &IQEDatabaseField::get_table);
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(table->get_Rowset(Variant(), rowset.put()), S_OK);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(number(rowset.get()), 1);
}

TEST_F(RowsetTable, NeedsNoConnection) {
  const auto rowset =
      make<CQERowset>(session->sessionLink(), RowsetDescription{.name = u"Saved"}, std::make_unique<MemoryRows>(data));
  const auto table = tableOf(rowset.get());
  ComPtr<IQEConnection> none;
  EXPECT_EQ(table->get_Connection(none.put()), E_FAIL);
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), Names{u"N"});
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Parameters)), Names{});
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Indexes)), Names{});
  EXPECT_EQ(table->put_Alias(Bstr(u"s").get()), S_OK);
  EXPECT_EQ(textOf(TableToDbTableInfo(table.get())->alias), u"s");
  QEChangeTypeEnum changes[4];
  // Resync needs a connection even where the fields come from a rowset; the alias and the lists
  // above do without.
  EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), E_UNEXPECTED);

  // A copy belongs to the same rowset.
  ComPtr<IQETable> copy;
  ASSERT_EQ(table->MakeCopy(copy.put()), S_OK);
  EXPECT_EQ(ask(item<IQEField>(ask(copy.get(), &IQETable::get_Fields), Variant(0)).get(), &IQEField::get_FullName),
            u"s.N");
  ComPtr<IQERowset> same;
  EXPECT_EQ(copy->get_Rowset(Variant(), same.put()), S_OK);
  // Compares the objects, not their rows: the copy hands out the very rowset the table was built
  // from.
  EXPECT_EQ(same, rowset);

  // It can join one later.
  EXPECT_EQ(table->ChangeConnection(connection.get()), S_OK);
  EXPECT_EQ(ask(table.get(), &IQETable::get_Connection), connection);
}

TEST_F(RowsetTable, FollowsTheColumnsOfItsRowset) {
  const auto rowset = rowsetOf(data);
  const auto table = tableOf(rowset.get());
  const auto resync = [&] {
    QEChangeTypeEnum changes[4];
    EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
    // The second of the four answers is the one that tells of the fields.
    return changes[1];
  };
  EXPECT_EQ(resync(), QEChange_None);
  ComPtr<IQEField> added;
  table->MakeField(Bstr(u"Extra").get(), nullptr, QEStringValue, QEFieldKind_Database, 5, 0, added.put());
  EXPECT_EQ(resync(), QEChange_Removed);  // no column stands for it
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), Names{u"N"});
}

TEST_F(RowsetTable, LeavesTheColumnsTheirFieldsWhenItGetsOthers) {
  auto otherData = numbers({});
  otherData.fields[0].name = u"Other";
  const auto otherFields = ask(tableOf(rowsetOf(otherData).get()).get(), &IQETable::get_Fields);
  const auto rowset = rowsetOf(data);
  const auto table = tableOf(rowset.get());
  QEChangeTypeEnum changes[4];
  // Replaces the table's fields by those of another table. The rowset's column keeps its field N,
  // so the Resync below can bring it back.
  ASSERT_EQ(table->UpdateFields(otherFields.get(), &changes[0]), S_OK);
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), Names{u"Other"});
  EXPECT_EQ(columnNames(rowset.get()), Texts{u"N"});

  ASSERT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), Names{u"N"});
  EXPECT_EQ(ask(field(rowset.get()).get(), &IQEField::get_FullName), u"Rows.N");
  EXPECT_EQ(number(rowset.get()), 1);
}

// As that of a command which is still running.
TEST_F(RowsetTable, MadeBeforeTheColumnsAreKnownDoesNotDecideOnThem) {
  // Takes the fields out of the source, so that the rowset has no columns yet when its table is
  // made.
  const auto fields = std::exchange(data.fields, {});
  const auto rowset = rowsetOf(data);
  const auto table = tableOf(rowset.get());
  ComPtr<IQEField> added;
  table->MakeField(Bstr(u"Extra").get(), nullptr, QEStringValue, QEFieldKind_Database, 5, 0, added.put());
  data.fields = fields;
  EXPECT_EQ(columnNames(rowset.get()), Texts{u"N"});
  // Asking for the columns has added N behind Extra. A Resync would have removed Extra, as no
  // column stands for it, but none has taken place.
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), (Names{u"Extra", u"N"}));
}

TEST_F(RowsetTable, CommandIsOpenedWhenItsRowsAreAskedFor) {
  driver->tables = {{u"Lines", {{u"No"}, {u"Text"}}}};
  driver->info[DbInfo_CanExecuteCommand] = 1;
  reopen();
  const auto table = makeTable(u"Command", QETableType_RowsetTable);
  ComPtr<IQERowset> rowset;
  EXPECT_EQ(table->get_Rowset(Variant(), rowset.put()), E_FAIL);

  table->put_RowsetCommandText(Bstr(u"Lines").get());
  QEChangeTypeEnum changes[4];
  // The command text names the driver's table Lines, so Resync finds its two columns before a
  // rowset has been asked for. Without the text, get_Rowset failed above.
  EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(changes[1], QEChange_Added);
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), (Names{u"No", u"Text"}));
  ASSERT_EQ(table->get_Rowset(Variant(), rowset.put()), S_OK);
  EXPECT_EQ(ask(ask(rowset.get(), &IQERowset::get_Columns).get(), &IQERowsetColumns::get_Count), 2);
}

}  // namespace
}  // namespace tv
