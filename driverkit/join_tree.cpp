/*
 * Builds and reads two kinds of binary tree: joins with tables as leaves, and link conditions with
 * operands as leaves. Helpers take a pointer to member for the side they work on, so the exported
 * functions for first and second, or from and to, share one implementation. Setters take ownership
 * of what they hang in and point its parent at the new node. Walks keep no cursor: a First
 * function clears flags in the nodes, and every further step starts at the root again and follows
 * the flags to the next result. A walk must therefore be continued with the same root, and the
 * tree left alone meanwhile.
 */
#include "driverkit/join_tree.h"

#include <utility>

namespace tv {
namespace {

// ---- Joins ----

using JoinSlot = DbJoinTreeNode* DbJoinTreeNode::*;

// A missing child is no error and leaves the kind unset. A child that is neither join nor table is
// misuse, though its kind has been stored by then.
DbErr childKind(const DbJoinTreeNode& node, JoinSlot slot, std::uint32_t& kind) {
  kind = DbJoinNode_Unset;
  if (node.nodeKind != DbJoinNode_Join) return DbErr_JoinTreeMisuse;
  const DbJoinTreeNode* child = node.*slot;
  if (!child) return DbErr_NoError;
  kind = child->nodeKind;
  return kind == DbJoinNode_Join || kind == DbJoinNode_Table ? DbErr_NoError : DbErr_JoinTreeMisuse;
}

DbErr getChild(const DbJoinTreeNode& node, JoinSlot slot, DbJoinTreeNode*& child) {
  child = nullptr;
  if (node.nodeKind != DbJoinNode_Join) return DbErr_JoinTreeMisuse;
  child = node.*slot;
  return DbErr_NoError;
}

DbErr getTable(const DbJoinTreeNode& node, JoinSlot slot, DbTableInfo*& table) {
  table = nullptr;
  DbJoinTreeNode* child;
  if (DbErr status = getChild(node, slot, child)) return status;
  if (!child) return DbErr_NoError;
  if (child->nodeKind != DbJoinNode_Table) return DbErr_JoinTreeMisuse;
  table = child->table;
  return DbErr_NoError;
}

// The child is taken by value, so when a table node refuses it, it is freed on return. A null
// child empties the slot.
DbErr setChild(DbJoinTreeNode& node, JoinSlot slot, JoinTree child) {
  if (node.nodeKind == DbJoinNode_Table) return DbErr_JoinTreeMisuse;
  node.nodeKind = DbJoinNode_Join;
  // The parent is set before the old child is looked at, because the test below relies on parents
  // to tell who owns a node.
  if (child) child->parent = &node;
  DbJoinTreeNode* replaced = std::exchange(node.*slot, child.release());
  // The old child is freed only if it still belongs here. To put a join B between node A and its
  // table T, a caller hangs T under B first, which makes B its parent; setting B in A then
  // replaces T without freeing it. Setting the same child again frees nothing either.
  if (replaced && replaced != node.*slot && replaced->parent == &node) Owned<DbJoinTreeNode>::destroy(replaced);
  return DbErr_NoError;
}

DbErr addTable(DbJoinTreeNode& node, JoinSlot slot, DbTableInfo* table) {
  if (node.nodeKind == DbJoinNode_Table) return DbErr_JoinTreeMisuse;
  node.nodeKind = DbJoinNode_Join;
  // setChild would replace what is there, so a taken slot has to be refused before it is called.
  if (node.*slot) return DbErr_JoinTreeMisuse;
  JoinTree child(new DbJoinTreeNode);
  child->nodeKind = DbJoinNode_Table;
  child->table = table;
  return setChild(node, slot, std::move(child));
}

// Ties a slot to the flag that tells whether the table walk is done with it. The order of the
// array makes walks go from left to right.
struct JoinSide {
  JoinSlot child;
  std::uint16_t DbJoinTreeNode::*isWalked;
};
constexpr JoinSide joinSides[] = {{&DbJoinTreeNode::firstChild, &DbJoinTreeNode::firstSideWalked},
                                  {&DbJoinTreeNode::secondChild, &DbJoinTreeNode::secondSideWalked}};

template <class Action>
void forEachJoin(DbJoinTreeNode* node, Action action) {
  // Tables and unset nodes end the descent, so the action sees joins only, each before those below
  // it.
  if (!node || node->nodeKind != DbJoinNode_Join) return;
  action(*node);
  for (const JoinSide& side : joinSides) forEachJoin(node->*side.child, action);
}

// ---- Links ----

using LinkSlot = DbLinkTreeNode* DbLinkTreeNode::*;

DbErr sideKind(const DbLinkTreeNode& node, LinkSlot slot, std::uint32_t& kind) {
  kind = DbLinkSide_Unset;
  if (node.nodeKind != DbLinkNode_Operator) return DbErr_LinkTreeMisuse;
  const DbLinkTreeNode* side = node.*slot;
  if (!side) {
    kind = DbLinkSide_Nothing;
    return DbErr_NoError;
  }
  if (side->nodeKind == DbLinkNode_Operator) {
    kind = DbLinkSide_Subtree;
    return DbErr_NoError;
  }
  if (side->nodeKind != DbLinkNode_Operand) return DbErr_LinkTreeMisuse;
  // An operand node without a value counts as kind none and is answered as a wrong operand, not as
  // an empty side.
  const std::uint32_t valueKind = side->operand ? side->operand->valueKind : DbValueKind_None;
  if (valueKind != DbValueKind_Field && valueKind != DbValueKind_Single) return DbErr_WrongOperand;
  kind = valueKind == DbValueKind_Field ? DbLinkSide_Field : DbLinkSide_Literal;
  return DbErr_NoError;
}

DbErr getSide(const DbLinkTreeNode& node, LinkSlot slot, DbLinkTreeNode*& side) {
  side = nullptr;
  if (node.nodeKind != DbLinkNode_Operator) return DbErr_LinkTreeMisuse;
  side = node.*slot;
  return DbErr_NoError;
}

// An empty side gives a null value and no error, while a subtree is misuse, since only operand
// nodes carry a value.
DbErr getValue(const DbLinkTreeNode& node, LinkSlot slot, DbValue*& value) {
  value = nullptr;
  DbLinkTreeNode* side;
  if (DbErr status = getSide(node, slot, side)) return status;
  if (!side) return DbErr_NoError;
  if (side->nodeKind != DbLinkNode_Operand) return DbErr_LinkTreeMisuse;
  value = side->operand;
  return DbErr_NoError;
}

DbErr setSide(DbLinkTreeNode& node, LinkSlot slot, LinkTree side) {
  // Unlike setChild this never replaces: a taken side fails, and the side passed in is freed on
  // return.
  if (node.*slot || node.nodeKind == DbLinkNode_Operand) return DbErr_LinkTreeMisuse;
  node.nodeKind = DbLinkNode_Operator;
  if (side) side->parent = &node;
  node.*slot = side.release();
  return DbErr_NoError;
}

DbErr addSide(DbLinkTreeNode& node, LinkSlot slot, Owned<DbValue> value) {
  if (node.nodeKind == DbLinkNode_Operand) return DbErr_LinkTreeMisuse;
  node.nodeKind = DbLinkNode_Operator;
  LinkTree side(new DbLinkTreeNode);
  side->nodeKind = DbLinkNode_Operand;
  // The value is released only once the new node exists, so it keeps its owner if the allocation
  // throws. From here on the node carries it, also into a setSide that fails.
  side->operand = value.release();
  return setSide(node, slot, std::move(side));
}

// The id lets nextField compare a side with the one its caller asks for.
struct LinkSide {
  std::uint32_t id;
  LinkSlot node;
  std::uint16_t DbLinkTreeNode::*isWalked;
};
constexpr LinkSide linkSides[] = {
    {DbLinkTreeNode::fromSide, &DbLinkTreeNode::from, &DbLinkTreeNode::fromSideWalked},
    {DbLinkTreeNode::toSide, &DbLinkTreeNode::to, &DbLinkTreeNode::toSideWalked},
};

template <class Action>
void forEachOperator(DbLinkTreeNode* node, Action action) {
  // Unset nodes are visited too, unlike in forEachJoin; only operands end the descent.
  if (!node || node->nodeKind == DbLinkNode_Operand) return;
  action(*node);
  for (const LinkSide& side : linkSides) forEachOperator(node->*side.node, action);
}

// Finds the next field from left to right. For (a.x = b.y) AND (a.z = 5), the from side gives x
// and then z, and the to side gives y alone, as 5 is a literal.
DbErr nextField(DbLinkTreeNode& node, std::uint32_t wantedSide, DbFieldInfo*& field) {
  for (const LinkSide& side : linkSides) {
    if (node.*side.isWalked) continue;
    std::uint32_t kind;
    if (DbErr status = sideKind(node, side.node, kind)) return status;
    DbLinkTreeNode* next = node.*side.node;
    // sideKind reports an empty side without an error, but an operator that is walked needs both.
    if (!next) return DbErr_LinkTreeMisuse;
    // Subtrees are entered whatever side is wanted, because the side counts at the comparison that
    // holds the field, not at the operators above it. The flag here stays clear while the subtree
    // still yields fields.
    if (kind == DbLinkSide_Subtree && nextField(*next, wantedSide, field) == DbErr_NoError) return DbErr_NoError;
    // Marked before the filter, so a literal or a field on the other side is passed over once and
    // not met again.
    node.*side.isWalked = 1;
    const bool isOther =
        wantedSide != side.id && (wantedSide == DbLinkTreeNode::fromSide || wantedSide == DbLinkTreeNode::toSide);
    if (kind != DbLinkSide_Field || isOther) continue;
    field = static_cast<DbFieldInfo*>(next->operand->data);
    return DbErr_NoError;
  }
  return DbErr_NoMoreRecords;
}

}  // namespace

DbErr DbJoinTreeGetFirstChildKind(const DbJoinTreeNode& node, std::uint32_t& kind) {
  return childKind(node, &DbJoinTreeNode::firstChild, kind);
}
DbErr DbJoinTreeGetSecondChildKind(const DbJoinTreeNode& node, std::uint32_t& kind) {
  return childKind(node, &DbJoinTreeNode::secondChild, kind);
}
DbErr DbJoinTreeGetFirstChild(const DbJoinTreeNode& node, DbJoinTreeNode*& child) {
  return getChild(node, &DbJoinTreeNode::firstChild, child);
}
DbErr DbJoinTreeGetSecondChild(const DbJoinTreeNode& node, DbJoinTreeNode*& child) {
  return getChild(node, &DbJoinTreeNode::secondChild, child);
}
DbErr DbJoinTreeGetFirstTable(const DbJoinTreeNode& node, DbTableInfo*& table) {
  return getTable(node, &DbJoinTreeNode::firstChild, table);
}
DbErr DbJoinTreeGetSecondTable(const DbJoinTreeNode& node, DbTableInfo*& table) {
  return getTable(node, &DbJoinTreeNode::secondChild, table);
}
DbErr DbJoinTreeSetFirstChild(DbJoinTreeNode& node, JoinTree child) {
  return setChild(node, &DbJoinTreeNode::firstChild, std::move(child));
}
DbErr DbJoinTreeSetSecondChild(DbJoinTreeNode& node, JoinTree child) {
  return setChild(node, &DbJoinTreeNode::secondChild, std::move(child));
}
DbErr DbJoinTreeAddFirstTable(DbJoinTreeNode& node, DbTableInfo* table) {
  return addTable(node, &DbJoinTreeNode::firstChild, table);
}
DbErr DbJoinTreeAddSecondTable(DbJoinTreeNode& node, DbTableInfo* table) {
  return addTable(node, &DbJoinTreeNode::secondChild, table);
}

// Only the top link node points back to its join. The tree that was there before is freed, and
// null just removes it.
void DbJoinTreeSetLinkTree(DbJoinTreeNode& node, LinkTree links) {
  if (links) links->joinNode = &node;
  Owned<DbLinkTreeNode>::destroy(std::exchange(node.linkTree, links.release()));
}

DbErr DbJoinTreeFirstTable(DbJoinTreeNode& root, DbTableInfo*& table) {
  forEachJoin(&root, [](DbJoinTreeNode& node) { node.firstSideWalked = node.secondSideWalked = 0; });
  return DbJoinTreeWalkTables(root, table);
}

// Each call gives one table. For a join of A with a join of B and C, the first call marks the
// root's first side and returns A. The next two go down the second side, which stays unmarked
// while B and C come out. The fourth finds nothing there, marks it and ends the walk.
DbErr DbJoinTreeWalkTables(DbJoinTreeNode& root, DbTableInfo*& table) {
  table = nullptr;
  for (const JoinSide& side : joinSides) {
    if (root.*side.isWalked) continue;
    std::uint32_t kind;
    if (DbErr status = childKind(root, side.child, kind)) return status;
    DbJoinTreeNode* child = root.*side.child;
    if (kind == DbJoinNode_Join && DbJoinTreeWalkTables(*child, table) == DbErr_NoError) return DbErr_NoError;
    // Reached for a table, an empty side or a join that has run out, so none of them is looked at
    // again.
    root.*side.isWalked = 1;
    if (kind != DbJoinNode_Table) continue;
    table = child->table;
    return DbErr_NoError;
  }
  return DbErr_NoMoreRecords;
}

DbErr DbJoinTreeFirstJoin(DbJoinTreeNode& root, DbJoinTreeNode*& join) {
  forEachJoin(&root, [](DbJoinTreeNode& node) { node.joinWalked = 0; });
  return DbJoinTreeNextJoin(root, join);
}

// Goes down to a join whose child joins have all been walked, marks it and returns it. With K as
// the first child of J, the first call gives K, the second J and the third the end.
DbErr DbJoinTreeNextJoin(DbJoinTreeNode& root, DbJoinTreeNode*& join) {
  join = nullptr;
  if (root.joinWalked) return DbErr_NoMoreRecords;
  for (const JoinSide& side : joinSides) {
    std::uint32_t kind;
    if (DbErr status = childKind(root, side.child, kind)) return status;
    DbJoinTreeNode* child = root.*side.child;
    // A join must have its first child; an empty second side is passed over.
    if (!child && side.child == &DbJoinTreeNode::firstChild) return DbErr_Unexpected;
    if (kind == DbJoinNode_Join && !child->joinWalked) return DbJoinTreeNextJoin(*child, join);
  }
  root.joinWalked = 1;
  join = &root;
  return DbErr_NoError;
}

DbErr DbLinkTreeGetFromSideKind(const DbLinkTreeNode& node, std::uint32_t& kind) {
  return sideKind(node, &DbLinkTreeNode::from, kind);
}
DbErr DbLinkTreeGetToSideKind(const DbLinkTreeNode& node, std::uint32_t& kind) {
  return sideKind(node, &DbLinkTreeNode::to, kind);
}
DbErr DbLinkTreeGetFromSide(const DbLinkTreeNode& node, DbLinkTreeNode*& side) {
  return getSide(node, &DbLinkTreeNode::from, side);
}
DbErr DbLinkTreeGetToSide(const DbLinkTreeNode& node, DbLinkTreeNode*& side) {
  return getSide(node, &DbLinkTreeNode::to, side);
}
DbErr DbLinkTreeGetFromSideValue(const DbLinkTreeNode& node, DbValue*& value) {
  return getValue(node, &DbLinkTreeNode::from, value);
}
DbErr DbLinkTreeGetToSideValue(const DbLinkTreeNode& node, DbValue*& value) {
  return getValue(node, &DbLinkTreeNode::to, value);
}
DbErr DbLinkTreeSetFromSide(DbLinkTreeNode& node, LinkTree side) {
  return setSide(node, &DbLinkTreeNode::from, std::move(side));
}
DbErr DbLinkTreeSetToSide(DbLinkTreeNode& node, LinkTree side) {
  return setSide(node, &DbLinkTreeNode::to, std::move(side));
}
DbErr DbLinkTreeAddFromSide(DbLinkTreeNode& node, Owned<DbValue> value) {
  return addSide(node, &DbLinkTreeNode::from, std::move(value));
}
DbErr DbLinkTreeAddToSide(DbLinkTreeNode& node, Owned<DbValue> value) {
  return addSide(node, &DbLinkTreeNode::to, std::move(value));
}

DbErr DbLinkTreeFirstOperator(DbLinkTreeNode& root, DbLinkTreeNode*& link) {
  // forEachOperator skips a root that is an operand, yet the walk returns such a root as well.
  // Without this line its flag would stay set and the next walk would end at once.
  root.operatorWalked = 0;
  forEachOperator(&root, [](DbLinkTreeNode& node) { node.operatorWalked = 0; });
  return DbLinkTreeNextOperator(root, link);
}

// Operators come after those below them, as joins do. Operands and empty sides are stepped over
// without an error.
DbErr DbLinkTreeNextOperator(DbLinkTreeNode& root, DbLinkTreeNode*& link) {
  link = nullptr;
  if (root.operatorWalked) return DbErr_NoMoreRecords;
  for (const LinkSide& side : linkSides) {
    DbLinkTreeNode* next = root.*side.node;
    if (next && next->nodeKind == DbLinkNode_Operator && !next->operatorWalked) {
      return DbLinkTreeNextOperator(*next, link);
    }
  }
  root.operatorWalked = 1;
  link = &root;
  return DbErr_NoError;
}

DbErr DbLinkTreeFirstFieldTable(DbLinkTreeNode& root, std::uint32_t side, DbTableInfo*& table) {
  forEachOperator(&root, [](DbLinkTreeNode& node) { node.fromSideWalked = node.toSideWalked = 0; });
  return DbLinkTreeNextFieldTable(root, side, table);
}

// The side has to stay the same through a walk, as fields passed over for one side are already
// marked. A table comes once for each of its fields, so callers may get it repeatedly.
DbErr DbLinkTreeNextFieldTable(DbLinkTreeNode& root, std::uint32_t side, DbTableInfo*& table) {
  table = nullptr;
  DbFieldInfo* field = nullptr;
  if (DbErr status = nextField(root, side, field)) return status;
  if (!field || !field->table) return DbErr_LinkTreeMisuse;
  table = field->table;
  return DbErr_NoError;
}

}  // namespace tv
