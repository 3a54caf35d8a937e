/*
 * Checks a single node of a criteria tree: how it converts values, which properties its type
 * allows, and how appending rearranges it. Most tests compare the text from describe(), which
 * writes a condition as field:operator:value and a group as And(...) or Or(...) around its
 * children. A node's type decides whether it has a field and value or a list of children, and the
 * tests follow a node as it changes from one to the other.
 */
#include "engine/criteria/criteria_fixture.h"

namespace tv {
namespace {

struct RangeInfoNode : CriteriaTest {};

TEST_F(RangeInfoNode, StatesAConditionWithValuesOfTheFieldsType) {
  const auto created = node();
  // A new node has no field and no value, but its operator is already 1.
  EXPECT_EQ(describe(created.get()), ":1:");
  ComPtr<IQEField> none;
  EXPECT_EQ(created->get_Field(none.put()), E_FAIL);
  EXPECT_EQ(created->put_Field(nullptr), E_POINTER);

  // Conversion happens when a value is put, using the field set at that moment. Setting the field
  // later leaves the stored text as it is, so the value has to be put again to become an Int32.
  EXPECT_EQ(created->put_Value(Variant(u"12")), S_OK);
  EXPECT_EQ(created->put_Field(id.get()), S_OK);
  EXPECT_EQ(ask(created.get(), &IQERangeInfoNode::get_Value).vt, VT_BSTR);  // set before the field
  EXPECT_EQ(created->put_Value(Variant(u"12")), S_OK);
  EXPECT_EQ(ask(created.get(), &IQERangeInfoNode::get_Value).vt, VT_I4);
  EXPECT_EQ(created->put_Value(Variant(u"twelve")), DISP_E_TYPEMISMATCH);
  // A failed conversion also discards the previous value, 12.
  EXPECT_EQ(ask(created.get(), &IQERangeInfoNode::get_Value).vt, VT_EMPTY);
  EXPECT_EQ(created->put_Operator(static_cast<QERangeOperatorEnum>(0)), S_OK);
  EXPECT_EQ(describe(created.get()), "Id:0:");
  EXPECT_EQ(created->put_Value(Variant(true)), S_OK);
  // The result is 1, although a true VARIANT_BOOL is stored as -1.
  EXPECT_EQ(VariantGetInt32(ask(created.get(), &IQERangeInfoNode::get_Value)), 1);
}

TEST_F(RangeInfoNode, KeepsAllDigitsOfWholeNumbers) {
  // The number is 2^53 - 1. Its 16 digits would suffer if the double were turned into text with
  // fewer digits or an exponent.
  const auto created = condition(field(u"Key", QEInt64sValue), QESelectIfEqual, Variant(9007199254740991.0));
  EXPECT_EQ(VariantToString(ask(created.get(), &IQERangeInfoNode::get_Value)), u"9007199254740991");
}

TEST_F(RangeInfoNode, RefusesAListThatHoldsItself) {
  Variant list(SafeArray(VT_VARIANT, 1), VT_VARIANT);
  const ArrayAccess<VARIANT> elements(list.parray);
  const auto created = condition(id, QESelectIfEqual, Variant());
  // First cycle: the element refers to the variant that holds the array.
  elements[0].vt = VT_BYREF | VT_VARIANT;
  elements[0].pvarVal = &list;
  EXPECT_EQ(created->put_Value(list), E_INVALIDARG);
  // Second cycle: the plain VARIANT assignment copies only the array pointer, so the array
  // contains itself directly.
  elements[0] = list;
  EXPECT_EQ(created->put_Value(list), E_INVALIDARG);
  // Destroying an array clears its elements, so the self-reference must be gone before list is
  // destroyed.
  elements[0] = {};
}

TEST_F(RangeInfoNode, SaysWhichListsItCantRead) {
  const auto created = condition(id, QESelectIfEqual, Variant());
  const SAFEARRAYBOUND bounds[] = {{1, 0}, {1, 0}};
  // One list has an element type that isn't accepted, the other has two dimensions.
  for (const Variant& list :
       {Variant(SafeArray(VT_I8, 1), VT_I8), Variant(SafeArray(SafeArrayCreate(VT_BSTR, 2, bounds)), VT_BSTR)}) {
    // Clears the text of the previous round, which would otherwise satisfy the check below.
    session->setLastError(nullptr);
    EXPECT_EQ(created->put_Value(list), E_UNEXPECTED);
    EXPECT_TRUE(errorText().starts_with(u"The list of values can't be read.")) << toUtf8(errorText());
  }
}

TEST_F(RangeInfoNode, TypeDecidesWhatANodeHas) {
  const auto created = condition(id, QESelectIfLike, Variant(5));
  // Availability is checked before the pointer: null gives E_POINTER only where the node's type
  // has the property.
  EXPECT_EQ(created->get_ChildNodes(nullptr), QE_E_NOT_AVAILABLE);
  EXPECT_EQ(created->put_NodeType(QERange_AndNode), S_OK);
  EXPECT_EQ(created->get_Field(nullptr), QE_E_NOT_AVAILABLE);
  EXPECT_EQ(errorText(), u"This property is not available for the object's current state.");
  EXPECT_EQ(created->put_Value(Variant(5)), QE_E_NOT_AVAILABLE);
  EXPECT_EQ(created->get_NodeType(nullptr), E_POINTER);
  EXPECT_EQ(created->get_ChildNodes(nullptr), E_POINTER);

  const auto children = ask(created.get(), &IQERangeInfoNode::get_ChildNodes);
  const auto other = node();
  EXPECT_EQ(children->Add(other.get()), S_OK);
  EXPECT_EQ(children->Add(other.get()), S_OK);
  EXPECT_EQ(ask(children.get(), &IQERangeInfoNodes::get_Count), 2);
  // With children present, setting the same type again succeeds, but changing to a condition is
  // refused until the list is empty.
  EXPECT_EQ(created->put_NodeType(QERange_AndNode), S_OK);
  EXPECT_EQ(created->put_NodeType(QERange_FieldRangeNode), QE_E_READ_ONLY);
  EXPECT_EQ(children->Remove(Variant(-1)), DISP_E_BADINDEX);
  // The node is in the list twice, and removal by object takes one entry, so index 0 is still
  // valid afterwards.
  EXPECT_EQ(children->Remove(Variant(other.get())), S_OK);
  EXPECT_EQ(children->Remove(Variant(0)), S_OK);

  EXPECT_EQ(created->put_NodeType(QERange_FieldRangeNode), S_OK);
  // The former condition on Id doesn't come back; the node is like a new one.
  EXPECT_EQ(describe(created.get()), ":1:");
  // An unknown type is stored as it is and gives the node no children.
  EXPECT_EQ(created->put_NodeType(static_cast<QERangeNodeTypeEnum>(7)), S_OK);
  EXPECT_EQ(ask(created.get(), &IQERangeInfoNode::get_NodeType), 7);
  EXPECT_EQ(created->get_ChildNodes(nullptr), QE_E_NOT_AVAILABLE);
}

TEST_F(RangeInfoNode, AppendMovesTheFormerContentDown) {
  // The caller keeps the same root object. Its old condition moves into a new first child, and the
  // appended node becomes the second.
  const auto root = condition(id, QESelectIfEqual, Variant(1));
  EXPECT_EQ(root->AppendANDedCriteria(condition(id, QESelectIfEqual, Variant(2)).get()), S_OK);
  EXPECT_EQ(describe(root.get()), "And(Id:1:1,Id:1:2)");
  EXPECT_EQ(root->AppendORedCriteria(condition(id, QESelectIfEqual, Variant(3)).get()), S_OK);
  EXPECT_EQ(describe(root.get()), "Or(And(Id:1:1,Id:1:2),Id:1:3)");
  EXPECT_EQ(root->AppendORedCriteria(nullptr), E_POINTER);

  // A node made by an append keeps its type, unless something is appended to it.
  const auto moved = child(child(root, 0), 0);
  EXPECT_EQ(moved->put_NodeType(QERange_OrNode), QE_E_READ_ONLY);
  // Setting the type the node already has is still accepted.
  EXPECT_EQ(moved->put_NodeType(QERange_FieldRangeNode), S_OK);
  EXPECT_EQ(moved->put_Operator(QESelectIfLessThan), S_OK);
  EXPECT_EQ(moved->AppendORedCriteria(condition(id, QESelectIfEqual, Variant(4)).get()), S_OK);
  EXPECT_EQ(describe(root.get()), "Or(And(Or(Id:3:1,Id:1:4),Id:1:2),Id:1:3)");
}

TEST_F(RangeInfoNode, AppendMergesNodesOfOneType) {
  const auto one = condition(id, QESelectIfEqual, Variant(1));
  const auto two = condition(id, QESelectIfEqual, Variant(2));
  const auto root = join(QERange_AndNode, {one});
  const auto more = join(QERange_AndNode, {two});
  // Both are And nodes, so the children of more are added directly instead of nesting And in And.
  // The Or node below differs in type and stays whole.
  EXPECT_EQ(root->AppendANDedCriteria(more.get()), S_OK);
  EXPECT_EQ(describe(root.get()), "And(Id:1:1,Id:1:2)");
  EXPECT_EQ(child(root, 1), two);  // shared
  EXPECT_EQ(describe(more.get()), "And(Id:1:2)");
  EXPECT_EQ(root->AppendANDedCriteria(join(QERange_OrNode, {two}).get()), S_OK);
  EXPECT_EQ(describe(root.get()), "And(Id:1:1,Id:1:2,Or(Id:1:2))");
  // The children to add must be fixed before the list grows, or appending a node to itself would
  // never end. One child becomes two.
  EXPECT_EQ(more->AppendANDedCriteria(more.get()), S_OK);
  EXPECT_EQ(describe(more.get()), "And(Id:1:2,Id:1:2)");
}

}  // namespace
}  // namespace tv
