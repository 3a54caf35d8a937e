/*
 * Runs a prepared query through a database driver, or takes over a rowset that is already open,
 * and moves through its rows. open() prepares the command, executes it and binds the columns; a
 * driver that is still executing leaves the state at opening, and state() polls it by calling
 * open() again. Moves go through step(), or through restart() when an end can't be reached from
 * the current place, and read() then hands out single values. place_ counts rows from either end:
 * 0 is just outside that end, 1 is its outermost row, and no value means unknown. Bindings,
 * bookmarks and the record pool depend on the rowset, so release() must come before it is closed.
 */
#include "rowset/driver_rows.h"

#include <algorithm>
#include <cstring>

#include "core/connection_properties.h"
#include "core/driver_values.h"
#include "core/getters.h"
#include "core/logging.h"
#include "core/messages.h"
#include "core/value_conversion.h"
#include "criteria/cqe_range_info_node.h"
#include "rowset/cqe_client_binding_info.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/driver_names.h"

namespace tv {
namespace {

constexpr std::uint32_t fetchValuesSequentially = 236;
// The one driver that wants to know the host's buffers before it runs a query.
constexpr std::u16string_view queryDriver = u"tvdb_query.dll";

// Drivers repeat names; "Amount(2)" asks for the second field named Amount.
void setFieldName(DbBindInfo& info, std::u16string_view name) {
  // "Amount(2)" has 9 characters, so the digit is at 7 and the parentheses at 6 and 8: the
  // occurrence becomes 2 and the name "Amount". "(2)" alone and "Amount(12)" don't match and stay
  // whole.
  const std::size_t size = name.size();
  if (size > 3 && name[size - 1] == u')' && name[size - 3] == u'(' && name[size - 2] >= u'1' &&
      name[size - 2] <= u'9') {
    info.occurrence = name[size - 2] - u'0';
    name.remove_suffix(3);
  }
  SetDbBindInfoFieldName(info, name);
}

// A buffer without an address or a positive size leaves info without one, which bindColumn() later
// takes as a column without a host's buffer.
void setClientBuffer(DbBindInfo& info, const ClientBuffer& buffer) {
  if (buffer.location == 0 || buffer.size <= 0) return;
  info.clientBuffer = reinterpret_cast<void*>(buffer.location);
  info.clientBufferSize = static_cast<std::uint32_t>(buffer.size);
  info.clientBufferType = buffer.type;
}

// A driver's own name for a nameless field, which it doesn't know itself.
bool isNameOfEngine(std::u16string_view name) { return name.size() == 8 && name.starts_with(u"Expr1"); }

// Checks nothing itself. It relies on bindColumn(), which keeps a buffer for a column only after
// setClientBuffer() has found an address and a positive size.
std::span<std::byte> memoryOf(const CQEClientBindingInfo& binding) {
  return {reinterpret_cast<std::byte*>(binding.buffer().location), static_cast<std::size_t>(binding.buffer().size)};
}

bool isOutput(QEParameterDirectionEnum direction) {
  return direction == QEOutputParameter || direction == QEInputOutputParameter || direction == QEReturnValueParameter;
}

}  // namespace

// A query on tables starts with canRewind_ off, so a return to its first row runs it again.
// Without required fields the columns stay empty here, and describeColumns() fills them once there
// is a rowset.
DriverRows::DriverRows(ComPtr<CQEConnection> connection, PreparedQuery query, bool forSchemaOnly)
    : connection_(std::move(connection)),
      dbDll_(connection_->dbDll()),
      query_(std::move(query)),
      fetchesSequentially_(ReadBoolConnectionPropertyById(connection_.get(), fetchValuesSequentially)),
      forSchemaOnly_(forSchemaOnly),
      canRewind_(query_.type != QueryType_Tables) {
  if (!dbDll_) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
  for (const auto& field : query_.fields)
    columns_.push_back({.name = ask(field.get(), &IQEField::get_Name),
                        .fullName = ask(field.get(), &IQEField::get_FullName),
                        .type = ask(field.get(), &IQEField::get_DataType, QEUnknownValue),
                        .size = ask(field.get(), &IQEField::get_FieldSize)});
}

// The rowset is already open and stands before its first row. There is no query behind it that
// could be run again, so restart() can only rewind it.
DriverRows::DriverRows(ComPtr<CQEConnection> connection, RowsetHandle rowset)
    : connection_(std::move(connection)),
      dbDll_(connection_->dbDll()),
      fetchesSequentially_(ReadBoolConnectionPropertyById(connection_.get(), fetchValuesSequentially)),
      isAttached_(true),
      state_(QERowsetOpen),
      rowset_(std::move(rowset)),
      canRewind_(true),
      place_{.fromFirst = 0, .fromLast = {}} {
  describeColumns();
}

// The body runs before the members are destroyed, so bindings and bookmarks are freed while the
// rowset still exists.
DriverRows::~DriverRows() { release(); }

// Doesn't return. Callers that have something to tell the listener or to tidy up must do so first.
void DriverRows::fail(DbErr status, const Owned<DbErrorInfo>& error) const {
  throw QEException(ReportDriverError(session(), status, error));
}

// Records that are read ahead are gone once they are seen, and no driver can write them to a host's buffer.
bool DriverRows::readsAhead() const {
  // Before the columns are bound this foretells what startReadingAhead() will do; afterwards only
  // the pool itself counts.
  return pool_ || (!isBound_ && dbDll_->useRecordPooling() && !forSchemaOnly_ && clientBuffers_.empty());
}

// ---- Opening ----

QERowsetStateEnum DriverRows::state() {
  // Not a mere getter: while the query is opening, it asks the driver again, and so may finish the
  // opening, call the listener or throw.
  if (state_ == QERowsetOpening) open();
  return state_;
}

void DriverRows::open() {
  // When a query that is still executing is polled, the command text and criteria of the first
  // call must stay as they are, so they aren't prepared again.
  if (state_ != QERowsetOpening) prepareExecution();
  Owned<DbErrorInfo> error;
  const DbErr status = execute(error);
  if (status == DbErr_StillExecuting) {
    // execute() has kept the driver's handle in rowset_, and the next call passes it back to go on
    // with the same query.
    state_ = QERowsetOpening;
    return;
  }
  // Set before anything below can throw, so a failed opening is left closed and isn't polled again
  // by state().
  state_ = QERowsetClosed;
  if (status != DbErr_NoError) {
    rowset_ = {};
    if (listener_) listener_->openComplete(QEEventStatus_Error);
    fail(status, error);
  }
  try {
    describeColumns();
    // With only the columns wanted, nothing is bound. step() notices that through isBound_ and
    // calls takeBack() when rows are read after all.
    if (forSchemaOnly_) {
      keepForNextUser();
    } else {
      bindColumns();
      startReadingAhead();
    }
  } catch (...) {
    // The bindings and the pool were made on this rowset, so they go before its handle does.
    release();
    rowset_ = {};
    if (listener_) listener_->openComplete(QEEventStatus_Error);
    throw;
  }
  place_ = {.fromFirst = 0, .fromLast = {}};
  isEmpty_ = false;
  state_ = QERowsetOpen;
  if (listener_) listener_->openComplete(QEEventStatus_Ok);
}

void DriverRows::prepareExecution() {
  // The handles used below belong to the driver that was there at construction. A connection that
  // has changed drivers or is closed can't run this query.
  if (connection_->dbDll() != dbDll_ || !connection_->isOpenNow())
    throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  // Comes before DbBuildCommand(), which builds the text from the definition and so needs the
  // criteria in it.
  selectRows();
  commandText_ = query_.commandText;
  // A text given by the query is run as it is. Without one, the query must have a definition to
  // build it from.
  if (!commandText_.empty()) return;
  if (!query_.usesDefinition()) throw QEException(session() ? ReportError(session(), E_INVALIDARG) : E_INVALIDARG);
  Owned<DbErrorInfo> error;
  const DbErr status =
      dbDll_->DbBuildCommand(connection_->logonHandle(), query_.definition.get(),
                             &query_.options->read(!parentLink_.hasParent), false, commandText_, &error);
  // A driver that doesn't build commands is no failure, since execute() hands it the definition as
  // well.
  if (status != DbErr_NoError && status != DbErr_NotImplemented) fail(status, error);
}

// The parent's row comes first.
void DriverRows::selectRows() {
  // Set ahead of the return below, so that the options are right for queries without a definition,
  // too.
  query_.options->usesParentLinkCriteria = parentLink_.criteria != nullptr;
  if (!query_.usesDefinition()) return;
  // With at most one of the two there is nothing to join: that one is selected, or null for all
  // rows when both are missing.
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
  // A rowset that another user opened for its columns only, by the same text, is taken over
  // instead of running the command twice. extract() removes it from the map, so no second user
  // gets it. A poll skips this, as it has its own query under way.
  if (query_.type == QueryType_CommandText && state_ != QERowsetOpening) {
    if (auto unread = connection_->unreadRowsets().extract(commandText_)) {
      rowset_ = std::move(unread.mapped());
      return DbErr_NoError;
    }
  }
  std::vector<Owned<DbBindInfo>> bindings;
  if (IsSameDllFile(*dbDll_, queryDriver)) {
    for (const auto& buffer : clientBuffers_) {
      Owned<DbBindInfo>& binding = bindings.emplace_back();
      setFieldName(*binding, buffer->buffer().fieldName);
      setClientBuffer(*binding, buffer->buffer());
    }
  }
  // The driver takes plain structs, while bindings keeps their owners alive until the call is
  // over.
  std::vector<DbBindInfo> records;
  for (Owned<DbBindInfo>& binding : bindings) records.push_back(*binding);

  const std::int32_t parameterCount = ask(query_.parameterValues.get(), &IQEParameterValues::get_Count);
  std::vector<DbValue*> output(static_cast<std::size_t>(parameterCount));
  // Goes in as the handle of the query being polled, or as whatever rowset_ holds, and comes back
  // as the driver leaves it.
  DbHandle handle = rowset_.get();
  const DbErr status = dbDll_->DbExecuteQuery(connection_->logonHandle(), query_.type, query_.definition.get(),
                                              &query_.options->read(!parentLink_.hasParent), commandText_, records,
                                              handle, output.empty() ? nullptr : output.data(), &error);
  parameterOutput_.clear();
  // Takes ownership of the driver's values. A parameter without output gets a blank entry, so that
  // entry i still belongs to parameter i in parameterOutputValues().
  for (DbValue* value : output) parameterOutput_.push_back(value ? Owned<DbValue>::take(value) : Owned<DbValue>());
  const bool isDone = status != DbErr_StillExecuting;
  // An unchanged handle already has its owner, and wrapping it again would close it twice. When
  // the query has failed, rowset_ is emptied instead of taking the new handle.
  if (handle != rowset_.get())
    rowset_ = isDone && status != DbErr_NoError ? RowsetHandle() : RowsetHandle(dbDll_, handle);
  return status;
}

// Leaves the rowset on the connection under its command text, where execute() finds it. For other
// kinds of query, or a driver that can handle parameterized commands, it stays here and takeBack()
// binds it directly.
void DriverRows::keepForNextUser() {
  if (query_.type != QueryType_CommandText ||
      ReadBoolConnectionPropertyById(connection_.get(), capability::canHandleParameterizedCommand))
    return;
  connection_->unreadRowsets().insert_or_assign(commandText_, std::move(rowset_));
  rowset_ = {};
}

// A rowset that was opened for its columns is read after all.
void DriverRows::takeBack() {
  // Cleared first, because open() would otherwise stop at the columns and give the rowset away
  // once more.
  forSchemaOnly_ = false;
  // Without a rowset here, keepForNextUser() has handed it over. open() then gets it back from the
  // connection, or runs the query again if somebody else took it.
  if (rowset_) {
    bindColumns();
    startReadingAhead();
  } else {
    open();
  }
}

// ---- Closing ----

// Everything but the driver's rowset itself.
void DriverRows::release() {
  // The pool was created with the columns' bindings, so it goes before they are freed.
  pool_.reset();
  freeBookmarks();
  for (Column& column : columns_) {
    // Leaves 0 behind, so that a second release(), such as the destructor's after a close, frees
    // nothing twice.
    if (column.binding) dbDll_->DbFreeFieldBinding(std::exchange(column.binding, 0));
    column.clientBuffer.reset();
  }
  isBound_ = false;
  forgetValues();
  place_ = {};
}

// Returns the driver's status instead of throwing. The state is closed even if the driver reports
// an error.
DbErr DriverRows::closeRowset(Owned<DbErrorInfo>& error) {
  release();
  const DbErr status = rowset_.close(&error);
  state_ = QERowsetClosed;
  return status;
}

void DriverRows::close() {
  if (state_ == QERowsetClosed) return;
  // A query that is still executing has no rows to close. The listener then hears of a canceled
  // opening and gets no closing events.
  if (state_ == QERowsetOpening) {
    cancel();
    return;
  }
  if (listener_) listener_->willClose();
  Owned<DbErrorInfo> error;
  const DbErr status = closeRowset(error);
  // The listener learns the outcome before a failure is thrown, and by then the state is already
  // closed.
  if (listener_) listener_->closed(status == DbErr_NoError ? QEEventStatus_Ok : QEEventStatus_Error);
  if (status != DbErr_NoError) fail(status, error);
}

bool DriverRows::cancel() {
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbCancelQuery(connection_->logonHandle(), rowset_.get(), &error);
  // If the driver refuses to cancel, nothing has been released and the query is still opening.
  if (status != DbErr_NoError) fail(status, error);
  closeRowset(error);
  if (listener_) listener_->openComplete(QEEventStatus_Canceled);
  return true;
}

// Leaves both distances unknown, so a move to either end starts over instead of trusting an old
// count.
void DriverRows::invalidate() {
  forgetValues();
  place_ = {};
  isEmpty_ = false;
}

// ---- Columns ----

// A command's columns are those that the driver tells of.
void DriverRows::describeColumns() {
  // Columns are described once. When the query is run again, they keep their positions and the
  // record of which ones the host reads.
  if (!columns_.empty()) return;
  std::vector<Owned<DbFieldInfo>> fields;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbFetchRowsetFields(rowset_.get(), fields, &error);
  if (status != DbErr_NoError) fail(status, error);
  // Nameless fields get names first, so that these are made unique along with the others.
  // bindColumn() finds a command's fields by name.
  NameUnnamedDriverFields(fields);
  MakeDriverFieldNamesUnique(fields);
  for (const auto& field : fields) {
    const FieldDescription& described = ownFields_.emplace_back(describe(*field));
    columns_.push_back({.name = described.name, .type = described.type, .size = described.size});
  }
}

ColumnFields DriverRows::columnFields() {
  if (!query_.fields.empty()) return query_.fields;
  return ownFields_;
}

// Turns a position in the driver's order into an index of columns_. With a reading order of {2, 0,
// 1}, position 0 is column 2, which is bound with ordinal 1. Arrays exchanged with the driver or
// the pool use the driver's order, while read() takes the index itself.
std::size_t DriverRows::columnAt(std::size_t readingPosition) const {
  return query_.readingOrder.empty() ? readingPosition : query_.readingOrder[readingPosition];
}

void DriverRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  if (buffers == clientBuffers_) return;
  clientBuffers_ = std::move(buffers);
  // From here on nothing is written to the buffers that were given before.
  if (!isBound_ || pool_) return;
  // Freed bindings make the next step() go through takeBack(), which binds the columns anew with
  // the new buffers. The place in the rowset is kept.
  for (Column& column : columns_)
    if (column.binding) dbDll_->DbFreeFieldBinding(std::exchange(column.binding, 0));
  isBound_ = false;
}

