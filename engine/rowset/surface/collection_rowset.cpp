#include "core/collection_rowset.h"

#include "rowset/surface/collection_rows.h"
#include "rowset/surface/cqe_rowset.h"
#include "session/cqe_session.h"

namespace tv {

ComPtr<IQERowset> OpenCollectionRowset(const QEBase& collection, const GUID& id, IUnknown* identity,
                                       IQEConnection* connection) {
  const SessionRef session = collection.session();
  const auto owner = session ? engineObject<CQESession>(session->sessionInterface()) : nullptr;
  if (!owner || !owner->findConnectionObject(connection)) throw QEException(E_UNEXPECTED);
  const CollectionTable* const table = findCollectionTable(id);
  if (!table) throw QEException(E_NOTIMPL);

  auto rowset = make<CQERowset>(SessionLink::counted(session.get()),
                                RowsetDescription{.name = table->name, .connection = ComPtr<IQEConnection>(connection)},
                                std::make_unique<CollectionRows>(*table, ComPtr<IUnknown>(identity)));
  rowset->goToFirstRow();
  return rowset;
}

}  // namespace tv
