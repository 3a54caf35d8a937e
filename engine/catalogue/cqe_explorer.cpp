/*
 * Gives a session's explorer its two top nodes, finds the node of a connection or table, and
 * passes changes of connections on to the tree. The explorer watches the session from its
 * constructor to its destructor. Top nodes are made on demand, and the nodes below them do the
 * listing themselves.
 */
#include "catalogue/cqe_explorer.h"

namespace tv {
namespace {

constexpr std::uint32_t rootNodeText = 188;
constexpr std::uint32_t currentConnectionsText = 189;

}  // namespace

HRESULT CQESession::get_DatabaseExplorer(IQEExplorer** explorer) {
  return answer(explorer, [&] {
    keepHostEnvironment();  // the explorer asks drivers, too
    return make<CQEExplorer>(*this);
  });
}

CQEExplorer::CQEExplorer(CQESession& session)
    : EngineTreeObject(SessionLink::counted(&session)), fetchTableOptions_(make<CQEFetchTableOptions>(sessionLink())) {
  session.addWatcher(*this);
}

CQEExplorer::~CQEExplorer() { owner().removeWatcher(*this); }

ComPtr<CQEExplorerNode> CQEExplorer::topNode(CQEExplorerNode*& node, QEExplorerNodeTypeEnum type,
                                             std::uint32_t nameId) {
  // setChild fills the caller's field, so later calls return the same node and nameId matters only
  // for the first.
  if (!node)
    setChild(node,
             make<CQEExplorerNode>(*this, CQEExplorerNode::Content{.type = type, .name = loadMessageString(nameId)}));
  return ComPtr<CQEExplorerNode>(node);
}

HRESULT CQEExplorer::get_RootNode(IQEExplorerNode** node) {
  return answer(node, [&] { return topNode(root_, QEExplorerNode_Root, rootNodeText); });
}

ComPtr<CQEExplorerNode> CQEExplorer::currentConnections() {
  return topNode(currentConnections_, QEExplorerNode_CurrentConnections, currentConnectionsText);
}

HRESULT CQEExplorer::FindNode(VARIANT object, IQEExplorerNode** node) {
  if (!node) return report(E_POINTER);
  *node = nullptr;
  // Anything but an object gives E_FAIL, a null object E_POINTER.
  if (!VariantIsInterface(object)) return report(E_FAIL);
  IUnknown* const wanted = VariantGetInterface(object);
  if (!wanted) return report(E_POINTER);
  return method([&] {
    const bool isConnection = query<IQEConnection>(wanted) != nullptr;
    if (!isConnection && !query<IQETable>(wanted)) return report(E_FAIL);
    // The search makes the lists it passes through, so looking for a table may ask drivers for
    // their catalogues.
    const auto found =
        currentConnections()->find(wanted, isConnection ? QEExplorerNode_Connection : QEExplorerNode_Table);
    return found ? assignOut(node, found) : report(E_FAIL);
  });
}

void CQEExplorer::connectionChanged(CQEConnection& connection) {
  if (isBeingDeleted()) return;  // its nodes let go of their connections
  // A top node that nobody has asked for has no list that could be out of date.
  if (root_) root_->connectionChanged(connection);
  if (currentConnections_) currentConnections_->connectionChanged(connection);
}

}  // namespace tv