bool DriverRows::usesClientBuffer(std::size_t column) const { return columns_[column].clientBuffer != nullptr; }

void DriverRows::bindColumns() {
  for (std::size_t i = 0; i < columns_.size(); ++i)
    bindColumn(columns_[columnAt(i)], static_cast<std::uint32_t>(i + 1));
  isBound_ = true;
}

void DriverRows::bindColumn(Column& column, std::uint32_t ordinal) {
  Owned<DbBindInfo> info;
  info->fieldOrdinal = ordinal;
  // Fields of a query on tables are bound by their place in the reading order, counted from 1.
  // Others are bound by name, with ordinal 0.
  if (query_.type != QueryType_Tables) {
    info->fieldOrdinal = 0;
    setFieldName(*info, column.name);
  }
  column.clientBuffer.reset();
  // A column without a full name, say "Amount", matches buffers for "Amount" and "Orders.Amount"
  // alike. One with a full name needs exactly that name.
  const auto matches = [&](const ComPtr<CQEClientBindingInfo>& buffer) {
    const std::u16string& name = buffer->buffer().fieldName;
    return column.fullName.empty() ? name.ends_with(u"." + column.name) || name == column.name
                                   : name == column.fullName;
  };
  const auto buffer = std::ranges::find_if(clientBuffers_, matches);
  if (buffer != clientBuffers_.end()) setClientBuffer(*info, (*buffer)->buffer());

  Owned<DbErrorInfo> error;
  bool usesBuffer = false;
  DbErr status = dbDll_->DbBindToField(rowset_.get(), *info, usesBuffer, column.binding, &error);
  // A name such as "Expr1000" may be unknown to the driver, so the field is tried once more by its
  // ordinal, with the same buffer.
  if (status != DbErr_NoError && info->fieldName && isNameOfEngine(column.name)) {
    Owned<DbBindInfo> byOrdinal;
    byOrdinal->fieldOrdinal = ordinal;
    byOrdinal->clientBuffer = info->clientBuffer;
    byOrdinal->clientBufferSize = info->clientBufferSize;
    byOrdinal->clientBufferType = info->clientBufferType;
    status = dbDll_->DbBindToField(rowset_.get(), *byOrdinal, usesBuffer, column.binding, &error);
  }
  if (status != DbErr_NoError) fail(status, error);
  // The driver may decline the buffer. Only if it accepted one are values looked for there, and a
  // buffer set in info also proves that the search found an entry to keep.
  if (usesBuffer && info->clientBuffer) column.clientBuffer = *buffer;
  if (!clientBuffers_.empty())
    logRuntimeInfo(10, u"bindToField succeeded: " + (column.fullName.empty() ? column.name : column.fullName) +
                           (usesBuffer ? u" is" : u" is not") + u" using client buffer");
}

