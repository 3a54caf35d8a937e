#pragma once

#include <tvqe/explorer.h>

#include <string>
#include <vector>

#include "core/collection.h"
#include "session/cqe_connection.h"

namespace tv {

struct CatalogueLevel;
class CQEExplorer;

using CQEExplorerNodes = QEObjectCollection<IQEExplorerNodes, IQEExplorerNode>;

// A place in an explorer's tree. All nodes are children of the explorer for as long as a list has them, whatever
// their depth: the node of a connection stands in two lists. A list that a host holds keeps its nodes, also when the
// tree has let go of it.
class CQEExplorerNode final : public EngineTreeObject<IQEExplorerNode> {
 public:
  // What a node shows.
  struct Content {
    QEExplorerNodeTypeEnum type;
    std::u16string name{};
    std::u16string description{};
    std::u16string driverName{};
    ComPtr<CQEConnection> connection{};
    std::vector<std::u16string> path{};  // names of the qualifiers from the outermost to this one's
    ComPtr<IQETable> table{};
  };

  CQEExplorerNode(CQEExplorer& explorer, Content content);

  HRESULT get_Name(BSTR* name) override { return getter(name, content_.name); }
  HRESULT get_Type(QEExplorerNodeTypeEnum* type) override { return getter(type, content_.type); }
  HRESULT get_DatabaseDLL(BSTR* name) override;
  HRESULT get_Connection(IQEConnection** connection) override;
  HRESULT get_table(IQETable** table) override { return objectGetter(table, content_.table); }
  HRESULT get_ChildNodes(IQEExplorerNodes** nodes) override {
    return answer(nodes, [&] { return childNodes(); });
  }
  HRESULT RefreshChildNodes() override;
  HRESULT get_Description(BSTR* description) override { return getter(description, content_.description); }

  ComPtr<CQEExplorerNodes> childNodes();  // made when first asked for
  // Has the children that show the connection made anew.
  void connectionChanged(CQEConnection& connection);
  // The node of that type that shows the object, here or below; null when there is none. What can't be listed is
  // passed over, but for the children of this node.
  ComPtr<CQEExplorerNode> find(IUnknown* object, QEExplorerNodeTypeEnum type);

 private:
  ComPtr<CQEExplorerNodes> newList();
  void listDatabaseTypes(CQEExplorerNodes& nodes);
  void listOpenConnections(CQEExplorerNodes& nodes);
  void listConnectionsOfDriver(CQEExplorerNodes& nodes);
  void listCatalogue(CQEExplorerNodes& nodes);
  void addLevel(CQEExplorerNodes& nodes, CatalogueLevel level);

  CQEExplorer& explorer_;  // whom the object tree keeps
  const Content content_;
  CQEExplorerNodes* childNodes_ = nullptr;
  bool knowsTables_ = false;  // of a connection or qualifier
};

}  // namespace tv
