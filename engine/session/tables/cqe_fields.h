#pragma once

#include <tvqe/fields.h>

#include "core/collection.h"

namespace tv {

// Fields of any kind.
using CQEFields = QEObjectCollectionWithNameLookup<IQEFields, IQEField, &IQEField::get_Name>;

}  // namespace tv
