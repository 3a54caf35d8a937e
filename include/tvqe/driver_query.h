#pragma once

// The description of one query that the engine hands to a driver.

#include <tvqe/driver_records.h>

struct DbJoinTreeNode;

enum DbLinkNodeKind : std::uint32_t { DbLinkNode_Operator = 0, DbLinkNode_Operand = 1, DbLinkNode_Unset = 2 };

// The condition that links the two sides of a join: comparisons of operands, combined by AND and OR.
struct DbLinkTreeNode {
  static constexpr std::uint32_t fromSide = 1;
  static constexpr std::uint32_t toSide = 2;

  std::uint32_t structSize = 80;
  std::uint32_t linkOperator = 4096;  // QELinkOperatorEnum; 4096: unknown
  DbLinkTreeNode* from = nullptr;
  DbLinkTreeNode* to = nullptr;
  DbValue* operand = nullptr;  // operand nodes: a field or a single value
  char16_t* text = nullptr;
  DbLinkTreeNode* parent = nullptr;    // not owned
  DbJoinTreeNode* joinNode = nullptr;  // not owned; the root names the join it belongs to
  std::uint16_t fromSideWalked = 0;
  std::uint16_t toSideWalked = 0;
  std::uint16_t operatorWalked = 0;
  std::uint32_t nodeKind = DbLinkNode_Unset;
  std::uint64_t reserved = 0;
};
static_assert(sizeof(DbLinkTreeNode) == 80 && offsetof(DbLinkTreeNode, joinNode) == 48 &&
              offsetof(DbLinkTreeNode, fromSideWalked) == 56 && offsetof(DbLinkTreeNode, nodeKind) == 64);

enum DbJoinNodeKind : std::uint32_t { DbJoinNode_Join = 0, DbJoinNode_Table = 1, DbJoinNode_Unset = 2 };

// How the tables are joined: inner nodes join two subtrees, leaves are tables.
struct DbJoinTreeNode {
  std::uint32_t structSize = 88;
  std::uint32_t joinType = 0;  // QEJoinTypeEnum: 1 inner, 2 left outer, 4 right outer, 8 full outer
  DbJoinTreeNode* firstChild = nullptr;
  DbJoinTreeNode* secondChild = nullptr;
  DbTableInfo* table = nullptr;  // not owned
  char16_t* text = nullptr;
  DbLinkTreeNode* linkTree = nullptr;
  DbJoinTreeNode* parent = nullptr;  // not owned
  std::uint16_t firstSideWalked = 0;
  std::uint16_t secondSideWalked = 0;
  std::uint16_t joinWalked = 0;
  std::uint32_t nodeKind = DbJoinNode_Unset;
  void* userData = nullptr;  // the engine's
  std::uint16_t flag = 0;
};
static_assert(sizeof(DbJoinTreeNode) == 88 && offsetof(DbJoinTreeNode, firstSideWalked) == 56 &&
              offsetof(DbJoinTreeNode, nodeKind) == 64 && offsetof(DbJoinTreeNode, flag) == 80);

struct DbRangeCondition {
  std::uint32_t structSize = 32;
  DbFieldInfo* field = nullptr;
  std::uint32_t rangeOperator = 1;  // QERangeOperatorEnum; 1: equal
  DbValue* value = nullptr;
};
static_assert(sizeof(DbRangeCondition) == 32 && offsetof(DbRangeCondition, value) == 24);

enum DbRangeNodeType : std::int32_t {
  DbRangeNode_Unspecified = 0,
  DbRangeNode_And = 1,
  DbRangeNode_Or = 2,
  DbRangeNode_FieldRange = 3,
};

struct DbRangeInfoNode {
  std::uint32_t structSize = 32;
  std::int32_t nodeType = DbRangeNode_Unspecified;
  std::uint32_t childCount = 0;
  DbRangeInfoNode** children = nullptr;   // AND and OR nodes
  DbRangeCondition* condition = nullptr;  // every other node
};
static_assert(sizeof(DbRangeInfoNode) == 32 && offsetof(DbRangeInfoNode, condition) == 24);

