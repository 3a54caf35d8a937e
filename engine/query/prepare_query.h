#pragma once

#include "query/query_parts.h"
#include "rowset/driver/prepared_query.h"

namespace tv {

// Describes a query on one connection for its driver. Throws QEException.
PreparedQuery PrepareQuery(const QueryParts& query, const SessionRef& session);

}  // namespace tv
