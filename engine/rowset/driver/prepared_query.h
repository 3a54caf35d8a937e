#pragma once

#include <tvqe/criteria.h>

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "core/session_link.h"
#include "rowset/driver/driver_query_options.h"
#include "session/tables/field_records.h"

namespace tv {

// A query on one connection, as a driver runs it.
struct PreparedQuery {
  QueryType type = QueryType_Default;
  std::u16string commandText;  // of QueryType_CommandText

  // Without the criteria below: select() puts them in.
  Owned<DbQueryDefinition> definition;
  TableRecords tables;                       // those of the definition
  std::vector<ComPtr<IQETable>> usedTables;  // keeps them while the host changes its query
  std::shared_ptr<DriverQueryOptions> options = std::make_shared<DriverQueryOptions>();

  // The required fields as hosts see them, and their positions in the order in which they are bound and read.
  std::vector<ComPtr<IQEField>> fields;
  std::vector<std::size_t> readingOrder;

  ComPtr<IQERangeInfoNode> criteria;  // null: all rows
  ComPtr<IQEParameterValues> parameterValues;
  bool evaluatesCriteria = true;  // the engine tests the criteria, too

  bool usesDefinition() const {
    return type == QueryType_Tables || type == QueryType_StoredProcedure || type == QueryType_UnlinkableTable;
  }
  // Puts criteria, null for none, in the place of the definition's. Throws QEException.
  void select(IQERangeInfoNode* criteria, const SessionRef& session);
};

}  // namespace tv
