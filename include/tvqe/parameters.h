/*
 * Declares how a query's parameters are described and how values are given to them. IQEParameters
 * makes and lists descriptions, each an IQEParameter; IQEParameterValues pairs such a description
 * with a value, in an IQEParameterValue. The description comes first, because a value is converted
 * to its parameter's type and can be looked up by the parameter. The interfaces are abstract and
 * called through their vtables, so the order of their virtual methods is part of the contract: a
 * method put in the middle shifts the slots of those after it for callers already built.
 */
#pragma once

#include <tvqe/fields.h>

// Plain numbers, not bits, although 3 looks like 1 and 2 combined. Compare for equality:
// QEReturnColumnParameter & QEInputParameter is 5 & 1 = 1, so a bit test would take a return
// column for an input.
enum QEParameterDirectionEnum : std::int32_t {
  QEUnknownParameterDirection = 0,
  QEInputParameter = 1,
  QEOutputParameter = 2,
  QEInputOutputParameter = 3,
  QEReturnValueParameter = 4,
  QEReturnColumnParameter = 5,
};

// The promptingTime accessors carry a std::int32_t instead of this type, so reading one into the
// enum needs a cast, and the compiler doesn't stop a number outside 0 to 2.
enum QEParameterPromptingTimeEnum : std::int32_t {
  QEParameterSchemaFetchingPrompting = 0,
  QEParameterDataFetchingPrompting = 1,
  QEParameterExternalUsage = 2,
};

// The kind of order matters for digits: alphabetically "10" comes before "9", numerically after
// it.
enum QEParameterSortOrderEnum : std::int32_t {
  QEParameterSortOrderNoSort = 0,
  QEParameterSortOrderAlphabeticalAscending = 1,
  QEParameterSortOrderAlphabeticalDescending = 2,
  QEParameterSortOrderNumericalAscending = 3,
  QEParameterSortOrderNumericalDescending = 4,
};

// Picks the key that the sort order works on. With 1 described as "Pear" and 2 as "Apple",
// ascending by value gives 1, 2, and ascending by description gives 2, 1.
enum QEParameterSortMethodEnum : std::int32_t {
  QEParameterSortMethodBasedOnValue = 0,
  QEParameterSortMethodBasedOnDescription = 1,
};

enum QEParameterDefaultValueDisplayTypeEnum : std::int32_t {
  QEParameterDefaultValueDisplayTypeDescriptionOnly = 0,
  QEParameterDefaultValueDisplayTypeDescriptionAndValue = 1,
};

// An input or output of a procedure, a parameterized table or a connection, with what a prompt for its
// value needs to know.
struct IQEParameter : IQEField {
  using Parent = IQEField;
  // The ids of the four interfaces here differ only in the last digit of their first group: 3804
  // for the list of parameters, 3805 for a parameter, 3806 for the list of values, 3807 for a
  // value. A mix-up is easy to miss when reading.
  static constexpr GUID iid = tv::guid("210D3805-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_table(IQETable** table) = 0;
  virtual HRESULT get_direction(QEParameterDirectionEnum* direction) = 0;
  // A VARIANT_BOOL that is true holds -1, not 1. Test it against VARIANT_FALSE, since a comparison
  // with C++ true fails.
  virtual HRESULT get_IsNullable(VARIANT_BOOL* isNullable) = 0;
  virtual HRESULT get_AllowsMultipleValues(VARIANT_BOOL* allows) = 0;
  virtual HRESULT get_AllowsRanges(VARIANT_BOOL* allows) = 0;
  // By COM's rules the caller owns a VARIANT that it gets and releases it with VariantClear. This
  // one has no setter: it is given to MakeParameterWithId.
  virtual HRESULT get_DefaultValue(VARIANT* value) = 0;
  // Takes over the description of `parameter`, a newer one of the same parameter.
  virtual HRESULT Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) = 0;
  virtual HRESULT get_AllowsDiscreteValues(VARIANT_BOOL* allows) = 0;
  virtual HRESULT get_IsPartOfGroup(VARIANT_BOOL* isPart) = 0;
  // Ask get_IsPartOfGroup first, as no number is set apart here to mean "no group".
  virtual HRESULT get_GroupNumber(std::uint16_t* number) = 0;
  virtual HRESULT get_IsMutuallyExclusiveGroup(VARIANT_BOOL* isExclusive) = 0;
  virtual HRESULT get_IsRadioButton(VARIANT_BOOL* isRadioButton) = 0;
  virtual HRESULT get_IsCheckBox(VARIANT_BOOL* isCheckBox) = 0;
  virtual HRESULT get_DefaultValueDescriptions(VARIANT* descriptions) = 0;
  virtual HRESULT put_DefaultValueDescriptions(VARIANT descriptions) = 0;
  virtual HRESULT get_promptingTime(std::int32_t* time) = 0;
  virtual HRESULT put_promptingTime(std::int32_t time) = 0;
  // Differs by one letter from get_AllowsDiscreteValues, which has no setter. They are separate
  // methods with slots of their own.
  virtual HRESULT get_AllowDiscreteValues(VARIANT_BOOL* allow) = 0;
  virtual HRESULT put_AllowDiscreteValues(VARIANT_BOOL allow) = 0;
  virtual HRESULT get_MinimumValue(VARIANT* value) = 0;
  virtual HRESULT put_MinimumValue(VARIANT value) = 0;
  virtual HRESULT get_MaximumValue(VARIANT* value) = 0;
  virtual HRESULT put_MaximumValue(VARIANT value) = 0;
  // The caller frees the text with SysFreeString.
  virtual HRESULT get_EditMask(BSTR* mask) = 0;
  virtual HRESULT put_EditMask(BSTR mask) = 0;
  virtual HRESULT get_AllowCustomCurrentValues(VARIANT_BOOL* allow) = 0;
  virtual HRESULT put_AllowCustomCurrentValues(VARIANT_BOOL allow) = 0;
  virtual HRESULT get_DefaultValueSortOrder(QEParameterSortOrderEnum* order) = 0;
  virtual HRESULT put_DefaultValueSortOrder(QEParameterSortOrderEnum order) = 0;
  virtual HRESULT get_DefaultValueSortMethod(QEParameterSortMethodEnum* method) = 0;
  virtual HRESULT put_DefaultValueSortMethod(QEParameterSortMethodEnum method) = 0;
  virtual HRESULT get_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum* type) = 0;
  virtual HRESULT put_DefaultValueDisplayType(QEParameterDefaultValueDisplayTypeEnum type) = 0;

  using Members = tv::Members<
      101, &IQEParameter::get_table, &IQEParameter::get_direction, &IQEParameter::get_IsNullable,
      &IQEParameter::get_AllowsMultipleValues, &IQEParameter::get_AllowsRanges, &IQEParameter::get_DefaultValue,
      &IQEParameter::Update, &IQEParameter::get_AllowsDiscreteValues, &IQEParameter::get_IsPartOfGroup,
      &IQEParameter::get_GroupNumber, &IQEParameter::get_IsMutuallyExclusiveGroup, &IQEParameter::get_IsRadioButton,
      &IQEParameter::get_IsCheckBox, &IQEParameter::get_DefaultValueDescriptions,
      &IQEParameter::put_DefaultValueDescriptions, &IQEParameter::get_promptingTime, &IQEParameter::put_promptingTime,
      &IQEParameter::get_AllowDiscreteValues, &IQEParameter::put_AllowDiscreteValues, &IQEParameter::get_MinimumValue,
      &IQEParameter::put_MinimumValue, &IQEParameter::get_MaximumValue, &IQEParameter::put_MaximumValue,
      &IQEParameter::get_EditMask, &IQEParameter::put_EditMask, &IQEParameter::get_AllowCustomCurrentValues,
      &IQEParameter::put_AllowCustomCurrentValues, &IQEParameter::get_DefaultValueSortOrder,
      &IQEParameter::put_DefaultValueSortOrder, &IQEParameter::get_DefaultValueSortMethod,
      &IQEParameter::put_DefaultValueSortMethod, &IQEParameter::get_DefaultValueDisplayType,
      &IQEParameter::put_DefaultValueDisplayType>;
};

