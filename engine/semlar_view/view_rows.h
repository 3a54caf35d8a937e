#pragma once

#include "rowset/surface/cqe_rowset.h"
#include "semlar_view/view_query.h"

namespace tv {

// The rows of another rowset, which only this one moves, with a view's columns. Fields that no source computes are
// computed here, by the repository's evaluator.
class ViewRows final : public RowSource {
 public:
  // Rows that don't meet the selection are left out.
  ViewRows(SemlarViewSource& view, ComPtr<CQERowset> rowset, std::vector<ViewColumn> columns,
           ComPtr<IQERangeInfoNode> selection = nullptr);

  QERowsetStateEnum state() override { return rowset_->state(); }
  void close() override;
  bool cancel() override;

  ColumnFields columnFields() override;
  // They get the names of the fields below, where one has the column's values.
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override;

  bool canScroll() const override { return true; }  // as far as the other rowset can, which says so itself
  void invalidate() override;
  Landing move(RowMove move) override;
  RowConditions conditions() override { return {.criteria = selection_, .parameterValues = {}}; }
  bool isOnLastRow() const override { return rowset_->isOnLastRow(); }
  void read(std::size_t column, Variant& value) override;
  const Variant* keptValue(std::size_t column) override;
  std::int32_t bookmark() override;
  Landing moveToBookmark(std::int32_t bookmark) override;
  std::int32_t rowCount() override;
  ComPtr<IQEParameterValues> parameterOutputValues() override;

 private:
  struct Column {
    ViewColumn description;
    std::vector<CQERowsetColumn*> inputs{};  // found when they are first needed
    std::int32_t formulaHandle = 0;
  };

  void findInputs();

  const RepositoryCalls calls_;
  const ComPtr<CQERowset> rowset_;
  std::vector<Column> columns_;
  const ComPtr<IQERangeInfoNode> selection_;
  ComPtr<IFormulaEvaluator> evaluator_;  // null without computed columns, and so the next
  ComPtr<IReportValues> inputs_;
  bool hasInputs_ = false;
  bool isPending_ = false;  // the other rowset is still opening, and goes to its first row itself
};

}  // namespace tv
