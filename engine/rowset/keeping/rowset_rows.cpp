/*
 * Copies all rows of a rowset into StoredRows with the first move, and from then on moves only an
 * index over their places. While the rowset is still opening, moves report Pending and the copy is
 * tried again with the next one. Closing drops the copy but leaves the rowset alone, so a later
 * move reads it anew.
 */
#include "rowset/keeping/rowset_rows.h"

#include "core/getters.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "rowset/surface/rowset_walk.h"

namespace tv {

QERowsetStateEnum RowsetRows::state() {
  // Once the awaited rowset has left the opening state, this source counts as open, although only
  // the next move() copies the rows.
  if (isWaiting_ && rowset_->state() == QERowsetOpening) return QERowsetOpening;
  return isOpen_ || isWaiting_ ? QERowsetOpen : QERowsetClosed;
}

void RowsetRows::close() {
  isOpen_ = isWaiting_ = false;
  rows_.reset();
  places_.clear();
  row_ = 0;
}

// The table of a query's rowset has fields of its own, in the order of the columns unless somebody has changed it.
ComPtr<CQERowsetColumn> RowsetRows::columnOf(std::size_t field) const {
  const auto columns = rowset_->columns();
  if (const auto same = columns->findField(query<IUnknown>(fields_[field]).get()))
    return ComPtr<CQERowsetColumn>(&columns->column(*same));
  const std::u16string name = ask(fields_[field].get(), &IQEField::get_Name);
  if (field < columns->size() && ask(&columns->column(field).field(), &IQEField::get_Name) == name)
    return ComPtr<CQERowsetColumn>(&columns->column(field));
  // The name alone decides last, for columns that stand elsewhere. For a field without a column,
  // copyRows() stores empty values.
  ComPtr<IQERowsetColumn> named;
  columns->get_Item(Variant(name), named.put());
  return engineObject<CQERowsetColumn>(named.get());
}

// False as long as the rowset opens.
bool RowsetRows::copyRows() {
  constexpr std::size_t memoryLimit = std::size_t{32} << 20;
  close();
  rows_.emplace(memoryLimit);
  values_.resize(fields_.size());
  std::vector<ComPtr<CQERowsetColumn>> sources;
  for (std::size_t i = 0; i < fields_.size(); ++i) sources.push_back(columnOf(i));
  RowsetWalk walk(*rowset_.get());
  HRESULT result = walk.move(QEMoveFirst);
  // A pending rowset has no rows to copy yet, so isOpen_ stays false and the next move() starts
  // the copy from the beginning.
  isWaiting_ = rowset_->isPending();
  for (; result == S_OK && rowset_->isOnRow(); result = walk.move(QEMoveNext)) {
    for (std::size_t i = 0; i < sources.size(); ++i) values_[i] = sources[i] ? sources[i]->valueForHosts() : Variant();
    places_.push_back(rows_->append(values_));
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
      // Without rows this wraps round to -1, which as an unsigned number is above any count, so
      // land() finds no row.
      row_ = places_.size() - 1;
      break;
    case RowMove::Next:
      // With 3 rows this goes from 2 to 3 and stays there. From -1 it wraps round to 0, the first
      // row.
      if (row_ != places_.size()) ++row_;
      break;
    case RowMove::Previous:
      if (row_ + 1 != 0) --row_;
      break;
  }
  return land();
}

Landing RowsetRows::land() {
  if (row_ >= places_.size()) return Landing::NoRow;
  rows_->read(places_[row_], values_);
  return Landing::Row;
}

Landing RowsetRows::moveToBookmark(std::int32_t bookmark) {
  // Bookmarks are row numbers in the present copy. Before the first move and after close() there
  // are no places, so every bookmark is refused.
  if (bookmark < 0 || static_cast<std::size_t>(bookmark) >= places_.size()) throw QEException(E_INVALIDARG);
  row_ = static_cast<std::size_t>(bookmark);
  return land();
}

}  // namespace tv