// Needs the columns bound, and passes them in reading order; readRecordAhead() relies on the same
// order to put the values back.
void DriverRows::startReadingAhead() {
  if (!dbDll_->useRecordPooling() || !clientBuffers_.empty()) return;
  std::vector<DbDll::BoundColumn> bound;
  for (std::size_t i = 0; i < columns_.size(); ++i) bound.push_back(columns_[columnAt(i)].bound());
  const DbErr status = dbDll_->createRecordPool(rowset_.get(), std::move(bound), pool_);
  if (status != DbErr_NoError) fail(status);
}

// ---- Rows ----

RowConditions DriverRows::conditions() {
  // Without conditions the caller has nothing left to test.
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
  // A reference on purpose: state() in the next line may finish opening the query and thereby
  // change place_.
  const std::optional<std::int64_t>& place = toFirst ? place_.fromFirst : place_.fromLast;
  if (state() == QERowsetOpening) return Landing::Pending;
  if (isEmpty_) return Landing::NoRow;
  if (place == 1) return Landing::SameRow;
  // At 0 in an open rowset the wanted row is one step away. Any other place, including an unknown
  // one, needs a restart first.
  if (place != 0 || state_ != QERowsetOpen) {
    const Landing landing = restart(end);
    if (landing != Landing::Row) return landing;
  }
  return forSchemaOnly_ ? Landing::Pending : step(toFirst);
}

