/*
 * Runs a query through a driver and gives out its rows. open executes the query and is repeated by
 * state while the driver is still busy; prepareReading then describes and binds the columns and
 * chooses between a record pool, blocks and single records. Moves go through step or moveToEnd,
 * while place_ counts the distance from either end as far as it is known. restart goes back in the
 * driver's rowset or runs the query again. The current record may refer to block_, so forgetValues
 * comes before another one is read.
 */
#include "rowset/driver/driver_rows.h"

#include <algorithm>
#include <chrono>

#include "core/connection_properties.h"
#include "core/driver_values.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/read_only_command.h"
#include "criteria/cqe_range_info_node.h"
#include "rowset/surface/field_value.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

// The one driver that wants to know the host's buffers before it runs a query.
constexpr std::u16string_view queryDriver = u"tvdb_query.dll";

std::chrono::steady_clock::time_point endOf(std::chrono::duration<double> time) {
  return std::chrono::steady_clock::now() + std::chrono::duration_cast<std::chrono::steady_clock::duration>(time);
}

bool mayWrite(const PreparedQuery& query) {
  // A stored procedure counts as writing whatever it does, since its text isn't looked at. The
  // answer becomes runsOnce_, which keeps such a query from being run a second time by a mere
  // move.
  return query.type == QueryType_StoredProcedure ||
         (query.type == QueryType_CommandText && !IsReadOnlyCommand(query.commandText));
}

// An estimate of the memory that the values take, from the last 1024 of them.
std::size_t bytesOf(std::span<const Variant> values) {
  const auto latest = values.last(std::min<std::size_t>(values.size(), 1024));
  std::size_t bytes = latest.size_bytes();
  for (const Variant& value : latest)
    if (value.vt == VT_BSTR) bytes += view(value.bstrVal).size() * sizeof(char16_t);
  // The sum is scaled up in whole steps: 4096 values are four times the 1024 looked at, while 1500
  // still count once. No values give 0, which avoids dividing by zero.
  return latest.empty() ? 0 : bytes * (values.size() / latest.size());
}

bool isOutput(QEParameterDirectionEnum direction) {
  return direction == QEOutputParameter || direction == QEInputOutputParameter || direction == QEReturnValueParameter;
}

}  // namespace

// Places count from 1 at the first or last row, and 0 is outside that end. A distance that isn't
// set is unknown. Without rows both are 0, so step answers NoRow in either direction.
constinit const DriverRows::Place DriverRows::beforeFirst{.fromFirst = 0};
constinit const DriverRows::Place DriverRows::behindLast{.fromLast = 0};
constinit const DriverRows::Place DriverRows::withoutRows{.fromFirst = 0, .fromLast = 0};

DriverRows::DriverRows(ComPtr<CQEConnection> connection, PreparedQuery query, bool forSchemaOnly)
    : connection_(std::move(connection)),
      dbDll_(connection_->dbDll()),
      query_(std::move(query)),
      abilities_(abilitiesOf(connection_.get())),
      fetchesSequentially_(ReadBoolConnectionPropertyById(connection_.get(), capability::fetchValuesSequentially)),
      runsOnce_(mayWrite(query_)),
      forSchemaOnly_(forSchemaOnly),
      canRewind_(query_.type != QueryType_Tables) {
  if (!dbDll_) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
  // Going back by running the command again is out of the question, so the driver is asked for a
  // cursor that can go back.
  if (runsOnce_) query_.options->scrollableCursorRequired = true;
  for (const auto& field : query_.fields)
    columns_.push_back({.name = ask(field.get(), &IQEField::get_Name),
                        .fullName = ask(field.get(), &IQEField::get_FullName),
                        .type = typeOfValues(*field),
                        .size = ask(field.get(), &IQEField::get_FieldSize)});
}

// Takes over a rowset that the driver has already opened. There is no query to run again, so
// restart depends on the driver being able to go back.
DriverRows::DriverRows(ComPtr<CQEConnection> connection, RowsetHandle rowset)
    : connection_(std::move(connection)),
      dbDll_(connection_->dbDll()),
      fetchesSequentially_(ReadBoolConnectionPropertyById(connection_.get(), capability::fetchValuesSequentially)),
      isAttached_(true),
      state_(QERowsetOpen),
      rowset_(std::move(rowset)),
      canRewind_(true),
      place_(beforeFirst) {
  describeColumns();
}

