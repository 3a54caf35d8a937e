/*
 * Tests how PlanQuery() divides a query into a tree of nodes, each of them a query for one source,
 * whose rows the engine then has to bring together. Tests fill the shared parts with require(),
 * link() and criteria. plan() keeps the result in latest and returns it as text: "Ay Ax {Ny Nx}"
 * is a root that reads Ay and Ax with a child that reads Ny and Nx. What is put into parts stays
 * until it is replaced or removed, so later plans of a test build on the earlier ones.
 */
#include "planner/query_plan.h"

#include <tvplatform/registry.h>

#include <map>

#include "engine/criteria/criteria_fixture.h"
#include "temporary_directory.h"

namespace tv {
namespace {

// Tables have a letter for a name, their fields that of the table and one of their own, such as "Ax". Tables from A
// to M are on a connection whose source does everything itself, the others on one whose source only gives rows.
struct QueryPlans : CriteriaTest {
  QueryPlans() {
    for (const std::uint32_t code : {DbInfo_CanPushDownGrouping, DbInfo_CanPushDownSelection,
                                     DbInfo_CanPushDownSelectIsNull, DbInfo_CanPushDownOrSelections})
      driver->info[code] = 1;
    reopen();
    // The simple driver is found by this path, so it has to be set before the connection gets its
    // name and opens.
    put(u"DLL Search Path", Variant(simpleDriver.searchPath()));
    EXPECT_EQ(simpleConnection->put_DatabaseDLL(Bstr(simpleDriver.name()).get()), S_OK);
    EXPECT_EQ(simpleConnection->Open(QEOpenConnection_Default), S_OK);
  }

  // Type and linkability count at the first call for a letter, and later calls return the table
  // made then. Tests that need a special kind of table therefore ask for it before they name one
  // of its fields.
  ComPtr<IQETable> tableOf(char16_t letter, QETableTypeEnum type = QETableType_BaseTable, bool isLinkable = true) {
    ComPtr<IQETable>& table = tables_[letter];
    if (!table) {
      const Bstr name(std::u16string(1, letter));
      (letter <= u'M' ? connection : simpleConnection)
          ->MakeTable(name.get(), nullptr, name.get(), name.get(), type, isLinkable ? VARIANT_TRUE : VARIANT_FALSE,
                      table.put());
    }
    return table;
  }
  // The first letter of the name picks the table, so "Ax" is made in table A.
  ComPtr<IQEField> f(const std::u16string& name) {
    ComPtr<IQEField>& field = fields_[name];
    if (!field) {
      EXPECT_EQ(tableOf(name.front())
                    ->MakeField(Bstr(name).get(), nullptr, QEInt32sValue, QEFieldKind_Database, 0, 0, field.put()),
                S_OK);
    }
    return field;
  }
  // A test for null carries no value, while the others compare with 1. In the text of a plan they
  // are field, operator and value, such as "Az:1:1", or "Nz:11:" for a test for null.
  ComPtr<IQERangeInfoNode> is(const std::u16string& field, QERangeOperatorEnum rangeOperator = QESelectIfEqual) {
    return condition(f(field), rangeOperator, rangeOperator == QESelectIfIsNull ? Variant() : Variant(1));
  }

  void require(const std::vector<std::u16string>& names) {
    for (const auto& name : names) parts.requiredFields->addObject(f(name).get());
  }
  ComPtr<IQELink> link(const std::u16string& from, const std::u16string& to, QEJoinTypeEnum type = QEInnerJoin,
                       QELinkOperatorEnum comparison = QEEqualLink) {
    ComPtr<IQELink> link;
    EXPECT_EQ(session->CreateLink(link.put()), S_OK);
    // With an empty name the link stays without a field to come from, for tests of incomplete
    // links.
    if (!from.empty()) link->put_FromField(f(from).get());
    link->put_ToField(f(to).get());
    link->put_JoinType(type);
    link->put_LinkOperator(comparison);
    parts.links->addObject(link.get());
    return link;
  }

