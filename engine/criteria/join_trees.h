#pragma once

#include <tvqe/joins.h>

#include "core/session_link.h"
#include "driverkit/join_tree.h"
#include "session/tables/field_records.h"

// What the engine does with the trees that join a query's tables. All of these throw QEException; a tree that
// holds itself ends in E_UNEXPECTED.
namespace tv {

// ---- For drivers ----

// Every node of the result knows the IQEJoinNode that it was made from as its userData, without a reference.
// A table without a record is left out.
JoinTree BuildDbJoinTree(IQEJoinNode* join, const SessionRef& session, const TableRecords& tables);
LinkTree BuildDbLinkTree(IQELinkNode* links, const SessionRef& session, const TableRecords& tables);

// ---- For the planner ----

// The nodes of a copy are new; it shares tables, fields and values with its source.
ComPtr<IQEJoinNode> CopyJoinTree(IQEJoinNode* join, const SessionLink& session);
ComPtr<IQELinkNode> CopyLinkTree(IQELinkNode* links, const SessionLink& session);

// What is left of a condition without its unset links: the node itself, one below it, or null for nothing.
ComPtr<IQELinkNode> PruneLinkTree(IQELinkNode* links);
// Prunes the links of all joins, and puts a table in the place of each sub-tree that has no links.
void NormalizeJoinTree(IQEJoinNode* join);

// From left to right. A table that stands in the tree twice comes twice.
std::vector<ComPtr<IQETable>> CollectJoinTreeTables(IQEJoinNode* join);

// Whether both join the same tables in the same way. Their links don't count.
bool JoinTreesEqual(IQEJoinNode* a, IQEJoinNode* b);

}  // namespace tv
