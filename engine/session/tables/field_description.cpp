#include "session/tables/field_description.h"

#include "core/getters.h"
#include "driverkit/records.h"

namespace tv {

FieldDescription describe(const DbFieldInfo& record) {
  return {
      .name = std::u16string(textOf(record.name)),
      .description = std::u16string(textOf(record.description)),
      .type = static_cast<QEValueTypeEnum>(record.valueType),
      .size = static_cast<std::int32_t>(record.fieldSize),
      .attributes = static_cast<std::int32_t>(record.attributes),
      .precision = static_cast<std::int32_t>(record.precision),
  };
}

FieldDescription describe(IQEField* field) {
  return {
      .id = ask(field, &IQEField::get_Id),
      .name = ask(field, &IQEField::get_Name),
      .description = ask(field, &IQEField::get_Description),
      .type = ask(field, &IQEField::get_DataType, QEUnknownValue),
      .size = ask(field, &IQEField::get_FieldSize),
      .attributes = ask(field, &IQEField::get_Attributes),
      .precision = ask(field, &IQEField::get_Precision),
      .canBeProcessedOnServer = ask(field, &IQEField::get_CanBeProcessedOnServer, VARIANT_TRUE) == VARIANT_TRUE,
  };
}

}  // namespace tv