  // The plan, or the result and the message of its failure.
  std::string plan(const PlanOptions& options = {}) {
    const SessionRef ref(session.get());
    try {
      latest = PlanQuery(parts, ref, options);
      return latest.root ? describe(*latest.root) : "nothing";
    } catch (const QEException& exception) {
      EXPECT_LT(exception.result(), 0);
      return "error " + std::to_string(exception.messageId());
    }
  }
  // Each node's fields and criteria, with "!" for those that the engine tests, and the nodes below it.
  std::string describe(const QueryNode& node) {
    const QueryParts& query = node.query->parts();
    std::string text;
    for (const auto& name : names(ComPtr<IQEFields>(query.requiredFields))) text += toUtf8(name) + " ";
    if (query.rangeInfo) text += "where " + CriteriaTest::describe(query.rangeInfo.get()) + " ";
    if (query.evaluateCriteriaInEngine) text += "! ";
    for (const auto& child : node.children) text += "{" + describe(*child) + "} ";
    // Takes off the last blank. The node must have a field, criteria or a child, or there would be
    // no character to remove.
    text.pop_back();
    return text;
  }
  // A condition as "Ax4By": two fields and the operator.
  static std::string describe(IQELinkNode* links) {
    if (!links) return "none";
    const auto subTree = ask(links, &IQELinkNode::get_FromOperandType) == QELinkSubtreeOperand;
    if (subTree)
      return describe(ask(links, &IQELinkNode::get_FromSubTree).get()) + " and " +
             describe(ask(links, &IQELinkNode::get_ToSubTree).get());
    const auto name = [](const ComPtr<IQEField>& field) { return toUtf8(ask(field.get(), &IQEField::get_Name)); };
    return name(ask(links, &IQELinkNode::get_FromField)) + std::to_string(ask(links, &IQELinkNode::get_LinkOperator)) +
           name(ask(links, &IQELinkNode::get_ToField));
  }

  ScriptedDriver simpleDriver;
  ComPtr<IQEConnection> simpleConnection = newConnection();
  QueryParts parts{SessionLink::counted(session.get())};
  QueryPlan latest;