DriverRows::~DriverRows() { release(); }

void DriverRows::fail(DbErr status, const Owned<DbErrorInfo>& error) const {
  if (status == DbErr_CannotGoBack) throw QEException(QE_E_FORWARD_ONLY, message::forwardOnlyRowset);
  throw QEException(ReportDriverError(session(), status, error));
}

// The stored error is moved out, so a later failure can't show it again.
void DriverRows::failRead(DbErr status) { fail(status, std::exchange(readError_, {})); }

// ---- Opening ----

QERowsetStateEnum DriverRows::state() {
  // While the driver is still executing, each question asks it again through open.
  if (state_ != QERowsetOpening) return state_;
  try {
    open();
  } catch (...) {
    Owned<DbErrorInfo> error;
    closeRowset(error);
    throw;
  }
  return state_;
}

void DriverRows::open() {
  if (connection_->dbDll() != dbDll_ || !connection_->isOpenNow())
    throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  // Repeated calls during execution go on with the same execution_, whose options and buffers the
  // driver was given at the start.
  if (state_ != QERowsetOpening) prepareExecution();
  Owned<DbErrorInfo> error;
  const DbErr status = execute(error);
  if (status == DbErr_StillExecuting) {
    state_ = QERowsetOpening;
    return;
  }
  if (status != DbErr_NoError) {
    // The state is set before the event, so a listener that asks finds the rowset closed.
    state_ = QERowsetClosed;
    if (listener_) listener_->openComplete(QEEventStatus_Error);
    fail(status, error);
  }
  state_ = QERowsetOpen;
  place_ = beforeFirst;
  // When this fails, the next move tries again.
  if (forSchemaOnly_) {
    describeColumns();
    // Such a query can run again for reading, so the rowset isn't held. A command that runs once
    // hands its unread rows to the connection, where execute looks for them by text; with
    // parameters they stay in rowset_.
    if (!runsOnce_) rowset_.close(&error);
    else if (execution_->output.empty()) connection_->keepUnread(execution_->commandText, std::move(rowset_));
  } else {
    prepareReading();
  }
  if (listener_) listener_->openComplete(QEEventStatus_Ok);
}

void DriverRows::prepareExecution() {
  // The order counts: selectRows writes the criteria and the limit into the definition and the
  // options, which the next steps read to fill the block and to build the command.
  selectRows();
  Execution& execution = execution_.emplace();
  execution.options = &query_.options->read(!parentLink_.hasParent);
  buildCommandText();
  execution.output.resize(static_cast<std::size_t>(ask(query_.parameterValues.get(), &IQEParameterValues::get_Count)));
  if (IsSameDllFile(*dbDll_, queryDriver)) describeClientBuffers();
}

void DriverRows::buildCommandText() {
  std::u16string& text = execution_->commandText;
  text = query_.commandText;
  if (!text.empty()) return;
  if (!query_.usesDefinition()) throw QEException(ReportError(session(), E_INVALIDARG));
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbBuildCommand(connection_->logonHandle(), query_.definition.get(), execution_->options,
                                              false, text, &error);
  // A driver that can't build commands isn't an error here, since execute passes the definition as
  // well as the text.
  if (status != DbErr_NoError && status != DbErr_NotImplemented) fail(status, error);
}

bool DriverRows::comparesTextsByLetter() {
  if (query_.type != QueryType_Tables) return false;  // the engine compares them
  std::uint32_t answer = 0;
  return dbDll_->DbGetInfo(connection_->logonHandle(), DbInfo_ComparesTextsByLetter, answer) == DbErr_NoError && answer;
}

Restriction DriverRows::restrictTo(const ParentLink& link) {
  // Criteria that come, go or change all alter the rows, so the flag makes the next move to an end
  // restart. The criteria are kept whatever is returned, as selectRows puts them into the
  // definition.
  if (query_.usesDefinition() && (link.criteria || parentLink_.criteria)) hasOtherRows_ = true;
  parentLink_ = link;
  if (!link.criteria || !abilities_.canTest(link.criteria.get())) return Restriction::None;
  return query_.type == QueryType_Tables            ? Restriction::Exact
         : query_.type == QueryType_UnlinkableTable ? Restriction::Rough
                                                    : Restriction::None;
}

