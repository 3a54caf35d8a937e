/*
 * Supplies criteria tests with a table, two of its fields and builders for conditions, joined
 * nodes, lists and ranges. The builders work through the session's own interfaces and check
 * creation with EXPECT, which records a failure but doesn't stop the test. In the other direction,
 * describe turns a finished tree into one string, so a test can compare a whole tree at once.
 */
#pragma once

#include <tvplatform/text.h>

#include "core/variants.h"
#include "engine/session/tables/tables_fixture.h"

namespace tv {

// Criteria on the fields of one table.
struct CriteriaTest : TablesTest {
  ComPtr<IQEField> field(const char16_t* name, QEValueTypeEnum type) {
    ComPtr<IQEField> field;
    EXPECT_EQ(orders->MakeField(Bstr(name).get(), nullptr, type, QEFieldKind_Database, 0, 0, field.put()), S_OK);
    return field;
  }
  ComPtr<IQERangeInfoNode> node() {
    ComPtr<IQERangeInfoNode> node;
    EXPECT_EQ(session->CreateRangeInfoNode(node.put()), S_OK);
    return node;
  }
  ComPtr<IQERangeInfoNode> condition(const ComPtr<IQEField>& field, QERangeOperatorEnum rangeOperator,
                                     const Variant& value) {
    const auto created = node();
    // The field goes first, because a value is converted to the type of the field that is set when
    // it arrives.
    EXPECT_EQ(created->put_Field(field.get()), S_OK);
    EXPECT_EQ(created->put_Operator(rangeOperator), S_OK);
    EXPECT_EQ(created->put_Value(value), S_OK);
    return created;
  }
  ComPtr<IQERangeInfoNode> join(QERangeNodeTypeEnum type, const std::vector<ComPtr<IQERangeInfoNode>>& nodes) {
    const auto created = node();
    EXPECT_EQ(created->put_NodeType(type), S_OK);
    // Children are added to the collection the node hands out, which makes them part of the tree.
    // An empty vector leaves a joining node without children.
    const auto children = ask(created.get(), &IQERangeInfoNode::get_ChildNodes);
    for (const auto& node : nodes) EXPECT_EQ(children->Add(node.get()), S_OK);
    return created;
  }
  Variant list(std::initializer_list<Variant> values) {
    SafeArray array(VT_VARIANT, values.size());
    const ArrayAccess<VARIANT> elements(array.get());
    std::size_t i = 0;
    // The array takes over a detached copy, while the caller's value keeps its own content.
    for (const Variant& value : values) elements[i++] = Variant(value).detach();
    return Variant(std::move(array), VT_VARIANT);
  }
  // Both ends belong to the range by default, and an empty or null end is passed on as it is.
  Variant range(const Variant& start, const Variant& end, bool startInclusive = true, bool endInclusive = true) {
    ComPtr<IQERangeValue> range;
    EXPECT_EQ(session->CreateRangeValue(range.put()), S_OK);
    range->put_StartValue(start);
    range->put_EndValue(end);
    range->put_StartInclusive(startInclusive);
    range->put_EndInclusive(endInclusive);
    return Variant(range.get());
  }

  // The whole tree as text, such as And(Id=1,Or(Id<5,Name=?)).
  static std::string describe(IQERangeInfoNode* node) {
    switch (ask(node, &IQERangeInfoNode::get_NodeType)) {
      case QERange_FieldRangeNode: {
        const auto name = ask(ask(node, &IQERangeInfoNode::get_Field).get(), &IQEField::get_Name);
        const Variant value = ask(node, &IQERangeInfoNode::get_Value);
        // Lists and objects are reduced to a marker. A field Id with the operator number 2 and the
        // value 5 gives Id:2:5, and with a list Id:2:[].
        const std::string text = VariantIsArray(value)       ? "[]"
                                 : VariantIsInterface(value) ? "object"
                                                             : toUtf8(VariantToString(value));
        return toUtf8(name) + ":" + std::to_string(ask(node, &IQERangeInfoNode::get_Operator)) + ":" + text;
      }
      case QERange_AndNode:
        return "And" + describeChildren(node);
      case QERange_OrNode:
        return "Or" + describeChildren(node);
      default:
        return "?";
    }
  }
  // The result is null if the node has no collection of children.
  static ComPtr<IQERangeInfoNode> child(const ComPtr<IQERangeInfoNode>& node, std::int32_t index) {
    ComPtr<IQERangeInfoNode> found;
    if (const auto children = ask(node.get(), &IQERangeInfoNode::get_ChildNodes))
      children->get_Item(index, found.put());
    return found;
  }

  // This must stay ahead of the fields: members are initialised in the order of their declaration,
  // and field() calls orders.
  ComPtr<IQETable> orders = makeTable(u"Orders");
  ComPtr<IQEField> id = field(u"Id", QEInt32sValue);
  ComPtr<IQEField> name = field(u"Name", QEStringValue);

 private:
  static std::string describeChildren(IQERangeInfoNode* node) {
    std::string text;
    // Calls back into describe for nested nodes without a limit on depth, so the tree must not
    // contain itself. No children give an empty pair of brackets.
    for (const auto& child : itemsOf<IQERangeInfoNode>(ask(node, &IQERangeInfoNode::get_ChildNodes).get()))
      text += (text.empty() ? "" : ",") + describe(child.get());
    return "(" + text + ")";
  }
};

}  // namespace tv
