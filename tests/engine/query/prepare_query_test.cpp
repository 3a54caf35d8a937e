#include "engine/query/query_fixture.h"
#include "query/query_walks.h"

namespace tv {
namespace {

struct PreparedQueries : QueryTest {
  ComPtr<IQEJoinNode> join(const ComPtr<IQETable>& from, const ComPtr<IQETable>& to) {
    ComPtr<IQEJoinNode> node;
    session->CreateJoinNode(node.put());
    node->put_FromTable(from.get());
    node->put_ToTable(to.get());
    return node;
  }
  static Names fieldNames(const PreparedQuery& query) {
    Names names;
    for (std::uint32_t i = 0; i < query.definition->fieldCount; ++i)
      names.emplace_back(textOf(query.definition->fields[i]->name));
    return names;
  }
  static Names tableNames(const PreparedQuery& query) {
    Names names;
    for (std::uint32_t i = 0; i < query.definition->nTables; ++i)
      names.emplace_back(textOf(query.definition->tables[i]->name));
    return names;
  }
  Names tablesOfQuery(bool includeJoinInfoTables) {
    Names names;
    for (const auto& table : CollectQueryTables(info->parts(), includeJoinInfoTables))
      names.push_back(ask(table.get(), &IQETable::get_Name));
    return names;
  }

  ComPtr<IQETable> a = makeTable(u"A");
  ComPtr<IQETable> b = makeTable(u"B");
  ComPtr<IQETable> c = makeTable(u"C");
};

TEST_F(PreparedQueries, LongValuesComeLastForTablesOnly) {
  require({makeField(a, u"text", QEStringValue), makeField(a, u"memo", QEMemoValue), makeField(a, u"number"),
           makeField(a, u"blob", QEBlobValue)});
  info->parts().type = QueryType_Tables;
  const PreparedQuery tables = prepare();
  EXPECT_EQ(fieldNames(tables), (Names{u"text", u"number", u"memo", u"blob"}));
  EXPECT_EQ(tables.readingOrder, (std::vector<std::size_t>{0, 2, 1, 3}));
  EXPECT_EQ(tables.definition->fields[0]->table, tables.definition->tables[0]);

  info->parts().type = QueryType_UnlinkableTable;
  EXPECT_EQ(fieldNames(prepare()), (Names{u"text", u"memo", u"number", u"blob"}));
}

TEST_F(PreparedQueries, ColumnsOfAProcedureComeInItsOwnOrder) {
  const auto procedure = makeTable(u"P", QETableType_StoredProc);
  const auto first = makeField(procedure, u"first");
  const auto second = makeField(procedure, u"second");
  require({second, first});
  info->parts().type = QueryType_StoredProcedure;
  const PreparedQuery query = prepare();
  EXPECT_EQ(query.fields, (std::vector{first, second}));
  EXPECT_EQ(fieldNames(query), (Names{u"second", u"first"}));
}

TEST_F(PreparedQueries, TablesFollowAJoinTreeThatHasAllOfThem) {
  require({makeField(a, u"x"), makeField(b, u"y"), makeField(c, u"z")});
  EXPECT_EQ(tableNames(prepare()), (Names{u"A", u"B", u"C"}));

  const auto tree = join(nullptr, a);
  tree->put_FromSubTree(join(c, b).get());
  info->put_JoinInfo(tree.get());
  EXPECT_EQ(tableNames(prepare()), (Names{u"C", u"B", u"A"}));

  // The same number of tables, but one of them twice.
  tree->put_ToTable(b.get());
  EXPECT_EQ(tableNames(prepare()), (Names{u"A", u"B", u"C"}));
}

TEST_F(PreparedQueries, EveryTableIsFoundOnce) {
  ComPtr<IQESummaryField> sum;
  session->CreateSummaryField(sum.put());
  sum->put_SummarizedField(makeExpression({b, a}).get());
  require({sum, makeExpression({a, b})});
  info->put_JoinInfo(join(c, b).get());
  EXPECT_EQ(tablesOfQuery(false), (Names{u"B", u"A"}));
  EXPECT_EQ(tablesOfQuery(true), (Names{u"B", u"A", u"C"}));
}

TEST_F(PreparedQueries, FieldsOfCriteriaAreFoundInValuesAndBesideEmptyNodes) {
  const auto x = makeField(a, u"x");
  const auto y = makeField(b, u"y");
  const auto z = makeField(c, u"z");
  ComPtr<IQERangeInfoNode> criteria;
  session->CreateRangeInfoNode(criteria.put());
  criteria->put_NodeType(QERange_AndNode);
  ComPtr<IQERangeInfoNode> unspecified;
  session->CreateRangeInfoNode(unspecified.put());
  ask(criteria.get(), &IQERangeInfoNode::get_ChildNodes)->Add(unspecified.get());
  ComPtr<IQERangeValue> range;
  session->CreateRangeValue(range.put());
  range->put_StartValue(Variant(y.get()));
  range->put_EndValue(Variant(z.get()));
  ask(criteria.get(), &IQERangeInfoNode::get_ChildNodes)->Add(makeCondition(x, Variant(range.get())).get());

  FieldSet fields;
  CollectRangeInfoFields(criteria.get(), fields, false);
  EXPECT_EQ(fields.objects(), (std::vector{x, y, z}));

  info->put_RangeInfo(criteria.get());
  PreparedQuery query = prepare();
  EXPECT_FALSE(query.definition->recordSelection);
  query.select(query.criteria.get(), session->session());
  ASSERT_TRUE(query.definition->recordSelection);
  query.select(nullptr, session->session());
  EXPECT_FALSE(query.definition->recordSelection);
}

TEST_F(PreparedQueries, OrdersGroupsAndParametersReachTheDriver) {
  const auto x = makeField(a, u"x");
  info->parts().sortFields->Add(x.get(), VARIANT_FALSE);
  info->parts().sortFields->Add(x.get(), VARIANT_TRUE);
  info->parts().groupFields->Add(x.get());
  info->put_GroupRangeInfo(makeCondition(x, Variant(1)).get());
  info->put_SelectDistinctRecords(VARIANT_TRUE);
  for (const auto direction : {QEInputParameter, QEOutputParameter}) {
    ComPtr<IQEParameter> parameter;
    a->MakeParameter(Bstr(u"p").get(), nullptr, direction, QEInt32sValue, 4, 0, VARIANT_TRUE, VARIANT_FALSE,
                     VARIANT_FALSE, Variant(), parameter.put());
    info->parts().parameterInputValues->Add(parameter.get(), Variant(5));
  }

  const PreparedQuery query = prepare();
  const DbQueryDefinition& definition = *query.definition;
  ASSERT_EQ(definition.sortCount, 2u);
  EXPECT_EQ(definition.sorts[0]->ascending, 0);
  EXPECT_EQ(definition.sorts[1]->ascending, 1);
  ASSERT_EQ(definition.groupCount, 1u);
  EXPECT_EQ(textOf(definition.groups[0]->field->name), u"x");
  EXPECT_TRUE(definition.groupSelection);
  EXPECT_EQ(definition.selectDistinct, 1);
  ASSERT_EQ(definition.parameterCount, 2u);
  EXPECT_TRUE(definition.parameterValues[0]);
  EXPECT_FALSE(definition.parameterValues[1]);

  ComPtr<IQETopNInfo> withoutGroup;
  session->CreateTopNInfo(withoutGroup.put());
  info->parts().topNInfos->Add(withoutGroup.get());
  EXPECT_THROW(prepare(), QEException);
}

}  // namespace
}  // namespace tv
