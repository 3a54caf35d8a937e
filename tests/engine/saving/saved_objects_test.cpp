/*
 * Saves a query with all that it refers to, loads it again and compares the portraits of both, in
 * the Tslv and the Xml format. The fixture builds the objects with unusual values, and fullQuery
 * ties them together through fields, links, criteria and joins. The first test makes sure that
 * these values differ from those of new objects, since the comparison after loading proves little
 * for a member that has its default. The last two tests try the limits: the largest unsigned
 * integer and the deepest tree of criteria.
 */
#include "core/cqe_range_value.h"
#include "criteria/cqe_join_node.h"
#include "criteria/cqe_link_node.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/cqe_sort_field.h"
#include "criteria/range_info_walks.h"
#include "engine/saving/portrait.h"
#include "engine/saving/saving_fixture.h"
#include "query/cqe_query_options.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_summary_field.h"

namespace tv {
namespace {

// One object of each kind, with no member as it is in a new one.
struct SavedObjects : SavingTest {
  // The table comes first, because the field, the parameter and the index are made with it and the
  // expression lists it. The summary needs the field. A new member of one of these objects needs a
  // value here that differs from its default, or HaveAllMembersChangedInThisTest fails.
  SavedObjects() {
    table = make<CQETable>(own(), TableDescription{.id = u"t1",
                                                   .name = u"Orders",
                                                   .description = u"What was ordered",
                                                   .qualifiedName = u"shop.dbo.Orders",
                                                   .qualifiers = {u"shop", u"dbo"},
                                                   .type = QETableType_View,
                                                   .alias = u"O",
                                                   .isFlat = true,
                                                   .isLinkable = true,
                                                   .externalIndexes = u"a.idx",
                                                   .fileName = u"orders.dat",
                                                   .binaryData = {0, 1, 255}});
    table->put_OverriddenQualifiedTableName(Bstr(u"other.Orders").get());
    table->put_RowsetCommandText(Bstr(u"select 1").get());
    table->put_MaintainPre9Behaviour(VARIANT_TRUE);
    field = table->addField({.id = u"f1",
                             .name = u"Id",
                             .description = u"Number",
                             .type = QEInt32sValue,
                             .size = 4,
                             .attributes = 3,
                             .precision = 2,
                             .canBeProcessedOnServer = false});
    parameter = make<CQEParameter>(link(), *table, describedParameter());
    table->get_Parameters(ComPtr<IQEParameters>().put());
    // engineObject leads from the interface to the engine's class, whose addObject takes an object
    // that is already made.
    engineObject<CQEParameters>(ask(table.get(), &IQETable::get_Parameters).get())->addObject(parameter.get());
    index = make<CQEIndex>(
        link(), *table,
        IndexDescription{.name = u"Key", .isPrimaryKey = true, .hasUniqueValues = true, .fieldNames = {u"Id"}});
    engineObject<CQEIndexes>(ask(table.get(), &IQETable::get_Indexes).get())->addObject(index.get());
    property = makeProperty(u"Setting");
    // The child has a range as its value, so both nested properties and objects within a
    // property's value go through saving.
    ask(property.get(), &IQEProperty::get_ChildProperties)->Add(makeProperty(u"Child", oneToNine()).get());
    ask(table.get(), &IQETable::get_Properties)->Add(property.get());

    expression = make<CQEExpressionField>(
        own(), u"1 + 1",
        FieldDescription{
            .id = u"e1", .name = u"Two", .type = QEInt32sValue, .size = 4, .attributes = 5, .precision = 1});
    ask(expression.get(), &IQEExpressionField::get_Tables)->Add(table.get());
    ComPtr<IQESummaryField> created;
    session->CreateSummaryField(created.put());
    summary = created;
    summary->put_SummarizedField(field.get());
    summary->put_SummaryOperation(QESummaryOp_Max);
  }

  const SessionLink& link() { return own().sessionLink(); }
  CQEConnection& own() { return *engineObject<CQEConnection>(connection.get()); }

