#pragma once

#include <tvqe/driver_query.h>
#include <tvqe/query.h>

#include <optional>

#include "driverkit/records.h"

namespace tv {

// What drivers get to know of a query's options.
class DriverQueryOptions {
 public:
  ComPtr<IQEQueryOptions> hostOptions;  // null: all as by default
  bool asynchronous = false;
  bool scrollableCursorRequired = false;
  bool bookmarksRequired = false;
  bool usesParentLinkCriteria = false;
  std::uint32_t maximumRecords = 0;  // 0: as many as the host wants
  bool readsAllRecords = false;      // since the engine counts them

  // The options as they are now, valid until the next call. Only the SQL modifications are read once, when they are
  // first needed; rowsets with a parent get none.
  const DbQueryOptionsBlock& read(bool withModifications);

 private:
  DbQueryOptionsBlock block_;
  std::optional<Owned<DbQueryModifications>> modifications_;
};

}  // namespace tv