// Back to an end of the driver's rowset if it can, else by running the query again. Row: the move can go on.
Landing DriverRows::restart(RowMove end) {
  const bool toFirst = end == RowMove::First;
  forgetValues();
  if (rowset_ && canRewind_ && !pool_) {
    // The parent's row may have changed since the last run, so the criteria are put together
    // afresh and given to the open rowset as its filter.
    selectRows();
    const DbRangeInfoNode* filter = query_.usesDefinition() ? query_.definition->recordSelection : nullptr;
    dbDll_->DbUpdateFilter(rowset_.get(), filter);
    Owned<DbErrorInfo> error;
    const DbErr status = dbDll_->DbReadRecord(rowset_.get(), toFirst ? DbRead_First : DbRead_Last, 0, false, &error);
    // This read only shows whether the driver can get there. The place stays outside the end, and
    // step() then reads the same row again with its values.
    place_ = toFirst ? Place{.fromFirst = 0, .fromLast = {}} : Place{.fromFirst = {}, .fromLast = 0};
    if (status == DbErr_NoError) return Landing::Row;
    if (status == DbErr_NoMoreRecords) {
      isEmpty_ = true;
      return Landing::NoRow;
    }
    // A driver that can't go back isn't asked again; this and later restarts run the query
    // instead.
    if (status != DbErr_CannotGoBack) fail(status, error);
    canRewind_ = false;
  }
  // Running the query again leads to its first row only, and an attached rowset has no query to
  // run.
  if (!toFirst || isAttached_) throw QEException(ReportError(session(), E_FAIL));
  if (state_ == QERowsetOpen) close();
  open();
  return state_ == QERowsetOpening ? Landing::Pending : Landing::Row;
}

