/*
 * Tests the tree that a session's database explorer shows, against a scripted driver. One branch
 * leads from the root through the kinds of database, the other from the current connections, and
 * both reach the same server nodes, with qualifiers and tables below them. The fixture records the
 * paths that the driver is asked to list, so a test can tell what was fetched from what was
 * remembered. server() finds nothing until a connection is open, so a test has to open one before
 * it walks down from there.
 */
#include <tvplatform/text.h>
#include <tvqe/explorer.h>

#include <filesystem>

#include "engine/rowset/rowset_reading.h"
#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

using Names = std::vector<std::u16string>;

struct Explorer : ConnectionTest {
  Explorer() {
    // The path names the levels from the outside in: Orders lies at /sales/dbo, while Free has no
    // path and sits directly under the server. The filters tell the numbers apart: 1 goes when
    // base tables are excluded, and 3 shows only when system tables are included.
    driver->tables = {{u"Orders", {}, {}, 1, {}, {}, {}, {}, {u"sales", u"dbo"}},
                      {u"Stock", {}, {}, 2, {}, {}, {}, {}, {u"sales", u"ann"}},
                      {u"Log", {}, {}, 3, {}, {}, {}, {}, {u"sales", u"dbo"}},
                      {u"Free", {}}};
    driver->onListing = [this](const DbFetchTableOptions*, const DbNameList* qualifier) {
      std::u16string path;
      // The list starts at the innermost name and leads outwards, so each name goes in front: dbo
      // gives /dbo, then its parent sales makes it /sales/dbo. A null qualifier, the top level,
      // leaves the path empty.
      for (; qualifier; qualifier = qualifier->parent) path = u"/" + std::u16string(textOf(qualifier->name)) + path;
      listed.push_back(path);
    };
    explorer = ask(session.get(), &IQESession::get_DatabaseExplorer);
  }

  static ComPtr<IQEExplorerNodes> childrenOf(const ComPtr<IQEExplorerNode>& node) {
    return ask(node.get(), &IQEExplorerNode::get_ChildNodes);
  }
  static Names names(const ComPtr<IQEExplorerNodes>& nodes) {
    // A missing collection gets a text of its own, so that it can't pass for an empty one.
    if (!nodes) return {u"no nodes"};
    Names names;
    for (const auto& node : itemsOf<IQEExplorerNode>(nodes.get()))
      names.push_back(ask(node.get(), &IQEExplorerNode::get_Name));
    return names;
  }
  static ComPtr<IQEExplorerNode> child(const ComPtr<IQEExplorerNode>& node, std::u16string_view name) {
    for (const auto& found : itemsOf<IQEExplorerNode>(childrenOf(node).get()))
      if (ask(found.get(), &IQEExplorerNode::get_Name) == name) return found;
    return nullptr;
  }
  ComPtr<IQEExplorerNode> current() { return ask(explorer.get(), &IQEExplorer::get_CurrentConnections); }
  ComPtr<IQEExplorerNode> root() { return ask(explorer.get(), &IQEExplorer::get_RootNode); }
  ComPtr<IQEExplorerNode> server() { return child(current(), driver->serverName); }

  Names listed;  // paths that the driver was asked for
  ComPtr<IQEExplorer> explorer;
};

TEST_F(Explorer, ListsEachKindOfDatabaseOnce) {
  // With this call failing, the fixture's own driver adds no kind of database to the list.
  driver->failures.insert({"DbFetchDatabaseType", DriverError(1, u"No.")});
  const auto added = [&](const char* file) {
    const ScriptedDriver other({}, {}, file);
    std::filesystem::copy(std::filesystem::path(other.searchPath()) / file, driver.searchPath());
  };
  added("tvdb_explorer_a.dll");
  added("tvdb_explorer_b.dll");
  const auto types = childrenOf(root());
  // Both copies tell the same kind, so they share one node, which names the DLL of the first.
  EXPECT_EQ(names(types).size(), 1u);
  EXPECT_EQ(ask(itemsOf<IQEExplorerNode>(types.get())[0].get(), &IQEExplorerNode::get_DatabaseDLL),
            u"tvdb_explorer_a.dll");
  EXPECT_EQ(root(), root());
  Bstr none(u"?");
  EXPECT_EQ(root()->get_DatabaseDLL(none.put()), S_OK);
  EXPECT_FALSE(none.get());
}

