#pragma once

#include <tvqe/base.h>
#include <tvqe/value_types.h>

struct IQEConnection;
struct IQEProperties;
struct IQERowset;

enum QEPropertyAttributeEnum : std::int32_t {
  QEPropAttribute_Default = 0,
  QEPropAttribute_ReadOnlyValue = 1,
  QEPropAttribute_ReadOnlyMembers = 2,  // name, texts, type and attributes can't be changed
  QEPropAttribute_DoNotPersist = 4,
  QEPropAttribute_Password = 8,  // the value can be written but not read
  QEPropAttribute_SystemProperty = 16,
  QEPropAttribute_MandatoryValue = 32,
  QEPropAttribute_InternalProperty = 64,
};

struct IQEProperty : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37F2-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(BSTR name) = 0;
  virtual HRESULT get_LocalizedName(BSTR* name) = 0;
  virtual HRESULT put_LocalizedName(BSTR name) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT put_Description(BSTR description) = 0;
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT put_Value(VARIANT value) = 0;
  virtual HRESULT get_DataType(QEValueTypeEnum* type) = 0;
  virtual HRESULT put_DataType(QEValueTypeEnum type) = 0;
  virtual HRESULT get_Attributes(std::int32_t* attributes) = 0;  // bits of QEPropertyAttributeEnum
  virtual HRESULT put_Attributes(std::int32_t attributes) = 0;
  virtual HRESULT get_ChildProperties(IQEProperties** properties) = 0;

  using Members = tv::Members<&IQEProperty::get_Name, &IQEProperty::put_Name, &IQEProperty::get_LocalizedName,
                              &IQEProperty::put_LocalizedName, &IQEProperty::get_Description,
                              &IQEProperty::put_Description, &IQEProperty::get_Value, &IQEProperty::put_Value,
                              &IQEProperty::get_DataType, &IQEProperty::put_DataType, &IQEProperty::get_Attributes,
                              &IQEProperty::put_Attributes, &IQEProperty::get_ChildProperties>;
};

// Members are reached by position from 0, by name, by localized name, or by the object itself.
struct IQEProperties : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37F1-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEProperty** property) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQEProperty* property) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT RemoveAll() = 0;
  // "A=x;;B=5". Passwords come without their values.
  virtual HRESULT ToString(BSTR* text) = 0;
  // Replaces the list by the properties of a connection string.
  virtual HRESULT FromString(BSTR text) = 0;
  // Replaces the list by the children of every property of that name; S_FALSE when there is none.
  virtual HRESULT Flatten(BSTR parentName) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members =
      tv::Members<&IQEProperties::get__NewEnum, &IQEProperties::get_Item, &IQEProperties::get_Count,
                  &IQEProperties::Add, &IQEProperties::Remove, &IQEProperties::RemoveAll, &IQEProperties::ToString,
                  &IQEProperties::FromString, &IQEProperties::Flatten, &IQEProperties::BuildSchemaRowset>;
};
