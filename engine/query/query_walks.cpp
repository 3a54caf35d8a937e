/*
 * Finds the fields that a query depends on and, from them, the tables that it needs. Fields are
 * gathered from the query's lists and from its criteria, where values may hold further fields
 * inside arrays and ranges. Each field is then traced to its tables according to its kind. Query
 * preparation relies on the result for the tables that it describes to the driver.
 */
#include "query/query_walks.h"

#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "criteria/join_trees.h"
#include "criteria/range_info_walks.h"

namespace tv {

namespace {

void addField(IQEField* field, FieldSet& fields, bool includeParameters) {
  if (includeParameters || ask(field, &IQEField::get_FieldKind) != QEFieldKind_Parameter)
    fields.add(ComPtr<IQEField>(field));
}

// Unlike addField(), takes parameters in any case: one that the host put among the required fields
// is collected even when parameters aren't asked for.
void addFields(const CQEFields& list, FieldSet& fields) {
  for (std::size_t i = 0; i < list.size(); ++i) fields.add(ComPtr<IQEField>(list.item(i)));
}

// Arrays of other types, such as numbers or strings, can't hold a field and are skipped without a
// look at their elements.
bool mayHoldObjects(VARTYPE elementType) {
  return elementType == VT_VARIANT || elementType == VT_UNKNOWN || elementType == VT_DISPATCH;
}

// An array may hold ranges, and either end of a range may be a field, hence the recursion. The
// level is passed by value, so it follows the depth of nesting and not the number of elements.
void collectValueFields(const VARIANT& value, FieldSet& fields, bool includeParameters, int level) {
  level = nextTreeLevel(level);
  if (VariantIsArray(value)) {
    if (!mayHoldObjects(VariantGetArrayElementType(value))) return;
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(value)))
      collectValueFields(element, fields, includeParameters, level);
  } else if (const auto range = query<IQERangeValue>(VariantGetInterface(value))) {
    collectValueFields(startOf(range.get()).value, fields, includeParameters, level);
    collectValueFields(endOf(range.get()).value, fields, includeParameters, level);
  } else if (const auto field = query<IQEField>(VariantGetInterface(value))) {
    addField(field.get(), fields, includeParameters);
  }
}

}  // namespace

void CollectRangeInfoFields(IQERangeInfoNode* criteria, FieldSet& fields, bool includeParameters) {
  for (const auto& condition : conditionsOf(criteria)) {
    const auto field = ask(condition.get(), &IQERangeInfoNode::get_Field);
    // A condition without a field is skipped along with its value, even if that holds fields.
    if (!field) continue;
    addField(field.get(), fields, includeParameters);
    collectValueFields(ask(condition.get(), &IQERangeInfoNode::get_Value), fields, includeParameters, 0);
  }
}

void CollectQueryDependents(const QueryParts& query, FieldSet& fields, bool includeDetailFields,
                            bool includeParameters) {
  addFields(*query.requiredFields, fields);
  for (std::size_t i = 0; i < query.sortFields->size(); ++i)
    fields.add(ask(query.sortFields->item(i), &IQESortField::get_Field));
  addFields(*query.groupFields, fields);
  CollectRangeInfoFields(query.rangeInfo.get(), fields, includeParameters);
  CollectRangeInfoFields(query.groupRangeInfo.get(), fields, includeParameters);
  if (includeDetailFields) addFields(*query.detailFields, fields);
  // The flag has two effects: it lets parameters in from the criteria, and it adds those that have
  // input values.
  if (!includeParameters) return;
  for (std::size_t i = 0; i < query.parameterInputValues->size(); ++i)
    fields.add(ask(query.parameterInputValues->item(i), &IQEParameterValue::get_Parameter));
}

void AddFieldTables(IQEField* field, UniqueObjects<IQETable>& tables) {
  switch (ask(field, &IQEField::get_FieldKind)) {
    case QEFieldKind_Database:
      tables.add(ask(query<IQEDatabaseField>(field).get(), &IQEDatabaseField::get_table));
      break;
    case QEFieldKind_Expression:
      if (const auto list = ask(query<IQEExpressionField>(field).get(), &IQEExpressionField::get_Tables))
        for (const auto& table : itemsOf<IQETable>(list.get())) tables.add(table);
      break;
    // A summary has no table of its own, so its summarized field is followed: the sum of an
    // expression over two tables leads to both.
    case QEFieldKind_SummaryField:
      AddFieldTables(ask(query<IQESummaryField>(field).get(), &IQESummaryField::get_SummarizedField).get(), tables);
      break;
    case QEFieldKind_Parameter:
      tables.add(ask(query<IQEParameter>(field).get(), &IQEParameter::get_table));
      break;
    case QEFieldKind_Unknown:
      break;
  }
}

// True for a parameter that still names a table whose list of parameters doesn't have it. One
// without a table isn't lost.
bool isLost(IQEParameter* parameter) {
  const auto table = ask(parameter, &IQEParameter::get_table);
  return table && !findItem<IQEParameter>(ask(table.get(), &IQETable::get_Parameters).get(), Variant(parameter));
}

FieldSet CollectReadFields(const QueryParts& query) {
  FieldSet fields;
  // Detail fields count as read, whereas parameters from criteria and input values don't.
  CollectQueryDependents(query, fields, true, false);
  // CollectQueryDependents() leaves out the fields of top N infos, so they are added here;
  // otherwise a table used just for ranking groups would be missed.
  for (std::size_t i = 0; i < query.topNInfos->size(); ++i) {
    IQETopNInfo* const info = query.topNInfos->item(i);
    fields.add(ask(info, &IQETopNInfo::get_GroupField));
    fields.add(summaryFieldOf(info));
  }
  return fields;
}

std::vector<ComPtr<IQETable>> CollectQueryTables(const QueryParts& query, bool includeJoinInfoTables) {
  const FieldSet fields = CollectReadFields(query);
  UniqueObjects<IQETable> tables;
  // Tables are added in the order in which the fields were collected, required fields first, and
  // those of the join tree follow. Sorting the fields of a stored procedure depends on this, as it
  // looks at the first table.
  for (const auto& field : fields.objects()) AddFieldTables(field.get(), tables);
  if (includeJoinInfoTables && query.joinInfo)
    for (const auto& table : CollectJoinTreeTables(query.joinInfo.get())) tables.add(table);
  return tables.objects();
}

}  // namespace tv