TEST_F(Explorer, FollowsConnectionsWhileHostsKeepWhatTheyHave) {
  const auto type = itemsOf<IQEExplorerNode>(childrenOf(root()).get()).at(0);
  EXPECT_EQ(names(childrenOf(current())), Names{});
  open();
  EXPECT_EQ(names(childrenOf(current())), Names{u"Scripted server"});
  EXPECT_EQ(names(childrenOf(type)), Names{u"Scripted server"});
  EXPECT_EQ(childrenOf(type)->get_Count(nullptr), E_POINTER);
  EXPECT_EQ(child(type, driver->serverName), server());

  const auto node = server();
  const auto list = childrenOf(node);
  const auto connections = childrenOf(current());
  // Closing takes the server out of lists fetched from now on, while the lists already held keep
  // their entries.
  connection->Close();
  EXPECT_EQ(names(childrenOf(current())), Names{});
  EXPECT_EQ(names(childrenOf(type)), Names{});
  EXPECT_EQ(names(connections), Names{u"Scripted server"});
  EXPECT_EQ(names(list), (Names{u"sales", u"Free"}));

  // The node answers from what it has, and says why it has no more.
  EXPECT_EQ(node->RefreshChildNodes(), S_OK);
  ComPtr<IQEExplorerNodes> nodes;
  EXPECT_EQ(node->get_ChildNodes(nodes.put()), QE_E_CONNECTION_CLOSED);
  EXPECT_EQ(errorText(), loadMessage(message::connectionIsClosed));

  connection->put_Hidden(VARIANT_TRUE);
  open();
  EXPECT_EQ(names(childrenOf(current())), Names{});
}

TEST_F(Explorer, AsksLevelByLevel) {
  open();
  listed.clear();
  const auto sales = child(server(), u"sales");
  EXPECT_EQ(names(childrenOf(server())), (Names{u"sales", u"Free"}));
  // A level takes two listings, one for qualifiers and one for tables. The second walk through
  // server() adds no third, as the node keeps its children.
  EXPECT_EQ(listed, (Names{u"", u""}));
  const auto owner = child(sales, u"dbo");
  EXPECT_EQ(names(childrenOf(sales)), (Names{u"ann", u"dbo"}));
  EXPECT_EQ(names(childrenOf(owner)), Names{u"Orders"});  // system tables are left out
  EXPECT_EQ(names(childrenOf(owner)), Names{u"Orders"});
  EXPECT_EQ(listed, (Names{u"", u"", u"/sales", u"/sales", u"/sales/dbo", u"/sales/dbo"}));
  EXPECT_EQ(names(childrenOf(child(owner, u"Orders"))), Names{});

  // Refreshing a qualifier, unlike a server, makes no new listing: the count stays at three levels
  // times two.
  sales->RefreshChildNodes();
  EXPECT_EQ(names(childrenOf(sales)), (Names{u"ann", u"dbo"}));
  EXPECT_EQ(listed.size(), 6u);
}

TEST_F(Explorer, MakesTheLevelsItselfWhereTheDriverHasNone) {
  // Without qualifiers from the driver, the levels have to be built from the paths of the tables
  // it lists.
  driver->failures.insert({"DbFetchTableQualifiers", DriverError(DbErr_NotImplemented, u"")});
  open();
  listed.clear();
  const auto sales = child(server(), u"sales");
  ASSERT_EQ(listed.size(), 1u);
  EXPECT_EQ(names(childrenOf(child(sales, u"ann"))), Names{u"Stock"});
  EXPECT_EQ(names(childrenOf(child(sales, u"dbo"))), Names{u"Orders"});
  // The tables of ann and dbo come from the first listing, so no request goes deeper than /sales.
  EXPECT_EQ(listed, (Names{u"", u"/sales"}));  // whether it has tables of its own
}

TEST_F(Explorer, OptionsReachTheDriverAndFilter) {
  open();
  std::uint32_t maximum = 0;
  std::u16string owner;
  driver->onListing = [&](const DbFetchTableOptions* options, const DbNameList*) {
    maximum = options->maximumTables;
    owner = textOf(options->ownerNamePattern);
  };
  for (Script::Table& table : driver->tables) table.path.clear();
  const auto options = ask(explorer.get(), &IQEExplorer::get_FetchTableOptions);
  EXPECT_EQ(ask(options.get(), &IQEFetchTableOptions::get_IncludeSystemTables), VARIANT_FALSE);
  options->put_IncludeSystemTables(1);
  EXPECT_EQ(ask(options.get(), &IQEFetchTableOptions::get_IncludeSystemTables), VARIANT_TRUE);
  options->put_IncludeBaseTables(VARIANT_FALSE);
  // A negative maximum isn't refused but reaches the driver as unsigned, here 4294967291.
  options->put_MaxNTables(-5);
  options->put_MatchOwnerName(Bstr(u"d%").get());
  EXPECT_EQ(names(childrenOf(server())), (Names{u"Stock", u"Log"}));
  EXPECT_EQ(maximum, static_cast<std::uint32_t>(-5));
  EXPECT_EQ(owner, u"d%");

  // The underscore stands for one character and case is ignored, so l_G matches Log. The server
  // node keeps the children it has, so the pattern shows only after a refresh.
  options->put_MatchTableName(Bstr(u"l_G").get());
  EXPECT_EQ(names(childrenOf(server())), (Names{u"Stock", u"Log"}));
  server()->RefreshChildNodes();
  EXPECT_EQ(names(childrenOf(server())), Names{u"Log"});

  // Orders is a base table and doesn't match l_G, so either filter would drop it if it weren't
  // alone.
  driver->tables.erase(driver->tables.begin() + 1, driver->tables.end());
  server()->RefreshChildNodes();
  EXPECT_EQ(names(childrenOf(server())), Names{u"Orders"});  // a single one always passes
}