  // The cast to the interface comes before the Variant is made, so that it gets an interface
  // pointer and not one to the class.
  Variant oneToNine() {
    const auto range =
        make<CQERangeValue>(SessionLink::weak(session.get()), RangeEnd{Variant(1), false}, RangeEnd{Variant(9), false});
    return Variant(static_cast<IQERangeValue*>(range.get()));
  }
  // The default values are a range and a single number, with one description for each. Minimum and
  // maximum are a whole number and a fraction, and as portraits contain the type of a value,
  // loading must bring back the type too.
  ParameterDescription describedParameter() {
    return {.id = u"p1",
            .name = u"From",
            .description = u"The first",
            .direction = QEInputParameter,
            .type = QEInt32sValue,
            .size = 4,
            .attributes = 1,
            .precision = 2,
            .isNullable = false,
            .allowsMultipleValues = true,
            .allowsRanges = true,
            .allowsDiscreteValues = true,
            .isPartOfGroup = true,
            .groupNumber = 7,
            .isMutuallyExclusiveGroup = true,
            .isRadioButton = true,
            .isCheckBox = true,
            .defaultValue = list({oneToNine(), Variant(3)}),
            .defaultValueDescriptions = list({Variant(u"one to nine"), Variant(u"three")}),
            .promptingTime = 2,
            .minimumValue = Variant(1),
            .maximumValue = Variant(1.5),
            .editMask = u"##",
            .allowsCustomValues = false,
            .sortOrder = QEParameterSortOrderNumericalAscending,
            .sortMethod = QEParameterSortMethodBasedOnDescription,
            .displayType = QEParameterDefaultValueDisplayTypeDescriptionOnly};
  }
  ComPtr<IQEProperty> makeProperty(const char16_t* name, const Variant& value = Variant(5)) {
    ComPtr<IQEProperty> made;
    session->CreateProperty(made.put());
    // This has to come before the lines below: it writes each plain property that can be set, and
    // would replace the name given by the caller.
    changeAll(made.get());
    engineObject<CQEProperty>(made.get())
        ->setUp(u"Einstellung", u"As it is set", value, QEPropAttribute_MandatoryValue);
    made->put_Name(Bstr(name).get());
    return made;
  }
  // A query that refers to all of them.
  ComPtr<IQEQueryInfo> fullQuery() {
    // The parts go into info, the query of the fixture, and not into a new one. A second call in
    // the same test would add them again.
    ComPtr<IQELink> fieldLink;
    ComPtr<IQETopNInfo> top;
    session->CreateLink(fieldLink.put());
    session->CreateTopNInfo(top.put());
    fieldLink->put_FromField(field.get());
    fieldLink->put_ToField(expression.get());
    // changeAll passes over properties that hold objects, so the two fields set above stay.
    changeAll(fieldLink.get());
    top->put_GroupField(field.get());
    top->put_SummaryField(summary.get());
    changeAll(top.get());

    QueryParts& parts = info->parts();
    // The four pointers have different types, so the list needs the casts to find a common one.
    for (IQEField* const each : {static_cast<IQEField*>(field.get()), static_cast<IQEField*>(expression.get()),
                                 static_cast<IQEField*>(summary.get()), static_cast<IQEField*>(parameter.get())}) {
      parts.requiredFields->addObject(each);
      parts.detailFields->addObject(each);
    }
    parts.groupFields->addObject(field.get());
    parts.sortFields->Add(field.get(), VARIANT_FALSE);
    parts.parameterInputValues->Add(parameter.get(), list({Variant(1), Variant(2)}));
    parts.links->addObject(fieldLink.get());
    parts.topNInfos->addObject(top.get());
    info->put_RangeInfo(criteria().get());
    info->put_GroupRangeInfo(makeCondition(ComPtr<IQEField>(summary), Variant(3)).get());
    info->put_JoinInfo(join().get());
    // The cast selects the interface whose member list changeAll goes through; the class isn't the
    // right template argument.
    changeAll(static_cast<IQEQueryInfo*>(info.get()));
    const auto options = ask(info.get(), &IQEQueryInfo::get_QueryOptions);
    // The options and their SQL modifications are objects, which changeAll leaves alone in the
    // query, so each needs a call of its own.
    changeAll(options.get());
    changeAll(ask(options.get(), &IQEQueryOptions::get_SQLModifications).get());
    return ComPtr<IQEQueryInfo>(info);
  }
  // Id from a field to a parameter, or one of a list that holds a field.
  ComPtr<IQERangeInfoNode> criteria() {
    // Both ends are fields instead of plain values, so a range must keep its references when it is
    // loaded. The flags of the ends differ, which would show if they were swapped.
    const auto range = make<CQERangeValue>(SessionLink::weak(session.get()),
                                           RangeEnd{Variant(static_cast<IDispatch*>(field.get())), false},
                                           RangeEnd{Variant(static_cast<IDispatch*>(parameter.get())), true});
    const auto node = makeCondition(ComPtr<IQEField>(field), Variant(static_cast<IQERangeValue*>(range.get())));
    node->put_Operator(QESelectIfNotEqual);
    // The list mixes a field with a number, so an element's kind has to be kept for each one and
    // not for the list.
    node->AppendORedCriteria(
        makeCondition(ComPtr<IQEField>(expression), list({Variant(static_cast<IDispatch*>(field.get())), Variant(2)}))
            .get());
    return node;
  }
  // The link tree reads Id < Two + 2.5: the outer node compares the field with a subtree, and the
  // inner node adds 2.5 to the expression. The root joins the subtree of a leaf, which has just
  // the table, to the same table, so both forms of a side occur.
  ComPtr<IQEJoinNode> join() {
    const auto inner = make<CQELinkNode>(link());
    inner->put_LinkOperator(QEPlusLink);
    inner->put_FromField(expression.get());
    inner->put_ToValue(Variant(2.5));
    const auto outer = make<CQELinkNode>(link());
    outer->put_LinkOperator(QELessThanLink);
    outer->put_FromField(field.get());
    outer->put_ToSubTree(inner.get());
    const auto leaf = make<CQEJoinNode>(link());
    leaf->put_FromTable(table.get());
    const auto root = make<CQEJoinNode>(link());
    // JoinType is left out here and set by name in the next line.
    changeAll(static_cast<IQEJoinNode*>(root.get()), {"JoinType"});
    root->put_JoinType(QELeftOuterJoin);
    root->put_ToTable(table.get());
    root->put_FromSubTree(leaf.get());
    root->put_Links(outer.get());
    return ComPtr<IQEJoinNode>(root);
  }

