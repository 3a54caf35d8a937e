/*
 * Tests trees of joined tables and trees of join conditions. The fixture holds three tables, told
 * apart by their addresses, and builds nodes that refer to them. Walks are started by a First
 * function and continued by the matching Next or Walk function until it answers
 * DbErr_NoMoreRecords. The other tests cover refused calls, replaced children and the kinds that a
 * side can have.
 */
#include "driverkit/join_tree.h"

#include <gtest/gtest.h>

#include "driverkit/values.h"

namespace tv {
namespace {

class JoinTrees : public testing::Test {
 protected:
  JoinTree join(DbTableInfo* first, DbTableInfo* second) {
    JoinTree node(new DbJoinTreeNode);
    EXPECT_EQ(DbJoinTreeAddFirstTable(*node, first), DbErr_NoError);
    EXPECT_EQ(DbJoinTreeAddSecondTable(*node, second), DbErr_NoError);
    return node;
  }

  Owned<DbValue> field(DbTableInfo& table) {
    DbFieldInfo field;
    field.table = &table;
    Owned<DbValue> value;
    SetDbValueField(*value, &field);
    return value;
  }
  LinkTree equal(Owned<DbValue> from, Owned<DbValue> to) {
    LinkTree node(new DbLinkTreeNode);
    EXPECT_EQ(DbLinkTreeAddFromSide(*node, std::move(from)), DbErr_NoError);
    EXPECT_EQ(DbLinkTreeAddToSide(*node, std::move(to)), DbErr_NoError);
    return node;
  }
  // (a = b) and (c = 'text')
  LinkTree conditions() {
    // Both sides are subtrees: root->from is the comparison of a and b, root->to that of c and the
    // text.
    LinkTree node(new DbLinkTreeNode);
    EXPECT_EQ(DbLinkTreeSetFromSide(*node, equal(field(a), field(b))), DbErr_NoError);
    EXPECT_EQ(DbLinkTreeSetToSide(*node, equal(field(c), makeTextValue(u"text"))), DbErr_NoError);
    return node;
  }

  // Collects the tables in the order of the walk; side picks one side of the comparisons, and 0
  // takes both.
  std::vector<DbTableInfo*> fieldTables(DbLinkTreeNode& root, std::uint32_t side) {
    std::vector<DbTableInfo*> tables;
    DbTableInfo* table;
    DbErr status = DbLinkTreeFirstFieldTable(root, side, table);
    for (; status == DbErr_NoError; status = DbLinkTreeNextFieldTable(root, side, table)) tables.push_back(table);
    EXPECT_EQ(status, DbErr_NoMoreRecords);
    return tables;
  }

