#pragma once

#include <tvplatform/unknown.h>

struct IQEConnection;
struct IQERowset;

namespace tv {

class QEBase;

// The items of a collection as the rows of a rowset on the connection, which must be one of the collection's session.
// `id` is that of the collection's interface. Defined where rowsets are. Throws QEException.
ComPtr<IQERowset> OpenCollectionRowset(const QEBase& collection, const GUID& id, IUnknown* identity,
                                       IQEConnection* connection);

}  // namespace tv
