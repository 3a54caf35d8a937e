/*
 * Fills the block of options that a driver gets with a query, from flags the engine sets and from
 * options the host gives. read does this anew on each call, but keeps the SQL modifications, which
 * describe copies through a table of getters with one entry per clause. The block and the
 * modifications stay owned by the object, and callers get references to them.
 */
#include "rowset/driver/driver_query_options.h"

#include "core/getters.h"

namespace tv {

namespace {

struct Clause {
  DbClauseModification DbQueryModifications::*record;
  HRESULT (IQEQueryModifications::*isOverridden)(VARIANT_BOOL*);
  HRESULT (IQEQueryModifications::*prefix)(BSTR*);
  HRESULT (IQEQueryModifications::*suffix)(BSTR*);
};
constexpr Clause clauses[] = {
    {&DbQueryModifications::from, &IQEQueryModifications::get_OverrideFrom, &IQEQueryModifications::get_FromPrefix,
     &IQEQueryModifications::get_FromSuffix},
    {&DbQueryModifications::where, &IQEQueryModifications::get_OverrideWhere, &IQEQueryModifications::get_WherePrefix,
     &IQEQueryModifications::get_WhereSuffix},
    {&DbQueryModifications::orderBy, &IQEQueryModifications::get_OverrideOrderBy,
     &IQEQueryModifications::get_OrderByPrefix, &IQEQueryModifications::get_OrderBySuffix},
};

Owned<DbQueryModifications> describe(IQEQueryModifications* modifications) {
  Owned<DbQueryModifications> record;
  const auto copyText = [&](char16_t*& field, auto getter) {
    const std::u16string text = ask(modifications, getter);
    // An empty text leaves the field as the new record has it.
    if (!text.empty()) setText(field, text);
  };
  for (const Clause& clause : clauses) {
    DbClauseModification& modified = (*record).*clause.record;
    modified.isOverridden = ask(modifications, clause.isOverridden) != VARIANT_FALSE;
    copyText(modified.prefix, clause.prefix);
    copyText(modified.suffix, clause.suffix);
  }
  return record;
}

}  // namespace

const DbQueryOptionsBlock& DriverQueryOptions::read(bool withModifications) {
  block_.asynchronous = asynchronous;
  block_.scrollableCursorRequired = scrollableCursorRequired;
  block_.bookmarksRequired = bookmarksRequired;
  block_.usesParentLinkCriteria = usesParentLinkCriteria;
  // The block lives on between calls, so a limit from the last call must go first.
  block_.maximumRecords = 0;
  if (hostOptions) {
    const auto isSet = [&](auto getter, std::uint16_t current) {
      return ask(hostOptions.get(), getter, current ? VARIANT_TRUE : VARIANT_FALSE) != VARIANT_FALSE;
    };
    if (!readsAllRecords)
      block_.maximumRecords = ask(hostOptions.get(), &IQEQueryOptions::get_MaxRecordsToRead, block_.maximumRecords);
    block_.useRobustPlan = isSet(&IQEQueryOptions::get_UseRobustPlan, block_.useRobustPlan);
    block_.maintainPre9Behaviour = isSet(&IQEQueryOptions::get_MaintainPre9Behaviour, block_.maintainPre9Behaviour);
    block_.linkOrderingEnforced = isSet(&IQEQueryOptions::get_LinkOrderingEnforced, block_.linkOrderingEnforced);
    if (withModifications && !modifications_)
      if (const auto modifications = ask(hostOptions.get(), &IQEQueryOptions::get_SQLModifications))
        modifications_ = describe(modifications.get());
  }
  // The engine's own limit beats the host's: with 1 here and 500 there the driver gets 1, with 0
  // here it gets 500. If readsAllRecords is set, the 500 is left out and 0 remains.
  if (maximumRecords) block_.maximumRecords = maximumRecords;
  // Kept modifications are left out again when the caller doesn't want them now.
  block_.modifications = withModifications && modifications_ ? modifications_->get() : nullptr;
  return block_;
}

}  // namespace tv
