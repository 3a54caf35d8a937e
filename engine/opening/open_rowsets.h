#pragma once

#include "planner/query_plan.h"
#include "session/cqe_connection.h"

namespace tv {

// That runs the node's query. Throws for a connection that can't.
ComPtr<CQEConnection> connectionOf(const QueryNode& node, const SessionRef& session);

// The rowset of a node, with those of the nodes below it as its children. Nothing runs yet. Throws QEException.
// `joinsRows`: hosts see nothing but the joined rows, so children may fetch theirs in any way, and keep them.
ComPtr<IQERowset> openNode(const QueryNode& node, const VARIANT& bindings, const SessionRef& session, bool joinsRows,
                           bool isChild = false);

// The same rows in one flat rowset, when that was asked for and there is more than one.
ComPtr<IQERowset> flattened(ComPtr<IQERowset> rowset, QEOpenRowsetOptionEnum options, const SessionLink& session,
                            const ComPtr<IQERangeInfoNode>& recordSelection = nullptr,
                            const ComPtr<IQEParameterValues>& parameterValues = nullptr);

// Sorted, without doubles and no more than wanted, as far as sources haven't seen to it.
ComPtr<IQERowset> arranged(ComPtr<IQERowset> rowset, const RowArrangement& arrangement, bool isCaseSensitive,
                           const SessionLink& session);

// To the first row, if there is one.
ComPtr<IQERowset> atFirstRow(ComPtr<IQERowset> rowset);

}  // namespace tv