  // Members are destroyed in reverse order, so the table is let go last, after the objects that
  // were made with a reference to it.
  ComPtr<CQETable> table;
  ComPtr<CQEDatabaseField> field;
  ComPtr<CQEParameter> parameter;
  ComPtr<CQEIndex> index;
  ComPtr<IQEProperty> property;
  ComPtr<CQEExpressionField> expression;
  ComPtr<IQESummaryField> summary;
};

// The pointer is borrowed. It may come from a temporary ComPtr, as in the calls below, since that
// lives until the end of the full expression.
template <class Object>
IDispatch* dispatchOf(const ComPtr<Object>& object) {
  return static_cast<IDispatch*>(object.get());
}

// Otherwise a member that isn't kept could look as if it were.
void expectNothingAsNew(IDispatch* object, IDispatch* newObject, const std::set<std::string_view>& except = {}) {
  // Both objects must have the same interface, because at() throws for a member that the new one
  // lacks. Without the check for an empty portrait, two objects of an unknown kind would pass with
  // nothing compared.
  const Portrait asNew = portraitOf(newObject);
  EXPECT_FALSE(asNew.empty());
  for (const auto& [member, value] : portraitOf(object)) {
    if (except.contains(member)) continue;
    EXPECT_NE(value, asNew.at(member)) << member;
  }
}

void expectEqual(IDispatch* loaded, IDispatch* original, const std::set<std::string_view>& except = {}) {
  // A failed ASSERT leaves only this function, and the test that called it goes on.
  ASSERT_TRUE(loaded);
  const Portrait answers = portraitOf(loaded);
  for (const auto& [member, value] : portraitOf(original))
    EXPECT_TRUE(except.contains(member) || answers.at(member) == value)
        << member << ": " << answers.at(member) << "\ninstead of " << value;
}

// The names in braces are members that may answer the same for a new object. FieldKind depends on
// the kind of object, which is the same on both sides, and Connection is the one that both were
// made with. The expression is given no description in the fixture.
TEST_F(SavedObjects, HaveAllMembersChangedInThisTest) {
  const auto query = fullQuery();
  const auto emptyTable = make<CQETable>(own(), TableDescription());
  emptyTable->setOffline();
  ComPtr<IQEProperty> newProperty;
  ComPtr<IQELink> newLink;
  ComPtr<IQETopNInfo> newTop;
  ComPtr<IQESummaryField> newSummary;
  ComPtr<IQEQueryInfo> newQuery;
  session->CreateProperty(newProperty.put());
  session->CreateLink(newLink.put());
  session->CreateTopNInfo(newTop.put());
  session->CreateSummaryField(newSummary.put());
  session->CreateQueryInfo(newQuery.put());
  const auto options = ask(query.get(), &IQEQueryInfo::get_QueryOptions);
  const auto newOptions = ask(newQuery.get(), &IQEQueryInfo::get_QueryOptions);

  expectNothingAsNew(dispatchOf(table), dispatchOf(emptyTable), {"Connection"});
  expectNothingAsNew(dispatchOf(field), dispatchOf(make<CQEDatabaseField>(link(), *emptyTable, FieldDescription())),
                     {"FieldKind"});
  expectNothingAsNew(dispatchOf(parameter), dispatchOf(make<CQEParameter>(link(), *emptyTable, ParameterDescription())),
                     {"FieldKind", "IsConstant", "CanBeProcessedOnServer"});
  expectNothingAsNew(dispatchOf(index), dispatchOf(make<CQEIndex>(link(), *emptyTable, IndexDescription())));
  expectNothingAsNew(property.get(), newProperty.get());
  expectNothingAsNew(dispatchOf(expression), dispatchOf(make<CQEExpressionField>(own(), u"1", FieldDescription())),
                     {"FieldKind", "IsConstant", "CanBeProcessedOnServer", "Connection", "Description"});
  expectNothingAsNew(summary.get(), newSummary.get(),
                     {"FieldKind", "Id", "CanBeProcessedOnServer"});  // only old files have such an id
  expectNothingAsNew(query.get(), newQuery.get(), {"Properties"});
  expectNothingAsNew(options.get(), newOptions.get());
  expectNothingAsNew(ask(options.get(), &IQEQueryOptions::get_SQLModifications).get(),
                     ask(newOptions.get(), &IQEQueryOptions::get_SQLModifications).get());
  // fullQuery keeps its link and its top N info in local variables, so they are fetched from the
  // query, where each is the first item.
  expectNothingAsNew(itemsOf<IQELink>(ask(query.get(), &IQEQueryInfo::get_Links).get())[0].get(), newLink.get());
  expectNothingAsNew(itemsOf<IQETopNInfo>(ask(query.get(), &IQEQueryInfo::get_TopNInfos).get())[0].get(), newTop.get());
}

TEST_F(SavedObjects, ComeBackWithAllMembers) {
  // These are set before anything is saved, so the connection has logon data and a property to
  // compare later.
  own().put_BinaryLogonData(BytesToVariant(std::vector<std::uint8_t>{1, 2, 3}));
  own().logonProperties().addObject(makeProperty(u"Server").get());
  const auto query = fullQuery();
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    // The format is state of the fixture and isn't passed to reloaded, so it must be set before
    // the call.
    format = savedFormat;
    const auto loadedQuery = reloaded<IQEQueryInfo>(query, QESave_CompleteTableInfo);
    ASSERT_TRUE(loadedQuery);
    expectEqual(loadedQuery.get(), query.get(), {"Properties"});                               // the connection's
    // Within a query's portrait a table or a connection is only a name, so both are compared on
    // their own as well.
    expectEqual(loaded<IQETable>(table).get(), dispatchOf(table), {"MaintainPre9Behaviour"});  // no file has it
    connection->Close();  // an open one has more properties
    expectEqual(loaded<IQEConnection>(connection).get(), connection.get(), {"Properties", "ExpressionFields"});
    // The next format starts with an open connection again.
    open();

    const auto join = ask(loadedQuery.get(), &IQEQueryInfo::get_JoinInfo);
    // This compares pointers: the join must refer to the loaded table itself. A second table of
    // the same name would look equal in a portrait.
    EXPECT_EQ(ask(join.get(), &IQEJoinNode::get_ToTable), loaded<IQETable>(table));
  }
}

TEST_F(SavedObjects, MayHoldIntegersOfAnySize) {
  VARIANT large = {};
  large.vt = VT_UI8;
  // 18446744073709551615 fits neither a signed 64-bit integer nor, exactly, a double, so a detour
  // through either would change the digits. The comparison below is by text and leaves the loaded
  // type open.
  large.ullVal = UINT64_MAX;
  parameter->put_MinimumValue(large);
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    const auto loadedParameter = reloaded<IQEParameter>(parameter);
    EXPECT_EQ(VariantToString(ask(loadedParameter.get(), &IQEParameter::get_MinimumValue)), u"18446744073709551615");
  }
}

