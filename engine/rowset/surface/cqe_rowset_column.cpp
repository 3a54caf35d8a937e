/*
 * Reads a column's value for the rowset's current row and keeps it until the rowset's row counter
 * changes. The rowset either lends a pointer to a value that its source keeps or has value_
 * filled; take() then converts what doesn't have the field's type. Hosts get a copy through
 * get_Value(), and where there are sinks, FetchValue may change that copy.
 */
#include "rowset/surface/cqe_rowset_column.h"

#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "rowset/surface/cqe_rowset.h"
#include "rowset/surface/field_value.h"

namespace tv {

CQERowsetColumn::CQERowsetColumn(CQERowset& rowset, std::size_t position, IQEField& field)
    : EngineTreeObject(rowset.sessionLink()),
      rowset_(rowset),
      position_(position),
      field_(field),
      type_(ValueTypeToVarType(typeOfValues(field))) {}

HRESULT CQERowsetColumn::get_Rowset(IQERowset** rowset) { return getter(rowset, ComPtr<IQERowset>(&rowset_)); }

HRESULT CQERowsetColumn::get_Value(VARIANT* value) {
  // The call that hosts make most often. Mostly it only has to copy a value.
  const Variant* const row = value && !mayHaveSinks() ? rowset_.keptRow() : nullptr;
  if (!row || !HasFieldType(row[position_], type_)) return fetchValue(value);
  *value = row[position_];
  if (value->vt == VT_BSTR) return assignOut(&value->bstrVal, view(row[position_].bstrVal));
  if (!ownsContent(value->vt)) return S_OK;
  // The copied struct still points to content that the source's value owns. VariantCopy clears its
  // destination first and would free that content, so the type is emptied before.
  value->vt = VT_EMPTY;
  return VariantCopy(value, &row[position_]);
}

HRESULT CQERowsetColumn::fetchValue(VARIANT* value) {
  if (!value) return report(E_POINTER);
  *value = {};
  return method([&] {
    ThrowIfFailed(VariantCopy(value, &this->value()));
    fire(&_IQERowsetColumnEvents::FetchValue, &field_, value);
  });
}

const Variant* CQERowsetColumn::valueAtHand() {
  if (mayHaveSinks()) return nullptr;
  if (rowOfValue_ == rowset_.currentRow()) return current_;
  const Variant* const kept = rowset_.keptValue(position_);
  if (!kept) return nullptr;
  take(kept);
  return current_;
}

void CQERowsetColumn::take(const Variant* delivered) {
  delivered_ = current_ = delivered;
  if (!HasFieldType(*delivered, type_)) {
    convertedValue_ = *delivered;
    ConvertToFieldType(convertedValue_, type_);
    current_ = &convertedValue_;
  }
  // Set last, so that a value whose conversion throws still counts as unread.
  rowOfValue_ = rowset_.currentRow();
}

const Variant& CQERowsetColumn::value() {
  // rowOfValue_ starts at 0 and the rowset's counter at 1, so a new column reads before its first
  // answer.
  if (rowOfValue_ != rowset_.currentRow()) readValue();
  return *current_;
}

void CQERowsetColumn::readValue() {
  // A sink of that move may have read the value, which some sources give only once.
  if (rowset_.goToRowFor(position_) && rowOfValue_ == rowset_.currentRow()) return;
  take(rowset_.readValue(position_, value_));
}

const Variant& CQERowsetColumn::valueForHosts() {
  if (!mayHaveSinks()) return value();
  ThrowIfFailed(get_Value(changedValue_.put()));
  return changedValue_;
}

const Variant& CQERowsetColumn::valueForSources() {
  const Variant& value = valueForHosts();
  // A sink's value lies in changedValue_, so its address differs from current_ and it is passed on
  // as the sink left it. Otherwise a text goes out as delivered, before any conversion.
  return &value == current_ && value.vt == VT_BSTR && delivered_->vt == VT_BSTR ? *delivered_ : value;
}

HRESULT CQERowsetColumn::get_UsingClientBindingInfo(VARIANT_BOOL* usesBinding) {
  return getter(usesBinding, rowset_.usesClientBuffer(position_));
}

HRESULT CQERowsetColumn::get_IsCurrentValueNull(VARIANT_BOOL* isNull) {
  return answer(isNull, [&] { return !rowset_.hasRow() || VariantIsNull(value()); });
}

}  // namespace tv
