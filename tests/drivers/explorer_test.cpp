// A source as hosts browse it.

#include <tvplatform/text.h>

#include <algorithm>

#include "core/collection.h"
#include "drivers/host_connection.h"

namespace tv {
namespace {

class HostExplorer : public HostConnection {
 protected:
  // The qualifiers on the way to a table, then the table itself; empty when it isn't there.
  static std::u16string find(const ComPtr<IQEExplorerNode>& node, std::u16string_view name) {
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
};

TEST_F(HostExplorer, ReachesEveryTableOnce) {
  makeTable(quoted(u"explored 100%"), u"id INTEGER");
  const auto explorer = ask(session_.get(), &IQESession::get_DatabaseExplorer);
  ComPtr<IQEExplorerNode> connection;
  ASSERT_EQ(explorer->FindNode(Variant(hostConnection_.get()), connection.put()), S_OK);
  const std::u16string path = find(connection, u"explored 100%");
  EXPECT_EQ(std::ranges::count(path, u'/'), isPostgres() ? 2 : isMariaDb() ? 1 : 0) << toUtf8(path);

  ComPtr<IQETable> table;
  ComPtr<IQEExplorerNode> node;
  ASSERT_EQ(ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"explored 100%"), table.put()),
            S_OK);
  ASSERT_EQ(explorer->FindNode(Variant(table.get()), node.put()), S_OK);
  EXPECT_EQ(ask(node.get(), &IQEExplorerNode::get_table), table);
}

// Where the source has any.
TEST_F(HostExplorer, ReachesProcedures) {
  if (isSqlite()) return;
  run(std::u16string(u"CREATE PROCEDURE explored(n INTEGER) ") +
      (isPostgres() ? u"LANGUAGE sql AS ''" : u"SET @n = n"));
  const auto explorer = ask(session_.get(), &IQESession::get_DatabaseExplorer);
  ComPtr<IQETable> procedure;
  ComPtr<IQEExplorerNode> node;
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
  for (const char16_t* const owners : {u"nobody%", u"publi_"}) {
    ask(explorer.get(), &IQEExplorer::get_FetchTableOptions)->put_MatchOwnerName(Bstr(owners).get());
    connection->RefreshChildNodes();
    const bool isListed = !isPostgres() || owners[0] == u'p';
    EXPECT_EQ(!find(connection, u"owned").empty(), isListed) << toUtf8(owners);
  }
}

}  // namespace
}  // namespace tv