// Puts the criteria into the query's definition: those for the parent's row, then the query's own.
void DriverRows::selectRows() {
  hasOtherRows_ = false;
  query_.options->usesParentLinkCriteria = parentLink_.criteria != nullptr;
  query_.options->maximumRecords = parentLink_.maximumRows;
  if (!query_.usesDefinition()) return;
  if (!parentLink_.criteria || !query_.criteria) {
    query_.select((parentLink_.criteria ? parentLink_.criteria : query_.criteria).get(), session());
    return;
  }
  const auto both = make<CQERangeInfoNode>(connection_->sessionLink());
  ThrowIfFailed(both->put_NodeType(QERange_AndNode));
  ThrowIfFailed(both->AppendANDedCriteria(parentLink_.criteria.get()));
  ThrowIfFailed(both->AppendANDedCriteria(query_.criteria.get()));
  query_.select(both.get(), session());
}

DbErr DriverRows::execute(Owned<DbErrorInfo>& error) {
  Execution& execution = *execution_;
  // A command that runs once may have left unread rows when it was opened for its columns. They
  // are in the connection or still in rowset_, and are used instead of running it again. If there
  // are none and it has run, it is refused.
  if (runsOnce_ && state_ != QERowsetOpening) {
    if (execution.output.empty()) rowset_ = connection_->takeUnread(execution.commandText);
    if (rowset_) return DbErr_NoError;
    if (hasRun_) throw QEException(E_FAIL, message::commandHasRun);
  }
  // During asynchronous execution this is the handle from the last call. The driver may hand back
  // another, so rowset_ lets go of the old one before it takes that over.
  DbHandle handle = rowset_.get();
  const DbErr status = dbDll_->DbExecuteQuery(
      connection_->logonHandle(), query_.type, query_.definition.get(), execution.options, execution.commandText,
      execution.clientBufferRecords, handle, execution.output.empty() ? nullptr : execution.output.data(), &error);
  rowset_.forget();
  if (status == DbErr_NoError || status == DbErr_StillExecuting) rowset_ = RowsetHandle(dbDll_, handle);
  hasRun_ = status == DbErr_NoError;
  return status;
}

DriverRows::Execution::Execution() = default;
DriverRows::Execution::~Execution() {
  for (DbValue* const value : output) Owned<DbValue>::destroy(value);
}

// Also for a rowset that was opened for its columns alone and is read after all.
void DriverRows::prepareReading() {
  if (isBound_ || state_ == QERowsetOpening) return;
  // Cleared before open is called: open comes back to this method for the rows, and would
  // otherwise stop at the columns once more.
  forSchemaOnly_ = false;
  if (!rowset_) return open();
  describeColumns();
  bindColumns();
  // Needs the bound columns, and canReadBlocks needs to know whether a pool came of it.
  startReadingAhead();
  readsBlocks_ = canReadBlocks();
}

// ---- Closing ----

// Frees everything but the driver's rowset itself.
void DriverRows::release() {
  // The pool works on the driver's rowset and the bound columns, so it goes before the columns are
  // unbound.
  pool_.reset();
  freeBookmarks();
  unbindColumns();
  forgetValues();
  block_ = {};
  place_ = {};
}

DbErr DriverRows::closeRowset(Owned<DbErrorInfo>& error) {
  release();
  state_ = QERowsetClosed;
  return rowset_.close(&error);
}

DbErr DriverRows::closeWithEvents(Owned<DbErrorInfo>& error) {
  // Listeners hear of it while the rows are still there, and again with the outcome.
  if (listener_) listener_->willClose();
  const DbErr status = closeRowset(error);
  if (listener_) listener_->closed(status == DbErr_NoError ? QEEventStatus_Ok : QEEventStatus_Error);
  return status;
}

void DriverRows::close() {
  if (state_ == QERowsetClosed) return;
  // An explicit close lets a command that runs once run again. restart closes by closeWithEvents,
  // which leaves this flag alone.
  hasRun_ = false;
  Owned<DbErrorInfo> error;
  const DbErr status = closeWithEvents(error);
  if (status != DbErr_NoError) fail(status, error);
}

