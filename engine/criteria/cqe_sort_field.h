/*
 * Pairs a field with a sort direction. The field can be null only if the object was made without
 * one: put_Field refuses null, so a field can be replaced but not removed.
 */
#pragma once

#include <tvqe/query.h>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

class CQESortField final : public EngineObject<IQESortField, Persistent> {
 public:
  explicit CQESortField(SessionLink session, IQEField* field = nullptr, bool isAscending = true)
      : EngineObject(std::move(session)), field_(field), isAscending_(isAscending) {}

  HRESULT get_Field(IQEField** field) override { return objectGetter(field, field_); }
  HRESULT put_Field(IQEField* field) override { return field ? setter(field_, field) : report(E_POINTER); }
  HRESULT get_Ascending(VARIANT_BOOL* ascending) override { return getter(ascending, isAscending_); }
  // The comparison is with VARIANT_FALSE, so a host that passes 1 instead of VARIANT_TRUE, which
  // is -1, still gets ascending order.
  HRESULT put_Ascending(VARIANT_BOOL ascending) override { return setter(isAscending_, ascending != VARIANT_FALSE); }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  ComPtr<IQEField> field_;
  bool isAscending_;
};

}  // namespace tv