Landing DriverRows::step(bool forward) {
  // Already past the end in this direction, so the driver isn't asked.
  if ((forward ? place_.fromLast : place_.fromFirst) == 0) return Landing::NoRow;
  if (!isBound_) takeBack();
  forgetValues();
  // Worked out after takeBack(), which may have opened the query again and put the place before
  // the first row.
  const bool fromOutside = (forward ? place_.fromFirst : place_.fromLast) == 0;
  const DbReadDirection direction =
      forward ? (fromOutside ? DbRead_First : DbRead_Next) : (fromOutside ? DbRead_Last : DbRead_Previous);
  Owned<DbErrorInfo> error;
  const DbErr status = readRecord(direction, 0, forward && fromOutside, error);
  if (status == DbErr_NoMoreRecords) {
    // Only a step in from outside that finds nothing proves that there are no rows. Running off
    // the end from a row doesn't.
    isEmpty_ = fromOutside;
    place_ = forward ? Place{.fromFirst = {}, .fromLast = 0} : Place{.fromFirst = 0, .fromLast = {}};
    return Landing::NoRow;
  }
  if (status != DbErr_NoError) fail(status, error);
  // Only known distances change. With three rows, going forward counts fromFirst from 0 to 3; the
  // next step finds no row and leaves fromLast at 0. Two steps back then make it 1 and 2, with
  // fromFirst unknown.
  if (place_.fromFirst) *place_.fromFirst += forward ? 1 : -1;
  if (place_.fromLast) *place_.fromLast += forward ? -1 : 1;
  return Landing::Row;
}

