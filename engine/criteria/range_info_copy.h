#pragma once

#include <tvplatform/values.h>
#include <tvqe/criteria.h>

#include <functional>
#include <optional>

#include "core/session_link.h"

namespace tv {

// Gives the field that stands for another one in the copy; null when none does. Throws on failure.
using FieldTranslator = std::function<ComPtr<IQEField>(IQEField*)>;

// New nodes with the same conditions. Range objects and fields are shared with the original. With a
// translator, a condition whose field has no counterpart is left out; criteria that are nothing else become a
// node of the unspecified type. A field used as a value stays when it has none. Throws QEException and
// ResultError, also for a node that states nothing; below others it is left out.
ComPtr<IQERangeInfoNode> CopyRangeInfoTree(IQERangeInfoNode* criteria, const SessionRef& session,
                                           const FieldTranslator& translate = nullptr);

// Gives what comes in the place of a field in a value; nothing where the field stays.
using ValueTranslator = std::function<std::optional<Variant>(IQEField*)>;

// The value with everything that its fields give way to, also those in lists and at the ends of ranges. Nothing when
// all of them stay.
std::optional<Variant> TranslateRangeValue(const VARIANT& value, const SessionRef& session,
                                           const ValueTranslator& translate);

}  // namespace tv
