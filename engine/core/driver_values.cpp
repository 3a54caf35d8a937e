/*
 * Converts values between the variants of hosts and the DbValue of drivers. Towards the driver,
 * RangeValueToDriverValues runs one ToDriver, whose convert picks list, object or single value and
 * is called again for elements, range ends and parameter values. On the way back,
 * DriverValueToVariant goes by the kind of the value and recurses through lists and ranges.
 * Conversion failures come out as QEException, which toDriverValueIfPossible turns into an empty
 * optional.
 */
#include "core/driver_values.h"

#include <algorithm>

#include "core/cqe_range_value.h"
#include "core/errors.h"
#include "core/messages.h"
#include "core/parameter_description.h"
#include "core/value_conversion.h"
#include "core/variants.h"

namespace tv {

namespace {

// Ranges and parameters of a host may hold themselves.
constexpr int maximumDepth = 64;

// The type of the first value that has one.
template <class Range>
std::uint32_t commonType(const Range& values) {
  // For an untyped value, a string and an integer this gives the string type. Nothing checks that
  // the others agree, and if none has a type the result is unknown.
  const auto typed = std::ranges::find_if(values, [](const auto& v) { return v->valueType != QEUnknownValue; });
  return typed == std::end(values) ? QEUnknownValue : (*typed)->valueType;
}

// One conversion; a failure ends it.
class ToDriver {
 public:
  ToDriver(const SessionRef& session, const ValueReferences* references, IQEParameterValues* parameterValues)
      : session_(session), references_(references), parameterValues_(parameterValues) {}

  Owned<DbValue> convert(const VARIANT& value) {
    // Level 64 still converts and level 65 throws. The count isn't restored on a throw, since the
    // failure ends this ToDriver.
    if (++depth_ > maximumDepth) throw QEException(E_INVALIDARG);
    Owned<DbValue> converted = VariantIsList(value)        ? convertList(VariantGetArray(value))
                               : VariantIsInterface(value) ? convertObject(value)
                                                           : convertSingle(value);
    --depth_;
    return converted;
  }

 private:
  Owned<DbValue> convertList(SAFEARRAY* array) {
    std::vector<Owned<DbValue>> items;
    for (const VARIANT& element : SafeArrayElements(array)) items.push_back(convert(element));
    // An empty list becomes a value of no kind, and a list with one element becomes that element,
    // so the driver sees a list only from two elements on.
    if (items.empty()) return {};
    if (items.size() == 1) return std::move(items.front());
    // Read before the call below, which moves the items away; within one call the order of the
    // arguments isn't fixed.
    const std::uint32_t type = commonType(items);
    return makeListValue(type, std::move(items));
  }

  Owned<DbValue> convertObject(const VARIANT& value) {
    IUnknown* const object = VariantGetInterface(value);
    if (!object) return {};
    // Ranges and parameters are recognized first, then whatever references_ can translate. An
    // object that none of them takes is tried as a single value.
    if (const auto range = query<IQERangeValue>(object)) return convertRange(range.get());
    if (const auto parameter = query<IQEParameter>(object)) return convertParameter(parameter.get());
    Owned<DbValue> converted;
    if (references_ && references_->toDriverValue(object, converted)) return converted;
    return convertSingle(value);
  }

  Owned<DbValue> convertRange(IQERangeValue* range) {
    const RangeEnd start = startOf(range);
    const RangeEnd end = endOf(range);
    const Owned<DbValue> ends[] = {convert(start.value), convert(end.value)};
    // A driver knows single values as ends only, also where a parameter stands for a list.
    for (const Owned<DbValue>& value : ends)
      if (value->hasRangeValue() || value->hasMultipleValues()) throw QEException(E_INVALIDARG);
    // The range takes its type from the first end that has one, so an open start with a date as
    // its end still gives a date range.
    return makeRangeValue(commonType(ends), MakeDbRangeValue(QEUnknownValue, ends[0].get(), start.isInclusive,
                                                             ends[1].get(), end.isInclusive));
  }

  Owned<DbValue> convertParameter(IQEParameter* parameter) {
    Variant current;
    // A current value replaces the parameter, and Null counts as one. If it is empty or can't be
    // had, the driver gets the parameter's description instead. The value goes through convert
    // again, so a parameter that holds itself runs into maximumDepth.
    if (parameterValues_ && parameterValues_->get_Value(Variant(parameter), &current) == S_OK && current.vt != VT_EMPTY)
      return convert(current);
    Owned<DbValue> converted;
    SetDbValueParameter(*converted, ParameterToDbParameterInfo(parameter, session_).get());
    return converted;
  }

