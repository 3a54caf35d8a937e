/*
 * Presents a collection as rows, where each item can give several. Moving to the first row takes
 * the list of items anew; other moves go one row forward, and then to the next item.
 */
#include "rowset/surface/collection_rows.h"

#include "core/value_types.h"

namespace tv {

void CollectionRows::close() {
  isOpen_ = false;
  items_.clear();
}

ColumnFields CollectionRows::columnFields() {
  std::vector<FieldDescription> fields;
  for (const CollectionTable::Column& column : table_.columns)
    fields.push_back({.name = column.name, .type = column.type, .size = ValueTypeByteSize(column.type)});
  return fields;
}

Landing CollectionRows::move(RowMove move) {
  if (move == RowMove::First) {
    items_ = table_.items(collection_.get());
    isOpen_ = true;
    item_ = row_ = 0;
  } else if (++row_ == rowCount_) {
    ++item_;
    row_ = 0;
  }
  if (item_ >= items_.size()) return Landing::NoRow;
  // Items with 2 rows and 1 row give (0, 0), (0, 1), (1, 0) as item and row, then no row.
  if (row_ == 0) rowCount_ = table_.rowCount(items_[item_].get());
  return Landing::Row;
}

void CollectionRows::read(std::size_t column, Variant& value) {
  value = table_.columns[column].value(items_[item_].get(), row_);
}

}  // namespace tv