DbErr DriverRows::readRecord(DbReadDirection direction, DbHandle bookmark, bool isFirstRead,
                             Owned<DbErrorInfo>& error) {
  // The pool hands out its own next record, so the direction and the bookmark have no effect with
  // it.
  if (pool_) return readRecordAhead(error);
  const auto read = [&] {
    const DbErr status =
        std::ranges::any_of(columns_, [](const Column& column) { return column.clientBuffer != nullptr; })
            ? readIntoClientBuffers(direction, bookmark, isFirstRead, error)
            : dbDll_->DbReadRecord(rowset_.get(), direction, bookmark, isFirstRead, &error);
    return status == DbErr_NoError ? readWantedValues(error) : status;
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
  // If the callback couldn't be passed to the driver's thread, status tells nothing about the
  // record, so that failure takes precedence.
  return marshalled != DbErr_NoError ? marshalled : status;
}

DbErr DriverRows::readRecordAhead(Owned<DbErrorInfo>& error) {
  DbRecordPool::Record& record = pool_->getReadRecord();
  if (record.status != DbErr_NoError) {
    error = record.error;
    return record.status;
  }
  // Guards the loop below, which takes one value for each column.
  if (record.values.size() != columns_.size()) return DbErr_Unexpected;
  for (std::size_t i = 0; i < columns_.size(); ++i) columns_[columnAt(i)].value = std::move(record.values[i]);
  return DbErr_NoError;
}

DbErr DriverRows::readIntoClientBuffers(DbReadDirection direction, DbHandle bookmark, bool isFirstRead,
                                        Owned<DbErrorInfo>& error) {
  const std::size_t count = columns_.size();
  BufferedRead& row = bufferedRead_;
  row.bindings.resize(count);
  row.types.resize(count);
  row.sizes.resize(count);
  row.nulls.assign(count, 0);
  row.returnedTypes.assign(count, QEUnknownValue);
  row.valueFlags.assign(count, DbValue_DoNotFreeBuffer);
  for (std::size_t i = 0; i < count; ++i) {
    const Column& column = columns_[columnAt(i)];
    const DbDll::BoundColumn bound = column.bound();
    row.bindings[i] = bound.binding;
    row.types[i] = bound.type;
    row.sizes[i] = bound.size;
    // Cleared before each read, so that nothing of the row before remains behind a shorter value.
    if (column.clientBuffer) std::ranges::fill(memoryOf(*column.clientBuffer), std::byte{});
  }
  const DbErr status = dbDll_->DbReadRecordEx(
      rowset_.get(), direction, bookmark, isFirstRead, row.bindings.data(), row.types.data(), row.sizes.data(),
      static_cast<std::uint32_t>(count), row.nulls.data(), row.returnedTypes.data(), row.valueFlags.data(), &error);
  for (std::size_t i = 0; i < count; ++i) {
    Column& column = columns_[columnAt(i)];
    // After a failed read all columns count as null, so readClientBuffer() doesn't decode what may
    // be half written.
    column.isNull = status != DbErr_NoError || row.nulls[i] != 0;
    column.returnedType = row.returnedTypes[i];
  }
  return status;
}

// What the driver wrote there, read no further than the buffer goes.
void DriverRows::readClientBuffer(const Column& column, Variant& value) const {
  if (column.isNull) return;
  const std::span<const std::byte> memory = memoryOf(*column.clientBuffer);
  // Eight zero bytes follow the copy. They end a text that fills its buffer, and they keep the
  // 8-byte read below within the copy even for a 4-byte buffer.
  std::vector<std::byte> copy(memory.size() + sizeof(std::uint64_t));
  std::ranges::copy(memory, copy.begin());
  const DbErr status = DbBufferToVariant(copy.data(), column.returnedType, value);
  if (status != DbErr_NoError) fail(status);
  // Numbers and currency arrive as a double of a hundred times the value: 1234.0 stands for 12.34.
  if (column.returnedType == QENumberValue || column.returnedType == QECurrencyValue) {
    double hundredfold = 0;
    std::memcpy(&hundredfold, copy.data(), sizeof hundredfold);
    value = Variant(hundredfold / 100);
  }
}

// A driver with a thread of its own is asked at once for all that the host reads of each row.
DbErr DriverRows::readWantedValues(Owned<DbErrorInfo>& error) {
  // A thread-safe driver that needn't be read in sequence is asked for single values later, by
  // read().
  if (!fetchesSequentially_ && dbDll_->getIsThreadSafe()) return DbErr_NoError;
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    Column& column = columns_[columnAt(i)];
    // wasRequested is set by read(), so the first row's values are fetched one by one and those of
    // later rows together with the record.
    if (column.clientBuffer || !(fetchesSequentially_ || column.wasRequested)) continue;
    const DbErr status = dbDll_->readColumn(rowset_.get(), column.bound(), column.value.emplace(), &error);
    if (status != DbErr_NoError) return status;
  }
  return DbErr_NoError;
}

