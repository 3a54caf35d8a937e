/*
 * Checks the values given to a query's parameters: how a value is stored and converted, how the
 * list finds it, and what reaches a driver. The list ties each value to a parameter object and
 * accepts the object, its name, a position or, for removal, the value object as an index. When a
 * query runs, parameters turn into driver records, and a parameter used inside a condition is
 * replaced by its current value from the same list.
 */
#include "core/driver_values.h"
#include "core/variants.h"
#include "engine/session/session_fixture.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/cqe_parameters.h"

namespace tv {
namespace {

struct ParameterValues : SessionTest {
  ParameterValues() { EXPECT_EQ(session->CreateParameterValues(values.put()), S_OK); }

  ComPtr<IQEParameter> parameter(const char16_t* name, QEValueTypeEnum type = QEUnknownValue,
                                 QEParameterDirectionEnum direction = QEInputParameter) {
    return make<CQEParameter>(session->sessionLink(),
                              ParameterDescription{.name = name, .direction = direction, .type = type});
  }
  // Checks the result code as well, so that lookups meant to fail can use it too.
  Variant valueOf(const Variant& index, HRESULT expected = S_OK) {
    Variant value;
    EXPECT_EQ(values->get_Value(index, &value), expected);
    return value;
  }
  std::int32_t count() {
    // Starts at a count that no list can have, so a failed call can't pass for an empty list.
    std::int32_t count = -1;
    values->get_Count(&count);
    return count;
  }
  Variant list(std::initializer_list<std::int32_t> numbers) {
    SafeArray array(VT_VARIANT, static_cast<std::uint32_t>(numbers.size()));
    const ArrayAccess<VARIANT> elements(array.get());
    std::size_t i = 0;
    // The array takes over each variant's content. Without detach the temporary would also free
    // it.
    for (const std::int32_t number : numbers) elements[i++] = Variant(number).detach();
    return Variant(std::move(array), VT_VARIANT);
  }

