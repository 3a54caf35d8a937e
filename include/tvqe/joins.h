#pragma once

// How the tables of a query are joined.

#include <tvqe/tables.h>

struct IQELinkNode;

// What a link does to a query that needs only one of its tables. Unless it is enforced it does nothing: the other
// table is left out, and no rows are lost or repeated for its sake. So an inner join of customers and orders
// gives the customers without orders, too, as long as the query has no field of the orders.
enum QETableJoinEnforcedEnum : std::int32_t {
  QETableJoinEnforcedNotEnforced = 1,
  QETableJoinEnforcedFrom = 2,  // a query that needs the "to" field's table joins the "from" field's, too
  QETableJoinEnforcedTo = 4,    // a query that needs the "from" field's table joins the "to" field's, too
  QETableJoinEnforcedBoth = 8,
};

enum QELinkOperandTypeEnum : std::int32_t {
  QELinkSubtreeOperand = 0,
  QELinkFieldOperand = 1,
  QELinkLiteralOperand = 2,
  QELinkUnknownOperand = 3,
};

// A link between fields of two tables, as hosts give it. A new one is an inner join on equal values, not enforced.
// Several links between the same two tables make one join. Tables without any link are combined, each row with each.
// Over several connections, the first link's "from" table is read first, or of an outer join the one that keeps all its
// rows; the others are looked up by its rows. Begin with the table that a condition makes small, or by whose fields the
// rows are sorted.
struct IQELink : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("87112AF1-EA8B-40DE-873C-89C7B97D6E72");

  virtual HRESULT get_FromField(IQEField** field) = 0;
  virtual HRESULT put_FromField(IQEField* field) = 0;
  virtual HRESULT get_ToField(IQEField** field) = 0;
  virtual HRESULT put_ToField(IQEField* field) = 0;
  virtual HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) = 0;
  virtual HRESULT put_LinkOperator(QELinkOperatorEnum linkOperator) = 0;
  virtual HRESULT get_JoinType(QEJoinTypeEnum* type) = 0;
  virtual HRESULT put_JoinType(QEJoinTypeEnum type) = 0;
  virtual HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* enforced) = 0;
  virtual HRESULT put_EnforceJoin(QETableJoinEnforcedEnum enforced) = 0;

  using Members =
      tv::Members<&IQELink::get_FromField, &IQELink::put_FromField, &IQELink::get_ToField, &IQELink::put_ToField,
                  &IQELink::get_LinkOperator, &IQELink::put_LinkOperator, &IQELink::get_JoinType,
                  &IQELink::put_JoinType, &IQELink::get_EnforceJoin, &IQELink::put_EnforceJoin>;
};

struct IQELinks : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("62DC80F5-7619-4ADD-BFCD-6BF5A1AF982F");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQELink** link) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQELink* link) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQELinks::get__NewEnum, &IQELinks::get_Item, &IQELinks::get_Count, &IQELinks::Add,
                              &IQELinks::Remove, &IQELinks::BuildSchemaRowset>;
};

// A join of two sides, each a table or a join of its own. The engine makes these from a query's links.
struct IQEJoinNode : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("DC2FD181-4789-11D4-BF2A-00609708411E");

  virtual HRESULT get_JoinType(QEJoinTypeEnum* type) = 0;
  virtual HRESULT put_JoinType(QEJoinTypeEnum type) = 0;
  virtual HRESULT get_FromTable(IQETable** table) = 0;
  virtual HRESULT put_FromTable(IQETable* table) = 0;
  virtual HRESULT get_ToTable(IQETable** table) = 0;
  virtual HRESULT put_ToTable(IQETable* table) = 0;
  virtual HRESULT get_FromSubTree(IQEJoinNode** join) = 0;
  virtual HRESULT put_FromSubTree(IQEJoinNode* join) = 0;
  virtual HRESULT get_ToSubTree(IQEJoinNode** join) = 0;
  virtual HRESULT put_ToSubTree(IQEJoinNode* join) = 0;
  virtual HRESULT get_Links(IQELinkNode** links) = 0;
  virtual HRESULT put_Links(IQELinkNode* links) = 0;
  virtual HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* enforced) = 0;
  virtual HRESULT put_EnforceJoin(QETableJoinEnforcedEnum enforced) = 0;

  using Members = tv::Members<&IQEJoinNode::get_JoinType, &IQEJoinNode::put_JoinType, &IQEJoinNode::get_FromTable,
                              &IQEJoinNode::put_FromTable, &IQEJoinNode::get_ToTable, &IQEJoinNode::put_ToTable,
                              &IQEJoinNode::get_FromSubTree, &IQEJoinNode::put_FromSubTree, &IQEJoinNode::get_ToSubTree,
                              &IQEJoinNode::put_ToSubTree, &IQEJoinNode::get_Links, &IQEJoinNode::put_Links,
                              &IQEJoinNode::get_EnforceJoin, &IQEJoinNode::put_EnforceJoin>;
};

// The condition of a join: comparisons, combined by AND. Each side has one operand: a field, a value or
// further nodes. Setting one form drops the others of that side.
struct IQELinkNode : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("DC2FD183-4789-11D4-BF2A-00609708411E");

  virtual HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) = 0;
  virtual HRESULT put_LinkOperator(QELinkOperatorEnum linkOperator) = 0;
  virtual HRESULT get_FromOperandType(QELinkOperandTypeEnum* type) = 0;
  virtual HRESULT put_FromOperandType(QELinkOperandTypeEnum type) = 0;
  virtual HRESULT get_ToOperandType(QELinkOperandTypeEnum* type) = 0;
  virtual HRESULT put_ToOperandType(QELinkOperandTypeEnum type) = 0;
  virtual HRESULT get_FromField(IQEField** field) = 0;
  virtual HRESULT put_FromField(IQEField* field) = 0;
  virtual HRESULT get_ToField(IQEField** field) = 0;
  virtual HRESULT put_ToField(IQEField* field) = 0;
  virtual HRESULT get_FromValue(VARIANT* value) = 0;
  virtual HRESULT put_FromValue(VARIANT value) = 0;
  virtual HRESULT get_ToValue(VARIANT* value) = 0;
  virtual HRESULT put_ToValue(VARIANT value) = 0;
  virtual HRESULT get_FromSubTree(IQELinkNode** node) = 0;
  virtual HRESULT put_FromSubTree(IQELinkNode* node) = 0;
  virtual HRESULT get_ToSubTree(IQELinkNode** node) = 0;
  virtual HRESULT put_ToSubTree(IQELinkNode* node) = 0;

  using Members =
      tv::Members<&IQELinkNode::get_LinkOperator, &IQELinkNode::put_LinkOperator, &IQELinkNode::get_FromOperandType,
                  &IQELinkNode::put_FromOperandType, &IQELinkNode::get_ToOperandType, &IQELinkNode::put_ToOperandType,
                  &IQELinkNode::get_FromField, &IQELinkNode::put_FromField, &IQELinkNode::get_ToField,
                  &IQELinkNode::put_ToField, &IQELinkNode::get_FromValue, &IQELinkNode::put_FromValue,
                  &IQELinkNode::get_ToValue, &IQELinkNode::put_ToValue, &IQELinkNode::get_FromSubTree,
                  &IQELinkNode::put_FromSubTree, &IQELinkNode::get_ToSubTree, &IQELinkNode::put_ToSubTree>;
};
