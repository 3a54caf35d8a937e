#pragma once

#include <tvplatform/values.h>
#include <tvqe/value_types.h>

#include <cstddef>
#include <span>
#include <vector>

namespace tv {

// How the items of a collection read as rows of a table. Most items are one row; an index is one for each of its
// fields.
struct CollectionTable {
  struct Column {
    const char16_t* name;
    QEValueTypeEnum type;
    Variant (*value)(IUnknown* item, std::size_t row);  // the row of this item, from 0
  };

  const char16_t* name;
  std::span<const Column> columns;
  std::vector<ComPtr<IUnknown>> (*items)(IUnknown* collection);
  std::size_t (*rowCount)(IUnknown* item);  // at least 1
};

// By the id of the collection's interface; null for one that has no such form.
const CollectionTable* findCollectionTable(const GUID& collection);

}  // namespace tv
