#pragma once

#include <tvqe/criteria.h>

#include <functional>

#include "core/session_link.h"

namespace tv {

// Gives the field that stands for another one in the copy; null when none does. Throws on failure.
using FieldTranslator = std::function<ComPtr<IQEField>(IQEField*)>;

// New nodes with the same conditions. Range objects and fields are shared with the original. With a
// translator, a condition whose field has no counterpart is left out; criteria that are nothing else become a
// node of the unspecified type. A field used as a value stays when it has none. Throws QEException and
// ResultError, also for a node that states nothing.
ComPtr<IQERangeInfoNode> CopyRangeInfoTree(IQERangeInfoNode* criteria, const SessionRef& session,
                                           const FieldTranslator& translate = nullptr);

}  // namespace tv
