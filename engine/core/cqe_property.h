#pragma once

#include <tvqe/properties.h>

#include "core/object_base.h"
#include "core/persistent.h"
#include "driverkit/records.h"

namespace tv {

class CQEProperties;

// A named, typed value with children of its own: a setting of a session, a logon detail, a
// capability of a driver. It works on when its session has gone.
class CQEProperty final : public EngineObject<IQEProperty, Persistent> {
 public:
  explicit CQEProperty(SessionLink session, std::u16string name = {}, QEValueTypeEnum type = QEUnknownValue)
      : EngineObject(std::move(session)), name_(std::move(name)), dataType_(type) {}

  HRESULT get_Name(BSTR* name) override { return getter(name, name_); }
  HRESULT put_Name(BSTR name) override { return putMember(name_, name); }
  HRESULT get_LocalizedName(BSTR* name) override { return getter(name, localizedName_); }
  HRESULT put_LocalizedName(BSTR name) override { return putMember(localizedName_, name); }
  HRESULT get_Description(BSTR* description) override { return getter(description, description_); }
  HRESULT put_Description(BSTR description) override { return putMember(description_, description); }
  HRESULT get_Value(VARIANT* value) override;
  HRESULT put_Value(VARIANT value) override;
  HRESULT get_DataType(QEValueTypeEnum* type) override { return getter(type, dataType_); }
  HRESULT put_DataType(QEValueTypeEnum type) override;
  HRESULT get_Attributes(std::int32_t* attributes) override { return getter(attributes, attributes_); }
  HRESULT put_Attributes(std::int32_t attributes) override;
  HRESULT get_ChildProperties(IQEProperties** properties) override;

  bool has(QEPropertyAttributeEnum attribute) const { return (attributes_ & attribute) != 0; }
  // For system properties, whose values and attributes no rule for hosts binds.
  void setUp(std::u16string localizedName, std::u16string description, Variant value, std::int32_t attributes);
  void addAttributes(std::int32_t attributes) { attributes_ |= attributes; }
  // Whether the list stands anywhere below this property.
  bool holds(const CQEProperties& list) const;
  // Also of a password.
  const Variant& value() const { return value_; }
  // Grows with each value that any property gets, and each time that a host adds one to a list.
  std::uint64_t givenAt() const { return givenAt_; }
  void setGivenNow();
  // From now on only drivers get the secrets in its value; get_Value gives the rest.
  void hideSecrets() { hidesSecrets_ = true; }
  bool hasHiddenSecrets() const;

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  HRESULT putMember(std::u16string& member, BSTR text);

  std::u16string name_;
  std::u16string localizedName_;
  std::u16string description_;
  Variant value_;
  QEValueTypeEnum dataType_;
  std::int32_t attributes_ = QEPropAttribute_Default;
  bool hidesSecrets_ = false;
  std::uint64_t givenAt_ = 0;
  ComPtr<CQEProperties> childProperties_;  // made when first asked for
};

// Whether all of its value is secret, by its attributes or by its name.
bool isSecret(IQEProperty* property);
// The value for whatever shows or stores a property: empty for a secret one, and a text without the secrets in it.
Variant valueWithoutSecrets(IQEProperty* property);

// A deep copy. The value of a password is not carried over.
ComPtr<CQEProperty> CopyProperty(IQEProperty* source, const SessionLink& session);

// To and from the driver's form of a property. Drivers do get passwords.
Owned<DbProperty> PropertyToDbProperty(IQEProperty* property, const SessionRef& session);
void FillPropertyFromDbProperty(const DbProperty& record, IQEProperty* property, const SessionRef& session);

}  // namespace tv