void DriverRows::read(std::size_t position, Variant& value) {
  Column& column = columns_[position];
  column.wasRequested = true;
  if (column.clientBuffer) return readClientBuffer(column, value);
  // A value fetched ahead is moved out and given once. A second read of the column on the same row
  // goes to the driver.
  if (column.value) {
    value = std::move(*column.value);
    column.value.reset();
    return;
  }
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->readColumn(rowset_.get(), column.bound(), value, &error);
  if (status != DbErr_NoError) fail(status, error);
}

// Must run before the driver changes rows, since both the values and the bookmark belong to the
// row being left.
void DriverRows::forgetValues() {
  for (Column& column : columns_) column.value.reset();
  currentBookmark_.reset();
}

// ---- Bookmarks and counts ----

std::int32_t DriverRows::bookmark() {
  if (currentBookmark_) return *currentBookmark_;
  Owned<DbErrorInfo> error;
  DbHandle handle = 0;
  const DbErr status = dbDll_->DbGetBookmark(rowset_.get(), handle, &error);
  if (status != DbErr_NoError) fail(status, error);
  // Hosts get the index of the handle, not the handle. It is valid until freeBookmarks() empties
  // the list.
  bookmarks_.push_back(handle);
  currentBookmark_ = static_cast<std::int32_t>(bookmarks_.size() - 1);
  return *currentBookmark_;
}

