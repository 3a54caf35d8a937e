#pragma once

#include <tvqe/joins.h>

#include "core/collection.h"

namespace tv {

using CQELinks = QEObjectCollection<IQELinks, IQELink>;

}  // namespace tv
