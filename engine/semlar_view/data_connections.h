#pragma once

#include <tvqe/connection.h>

#include <string>
#include <vector>

#include "session/cqe_connection.h"

namespace tv {

class SemlarViewSource;

// The data connections of a view as connections of the engine, with the view's tables on them.
class DataConnections {
 public:
  explicit DataConnections(SemlarViewSource& source);

  // Makes them, closed, unless they are up to date.
  void build();
  void parameterValuesChanged() {}

  const ComPtr<CQEConnections>& all() const { return dataConnections_; }
  // Those that the host logs on to.
  const ComPtr<CQEConnections>& children() const { return childConnections_; }

 private:
  SemlarViewSource& source_;
  ComPtr<CQEConnections> dataConnections_;
  ComPtr<CQEConnections> childConnections_;
};

}  // namespace tv
