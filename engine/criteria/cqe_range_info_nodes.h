#pragma once

#include <tvqe/criteria.h>

#include "core/collection.h"

namespace tv {

// What an And or an Or node joins.
class CQERangeInfoNodes final : public QEObjectCollection<IQERangeInfoNodes, IQERangeInfoNode> {
 public:
  explicit CQERangeInfoNodes(SessionLink session) : QEObjectCollection(std::move(session), {}) {}
};

}  // namespace tv
