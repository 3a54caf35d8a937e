#include "session/tables/table_description.h"

#include <span>

namespace tv {

TableDescription describe(const DbTableInfo& record) {
  TableDescription table{
      .name = std::u16string(textOf(record.name)),
      .description = std::u16string(textOf(record.description)),
      .qualifiedName = std::u16string(textOf(record.qualifiedName)),
      .type = static_cast<QETableTypeEnum>(record.tableType),
      .alias = std::u16string(textOf(record.alias)),
      .isFlat = record.isFlat != 0,
      .isLinkable = record.isLinkable != 0,
      .externalIndexes = std::u16string(textOf(record.externalIndexes)),
      .fileName = std::u16string(textOf(record.fileName)),
  };
  for (const char16_t* qualifier : std::span(record.qualifiers, record.qualifiers ? record.qualifierCount : 0))
    table.qualifiers.emplace_back(textOf(qualifier));
  if (record.binaryData) table.binaryData.assign(record.binaryData, record.binaryData + record.binaryDataLength);
  return table;
}

std::int32_t updateDescription(TableDescription& table, const TableDescription& latest) {
  std::int32_t changes = QEChange_None;
  const auto take = [&](auto member, QEChangeTypeEnum change) {
    if (table.*member == latest.*member) return;
    table.*member = latest.*member;
    changes |= change;
  };
  take(&TableDescription::name, QEChange_Modified);
  take(&TableDescription::description, QEChange_Modified);
  take(&TableDescription::qualifiedName, QEChange_Modified);
  take(&TableDescription::qualifiers, QEChanged_MinimallyModified);
  take(&TableDescription::type, QEChanged_MinimallyModified);
  take(&TableDescription::isFlat, QEChange_Modified);
  take(&TableDescription::isLinkable, QEChange_Modified);
  if (table.externalIndexes.empty()) take(&TableDescription::externalIndexes, QEChange_Modified);
  take(&TableDescription::fileName, QEChanged_MinimallyModified);
  take(&TableDescription::binaryData, QEChanged_MinimallyModified);
  return changes & QEChange_Modified ? changes & ~QEChanged_MinimallyModified : changes;
}

}  // namespace tv