// Has no Add or Remove. MakeParameterWithId hands the new parameter out through its last argument.
struct IQEParameters : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3804-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEParameter** parameter) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;
  // Without a table the parameter can't be saved, nor can a query whose condition compares with it.
  virtual HRESULT MakeParameterWithId(IQETable* table, BSTR id, BSTR name, BSTR description,
                                      QEParameterDirectionEnum direction, QEValueTypeEnum type, std::int32_t size,
                                      std::int32_t attributes, VARIANT_BOOL isNullable,
                                      VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges,
                                      VARIANT defaultValue, IQEParameter** parameter) = 0;

  using Members = tv::Members<&IQEParameters::get__NewEnum, &IQEParameters::get_Item, &IQEParameters::get_Count,
                              &IQEParameters::BuildSchemaRowset, &IQEParameters::MakeParameterWithId>;
};

// Set the parameter before the value, because put_Value converts to that parameter's type. What
// get_Value gives can therefore have another VARIANT type than what was put.
struct IQEParameterValue : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3807-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Parameter(IQEParameter** parameter) = 0;
  virtual HRESULT put_Parameter(IQEParameter* parameter) = 0;
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT put_Value(VARIANT value) = 0;  // converted to the parameter's type

  using Members = tv::Members<&IQEParameterValue::get_Parameter, &IQEParameterValue::put_Parameter,
                              &IQEParameterValue::get_Value, &IQEParameterValue::put_Value>;
};

// Values are reached by position from 0, by the name of their parameter, or by the parameter.
struct IQEParameterValues : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3806-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEParameterValue** value) = 0;
  // Takes a position only and gives the parameter itself, where get_Item gives the pair of
  // parameter and value.
  virtual HRESULT GetNthParameter(std::int32_t index, IQEParameter** parameter) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  // A parameter has at most one value in the list, so adding 5 and then 7 for the same one leaves
  // just 7.
  virtual HRESULT Add(IQEParameter* parameter, VARIANT value) = 0;  // replaces the parameter's former value
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;
  // Spares the caller the step through get_Item and the value object.
  virtual HRESULT get_Value(VARIANT index, VARIANT* value) = 0;

  using Members =
      tv::Members<&IQEParameterValues::get__NewEnum, &IQEParameterValues::get_Item,
                  &IQEParameterValues::GetNthParameter, &IQEParameterValues::get_Count, &IQEParameterValues::Add,
                  &IQEParameterValues::Remove, &IQEParameterValues::BuildSchemaRowset, &IQEParameterValues::get_Value>;
};
