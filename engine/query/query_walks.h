#pragma once

#include <unordered_set>
#include <vector>

#include "query/query_parts.h"

// What a query refers to. Failures are thrown.
namespace tv {

// Objects in the order in which they came, each once.
template <class Interface>
class UniqueObjects {
 public:
  void add(ComPtr<Interface> object) {
    if (object && identities_.insert(query<IUnknown>(object).get()).second) objects_.push_back(std::move(object));
  }
  const std::vector<ComPtr<Interface>>& objects() const { return objects_; }

 private:
  std::vector<ComPtr<Interface>> objects_;
  std::unordered_set<IUnknown*> identities_;
};
using FieldSet = UniqueObjects<IQEField>;

// The fields of the query's lists and of both criteria trees, not those inside expressions and summaries.
// Parameters are those of the criteria and of the parameter values.
void CollectQueryDependents(const QueryParts& query, FieldSet& fields, bool includeDetailFields,
                            bool includeParameters);
// The fields that criteria test, and those that they compare with. Null criteria have none.
void CollectRangeInfoFields(IQERangeInfoNode* criteria, FieldSet& fields, bool includeParameters);

// The fields by which the query reads from tables.
FieldSet CollectReadFields(const QueryParts& query);
// The tables of these fields, then those that only its join tree names.
std::vector<ComPtr<IQETable>> CollectQueryTables(const QueryParts& query, bool includeJoinInfoTables);
// Whether its table hasn't got the parameter any more. A procedure can't run with one that it has lost.
bool isLost(IQEParameter* parameter);
// Those that one field of any kind reads from.
void AddFieldTables(IQEField* field, UniqueObjects<IQETable>& tables);

}  // namespace tv