bool DriverRows::cancel() {
  hasRun_ = false;
  Owned<DbErrorInfo> error;
  if (rowset_ || state_ == QERowsetOpening) {
    // If the driver refuses, fail throws here, before anything is released or an event is sent.
    const DbErr status = dbDll_->DbCancelQuery(connection_->logonHandle(), rowset_.get(), &error);
    if (status != DbErr_NoError) fail(status, error);
  }
  closeRowset(error);
  if (listener_) listener_->openComplete(QEEventStatus_Canceled);
  return true;
}

void DriverRows::invalidate() {
  forgetValues();
  place_ = {};
  // Host buffers are cleared so that they don't show values of a row that the rowset has left.
  for (const Column& column : columns_) std::ranges::fill(column.clientBuffer, std::byte{});
}

// ---- Reading ahead ----

// Records that are read ahead are gone once they are seen, and no driver can write them to a host's buffer.
bool DriverRows::isToReadAhead() const {
  // With a pool, restart can't go back and has to run the query again, which an attached rowset or
  // a command that runs once can't do.
  return dbDll_->useRecordPooling() && !isAttached_ && !runsOnce_ && clientBuffers_.empty();
}

// Not with blobs, of which a block would take much memory, and not with client buffers, which hold a single row.
bool DriverRows::canReadBlocks() const {
  return !columns_.empty() && goesForwardOnly_ && !pool_ && clientBuffers_.empty() &&
         std::ranges::find(columns_, QEBlobValue, &Column::type) == columns_.end() &&
         dbDll_->hasEntryPoint(&DriverExports::DbReadVariantColumnValue);
}

void DriverRows::startReadingAhead() {
  if (!isToReadAhead() || columns_.empty()) return;
  const DbErr status = dbDll_->createRecordPool(rowset_.get(), boundColumns_, pool_);
  if (status != DbErr_NoError) fail(status);
}

// ---- Rows ----

RowConditions DriverRows::conditions() {
  if (!query_.evaluatesCriteria) return {};
  return {query_.criteria, query_.parameterValues};
}

Landing DriverRows::move(RowMove move) {
  switch (move) {
    case RowMove::Next:
      return step(true);
    case RowMove::Previous:
      return step(false);
    default:
      return moveToEnd(move);
  }
}

Landing DriverRows::moveToEnd(RowMove end) {
  const bool toFirst = end == RowMove::First;
  if (state() == QERowsetOpen && !toFirst) prepareReading();
  if (state_ == QERowsetOpening) return Landing::Pending;
  // The distance decides: 1 is the wanted row itself, 0 is just outside that end, so that a step
  // is enough, and anything else, or an unknown place, needs a restart.
  const std::optional<std::int64_t> place = toFirst ? place_.fromFirst : place_.fromLast;
  // New host buffers are filled by a read, so even the same row is read again. The first row can
  // be had by running the query again, the last one just if the driver can go back.
  const bool isToReadAgain = hasNewBuffers_ && (toFirst || canRewind_);
  if (place == 1 && !isToReadAgain && !hasOtherRows_) return Landing::SameRow;
  if (place != 0 || hasOtherRows_ || state_ != QERowsetOpen) restart(toFirst);
  if (state_ == QERowsetOpening) return Landing::Pending;
  // After opening for the columns alone, the first move to an end reports just that; the flag is
  // gone then, and the next move reads rows.
  return std::exchange(forSchemaOnly_, false) ? Landing::ColumnsOnly : step(toFirst);
}

