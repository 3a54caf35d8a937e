#include "semlar_view/data_connections.h"

#include "semlar_view/semlar_view_source.h"

namespace tv {

DataConnections::DataConnections(SemlarViewSource& source)
    : source_(source),
      dataConnections_(make<CQEConnections>(source.connection().sessionLink())),
      childConnections_(make<CQEConnections>(source.connection().sessionLink())) {}

void DataConnections::build() { throw QEException(E_NOTIMPL); }

}  // namespace tv
