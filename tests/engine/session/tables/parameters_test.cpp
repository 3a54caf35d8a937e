/*
 * Checks parameter objects and their list on a session, without giving them a table. The fixture's
 * list makes the parameters, which the tests then read back through getters, turn into driver
 * records and back, or compare with each other through Update. The helpers for reading expect
 * S_OK, so a failing getter is reported where its value is asked for. Each test has a fixture of
 * its own and so starts with an empty list.
 */
#include "core/variants.h"
#include "driverkit/values.h"
#include "engine/session/session_fixture.h"
#include "session/tables/cqe_parameters.h"

namespace tv {
namespace {

// Needs a twin below because template deduction doesn't convert between member pointers: a getter
// that IQEField declares has the type of IQEField even when it is called on a parameter.
template <class Value>
Value ask(IQEParameter* parameter, HRESULT (IQEField::*getter)(Value*)) {
  Value value{};
  EXPECT_EQ((parameter->*getter)(&value), S_OK);
  return value;
}
template <class Value>
Value ask(IQEParameter* parameter, HRESULT (IQEParameter::*getter)(Value*)) {
  Value value{};
  EXPECT_EQ((parameter->*getter)(&value), S_OK);
  return value;
}
std::u16string text(IQEParameter* parameter, HRESULT (IQEField::*getter)(BSTR*)) {
  Bstr text;
  EXPECT_EQ((parameter->*getter)(text.put()), S_OK);
  return text.str();
}
Variant defaultValue(IQEParameter* parameter) {
  Variant value;
  EXPECT_EQ(parameter->get_DefaultValue(&value), S_OK);
  return value;
}

Variant list(std::initializer_list<Variant> items) {
  SafeArray array(VT_VARIANT, static_cast<std::uint32_t>(items.size()));
  const ArrayAccess<VARIANT> elements(array.get());
  std::size_t i = 0;
  // The element takes over the contents of the copy; without detach() the temporary would free
  // what the element still points to.
  for (const Variant& item : items) elements[i++] = Variant(item).detach();
  return Variant(std::move(array), VT_VARIANT);
}

struct Parameters : SessionTest {
  // The table is null and the id is the same for all, so tests tell parameters apart by name,
  // position or object.
  ComPtr<IQEParameter> add(const char16_t* name, const Variant& defaultValue = {}) {
    ComPtr<IQEParameter> parameter;
    EXPECT_EQ(parameters->MakeParameterWithId(nullptr, Bstr(u"id").get(), Bstr(name).get(), nullptr, QEInputParameter,
                                              QEInt32sValue, 4, 0, VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE,
                                              defaultValue, parameter.put()),
              S_OK);
    return parameter;
  }
  Variant range(std::int32_t start, std::int32_t end, VARIANT_BOOL isEndInclusive = VARIANT_TRUE) {
    ComPtr<IQERangeValue> range;
    session->CreateRangeValue(range.put());
    range->put_StartValue(Variant(start));
    range->put_EndValue(Variant(end));
    range->put_EndInclusive(isEndInclusive);
    return Variant(range.get());
  }

  ComPtr<CQEParameters> parameters = make<CQEParameters>(session->sessionLink());
};

TEST_F(Parameters, NewOneHasItsInitialValues) {
  const auto parameter = make<CQEParameter>(session->sessionLink());
  EXPECT_EQ(ask(parameter.get(), &IQEField::get_DataType), QEUnknownValue);
  EXPECT_EQ(ask(parameter.get(), &IQEField::get_FieldKind), QEFieldKind_Parameter);
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_IsNullable), VARIANT_TRUE);
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_AllowCustomCurrentValues), VARIANT_TRUE);
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_DefaultValueDisplayType), 1);
  ComPtr<IQETable> table;
  EXPECT_EQ(parameter->get_table(table.put()), E_FAIL);
}

TEST_F(Parameters, OlderDriverRecordsLeaveTheLaterMembers) {
  DbParameterInfo record;
  // The size limits what is read. At 70, groupNumber still comes through as 3, while
  // groupIsMutuallyExclusive and shownAsCheckBoxes read as false although both are set to 1 below.
  record.structSize = 70;
  record.isNullable = 2;  // only 1 is true
  record.allowsDiscreteValues = record.isPartOfGroup = record.groupIsMutuallyExclusive = record.shownAsCheckBoxes = 1;
  record.groupNumber = 3;
  const ParameterDescription description = describe(*Owned(&record), session->session());
  EXPECT_FALSE(description.isNullable);
  EXPECT_TRUE(description.allowsDiscreteValues);
  EXPECT_TRUE(description.isPartOfGroup);
  EXPECT_EQ(description.groupNumber, 3);
  EXPECT_FALSE(description.isMutuallyExclusiveGroup);
  EXPECT_FALSE(description.isCheckBox);
}

