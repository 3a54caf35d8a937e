#pragma once

#include <tvqe/report_engine.h>

#include "session/cqe_connection.h"

// A report keeps its connections as descriptions of the report engine's. Both functions throw QEException.
namespace tv {

// A new, closed connection of the session.
ComPtr<CQEConnection> ConnectionInfoToQEConnection(CQESession& session, IQTVConnectionInfo& info, bool convertPassword);

// Fills the description. Other attributes that it has stay.
void QEConnectionToConnectionInfo(IQEConnection& connection, bool convertPassword, IQTVConnectionInfo& info);

}  // namespace tv
