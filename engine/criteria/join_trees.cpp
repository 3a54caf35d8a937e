/*
 * Turns a query's join and link nodes into driver trees, and lists the tables that a join tree
 * names. Nodes of both kinds have a from side and a to side, so tables of member pointers and
 * driver functions let one loop handle the two. Converting a join converts its links first, then
 * fills each side with a converted subtree or a table record. Each step down passes through
 * nextTreeLevel, which stops a tree that holds itself.
 */
#include "criteria/join_trees.h"

#include "core/getters.h"
#include "criteria/range_info_walks.h"
#include "session/tables/field_references.h"

namespace tv {

namespace {

// Missing links count as an unknown operator, so callers can pass null.
QELinkOperatorEnum operatorOf(IQELinkNode* links) { return ask(links, &IQELinkNode::get_LinkOperator, QEUnknownLink); }

// ---- The two sides of nodes, for what is done to both ----

struct JoinSide {
  HRESULT (IQEJoinNode::*getTable)(IQETable**);
  HRESULT (IQEJoinNode::*getSubTree)(IQEJoinNode**);
  DbErr (*addTable)(DbJoinTreeNode&, DbTableInfo*);
  DbErr (*setChild)(DbJoinTreeNode&, JoinTree);
};
// The from side must stay first, since collectTables gives the tables from left to right in this
// order.
constexpr JoinSide joinSides[] = {
    {&IQEJoinNode::get_FromTable, &IQEJoinNode::get_FromSubTree, DbJoinTreeAddFirstTable, DbJoinTreeSetFirstChild},
    {&IQEJoinNode::get_ToTable, &IQEJoinNode::get_ToSubTree, DbJoinTreeAddSecondTable, DbJoinTreeSetSecondChild},
};

struct LinkSide {
  HRESULT (IQELinkNode::*getType)(QELinkOperandTypeEnum*);
  HRESULT (IQELinkNode::*getField)(IQEField**);
  HRESULT (IQELinkNode::*getValue)(VARIANT*);
  HRESULT (IQELinkNode::*getSubTree)(IQELinkNode**);
  DbErr (*addOperand)(DbLinkTreeNode&, Owned<DbValue>);
  DbErr (*setChild)(DbLinkTreeNode&, LinkTree);
};
// The getters and driver functions of both sides have the same types, so the compiler won't notice
// an entry that mixes them; it would just swap operands.
constexpr LinkSide linkSides[] = {
    {&IQELinkNode::get_FromOperandType, &IQELinkNode::get_FromField, &IQELinkNode::get_FromValue,
     &IQELinkNode::get_FromSubTree, DbLinkTreeAddFromSide, DbLinkTreeSetFromSide},
    {&IQELinkNode::get_ToOperandType, &IQELinkNode::get_ToField, &IQELinkNode::get_ToValue, &IQELinkNode::get_ToSubTree,
     DbLinkTreeAddToSide, DbLinkTreeSetToSide},
};

class ToDriver {
 public:
  ToDriver(const SessionRef& session, const TableRecords& tables) : session_(session), tables_(tables) {}

  JoinTree convert(IQEJoinNode* join, int level = 0) const {
    if (!join) throw QEException(ReportError(session_, E_POINTER));
    JoinTree node(new DbJoinTreeNode);
    const auto links = ask(join, &IQEJoinNode::get_Links);
    // Only the operator at the root of the links counts. An inner join without links, or with an
    // unknown operator there, is passed on as a cross join, whatever its own join type says.
    const bool isLinked = operatorOf(links.get()) != QEUnknownLink;
    node->joinType = isLinked ? ask(join, &IQEJoinNode::get_JoinType) : QECrossJoin;
    // Links with an unknown operator are still handed over. The link tree counts its levels from 0
    // again, apart from those of the join tree.
    if (links) DbJoinTreeSetLinkTree(*node, convert(links.get()));

    for (const JoinSide& side : joinSides) {
      // A subtree takes precedence: the table of the same side is not even asked for then.
      if (const auto subTree = ask(join, side.getSubTree)) {
        require(side.setChild(*node, convert(subTree.get(), nextTreeLevel(level))));
      } else if (const auto record = tables_.find(ask(join, side.getTable).get()); record != tables_.end()) {
        require(side.addTable(*node, record->second));
      }
    }
    // This is a bare pointer, so the join must stay alive for as long as userData is read.
    node->userData = join;
    return node;
  }

  LinkTree convert(IQELinkNode* links, int level = 0) const {
    if (!links) throw QEException(ReportError(session_, E_POINTER));
    LinkTree node(new DbLinkTreeNode);
    node->linkOperator = operatorOf(links);
    for (const LinkSide& side : linkSides) convertSide(links, side, *node, level);
    return node;
  }

 private:
  void convertSide(IQELinkNode* links, const LinkSide& side, DbLinkTreeNode& node, int level) const {
    // The operand type alone decides what is read. An unknown operand, or a null field or subtree,
    // adds nothing, so the driver's node can end up with one side or none.
    switch (ask(links, side.getType, QELinkUnknownOperand)) {
      case QELinkSubtreeOperand:
        if (const auto subTree = ask(links, side.getSubTree))
          require(side.setChild(node, convert(subTree.get(), nextTreeLevel(level))));
        break;
      case QELinkFieldOperand:
        if (const auto field = ask(links, side.getField)) {
          Owned<DbValue> operand;
          SetDbValueField(*operand, MakeDbFieldInfo(field.get(), tables_).get());
          require(side.addOperand(node, std::move(operand)));
        }
        break;
      case QELinkLiteralOperand: {
        const FieldReferences references(tables_);
        require(side.addOperand(node, RangeValueToDriverValues(ask(links, side.getValue), session_, &references)));
        break;
      }
      case QELinkUnknownOperand:
        break;
    }
  }

  // Driver functions report by status. Throwing here ends the conversion at the first failure, and
  // the trees built so far are freed as their owners unwind.
  void require(DbErr status) const {
    if (status != DbErr_NoError) throw QEException(ReportDriverError(session_, status, nullptr));
  }

  const SessionRef& session_;
  const TableRecords& tables_;
};

void collectTables(IQEJoinNode* join, std::vector<ComPtr<IQETable>>& tables, int level) {
  // Goes depth first, so a join of the subtree (A, B) with table C gives A, B, C. Unlike the
  // conversion, it also lists tables that have no record.
  for (const JoinSide& side : joinSides) {
    if (const auto subTree = ask(join, side.getSubTree)) collectTables(subTree.get(), tables, nextTreeLevel(level));
    else if (auto table = ask(join, side.getTable)) tables.push_back(std::move(table));
  }
}

}  // namespace

JoinTree BuildDbJoinTree(IQEJoinNode* join, const SessionRef& session, const TableRecords& tables) {
  return ToDriver(session, tables).convert(join);
}

LinkTree BuildDbLinkTree(IQELinkNode* links, const SessionRef& session, const TableRecords& tables) {
  return ToDriver(session, tables).convert(links);
}

std::vector<ComPtr<IQETable>> CollectJoinTreeTables(IQEJoinNode* join) {
  std::vector<ComPtr<IQETable>> tables;
  collectTables(join, tables, 0);
  return tables;
}

}  // namespace tv
