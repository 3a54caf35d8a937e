#include "criteria/join_trees.h"

#include <algorithm>

#include "core/getters.h"
#include "criteria/cqe_join_node.h"
#include "criteria/cqe_link_node.h"
#include "criteria/range_info_walks.h"
#include "session/tables/field_references.h"

namespace tv {

namespace {

template <class Node>
Node* require(Node* node) {
  if (!node) throw QEException(E_UNEXPECTED);
  return node;
}

QELinkOperatorEnum operatorOf(IQELinkNode* links) { return ask(links, &IQELinkNode::get_LinkOperator, QEUnknownLink); }

// ---- The two sides of nodes, for what is done to both ----

struct JoinSide {
  HRESULT (IQEJoinNode::*getTable)(IQETable**);
  HRESULT (IQEJoinNode::*putTable)(IQETable*);
  HRESULT (IQEJoinNode::*getSubTree)(IQEJoinNode**);
  HRESULT (IQEJoinNode::*putSubTree)(IQEJoinNode*);
  DbErr (*addTable)(DbJoinTreeNode&, DbTableInfo*);
  DbErr (*setChild)(DbJoinTreeNode&, JoinTree);
};
constexpr JoinSide joinSides[] = {
    {&IQEJoinNode::get_FromTable, &IQEJoinNode::put_FromTable, &IQEJoinNode::get_FromSubTree,
     &IQEJoinNode::put_FromSubTree, DbJoinTreeAddFirstTable, DbJoinTreeSetFirstChild},
    {&IQEJoinNode::get_ToTable, &IQEJoinNode::put_ToTable, &IQEJoinNode::get_ToSubTree, &IQEJoinNode::put_ToSubTree,
     DbJoinTreeAddSecondTable, DbJoinTreeSetSecondChild},
};

struct LinkSide {
  HRESULT (IQELinkNode::*getType)(QELinkOperandTypeEnum*);
  HRESULT (IQELinkNode::*putType)(QELinkOperandTypeEnum);
  HRESULT (IQELinkNode::*getField)(IQEField**);
  HRESULT (IQELinkNode::*putField)(IQEField*);
  HRESULT (IQELinkNode::*getValue)(VARIANT*);
  HRESULT (IQELinkNode::*putValue)(VARIANT);
  HRESULT (IQELinkNode::*getSubTree)(IQELinkNode**);
  HRESULT (IQELinkNode::*putSubTree)(IQELinkNode*);
  DbErr (*addOperand)(DbLinkTreeNode&, Owned<DbValue>);
  DbErr (*setChild)(DbLinkTreeNode&, LinkTree);
};
constexpr LinkSide linkSides[] = {
    {&IQELinkNode::get_FromOperandType, &IQELinkNode::put_FromOperandType, &IQELinkNode::get_FromField,
     &IQELinkNode::put_FromField, &IQELinkNode::get_FromValue, &IQELinkNode::put_FromValue,
     &IQELinkNode::get_FromSubTree, &IQELinkNode::put_FromSubTree, DbLinkTreeAddFromSide, DbLinkTreeSetFromSide},
    {&IQELinkNode::get_ToOperandType, &IQELinkNode::put_ToOperandType, &IQELinkNode::get_ToField,
     &IQELinkNode::put_ToField, &IQELinkNode::get_ToValue, &IQELinkNode::put_ToValue, &IQELinkNode::get_ToSubTree,
     &IQELinkNode::put_ToSubTree, DbLinkTreeAddToSide, DbLinkTreeSetToSide},
};

// ---- For drivers ----

class ToDriver {
 public:
  ToDriver(const SessionRef& session, const TableRecords& tables) : session_(session), tables_(tables) {}

