#pragma once

#include <tvqe/rowset.h>

#include <memory>
#include <vector>

#include "query/cqe_query_info.h"
#include "rowset/keeping/row_arrangement.h"

// A query becomes a tree of queries that one connection each can answer. The engine joins their rows: for a row of
// a node it looks up the matching rows of the nodes below.
namespace tv {

struct QueryNode {
  ComPtr<IQEConnection> connection;
  ComPtr<CQEQueryInfo> query;
  ComPtr<IQETable> rowsetTable;     // the node's rows are those of this table's own rowset; null for other nodes
  ComPtr<IQELinkNode> parentLinks;  // null: every row goes with every row of the parent
  bool doOuterJoinWithParent = true;
  bool mustHaveRow = false;  // joined rows without one of this node are left out, though others of its parent stay
  QEChildLookupOrderEnum childLookupOrder = QEChildLookup_AllCombinations;
  std::vector<std::unique_ptr<QueryNode>> children;
};

struct QueryPlan {
  std::unique_ptr<QueryNode> root;  // null when the query reads from no table
  // What the joined rows must meet, where the nodes can't see to it alone. Its fields are among those of the nodes.
  ComPtr<IQERangeInfoNode> recordSelection;
  RowArrangement arrangement;  // of the flat result, likewise
};

struct PlanOptions {
  bool joinsRows = false;  // the host gets joined rows, not a tree of rowsets
  bool isAsynchronous = false;
  bool scrollableCursorRequired = false;
  bool bookmarksRequired = false;
  bool caseSensitiveStringData = false;
  bool ignoreConnections = false;  // one node for all that links connect, whatever its connections are
  bool refusesGroups = true;       // and sums that can't be left to a source; not for a plan that is only looked at
};

// Throws QEException.
QueryPlan PlanQuery(const QueryParts& query, const SessionRef& session, const PlanOptions& options);

}  // namespace tv
