#pragma once

#include <tvqe/tables.h>

#include "core/parameter_description.h"
#include "session/tables/described_field.h"

namespace tv {

// A parameter of a table, or of a connection. One that a host makes for a connection may know a table, but
// doesn't keep it.
class CQEParameter final : public DescribedField<EngineTreeObject<IQEParameter, Persistent>, ParameterDescription> {
 public:
  explicit CQEParameter(SessionLink session, ParameterDescription parameter = {}, IQETable* table = nullptr);
  CQEParameter(SessionLink session, IQETable& table, ParameterDescription parameter)
      : CQEParameter(std::move(session), std::move(parameter), &table) {}

  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override { return getter(isConstant, true); }
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Parameter); }
  HRESULT get_FullName(BSTR* name) override { return getFullName(name, table()); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override { return getter(canBeProcessed, true); }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL) override { return S_OK; }  // it always can

  HRESULT get_table(IQETable** table) override { return objectGetter(table, ComPtr<IQETable>(this->table())); }
  HRESULT get_direction(QEParameterDirectionEnum* direction) override {
    return getter(direction, description_.direction);
  }
  HRESULT get_IsNullable(VARIANT_BOOL* isNullable) override { return getter(isNullable, description_.isNullable); }
  HRESULT get_AllowsMultipleValues(VARIANT_BOOL* allows) override {
    return getter(allows, description_.allowsMultipleValues);
  }
  HRESULT get_AllowsRanges(VARIANT_BOOL* allows) override { return getter(allows, description_.allowsRanges); }
  HRESULT get_DefaultValue(VARIANT* value) override { return getter(value, description_.defaultValue); }
  HRESULT Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) override;
  HRESULT get_AllowsDiscreteValues(VARIANT_BOOL* allows) override {
    return getter(allows, description_.allowsDiscreteValues);
  }
  HRESULT get_IsPartOfGroup(VARIANT_BOOL* isPart) override { return getter(isPart, description_.isPartOfGroup); }
  HRESULT get_GroupNumber(std::uint16_t* number) override { return getter(number, description_.groupNumber); }
  HRESULT get_IsMutuallyExclusiveGroup(VARIANT_BOOL* isExclusive) override {
    return getter(isExclusive, description_.isMutuallyExclusiveGroup);
  }
  HRESULT get_IsRadioButton(VARIANT_BOOL* isButton) override { return getter(isButton, description_.isRadioButton); }
  HRESULT get_IsCheckBox(VARIANT_BOOL* isCheckBox) override { return getter(isCheckBox, description_.isCheckBox); }

  HRESULT get_DefaultValueDescriptions(VARIANT* descriptions) override {
    return getter(descriptions, description_.defaultValueDescriptions);
  }
  HRESULT put_DefaultValueDescriptions(VARIANT descriptions) override {
    return put(description_.defaultValueDescriptions, descriptions);
  }
  HRESULT get_promptingTime(std::int32_t* time) override { return getter(time, description_.promptingTime); }
  HRESULT put_promptingTime(std::int32_t time) override { return put(description_.promptingTime, time); }
  HRESULT get_AllowDiscreteValues(VARIANT_BOOL* allow) override { return get_AllowsDiscreteValues(allow); }
  HRESULT put_AllowDiscreteValues(VARIANT_BOOL allow) override { return put(description_.allowsDiscreteValues, allow); }
  HRESULT get_MinimumValue(VARIANT* value) override { return getter(value, description_.minimumValue); }
  HRESULT put_MinimumValue(VARIANT value) override { return put(description_.minimumValue, value); }
  HRESULT get_MaximumValue(VARIANT* value) override { return getter(value, description_.maximumValue); }
  HRESULT put_MaximumValue(VARIANT value) override { return put(description_.maximumValue, value); }
  HRESULT get_EditMask(BSTR* mask) override { return getter(mask, description_.editMask); }
  HRESULT put_EditMask(BSTR mask) override { return put(description_.editMask, view(mask)); }
  HRESULT get_AllowCustomCurrentValues(VARIANT_BOOL* allow) override {
    return getter(allow, description_.allowsCustomValues);
  }
  HRESULT put_AllowCustomCurrentValues(VARIANT_BOOL allow) override {
    return put(description_.allowsCustomValues, allow);
  }
  HRESULT get_DefaultValueSortOrder(QEParameterSortOrderEnum* order) override {
    return getter(order, description_.sortOrder);
  }
  HRESULT put_DefaultValueSortOrder(QEParameterSortOrderEnum order) override {
    return put(description_.sortOrder, order);
  }
  HRESULT get_DefaultValueSortMethod(QEParameterSortMethodEnum* method) override {
    return getter(method, description_.sortMethod);
  }
  HRESULT put_DefaultValueSortMethod(QEParameterSortMethodEnum method) override {
    return put(description_.sortMethod, method);
  }
  HRESULT get_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum* type) override {
    return getter(type, description_.displayType);
  }
  HRESULT put_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum type) override {
    return put(description_.displayType, type);
  }

  // What it belongs to where several connections have the same parameters, each with objects of its own; else empty.
  std::u16string scope() const;
  bool isSameAs(const CQEParameter& other) const;

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  template <class Member, class Value>
  HRESULT put(Member& member, const Value& value) {
    return method([&] { member = value; });
  }
  HRESULT put(Variant& member, const VARIANT& value) { return VariantCopyInd(member.put(), &value); }

  IQETable* table() const { return tableLifetime_.expired() ? nullptr : table_; }

  IQETable* const table_;
  std::weak_ptr<void> tableLifetime_;
};

}  // namespace tv
