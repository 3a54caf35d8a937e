#pragma once

#include <tvqe/fields.h>

#include "semlar_view/semlar_view_source.h"

namespace tv {

struct FieldUse {
  std::vector<ComPtr<IQEField>> used{};       // in any place of a query
  std::vector<ComPtr<IQEField>> delivered{};  // with its rows
  // Whether a filter may need a field that only stands for another one.
  bool includesReferences = true;
};

// The fields that the repository's row filters need beside those that are delivered, as fields of a new table of the
// view; null for none. Loads the view. Fails rather than leave one out: the rows could not be filtered then.
ComPtr<IQEFields> findHiddenFields(SemlarViewSource& view, const FieldUse& use);

}  // namespace tv
