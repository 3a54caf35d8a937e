/*
 * Answers those calls on a query info that need a connection, and makes the host's query options
 * when first asked for. The connection comes from the tables of the required fields; sort, group
 * and criteria fields aren't consulted. Properties and the list of used connections are kept
 * between calls, the latter until the parent's number of children changes. Opening and listing
 * child connections both go through that kept list.
 */
#include "query/cqe_query_info.h"

#include <algorithm>

#include "query/cqe_query_options.h"
#include "query/query_walks.h"
#include "session/cqe_connection.h"

namespace tv {

HRESULT CQEQueryInfo::get_QueryOptions(IQEQueryOptions** options) {
  if (!options) return report(E_POINTER);
  return method([&] {
    auto& hostOptions = parts_.options->hostOptions;
    // The options object is shared with prepared queries through its pointer, so one made here
    // later is visible to them too.
    if (!hostOptions) hostOptions = make<CQEQueryOptions>(sessionLink());
    return assignOut(options, hostOptions);
  });
}

std::vector<ComPtr<IQEConnection>> CQEQueryInfo::findConnections() const {
  UniqueObjects<IQEConnection> connections;
  const CQEFields& fields = *parts_.requiredFields;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const auto table = ask(query<IQEDatabaseField>(fields.item(i)).get(), &IQEDatabaseField::get_table);
    connections.add(ask(table.get(), &IQETable::get_Connection));
  }
  return connections.objects();
}

std::vector<ComPtr<CQEConnection>> CQEQueryInfo::findOwnConnections() const {
  std::vector<ComPtr<CQEConnection>> connections;
  for (const auto& connection : findConnections())
    if (auto own = engineObject<CQEConnection>(connection.get())) connections.push_back(std::move(own));
  return connections;
}

ComPtr<IQEConnection> CQEQueryInfo::findConnection() const {
  const auto connections = findConnections();
  return connections.empty() ? nullptr : connections.front();
}

// The output is cleared before anything can fail. A query whose required fields lead to no
// connection gets E_INVALIDARG, so properties can't be had before such a field is added.
HRESULT CQEQueryInfo::get_Properties(IQEProperties** properties) {
  if (!properties) return report(E_POINTER);
  *properties = nullptr;
  if (!properties_) {
    const auto connection = findConnection();
    if (!connection) return E_INVALIDARG;
    const HRESULT result = connection->get_PropertiesForQuery(this, properties_.put());
    if (FAILED(result)) return result;
  }
  return assignOut(properties, properties_);
}

// The parent must not be null. The pointer returned is borrowed from connectionsUsed_ and lasts
// until the next reset; it is null if the parent gave no list.
IQEConnections* CQEQueryInfo::connectionsUsed(IQEConnection* parent) {
  std::uint32_t number = connectionsUsedNumber_;
  if (auto* const own = engineObjectPointer<CQEConnection>(parent))
    method([&] { number = own->source().childrenNumber(); });
  // The number of children serves as a stamp: when it goes from 2 to 3, the kept list is dropped
  // and asked for again. For a connection that isn't the engine's own the stamp stays as it was,
  // and so does the list.
  if (std::exchange(connectionsUsedNumber_, number) != number) connectionsUsed_.reset();
  if (!connectionsUsed_) parent->get_ConnectionsUsed(this, connectionsUsed_.put());
  return connectionsUsed_.get();
}

HRESULT CQEQueryInfo::get_ChildConnections(IQEConnection* parent, IQEConnections** connections) {
  if (!parent || !connections) return report(E_POINTER);
  *connections = nullptr;
  return method([&] {
    const auto found = make<CQEConnections>(sessionLink());
    ComPtr<IQEConnections> children;
    ThrowIfFailed(parent->get_ChildConnections(children.put()));
    IQEConnections* const used = connectionsUsed(parent);
    // The result keeps the order of the parent's children. If either list is missing, the host
    // gets an empty collection and no error.
    if (children && used) {
      const auto usedItems = itemsOf<IQEConnection>(used);
      for (const auto& child : itemsOf<IQEConnection>(children.get()))
        if (std::ranges::find(usedItems, child) != usedItems.end()) found->addObject(child.get());
    }
    return assignOut(connections, found);
  });
}

// A null parent stands for the first connection found; E_UNEXPECTED means that there was none
// either.
HRESULT CQEQueryInfo::Open(IQEConnection* parent, QEOpenConnectionOptionEnum options) {
  const ComPtr<IQEConnection> connection = parent ? ComPtr<IQEConnection>(parent) : findConnection();
  if (!connection) return report(E_UNEXPECTED);
  return connection->OpenUsedChildren(connectionsUsed(connection.get()), options);
}

}  // namespace tv
