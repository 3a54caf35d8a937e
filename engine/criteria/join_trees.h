#pragma once

#include <tvqe/joins.h>

#include "core/session_link.h"
#include "driverkit/join_tree.h"
#include "session/tables/field_records.h"

// The trees that join a query's tables, as drivers get them. All of these throw QEException; a tree that
// holds itself ends in E_UNEXPECTED.
namespace tv {

// Every node of the result knows the IQEJoinNode that it was made from as its userData, without a reference.
// A table without a record is left out.
JoinTree BuildDbJoinTree(IQEJoinNode* join, const SessionRef& session, const TableRecords& tables);
LinkTree BuildDbLinkTree(IQELinkNode* links, const SessionRef& session, const TableRecords& tables);

// From left to right. A table that stands in the tree twice comes twice.
std::vector<ComPtr<IQETable>> CollectJoinTreeTables(IQEJoinNode* join);

}  // namespace tv