// Back to an end of the driver's rowset if it can, else by running the query again.
void DriverRows::restart(bool toFirst) {
  const bool mayStay = !toFirst && !hasOtherRows_;
  if (rowset_ && canRewind_ && !pool_) {
    selectRows();
    const DbRangeInfoNode* filter = query_.usesDefinition() ? query_.definition->recordSelection : nullptr;
    // Where the driver can't change a table's filter, going back would give the rows of the parent's former row.
    const DbErr filtered = dbDll_->DbUpdateFilter(rowset_.get(), filter);
    const bool isUnfiltered = filtered == DbErr_NotImplemented && query_.type == QueryType_UnlinkableTable;
    Owned<DbErrorInfo> error;
    const DbErr status =
        isUnfiltered ? DbErr_CannotGoBack
                     : dbDll_->DbReadRecord(rowset_.get(), toFirst ? DbRead_First : DbRead_Last, 0, false, &error);
    // Remembered, so that later restarts don't try in vain.
    canRewind_ = status != DbErr_CannotGoBack;
    if (canRewind_) {  // else the current row stays, and what was read behind it
      forgetValues();
      block_ = {};
      // The read above was a trial. The place is set outside the end, so that step reads the same
      // record once more, this time with its values.
      place_ = status == DbErr_NoMoreRecords ? withoutRows : toFirst ? beforeFirst : behindLast;
      if (status != DbErr_NoError && status != DbErr_NoMoreRecords) fail(status, error);
      return;
    }
  }
  if (mayStay) {
    place_ = behindLast;  // from where the driver looks for the last row, if it can
    return;
  }
  if (isAttached_) throw QEException(ReportError(session(), E_FAIL));
  if (runsOnce_ && rowset_) fail(DbErr_CannotGoBack);
  Owned<DbErrorInfo> ignored;
  if (state_ == QERowsetOpen) closeWithEvents(ignored);
  open();
  if (!toFirst && state_ == QERowsetOpen) place_ = behindLast;
}

Landing DriverRows::step(bool forward) {
  // An unknown distance isn't 0, so then the driver is asked.
  if ((forward ? place_.fromLast : place_.fromFirst) == 0) return Landing::NoRow;
  prepareReading();
  if (state_ == QERowsetOpening) return Landing::Pending;
  forgetValues();
  // Coming from outside, the driver is told to read the first or last record instead of the next
  // or previous one. From behindLast a step back reads DbRead_Last, and fromLast goes from 0 to 1.
  const bool fromOutside = (forward ? place_.fromFirst : place_.fromLast) == 0;
  const DbReadDirection direction =
      forward ? (fromOutside ? DbRead_First : DbRead_Next) : (fromOutside ? DbRead_Last : DbRead_Previous);
  const DbErr status = readRecord(direction, 0, forward && fromOutside);
  if (status == DbErr_NoMoreRecords) {
    readError_ = {};
    // No record right from outside means that there are none at all.
    place_ = fromOutside ? withoutRows : forward ? behindLast : beforeFirst;
    return Landing::NoRow;
  }
  if (status != DbErr_NoError) {
    place_ = {};  // the driver may stand on the row that failed, and others may follow
    failRead(status);
  }
  if (place_.fromFirst) *place_.fromFirst += forward ? 1 : -1;
  if (place_.fromLast) *place_.fromLast += forward ? -1 : 1;
  return Landing::Row;
}

DbErr DriverRows::readRecord(DbReadDirection direction, DbHandle bookmark, bool isFirstRead) {
  if (hasNewBuffers_) {
    bindColumns();
    readsBlocks_ = canReadBlocks();
  }
  if (pool_ || readsBlocks_) return readRecordOfBlock(direction, isFirstRead);
  const auto read = [&] {
    const DbErr status =
        std::ranges::any_of(columns_, [](const Column& column) { return !column.clientBuffer.empty(); })
            ? readIntoClientBuffers(direction, bookmark, isFirstRead)
            : dbDll_->DbReadRecord(rowset_.get(), direction, bookmark, isFirstRead, &readError_);
    return status == DbErr_NoError ? readWantedValues() : status;
  };
  if (!dbDll_->needsDriverThread()) return read();
  // One change of threads for the record with its values.
  DbErr status = DbErr_NoError;
  HRESULT result = S_OK;
  const DbErr marshalled = dbDll_->MarshalCallback(
      [&] {
        status = read();
        return S_OK;
      },
      result);
  // A failed change of threads counts first, since status is still DbErr_NoError if the callback
  // hasn't run.
  return marshalled != DbErr_NoError ? marshalled : status;
}

std::size_t DriverRows::rowsAtHand() const {
  // Counts the rows not yet given out in both buffers: with 3 columns, 12 values of which 6 are
  // used, and 9 ahead, it is (12 - 6 + 9) / 3 = 5. There must be at least one column.
  return (block_.values.size() - block_.next + block_.ahead.size()) / columns_.size();
}

