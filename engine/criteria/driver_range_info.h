#pragma once

#include <tvqe/criteria.h>
#include <tvqe/parameters.h>

#include "core/session_link.h"
#include "session/tables/field_records.h"

namespace tv {

// The criteria as a driver tests them. A parameter stands for its value among `parameterValues`. Nodes that
// state nothing are left out below others; anything else that a driver can't be told fails, since the query
// would give other rows without it. Throws QEException.
Owned<DbRangeInfoNode> BuildDriverRangeInfo(IQERangeInfoNode* criteria, const SessionRef& session,
                                            const TableRecords& tables, IQEParameterValues* parameterValues = nullptr);

}  // namespace tv
