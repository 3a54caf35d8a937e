/*
 * Builds join and link nodes through the session, then checks how the nodes behave and which
 * driver trees BuildDbJoinTree and BuildDbLinkTree make of them. The fixture has three tables, but
 * its map of records covers only two; the third plays a table outside the query. Whether a table
 * is in that map decides if a side of a join is kept and if a link can be built.
 */
#include "criteria/join_trees.h"
#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

struct Joins : TablesTest {
  // A null table leaves that side unset, and links may be null as well.
  ComPtr<IQEJoinNode> join(IQETable* from, IQETable* to, IQELinkNode* links = nullptr) {
    ComPtr<IQEJoinNode> node;
    EXPECT_EQ(session->CreateJoinNode(node.put()), S_OK);
    node->put_FromTable(from);
    node->put_ToTable(to);
    node->put_Links(links);
    node->put_JoinType(QEInnerJoin);
    return node;
  }
  ComPtr<IQELinkNode> link(QELinkOperatorEnum linkOperator = QEUnknownLink) {
    ComPtr<IQELinkNode> node;
    EXPECT_EQ(session->CreateLinkNode(node.put()), S_OK);
    node->put_LinkOperator(linkOperator);
    return node;
  }
  ComPtr<IQELinkNode> equal(IQEField* from, IQEField* to) {
    auto node = link(QEEqualLink);
    node->put_FromField(from);
    node->put_ToField(to);
    return node;
  }
  static ComPtr<IQEField> field(const ComPtr<IQETable>& table, const char16_t* name) {
    ComPtr<IQEField> field;
    EXPECT_EQ(table->MakeField(Bstr(name).get(), nullptr, QEInt32sValue, QEFieldKind_Database, 4, 0, field.put()),
              S_OK);
    return field;
  }

  ComPtr<IQETable> a = makeTable(u"A");
  ComPtr<IQETable> b = makeTable(u"B");
  ComPtr<IQETable> c = makeTable(u"C");
  ComPtr<IQEField> ax = field(a, u"x");
  ComPtr<IQEField> by = field(b, u"y");
  Owned<DbTableInfo> recordOfA, recordOfB;
  // Holds raw pointers to the two records above, so it must be declared after them.
  TableRecords records{{a.get(), recordOfA.get()}, {b.get(), recordOfB.get()}};
};

TEST_F(Joins, MissingPartsAreFailuresWithAndWithoutAnErrorObject) {
  ComPtr<IQEJoinNode> node;
  session->CreateJoinNode(node.put());
  EXPECT_EQ(ask(node.get(), &IQEJoinNode::get_EnforceJoin), QETableJoinEnforcedNotEnforced);
  ComPtr<IQETable> table;
  EXPECT_EQ(node->get_FromTable(table.put()), E_FAIL);
  // An unset table gives E_FAIL without reporting anything, whereas the null pointer in the next
  // call is reported and raises the count to 1.
  EXPECT_EQ(errorCount(), 0);
  EXPECT_EQ(node->get_Links(nullptr), E_POINTER);
  EXPECT_EQ(errorCount(), 1);

  ComPtr<IQELink> simple;
  session->CreateLink(simple.put());
  EXPECT_EQ(ask(simple.get(), &IQELink::get_LinkOperator), QEEqualLink);
  EXPECT_EQ(ask(simple.get(), &IQELink::get_JoinType), QEInnerJoin);
  ComPtr<IQEField> from;
  // Clears whatever earlier calls left behind, so that the error object found below can only come
  // from get_FromField.
  SetErrorInfo(0, nullptr);
  EXPECT_EQ(simple->get_FromField(from.put()), E_FAIL);
  ComPtr<IErrorInfo> error;
  EXPECT_EQ(GetErrorInfo(0, error.put()), S_OK);
}

TEST_F(Joins, OperandsOfALinkTakeEachOthersPlace) {
  const auto node = equal(ax.get(), by.get());
  // A literal takes the place of the field on its side only; the other operand keeps its field.
  EXPECT_EQ(node->put_ToValue(Variant(7)), S_OK);
  EXPECT_EQ(ask(node.get(), &IQELinkNode::get_ToOperandType), QELinkLiteralOperand);
  EXPECT_FALSE(ask(node.get(), &IQELinkNode::get_ToField));
  EXPECT_EQ(ask(node.get(), &IQELinkNode::get_FromField), ax);

  // Changing the type alone drops the content of the former kind, so the 7 is gone.
  EXPECT_EQ(node->put_ToOperandType(QELinkFieldOperand), S_OK);
  EXPECT_EQ(ask(node.get(), &IQELinkNode::get_ToValue).vt, VT_EMPTY);
  // A number outside the known types is kept and read back unchanged, and it drops the field as
  // well.
  const auto unknown = static_cast<QELinkOperandTypeEnum>(7);
  EXPECT_EQ(node->put_FromOperandType(unknown), S_OK);
  EXPECT_EQ(ask(node.get(), &IQELinkNode::get_FromOperandType), unknown);
  EXPECT_FALSE(ask(node.get(), &IQELinkNode::get_FromField));
  // Even a null subtree turns the operand into a subtree operand.
  EXPECT_EQ(node->put_FromSubTree(nullptr), S_OK);
  EXPECT_EQ(ask(node.get(), &IQELinkNode::get_FromOperandType), QELinkSubtreeOperand);
}

