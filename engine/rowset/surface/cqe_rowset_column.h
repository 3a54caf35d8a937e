#pragma once

#include <tvplatform/event_source.h>
#include <tvqe/rowset.h>

#include <cstddef>
#include <cstdint>

#include "core/object_base.h"

namespace tv {

class CQERowset;

// A column of a rowset, which is its parent in the object tree. It reads its value once for each row.
class CQERowsetColumn final : public EngineTreeObject<IQERowsetColumn, EventSource<_IQERowsetColumnEvents>> {
 public:
  // The field isn't referenced: the rowset's source or its table keeps it alive.
  CQERowsetColumn(CQERowset& rowset, std::size_t position, IQEField& field);

  HRESULT get_Rowset(IQERowset** rowset) override;
  HRESULT get_Field(IQEField** field) override { return getter(field, ComPtr<IQEField>(&field_)); }
  HRESULT get_Value(VARIANT* value) override;
  HRESULT get_UsingClientBindingInfo(VARIANT_BOOL* usesBinding) override;
  HRESULT get_IsCurrentValueNull(VARIANT_BOOL* isNull) override;

  const CQERowset& rowset() const { return rowset_; }
  std::size_t position() const { return position_; }
  IQEField& field() const { return field_; }
  // What valueForHosts() gives, if neither a driver nor a sink has to be called for it; else null.
  const Variant* valueAtHand();
  // For the engine itself: the value as hosts get it, unless a sink changes it for them.
  const Variant& value();
  // The value that hosts get, with what sinks make of it.
  const Variant& valueForHosts();
  // The same for a source that looks for it: with the blanks that hosts don't see at the end of a text.
  const Variant& valueForSources();

 private:
  HRESULT fetchValue(VARIANT* value);
  void readValue();
  void take(const Variant* delivered);

  CQERowset& rowset_;
  const std::size_t position_;
  IQEField& field_;
  const VARTYPE type_;
  std::uint64_t rowOfValue_ = 0;
  Variant value_;
  const Variant* delivered_ = &value_;  // value_, or where the rowset's source keeps the value
  Variant convertedValue_;
  const Variant* current_ = &value_;  // what hosts get: convertedValue_ or *delivered_
  Variant changedValue_;              // by sinks
};

}  // namespace tv
