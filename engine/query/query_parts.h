#pragma once

#include <memory>
#include <string>
#include <vector>

#include "criteria/cqe_link.h"
#include "criteria/cqe_sort_fields.h"
#include "query/cqe_top_n_info.h"
#include "rowset/driver/driver_query_options.h"
#include "session/tables/cqe_fields.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {

// Two objects that are one table to a query. Drivers get the named one.
struct SameTable {
  ComPtr<IQETable> table;
  ComPtr<IQETable> named;
};

// What a query info holds: what hosts describe, and what only the engine knows of a query.
struct QueryParts {
  explicit QueryParts(const SessionLink& session)
      : requiredFields(newFields(session)),
        groupFields(newFields(session)),
        detailFields(newFields(session)),
        sortFields(make<CQESortFields>(session)),
        parameterInputValues(make<CQEParameterValues>(session)),
        links(make<CQELinks>(session)),
        topNInfos(make<CQETopNInfos>(session)) {}

  const ComPtr<CQEFields> requiredFields;
  const ComPtr<CQEFields> groupFields;
  const ComPtr<CQEFields> detailFields;  // for a look into the groups; drivers don't get them
  const ComPtr<CQESortFields> sortFields;
  const ComPtr<CQEParameterValues> parameterInputValues;
  const ComPtr<CQELinks> links;
  const ComPtr<CQETopNInfos> topNInfos;
  ComPtr<IQERangeInfoNode> rangeInfo;
  ComPtr<IQERangeInfoNode> groupRangeInfo;
  ComPtr<IQEJoinNode> joinInfo;
  bool selectDistinctRecords = false;
  const std::shared_ptr<DriverQueryOptions> options = std::make_shared<DriverQueryOptions>();

  QueryType type = QueryType_Default;
  std::u16string commandText;
  bool evaluateCriteriaInEngine = true;
  bool caseSensitiveStringData = false;
  std::vector<SameTable> sameTables;

 private:
  static ComPtr<CQEFields> newFields(const SessionLink& session) {
    return make<CQEFields>(session, CollectionSettings{.allowDuplicateNames = true});
  }
};

}  // namespace tv
