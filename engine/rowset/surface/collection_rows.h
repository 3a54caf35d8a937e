#pragma once

#include "rowset/surface/collection_table.h"
#include "rowset/surface/row_source.h"

namespace tv {

// The items of a collection as rows. A move to the first row sees those that the collection has then.
class CollectionRows final : public RowSource {
 public:
  CollectionRows(const CollectionTable& table, ComPtr<IUnknown> collection)
      : table_(table), collection_(std::move(collection)) {}

  QERowsetStateEnum state() override { return isOpen_ ? QERowsetOpen : QERowsetClosed; }
  void close() override;
  ColumnFields columnFields() override;
  bool reportsNoRow() const override { return false; }
  Landing move(RowMove move) override;
  void read(std::size_t column, Variant& value) override;

 private:
  const CollectionTable& table_;
  const ComPtr<IUnknown> collection_;
  bool isOpen_ = true;
  std::vector<ComPtr<IUnknown>> items_;
  std::size_t item_ = 0;
  std::size_t row_ = 0;  // within the item
  std::size_t rowCount_ = 0;
};

}  // namespace tv