// Goes both ways: VARIANT_TRUE, which is -1, becomes 1 in the record, and the range held there
// comes back from describe() as an object.
TEST_F(Parameters, DriverRecordHoldsWhatTheParameterSays) {
  const auto parameter = add(u"Range", range(1, 9, VARIANT_FALSE));
  parameter->put_AllowDiscreteValues(1);
  const auto record = ParameterToDbParameterInfo(parameter.get(), session->session());
  EXPECT_EQ(textOf(record->name), u"Range");
  EXPECT_EQ(record->direction, QEInputParameter);
  EXPECT_EQ(record->valueType, QEInt32sValue);
  EXPECT_EQ(record->isNullable, 1);
  EXPECT_EQ(record->allowsDiscreteValues, 1);
  EXPECT_EQ(record->isPartOfGroup, 0);
  ASSERT_TRUE(record->defaultValue && record->defaultValue->hasRangeValue());
  EXPECT_TRUE(describe(*record, session->session()).defaultValue.vt == VT_DISPATCH);
}

// Making the parameter still succeeds, as add() expects S_OK; only the byte array is dropped.
TEST_F(Parameters, DefaultValueThatNoDriverTakesIsLeftOut) {
  const std::uint8_t bytes[] = {1, 2};
  EXPECT_EQ(defaultValue(add(u"Bytes", BytesToVariant(bytes)).get()).vt, VT_EMPTY);
}

TEST_F(Parameters, UpdateTakesOverDifferencesOnly) {
  struct Case {
    Variant left;
    Variant right;
    bool isSame;
  };
  // Numbers compare by value across types, so 5 equals 5.0, but empty differs from 0 and text from
  // a number. Ranges and lists compare by content: each range() call makes a new object, yet 1 to
  // 9 equals another 1 to 9.
  const Case cases[] = {
      {{}, {}, true},
      {{}, Variant(0), false},
      {Variant(5), Variant(5.0), true},
      {Variant(u"a"), Variant(u"A"), false},
      {Variant(u"a"), Variant(5), false},
      {range(1, 9), range(1, 9), true},
      {range(1, 9), range(1, 9, VARIANT_FALSE), false},
      {range(1, 9), Variant(1), false},
      {list({range(1, 9), Variant(3)}), list({range(1, 9), Variant(3)}), true},
      {list({range(1, 9), Variant(3)}), list({range(2, 9), Variant(3)}), false},
  };
  for (const Case& c : cases) {
    const auto left = add(u"P", c.left);
    const auto right = add(u"P", c.right);
    // 7 is neither VARIANT_TRUE nor VARIANT_FALSE, so the check fails unless Update writes an
    // answer.
    VARIANT_BOOL isChanged = 7;
    EXPECT_EQ(left->Update(right.get(), &isChanged), S_OK);
    EXPECT_EQ(isChanged, c.isSame ? VARIANT_FALSE : VARIANT_TRUE) << "case " << &c - cases;
    // A second run finds no difference, which shows that the first took it over, even for a range
    // inside a list.
    EXPECT_EQ(left->Update(right.get(), &isChanged), S_OK);
    EXPECT_EQ(isChanged, VARIANT_FALSE) << "case " << &c - cases;
  }
  const auto parameter = add(u"P");
  VARIANT_BOOL isChanged = VARIANT_FALSE;
  // A name that differs only in case counts as a change here, though the list's lookup treats both
  // as equal.
  parameter->Update(add(u"p").get(), &isChanged);
  EXPECT_EQ(isChanged, VARIANT_TRUE);
  EXPECT_EQ(text(parameter.get(), &IQEField::get_Name), u"p");
}

TEST_F(Parameters, ListFindsByNameAndRefusesHosts) {
  const auto first = add(u"Id");
  const auto second = add(u"ID");
  ComPtr<IQEParameter> found;
  // Case and outer spaces don't count and the first match wins, so " id " gives Id and not ID.
  // Numbers are positions from 0: of two items, 2 is already past the end, and 1.5 is no position
  // at all.
  EXPECT_EQ(parameters->get_Item(Variant(u" id "), found.put()), S_OK);
  EXPECT_EQ(found, first);
  EXPECT_EQ(parameters->get_Item(Variant(1), found.put()), S_OK);
  EXPECT_EQ(found, second);
  EXPECT_EQ(parameters->get_Item(Variant(2), found.put()), DISP_E_BADINDEX);
  EXPECT_EQ(parameters->get_Item(Variant(1.5), found.put()), E_INVALIDARG);
  EXPECT_EQ(parameters->RemoveAll(), QE_E_READ_ONLY);
  EXPECT_EQ(text(first.get(), &IQEField::get_Id), u"id");
}

}  // namespace
}  // namespace tv
