#pragma once

#include <tvplatform/values.h>
#include <tvqe/criteria.h>

#include <functional>
#include <optional>

#include "core/session_link.h"

namespace tv {

// Gives what stands for a field: another field or, where it is compared with, any value. Nothing where the field stays.
// Throws on failure.
using FieldTranslator = std::function<std::optional<Variant>(IQEField*)>;

// New nodes with the same conditions. Range objects and fields are shared with the original. Throws QEException and
// ResultError, also for a node that states nothing; below others it is left out.
ComPtr<IQERangeInfoNode> CopyRangeInfoTree(IQERangeInfoNode* criteria, const SessionRef& session,
                                           const FieldTranslator& translate = nullptr);

// Conditions convert their ranges in place, to the type of their field. One that several conditions hold needs a copy
// for each.
enum class Ranges { Shared, Copied };

// The value with everything that its fields give way to, also those in lists and at the ends of ranges. Nothing when
// all of it stays.
std::optional<Variant> TranslateRangeValue(const VARIANT& value, const SessionRef& session,
                                           const FieldTranslator& translate, Ranges ranges = Ranges::Shared);

}  // namespace tv
