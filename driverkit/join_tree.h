#pragma once

#include <tvqe/driver_api.h>

#include <memory>

#include "driverkit/records.h"

// Building, inspecting and walking the join and link trees of a query. Misuse is answered with
// DbErr_JoinTreeMisuse or DbErr_LinkTreeMisuse.
namespace tv {

struct FreeTree {
  template <class Node>
  void operator()(Node* node) const noexcept {
    Owned<Node>::destroy(node);
  }
};
using JoinTree = std::unique_ptr<DbJoinTreeNode, FreeTree>;
using LinkTree = std::unique_ptr<DbLinkTreeNode, FreeTree>;

// ---- Joins ----

// The kind of a child; DbJoinNode_Unset: there is none.
DbErr DbJoinTreeGetFirstChildKind(const DbJoinTreeNode& node, std::uint32_t& kind);
DbErr DbJoinTreeGetSecondChildKind(const DbJoinTreeNode& node, std::uint32_t& kind);
DbErr DbJoinTreeGetFirstChild(const DbJoinTreeNode& node, DbJoinTreeNode*& child);
DbErr DbJoinTreeGetSecondChild(const DbJoinTreeNode& node, DbJoinTreeNode*& child);
// Null when there is no child.
DbErr DbJoinTreeGetFirstTable(const DbJoinTreeNode& node, DbTableInfo*& table);
DbErr DbJoinTreeGetSecondTable(const DbJoinTreeNode& node, DbTableInfo*& table);

// These make the node a join. Setting takes the child over and frees the one it replaces, unless that
// one hangs elsewhere by now; adding fails when there is a child.
DbErr DbJoinTreeSetFirstChild(DbJoinTreeNode& node, JoinTree child);
DbErr DbJoinTreeSetSecondChild(DbJoinTreeNode& node, JoinTree child);
DbErr DbJoinTreeAddFirstTable(DbJoinTreeNode& node, DbTableInfo* table);
DbErr DbJoinTreeAddSecondTable(DbJoinTreeNode& node, DbTableInfo* table);
void DbJoinTreeSetLinkTree(DbJoinTreeNode& node, LinkTree links);

// Walks go on until DbErr_NoMoreRecords. Their position is kept in the nodes: one walk of a kind at a
// time. Tables come from left to right, joins after those below them.
DbErr DbJoinTreeFirstTable(DbJoinTreeNode& root, DbTableInfo*& table);
DbErr DbJoinTreeWalkTables(DbJoinTreeNode& root, DbTableInfo*& table);
DbErr DbJoinTreeFirstJoin(DbJoinTreeNode& root, DbJoinTreeNode*& join);
DbErr DbJoinTreeNextJoin(DbJoinTreeNode& root, DbJoinTreeNode*& join);

// ---- Links ----

// What stands on a side, numbered as QELinkOperandTypeEnum.
enum DbLinkSideKind : std::uint32_t {
  DbLinkSide_Subtree = 0,
  DbLinkSide_Field = 1,
  DbLinkSide_Literal = 2,
  DbLinkSide_Nothing = 3,
  DbLinkSide_Unset = 4,
};
// DbErr_WrongOperand for an operand that is neither a field nor a single value.
DbErr DbLinkTreeGetFromSideKind(const DbLinkTreeNode& node, std::uint32_t& kind);
DbErr DbLinkTreeGetToSideKind(const DbLinkTreeNode& node, std::uint32_t& kind);
DbErr DbLinkTreeGetFromSide(const DbLinkTreeNode& node, DbLinkTreeNode*& side);
DbErr DbLinkTreeGetToSide(const DbLinkTreeNode& node, DbLinkTreeNode*& side);
DbErr DbLinkTreeGetFromSideValue(const DbLinkTreeNode& node, DbValue*& value);
DbErr DbLinkTreeGetToSideValue(const DbLinkTreeNode& node, DbValue*& value);

// These make the node an operator, and fail when the side is taken.
DbErr DbLinkTreeSetFromSide(DbLinkTreeNode& node, LinkTree side);
DbErr DbLinkTreeSetToSide(DbLinkTreeNode& node, LinkTree side);
DbErr DbLinkTreeAddFromSide(DbLinkTreeNode& node, Owned<DbValue> value);
DbErr DbLinkTreeAddToSide(DbLinkTreeNode& node, Owned<DbValue> value);

DbErr DbLinkTreeFirstOperator(DbLinkTreeNode& root, DbLinkTreeNode*& link);
DbErr DbLinkTreeNextOperator(DbLinkTreeNode& root, DbLinkTreeNode*& link);
// The tables of the fields that stand on one side of their comparisons, DbLinkTreeNode::fromSide or
// toSide; on both for any other value.
DbErr DbLinkTreeFirstFieldTable(DbLinkTreeNode& root, std::uint32_t side, DbTableInfo*& table);
DbErr DbLinkTreeNextFieldTable(DbLinkTreeNode& root, std::uint32_t side, DbTableInfo*& table);

}  // namespace tv