  ComPtr<IQEParameterValues> values;
};

// Conversion happens when a value is set, not when the parameter is. The text 42 set first
// therefore stays text, and the same text set afterwards becomes the number 42.
TEST_F(ParameterValues, ValueTakesTheParametersType) {
  ComPtr<IQEParameterValue> value;
  Variant stored;
  ASSERT_EQ(session->CreateParameterValue(value.put()), S_OK);
  ComPtr<IQEParameter> none;
  EXPECT_EQ(value->get_Parameter(none.put()), E_FAIL);
  EXPECT_EQ(value->put_Value(Variant(u"42")), S_OK);
  EXPECT_EQ(value->put_Parameter(parameter(u"P", QEInt32sValue).get()), S_OK);
  value->get_Value(&stored);
  EXPECT_EQ(stored.vt, VT_BSTR);  // as it was

  EXPECT_EQ(value->put_Value(Variant(u"42")), S_OK);
  value->get_Value(&stored);
  EXPECT_EQ(stored.vt, VT_I4);
  EXPECT_EQ(stored.lVal, 42);
  // A value that can't be converted also clears the old one: 42 is gone, not kept.
  EXPECT_EQ(value->put_Value(Variant(u"many")), DISP_E_TYPEMISMATCH);
  value->get_Value(&stored);
  EXPECT_EQ(stored.vt, VT_EMPTY);
}

// Parameters are told apart as objects, so Id and ID can both be in the list. Adding the first
// again replaces its value in place and keeps its position; a name in either case finds the first
// match.
TEST_F(ParameterValues, FoundByParameterNameAndPlace) {
  const auto first = parameter(u"Id");
  const auto second = parameter(u"ID");
  EXPECT_EQ(values->Add(first.get(), Variant(1)), S_OK);
  EXPECT_EQ(values->Add(second.get(), Variant(2)), S_OK);
  EXPECT_EQ(values->Add(first.get(), Variant(3)), S_OK);  // in place of the 1
  EXPECT_EQ(count(), 2);
  EXPECT_EQ(valueOf(Variant(u" id ")).lVal, 3);
  EXPECT_EQ(valueOf(Variant(1)).lVal, 2);
  EXPECT_EQ(valueOf(Variant(second.get())).lVal, 2);

  const auto before = session->lastError();
  // A missing name returns the code but leaves the last error as it was, so asking whether a name
  // exists does not disturb it.
  valueOf(Variant(u"other"), DISP_E_BADINDEX);
  EXPECT_EQ(session->lastError(), before);
  // The name is in the list, but this is another object. Asking for an object goes by identity,
  // and a miss does set the last error.
  valueOf(Variant(parameter(u"Id").get()), DISP_E_BADINDEX);
  EXPECT_NE(session->lastError(), before);
  ComPtr<IQEParameter> found;
  EXPECT_EQ(values->GetNthParameter(-1, found.put()), DISP_E_BADINDEX);
  EXPECT_EQ(values->GetNthParameter(1, found.put()), S_OK);
  EXPECT_EQ(found, second);
}

// The text has a letter O in place of a zero. Even when it is refused the parameter enters the
// list with an empty value; the second pass shows that trying again does not add it twice.
TEST_F(ParameterValues, OfAnotherTypeAreRefused) {
  const auto order = parameter(u"Order", QEInt32sValue);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(values->Add(order.get(), Variant(u"3O")), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(valueOf(Variant(order.get())).vt, VT_EMPTY);
  }
  EXPECT_EQ(values->Add(order.get(), Variant(u"30")), S_OK);
  EXPECT_EQ(valueOf(Variant(order.get())).lVal, 30);
}

TEST_F(ParameterValues, RemovedByAnyIndex) {
  const auto kept = parameter(u"kept");
  const auto removed = parameter(u"removed");
  values->Add(kept.get(), {});
  // Adds the parameter again and returns four ways to name it. It has to run anew for each
  // removal, because the value object belongs to that one addition; kept holds position 0, which
  // makes the new one position 1.
  const auto indexes = [&] {
    ComPtr<IQEParameterValue> value;
    values->Add(removed.get(), {});
    EXPECT_EQ(values->get_Item(Variant(1), value.put()), S_OK);
    return std::vector{Variant(removed.get()), Variant(value.get()), Variant(u"Removed"), Variant(1)};
  };
  for (std::size_t i = 0; i < 4; ++i) {
    EXPECT_EQ(values->Remove(indexes()[i]), S_OK) << i;
    EXPECT_EQ(count(), 1) << i;
  }
  EXPECT_EQ(values->Remove(Variant(removed.get())), DISP_E_BADINDEX);
}

// Output parameters are described to the driver but get no value. Their place stays as a null, so
// that parameter i and value i still belong together: here 2 is the output and 3 the bytes.
TEST_F(ParameterValues, DriverGetsValuesOfInputsOnly) {
  values->Add(parameter(u"in").get(), Variant(1));
  values->Add(parameter(u"both", QEUnknownValue, QEInputOutputParameter).get(), list({1, 2}));
  values->Add(parameter(u"out", QEUnknownValue, QEOutputParameter).get(), Variant(3));
  const std::uint8_t bytes[] = {1};
  values->Add(parameter(u"bytes").get(), BytesToVariant(bytes));  // no driver takes them

  // Has to stay in scope, since the checks below look at records through plain pointers.
  DriverParameterValues records = ParameterValuesToDriver(values.get(), session->session());
  EXPECT_EQ(textOf(pointersTo(records.parameters).at(2)->name), u"out");
  const auto driverValues = pointersTo(records.values);
  ASSERT_EQ(driverValues.size(), 4u);
  EXPECT_EQ(driverValues[0]->valueKind, DbValueKind_Single);
  EXPECT_EQ(driverValues[1]->valueKind, DbValueKind_List);
  EXPECT_EQ(driverValues[2], nullptr);
  EXPECT_EQ(driverValues[3], nullptr);
}

// The shape depends on the count: nothing gives an empty variant, one value the object itself, and
// two an array of objects. Whoever reads it back must handle all three forms.
TEST_F(ParameterValues, OneVariantHoldsThemAll) {
  EXPECT_EQ(ParameterValuesToVariant(values.get()).vt, VT_EMPTY);
  values->Add(parameter(u"a").get(), {});
  EXPECT_EQ(ParameterValuesToVariant(values.get()).vt, VT_UNKNOWN);
  values->Add(parameter(u"b").get(), {});
  const Variant both = ParameterValuesToVariant(values.get());
  EXPECT_EQ(both.vt, VT_ARRAY | VT_UNKNOWN);
  EXPECT_EQ(SafeArrayGetElementCount(both.parray), 2);
}

TEST_F(ParameterValues, ParameterReachesADriverAsItsCurrentValue) {
  // Passes the list of values but no field references, so only parameters are resolved.
  const auto convert = [&](const Variant& value) {
    return RangeValueToDriverValues(value, session->session(), nullptr, values.get())->valueKind;
  };
  const auto asked = parameter(u"asked");
  const Variant value(asked.get());
  EXPECT_EQ(convert(value), DbValueKind_Parameter);
  values->Add(asked.get(), {});
  // An empty value counts as none: the driver still gets the parameter itself until a real value
  // is there.
  EXPECT_EQ(convert(value), DbValueKind_Parameter);
  values->Add(asked.get(), Variant(1));
  EXPECT_EQ(convert(value), DbValueKind_Single);

  ComPtr<IQERangeValue> range;
  session->CreateRangeValue(range.put());
  range->put_StartValue(value);
  // Parameters are also replaced inside a range, here by the 1 set above. The range looks the
  // value up at conversion, so the list set next makes the same range fail.
  EXPECT_EQ(convert(Variant(range.get())), DbValueKind_Range);
  values->Add(asked.get(), list({1, 2}));
  EXPECT_EQ(convert(value), DbValueKind_List);
  EXPECT_THROW(convert(Variant(range.get())), QEException);  // an end is a single value

  // Resolving this parameter would lead back to itself without end, so the conversion has to
  // throw.
  values->Add(asked.get(), value);
  EXPECT_THROW(convert(value), QEException);  // stands for itself
  values->Remove(value);
}

}  // namespace
}  // namespace tv