struct DbSortField {
  std::uint32_t structSize = 24;
  DbFieldInfo* field = nullptr;
  std::uint16_t ascending = 1;
};
static_assert(sizeof(DbSortField) == 24);

struct DbGroupField {
  std::uint32_t structSize = 16;
  DbFieldInfo* field = nullptr;
};
static_assert(sizeof(DbGroupField) == 16);

struct DbTopNInfo {
  std::uint32_t structSize = 48;
  DbFieldInfo* groupField = nullptr;
  DbFieldInfo* summaryField = nullptr;
  std::uint16_t doTopN = 1;  // 0: the bottom N
  std::int32_t numberToDo = -1;
  std::uint16_t includeTies = 0;
  std::uint16_t includeOthers = 0;
  std::uint64_t reserved = 0;
};
static_assert(sizeof(DbTopNInfo) == 48 && offsetof(DbTopNInfo, numberToDo) == 28 &&
              offsetof(DbTopNInfo, includeOthers) == 34);

// How a query runs.
enum QueryType : std::uint32_t {
  QueryType_None = 0,
  QueryType_Default = 1,  // as a host describes it; the engine splits it into others, which drivers get
  QueryType_Tables = 2,
  QueryType_CommandText = 3,
  QueryType_StoredProcedure = 4,
  QueryType_UnlinkableTable = 5,
  QueryType_AttachToRowset = 6,  // nothing runs: DbAttachToRowset gave the rowset
};

struct DbQueryDefinition {
  std::uint32_t structSize = 128;
  std::uint32_t nTables = 0;
  DbTableInfo** tables = nullptr;
  std::uint32_t fieldCount = 0;
  DbFieldInfo** fields = nullptr;
  DbJoinTreeNode* joinTree = nullptr;
  DbRangeInfoNode* recordSelection = nullptr;
  DbRangeInfoNode* groupSelection = nullptr;
  std::uint32_t sortCount = 0;
  DbSortField** sorts = nullptr;
  std::uint32_t groupCount = 0;
  DbGroupField** groups = nullptr;
  std::uint32_t parameterCount = 0;
  DbParameterInfo** parameters = nullptr;
  DbValue** parameterValues = nullptr;  // parallel to parameters
  std::uint16_t selectDistinct = 0;
  std::uint32_t topNCount = 0;
  DbTopNInfo** topNs = nullptr;
};
static_assert(sizeof(DbQueryDefinition) == 128 && offsetof(DbQueryDefinition, joinTree) == 32 &&
              offsetof(DbQueryDefinition, sorts) == 64 && offsetof(DbQueryDefinition, parameterValues) == 104 &&
              offsetof(DbQueryDefinition, topNCount) == 116);

// SQL that the user put around, or in place of, a clause.
struct DbClauseModification {
  std::uint16_t isOverridden = 0;
  char16_t* prefix = nullptr;
  char16_t* suffix = nullptr;
};

struct DbQueryModifications {
  DbClauseModification from;
  DbClauseModification where;
  DbClauseModification orderBy;
};
static_assert(sizeof(DbQueryModifications) == 72);

struct DbQueryOptionsBlock {
  std::uint32_t structSize = 32;
  std::uint32_t maximumRecords = 0;  // 0: no limit
  std::uint16_t asynchronous = 0;
  std::uint16_t scrollableCursorRequired = 0;
  std::uint16_t bookmarksRequired = 0;
  std::uint16_t usesParentLinkCriteria = 0;  // the record selection holds values of a parent rowset's row
  DbQueryModifications* modifications = nullptr;
  std::uint16_t useRobustPlan = 0;
  std::uint16_t maintainPre9Behaviour = 0;
  std::uint16_t linkOrderingEnforced = 0;
};
static_assert(sizeof(DbQueryOptionsBlock) == 32 && offsetof(DbQueryOptionsBlock, modifications) == 16 &&
              offsetof(DbQueryOptionsBlock, useRobustPlan) == 24 &&
              offsetof(DbQueryOptionsBlock, linkOrderingEnforced) == 28);
