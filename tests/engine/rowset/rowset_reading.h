/*
 * Turns rowsets into lists of texts that a test can compare in one go. Reading rows walks the
 * rowset forward from where it stands and leaves it at its end, so a caller who wants them again
 * has to move back first.
 */
#pragma once

#include <string>
#include <vector>

#include "core/collection.h"
#include "core/getters.h"
#include "core/variants.h"

namespace tv {

using Texts = std::vector<std::u16string>;

// What stands in the columns now, as text; "-" for nothing.
inline Texts currentRow(IQERowset* rowset) {
  Texts row;
  for (const auto& column : itemsOf<IQERowsetColumn>(ask(rowset, &IQERowset::get_Columns).get())) {
    const Variant value = ask(column.get(), &IQERowsetColumn::get_Value);
    row.push_back(value.vt == VT_EMPTY ? u"-" : VariantToString(value));
  }
  return row;
}

inline Texts columnNames(IQERowset* rowset) {
  Texts names;
  for (const auto& column : itemsOf<IQERowsetColumn>(ask(rowset, &IQERowset::get_Columns).get()))
    names.push_back(ask(ask(column.get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_Name));
  return names;
}

// From the current row on.
inline std::vector<Texts> remainingRows(IQERowset* rowset) {
  std::vector<Texts> rows;
  while (!ask(rowset, &IQERowset::get_EOF, VARIANT_TRUE)) {
    rows.push_back(currentRow(rowset));
    // The step off the last row is no failure and ends the loop through EOF; a real failure ends
    // it here, with the rows read so far.
    if (FAILED(rowset->MoveNext())) break;
  }
  return rows;
}

// A collection as hosts read it.
template <class Collection>
std::vector<Texts> rowsOf(const ComPtr<Collection>& collection, const ComPtr<IQEConnection>& connection) {
  ComPtr<IQERowset> rowset;
  if (collection) collection->BuildSchemaRowset(connection.get(), rowset.put());
  // The odd row makes a missing rowset differ from one that has no rows.
  return rowset ? remainingRows(rowset.get()) : std::vector<Texts>{{u"no rowset"}};
}

}  // namespace tv