 private:
  std::map<char16_t, ComPtr<IQETable>> tables_;
  std::map<std::u16string, ComPtr<IQEField>> fields_;
};

TEST_F(QueryPlans, LinkedFieldsComeWithBothNodes) {
  require({u"Ay", u"Ny", u"Ay", u"Nz"});
  link(u"Ax", u"Nx");
  // This link goes from the child to the parent, against the direction of the first one.
  link(u"Nz", u"Az", QEInnerJoin, QELessThanLink);
  // Ay was required twice and comes once. The required fields stand first and those of the links
  // follow.
  EXPECT_EQ(plan(), "Ay Ax Az {Ny Nz Nx}");
  const QueryNode& child = *latest.root->children.front();
  // The parent's field comes first in each condition, so the link from Nz to Az appears with its
  // sides swapped.
  EXPECT_EQ(describe(child.parentLinks.get()), "Ax4Nx and Az64Nz");
  EXPECT_EQ(latest.root->connection, connection);
  EXPECT_EQ(child.connection, simpleConnection);
  EXPECT_FALSE(child.doOuterJoinWithParent);
}

TEST_F(QueryPlans, TablesOfOneConnectionAreJoinedThere) {
  require({u"Ay", u"By", u"Cy"});
  link(u"Ax", u"Bx", QELeftOuterJoin)->put_EnforceJoin(QETableJoinEnforcedTo);
  link(u"Bx", u"Cx", QELeftOuterJoin, QENotEqualLink);
  // One node is enough, and the source joins by itself, so the fields of the links needn't be
  // read.
  EXPECT_EQ(plan(), "Ay By Cy");
  EXPECT_EQ(latest.root->query->parts().type, QueryType_Tables);
  // The join nests to the left: the top node adds C to a subtree that joins A with B. The type and
  // the enforcement of the first link are therefore found one level below.
  const auto top = latest.root->query->parts().joinInfo;
  EXPECT_EQ(describe(ask(top.get(), &IQEJoinNode::get_Links).get()), "Bx8Cx");
  EXPECT_EQ(ask(top.get(), &IQEJoinNode::get_ToTable), tableOf(u'C'));
  const auto below = ask(top.get(), &IQEJoinNode::get_FromSubTree);
  EXPECT_EQ(ask(below.get(), &IQEJoinNode::get_FromTable), tableOf(u'A'));
  EXPECT_EQ(ask(below.get(), &IQEJoinNode::get_JoinType), QELeftOuterJoin);
  EXPECT_EQ(ask(below.get(), &IQEJoinNode::get_EnforceJoin), QETableJoinEnforcedTo);
}

TEST_F(QueryPlans, CommandsAreNotJoinedWithTablesByTheSource) {
  // Has to come before require(), which would otherwise make B a plain table. A and B are on one
  // connection, so the type alone is what parts them.
  tableOf(u'B', QETableType_RowsetTable);
  require({u"Ay", u"By"});
  link(u"Ax", u"Bx");
  EXPECT_EQ(plan(), "Ay Ax {By Bx}");
}

TEST_F(QueryPlans, KindOfTheTableDecidesHowItIsRead) {
  struct KindCase {
    QETableTypeEnum table;
    bool isLinkable;
    QueryType query;
  };
  char16_t letter = u'A';
  for (const KindCase& kind : {KindCase{QETableType_View, true, QueryType_Tables},
                               KindCase{QETableType_View, false, QueryType_UnlinkableTable},
                               KindCase{QETableType_StoredProc, true, QueryType_StoredProcedure},
                               KindCase{QETableType_RowsetTable, true, QueryType_AttachToRowset}}) {
    // A query of its own for each kind, as the tables would otherwise add up in parts.
    QueryParts query(SessionLink::counted(session.get()));
    const auto table = tableOf(letter, kind.table, kind.isLinkable);
    // The letter moves on after its use, so each kind gets a new table: A with Ax, then B with Bx.
    query.requiredFields->addObject(f({letter++, u'x'}).get());
    const QueryPlan plan = PlanQuery(query, SessionRef(session.get()), {});
    EXPECT_EQ(plan.root->query->parts().type, kind.query);
    // Only a command hands its table on to the node.
    EXPECT_EQ(plan.root->rowsetTable, kind.table == QETableType_RowsetTable ? table : nullptr);
  }
}

TEST_F(QueryPlans, CriteriaGoToTheNodeThatHasTheirFields) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  parts.rangeInfo = is(u"Az");
  // The source of A tests Az itself, so the field needn't be read.
  EXPECT_EQ(plan(), "Ay Ax where Az:1:1 {Ny Nx}");
  // Conditions that a source can't test are the engine's, and so are their fields.
  parts.rangeInfo = join(QERange_AndNode, {is(u"Nz"), is(u"Az"), join(QERange_OrNode, {is(u"Ny"), is(u"Nw")})});
  // The condition is taken apart at its And: Az goes to A, the rest to N. Either side of the Or is
  // about N, so that stays whole. The engine tests it there, which is why Nz and Nw are read as
  // well.
  EXPECT_EQ(plan(), "Ay Ax where Az:1:1 {Ny Nx Nz Nw where And(Nz:1:1,Or(Ny:1:1,Nw:1:1)) !}");
  // With an inner join nothing is left over for the joined rows, so the option changes nothing.
  EXPECT_EQ(plan({.joinsRows = true}), plan());
  EXPECT_FALSE(latest.recordSelection);
  parts.rangeInfo = join(QERange_AndNode, {is(u"Ay"), join(QERange_AndNode, {is(u"Nz"), is(u"Az")})});
  // Nested Ands count as one list: Ay from the outer and Az from the inner one meet in the node of
  // A.
  EXPECT_EQ(plan(), "Ay Ax where And(Ay:1:1,Az:1:1) {Ny Nx Nz where Nz:1:1 !}");
}

TEST_F(QueryPlans, SourcesTestWhatTheyCan) {
  require({u"Ay"});
  // Each ability stands with a condition that the source can't test without it.
  const std::pair<std::uint32_t, ComPtr<IQERangeInfoNode>> needed[] = {
      {DbInfo_CanPushDownSelection, is(u"Ax")},
      {DbInfo_CanPushDownSelectIsNull, is(u"Ax", QESelectIfIsNull)},
      {DbInfo_CanPushDownOrSelections, join(QERange_OrNode, {is(u"Ax"), is(u"Ay")})}};
  for (const auto& [ability, criteria] : needed) {
    parts.rangeInfo = criteria;
    EXPECT_FALSE(plan().ends_with("!"));
    driver->info[ability] = 0;
    reopen();
    EXPECT_TRUE(plan().ends_with("!")) << ability;
    // Given back before the next round, so that one ability at a time is missing.
    driver->info[ability] = 1;
    reopen();
  }
}

// No node can test these, or a row of the parent passes for one without a match.
TEST_F(QueryPlans, JoinedRowsMeetWhatNodesCannotTest) {
  const PlanOptions joined{.joinsRows = true};
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx", QELeftOuterJoin);
  parts.rangeInfo = join(QERange_OrNode, {is(u"Az"), is(u"Nz")});
  // An Or over fields of both tables can be decided by neither node. Both fields are read, and the
  // condition is kept for the joined rows.
  EXPECT_EQ(plan(joined), "Ay Ax Az {Ny Nx Nz}");
  EXPECT_EQ(CriteriaTest::describe(latest.recordSelection.get()), "Or(Az:1:1,Nz:1:1)");
  parts.rangeInfo = join(QERange_AndNode, {is(u"Az"), is(u"Nz")});
  EXPECT_EQ(plan(joined), "Ay Ax where Az:1:1 {Ny Nx Nz where Nz:1:1 !}");
  EXPECT_FALSE(latest.recordSelection);
  // A parent without a match has no Nz that equals 1, so the outer join must not let it through.
  EXPECT_TRUE(latest.root->children[0]->mustHaveRow);
  // Rows of N that have a value must not become missing ones.
  parts.rangeInfo = is(u"Nz", QESelectIfIsNull);
  EXPECT_EQ(plan(joined), "Ay Ax {Ny Nx Nz}");
  EXPECT_TRUE(latest.recordSelection);

  // Without joined rows there is no later place for the test, so the child's rows are tested after
  // all.
  EXPECT_EQ(plan(), "Ay Ax {Ny Nx Nz where Nz:11: !}");
  EXPECT_FALSE(latest.recordSelection);
}

TEST_F(QueryPlans, OnlyOneSourceGroups) {
  require({u"Ay"});
  parts.groupFields->addObject(f(u"Ay").get());
  parts.rangeInfo = is(u"Ax");
  parts.groupRangeInfo = is(u"Ay");
  // The text shows the condition on rows alone. Grouping and the condition on groups are looked up
  // in the node below.
  EXPECT_EQ(plan(), "Ay where Ax:1:1");
  EXPECT_EQ(latest.root->query->parts().groupFields->size(), 1u);
  EXPECT_TRUE(latest.root->query->parts().groupRangeInfo);

  // Now the engine would have to test Ax, but by then the source has already made its groups, so
  // the query is refused.
  driver->info[DbInfo_CanPushDownSelection] = 0;
  reopen();
  EXPECT_EQ(plan(), "error 218");
  parts.rangeInfo = nullptr;
  // Without the condition on rows the engine has nothing to test, and grouping is possible again.
  EXPECT_EQ(plan(), "Ay");
  require({u"Ny"});
  link(u"Ax", u"Nx");
  // Rows of two sources meet in the engine, too late for either source to group them.
  EXPECT_EQ(plan(), "error 218");
  // Planning alone must not run a query.
  EXPECT_EQ(driver->countCalls("DbExecuteQuery"), 0);
}

// Others would give each row's own value for a sum.
TEST_F(QueryPlans, SumsNeedASourceThatMakesThem) {
  const auto planSumOf = [&](const std::u16string& field) {
    ComPtr<IQESummaryField> sum;
    session->CreateSummaryField(sum.put());
    sum->put_SummarizedField(f(field).get());
    // The sum has to stand alone, without the one of the call before.
    parts.requiredFields->removeAllObjects();
    parts.requiredFields->addObject(sum.get());
    return plan();
  };
  // Made before planSumOf() names their fields, so that B is a view that can't be linked and C a
  // command.
  tableOf(u'B', QETableType_View, false);
  tableOf(u'C', QETableType_RowsetTable);
  for (const std::uint32_t ability : {DbInfo_CanPushDownGrouping, DbInfo_CanPushDownAggregation}) {
    // Either ability will do. Grouping is switched off first and one of the two on, so the second
    // round tests aggregation without grouping.
    driver->info[DbInfo_CanPushDownGrouping] = 0;
    driver->info[ability] = 1;
    reopen();
    EXPECT_EQ(planSumOf(u"Ay"), "SUM(A.Ay)");
  }
  for (const std::u16string other : {u"By", u"Cy", u"Ny"}) EXPECT_EQ(planSumOf(other), "error 218") << toUtf8(other);
  driver->info[DbInfo_CanPushDownSelection] = 0;
  reopen();
  // The source would add up rows that the engine has yet to drop, so the sum would be wrong.
  parts.rangeInfo = is(u"Ax");
  EXPECT_EQ(planSumOf(u"Ay"), "error 218");
}

TEST_F(QueryPlans, GroupCriteriaNeedOneNode) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  // As a condition on rows this And would be divided between A and N. For groups it isn't, and the
  // query fails.
  parts.groupRangeInfo = join(QERange_AndNode, {is(u"Ay"), is(u"Ny")});
  EXPECT_EQ(plan(), "error 0");
}

