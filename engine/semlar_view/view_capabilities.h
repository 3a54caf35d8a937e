#pragma once

#include <tvqe/tables.h>

#include <vector>

#include "core/cqe_properties.h"

// What a view can do, which follows from its data connections and, for one query, from what that asks for.
namespace tv {

struct ViewUsage {
  std::vector<ComPtr<IQEConnection>> connections = {};
  std::vector<ComPtr<IQETable>> tables = {};  // of the query; none stand for the view itself
  // What only the view's rows have, so that no data connection can do it.
  bool summarizesComputedFields = false;
  bool sortsByComputedFields = false;
  bool groupsByComputedFields = false;
  bool sortsBelowTheRoot = false;
  bool readsUnfinishedRows = false;  // as a command gives them: the source can't group or summarize these
};

// One that the list has already stays as it is. One that a data connection doesn't tell, since it has no driver or
// isn't open, is left out.
void addViewCapabilities(CQEProperties& properties, const ViewUsage& usage);

}  // namespace tv