  DbTableInfo a, b, c;
};

TEST_F(JoinTrees, WalksTablesAndJoins) {
  JoinTree root(new DbJoinTreeNode);
  ASSERT_EQ(DbJoinTreeSetFirstChild(*root, join(&a, &b)), DbErr_NoError);
  ASSERT_EQ(DbJoinTreeAddSecondTable(*root, &c), DbErr_NoError);
  EXPECT_EQ(root->firstChild->parent, root.get());

  // The second round shows that the First functions start over after a walk has run out.
  for (int round = 0; round < 2; ++round) {
    DbTableInfo* table;
    EXPECT_EQ(DbJoinTreeFirstTable(*root, table), DbErr_NoError);
    EXPECT_EQ(table, &a);
    for (DbTableInfo* expected : {&b, &c}) {
      EXPECT_EQ(DbJoinTreeWalkTables(*root, table), DbErr_NoError);
      EXPECT_EQ(table, expected);
    }
    EXPECT_EQ(DbJoinTreeWalkTables(*root, table), DbErr_NoMoreRecords);

    DbJoinTreeNode* node;
    // An inner join comes before the one that contains it, so the join of a and b precedes the
    // root.
    EXPECT_EQ(DbJoinTreeFirstJoin(*root, node), DbErr_NoError);
    EXPECT_EQ(node, root->firstChild);
    EXPECT_EQ(DbJoinTreeNextJoin(*root, node), DbErr_NoError);
    EXPECT_EQ(node, root.get());
    EXPECT_EQ(DbJoinTreeNextJoin(*root, node), DbErr_NoMoreRecords);
  }
}

TEST_F(JoinTrees, RefusesMisuse) {
  JoinTree root(new DbJoinTreeNode);
  std::uint32_t kind;
  DbTableInfo* table = &a;
  DbJoinTreeNode* node;
  EXPECT_EQ(DbJoinTreeGetFirstChildKind(*root, kind), DbErr_JoinTreeMisuse);
  EXPECT_EQ(DbJoinTreeAddSecondTable(*root, &b), DbErr_NoError);
  EXPECT_EQ(DbJoinTreeAddSecondTable(*root, &a), DbErr_JoinTreeMisuse);
  EXPECT_EQ(DbJoinTreeGetFirstTable(*root, table), DbErr_NoError);
  EXPECT_EQ(table, nullptr);
  // With one child set, the missing first child is reported as unset rather than as misuse.
  EXPECT_EQ(DbJoinTreeGetFirstChildKind(*root, kind), DbErr_NoError);
  EXPECT_EQ(kind, DbJoinNode_Unset);
  EXPECT_EQ(DbJoinTreeFirstJoin(*root, node), DbErr_Unexpected);

  // A node that holds a table is a leaf: it takes no children, and no walk of tables starts from
  // it.
  DbJoinTreeNode& leaf = *root->secondChild;
  EXPECT_EQ(DbJoinTreeAddFirstTable(leaf, &a), DbErr_JoinTreeMisuse);
  EXPECT_EQ(DbJoinTreeSetFirstChild(leaf, join(&a, &b)), DbErr_JoinTreeMisuse);
  EXPECT_EQ(DbJoinTreeFirstTable(leaf, table), DbErr_JoinTreeMisuse);

  EXPECT_EQ(DbJoinTreeSetFirstChild(*root, join(&a, &b)), DbErr_NoError);
  EXPECT_EQ(DbJoinTreeGetFirstTable(*root, table), DbErr_JoinTreeMisuse);
}

TEST_F(JoinTrees, ReplacedChildIsFreedUnlessItHangsElsewhere) {
  JoinTree root = join(&a, &b);
  JoinTree between(new DbJoinTreeNode);
  DbJoinTreeNode* leaf = root->firstChild;
  // The leaf now hangs under between, while root->firstChild still points at it. Replacing the
  // root's first child in the next step must therefore not free the leaf.
  ASSERT_EQ(DbJoinTreeSetFirstChild(*between, JoinTree(leaf)), DbErr_NoError);
  ASSERT_EQ(DbJoinTreeSetFirstChild(*root, std::move(between)), DbErr_NoError);
  EXPECT_EQ(root->firstChild->firstChild->table, &a);
  // This time the replaced subtree hangs nowhere else, so the node in between and its leaf go with
  // it.
  ASSERT_EQ(DbJoinTreeSetFirstChild(*root, join(&b, &c)), DbErr_NoError);
  DbJoinTreeSetLinkTree(*root, conditions());
  DbJoinTreeSetLinkTree(*root, conditions());
  EXPECT_EQ(root->linkTree->joinNode, root.get());
}

TEST_F(JoinTrees, FieldTablesOfASide) {
  const LinkTree root = conditions();
  // The side is that of each comparison, not of the root: c lies under root->to but stands on the
  // left of its own comparison. The text has no table.
  EXPECT_EQ(fieldTables(*root, DbLinkTreeNode::fromSide), (std::vector{&a, &c}));
  EXPECT_EQ(fieldTables(*root, DbLinkTreeNode::toSide), (std::vector{&b}));
  EXPECT_EQ(fieldTables(*root, 0), (std::vector{&a, &b, &c}));
}

TEST_F(JoinTrees, OperatorsComeAfterTheirSides) {
  const LinkTree root = conditions();
  DbLinkTreeNode* link;
  EXPECT_EQ(DbLinkTreeFirstOperator(*root, link), DbErr_NoError);
  // A node is visited after both of its sides: a = b, then c = 'text', then the root that joins
  // them.
  for (DbLinkTreeNode* expected : {root->from, root->to, root.get()}) {
    EXPECT_EQ(link, expected);
    const bool isLast = expected == root.get();
    EXPECT_EQ(DbLinkTreeNextOperator(*root, link), isLast ? DbErr_NoMoreRecords : DbErr_NoError);
  }

  // An operand walked by itself counts as a single step.
  DbLinkTreeNode& operand = *root->from->from;
  EXPECT_EQ(DbLinkTreeFirstOperator(operand, link), DbErr_NoError);
  EXPECT_EQ(link, &operand);
  EXPECT_EQ(DbLinkTreeNextOperator(operand, link), DbErr_NoMoreRecords);
}

TEST_F(JoinTrees, KindsOfSides) {
  const LinkTree root = conditions();
  std::uint32_t kind;
  EXPECT_EQ(DbLinkTreeGetFromSideKind(*root, kind), DbErr_NoError);
  EXPECT_EQ(kind, DbLinkSide_Subtree);
  EXPECT_EQ(DbLinkTreeGetFromSideKind(*root->to, kind), DbErr_NoError);
  EXPECT_EQ(kind, DbLinkSide_Field);
  EXPECT_EQ(DbLinkTreeGetToSideKind(*root->to, kind), DbErr_NoError);
  EXPECT_EQ(kind, DbLinkSide_Literal);
  EXPECT_EQ(DbLinkTreeGetFromSideKind(*root->to->to, kind), DbErr_LinkTreeMisuse);
  // The failed call resets kind, which held DbLinkSide_Literal before.
  EXPECT_EQ(kind, DbLinkSide_Unset);

  // A range can't stand as a side of this comparison, which shows when its kind is asked for, not
  // when it is added.
  const auto range = makeRangeValue(QEStringValue, MakeDbRangeValue(QEStringValue, nullptr, true, nullptr, true));
  const LinkTree wrong = equal(range, field(a));
  EXPECT_EQ(DbLinkTreeGetFromSideKind(*wrong, kind), DbErr_WrongOperand);

  DbValue* value;
  EXPECT_EQ(DbLinkTreeGetToSideValue(*root, value), DbErr_LinkTreeMisuse);
  EXPECT_EQ(DbLinkTreeGetToSideValue(*root->to, value), DbErr_NoError);
  EXPECT_EQ(value->valueType, QEStringValue);
  // Unlike a join tree's first child, a side that is already taken is not replaced.
  EXPECT_EQ(DbLinkTreeAddToSide(*root, field(a)), DbErr_LinkTreeMisuse);
  EXPECT_EQ(DbLinkTreeSetToSide(*root, conditions()), DbErr_LinkTreeMisuse);
  EXPECT_EQ(DbLinkTreeSetToSide(*root->to->to, conditions()), DbErr_LinkTreeMisuse);
}

}  // namespace
}  // namespace tv