TEST_F(QueryPlans, OrderAndDetailsFollowTheirFields) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  // The query sorts by Ny before Ay, and each node gets the field that it has itself. Ny keeps its
  // descending order on the way.
  ASSERT_EQ(parts.sortFields->Add(f(u"Ny").get(), VARIANT_FALSE), S_OK);
  ASSERT_EQ(parts.sortFields->Add(f(u"Ay").get(), VARIANT_TRUE), S_OK);
  parts.detailFields->addObject(f(u"Nz").get());
  plan();
  const QueryParts& root = latest.root->query->parts();
  const QueryParts& child = latest.root->children.front()->query->parts();
  ASSERT_EQ(root.sortFields->size(), 1u);
  ASSERT_EQ(child.sortFields->size(), 1u);
  EXPECT_EQ(ask(child.sortFields->item(0), &IQESortField::get_Ascending, VARIANT_TRUE), VARIANT_FALSE);
  EXPECT_EQ(root.detailFields->size(), 0u);
  EXPECT_EQ(child.detailFields->size(), 1u);
}

TEST_F(QueryPlans, ParametersHaveTheirDefaultsOrGivenValues) {
  const auto parameter = [&](const char16_t* name, const Variant& defaultValue) {
    ComPtr<IQEParameter> made;
    tableOf(u'N')->MakeParameter(Bstr(name).get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_TRUE,
                                 VARIANT_FALSE, VARIANT_FALSE, defaultValue, made.put());
    return made;
  };
  const auto given = parameter(u"given", Variant(7));
  // The query gives no value for this one, so its default 7 is used, while the parameter before it
  // gets 8 instead of 7.
  parameter(u"other", Variant(7));
  parameter(u"with a default of another type", Variant(u"seven"));
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  ASSERT_EQ(parts.parameterInputValues->Add(given.get(), Variant(8)), S_OK);
  plan();
  const auto& values = latest.root->children.front()->query->parts().parameterInputValues;
  // All parameters of the table are in the list, in the order they were made, whether they have a
  // value or not.
  ASSERT_EQ(values->size(), 3u);
  EXPECT_EQ(ask(values->item(0), &IQEParameterValue::get_Value).lVal, 8);
  EXPECT_EQ(ask(values->item(1), &IQEParameterValue::get_Value).lVal, 7);
  // "seven" is no number and the parameter takes one, so its value stays empty instead of becoming
  // a text.
  EXPECT_EQ(ask(values->item(2), &IQEParameterValue::get_Value).vt, VT_EMPTY);
  // They belong to N, so the root, which reads A, has none.
  EXPECT_EQ(latest.root->query->parts().parameterInputValues->size(), 0u);
}