  Owned<DbValue> convertSingle(const VARIANT& value) const {
    Owned<DbValue> converted;
    const DbErr status = VariantToDbValue(value, converted);
    if (status == DbErr_NoError) return converted;
    // Byte arrays get a message of their own in place of the driver's general error.
    if (VariantIsByteArray(value)) throw QEException(MapDriverStatusToHResult(status), message::binaryValue);
    throw QEException(ReportDriverError(session_, status, nullptr));
  }

  // Kept by reference, so a ToDriver must not outlive the call that made it.
  const SessionRef& session_;
  const ValueReferences* const references_;
  IQEParameterValues* const parameterValues_;
  int depth_ = 0;
};

// Table Orders and field Id give Orders.Id; without a table name it is just Id, with no leading
// dot.
Variant fieldName(const DbFieldInfo& field) {
  const std::u16string_view table = field.table ? textOf(field.table->name) : u"";
  std::u16string name(table);
  if (!table.empty()) name += u'.';
  return Variant(name.append(textOf(field.name)));
}

Variant convertRange(const DbRangeValue& range, const SessionRef& session) {
  const auto convertEnd = [&](const DbValue* end, std::uint16_t isInclusive) {
    // A missing end becomes an empty value, and only a flag of exactly 1 counts as inclusive.
    return RangeEnd{end ? DriverValueToVariant(*end, session) : Variant(), isInclusive == 1};
  };
  const auto object =
      make<CQERangeValue>(SessionLink::weak(session.get()), convertEnd(range.startValue, range.startInclusive),
                          convertEnd(range.endValue, range.endInclusive), true);
  return Variant(static_cast<IDispatch*>(object.get()));
}

Variant convertList(const DbValueList& list, const SessionRef& session) {
  SafeArray array(VT_VARIANT, list.items ? list.count : 0);
  const ArrayAccess<VARIANT> elements(array.get());
  // A null entry leaves its element empty, so the positions of the others don't shift. detach
  // hands the content to the array; otherwise the temporary would free what the array still holds.
  for (std::uint32_t i = 0; list.items && i < list.count; ++i)
    if (list.items[i]) elements[i] = DriverValueToVariant(*list.items[i], session).detach();
  return Variant(std::move(array), VT_VARIANT);
}

}  // namespace

Owned<DbValue> RangeValueToDriverValues(const VARIANT& value, const SessionRef& session,
                                        const ValueReferences* references, IQEParameterValues* parameterValues) {
  try {
    return ToDriver(session, references, parameterValues).convert(value);
  } catch (const ResultError& error) {
    // Callers that catch QEException, such as PropertiesToDbPropertyCollection, thereby see these
    // failures too.
    throw QEException(error.result());
  }
}

// An empty optional means failure. A value that is merely empty, such as an empty list, still
// gives a DbValue.
std::optional<Owned<DbValue>> toDriverValueIfPossible(const VARIANT& value, const SessionRef& session) {
  try {
    return RangeValueToDriverValues(value, session);
  } catch (const QEException&) {
    return std::nullopt;
  }
}

Variant DriverValueToVariant(const DbValue& value, const SessionRef& session) {
  // Checked before the kind, because the cases below read through data.
  if (!value.data) return {};
  switch (value.valueKind) {
    case DbValueKind_None:
      return {};
    case DbValueKind_Single: {
      Variant converted;
      const DbErr status = DbValueBufferToVariant(value, converted);
      if (status != DbErr_NoError) throw QEException(ReportDriverError(session, status, nullptr));
      return converted;
    }
    case DbValueKind_Range:
      return convertRange(*static_cast<const DbRangeValue*>(value.data), session);
    case DbValueKind_List:
      return convertList(*static_cast<const DbValueList*>(value.data), session);
    case DbValueKind_Field:
      return fieldName(*static_cast<const DbFieldInfo*>(value.data));
    case DbValueKind_Parameter:
      // A parameter comes back as its name, not as a parameter object.
      return Variant(textOf(static_cast<const DbParameterInfo*>(value.data)->name));
  }
  // Reached when a driver sends a kind outside the cases above.
  throw QEException(ReportError(session, E_UNEXPECTED));
}

}  // namespace tv
