/*
 * Checks the three walks over a whole criteria tree: building the driver's records, copying the
 * tree, and searching it for features. The fixture wraps the first two so that a test passes only
 * the tree and what varies, and it pairs the Orders table with a driver record so that fields can
 * be resolved. The walks report failure by throwing QEException, which resultOf() turns into an
 * HRESULT for comparison. The tests cover what is kept, left out, shared or refused, and that a
 * cyclic tree ends with an error.
 */
#include "core/driver_values.h"
#include "criteria/driver_range_info.h"
#include "criteria/range_info_copy.h"
#include "criteria/range_info_walks.h"
#include "engine/criteria/criteria_fixture.h"

namespace tv {
namespace {

struct RangeInfoTrees : CriteriaTest {
  Owned<DbRangeInfoNode> build(const ComPtr<IQERangeInfoNode>& criteria, IQEParameterValues* values = nullptr) {
    return BuildDriverRangeInfo(criteria.get(), session->session(), tables, values);
  }
  ComPtr<IQERangeInfoNode> copy(const ComPtr<IQERangeInfoNode>& criteria, const FieldTranslator& translate = nullptr) {
    return CopyRangeInfoTree(criteria.get(), session->session(), translate);
  }
  ComPtr<IQERangeInfoNode> equal(std::int32_t number) { return condition(id, QESelectIfEqual, Variant(number)); }
  // A node that is its own child, and so never freed unless it is emptied.
  template <class Walk>
  HRESULT resultOnCycle(Walk&& walk) {
    // The join starts empty because the node must exist before it can be added to its own list.
    const auto root = join(QERange_AndNode, {});
    const auto children = ask(root.get(), &IQERangeInfoNode::get_ChildNodes);
    children->Add(root.get());
    // resultOf() catches the QEException, so the removal below still runs and breaks the cycle of
    // references.
    const HRESULT result = resultOf([&] { walk(root); });
    children->Remove(Variant(0));
    return result;
  }
  // Only QEException becomes a result; any other exception passes through and fails the test.
  template <class Body>
  static HRESULT resultOf(Body&& body) {
    try {
      body();
      return S_OK;
    } catch (const QEException& exception) {
      return exception.result();
    }
  }

