// A source as hosts browse it.

#include <tvplatform/text.h>

#include <algorithm>

#include "core/collection.h"
#include "core/variants.h"
#include "drivers/host_connection.h"

namespace tv {
namespace {

// Walks the tree of nodes that a session's explorer offers and checks that it agrees with what a
// connection's Tables collection gives. The tests on tables make them through the fixture, ask the
// explorer for the node of hostConnection_ and go down from there: find() turns the way to one
// table into a path of names, collect() gathers the tables whose names match. contentOf() then
// opens a query on a table, so a test can tell which of several similar tables it was given.
class HostExplorer : public HostConnection {
 protected:
  // The qualifiers on the way to a table, then the table itself; empty when it isn't there.
  static std::u16string find(const ComPtr<IQEExplorerNode>& node, std::u16string_view name) {
    // Goes depth first and stops at the first match. Names are put together on the way back up, so
    // a table t in schema s of database d comes out as d/s/t, and an empty result from below means
    // that the search goes on with the next child.
    for (const auto& child : itemsOf<IQEExplorerNode>(ask(node.get(), &IQEExplorerNode::get_ChildNodes).get())) {
      const std::u16string found = ask(child.get(), &IQEExplorerNode::get_Name);
      if (ask(child.get(), &IQEExplorerNode::get_Type) == QEExplorerNode_Table) {
        if (found == name) return found;
      } else if (const auto below = find(child, name); !below.empty()) {
        return found + u"/" + below;
      }
    }
    return {};
  }
  // Those whose qualified names have the text, in any letter case.
  static void collect(const ComPtr<IQEExplorerNode>& node, std::u16string_view text,
                      std::vector<ComPtr<IQETable>>& tables) {
    // The text has to be in lower case already, since just the qualified name is lowered here:
    // Twins.TWIN is found by twins.twin, but nothing is found by Twin.
    for (const auto& child : itemsOf<IQEExplorerNode>(ask(node.get(), &IQEExplorerNode::get_ChildNodes).get())) {
      if (ask(child.get(), &IQEExplorerNode::get_Type) != QEExplorerNode_Table) collect(child, text, tables);
      else if (const auto table = ask(child.get(), &IQEExplorerNode::get_table);
               toLower(ask(table.get(), &IQETable::get_QualifiedName)).find(text) != text.npos)
        tables.push_back(table);
    }
  }
  // The name and the value of each field, in the table's first row.
  std::u16string contentOf(const ComPtr<IQETable>& table) {
    ComPtr<IQEQueryInfo> query;
    session_->CreateQueryInfo(query.put());
    // With each field required, the names of the columns show in the result: a single column a
    // that holds 1 gives a1.
    for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(QEOpenRowset_Default, rowset.put()))) return u"no rowset";
    std::u16string content;
    for (const auto& column : itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()))
      content += ask(ask(column.get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_Name) +
                 VariantToString(ask(column.get(), &IQERowsetColumn::get_Value));
    return content;
  }
};

TEST_F(HostExplorer, ReachesEveryTableOnce) {
  makeTable(quoted(u"explored 100%"), u"id INTEGER");
  const auto explorer = ask(session_.get(), &IQESession::get_DatabaseExplorer);
  ComPtr<IQEExplorerNode> connection;
  ASSERT_EQ(explorer->FindNode(Variant(hostConnection_.get()), connection.put()), S_OK);
  const std::u16string path = find(connection, u"explored 100%");
  // The name has no slash of its own, so the count is that of the levels between the connection
  // and the table: two with PostgreSQL, one with MariaDB, none with SQLite.
  EXPECT_EQ(std::ranges::count(path, u'/'), isPostgres() ? 2 : isMariaDb() ? 1 : 0) << toUtf8(path);

  ComPtr<IQETable> table;
  ComPtr<IQEExplorerNode> node;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"explored 100%"), table.put()),
            S_OK);
  ASSERT_EQ(explorer->FindNode(Variant(table.get()), node.put()), S_OK);
  EXPECT_EQ(ask(node.get(), &IQEExplorerNode::get_table), table);
}

