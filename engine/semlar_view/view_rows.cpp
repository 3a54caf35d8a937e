/*
 * Presents the rows of a source rowset as the rows of a view. Plain columns pass on the value of
 * their one input, while computed ones are evaluated from the current row's inputs when read. The
 * constructor prepares the formulas, and move() connects columns to the rowset's own once there is
 * a row, which has to happen before values are read. Closing, cancelling, counting and bookmarks
 * are handed to the rowset below.
 */
#include "semlar_view/view_rows.h"

#include <algorithm>

#include "core/report_objects.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"

namespace tv {

ViewRows::ViewRows(SemlarViewSource& view, ComPtr<CQERowset> rowset, std::vector<ViewColumn> columns,
                   ComPtr<IQERangeInfoNode> selection)
    : calls_(view.calls()), rowset_(std::move(rowset)), selection_(std::move(selection)) {
  for (ViewColumn& description : columns) {
    Column& column = columns_.emplace_back(Column{std::move(description)});
    IFormulaFieldDefinition* const formula = column.description.formula.get();
    if (!formula) continue;
    // The evaluator and the list of inputs are made at the first computed column and shared by the
    // others. A view without formulas in its columns needs neither.
    if (!evaluator_) {
      const auto session = view.getMetaDataSession();
      calls_.check(session->CreateFormulaEvaluator(view.getTableModel().get(), evaluator_.put()));
      // A call that succeeds without giving an evaluator is treated as a failure too, as the next
      // line would use it.
      if (!evaluator_) calls_.check(E_POINTER);
      inputs_ = createReportObject<IReportValues>();
    }
    calls_.check(evaluator_->PrepareFormula(formula, prepareWholeFormula, &column.formulaHandle));
  }
}

void ViewRows::close() {
  // A rowset that is already closed is left alone, so calling this twice does no harm.
  if (state() != QERowsetClosed) ThrowIfFailed(rowset_->Close());
}

bool ViewRows::cancel() {
  ThrowIfFailed(rowset_->Cancel());
  return true;
}

std::int32_t ViewRows::rowCount() { return tv::read(*rowset_, &IQERowset::get_RowCount); }

ComPtr<IQEParameterValues> ViewRows::parameterOutputValues() {
  return tv::read(*rowset_, &IQERowset::get_ParameterOutputValues);
}

// ---- Columns ----

ColumnFields ViewRows::columnFields() {
  std::vector<ComPtr<IQEField>> fields;
  for (const Column& column : columns_) fields.push_back(column.description.field);
  return fields;
}

// Done once, at the first row. The flag is set only after all inputs are found, so a failure
// midway makes the next call start again, and each list is cleared first for that reason.
void ViewRows::findInputs() {
  if (hasInputs_) return;
  const auto available = rowset_->columns();
  for (Column& column : columns_) {
    column.inputs.clear();
    for (const auto& field : column.description.inputs) {
      ComPtr<IQERowsetColumn> found;
      // The rows of a command have fields of their own.
      if (FAILED(available->get_Item(Variant(field.get()), found.put())))
        ThrowIfFailed(available->get_Item(Variant(ask(field.get(), &IQEField::get_Name)), found.put()));
      // Only a plain pointer is kept, so the rowset must go on holding its columns while these are
      // used.
      column.inputs.push_back(static_cast<CQERowsetColumn*>(found.get()));
    }
  }
  hasInputs_ = true;
}

void ViewRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  // Hosts name buffers after the view's fields, but the rowset below knows its own names. Only
  // columns that pass a single input through are renamed; a buffer for a computed column keeps the
  // host's name.
  std::unordered_map<std::u16string, std::u16string> names;
  for (const Column& column : columns_) {
    const auto& [field, inputs, formula] = column.description;
    if (!formula && inputs.size() == 1)
      names.try_emplace(ask(field.get(), &IQEField::get_FullName), ask(inputs[0].get(), &IQEField::get_FullName));
  }
  for (const auto& buffer : buffers)
    if (const auto name = names.find(buffer->buffer().fieldName); name != names.end())
      ThrowIfFailed(buffer->put_fieldName(Bstr(name->second).get()));
  rowset_->useClientBuffers(std::move(buffers));
}

// One buffer serves one column.
bool ViewRows::usesClientBuffer(std::size_t column) const {
  const auto inputOf = [](const Column& each) {
    return each.description.formula || each.inputs.size() != 1 ? nullptr : each.inputs[0];
  };
  CQERowsetColumn* const input = inputOf(columns_[column]);
  if (!input || ask(input, &IQERowsetColumn::get_UsingClientBindingInfo) == VARIANT_FALSE) return false;
  // If columns 0 and 2 have the same input, find() stops at 0, so the buffer counts for column 0
  // and not for column 2.
  return std::ranges::find(columns_, input, inputOf) == columns_.begin() + static_cast<std::ptrdiff_t>(column);
}

// ---- Rows ----

void ViewRows::invalidate() {
  // Otherwise the next move to the first row would take itself for the end of a wait and not move
  // the rowset.
  isPending_ = false;
  rowset_->Invalidate();
}

Landing ViewRows::move(RowMove move) {
  bool isOnRow = false;
  // A first move that was pending is not started again: the host asks once more, and the rowset is
  // only looked at to see whether the row has come. The flag is cleared in passing and set again
  // below if it hasn't.
  if (move == RowMove::First && std::exchange(isPending_, false) && state() == QERowsetOpen) {
    isOnRow = rowset_->isOnRow();
  } else if (move == RowMove::First || move == RowMove::Next) {
    isOnRow = rowset_->advance(move == RowMove::First ? QEMoveFirst : QEMoveNext);
  } else {
    // Success alone isn't enough, as the rowset may have moved past the ends, so its position is
    // checked as well.
    isOnRow = rowset_->move(move == RowMove::Last ? QEMoveLast : QEMovePrevious) == S_OK && rowset_->isOnRow();
  }
  // Only a first move can be pending; for the others no row means there is none.
  isPending_ = move == RowMove::First && !isOnRow && rowset_->isPending();
  if (isPending_) return Landing::Pending;
  if (isOnRow) findInputs();
  return isOnRow ? Landing::Row : Landing::NoRow;
}

// Null tells the caller that no value is kept, either because the column is computed and read()
// must supply it, or because no row has been reached yet.
const Variant* ViewRows::keptValue(std::size_t position) {
  const Column& column = columns_[position];
  if (column.description.formula || column.inputs.empty()) return nullptr;
  return &column.inputs[0]->valueForHosts();
}

void ViewRows::read(std::size_t position, Variant& value) {
  const Column& column = columns_[position];
  if (!column.description.formula) return;
  // The list is shared by all computed columns, so it is emptied first and then filled in the
  // order of the column's inputs.
  ThrowIfFailed(inputs_->Clear());
  for (CQERowsetColumn* const input : column.inputs) ThrowIfFailed(inputs_->AddValue(input->valueForHosts()));
  calls_.check(
      evaluator_->EvaluateFormula(column.description.formula.get(), column.formulaHandle, inputs_.get(), value.put()));
}

std::int32_t ViewRows::bookmark() {
  Variant bookmark;
  ThrowIfFailed(rowset_->get_Bookmark(&bookmark));
  return VariantGetInt32(bookmark);
}

Landing ViewRows::moveToBookmark(std::int32_t bookmark) {
  // A bookmark that the rowset refuses throws, so getting past this line means being on a row.
  ThrowIfFailed(rowset_->put_Bookmark(Variant(bookmark)));
  return Landing::Row;
}

}  // namespace tv