  // Must stay above tables, whose initialiser takes the address of this record.
  Owned<DbTableInfo> ordersRecord;
  TableRecords tables{{orders.get(), ordersRecord.get()}};
};

TEST_F(RangeInfoTrees, DriverGetsTheSameTree) {
  const auto record =
      build(join(QERange_AndNode, {
                                      condition(name, QESelectIfNotLike, Variant(u"a*")),
                                      join(QERange_OrNode,
                                           {
                                               condition(id, QESelectIfEqual, list({Variant(1), Variant(2)})),
                                               condition(id, QESelectIfEqual, range(Variant(3), Variant(), false)),
                                               condition(id, QESelectIfLessThan, list({Variant(4)})),
                                               condition(id, QESelectIfEqual, Variant(id.get())),
                                           }),
                                  }));
  // These two checks stop the test on failure, because the code below indexes the children without
  // looking.
  ASSERT_EQ(record->nodeType, DbRangeNode_And);
  ASSERT_EQ(record->childCount, 2);
  const DbRangeCondition& text = *record->children[0]->condition;
  EXPECT_EQ(textOf(text.field->name), u"Name");
  EXPECT_EQ(text.field->table, ordersRecord.get());
  EXPECT_EQ(text.rangeOperator, QESelectIfNotLike);
  EXPECT_EQ(DriverValueToVariant(*text.value, session->session()).vt, VT_BSTR);

  const DbRangeInfoNode& any = *record->children[1];
  ASSERT_EQ(any.nodeType, DbRangeNode_Or);
  ASSERT_EQ(any.childCount, 4);
  std::vector<std::uint32_t> kinds;
  for (std::uint32_t i = 0; i < any.childCount; ++i) kinds.push_back(any.children[i]->condition->value->valueKind);
  // The list of two stays a list, but the list with only the value 4 arrives as a single value. A
  // field object as value gets a kind of its own.
  EXPECT_EQ(kinds,
            (std::vector<std::uint32_t>{DbValueKind_List, DbValueKind_Range, DbValueKind_Single, DbValueKind_Field}));
  // What data points to depends on valueKind, and child 1 is the one expected to be a range.
  const auto& ends = *static_cast<const DbRangeValue*>(any.children[1]->condition->value->data);
  // The range was made with false for its start, and its end is inclusive by default.
  EXPECT_EQ(ends.startInclusive, 0);
  EXPECT_EQ(ends.endInclusive, 1);
}

TEST_F(RangeInfoTrees, DriverGetsNoFewerConditions) {
  const auto states = [&](const auto& criteria) { return resultOf([&] { build(criteria); }); };
  const auto unspecified = node();
  unspecified->put_NodeType(QERange_UnspecifiedNode);
  // The node without a field and the unspecified node state nothing, so two of the four children
  // remain.
  EXPECT_EQ(build(join(QERange_OrNode, {equal(1), node(), unspecified, equal(2)}))->childCount, 2);
  EXPECT_EQ(build(join(QERange_AndNode, {}))->childCount, 0);
  // The same nodes are skipped as children but are errors as the root, where nothing would be left
  // to build.
  EXPECT_EQ(states(node()), E_FAIL);
  EXPECT_EQ(states(unspecified), E_UNEXPECTED);

  ComPtr<IQEField> other;
  makeTable(u"Elsewhere")->MakeField(Bstr(u"F").get(), nullptr, QEInt32sValue, QEFieldKind_Database, 0, 0, other.put());
  // The field's table has no entry in tables. The whole build fails instead of dropping the
  // condition, since an And with one condition fewer would select more records. The same goes for
  // the blob value below, which can't be converted.
  EXPECT_EQ(states(join(QERange_AndNode, {equal(1), condition(other, QESelectIfEqual, Variant(1))})), QE_E_JOIN);
  EXPECT_EQ(states(join(QERange_AndNode, {equal(1), condition(field(u"Picture", QEBlobValue), QESelectIfEqual,
                                                              BytesToVariant(std::vector<std::uint8_t>{1}))})),
            QE_E_CONVERSION);
}

TEST_F(RangeInfoTrees, CopyHasItsOwnNodes) {
  const auto original = join(QERange_AndNode, {condition(id, QESelectIfEqual, range(Variant(1), Variant(5))),
                                               join(QERange_OrNode, {equal(2), node()})});
  const auto copied = copy(original);
  // The node without a field is left out of the copy, while the original keeps it, as the text
  // further down shows.
  EXPECT_EQ(describe(copied.get()), "And(Id:1:object,Or(Id:1:2))");
  // Nodes are copied, but an object held as a value is shared between both trees.
  EXPECT_EQ(ask(child(copied, 0).get(), &IQERangeInfoNode::get_Value).punkVal,
            ask(child(original, 0).get(), &IQERangeInfoNode::get_Value).punkVal);
  child(child(copied, 1), 0)->put_Value(Variant(3));
  EXPECT_EQ(describe(original.get()), "And(Id:1:object,Or(Id:1:2,:1:))");

  const auto unspecified = node();
  unspecified->put_NodeType(QERange_UnspecifiedNode);
  // A group stays in the copy even when none of its children do.
  EXPECT_EQ(describe(copy(join(QERange_AndNode, {unspecified})).get()), "And()");
}

TEST_F(RangeInfoTrees, CopyTranslatesFields) {
  const auto number = field(u"Number", QEInt32sValue);
  const FieldTranslator translate = [&](IQEField* field) {
    // Without a result from the translator, the copy keeps the field it has.
    return field == id.get() ? std::optional(Variant(number.get())) : std::nullopt;
  };
  const auto other = condition(name, QESelectIfEqual, Variant(u"x"));
  // The value 1 is kept while its field changes from Id to Number; Name has no translation and
  // stays.
  EXPECT_EQ(describe(copy(join(QERange_OrNode, {equal(1), other}), translate).get()), "Or(Number:1:1,Name:1:x)");

  const auto valueOf = [&](const Variant& value) {
    return ask(copy(condition(id, QESelectIfEqual, value), translate).get(), &IQERangeInfoNode::get_Value);
  };
  const Variant plainRange = range(Variant(1), Variant(2));
  // No end of this range is a field, so the copy can share the range object.
  EXPECT_EQ(valueOf(plainRange).punkVal, plainRange.punkVal);
  const Variant translatedRange = valueOf(range(Variant(id.get()), Variant(2), false));
  const auto ends = query<IQERangeValue>(translatedRange.punkVal);
  // Fields used as values are translated too. Only the start is replaced; the other end and the
  // exclusive start carry over.
  EXPECT_EQ(ask(ends.get(), &IQERangeValue::get_StartValue).punkVal, number.get());
  EXPECT_EQ(ask(ends.get(), &IQERangeValue::get_EndValue).lVal, 2);
  EXPECT_EQ(ask(ends.get(), &IQERangeValue::get_StartInclusive), VARIANT_FALSE);
  const Variant translatedList = valueOf(list({Variant(1), Variant(id.get()), Variant(name.get())}));
  const SafeArrayElements elements(VariantGetArray(translatedList));
  ASSERT_EQ(elements.size(), 3);
  EXPECT_EQ(elements[0].lVal, 1);
  EXPECT_EQ(elements[1].punkVal, number.get());
  EXPECT_EQ(elements[2].punkVal, name.get());  // without a counterpart
}

TEST_F(RangeInfoTrees, FeaturesAreFoundAtAnyDepth) {
  // Both features sit inside the nested Or, below a plain first condition, so a search that
  // stopped at the root's children would miss the null test.
  const auto features = FindRangeInfoFeatures(
      join(QERange_AndNode, {equal(1), join(QERange_OrNode, {equal(2), condition(id, QESelectIfIsNull, Variant())})})
          .get());
  EXPECT_TRUE(features.hasOrNode);
  EXPECT_TRUE(features.hasNullTest);
  const auto plain = FindRangeInfoFeatures(join(QERange_AndNode, {equal(1)}).get());
  EXPECT_FALSE(plain.hasOrNode || plain.hasNullTest);
  // An empty tree is allowed and has no features.
  EXPECT_FALSE(FindRangeInfoFeatures(nullptr).hasOrNode);
}

TEST_F(RangeInfoTrees, NodesBelowThemselvesEndWithAnError) {
  // Each walk has to notice the cycle by itself; otherwise it would recurse until the stack runs
  // out.
  EXPECT_EQ(resultOnCycle([&](const auto& root) { build(root); }), E_UNEXPECTED);
  EXPECT_EQ(resultOnCycle([&](const auto& root) { copy(root); }), E_UNEXPECTED);
  EXPECT_EQ(resultOnCycle([&](const auto& root) { FindRangeInfoFeatures(root.get()); }), E_UNEXPECTED);
}

}  // namespace
}  // namespace tv
