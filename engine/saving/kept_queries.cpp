#include "criteria/cqe_join_node.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/cqe_sort_field.h"
#include "query/cqe_query_info.h"
#include "query/cqe_query_options.h"
#include "query/same_tables.h"
#include "saving/saved_record.h"
#include "session/cqe_session.h"

namespace tv {

RecordKind CQEQueryInfo::recordKind() const { return {tag::queryInfo, 2305}; }

Persistent* CQEQueryInfo::savedWithin() { return sessionOf(*this); }

void CQEQueryInfo::keep(SavedRecord& record) {
  if (record.isPreparing()) record.uniteSameTables({referredTables(parts_)});

  const auto keepItems = [&]<class Item>(const ListKind& kind, auto& collection, std::type_identity<Item>) {
    record.parts(
        kind, savedItems(&collection), [&] { return make<Item>(sessionLink()); },
        [&](const ComPtr<Item>& item) { collection.addObject(item.get()); });
  };
  const auto keepCriteria = [&](const PersistTag& tag, ComPtr<IQERangeInfoNode>& criteria) {
    record.nested(
        {tag}, [&] { record.part(u"HasRangeInfo", criteria, [&] { return make<CQERangeInfoNode>(sessionLink()); }); });
  };

  record.references(tag::requiredFields, u"Field", *parts_.requiredFields);
  keepItems({tag::sortFields, tag::sortField}, *parts_.sortFields, std::type_identity<CQESortField>());
  record.references(tag::groupFields, u"Field", *parts_.groupFields);
  record.references(tag::detailFields, u"Field", *parts_.detailFields);
  keepItems({tag::parameterValues, tag::parameterValue}, *parts_.parameterInputValues,
            std::type_identity<CQEParameterValue>());
  if (record.isLoading()) parts_.parameterInputValues->removeSupersededValues();
  keepCriteria(tag::rangeInfo, parts_.rangeInfo);
  keepCriteria(tag::groupRangeInfo, parts_.groupRangeInfo);
  record.references(tag::links, u"Link", *parts_.links);
  record.value(u"SelectDistinctRecords", parts_.selectDistinctRecords);
  get_QueryOptions(ComPtr<IQEQueryOptions>().put());
  record.part(parts_.options->hostOptions, [&] { return make<CQEQueryOptions>(sessionLink()); });
  if (!record.since(2305)) return;
  keepItems({tag::topNInfos, tag::topNInfo}, *parts_.topNInfos, std::type_identity<CQETopNInfo>());
  record.nested({tag::joinInfo}, [&] {
    record.part(u"HasJoinInfo", parts_.joinInfo, [&] { return make<CQEJoinNode>(sessionLink()); });
  });
}

RecordKind CQEQueryOptions::recordKind() const { return {tag::queryOptions, 2305}; }

void CQEQueryOptions::keep(SavedRecord& record) {
  record.value(u"CaseSensitive", caseSensitive_);
  record.part(modifications_, [&] { return make<CQEQueryModifications>(sessionLink()); });
  if (!record.since(2305)) return;
  record.value(u"UseIndexForSpeed", useIndexForSpeed_);
  record.value(u"MaxRecordsToRead", maxRecordsToRead_);
  record.value(u"UseRobustPlan", useRobustPlan_);
  record.value(u"MaintainPre9Behaviour", maintainPre9Behaviour_);
  record.value(u"LinkOrderingEnforced", linkOrderingEnforced_);
}

RecordKind CQEQueryModifications::recordKind() const { return {tag::queryModifications}; }

void CQEQueryModifications::keep(SavedRecord& record) {
  record.value(u"FromPrefix", from_.prefix);
  record.value(u"FromSuffix", from_.suffix);
  record.value(u"OverrideFrom", from_.isOverridden);
  record.value(u"WherePrefix", where_.prefix);
  record.value(u"WhereSuffix", where_.suffix);
  record.value(u"OverrideWhere", where_.isOverridden);
  record.value(u"OrderByPrefix", orderBy_.prefix);
  record.value(u"OrderBySuffix", orderBy_.suffix);
  record.value(u"OverrideOrderBy", orderBy_.isOverridden);
}

}  // namespace tv