TEST_F(QueryPlans, LinksOfAnUnknownKindAreNoConditionsOfAJoin) {
  const auto joinLinks = [&] {
    plan();
    return describe(ask(latest.root->query->parts().joinInfo.get(), &IQEJoinNode::get_Links).get());
  };
  require({u"Ay", u"By"});
  link(u"Ax", u"Bx", QEInnerJoin, QEUnknownLink);
  link(u"Ay", u"By", QEInnerJoin, QEUnknownLink);
  // Links of this kind still bring A and B into one join, but give it no condition.
  EXPECT_EQ(joinLinks(), "none");
  // Of four links now, the one from Az to Bz is the only condition, though another one leads to Bz
  // as well.
  link(u"Az", u"Bz");
  link(u"Ax", u"Bz", QEInnerJoin, QEUnknownLink);
  EXPECT_EQ(joinLinks(), "Az4Bz");
}

TEST_F(QueryPlans, TopNIsForTheRoot) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  const auto addTopN = [&](const std::u16string& field) {
    ComPtr<IQETopNInfo> info;
    EXPECT_EQ(session->CreateTopNInfo(info.put()), S_OK);
    EXPECT_EQ(info->put_GroupField(f(field).get()), S_OK);
    parts.topNInfos->addObject(info.get());
  };
  // The order matters: the third field belongs to the root, but comes after one that doesn't. If
  // Ny were merely skipped, the root would have two.
  for (const char16_t* const field : {u"Ay", u"Ny", u"Ay"}) addTopN(field);
  plan();
  EXPECT_EQ(latest.root->query->parts().topNInfos->size(), 1u);  // the second one ends it
}

