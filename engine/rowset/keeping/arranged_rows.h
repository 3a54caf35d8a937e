#pragma once

#include <memory>
#include <vector>

#include "rowset/keeping/row_arrangement.h"
#include "rowset/keeping/row_sorter.h"
#include "rowset/surface/cqe_rowset.h"

namespace tv {

// The rows of another rowset, which only this one moves: without doubles, sorted, and no more than wanted.
class ArrangedRows final : public RowSource {
 public:
  ArrangedRows(ComPtr<CQERowset> rowset, RowArrangement arrangement, bool isCaseSensitive);

  QERowsetStateEnum state() override { return rowset_->state(); }
  void close() override;
  bool cancel() override;

  ColumnFields columnFields() override;

  Landing move(RowMove move) override;
  void read(std::size_t column, Variant& value) override { value = *keptValue(column); }
  const Variant* keptValue(std::size_t column) override;
  ComPtr<IQEParameterValues> parameterOutputValues() override;

 private:
  void findColumns();
  void sortAll();
  std::u16string sortKeyOf(std::span<const Variant> row) const;

  const ComPtr<CQERowset> rowset_;
  const RowArrangement arrangement_;
  const bool isCaseSensitive_;
  std::vector<CQERowsetColumn*> columns_;
  std::vector<std::pair<std::size_t, bool>> order_;  // columns, and whether they ascend
  std::vector<std::size_t> distinctColumns_;

  std::unique_ptr<RowSorter> sorter_;  // null while the rows come as they are
  std::u16string key_;
  std::vector<Variant> row_;
  std::uint32_t rowCount_ = 0;
  bool isPending_ = false;  // the other rowset is still opening, and goes to its first row itself
};

}  // namespace tv
