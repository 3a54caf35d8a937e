#pragma once

#include <optional>

#include "rowset/surface/cqe_rowset.h"

namespace tv {

// Goes through a rowset's rows for the engine's own work, such as saving them. Sinks and columns call the host
// meanwhile, who then can't move or close the rowset. An Invalidate takes effect when the walk has ended.
class RowsetWalk {
 public:
  explicit RowsetWalk(CQERowset& rowset) : rowset_(rowset) {
    rowset.requireIdle();
    running_.emplace(&rowset);
  }
  ~RowsetWalk() {
    running_.reset();
    rowset_.followInvalidation();
  }
  RowsetWalk(const RowsetWalk&) = delete;
  RowsetWalk& operator=(const RowsetWalk&) = delete;

  CQERowset& rowset() const { return rowset_; }
  HRESULT move(QEMoveTypeEnum type) { return rowset_.moveIdle(type); }  // as CQERowset::move

 private:
  CQERowset& rowset_;
  std::optional<RunningCall> running_;
};

}  // namespace tv
