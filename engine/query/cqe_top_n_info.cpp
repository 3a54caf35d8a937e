/*
 * Turns a top N info into the driver's record, resolving its fields against the table records of
 * the query being prepared.
 */
#include "query/cqe_top_n_info.h"

#include "core/getters.h"

namespace tv {

ComPtr<IQESummaryField> summaryFieldOf(IQETopNInfo* info) {
  // The engine's own object is read past its getter, because a missing summary field is a valid
  // state here.
  const auto* const own = engineObjectPointer<CQETopNInfo>(info);
  return own ? own->summaryField() : ask(info, &IQETopNInfo::get_SummaryField);
}

Owned<DbTopNInfo> BuildDbTopNInfo(IQETopNInfo* info, const TableRecords& tables) {
  if (!info) throw QEException(E_UNEXPECTED);
  ComPtr<IQEField> groupField;
  // A group field is required, while the summary field below is optional.
  ThrowIfFailed(info->get_GroupField(groupField.put()));
  const auto summaryField = summaryFieldOf(info);

  Owned<DbTopNInfo> record;
  record->groupField = MakeDbFieldInfo(groupField.get(), tables).release();
  if (summaryField) record->summaryField = MakeDbFieldInfo(summaryField.get(), tables).release();
  // The fallbacks VARIANT_TRUE and -1 equal the values of a new CQETopNInfo.
  record->doTopN = ask(info, &IQETopNInfo::get_DoTopN, VARIANT_TRUE) != VARIANT_FALSE;
  record->numberToDo = ask(info, &IQETopNInfo::get_NumberToDo, -1);
  record->includeTies = ask(info, &IQETopNInfo::get_IncludeTies) != VARIANT_FALSE;
  record->includeOthers = ask(info, &IQETopNInfo::get_IncludeOthers) != VARIANT_FALSE;
  return record;
}

}  // namespace tv
