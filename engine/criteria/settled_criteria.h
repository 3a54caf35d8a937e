#pragma once

#include <tvqe/criteria.h>

#include <functional>

#include "core/session_link.h"
#include "core/variants.h"

namespace tv {

using ParameterLookup = std::function<Variant(IQEParameter*)>;

// Criteria as far as they depend on rows: values have come in the place of parameters, and conditions on these alone
// have been decided. A parameter without a value stays where a field is compared with it; the source may have one.
// Null when every row meets them, an Or node without conditions when none does. Throws QEException and ResultError.
ComPtr<IQERangeInfoNode> SettleCriteria(IQERangeInfoNode* criteria, const ParameterLookup& valueOf,
                                        bool isCaseSensitive, const SessionRef& session);

}  // namespace tv