DbErr DriverRows::readRecordOfBlock(DbReadDirection direction, bool isFirstRead) {
  // Rows from readAhead come next in order, before the driver is asked for more.
  if (block_.next == block_.values.size() && !block_.ahead.empty()) {
    block_.values = std::exchange(block_.ahead, {});
    block_.next = 0;
  }
  if (block_.next == block_.values.size() && block_.status == DbErr_NoError) readBlock(direction, isFirstRead);
  // The end or an error that came with a block shows after its last record, and just once: the
  // status is then reset.
  if (block_.next == block_.values.size()) return std::exchange(block_.status, DbErr_NoError);
  record_ = std::span(block_.values).subspan(block_.next, columns_.size());
  block_.next += columns_.size();
  return DbErr_NoError;
}

void DriverRows::readBlock(DbReadDirection direction, bool isFirstRead) {
  constexpr std::size_t largestBlock = 64;
  constexpr auto timeForBlock = std::chrono::milliseconds(50);  // which the host waits for one record
  block_.next = 0;
  block_.values.clear();
  if (pool_) {
    DbRecordPool::Batch batch = pool_->next();
    block_.values = std::move(batch.values);
    block_.status = batch.status;
    readError_ = std::move(batch.error);
    return;
  }
  block_.status = dbDll_->readRecords(rowset_.get(), direction, isFirstRead, boundColumns_, block_.size, block_.values,
                                      &readError_, endOf(timeForBlock));
  constexpr std::size_t mostBytes = 1 << 20;  // where texts are long
  // Blocks grow fourfold, for example from 4 to 16 to 64 records, and stay at 64. When the values
  // just read take more than 1 MiB, the next block is a single record.
  block_.size = bytesOf(block_.values) > mostBytes ? 1 : std::min(4 * block_.size, largestBlock);
}

std::size_t DriverRows::readRows(std::span<const std::size_t> columns, std::size_t maximum,
                                 std::vector<Variant>& values) {
  const std::size_t atHand = readsBlocks_ ? std::min(rowsAtHand(), maximum) : maximum;
  const std::size_t first = RowSource::readRows(columns, atHand, values);
  if (first == maximum || !readsBlocks_) return first;
  // The end, or a failure, that the block has read already.
  if (block_.status != DbErr_NoError || place_.fromLast == 0)
    return first + RowSource::readRows(columns, maximum - first, values);

  forgetValues();
  // Just the wanted columns are read from here on, straight into the caller's values and past the
  // block.
  std::vector<DbDll::BoundColumn> bound;
  for (const std::size_t column : columns) bound.push_back(columns_[column].bound());
  const std::size_t known = values.size();
  const DbErr status =
      dbDll_->readRecords(rowset_.get(), DbRead_Next, false, bound, maximum - first, values, &readError_);
  if (status == DbErr_NoMoreRecords) place_ = behindLast;
  else if (status != DbErr_NoError) failRead(status);
  // 120 new values in 4 columns are 30 rows, so columns mustn't be empty.
  const std::size_t count = (values.size() - known) / columns.size();
  if (place_.fromFirst) *place_.fromFirst += static_cast<std::int64_t>(count);
  return first + count;
}

// The records that are at hand stay where they are, since columns refer to their values.
RowsAhead DriverRows::readAhead(std::span<const std::size_t> columns, std::size_t maximum,
                                std::chrono::duration<double> time, std::vector<Variant>& values) {
  if (!readsBlocks_ || place_.fromLast == 0) return {};
  constexpr std::size_t mostBytes = 32 << 20;
  // Smaller portions where values may be long, so that the check of their size comes round more
  // often.
  const std::size_t rowsAtOnce = std::ranges::any_of(columns_, &Column::mayBeLong) ? 64 : 8192;
  const auto deadline = endOf(time);
  while (rowsAtHand() < maximum && block_.status == DbErr_NoError && std::chrono::steady_clock::now() < deadline) {
    // After the first `rowsAtOnce` rows, read on only while the buffer stays below `mostBytes`.
    if (rowsAtHand() >= rowsAtOnce && bytesOf(block_.ahead) > mostBytes) break;
    // An end or error stays in block_.status until the rows before it are given out; it isn't
    // thrown here.
    block_.status =
        dbDll_->readRecords(rowset_.get(), DbRead_Next, false, boundColumns_,
                            std::min(maximum - rowsAtHand(), rowsAtOnce), block_.ahead, &readError_, deadline);
  }
  const std::size_t count = std::min(rowsAtHand(), maximum);
  std::span<const Variant> rest = std::span(block_.values).subspan(block_.next);
  for (std::size_t row = 0; row < count; ++row) {
    // With 2 rows left in the block, 5 ahead and a maximum of 4, two come from each.
    if (rest.empty()) rest = block_.ahead;
    for (const std::size_t column : columns) values.push_back(rest[columns_[column].place]);
    rest = rest.subspan(columns_.size());
  }
  // The second value is true when time or memory ran out before the maximum, an end or an error
  // was reached.
  return {count, count < maximum && block_.status == DbErr_NoError};
}

