#include "rowset/surface/cqe_rowset.h"

#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"
#include "rowset/surface/cqe_client_binding_info.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "rowset/surface/cqe_rowsets.h"
#include "rowset/surface/field_value.h"
#include "session/tables/cqe_database_field.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/cqe_table.h"

namespace tv {

namespace {

constexpr std::uint32_t defaultTableName = 183;

bool isForward(QEMoveTypeEnum type) { return type == QEMoveFirst || type == QEMoveNext; }
bool isToAnEnd(QEMoveTypeEnum type) { return type == QEMoveFirst || type == QEMoveLast; }

}  // namespace

CQERowset::CQERowset(SessionLink session, RowsetDescription description, std::unique_ptr<RowSource> source)
    : EngineTreeObject(std::move(session)), description_(std::move(description)), source_(std::move(source)) {
  enableCleanUp();
  source_->listen(*this);
}

CQERowset::~CQERowset() = default;

void CQERowset::cleanUp() {
  self_.reset();
  parent_.reset();
  children_.reset();
  childHierarchies_.clear();
  try {
    callSource([&] { source_->close(); });
  } catch (...) {
    // Nobody is left to be told.
  }
}

// ---- State ----

QERowsetStateEnum CQERowset::state() {
  if (!isSourceTelling_ && RunningCall::isWithin(source_.get())) return state_;
  state_ = QERowsetClosed;
  state_ = callSource([&] { return source_->state(); });
  if (state_ == QERowsetOpen && isPending_ && !isBusy()) goToFirstRow();
  return state_;
}

bool CQERowset::isOpenNow() {
  try {
    return state() == QERowsetOpen;
  } catch (const QEException&) {
    return false;  // an open that failed; it was reported
  }
}

void CQERowset::failAsClosed() { throw QEException(E_FAIL, message::rowsetIsClosed); }

HRESULT CQERowset::get_State(QERowsetStateEnum* state) {
  if (!state) return report(E_POINTER);
  *state = QERowsetClosed;
  return method([&] { *state = this->state(); });
}

HRESULT CQERowset::Cancel() {
  return method([&] {
    requireIdle();
    if (state() == QERowsetClosed) throw QEException(E_FAIL, message::rowsetIsClosed);
    state_ = QERowsetClosed;
    forgetKeptValues();
    if (!callSource([&] { return source_->cancel(); })) return report(E_NOTIMPL);
    if (state() == QERowsetClosed) closeRow();
    return S_OK;
  });
}

HRESULT CQERowset::Close() {
  return method([&] {
    requireIdle();
    if (state() == QERowsetClosed) throw QEException(E_FAIL, message::rowsetIsClosed);
    isPending_ = isEmpty_ = false;
    state_ = QERowsetClosed;
    forgetKeptValues();
    callSource([&] { source_->close(); });
    closeRow();
    if (!children_) return;
    for (const auto& child : itemsOf<IQERowset>(children_.get()))
      if (ask(child.get(), &IQERowset::get_State, QERowsetClosed) != QERowsetClosed) ThrowIfFailed(child->Close());
  });
}

// ---- Moves ----

HRESULT CQERowset::move(QEMoveTypeEnum type) {
  requireIdle();
  return moveIdle(type);
}

HRESULT CQERowset::moveIdle(QEMoveTypeEnum type) {
  if (!isForward(type) && !source_->canScroll()) throw QEException(QE_E_FORWARD_ONLY, message::forwardOnlyRowset);
  if (useNullRecord_) return moveOnNullRecord(type);
  if (type != QEMoveFirst) requireOpen();
  if ((type == QEMoveNext && isAt(Position::BehindLast)) || (type == QEMovePrevious && isAt(Position::BeforeFirst)))
    throw QEException(QE_E_PAST_END, message::pastEndOfRowset);

  const bool mayHaveRows = knowsParentRow_ || followParent();
  return withMoveEvents(type, [&] {
    return mayHaveRows ? step(type) : isToAnEnd(type) ? QE_E_NULL_LOOKUP_VALUE : S_FALSE;
  });
}

template <class Move>
HRESULT CQERowset::withMoveEvents(QEMoveTypeEnum type, Move&& move) {
  HRESULT result = E_FAIL;
  const auto complete = [&] {
    followInvalidation();
    if (description_.tellsOfMoves)
      fire(&_IQERowsetEvents::MoveComplete, this, type, SUCCEEDED(result) ? QEEventStatus_Ok : QEEventStatus_Error);
  };
  try {
    const RunningCall moving(this);
    VARIANT_BOOL useDefault = VARIANT_TRUE;
    if (description_.tellsOfMoves) fire(&_IQERowsetEvents::WillMove, this, type, &useDefault);
    result = move();
  } catch (...) {
    complete();
    throw;
  }
  complete();
  return result;
}

HRESULT CQERowset::moveForHost(QEMoveTypeEnum type) {
  return method([&] {
    const HRESULT result = move(type);
    return SUCCEEDED(result) ? result : report(result, message::rowsetIsEmpty);
  });
}

HRESULT CQERowset::MoveFirst() { return moveForHost(QEMoveFirst); }
HRESULT CQERowset::MovePrevious() { return moveForHost(QEMovePrevious); }
HRESULT CQERowset::MoveLast() { return moveForHost(QEMoveLast); }

HRESULT CQERowset::MoveNext() {
  if (!isNextRowUpToSource()) return moveForHost(QEMoveNext);
  return method([&] {
    const HRESULT result = step(QEMoveNext);
    followInvalidation();
    return result;
  });
}

HRESULT CQERowset::moveOnNullRecord(QEMoveTypeEnum type) {
  const Position end = isForward(type) ? Position::BehindLast : Position::BeforeFirst;
  if (!isToAnEnd(type) && position_ == end) throw QEException(QE_E_PAST_END, message::pastEndOfRowset);
  position_ = !isToAnEnd(type) && position_ == Position::Row ? end : Position::Row;
  return S_OK;
}

bool CQERowset::advance(QEMoveTypeEnum type) {
  const bool isPlain = !mayHaveSinks() && !useNullRecord_ && !isOutdated_;
  const HRESULT result = isPlain ? followParent() ? step(type) : S_FALSE : move(type);
  return result == S_OK && isOnRow();
}

void CQERowset::goToFirstRow() {
  const RunningCall moving(this);
  step(QEMoveFirst);
}

// One move of the source.
inline Landing CQERowset::go(RowMove move) {
  Landing landing = Landing::NoRow;
  forgetKeptValues();
  try {
    landing = callSource([&] { return source_->move(move); });
  } catch (...) {
    leaveRow();
    followInvalidation();
    throw;
  }
  if (landing != Landing::SameRow) leaveRow();
  if (landing == Landing::Row || landing == Landing::SameRow) keptRow_ = source_->keptRow();
  return landing;
}

HRESULT CQERowset::step(QEMoveTypeEnum type) {
  const bool forward = isForward(type);
  const RowMove onward = forward ? RowMove::Next : RowMove::Previous;
  const bool startsOver = isToAnEnd(type) || position_ == Position::None;
  if (startsOver && !source_->findsRowsByKey()) hasOwnTest_ = false;
  Landing landing;
  for (RowMove next = !startsOver ? onward : forward ? RowMove::First : RowMove::Last;; next = onward) {
    landing = go(next);
    if (landing != Landing::Row && landing != Landing::SameRow) break;  // SameRow may be a row that was rejected
    position_ = Position::Row;                                          // so that the tests can read its values
    if (!isTested() || isMember()) break;
  }
  isPending_ = landing == Landing::Pending;
  isEmpty_ = landing == Landing::NoRow && startsOver;
  if (isPending_ || landing == Landing::ColumnsOnly) position_ = Position::BeforeFirst;
  if (landing != Landing::NoRow) return S_OK;
  position_ = forward ? Position::BehindLast : Position::BeforeFirst;
  if (!source_->reportsNoRow() && !parentTest_) return S_OK;
  return isToAnEnd(type) ? QE_E_ROWSET_EMPTY : S_FALSE;
}

HRESULT CQERowset::get_Bookmark(VARIANT* bookmark) {
  if (!bookmark) return report(E_POINTER);
  *bookmark = {};
  return method([&] {
    if (!source_->canScroll()) return report(E_NOTIMPL);
    if (!useNullRecord_) requireOpen();
    if (isAt(Position::BeforeFirst) || isAt(Position::BehindLast))
      throw QEException(QE_E_PAST_END, message::pastEndOfRowset);
    return assignOut(bookmark, Variant(useNullRecord_ ? 1 : callSource([&] { return source_->bookmark(); })));
  });
}

HRESULT CQERowset::put_Bookmark(VARIANT bookmark) {
  return method([&] {
    requireIdle();
    if (!source_->canScroll()) return report(E_NOTIMPL);
    if (useNullRecord_) return MoveFirst();
    requireOpen();
    return withMoveEvents(QEMoveToBookmark, [&] {
      if (!VariantIsInteger(bookmark)) return report(E_INVALIDARG);
      const std::int32_t wanted = VariantGetInt32(bookmark);
      forgetKeptValues();
      if (callSource([&] { return source_->moveToBookmark(wanted); }) != Landing::SameRow) leaveRow();
      position_ = Position::Row;
      return S_OK;
    });
  });
}

HRESULT CQERowset::get_BOF(VARIANT_BOOL* isBefore) {
  return answer(isBefore, [&] { return isAtOrClosed(Position::BeforeFirst); });
}

HRESULT CQERowset::get_EOF(VARIANT_BOOL* isBehind) {
  // Hosts ask before each row.
  if (isBehind && isOnOpenRow()) return assignOut(isBehind, false);
  return answer(isBehind, [&] { return isAtOrClosed(Position::BehindLast); });
}

HRESULT CQERowset::get_RowCount(std::int32_t* count) {
  return answer(count, [&] {
    return callSource([&] {
      const std::int32_t rowsOfSource = source_->rowCount();
      const bool leavesOutSome = selection_ || parentTest_ || source_->conditions().criteria;
      return leavesOutSome ? 0 : rowsOfSource;
    });
  });
}

// ---- Columns ----

const Variant* CQERowset::readValue(std::size_t column, Variant& value) {
  if (hasRow()) refuseWhileSourceWorks();
  if (position_ == Position::Closed) failAsClosed();
  if (const Variant* const kept = keptValue(column)) return kept;
  value.clear();
  if (hasRow()) callSource([&] { source_->read(column, value); });
  return &value;
}

ComPtr<CQERowsetColumns> CQERowset::columns() {
  if (columns_) return ComPtr<CQERowsetColumns>(columns_);
  auto columns = make<CQERowsetColumns>(sessionLink(), this);
  for (const auto& field : makeFields())
    columns->addColumn(make<CQERowsetColumn>(*this, columns->size(), *field.get()).get());
  if (columns->size() == 0) return columns;  // of a command that hasn't run yet
  addChild(columns.get());
  columns_ = columns.get();
  return columns;
}

std::vector<ComPtr<IQEField>> CQERowset::makeFields() {
  ColumnFields fields = source_->columnFields();
  if (auto* const existing = std::get_if<std::vector<ComPtr<IQEField>>>(&fields)) return std::move(*existing);
  const auto& own = std::get<std::vector<FieldDescription>>(fields);
  hasOwnFields_ = !own.empty();
  if (!hasOwnFields_) return {};
  if (!table_) makeTable({});
  std::vector<ComPtr<IQEField>> made;
  for (const FieldDescription& description : own) {
    const auto field = table_->addField(description);
    table_->addChild(field.get());  // stays for its column when the table lists it no longer
    made.emplace_back(field.get());
  }
  return made;
}

void CQERowset::makeTable(const std::vector<FieldDescription>& fields) {
  const std::u16string name = description_.name.empty() ? loadMessageString(defaultTableName) : description_.name;
  const auto table = make<CQETable>(*this, description_.connection.get(),
                                    TableDescription{.name = name, .qualifiedName = name, .alias = name});
  table->put_RowsetCommandText(Bstr(description_.commandText).get());
  for (const FieldDescription& field : fields) table->addField(field);
  addChild(table.get());
  table_ = table.get();
}

HRESULT CQERowset::get_Columns(IQERowsetColumns** columns) {
  return answer(columns, [&] { return this->columns(); });
}

HRESULT CQERowset::BuildTableForRowset(IQETable** table) {
  return answer(table, [&] {
    if (!table_) {
      std::vector<FieldDescription> fields;
      const auto columns = this->columns();
      for (std::size_t i = 0; i < columns->size(); ++i) {
        const auto field = ask(columns->item(i), &IQERowsetColumn::get_Field);
        if (field) fields.emplace_back(describe(field.get())).type = typeOfValues(*field.get());
      }
      if (!table_) makeTable(fields);
    }
    return ComPtr<IQETable>(table_);
  });
}

HRESULT CQERowset::put_Name(BSTR name) {
  return method([&] {
    description_.name = view(name);
    if (table_) table_->rename(description_.name);
  });
}

HRESULT CQERowset::get_ParameterOutputValues(IQEParameterValues** values) {
  return answer(values, [&] {
    auto found = callSource([&] { return source_->parameterOutputValues(); });
    return found ? found : ComPtr<IQEParameterValues>(make<CQEParameterValues>(sessionLink()));
  });
}

HRESULT CQERowset::SetupClientBindingInfo(VARIANT bindings) {
  return method([&] {
    requireIdle();
    std::vector<ComPtr<CQEClientBindingInfo>> buffers;
    if (VariantIsArray(bindings)) {
      for (const VARIANT& element : SafeArrayElements(VariantGetArray(bindings))) {
        const auto binding = query<IQEClientBindingInfo>(VariantGetInterface(element));
        // Only the engine's own objects tell where the buffer is.
        auto own = engineObject<CQEClientBindingInfo>(binding.get());
        if (binding && !own) return report(E_UNEXPECTED);
        if (own) buffers.push_back(std::move(own));
      }
    }
    useClientBuffers(std::move(buffers));
    return S_OK;
  });
}

void CQERowset::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  callSource([&] { source_->useClientBuffers(std::move(buffers)); });
}

}  // namespace tv
