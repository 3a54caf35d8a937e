/*
 * Passes on the rows of another rowset, cut to a maximum count and, where an order or distinct
 * fields are set, sorted and freed of doubles. The first move brings the other rowset to its first
 * row, looks up the columns of the arrangement's fields and, if needed, reads all rows into a
 * sorter, which serves the later moves. Without order and distinct fields there is no sorter, and
 * moves and values go straight to the other rowset.
 */
#include "rowset/keeping/arranged_rows.h"

#include "core/getters.h"
#include "rowset/keeping/sort_key.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"

namespace tv {

ArrangedRows::ArrangedRows(ComPtr<CQERowset> rowset, RowArrangement arrangement, bool isCaseSensitive)
    : rowset_(std::move(rowset)), arrangement_(std::move(arrangement)), isCaseSensitive_(isCaseSensitive) {}

void ArrangedRows::close() {
  sorter_.reset();
  row_.clear();
  if (state() != QERowsetClosed) ThrowIfFailed(rowset_->Close());
}

// Joined rows have nothing to cancel, and stay open.
bool ArrangedRows::cancel() {
  ThrowIfFailed(rowset_->Cancel());
  // If the cancel has closed the other rowset, close() only drops the sorted rows.
  if (state() == QERowsetClosed) close();
  return true;
}

ComPtr<IQEParameterValues> ArrangedRows::parameterOutputValues() {
  return ask(rowset_.get(), &IQERowset::get_ParameterOutputValues);
}

// ---- Columns ----

void ArrangedRows::findColumns() {
  if (!columns_.empty()) return;
  const auto columns = rowset_->columns();
  const auto find = [&](const ComPtr<IQEField>& field) {
    const auto found = columns->findField(query<IUnknown>(field).get());
    if (!found) throw QEException(E_UNEXPECTED);
    return *found;
  };
  // columns_ is filled last, so after a failed search it is still empty, and the next call starts
  // over with these lists emptied.
  order_.clear();
  distinctColumns_.clear();
  for (const auto& [field, isAscending] : arrangement_.order) order_.emplace_back(find(field), isAscending);
  for (const auto& field : arrangement_.distinctFields) distinctColumns_.push_back(find(field));
  for (std::size_t i = 0; i < columns->size(); ++i) columns_.push_back(&columns->column(i));
}

ColumnFields ArrangedRows::columnFields() {
  std::vector<ComPtr<IQEField>> fields;
  const auto columns = rowset_->columns();
  for (std::size_t i = 0; i < columns->size(); ++i) fields.emplace_back(&columns->column(i).field());
  return fields;
}

const Variant* ArrangedRows::keptValue(std::size_t column) {
  return sorter_ ? &row_[column] : &columns_[column]->valueForHosts();
}

// ---- Rows ----

Landing ArrangedRows::move(RowMove move) {
  const bool isSorted = !arrangement_.order.empty() || !arrangement_.distinctFields.empty();
  const bool isFirst = move == RowMove::First || (isSorted && !sorter_);  // again, where that has failed
  if (isFirst) {
    sorter_.reset();
    rowCount_ = 0;
  }
  const std::uint32_t maximum = arrangement_.maximumRows;
  // With a maximum of 2, the move after the second row ends here, and neither the other rowset nor
  // the sorter is touched.
  if (maximum > 0 && rowCount_ == maximum) return Landing::NoRow;
  if (isFirst || !sorter_) {
    // When an earlier call ended in Pending and the rowset has opened since, it is asked for its
    // position instead of being moved again.
    const bool isThere = isFirst && std::exchange(isPending_, false) && state() == QERowsetOpen;
    const bool isOnRow = isThere ? rowset_->isOnRow() : rowset_->advance(isFirst ? QEMoveFirst : QEMoveNext);
    isPending_ = isFirst && !isOnRow && rowset_->isPending();
    if (isPending_) return Landing::Pending;
    if (!isOnRow) return Landing::NoRow;
    findColumns();
    if (isSorted) sortAll();
  }
  // The first row comes from here too, since sortAll() has read the other rowset to its end and
  // only this call fills row_.
  if (sorter_ && !sorter_->next(key_, row_)) return Landing::NoRow;
  ++rowCount_;
  return Landing::Row;
}

std::u16string ArrangedRows::sortKeyOf(std::span<const Variant> row) const {
  std::u16string key;
  for (const auto& [column, isAscending] : order_) appendSortKey(row[column], isAscending, isCaseSensitive_, key);
  return key;
}

// Reads all rows of the other rowset, which stands on its first row, into the sorter.
void ArrangedRows::sortAll() {
  // Becomes sorter_ only at the end, so that a failure on the way leaves that null and the next
  // move starts again from the first row.
  auto sorted = std::make_unique<RowSorter>();
  if (arrangement_.maximumRows > 0) sorted->keepFirst(arrangement_.maximumRows);
  // Orders the rows by identity. It gets no limit, because this order does not tell which rows
  // come first in the end.
  RowSorter doubles;
  std::vector<Variant> row(columns_.size() + 1);  // with its number
  // Stays valid while doubles.next() refills the row, since that resizes it to the size it already
  // has.
  const std::span<const Variant> values = std::span(row).first(columns_.size());
  double number = 0;
  do {
    for (std::size_t i = 0; i < columns_.size(); ++i) row[i] = columns_[i]->valueForHosts();
    if (distinctColumns_.empty()) {
      sorted->add(sortKeyOf(values), values);
      // In a do loop this still evaluates the condition, so the other rowset advances here as
      // well.
      continue;
    }
    std::u16string identity;
    for (const std::size_t column : distinctColumns_) appendIdentity(row[column], identity);
    row.back() = Variant(++number);
    doubles.add(identity, row);
  } while (rowset_->advance(QEMoveNext));

  std::u16string latest;
  for (bool isFirst = true; !distinctColumns_.empty() && doubles.next(key_, row); isFirst = false) {
    // Equal identities are neighbours in the order of their arrival, so the earliest row of each
    // group stays: of the values a, b, a, the first two rows.
    if (!isFirst && key_ == latest) continue;
    latest = key_;
    std::u16string key = sortKeyOf(values);
    appendSortKey(row.back(), true, true, key);  // as they came, where nothing else orders them
    sorted->add(key, values);
  }
  sorter_ = std::move(sorted);
}

}  // namespace tv
