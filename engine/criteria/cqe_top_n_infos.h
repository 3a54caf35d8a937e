#pragma once

#include <tvqe/query.h>

#include "core/collection.h"

namespace tv {

using CQETopNInfos = QEObjectCollection<IQETopNInfos, IQETopNInfo>;

}  // namespace tv
