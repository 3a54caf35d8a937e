#pragma once

#include <tvqe/tables.h>

#include "core/object_base.h"
#include "core/parameter_description.h"

namespace tv {

// A parameter of a table, which is then its parent in the object tree, or of a connection.
class CQEParameter final : public EngineTreeObject<IQEParameter> {
 public:
  explicit CQEParameter(SessionLink session, ParameterDescription parameter = {}, IQETable* table = nullptr)
      : EngineTreeObject(std::move(session)), parameter_(std::move(parameter)), table_(table) {}

  HRESULT get_Name(BSTR* name) override { return getter(name, parameter_.name); }
  HRESULT get_Description(BSTR* description) override { return getter(description, parameter_.description); }
  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override { return getter(isConstant, true); }
  HRESULT get_DataType(QEValueTypeEnum* type) override { return getter(type, parameter_.type); }
  HRESULT get_FieldSize(std::int32_t* size) override { return getter(size, parameter_.size); }
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Parameter); }
  HRESULT get_FullName(BSTR* name) override;
  HRESULT get_Attributes(std::int32_t* attributes) override { return getter(attributes, parameter_.attributes); }
  HRESULT get_Precision(std::int32_t* precision) override { return getter(precision, parameter_.precision); }
  HRESULT get_Id(BSTR* id) override { return getter(id, parameter_.id); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override { return getter(canBeProcessed, true); }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL) override { return S_OK; }  // it always can

  HRESULT get_table(IQETable** table) override;
  HRESULT get_direction(QEParameterDirectionEnum* direction) override {
    return getter(direction, parameter_.direction);
  }
  HRESULT get_IsNullable(VARIANT_BOOL* isNullable) override { return getter(isNullable, parameter_.isNullable); }
  HRESULT get_AllowsMultipleValues(VARIANT_BOOL* allows) override {
    return getter(allows, parameter_.allowsMultipleValues);
  }
  HRESULT get_AllowsRanges(VARIANT_BOOL* allows) override { return getter(allows, parameter_.allowsRanges); }
  HRESULT get_DefaultValue(VARIANT* value) override { return getter(value, parameter_.defaultValue); }
  HRESULT Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) override;
  HRESULT get_AllowsDiscreteValues(VARIANT_BOOL* allows) override {
    return getter(allows, parameter_.allowsDiscreteValues);
  }
  HRESULT get_IsPartOfGroup(VARIANT_BOOL* isPart) override { return getter(isPart, parameter_.isPartOfGroup); }
  HRESULT get_GroupNumber(std::uint16_t* number) override { return getter(number, parameter_.groupNumber); }
  HRESULT get_IsMutuallyExclusiveGroup(VARIANT_BOOL* isExclusive) override {
    return getter(isExclusive, parameter_.isMutuallyExclusiveGroup);
  }
  HRESULT get_IsRadioButton(VARIANT_BOOL* isButton) override { return getter(isButton, parameter_.isRadioButton); }
  HRESULT get_IsCheckBox(VARIANT_BOOL* isCheckBox) override { return getter(isCheckBox, parameter_.isCheckBox); }

  HRESULT get_DefaultValueDescriptions(VARIANT* descriptions) override {
    return getter(descriptions, parameter_.defaultValueDescriptions);
  }
  HRESULT put_DefaultValueDescriptions(VARIANT descriptions) override {
    return put(parameter_.defaultValueDescriptions, descriptions);
  }
  HRESULT get_promptingTime(std::int32_t* time) override { return getter(time, parameter_.promptingTime); }
  HRESULT put_promptingTime(std::int32_t time) override { return put(parameter_.promptingTime, time); }
  HRESULT get_AllowDiscreteValues(VARIANT_BOOL* allow) override { return get_AllowsDiscreteValues(allow); }
  HRESULT put_AllowDiscreteValues(VARIANT_BOOL allow) override { return put(parameter_.allowsDiscreteValues, allow); }
  HRESULT get_MinimumValue(VARIANT* value) override { return getter(value, parameter_.minimumValue); }
  HRESULT put_MinimumValue(VARIANT value) override { return put(parameter_.minimumValue, value); }
  HRESULT get_MaximumValue(VARIANT* value) override { return getter(value, parameter_.maximumValue); }
  HRESULT put_MaximumValue(VARIANT value) override { return put(parameter_.maximumValue, value); }
  HRESULT get_EditMask(BSTR* mask) override { return getter(mask, parameter_.editMask); }
  HRESULT put_EditMask(BSTR mask) override { return put(parameter_.editMask, view(mask)); }
  HRESULT get_AllowCustomCurrentValues(VARIANT_BOOL* allow) override {
    return getter(allow, parameter_.allowsCustomValues);
  }
  HRESULT put_AllowCustomCurrentValues(VARIANT_BOOL allow) override {
    return put(parameter_.allowsCustomValues, allow);
  }
  HRESULT get_DefaultValueSortOrder(QEParameterSortOrderEnum* order) override {
    return getter(order, parameter_.sortOrder);
  }
  HRESULT put_DefaultValueSortOrder(QEParameterSortOrderEnum order) override {
    return put(parameter_.sortOrder, order);
  }
  HRESULT get_DefaultValueSortMethod(QEParameterSortMethodEnum* method) override {
    return getter(method, parameter_.sortMethod);
  }
  HRESULT put_DefaultValueSortMethod(QEParameterSortMethodEnum method) override {
    return put(parameter_.sortMethod, method);
  }
  HRESULT get_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum* type) override {
    return getter(type, parameter_.displayType);
  }
  HRESULT put_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum type) override {
    return put(parameter_.displayType, type);
  }

 private:
  template <class Member, class Value>
  HRESULT put(Member& member, const Value& value) {
    return method([&] { member = value; });
  }
  HRESULT put(Variant& member, const VARIANT& value) { return VariantCopyInd(member.put(), &value); }

  ParameterDescription parameter_;
  IQETable* const table_;  // outlives it
};

}  // namespace tv
