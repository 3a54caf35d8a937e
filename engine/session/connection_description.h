#pragma once

#include <tvqe/report_engine.h>

#include "session/cqe_connection.h"

// A report keeps its connections as descriptions of the report engine's. The functions throw QEException.
namespace tv {

// A new, closed connection of the session.
ComPtr<CQEConnection> ConnectionInfoToQEConnection(CQESession& session, IQTVConnectionInfo& info, bool convertPassword);

// Gives a connection the user and the password that the description has now, as far as it has them.
void takeStoredLogon(CQEConnection& connection, IQTVConnectionInfo& info, bool convertPassword);

// Fills the description. Other attributes that it has stay.
void QEConnectionToConnectionInfo(IQEConnection& connection, bool convertPassword, IQTVConnectionInfo& info);

}  // namespace tv
