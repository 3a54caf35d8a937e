#include "semlar_view/semlar_view_source.h"

namespace tv {

ComPtr<IQEProperties> SemlarViewSource::propertiesFor(IQEQueryInfo&) { throw QEException(E_NOTIMPL); }
ComPtr<IQEConnections> SemlarViewSource::connectionsUsed(IQEQueryInfo*) { throw QEException(E_NOTIMPL); }

}  // namespace tv
