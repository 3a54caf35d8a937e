// The columns of a driver's rowset, and how their values are read.

#include <algorithm>
#include <cstring>

#include "core/logging.h"
#include "core/value_conversion.h"
#include "rowset/driver/driver_rows.h"
#include "rowset/surface/cqe_client_binding_info.h"
#include "session/tables/driver_names.h"

namespace tv {
namespace {

// Drivers repeat names; "Amount(2)" asks for the field behind two others named Amount.
void setFieldName(DbBindInfo& info, std::u16string_view name) {
  const std::size_t size = name.size();
  if (size > 3 && name[size - 1] == u')' && name[size - 3] == u'(' && name[size - 2] >= u'1' &&
      name[size - 2] <= u'9') {
    info.occurrence = name[size - 2] - u'0';
    name.remove_suffix(3);
  }
  SetDbBindInfoFieldName(info, name);
}

void setClientBuffer(DbBindInfo& info, const ClientBuffer& buffer) {
  if (buffer.location == 0 || buffer.size <= 0) return;
  info.clientBuffer = reinterpret_cast<void*>(buffer.location);
  info.clientBufferSize = static_cast<std::uint32_t>(buffer.size);
  info.clientBufferType = buffer.type;
}

// Whether this is a name that the engine gave to a nameless field, and that the driver therefore doesn't know.
bool isNameOfEngine(std::u16string_view name) { return name.size() == 8 && name.starts_with(u"Expr1"); }

}  // namespace

// Asks the driver for the columns of a command, or of a procedure whose fields weren't known before it ran.
void DriverRows::describeColumns() {
  if (!columns_.empty() || (query_.usesDefinition() && query_.type != QueryType_StoredProcedure)) return;
  std::vector<Owned<DbFieldInfo>> fields;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbFetchRowsetFields(rowset_.get(), fields, &error);
  if (status != DbErr_NoError) fail(status, error);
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

std::size_t DriverRows::columnAt(std::size_t readingPosition) const {
  return query_.readingOrder.empty() ? readingPosition : query_.readingOrder[readingPosition];
}

void DriverRows::bindColumns() {
  unbindColumns();
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    Column& column = columns_[columnAt(i)];
    column.place = i;
    bindColumn(column, static_cast<std::uint32_t>(i + 1));
    boundColumns_.push_back(column.bound());
  }
  isBound_ = true;
}

void DriverRows::unbindColumns() {
  isBound_ = hasNewBuffers_ = false;
  boundColumns_.clear();
  for (Column& column : columns_) {
    if (column.binding) dbDll_->DbFreeFieldBinding(std::exchange(column.binding, 0));
    column.clientBuffer = {};
  }
}

void DriverRows::bindColumn(Column& column, std::uint32_t ordinal) {
  Owned<DbBindInfo> info;
  info->fieldOrdinal = ordinal;
  if (query_.type != QueryType_Tables) {
    info->fieldOrdinal = 0;
    setFieldName(*info, column.name);
  }
  const std::u16string rowsetName(listener_ ? listener_->rowsetName() : u"");
  const auto matches = [&](const ComPtr<CQEClientBindingInfo>& buffer) {
    const std::u16string& name = buffer->buffer().fieldName;
    if (!column.fullName.empty()) return name == column.fullName;
    // A command's table is called like the rowset. Where the rowset has no name, any table's name matches.
    return name == column.name ||
           (rowsetName.empty() ? name.ends_with(u'.' + column.name) : name == rowsetName + u'.' + column.name);
  };
  const auto buffer = std::ranges::find_if(clientBuffers_, matches);
  if (buffer != clientBuffers_.end()) setClientBuffer(*info, (*buffer)->buffer());

  Owned<DbErrorInfo> error;
  bool usesBuffer = false;
  DbErr status = dbDll_->DbBindToField(rowset_.get(), *info, usesBuffer, column.binding, &error);
  if (status != DbErr_NoError && info->fieldName && isNameOfEngine(column.name)) {
    Owned<DbBindInfo> byOrdinal;
    byOrdinal->fieldOrdinal = ordinal;
    byOrdinal->clientBuffer = info->clientBuffer;
    byOrdinal->clientBufferSize = info->clientBufferSize;
    byOrdinal->clientBufferType = info->clientBufferType;
    status = dbDll_->DbBindToField(rowset_.get(), *byOrdinal, usesBuffer, column.binding, &error);
  }
  if (status != DbErr_NoError) fail(status, error);
  if (usesBuffer && info->clientBuffer)
    column.clientBuffer = {static_cast<std::byte*>(info->clientBuffer), info->clientBufferSize};
  if (!clientBuffers_.empty())
    logRuntimeInfo(10, u"bindToField succeeded: " + (column.fullName.empty() ? column.name : column.fullName) +
                           (usesBuffer ? u" is" : u" is not") + u" using client buffer");
}

// ---- Values ----

// A driver with a thread of its own is asked at once for all that the host reads of each row.
DbErr DriverRows::readWantedValues() {
  if (!fetchesSequentially_ && dbDll_->getIsThreadSafe()) {
    readUsualValues();
    return DbErr_NoError;
  }
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    Column& column = columns_[columnAt(i)];
    if (!column.clientBuffer.empty() || !(fetchesSequentially_ || column.wasRequested)) continue;
    const DbErr status = dbDll_->readColumn(rowset_.get(), column.bound(), column.value.emplace(), &readError_);
    if (status == DbErr_NoError) continue;
    column.value.reset();  // or it would be taken for a null
    return status == DbErr_NoMoreRecords ? DbErr_Unexpected : status;
  }
  return DbErr_NoError;
}