TEST_F(QueryPlans, OptionsReachTheirNodes) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx");
  parts.selectDistinctRecords = true;
  plan({.isAsynchronous = true, .scrollableCursorRequired = true, .caseSensitiveStringData = true});
  const QueryParts& child = latest.root->children.front()->query->parts();
  EXPECT_TRUE(latest.root->query->parts().options->asynchronous);
  // Only the root may run asynchronously. The other settings reach the child as they were given.
  EXPECT_FALSE(child.options->asynchronous);
  EXPECT_TRUE(child.options->scrollableCursorRequired);
  EXPECT_FALSE(child.options->bookmarksRequired);
  EXPECT_TRUE(child.caseSensitiveStringData);
  EXPECT_TRUE(child.selectDistinctRecords);
}

TEST_F(QueryPlans, SettingDecidesHowParallelTablesAreRead) {
  const TemporaryDirectory directory;
  // Puts a temporary store in place of the registry, so that the test neither reads nor changes
  // the settings of the machine.
  useRegistryStore(directory.path() / "user", directory.path() / "machine");
  require({u"Ay", u"By"});
  // The source could join these two, as they are on one connection, but a parallel link keeps them
  // in nodes of their own.
  link(u"Ax", u"Bx", QEParallelJoin);
  // The value is compared as text and not as a number: "1" switches the setting on, "01" and " 1"
  // don't.
  const std::pair<const char16_t*, QEChildLookupOrderEnum> settings[] = {
      {u"", QEChildLookup_AllAtOnce},
      {u"1", QEChildLookup_AllAtOnce_BackwardCompatible},
      {u"01", QEChildLookup_AllAtOnce},
      {u" 1", QEChildLookup_AllAtOnce}};
  for (const auto& [value, order] : settings) {
    writeRegistryValue(RegistryRoot::currentUser, u"Software\\Orvella\\10.2\\Tavrin Reports\\Database\\QueryEngine",
                       u"AllAtOnce_BackwardCompatible", value);
    // The setting takes effect with the next plan, without a new session.
    EXPECT_EQ(plan(), "Ay Ax {By Bx}");
    EXPECT_EQ(latest.root->childLookupOrder, order);
    EXPECT_TRUE(latest.root->children.front()->doOuterJoinWithParent);
  }
  // The directory belongs to this test, so tests after it must not go on using its store.
  useRegistryStore({}, {});
}

TEST_F(QueryPlans, ExpressionsNeedTheirTablesInOneNode) {
  ComPtr<IQEExpressionField> sum;
  driver->info[DbInfo_ExpressionsSupported] = 1;
  reopen();
  ASSERT_EQ(connection->CreateExpressionField(Bstr(u"a + b").get(), nullptr, QENumberValue, 8, 0, 0, sum.put()), S_OK);
  parts.requiredFields->addObject(sum.get());
  // The expression names no table, so alone it gives the plan nothing to read from.
  EXPECT_EQ(plan(), "nothing");
  require({u"Ny", u"Ay"});
  link(u"Nx", u"Ax");
  // It goes to the node on its own connection, which is the child here, and not to the root.
  EXPECT_EQ(plan(), "Ny Nx {Expression1 Ay Ax}");

  const auto tables = ask(sum.get(), &IQEExpressionField::get_Tables);
  ASSERT_EQ(tables->Add(tableOf(u'A').get()), S_OK);
  ASSERT_EQ(tables->Add(tableOf(u'B').get()), S_OK);
  // A and B are now joined in one node, so the expression finds both of its tables there.
  link(u"Ax", u"Bx");
  EXPECT_EQ(plan(), "Ny Nx {Expression1 Ay Ax}");
  parts.links->RemoveAll();
  link(u"Nx", u"Ax");
  // A and B hang on N separately now and make two nodes, neither of which has both tables.
  link(u"Nx", u"Bx");
  EXPECT_EQ(plan(), "error 246");
}

