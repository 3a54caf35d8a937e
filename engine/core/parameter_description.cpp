#include "core/parameter_description.h"

#include <tuple>
#include <type_traits>

#include "core/driver_values.h"
#include "core/errors.h"
#include "core/getters.h"
#include "core/variants.h"

namespace tv {

namespace {

using D = ParameterDescription;
using P = IQEParameter;

// Each member with the getter that answers it.
constexpr std::tuple properties{
    std::pair(&D::id, &P::get_Id),
    std::pair(&D::name, &P::get_Name),
    std::pair(&D::description, &P::get_Description),
    std::pair(&D::direction, &P::get_direction),
    std::pair(&D::type, &P::get_DataType),
    std::pair(&D::size, &P::get_FieldSize),
    std::pair(&D::attributes, &P::get_Attributes),
    std::pair(&D::precision, &P::get_Precision),
    std::pair(&D::isNullable, &P::get_IsNullable),
    std::pair(&D::allowsMultipleValues, &P::get_AllowsMultipleValues),
    std::pair(&D::allowsRanges, &P::get_AllowsRanges),
    std::pair(&D::defaultValue, &P::get_DefaultValue),
    std::pair(&D::allowsDiscreteValues, &P::get_AllowsDiscreteValues),
    std::pair(&D::isPartOfGroup, &P::get_IsPartOfGroup),
    std::pair(&D::groupNumber, &P::get_GroupNumber),
    std::pair(&D::isMutuallyExclusiveGroup, &P::get_IsMutuallyExclusiveGroup),
    std::pair(&D::isRadioButton, &P::get_IsRadioButton),
    std::pair(&D::isCheckBox, &P::get_IsCheckBox),
    std::pair(&D::allowsCustomValues, &P::get_AllowCustomCurrentValues),
    std::pair(&D::editMask, &P::get_EditMask),
    std::pair(&D::sortOrder, &P::get_DefaultValueSortOrder),
    std::pair(&D::sortMethod, &P::get_DefaultValueSortMethod),
    std::pair(&D::displayType, &P::get_DefaultValueDisplayType),
    std::pair(&D::maximumValue, &P::get_MaximumValue),
    std::pair(&D::minimumValue, &P::get_MinimumValue),
    std::pair(&D::defaultValueDescriptions, &P::get_DefaultValueDescriptions),
    std::pair(&D::promptingTime, &P::get_promptingTime),
};

// Each member that drivers know with its field in their record.
using R = DbParameterInfo;
constexpr std::tuple recordFields{
    std::pair(&D::name, &R::name),
    std::pair(&D::description, &R::description),
    std::pair(&D::direction, &R::direction),
    std::pair(&D::type, &R::valueType),
    std::pair(&D::size, &R::fieldSize),
    std::pair(&D::attributes, &R::attributes),
    std::pair(&D::precision, &R::precision),
    std::pair(&D::isNullable, &R::isNullable),
    std::pair(&D::allowsMultipleValues, &R::allowsMultipleValues),
    std::pair(&D::allowsRanges, &R::allowsRanges),
    std::pair(&D::allowsDiscreteValues, &R::allowsDiscreteValues),
    std::pair(&D::isPartOfGroup, &R::isPartOfGroup),
    std::pair(&D::groupNumber, &R::groupNumber),
    std::pair(&D::isMutuallyExclusiveGroup, &R::groupIsMutuallyExclusive),
    std::pair(&D::isRadioButton, &R::shownAsRadioButtons),
    std::pair(&D::isCheckBox, &R::shownAsCheckBoxes),
};

template <class Table, class Action>
void forEach(const Table& table, const Action& action) {
  std::apply([&](const auto&... row) { (action(row.first, row.second), ...); }, table);
}

// What a getter doesn't answer keeps its initial value; a flag is off.
template <class Value, class Getter>
void read(IQEParameter* parameter, Getter getter, Value& value) {
  if constexpr (std::is_same_v<Value, std::u16string>) {
    value = ask(parameter, getter);
  } else if constexpr (std::is_same_v<Value, bool>) {
    VARIANT_BOOL flag = VARIANT_FALSE;
    (parameter->*getter)(&flag);
    value = flag != VARIANT_FALSE;
  } else {
    (parameter->*getter)(&value);
  }
}

bool isSame(const Variant& left, const Variant& right, QEValueTypeEnum type) {
  try {
    return CompareVariants(left, right, type, true) == VARCMP_EQ;
  } catch (...) {
    return false;  // not even comparable
  }
}
template <class Value>
bool isSame(const Value& left, const Value& right, QEValueTypeEnum) {
  return left == right;
}

// A parameter can be used without one.
Variant defaultValueOf(const DbValue& value, const SessionRef& session) {
  try {
    return DriverValueToVariant(value, session);
  } catch (const QEException&) {
    return {};
  }
}

}  // namespace

bool ParameterDescription::operator==(const ParameterDescription& other) const {
  return std::apply([&](const auto&... row) { return (isSame(this->*row.first, other.*row.first, type) && ...); },
                    properties);
}

ParameterDescription describe(IQEParameter* parameter) {
  ParameterDescription result;
  forEach(properties, [&](auto member, auto getter) { read(parameter, getter, result.*member); });
  return result;
}

ParameterDescription describe(const DbParameterInfo& record, const SessionRef& session) {
  ParameterDescription result;
  forEach(recordFields, [&](auto member, auto field) {
    using Member = std::remove_reference_t<decltype(result.*member)>;
    if constexpr (std::is_same_v<Member, std::u16string>) result.*member = textOf(record.*field);
    else if constexpr (std::is_same_v<Member, bool>) result.*member = record.*field == 1;
    else result.*member = static_cast<Member>(record.*field);
  });
  if (record.defaultValue) result.defaultValue = defaultValueOf(*record.defaultValue, session);
  return result;
}

Owned<DbParameterInfo> ParameterToDbParameterInfo(IQEParameter* parameter, const SessionRef& session) {
  const ParameterDescription source = describe(parameter);
  Owned<DbParameterInfo> record;
  forEach(recordFields, [&](auto member, auto field) {
    using Field = std::remove_reference_t<decltype((*record).*field)>;
    if constexpr (std::is_same_v<Field, char16_t*>) setText((*record).*field, source.*member);
    else (*record).*field = static_cast<Field>(source.*member);
  });
  if (source.defaultValue.vt == VT_EMPTY) return record;
  if (auto value = toDriverValueIfPossible(source.defaultValue, session)) record->defaultValue = value->release();
  return record;
}

Variant copyDefaultValue(const VARIANT& value, const SessionRef& session) {
  const auto record = toDriverValueIfPossible(value, session);
  return record ? defaultValueOf(**record, session) : Variant();
}

}  // namespace tv