TEST_F(Joins, ReachTheDriverWithTheirLinks) {
  const auto links = equal(ax.get(), by.get());
  const auto node = join(a.get(), b.get(), links.get());
  const JoinTree tree = BuildDbJoinTree(node.get(), session->session(), records);
  EXPECT_EQ(tree->joinType, static_cast<std::uint32_t>(QEInnerJoin));
  EXPECT_EQ(tree->userData, node.get());
  EXPECT_EQ(tree->firstChild->table, recordOfA.get());
  EXPECT_EQ(tree->secondChild->table, recordOfB.get());
  // Stops the test if there is no link tree, as the next lines dereference it.
  ASSERT_TRUE(tree->linkTree);
  EXPECT_EQ(tree->linkTree->linkOperator, static_cast<std::uint32_t>(QEEqualLink));
  DbTableInfo* linked = nullptr;
  EXPECT_EQ(DbLinkTreeFirstFieldTable(*tree->linkTree, DbLinkTreeNode::toSide, linked), DbErr_NoError);
  EXPECT_EQ(linked, recordOfB.get());

  // The node refers to this same link object, so the change shows in the next tree built. An
  // unknown operator turns the inner join into a cross join, although a link tree is still there.
  links->put_LinkOperator(QEUnknownLink);
  const JoinTree unlinked = BuildDbJoinTree(node.get(), session->session(), records);
  EXPECT_EQ(unlinked->joinType, static_cast<std::uint32_t>(QECrossJoin));
  EXPECT_TRUE(unlinked->linkTree);
}

TEST_F(Joins, SidesWithoutARecordAreLeftOutAndSubTreesWin) {
  // The first side has both a table and a subtree, and the subtree is the one used. The second
  // side is c, which has no record, so it stays null. Without links the inner join becomes a cross
  // join.
  const auto node = join(a.get(), c.get());
  node->put_FromSubTree(join(b.get(), nullptr).get());
  const JoinTree tree = BuildDbJoinTree(node.get(), session->session(), records);
  EXPECT_EQ(tree->joinType, static_cast<std::uint32_t>(QECrossJoin));
  ASSERT_EQ(tree->firstChild->nodeKind, DbJoinNode_Join);
  EXPECT_EQ(tree->firstChild->firstChild->table, recordOfB.get());
  EXPECT_FALSE(tree->secondChild);
}

TEST_F(Joins, LinksToATableOutsideTheQueryFail) {
  // Only the second field lies outside the records. In a link this is an error, while a join just
  // leaves such a side out.
  const auto links = equal(ax.get(), field(c, u"z").get());
  try {
    BuildDbLinkTree(links.get(), session->session(), records);
    FAIL();
  } catch (const QEException& failure) {
    EXPECT_EQ(failure.result(), QE_E_JOIN);
  }
}

TEST_F(Joins, TreesThatHoldThemselvesEndWithAnError) {
  const auto links = link(QEAndLink);
  links->put_FromSubTree(links.get());
  const auto node = join(a.get(), nullptr, link(QEEqualLink).get());
  node->put_ToSubTree(node.get());
  // Gives the code of a QEException, or S_OK if the walk ends normally. Both returns must have the
  // same type for the lambda to compile.
  const auto resultOf = [](const auto& walk) {
    try {
      walk();
    } catch (const QEException& failure) {
      return failure.result();
    }
    return S_OK;
  };
  EXPECT_EQ(resultOf([&] { BuildDbLinkTree(links.get(), session->session(), records); }), E_UNEXPECTED);
  EXPECT_EQ(resultOf([&] { BuildDbJoinTree(node.get(), session->session(), records); }), E_UNEXPECTED);
  // The nodes are reference counted, so one that holds itself would never be released unless the
  // circle is cut here.
  links->put_FromSubTree(nullptr);
  node->put_ToSubTree(nullptr);
}

}  // namespace
}  // namespace tv
