/*
 * Lists and searches the explorer's tree: database types, connections, qualifiers and tables.
 * childNodes() makes a list on first use and keeps it until RefreshChildNodes() lets it go. Below
 * a connection, listCatalogue() fetches qualifiers and tables into a CatalogueLevel, and
 * addLevel() turns that into nodes, several levels at once if they are known. knowsTables_ tells
 * whether a qualifier's tables are in its list yet. Fetching can lead to calls back into the same
 * node, so the code checks afterwards whether one of them has done the work.
 */
#include "catalogue/cqe_explorer_node.h"

#include <tvplatform/text.h>

#include <tuple>
#include <unordered_set>

#include "catalogue/catalogue_level.h"
#include "catalogue/cqe_explorer.h"
#include "session/tables/cqe_tables.h"

namespace tv {
namespace {

std::u16string driverNameOf(const CQEConnection& connection) {
  const auto driver = connection.dbDll();
  return driver ? driver->settings().dllName : std::u16string();
}

// Only nodes of this class are listed.
CQEExplorerNode* nodeAt(const CQEExplorerNodes& nodes, std::size_t position) {
  return static_cast<CQEExplorerNode*>(nodes.item(position));
}

}  // namespace

CQEExplorerNode::CQEExplorerNode(CQEExplorer& explorer, Content content)
    : EngineTreeObject(explorer.sessionLink()), explorer_(explorer), content_(std::move(content)) {}

HRESULT CQEExplorerNode::get_DatabaseDLL(BSTR* name) {
  // A node without a driver gives a null string, not an empty one.
  if (!name || !content_.driverName.empty()) return getter(name, content_.driverName);
  *name = nullptr;
  return S_OK;
}

HRESULT CQEExplorerNode::get_Connection(IQEConnection** connection) {
  return objectGetter(connection, content_.connection);
}

// ---- Its children ----

ComPtr<CQEExplorerNodes> CQEExplorerNode::newList() {
  return make<CQEExplorerNodes>(sessionLink(), CollectionSettings{.readOnlyMembers = true, .owner = &explorer_});
}

ComPtr<CQEExplorerNodes> CQEExplorerNode::childNodes() {
  if (childNodes_) {
    // Holds the list while it is being filled, even if the node lets go of it meanwhile.
    const ComPtr<CQEExplorerNodes> nodes(childNodes_);
    // Those that a list of the connection's qualifiers has told; their tables may be missing.
    if (content_.type == QEExplorerNode_Qualifier && !knowsTables_) listCatalogue(*nodes);
    return nodes;
  }
  const auto nodes = newList();
  switch (content_.type) {
    case QEExplorerNode_Root:
      listDatabaseTypes(*nodes);
      break;
    case QEExplorerNode_CurrentConnections:
      listOpenConnections(*nodes);
      break;
    case QEExplorerNode_DatabaseType:
      listConnectionsOfDriver(*nodes);
      break;
    case QEExplorerNode_Connection:
    case QEExplorerNode_Qualifier:
      listCatalogue(*nodes);
      break;
    case QEExplorerNode_Table:
      break;
  }
  if (!childNodes_) setChild(childNodes_, nodes);  // else a call within this one was quicker
  // Returns the list that the node kept, which may be that of an inner call, so that all callers
  // share one.
  return ComPtr<CQEExplorerNodes>(childNodes_);
}

HRESULT CQEExplorerNode::RefreshChildNodes() {
  // A qualifier keeps its list, which came with the listing above it. Refreshing the connection
  // drops the whole branch and fetches it again.
  if (content_.type != QEExplorerNode_Qualifier) setChild(childNodes_, ComPtr<CQEExplorerNodes>());
  return S_OK;
}

void CQEExplorerNode::listDatabaseTypes(CQEExplorerNodes& nodes) {
  std::unordered_set<std::u16string> known;
  for (const std::u16string& driver : explorer_.owner().findDatabaseDlls()) {
    const std::u16string type = explorer_.owner().databaseTypeOf(driver);
    // Types are compared without regard to case, and the first driver of a type stands for it: a
    // second one that reports ORACLE after Oracle gets no node.
    if (type.empty() || !known.insert(toLower(type)).second) continue;
    nodes.addObject(make<CQEExplorerNode>(
                        explorer_, Content{.type = QEExplorerNode_DatabaseType, .name = type, .driverName = driver})
                        .get());
  }
}

void CQEExplorerNode::listOpenConnections(CQEExplorerNodes& nodes) {
  const auto connections = ask(&explorer_.owner(), &IQESession::get_Connections);
  for (const auto& listed : itemsOf<IQEConnection>(connections.get())) {
    const auto connection = engineObject<CQEConnection>(listed.get());
    // Closed and hidden connections are left out, and below also those without a server name.
    if (!connection->isOpenNow() || ask(connection.get(), &IQEConnection::get_Hidden)) continue;
    const std::u16string name = ask(connection.get(), &IQEConnection::get_ServerName);
    if (name.empty()) continue;
    nodes.addObject(make<CQEExplorerNode>(explorer_, Content{.type = QEExplorerNode_Connection,
                                                             .name = name,
                                                             .driverName = driverNameOf(*connection),
                                                             .connection = connection})
                        .get());
  }
}

void CQEExplorerNode::listConnectionsOfDriver(CQEExplorerNodes& nodes) {
  // Takes the very nodes of the current connections instead of making new ones, so what is listed
  // below a connection shows in both places.
  const auto connections = explorer_.currentConnections()->childNodes();
  for (std::size_t i = 0; i < connections->size(); ++i)
    if (equalNoCase(driverNameOf(*nodeAt(*connections, i)->content_.connection), content_.driverName))
      nodes.addObject(connections->item(i));
}

void CQEExplorerNode::listCatalogue(CQEExplorerNodes& nodes) {
  DataSource& source = content_.connection->source();
  const auto options = explorer_.fetchTableOptions().record();
  CatalogueLevel level;
  // A list that has nodes already holds the qualifiers, and fetching them again would add them
  // twice. Only the tables are missing then.
  if (nodes.size() == 0)
    for (const auto& qualifier : source.fetchQualifiers(*options, content_.path)) level.addQualifier(*qualifier);
  // Where no levels are listed, the tables tell them.
  const bool onlyDirect = nodes.size() > 0 || !level.levels.empty();
  // If onlyDirect is false, there are no levels to open one by one, so this call has to bring the
  // tables of all levels below.
  auto tables = source.fetchTables(*options, content_.path, onlyDirect);
  // Both conditions are needed. After a refresh knowsTables_ is still true, but the list is a new
  // one that has to be filled.
  if (childNodes_ == &nodes && knowsTables_) return;  // a call within this one was quicker
  // Only a connection, whose path is empty, sorts tables by their own qualifiers. With qualifiers
  // a and b, a table goes below a, then b. Node b then knows its tables, while a has none yet and
  // fetches its direct ones when opened.
  if (onlyDirect || content_.type == QEExplorerNode_Qualifier) level.tables = std::move(tables);
  else
    for (auto& table : tables) level.fileTable(std::move(table));
  knowsTables_ = true;
  addLevel(nodes, std::move(level));
}

// A qualifier's children are there with it, as far as they are known.
void CQEExplorerNode::addLevel(CQEExplorerNodes& nodes, CatalogueLevel level) {
  Content content{.type = QEExplorerNode_Qualifier,
                  .driverName = content_.driverName,
                  .connection = content_.connection,
                  .path = content_.path};
  for (auto& [name, below] : level.levels) {
    content.name = name;
    content.description = below.description;
    content.path.push_back(name);
    const auto node = make<CQEExplorerNode>(explorer_, content);
    // The node has its own copy by now. Without this, the next sibling's path would hold this name
    // as well.
    content.path.pop_back();
    // Has to be read before the level is moved from. A level without tables may just not have been
    // asked for them, so it counts as unknown.
    node->knowsTables_ = !below.tables.empty();
    const auto list = node->newList();
    node->addLevel(*list, std::move(below));
    node->setChild(node->childNodes_, list);
    nodes.addObject(node.get());
  }

  content.type = QEExplorerNode_Table;
  // Goes before the texts are gathered, so that both lists keep the same positions.
  std::erase_if(level.tables, [](const auto& table) { return textOf(table->name).empty(); });
  std::vector<std::pair<std::u16string, std::u16string>> texts;
  // The texts are copied first because findOrAddTables takes the records over.
  for (const auto& table : level.tables) texts.emplace_back(textOf(table->name), textOf(table->description));
  auto tables = content_.connection->tables().findOrAddTables(std::move(level.tables));
  // Text i belongs to table i, so findOrAddTables must keep the order it was given.
  for (std::size_t i = 0; i < tables.size(); ++i) {
    std::tie(content.name, content.description) = std::move(texts[i]);
    content.table = std::move(tables[i]);
    nodes.addObject(make<CQEExplorerNode>(explorer_, content).get());
  }
}

// ---- What others look for in it ----

void CQEExplorerNode::connectionChanged(CQEConnection& connection) {
  // Drops the whole list, as the change may add a connection to it or take one away. It is made
  // anew when next asked for.
  if (content_.type == QEExplorerNode_CurrentConnections) RefreshChildNodes();
  if (content_.type != QEExplorerNode_Root || !childNodes_) return;
  const std::u16string driver = driverNameOf(connection);
  // Only the type whose driver is the connection's lets its list go. The others keep theirs, with
  // all that was fetched below.
  for (std::size_t i = 0; i < childNodes_->size(); ++i)
    if (equalNoCase(nodeAt(*childNodes_, i)->content_.driverName, driver))
      return static_cast<void>(nodeAt(*childNodes_, i)->RefreshChildNodes());
}

ComPtr<CQEExplorerNode> CQEExplorerNode::find(IUnknown* object, QEExplorerNodeTypeEnum type) {
  // A node of the wanted type is compared and never searched further, so looking for a connection
  // fetches no catalogue.
  if (content_.type == type) {
    IUnknown* const shown =
        type == QEExplorerNode_Table ? static_cast<IUnknown*>(content_.table.get()) : content_.connection->unknown();
    return ComPtr<CQEExplorerNode>(isSameObject(shown, object) ? this : nullptr);
  }
  // Needs the types to be numbered from the top of the tree downwards: a node past the wanted type
  // can't have it below.
  if (content_.type > type) return nullptr;
  const auto nodes = childNodes();
  for (std::size_t i = 0; i < nodes->size(); ++i) {
    const ComPtr<CQEExplorerNode> child(nodeAt(*nodes, i));
    try {
      if (auto found = child->find(object, type)) return found;
    } catch (const QEException&) {
    }
  }
  return nullptr;
}

}  // namespace tv
