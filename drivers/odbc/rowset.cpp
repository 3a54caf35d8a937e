#include "odbc/rowset.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <limits>
#include <numeric>

namespace tv::odbc {
namespace {

constexpr std::size_t bytesPerBlock = 256 * 1024;
constexpr std::size_t maximumRowsPerBlock = 1000;

}  // namespace

Rowset::Rowset(std::shared_ptr<Statement> statement, const Options& options)
    : values_(options.values),
      statement_(std::move(statement)),
      scrolls_(options.scrolls),
      getData_(options.getData),
      recordsLeft_(options.maximumRecords ? options.maximumRecords : std::numeric_limits<SQLULEN>::max()) {
  const std::size_t count = statement_->columnCount();
  for (std::size_t i = 0; i < count; ++i) {
    columns_.emplace_back(*statement_, i + 1, i < options.types.size() ? options.types[i] : QEUnknownValue);
  }
}

std::vector<Owned<DbFieldInfo>> Rowset::fetchRowsetFields() {
  std::vector<Owned<DbFieldInfo>> fields;
  for (const Column& column : columns_) fields.push_back(column.describe());
  return fields;
}

DbHandle Rowset::bindToField(const DbBindInfo& field) {
  if (field.bindType == DbBindType_ByOrdinal && field.fieldOrdinal - 1 < columns_.size()) return field.fieldOrdinal;
  std::uint32_t occurrence = std::max(field.occurrence, 1u);
  for (std::size_t i = 0; field.bindType == DbBindType_ByName && i < columns_.size(); ++i) {
    if (equalNoCase(columns_[i].name(), textOf(field.fieldName)) && --occurrence == 0) return i + 1;
  }
  throw DriverError(noSuchField, u"The result has no field " + std::u16string(textOf(field.fieldName)) + u".");
}

void Rowset::bindColumns() {
  const auto firstVariable = std::ranges::find_if(columns_, &Column::canBeCut);
  const bool hasVariable = firstVariable != columns_.end();
  const bool canReadAgain = getData_ & SQL_GD_BOUND;
  boundColumns_ = hasVariable && !canReadAgain ? firstVariable - columns_.begin() : columns_.size();

  std::size_t rows = 1;
  const bool canReadBlock = canReadAgain && getData_ & SQL_GD_BLOCK;
  if (!scrolls_ && (!hasVariable || canReadBlock)) {
    std::size_t width = 0;
    for (const Column& column : columns_) width += column.width() + sizeof(SQLLEN);
    rows = std::clamp<std::size_t>(bytesPerBlock / width, 1, maximumRowsPerBlock);
  }
  rowStates_.assign(rows, SQL_ROW_SUCCESS);
  statement_->setAttribute(SQL_ATTR_ROW_ARRAY_SIZE, rows);
  statement_->setAttribute(SQL_ATTR_ROW_STATUS_PTR, rowStates_.data());
  statement_->setAttribute(SQL_ATTR_ROWS_FETCHED_PTR, &rowsInBlock_);
  for (std::size_t i = 0; i < boundColumns_; ++i) columns_[i].bind(*statement_, rows);
}

DbErr Rowset::readRecord(std::uint32_t direction, DbHandle bookmark, bool) {
  if (statement_->isCanceled()) throw DriverError(canceled, u"The query was canceled.");
  if (columns_.empty()) return DbErr_NoMoreRecords;
  if (rowStates_.empty()) bindColumns();
  return scrolls_ ? scroll(direction, bookmark) : readForward(direction);
}

DbErr Rowset::readForward(std::uint32_t direction) {
  if (failure_) throw *failure_;
  if (direction == DbRead_First && blocksRead_ == 1) {
    row_ = 0;
    return rowsInBlock_ ? DbErr_NoError : DbErr_NoMoreRecords;
  }
  if (direction != DbRead_Next && (direction != DbRead_First || blocksRead_)) return DbErr_CannotGoBack;
  if (row_ + 1 < rowsInBlock_) {
    ++row_;
    return DbErr_NoError;
  }
  if (blocksRead_ && !rowsInBlock_) return DbErr_NoMoreRecords;
  row_ = 0;
  if (!recordsLeft_) {
    rowsInBlock_ = 0;
    return DbErr_NoMoreRecords;
  }
  DbErr status = DbErr_NoError;
  try {
    status = fetch(SQL_FETCH_NEXT, 0);
  } catch (const DriverError& error) {
    failure_ = error;  // asked again, the source would tell of the end of the rows
    throw;
  }
  rowsInBlock_ = std::min(rowsInBlock_, recordsLeft_);
  recordsLeft_ -= rowsInBlock_;
  return status;
}

DbErr Rowset::scroll(std::uint32_t direction, DbHandle bookmark) {
  // Sources differ in where a cursor stands when it has left the rows.
  if (direction == DbRead_Next && place_ == Place::beforeFirst) direction = DbRead_First;
  if (direction == DbRead_Previous && place_ == Place::afterLast) direction = DbRead_Last;
  const bool staysOutside = (direction == DbRead_Next && place_ == Place::afterLast) ||
                            (direction == DbRead_Previous && place_ == Place::beforeFirst);
  if (staysOutside) return DbErr_NoMoreRecords;

  const DbErr status = fetchAt(direction, bookmark);
  const bool goesBack = direction == DbRead_Previous || (direction == DbRead_Bookmark && position_ <= 0);
  place_ = status == DbErr_NoError ? Place::onRow : goesBack ? Place::beforeFirst : Place::afterLast;
  return status;
}

DbErr Rowset::fetchAt(std::uint32_t direction, DbHandle bookmark) {
  switch (direction) {
    case DbRead_First:
      position_ = 1;
      return fetch(SQL_FETCH_FIRST, 0);
    case DbRead_Next:
      ++position_;
      return fetch(SQL_FETCH_NEXT, 0);
    case DbRead_Previous:
      --position_;
      return fetch(SQL_FETCH_PRIOR, 0);
    case DbRead_Last:
      position_ = -1;
      return fetch(SQL_FETCH_LAST, 0);
    case DbRead_Bookmark:
      position_ = static_cast<std::int64_t>(bookmark);
      return fetch(SQL_FETCH_ABSOLUTE, position_);
    default:
      throw DriverError(DbErr_InvalidArgument, u"There is no such direction to read in.");
  }
}

DbErr Rowset::fetch(SQLSMALLINT orientation, std::int64_t offset) {
  ++blocksRead_;
  rowsInBlock_ = 0;
  for (Column& column : columns_) column.forgetWholeValue();
  const SQLRETURN result = scrolls_ ? statement_->call(SQLFetchScroll, orientation, static_cast<SQLLEN>(offset))
                                    : statement_->call(SQLFetch);
  if (result == SQL_NO_DATA) {
    rowsInBlock_ = 0;
    return DbErr_NoMoreRecords;
  }
  const bool hasBadRow = result == SQL_SUCCESS_WITH_INFO && std::ranges::count(rowStates_, SQL_ROW_ERROR);
  if (hasBadRow) throw statement_->error();
  for (std::size_t i = boundColumns_; i < columns_.size(); ++i) columns_[i].fetchValue(*statement_);
  return DbErr_NoError;
}

void Rowset::readColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t, VARIANT& value) {
  if (binding - 1 >= columns_.size() || row_ >= rowsInBlock_) {
    throw DriverError(DbErr_InvalidArgument, u"There is no current record or no such field.");
  }
  columns_[binding - 1].read(*statement_, row_, rowStates_.size() == 1, type, value);
}

DbHandle Rowset::getBookmark() {
  if (!scrolls_) return DriverRowset::getBookmark();
  return static_cast<DbHandle>(position_);
}

std::uint32_t Rowset::getNRecords() {
  SQLLEN count = 0;
  statement_->call(SQLRowCount, &count);
  if (count > 0 || !scrolls_) return count > 0 ? static_cast<std::uint32_t>(count) : DriverRowset::getNRecords();
  // Drivers that don't count know at least whether there is a row.
  const std::int64_t position = position_;
  const Place place = place_;
  const auto hasRow = [&](std::int64_t row) {
    return readRecord(DbRead_Bookmark, static_cast<DbHandle>(row), false) == DbErr_NoError;
  };
  std::int64_t last = 0;
  std::int64_t beyond = 1;
  for (; hasRow(beyond); beyond *= 2) last = beyond;
  while (beyond - last > 1) {
    const std::int64_t middle = std::midpoint(last, beyond);
    (hasRow(middle) ? last : beyond) = middle;
  }
  if (place == Place::onRow) {
    hasRow(position);
  } else {
    place_ = place;
    rowsInBlock_ = 0;
  }
  return static_cast<std::uint32_t>(last);
}

}  // namespace tv::odbc