  JoinTree convert(IQEJoinNode* join, int level = 0) const {
    if (!join) throw QEException(ReportError(session_, E_POINTER));
    JoinTree node(new DbJoinTreeNode);
    const auto links = ask(join, &IQEJoinNode::get_Links);
    const bool isLinked = operatorOf(links.get()) != QEUnknownLink;
    node->joinType = isLinked ? ask(join, &IQEJoinNode::get_JoinType) : QECrossJoin;
    if (links) DbJoinTreeSetLinkTree(*node, convert(links.get()));

    for (const JoinSide& side : joinSides) {
      if (const auto subTree = ask(join, side.getSubTree)) {
        require(side.setChild(*node, convert(subTree.get(), nextTreeLevel(level))));
      } else if (const auto record = tables_.find(ask(join, side.getTable).get()); record != tables_.end()) {
        require(side.addTable(*node, record->second));
      }
    }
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

  void require(DbErr status) const {
    if (status != DbErr_NoError) throw QEException(ReportDriverError(session_, status, nullptr));
  }

  const SessionRef& session_;
  const TableRecords& tables_;
};

// ---- For the planner ----

ComPtr<IQELinkNode> copy(IQELinkNode* links, const SessionLink& session, int level) {
  auto node = make<CQELinkNode>(session);
  node->put_LinkOperator(operatorOf(links));
  for (const LinkSide& side : linkSides) {
    const auto type = ask(links, side.getType, QELinkUnknownOperand);
    (*node.*side.putType)(type);
    if (type == QELinkFieldOperand) (*node.*side.putField)(ask(links, side.getField).get());
    if (type == QELinkLiteralOperand) ThrowIfFailed((*node.*side.putValue)(ask(links, side.getValue)));
    if (type != QELinkSubtreeOperand) continue;
    if (const auto subTree = ask(links, side.getSubTree))
      (*node.*side.putSubTree)(copy(subTree.get(), session, nextTreeLevel(level)).get());
  }
  return node;
}

ComPtr<IQEJoinNode> copy(IQEJoinNode* join, const SessionLink& session, int level) {
  auto node = make<CQEJoinNode>(session);
  node->put_EnforceJoin(ask(join, &IQEJoinNode::get_EnforceJoin, QETableJoinEnforcedNotEnforced));
  node->put_JoinType(ask(join, &IQEJoinNode::get_JoinType));
  for (const JoinSide& side : joinSides) {
    (*node.*side.putTable)(ask(join, side.getTable).get());
    if (const auto subTree = ask(join, side.getSubTree))
      (*node.*side.putSubTree)(copy(subTree.get(), session, nextTreeLevel(level)).get());
  }
  if (const auto links = ask(join, &IQEJoinNode::get_Links)) node->put_Links(copy(links.get(), session, 0).get());
  return node;
}

ComPtr<IQELinkNode> prune(const ComPtr<IQELinkNode>& links, int level) {
  const QELinkOperatorEnum linkOperator = operatorOf(links.get());
  if (linkOperator == QEUnknownLink) return nullptr;
  if (linkOperator != QEAndLink) return links;

  ComPtr<IQELinkNode> left[2];
  for (int i = 0; i < 2; ++i) {
    const LinkSide& side = linkSides[i];
    const auto subTree = ask(links.get(), side.getSubTree);
    if (!subTree) continue;
    left[i] = prune(subTree, nextTreeLevel(level));
    if (left[i] && left[i] != subTree) (*links.*side.putSubTree)(left[i].get());
  }
  if (left[0] && left[1]) return links;
  return left[0] ? left[0] : left[1];
}

void normalize(IQEJoinNode* join, int level) {
  if (const auto links = ask(join, &IQEJoinNode::get_Links)) join->put_Links(PruneLinkTree(links.get()).get());

  for (const JoinSide& side : joinSides) {
    const auto subTree = ask(join, side.getSubTree);
    if (!subTree) continue;
    if (ask(subTree.get(), &IQEJoinNode::get_Links)) {
      normalize(subTree.get(), nextTreeLevel(level));
    } else if (const auto table = ask(subTree.get(), &IQEJoinNode::get_FromTable)) {
      (join->*side.putSubTree)(nullptr);
      (join->*side.putTable)(table.get());
    }
  }
}

void collectTables(IQEJoinNode* join, std::vector<ComPtr<IQETable>>& tables, int level) {
  for (const JoinSide& side : joinSides) {
    if (const auto subTree = ask(join, side.getSubTree)) collectTables(subTree.get(), tables, nextTreeLevel(level));
    else if (auto table = ask(join, side.getTable)) tables.push_back(std::move(table));
  }
}

bool areEqual(IQEJoinNode* a, IQEJoinNode* b, int level) {
  if (isSameObject(a, b)) return true;
  if (!a || !b) return false;
  for (const JoinSide& side : joinSides)
    if (!isSameObject(ask(a, side.getTable).get(), ask(b, side.getTable).get())) return false;
  if (ask(a, &IQEJoinNode::get_EnforceJoin) != ask(b, &IQEJoinNode::get_EnforceJoin)) return false;
  if (ask(a, &IQEJoinNode::get_JoinType) != ask(b, &IQEJoinNode::get_JoinType)) return false;
  return std::ranges::all_of(joinSides, [&](const JoinSide& side) {
    return areEqual(ask(a, side.getSubTree).get(), ask(b, side.getSubTree).get(), nextTreeLevel(level));
  });
}

}  // namespace

JoinTree BuildDbJoinTree(IQEJoinNode* join, const SessionRef& session, const TableRecords& tables) {
  return ToDriver(session, tables).convert(join);
}

LinkTree BuildDbLinkTree(IQELinkNode* links, const SessionRef& session, const TableRecords& tables) {
  return ToDriver(session, tables).convert(links);
}

ComPtr<IQEJoinNode> CopyJoinTree(IQEJoinNode* join, const SessionLink& session) {
  return copy(require(join), session, 0);
}

ComPtr<IQELinkNode> CopyLinkTree(IQELinkNode* links, const SessionLink& session) {
  return copy(require(links), session, 0);
}

ComPtr<IQELinkNode> PruneLinkTree(IQELinkNode* links) { return prune(ComPtr<IQELinkNode>(require(links)), 0); }

void NormalizeJoinTree(IQEJoinNode* join) { normalize(require(join), 0); }

std::vector<ComPtr<IQETable>> CollectJoinTreeTables(IQEJoinNode* join) {
  std::vector<ComPtr<IQETable>> tables;
  collectTables(join, tables, 0);
  return tables;
}

bool JoinTreesEqual(IQEJoinNode* a, IQEJoinNode* b) { return areEqual(a, b, 0); }

}  // namespace tv
