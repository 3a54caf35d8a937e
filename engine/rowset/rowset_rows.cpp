/*
 * Serves the rows of another rowset from a copy of the values that hosts would get. The first move
 * walks through that rowset from its first row and stores the values row after row; later moves
 * and bookmarks just change a row number. While the other rowset is opening there is no copy, and
 * each move tries again.
 */
#include "rowset/rowset_rows.h"

#include "core/getters.h"
#include "rowset/cqe_rowset_column.h"
#include "rowset/cqe_rowset_columns.h"

namespace tv {

QERowsetStateEnum RowsetRows::state() {
  // Once the other rowset has opened, this one counts as open too, though the rows are copied at
  // the next move.
  if (isWaiting_ && rowset_->state() == QERowsetOpening) return QERowsetOpening;
  return isOpen_ || isWaiting_ ? QERowsetOpen : QERowsetClosed;
}

void RowsetRows::close() {
  isOpen_ = isWaiting_ = false;
  values_ = {};
  count_ = row_ = 0;
}

// The table of a query's rowset has fields of its own, in the order of the columns unless somebody has changed it.
ComPtr<CQERowsetColumn> RowsetRows::columnOf(std::size_t field) const {
  // The field itself is looked for first, then one of the same name at the same position, and last
  // the name anywhere.
  const auto columns = rowset_->columns();
  if (const auto same = columns->findField(query<IUnknown>(fields_[field]).get()))
    return ComPtr<CQERowsetColumn>(&columns->column(*same));
  const std::u16string name = ask(fields_[field].get(), &IQEField::get_Name);
  if (field < columns->size() && ask(&columns->column(field).field(), &IQEField::get_Name) == name)
    return ComPtr<CQERowsetColumn>(&columns->column(field));
  ComPtr<IQERowsetColumn> named;
  columns->get_Item(Variant(name), named.put());
  return engineObject<CQERowsetColumn>(named.get());
}

// False as long as the rowset opens.
bool RowsetRows::copyRows() {
  close();
  std::vector<ComPtr<CQERowsetColumn>> sources;
  for (std::size_t i = 0; i < fields_.size(); ++i) sources.push_back(columnOf(i));
  HRESULT result = rowset_->move(QEMoveFirst);
  isWaiting_ = rowset_->state() == QERowsetOpening;
  for (; result == S_OK && rowset_->isOnRow(); result = rowset_->move(QEMoveNext)) {
    // A field without a column gets an empty value, so that each row keeps the same width.
    for (const auto& source : sources) values_.push_back(source ? source->valueForHosts() : Variant());
    ++count_;
  }
  return isOpen_ = !isWaiting_;
}

Landing RowsetRows::move(RowMove move) {
  if (!isOpen_ && !copyRows()) return Landing::Pending;
  switch (move) {
    case RowMove::First:
      row_ = 0;
      break;
    case RowMove::Last:
      // Without rows this wraps round to the largest number, which stands for the place before the
      // first row.
      row_ = count_ - 1;
      break;
    case RowMove::Next:
      if (row_ != count_) ++row_;
      break;
    case RowMove::Previous:
      // From row 0 this wraps to the place before the first, where it stays; the next step forward
      // wraps back to 0.
      if (row_ + 1 != 0) --row_;
      break;
  }
  return row_ < count_ ? Landing::Row : Landing::NoRow;
}

Landing RowsetRows::moveToBookmark(std::int32_t bookmark) {
  // Bookmarks are row numbers from 0. Before the rows are copied count_ is 0, and each one is
  // refused.
  if (bookmark < 0 || static_cast<std::size_t>(bookmark) >= count_) throw QEException(E_INVALIDARG);
  row_ = static_cast<std::size_t>(bookmark);
  return Landing::Row;
}

}  // namespace tv
