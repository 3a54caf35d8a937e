/*
 * Reads the rows of a result on demand and lets a caller move among them. goTo() looks in the
 * current block, then in the file, and then fetches on from the source, by single rows or arrays,
 * growing the block or starting another; value() reads from the row so found. Until reading ends,
 * the source may know these rows as pending, and setAsideFor() can read the rest into the file to
 * free the cursor. A failure while fetching is stored and thrown later, so that the rows before it
 * can still be read.
 */
#include "odbc/rows.h"

#include <algorithm>
#include <span>
#include <utility>

namespace tv::odbc {
namespace {

constexpr std::int64_t rowsPerFetch = 1000;

}  // namespace

Rows::Rows(std::shared_ptr<Statement> statement, const std::vector<Column>& columns, std::int64_t maximum)
    : PendingRows(*statement),
      statement_(std::move(statement)),
      columns_(columns),
      maximum_(maximum),
      block_(columns),
      asked_(statement_->portion().wantedRows) {
  // Where SQLGetData can't read a bound column again, columns are bound only up to the first that can be cut. The
  // others are read with SQLGetData, in their order.
  constexpr SQLUINTEGER readsAgain = SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BOUND;
  Source& source = statement_->source();
  const bool canReadAgain = (source.number(SQL_GETDATA_EXTENSIONS) & readsAgain) == readsAgain;
  const auto firstVariable = std::ranges::find_if(columns_, &Column::canBeCut);
  boundColumns_ = (canReadAgain ? columns_.end() : firstVariable) - columns_.begin();

  // The driver adds `offset_` to each bound address at every fetch, so one binding serves all rows
  // of a block.
  hasOffset_ = statement_->trySetAttribute(SQL_ATTR_ROW_BIND_OFFSET_PTR, reinterpret_cast<SQLULEN>(&offset_));
  usesArrays_ = hasOffset_ && canReadAgain && (source.number(SQL_GETDATA_EXTENSIONS) & SQL_GD_BLOCK) &&
                !source.isSqlite() && std::ranges::none_of(columns_, &Column::isLong) &&
                statement_->trySetAttribute(SQL_ATTR_ROW_BIND_TYPE, block_.rowSize()) &&
                statement_->trySetAttribute(SQL_ATTR_ROWS_FETCHED_PTR, reinterpret_cast<SQLULEN>(&rowsInArray_));
  // The block is still empty, so this is its full capacity. The driver keeps the address of the
  // states, so the vector mustn't grow later.
  if (usesArrays_) rowStates_.resize(block_.room());
  // A driver without the states of rows doesn't tell which row of an array has failed.
  usesArrays_ &= statement_->trySetAttribute(SQL_ATTR_ROW_STATUS_PTR, reinterpret_cast<SQLULEN>(rowStates_.data()));
  const auto lock = source.lock();
  if (source.endsPendingRows() || statement_->holdsUpOthers()) source.addPending(*this);
}

Rows::~Rows() {
  const auto lock = statement_->source().lock();
  statement_->source().removePending(*this);
}

void Rows::keepAll(bool keeps) {
  const auto lock = statement_->source().lock();
  const bool hasFirstRows = block_.first() == 1;
  // keepBlock() does nothing once `keepsAll_` is off, so it comes first.
  if (!keeps && !hasFirstRows) keepBlock();
  keepsAll_ = keeps;
}

// `row_` points into the block and holds until that is loaded or restarted. For a row that
// isGone() this reads on to the end and doesn't find it.
bool Rows::goTo(std::int64_t number) {
  if (!block_.contains(number)) {
    const auto lock = statement_->source().lock();
    while (!block_.contains(number)) {
      if (file_ && file_->contains(number)) {
        keepBlock();
        file_->load(number, block_);
        isBlockInFile_ = true;
      } else if (!hasEnded_) {
        fetchOn();
      } else if (failure_) {
        std::rethrow_exception(failure_);
      } else {
        return false;
      }
    }
  }
  number_ = number;
  row_ = block_.row(number);
  return true;
}

bool Rows::isGone(std::int64_t number) const {
  const auto lock = statement_->source().lock();
  return number <= fetched_ && !block_.contains(number) && !(file_ && file_->contains(number));
}

// Moves the current row and may replace the block, so goTo() has to come before the next value().
// goTo() may take the lock again, which therefore must be recursive.
std::int64_t Rows::count() {
  const auto lock = statement_->source().lock();
  while (goTo(fetched_ + 1)) {
  }
  return fetched_;
}

bool Rows::hasReadAll() const {
  const auto lock = statement_->source().lock();
  return hasEnded_ && !failure_;
}

void Rows::detach() {
  const auto lock = statement_->source().lock();
  // Set first, so that endReading() neither goes on to the results that follow nor closes the
  // cursor. setAsideFor() doesn't throw, which is why a failure is looked for after it. The
  // bindings lead into this object's memory and must go before others fetch with the statement.
  keepsCursor_ = true;
  setAsideFor(*statement_);
  if (failure_) std::rethrow_exception(failure_);
  statement_->call(SQLFreeStmt, SQLUSMALLINT{SQL_UNBIND});
  if (usesArrays_) statement_->setAttribute(SQL_ATTR_ROW_ARRAY_SIZE, SQLULEN{1});
}

std::optional<std::string_view> Rows::value(std::size_t column) {
  if (columns_[column].isNull(row_)) return std::nullopt;
  if (!columns_[column].isCut(row_)) return columns_[column].cell(row_);
  const auto lock = statement_->source().lock();
  if (const std::string* known = block_.longValue(number_, column)) return *known;
  // A cut value not known yet is in the row the cursor stands on, since fetchOn() adds no row
  // behind one with unread values.
  return block_.addLongValue(number_, column, columns_[column].readWhole(*statement_).value_or(std::string()));
}

void Rows::fetchOn() {
  // A block in the file can't grow, because its copy there would lack the new rows. With unread
  // values it can't either, as the next fetch moves the cursor away from them.
  const bool canGrow = block_.end() == fetched_ + 1 && !block_.isFull() && !isBlockInFile_ && !hasUnreadValues_;
  if (!canGrow) {
    keepBlock();
    block_.restart(fetched_ + 1);
    isBlockInFile_ = false;
  }
  fetch(block_, rowsAtOnce_);
  rowsAtOnce_ = std::min(4 * rowsAtOnce_, rowsPerFetch);  // the first rows don't wait for many others
  if (keepsAll_) readLongValues(block_);
}

void Rows::fetch(RowBlock& block, std::int64_t count) try {
  if (!statement_->portion().wantedRows) return read(block, count);
  if (fetched_ == asked_ && fetched_ < maximum_) askForMore();
  const std::int64_t first = block.end();
  read(block, std::min(count, asked_ - fetched_));
  // bytesPerRow() divides by the number of new rows, so there must be one.
  if (first < block.end()) bytesPerRow_ = block.bytesPerRow(first);
} catch (...) {
  endWithFailure();
}

// The first portion is small, so that it comes soon. Then the source may give as many rows again as there were, so that
// a distant one is seldom waited for, and a host that stops early has lost little.
void Rows::askForMore() {
  constexpr std::int64_t mostTimes = 6;  // with more rows at a time, those of a near server came slower
  constexpr std::int64_t mostBytes = 4 * 1024 * 1024;
  constexpr std::chrono::duration<double> longestPause(0.25);
  constexpr std::chrono::duration<double> shortestTime(1e-3);
  const Source& source = statement_->source();
  const Statement::Portion& latest = statement_->portion();
  const auto atFirst = static_cast<std::int64_t>(source.setting(Source::Fetch));
  // If the setting is 100 and 100 rows have come, the next portions are at most 100, 200, 400 and
  // then 600, the limit of 6 times. Rows of 10 KB would stop at 4 MB / 10 KB = 409.
  const std::int64_t wanted = std::max(atFirst, std::min({fetched_, mostTimes * atFirst, mostBytes / bytesPerRow_}));
  const auto inTime = [&] {
    // 500 rows in 1.1 s with a latency of 0.1 s allow 500 * 0.25 + 1 = 126. The shortest time
    // keeps the divisor above zero where the latency is as long as the whole, and the 1 added asks
    // for at least one row.
    const auto time = std::max(latest.time - source.latency(), shortestTime);
    return static_cast<std::int64_t>(latest.wantedRows * (longestPause / time)) + 1;
  };
  // Fewer rows come sooner only if it is they that take long, and not the way.
  if (inTime() < wanted) statement_->measureLatency();
  const std::int64_t rows = std::min({wanted, inTime(), maximum_ - fetched_});
  statement_->fetchPortion(rows);
  asked_ += rows;
}

void Rows::read(RowBlock& block, std::int64_t count) {
  // Without an offset each row has to be bound anew, so a call reads just one.
  const std::int64_t end = fetched_ + std::min(hasOffset_ ? count : 1, maximum_ - fetched_);
  hasUnreadValues_ = false;
  bind(hasOffset_ ? block.spareRow() : block.next());
  if (usesArrays_) return fetchArrays(block, end);
  // `fetchRows` stops at a row that still lacks unbound columns or cut values, and leaves it to be completed below.
  bool isRowIncomplete = false;
  const auto fetchRows = [&](SQLHSTMT handle) -> SQLRETURN {
    while (fetched_ < end && !block.isFull()) {
      if (statement_->isCanceled()) return SQL_ERROR;
      offset_ = block.next() - boundRow_;
      const SQLRETURN result = SQLFetch(handle);
      if (!SQL_SUCCEEDED(result)) return result;
      // A fetch can succeed with a warning and still mark its row as failed.
      if (rowStates_[0] == SQL_ROW_ERROR) return SQL_ERROR;
      isRowIncomplete = !hasWholeRow(block.next());
      if (isRowIncomplete) break;
      block.add();
      ++fetched_;
    }
    return SQL_SUCCESS;
  };
  if (fetched_ == end || statement_->run(fetchRows) == SQL_NO_DATA) return endReading();
  if (!isRowIncomplete) return;
  // SQLGetData may want the unbound columns in order. The row isn't added yet, so block.end() is
  // its number. Bound values that were cut stay unread until value() or readLongValues() wants
  // them.
  for (std::size_t i = boundColumns_; i < columns_.size(); ++i) {
    std::optional<std::string> value = columns_[i].readWhole(*statement_);
    if (!columns_[i].write(block.next(), value)) block.addLongValue(block.end(), i, std::move(*value));
  }
  hasUnreadValues_ = true;
  block.add();
  ++fetched_;
}

void Rows::fetchArrays(RowBlock& block, std::int64_t end) {
  const auto fetchArray = [&](SQLHSTMT handle) -> SQLRETURN {
    const SQLULEN size = std::min(static_cast<SQLULEN>(end - fetched_), block.room());
    if (size != std::exchange(arraySize_, size))
      SQLSetStmtAttr(handle, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(size), 0);
    offset_ = block.next() - boundRow_;
    return SQLFetch(handle);
  };
  if (fetched_ == end) return endReading();
  while (fetched_ < end && !block.isFull()) {
    rowsInArray_ = 0;
    if (statement_->run(fetchArray) == SQL_NO_DATA) return endReading();
    const auto states = std::span(rowStates_).first(rowsInArray_);
    // Rows before the first failed one are kept: if the 41st of 100 fails, 40 are added and then
    // the error is thrown.
    const std::size_t count = std::ranges::find(states, SQL_ROW_ERROR) - states.begin();
    const std::int64_t first = block.end();
    block.add(count);
    fetched_ += static_cast<std::int64_t>(count);
    readCutValues(block, first);
    if (count < rowsInArray_) throw statement_->error();
    if (!usesArrays_) return;
  }
}

// Some sources have longer values than they say. From then on rows are fetched one by one, and their long values only
// when they are wanted.
void Rows::readCutValues(RowBlock& block, std::int64_t first) {
  for (std::int64_t number = first; number < block.end(); ++number) {
    if (hasWholeRow(block.row(number))) continue;
    usesArrays_ = false;
    // SQLGetData reads from the row the cursor is at within the array, counted from 1.
    statement_->call(SQLSetPos, static_cast<SQLSETPOSIROW>(number - first + 1), SQLUSMALLINT{SQL_POSITION},
                     SQLUSMALLINT{SQL_LOCK_NO_CHANGE});
    for (std::size_t i = 0; i < columns_.size(); ++i)
      if (columns_[i].isCut(block.row(number)))
        block.addLongValue(number, i, columns_[i].readWhole(*statement_).value_or(std::string()));
  }
  if (usesArrays_) return;
  arraySize_ = 1;
  statement_->setAttribute(SQL_ATTR_ROW_ARRAY_SIZE, arraySize_);
}

bool Rows::hasWholeRow(const std::byte* row) const {
  return boundColumns_ == columns_.size() &&
         std::ranges::none_of(columns_, [&](const Column& column) { return column.isCut(row); });
}

void Rows::bind(std::byte* row) {
  if (boundRow_ == row) return;
  for (std::size_t i = 0; i < boundColumns_; ++i) columns_[i].bind(*statement_, row);
  boundRow_ = row;
}

// What is thrown here, such as an error in a later result, is caught in fetch() and so counts as a
// failure of these rows.
void Rows::endReading() {
  hasEnded_ = true;
  statement_->source().removePending(*this);
  if (keepsCursor_) return;
  // A procedure may fail behind its first rows.
  while (statement_->holdsUpOthers() && statement_->nextResult()) {
  }
  statement_->closeCursor();  // so that the statement holds no locks in the source
}

// Has to be called within a catch block, or there is no current exception to store.
void Rows::endWithFailure() noexcept {
  failure_ = std::current_exception();
  hasEnded_ = true;
  statement_->source().removePending(*this);
  statement_->abandonCursor();
}

void Rows::readLongValues(RowBlock& block) {
  if (!hasUnreadValues_) return;
  const std::int64_t number = block.end() - 1;
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    const bool isUnread = columns_[i].isCut(block.row(number)) && !block.longValue(number, i);
    if (isUnread) block.addLongValue(number, i, columns_[i].readWhole(*statement_).value_or(std::string()));
  }
  hasUnreadValues_ = false;
}

void Rows::keepBlock() {
  if (!keepsAll_ || isBlockInFile_) return;
  // RowBlock::save() takes cut values from the long values, so they have to be read before.
  readLongValues(block_);
  save(block_);
  isBlockInFile_ = true;
}

void Rows::save(const RowBlock& block) {
  if (block.first() == block.end()) return;
  if (!file_) file_.emplace();
  file_->add(block);
}

void Rows::setAsideFor(const Statement& next) noexcept try {
  readLongValues(block_);
  keepBlock();
  // A block of its own leaves `block_` and `row_` as they are for the caller. The rest goes to the
  // file even without `keepsAll_`, and after a failed fetch the rows before it are still saved.
  RowBlock rest(columns_);
  while (!hasEnded_ && !next.isCanceled()) {
    rest.restart(fetched_ + 1);
    while (!hasEnded_ && !rest.isFull()) {
      fetch(rest, maximum_);
      readLongValues(rest);
    }
    save(rest);
  }
} catch (...) {
  endWithFailure();
}

}  // namespace tv::odbc
