/*
 * Keeps a host's choice of the groups to retain, by a group field, an optional summary field, a
 * number and some flags, and declares its conversion for drivers. The setters accept values
 * unchecked; what is missing shows up when BuildDbTopNInfo reads the object back during query
 * preparation.
 */
#pragma once

#include <tvqe/query.h>

#include "core/collection.h"
#include "core/persistent.h"
#include "session/tables/field_records.h"

namespace tv {

class CQETopNInfo final : public EngineObject<IQETopNInfo, Persistent> {
 public:
  explicit CQETopNInfo(SessionLink session) : EngineObject(std::move(session)) {}

  // Only VARIANT_TRUE itself is true to these setters.
  HRESULT get_GroupField(IQEField** field) override { return objectGetter(field, groupField_); }
  // Nothing is checked here, but without a group field the query can't be prepared.
  HRESULT put_GroupField(IQEField* field) override { return setter(groupField_, field); }
  HRESULT get_SummaryField(IQESummaryField** field) override { return objectGetter(field, summaryField_); }
  HRESULT put_SummaryField(IQESummaryField* field) override { return setter(summaryField_, field); }
  HRESULT get_DoTopN(VARIANT_BOOL* doTopN) override { return getter(doTopN, doTopN_); }
  // VARIANT_TRUE is -1, so a host that passes 1 switches this off. The setters of the query
  // options would take the same 1 for true.
  HRESULT put_DoTopN(VARIANT_BOOL doTopN) override { return setter(doTopN_, doTopN == VARIANT_TRUE); }
  HRESULT get_NumberToDo(std::int32_t* number) override { return getter(number, numberToDo_); }
  HRESULT put_NumberToDo(std::int32_t number) override { return setter(numberToDo_, number); }
  HRESULT get_IncludeTies(VARIANT_BOOL* include) override { return getter(include, includeTies_); }
  HRESULT put_IncludeTies(VARIANT_BOOL include) override { return setter(includeTies_, include == VARIANT_TRUE); }
  HRESULT get_IncludeOthers(VARIANT_BOOL* include) override { return getter(include, includeOthers_); }
  HRESULT put_IncludeOthers(VARIANT_BOOL include) override { return setter(includeOthers_, include == VARIANT_TRUE); }

  // For callers in the engine that must tell a missing field from a failed call. The reference is
  // to the member itself, so it follows later changes and must not outlive the object.
  const ComPtr<IQESummaryField>& summaryField() const { return summaryField_; }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  ComPtr<IQEField> groupField_;
  ComPtr<IQESummaryField> summaryField_;
  // BuildDbTopNInfo falls back to the same values for this flag and the number, so change them
  // together.
  bool doTopN_ = true;
  std::int32_t numberToDo_ = -1;
  bool includeTies_ = false;
  bool includeOthers_ = false;
};

using CQETopNInfos = QEObjectCollection<IQETopNInfos, IQETopNInfo>;

// Null for one that compares the groups themselves, which is no failure to report.
ComPtr<IQESummaryField> summaryFieldOf(IQETopNInfo* info);

// Throws QEException, also for one without a group field.
Owned<DbTopNInfo> BuildDbTopNInfo(IQETopNInfo* info, const TableRecords& tables);

}  // namespace tv
