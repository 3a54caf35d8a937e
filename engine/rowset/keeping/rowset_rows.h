#pragma once

#include <optional>
#include <vector>

#include "rowset/keeping/stored_rows.h"
#include "rowset/surface/cqe_rowset.h"

namespace tv {

// The rows of a rowset as the source of another one, such as that of a query on its table. They are copied with the
// first move, so that each reader has its own current row, children and conditions.
class RowsetRows final : public RowSource {
 public:
  // The fields are those of the rowset's table.
  RowsetRows(ComPtr<CQERowset> rowset, std::vector<ComPtr<IQEField>> fields)
      : rowset_(std::move(rowset)), fields_(std::move(fields)) {}

  QERowsetStateEnum state() override;
  void close() override;
  ColumnFields columnFields() override { return fields_; }
  bool canScroll() const override { return true; }
  Landing move(RowMove move) override;
  void read(std::size_t column, Variant& value) override { value = values_[column]; }
  std::int32_t bookmark() override { return static_cast<std::int32_t>(row_); }
  Landing moveToBookmark(std::int32_t bookmark) override;
  std::int32_t rowCount() override { return static_cast<std::int32_t>(places_.size()); }

 private:
  ComPtr<CQERowsetColumn> columnOf(std::size_t field) const;
  bool copyRows();
  Landing land();

  const ComPtr<CQERowset> rowset_;
  const std::vector<ComPtr<IQEField>> fields_;
  bool isOpen_ = false;
  bool isWaiting_ = false;  // for the rowset to open
  std::optional<StoredRows> rows_;
  std::vector<StoredRows::Place> places_;  // of the rows
  std::size_t row_ = 0;                    // from 0; -1 is before the first row, the count behind the last
  std::vector<Variant> values_;            // of the current row
};

}  // namespace tv