// Reads the columns that the host has asked for in earlier rows, in one call. Long values are left until they are asked
// for, and so are those that fail here: the host gets the error then.
void DriverRows::readUsualValues() {
  if (!dbDll_->hasEntryPoint(&DriverExports::DbReadVariantColumnValue)) return;
  usualColumns_.clear();
  usualValues_.clear();
  for (Column& column : columns_) {
    if (!column.wasRequested || !column.clientBuffer.empty() || column.mayBeLong()) continue;
    usualColumns_.push_back(column.bound());
    usualValues_.push_back(&column.value.emplace());
  }
  if (usualColumns_.empty()) return;
  std::size_t missing = usualColumns_.size() - dbDll_->readValues(rowset_.get(), usualColumns_, usualValues_);
  for (std::size_t i = columns_.size(); missing > 0 && i-- > 0;) {
    if (!columns_[i].value) continue;
    columns_[i].value.reset();
    --missing;
  }
}

void DriverRows::read(std::size_t position, Variant& value) {
  Column& column = columns_[position];
  column.wasRequested = true;
  if (!column.clientBuffer.empty() && isExactInBuffer(column)) return readClientBuffer(column, value);
  if (!record_.empty()) {
    value = std::move(record_[column.place]);
    return;
  }
  if (column.value) {
    value = std::move(*column.value);
    column.value.reset();
    return;
  }
  const DbErr status = dbDll_->readColumn(rowset_.get(), column.bound(), value, &readError_);
  if (status != DbErr_NoError) failRead(status);
}

const Variant* DriverRows::keptValue(std::size_t position) {
  const Column& column = columns_[position];
  if (column.value) return &*column.value;
  return record_.empty() ? nullptr : &record_[column.place];
}

// ---- Buffers of the host ----

void DriverRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  if (buffers.empty() && clientBuffers_.empty()) return;
  clientBuffers_.clear();
  // From here on nothing is written to the buffers that were given before; the driver still reads the current row.
  if (isBound_ && !pool_) bindColumns();
  clientBuffers_ = std::move(buffers);
  hasNewBuffers_ = isBound_ && !pool_ && !clientBuffers_.empty();
}

bool DriverRows::usesClientBuffer(std::size_t column) const { return !columns_[column].clientBuffer.empty(); }

// For a driver that wants to know the client buffers before it runs a query.
void DriverRows::describeClientBuffers() {
  for (const auto& buffer : clientBuffers_) {
    Owned<DbBindInfo>& record = execution_->clientBuffers.emplace_back();
    setFieldName(*record, buffer->buffer().fieldName);
    setClientBuffer(*record, buffer->buffer());
    execution_->clientBufferRecords.push_back(*record);
  }
}

DbErr DriverRows::readIntoClientBuffers(DbReadDirection direction, DbHandle bookmark, bool isFirstRead) {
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
    std::ranges::fill(column.clientBuffer, std::byte{});
  }
  const DbErr status =
      dbDll_->DbReadRecordEx(rowset_.get(), direction, bookmark, isFirstRead, row.bindings.data(), row.types.data(),
                             row.sizes.data(), static_cast<std::uint32_t>(count), row.nulls.data(),
                             row.returnedTypes.data(), row.valueFlags.data(), &readError_);
  for (std::size_t i = 0; i < count; ++i) {
    Column& column = columns_[columnAt(i)];
    column.isNull = status != DbErr_NoError || row.nulls[i] != 0;
    column.returnedType = status == DbErr_NoError ? row.returnedTypes[i] : QEUnknownValue;
  }
  return status;
}

// Whether the column's value can be taken from its client buffer. Buffers round floating numbers and drop fractions of
// seconds, which matters where the value links or selects rows. After a failed move they are empty, though the driver
// may stand on a row.
bool DriverRows::isExactInBuffer(const Column& column) const {
  const bool mayDiffer = column.type == QENumberValue || column.type == QETimeValue || column.type == QEDatetimeValue ||
                         column.returnedType == QEUnknownValue;
  return !mayDiffer || !dbDll_->hasEntryPoint(&DriverExports::DbReadVariantColumnValue);
}

// Reads from a padded copy, so that a value that was cut off doesn't lead beyond the host's buffer.
void DriverRows::readClientBuffer(const Column& column, Variant& value) const {
  if (column.isNull) return;
  std::vector<std::byte> copy(column.clientBuffer.size() + sizeof(DECIMAL));
  std::ranges::copy(column.clientBuffer, copy.begin());
  const DbErr status = DbBufferToVariant(copy.data(), column.returnedType, value);
  if (status != DbErr_NoError) fail(status);
  if (column.returnedType == QENumberValue || column.returnedType == QECurrencyValue) {
    double hundredfold = 0;
    std::memcpy(&hundredfold, copy.data(), sizeof hundredfold);
    value = Variant(hundredfold / 100);
  }
}

}  // namespace tv