TEST_F(Explorer, FindsConnectionsAndTablesBehindOthersThatFail) {
  const auto other = newConnection();
  other->put_DatabaseDLL(Bstr(driver.name()).get());
  ASSERT_EQ(other->Open(QEOpenConnection_Default), S_OK);
  const auto closed = newConnection();
  // Gives the node's name, or the result code as decimal text, so that either outcome fits one
  // comparison.
  const auto find = [&](const Variant& object) {
    ComPtr<IQEExplorerNode> node;
    const HRESULT result = explorer->FindNode(object, node.put());
    EXPECT_EQ(result == S_OK, node != nullptr);
    return node ? ask(node.get(), &IQEExplorerNode::get_Name) : fromUtf8(std::to_string(result));
  };
  open();
  EXPECT_EQ(find(Variant(other.get())), driver->serverName);
  EXPECT_EQ(find(Variant(closed.get())), fromUtf8(std::to_string(E_FAIL)));
  EXPECT_EQ(find(Variant(u"Orders")), fromUtf8(std::to_string(E_FAIL)));
  EXPECT_EQ(find(Variant(static_cast<IUnknown*>(nullptr))), fromUtf8(std::to_string(E_POINTER)));

  ComPtr<IQETable> table;
  ask(other.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"Orders"), table.put());
  int listings = 0;
  // The first listing of the search fails, and the search must go on past it instead of giving up.
  driver->onListing = [&](auto...) {
    if (++listings == 1) throw DriverError(1, u"Not this one.");
  };
  EXPECT_EQ(find(Variant(table.get())), u"Orders");
  ComPtr<IQETable> namesake;
  connection->MakeTable(Bstr(u"Orders").get(), nullptr, Bstr(u"Orders").get(), nullptr, QETableType_BaseTable,
                        VARIANT_TRUE, namesake.put());
  // The same name isn't enough: this table isn't the one that the tree holds.
  EXPECT_EQ(find(Variant(namesake.get())), fromUtf8(std::to_string(E_FAIL)));
}

TEST_F(Explorer, LivesAsLongAsOneOfItsPartsIsHeld) {
  open();
  auto node = child(server(), u"Free");
  auto list = childrenOf(server());
  explorer.reset();
  EXPECT_EQ(names(list), (Names{u"sales", u"Free"}));
  list.reset();
  EXPECT_EQ(ask(ask(node.get(), &IQEExplorerNode::get_table).get(), &IQETable::get_Name), u"Free");
  connection.reset();  // the node's own
  connection = ask(node.get(), &IQEExplorerNode::get_Connection);
  EXPECT_EQ(connection->Close(), S_OK);
  node.reset();
  connection.reset();

  // An explorer that goes takes along the last references to connections.
  explorer = ask(session.get(), &IQESession::get_DatabaseExplorer);
  connection = newConnection();
  connection->put_DatabaseDLL(Bstr(driver.name()).get());
  open();
  // Makes the explorer hold a server node, and with it a reference to the connection.
  EXPECT_TRUE(server());
  connection.reset();
  explorer.reset();
  // Nobody called Close on the last connection, so the counts match only if releasing the explorer
  // logged it off.
  EXPECT_EQ(driver->countCalls("DbLogonServer"), driver->countCalls("DbLogoffServer"));
}

TEST_F(Explorer, ReadsAsRows) {
  open();
  EXPECT_EQ(rowsOf(childrenOf(server()), connection),
            (std::vector<Texts>{{u"sales", u"4", driver.name(), u"-"}, {u"Free", u"5", driver.name(), u"Free"}}));
}

}  // namespace
}  // namespace tv
