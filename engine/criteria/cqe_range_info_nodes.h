#pragma once

#include <tvqe/criteria.h>

#include "core/collection.h"

namespace tv {

// What an And or an Or node joins.
using CQERangeInfoNodes = QEObjectCollection<IQERangeInfoNodes, IQERangeInfoNode>;

}  // namespace tv