TEST_F(SavedObjects, MayHaveCriteriaAsDeepAsQueriesTakeThem) {
  // The criteria at the bottom take the last level: if mostTreeLevels were 5, four nodes would be
  // wrapped around them.
  constexpr int levels = mostTreeLevels - 1;
  ComPtr<IQERangeInfoNode> node = criteria();
  // The tree grows from the inside out. The node made for i = 0 is an And right around the
  // criteria, the next one is an Or around that, and so on in turn. Each outer node keeps the one
  // before in its children, so node can move on.
  for (int i = 0; i < levels; ++i) {
    const auto outer = make<CQERangeInfoNode>(link());
    outer->put_NodeType(i % 2 == 0 ? QERange_AndNode : QERange_OrNode);
    ask(outer.get(), &IQERangeInfoNode::get_ChildNodes)->Add(node.get());
    node = outer;
  }
  info->put_RangeInfo(node.get());
  for (const auto savedFormat : {QESaveFormat_Tslv, QESaveFormat_Xml}) {
    format = savedFormat;
    const auto query = reloaded<IQEQueryInfo>(ComPtr<IQEQueryInfo>(info));
    ASSERT_TRUE(query);
    // node is used again for the way down; info still has the original tree for the next format.
    node = ask(query.get(), &IQEQueryInfo::get_RangeInfo);
    for (int i = 0; i < levels; ++i) {
      const auto children = itemsOf<IQERangeInfoNode>(ask(node.get(), &IQERangeInfoNode::get_ChildNodes).get());
      // The check comes before children[0], which needs an item, and prints the depth at which the
      // loaded tree went wrong.
      ASSERT_EQ(children.size(), 1U) << i;
      node = children[0];
    }
    // By now node is the criteria at the bottom, so the Or found here is the one that criteria()
    // appended and not one of the nodes around it.
    EXPECT_EQ(FindRangeInfoFeatures(node.get()).hasOrNode, true);
  }
}

}  // namespace
}  // namespace tv
