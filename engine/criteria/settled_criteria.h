#pragma once

#include <tvqe/criteria.h>

#include "core/session_link.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {

// Criteria as far as they depend on rows: values have come in the place of parameters, and conditions on these alone
// have been decided. Null when every row meets them, an Or node without conditions when none does. Throws QEException
// and ResultError.
ComPtr<IQERangeInfoNode> SettleCriteria(IQERangeInfoNode* criteria, const CQEParameterValues& parameterValues,
                                        bool isCaseSensitive, const SessionRef& session);

}  // namespace tv
