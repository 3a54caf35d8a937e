#pragma once

#include <tvqe/rowset.h>

#include "core/collection.h"

namespace tv {

// The child rowsets of a rowset, found by the names that they have now.
class CQERowsets final : public QEObjectCollection<IQERowsets, IQERowset> {
 public:
  using QEObjectCollection::QEObjectCollection;

  HRESULT get_Item(VARIANT index, IQERowset** rowset) override;
};

}  // namespace tv