void DriverRows::forgetValues() {
  // The span points into block_.values, so it must be dropped before that buffer is filled again.
  record_ = {};
  for (Column& column : columns_) column.value.reset();
  currentBookmark_.reset();
}

// ---- Bookmarks and counts ----

std::int32_t DriverRows::bookmark() {
  // Asking twice on one row gives the same number and keeps one handle.
  if (currentBookmark_) return *currentBookmark_;
  prepareReading();
  Owned<DbErrorInfo> error;
  DbHandle handle = 0;
  const DbErr status = dbDll_->DbGetBookmark(rowset_.get(), handle, &error);
  if (status != DbErr_NoError) fail(status, error);
  currentBookmark_ = firstBookmark_ + static_cast<std::int32_t>(bookmarks_.size());
  bookmarks_.push_back(handle);
  return *currentBookmark_;
}

Landing DriverRows::moveToBookmark(std::int32_t bookmark) {
  // Widened before the subtraction, so no number from a host can overflow it.
  const std::int64_t place = std::int64_t{bookmark} - firstBookmark_;
  if (place < 0 || place >= std::ssize(bookmarks_)) throw QEException(ReportError(session(), E_INVALIDARG));
  if (bookmark == currentBookmark_ && !hasNewBuffers_) return Landing::SameRow;
  prepareReading();
  forgetValues();
  // How far a bookmarked row is from either end isn't known, so the counts are dropped.
  place_ = {};
  const DbErr status = readRecord(DbRead_Bookmark, bookmarks_[static_cast<std::size_t>(place)], false);
  if (status != DbErr_NoError) failRead(status);
  currentBookmark_ = bookmark;
  return Landing::Row;
}

void DriverRows::freeBookmarks() {
  for (const DbHandle bookmark : bookmarks_) dbDll_->DbFreeBookmark(bookmark);
  // Numbers aren't used twice: with firstBookmark_ at 1 and 3 bookmarks it becomes 4, and
  // moveToBookmark then refuses the old 1 to 3 as out of range.
  firstBookmark_ += static_cast<std::int32_t>(bookmarks_.size());
  bookmarks_.clear();
  currentBookmark_.reset();
}

std::int32_t DriverRows::rowCount() {
  if (state() != QERowsetOpen) throw QEException(E_FAIL, message::rowsetIsClosed);
  std::uint32_t count = 0;
  if (!rowset_ || dbDll_->DbGetNRecords(rowset_.get(), count) != DbErr_NoError) return 0;
  // A count that doesn't fit turns negative and becomes 0: 0xFFFFFFFF is -1 as a signed number.
  return std::max(static_cast<std::int32_t>(count), 0);
}

ComPtr<IQEParameterValues> DriverRows::parameterOutputValues() {
  if (state() != QERowsetOpen) throw QEException(E_FAIL, message::rowsetIsClosed);
  if (!query_.parameterValues || !execution_) return nullptr;
  const auto values = make<CQEParameterValues>(connection_->sessionLink());
  for (std::size_t i = 0; i < execution_->output.size(); ++i) {
    ComPtr<IQEParameter> parameter;
    if (FAILED(query_.parameterValues->GetNthParameter(static_cast<std::int32_t>(i), parameter.put()))) continue;
    if (!isOutput(ask(parameter.get(), &IQEParameter::get_direction, QEUnknownParameterDirection))) continue;
    const DbValue* const value = execution_->output[i];
    // An output parameter for which the driver gave no value is still listed, with an empty one.
    const Variant output = value ? DriverValueToVariant(*value, session()) : Variant();
    values->addObject(make<CQEParameterValue>(values->sessionLink(), parameter.get(), output).get());
  }
  return values;
}

}  // namespace tv
