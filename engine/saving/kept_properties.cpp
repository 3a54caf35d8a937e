#include "saving/kept_properties.h"

#include <tvqe/range_value.h>

#include "core/variants.h"
#include "driverkit/logon_names.h"

namespace tv {

RecordKind CQEProperty::recordKind() const { return {tag::property, 2305}; }

void CQEProperty::keep(SavedRecord& record) {
  record.value(u"Name", name_);
  record.value(u"LocalizedName", localizedName_);
  record.value(u"Description", description_);

  const bool isOtherObject = VariantIsInterface(value_) && !query<IQERangeValue>(VariantGetInterface(value_));
  Variant value = isOtherObject ? Variant() : valueWithoutSecrets(this);
  record.value(tag::value, value);
  if (record.isLoading()) value_ = std::move(value);

  record.value(u"DataType", dataType_, enumNames::valueTypes);
  if (record.since(2305)) {
    record.value(u"Attributes", attributes_);
  } else {
    bool unused = false;
    record.value(u"IsOptional", unused);
    record.value(u"IsAdvanced", unused);
    record.value(u"Options", attributes_);
  }
  keepProperties(record, tag::properties, childProperties_.get(), [&](const auto& child) {
    if (!childProperties_) get_ChildProperties(ComPtr<IQEProperties>().put());
    childProperties_->addObject(child.get());
  });

  if (!record.isLoading()) return;
  if (isPasswordName(name_)) attributes_ |= QEPropAttribute_Password;
  if (has(QEPropAttribute_Password)) value_.clear();
}

}  // namespace tv