// One node reads them, two don't.
TEST_F(QueryPlans, ObjectsWithTheSameNameAndAliasAreOneTable) {
  // The plan tells how many nodes there are: "Ax x" is one that reads both fields, "Ax {x}" is
  // two.
  struct ObjectCase {
    const char* difference;
    QETableTypeEnum type;
    const char16_t* name;
    const char16_t* alias;
    bool isOnOtherConnection;
    std::string plan;
  };
  for (const ObjectCase& object : {
           ObjectCase{"none", QETableType_BaseTable, u"A", u"A", false, "Ax x"},
           ObjectCase{"replaced by a view", QETableType_View, u"A", u"A", false, "Ax x"},
           ObjectCase{"a procedure", QETableType_StoredProc, u"A", u"A", false, "Ax {x}"},
           ObjectCase{"a command", QETableType_RowsetTable, u"A", u"A", false, "Ax {x}"},
           ObjectCase{"name", QETableType_BaseTable, u"B", u"A", false, "Ax {x}"},
           ObjectCase{"alias", QETableType_BaseTable, u"A", u"B", false, "Ax {x}"},
           ObjectCase{"connection", QETableType_BaseTable, u"A", u"A", true, "Ax {x}"},
       }) {
    SCOPED_TRACE(object.difference);
    ComPtr<IQETable> table;
    ComPtr<IQEField> field;
    (object.isOnOtherConnection ? simpleConnection : connection)
        ->MakeTable(Bstr(u"A").get(), nullptr, Bstr(object.name).get(), Bstr(object.alias).get(), object.type,
                    VARIANT_TRUE, table.put());
    table->MakeField(Bstr(u"x").get(), nullptr, QEInt32sValue, QEFieldKind_Database, 0, 0, field.put());
    // Removes the object of the round before. Table A behind Ax stays the same throughout.
    parts.requiredFields->removeAllObjects();
    require({u"Ax"});
    parts.requiredFields->addObject(field.get());
    EXPECT_EQ(plan(), object.plan);
  }
}

TEST_F(QueryPlans, CopiesWithoutAnAliasAreTablesOfTheirOwn) {
  ComPtr<IQEExpressionField> both;
  ComPtr<IQETable> copy;
  ComPtr<IQEField> field;
  tableOf(u'A')->MakeCopy(copy.put());
  copy->MakeField(Bstr(u"x").get(), nullptr, QEInt32sValue, QEFieldKind_Database, 0, 0, field.put());
  require({u"Ax", u"Bx"});
  parts.requiredFields->addObject(field.get());
  link(u"Ax", u"Bx");
  // A and B share a node because of their link. The copy has none and isn't taken for A, so x is
  // read by a child.
  EXPECT_EQ(plan(), "Ax Bx {x}");
  driver->info[DbInfo_ExpressionsSupported] = 1;
  reopen();
  ASSERT_EQ(connection->CreateExpressionField(Bstr(u"1").get(), nullptr, QENumberValue, 8, 0, 0, both.put()), S_OK);
  // B is in the root and the copy in its child, so the expression has its tables in two nodes.
  for (const auto& table : {tableOf(u'B'), copy}) ask(both.get(), &IQEExpressionField::get_Tables)->Add(table.get());
  parts.requiredFields->addObject(both.get());
  EXPECT_EQ(plan(), "error 246");  // the expression needs two nodes
}

TEST_F(QueryPlans, FailuresNameTheJoin) {
  require({u"Ay", u"Ny"});
  link(u"Ax", u"Nx", QEFullOuterJoin);
  EXPECT_EQ(plan(), "error 0");
  // The message ends with the fields on both sides of the join, each with its table, so that the
  // user can find the link.
  EXPECT_TRUE(errorText().ends_with(u"Please rearrange the links. (A.Ax - N.Nx)")) << toUtf8(errorText());
  // Adds a link that lacks its first field. Planning has to end in an error here too.
  link(u"", u"Nx");
  EXPECT_EQ(plan(), "error 0");
}

}  // namespace
}  // namespace tv