Landing DriverRows::moveToBookmark(std::int32_t bookmark) {
  if (bookmark < 0 || static_cast<std::size_t>(bookmark) >= bookmarks_.size())
    throw QEException(ReportError(session(), E_INVALIDARG));
  if (bookmark == currentBookmark_) return Landing::SameRow;
  forgetValues();
  Owned<DbErrorInfo> error;
  const DbErr status = readRecord(DbRead_Bookmark, bookmarks_[static_cast<std::size_t>(bookmark)], false, error);
  if (status != DbErr_NoError) fail(status, error);
  // A bookmark doesn't tell how far its row is from either end.
  place_ = {};
  currentBookmark_ = bookmark;
  return Landing::Row;
}

void DriverRows::freeBookmarks() {
  for (const DbHandle bookmark : bookmarks_) dbDll_->DbFreeBookmark(bookmark);
  bookmarks_.clear();
  currentBookmark_.reset();
}

std::int32_t DriverRows::rowCount() {
  std::uint32_t count = 0;
  if (!rowset_ || dbDll_->DbGetNRecords(rowset_.get(), count) != DbErr_NoError) return 0;
  // A count beyond the signed range turns negative in the cast and is given as 0, the same answer
  // as for an unknown count.
  return std::max(static_cast<std::int32_t>(count), 0);
}

ComPtr<IQEParameterValues> DriverRows::parameterOutputValues() {
  if (state() != QERowsetOpen) throw QEException(E_FAIL, message::rowsetIsClosed);
  if (!query_.parameterValues) return nullptr;
  const auto values = make<CQEParameterValues>(connection_->sessionLink());
  for (std::size_t i = 0; i < parameterOutput_.size(); ++i) {
    ComPtr<IQEParameter> parameter;
    if (FAILED(query_.parameterValues->GetNthParameter(static_cast<std::int32_t>(i), parameter.put()))) continue;
    // Parameters for input only are left out, as are those that can't be fetched.
    if (!isOutput(ask(parameter.get(), &IQEParameter::get_direction, QEUnknownParameterDirection))) continue;
    ThrowIfFailed(values->Add(parameter.get(), DriverValueToVariant(*parameterOutput_[i], session())));
  }
  return values;
}

}  // namespace tv