// Where the source tells them apart.
TEST_F(HostExplorer, TablesWhoseNamesDifferInLetterCaseHaveTheirOwnRows) {
  if (isSqlite()) return;
  const std::u16string schemas[] = {quoted(u"Twins"), quoted(u"twins")};
  // Each table has one row with a 1, and its column's name is unlike the others', so a1 to d1 tell
  // which table was really read.
  const struct {
    std::u16string schema, name, column;
  } twins[] = {
      {u"Twins", u"Twin", u"a"}, {u"Twins", u"twin", u"b"}, {u"twins", u"Twin", u"c"}, {u"twins", u"twin", u"d"}};
  for (const auto& schema : schemas) run(u"CREATE SCHEMA " + schema);
  for (const auto& [schema, name, column] : twins)
    run(u"CREATE TABLE " + quoted(schema) + u"." + quoted(name) + u" AS SELECT 1 AS " + column);

  const auto expectFoundByName = [&](const ComPtr<IQEConnection>& connection) {
    for (const auto& [schema, name, column] : twins) {
      ComPtr<IQETable> table;
      ask(connection.get(), &IQEConnection::get_Tables)->get_Item(Variant(schema + u"." + name), table.put());
      EXPECT_EQ(toUtf8(contentOf(table)), toUtf8(column) + "1");
    }
  };
  expectFoundByName(connect());

  ComPtr<IQEExplorerNode> connection;
  ask(session_.get(), &IQESession::get_DatabaseExplorer)->FindNode(Variant(hostConnection_.get()), connection.put());
  std::vector<ComPtr<IQETable>> tables;
  collect(connection, u"twins.twin", tables);
  std::vector<std::string> contents;
  for (const auto& table : tables) contents.push_back(toUtf8(contentOf(table)));
  std::ranges::sort(contents);
  EXPECT_EQ(contents, (std::vector<std::string>{"a1", "b1", "c1", "d1"}));
  expectFoundByName(hostConnection_);

  // PostgreSQL refuses to drop a schema that still holds tables unless told CASCADE; MariaDB drops
  // them along with it.
  for (const auto& schema : schemas) run(u"DROP SCHEMA " + schema + (isPostgres() ? u" CASCADE" : u""));
}

// Where the source has any.
TEST_F(HostExplorer, ReachesProcedures) {
  if (isSqlite()) return;
  run(std::u16string(u"CREATE PROCEDURE explored(n INTEGER) ") +
      (isPostgres() ? u"LANGUAGE sql AS ''" : u"SET @n = n"));
  const auto explorer = ask(session_.get(), &IQESession::get_DatabaseExplorer);
  ComPtr<IQETable> procedure;
  ComPtr<IQEExplorerNode> node;
  // EXPECT rather than ASSERT here and below, as the procedure must still be dropped when one of
  // them fails.
  EXPECT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"explored"), procedure.put()),
            S_OK);
  EXPECT_EQ(explorer->FindNode(Variant(procedure.get()), node.put()), S_OK);
  run(u"DROP PROCEDURE explored");
}

// Sources without owners list all of their tables.
TEST_F(HostExplorer, ListsTablesByOwner) {
  makeTable(u"owned", u"id INTEGER");
  const auto explorer = ask(session_.get(), &IQESession::get_DatabaseExplorer);
  ComPtr<IQEExplorerNode> connection;
  ASSERT_EQ(explorer->FindNode(Variant(hostConnection_.get()), connection.put()), S_OK);
  // On PostgreSQL the first pattern has to hide the table and the second to show it: _ stands for
  // one character and letter case doesn't count, so Publi_ fits the schema public.
  for (const char16_t* const owners : {u"nobody%", u"Publi_"}) {
    ask(explorer.get(), &IQEExplorer::get_FetchTableOptions)->put_MatchOwnerName(Bstr(owners).get());
    connection->RefreshChildNodes();
    const bool isListed = !isPostgres() || owners[0] == u'P';
    EXPECT_EQ(!find(connection, u"owned").empty(), isListed) << toUtf8(owners);
  }
}

}  // namespace
}  // namespace tv
