/*
 * Builds the object for one foreign key from the driver's record. Each side looks up its table by
 * name among the connection's tables, then the column names are resolved to fields, pair by pair.
 */
#include "catalogue/cqe_foreign_key_info.h"

namespace tv {

namespace {

ComPtr<IQEFields> fieldsOf(const ComPtr<IQETable>& table) {
  ComPtr<IQEFields> fields;
  ThrowIfFailed(table->get_Fields(fields.put()));
  return fields;
}

}  // namespace

// makeSide() uses the session link of the base class, which is therefore set up first. The loop
// below needs both sides complete.
CQEForeignKeyInfo::CQEForeignKeyInfo(SessionLink session, IQETables& tables, const DbForeignKeyInfo& key)
    : EngineObject(std::move(session)),
      primaryKey_(makeSide(key.primaryKeyName, tables, key.columns->primaryKeyTable)),
      foreignKey_(makeSide(key.foreignKeyName, tables, key.columns->foreignKeyTable)),
      joinType_(static_cast<QEJoinTypeEnum>(key.preferredJoinType)),
      linkOperator_(static_cast<QELinkOperatorEnum>(key.preferredLinkOperator)) {
  const auto primaryKeyFields = fieldsOf(primaryKey_.table);
  const auto foreignKeyFields = fieldsOf(foreignKey_.table);
  for (std::uint32_t i = 0; i < key.columns->columnCount; ++i) {
    const auto primaryKeyField =
        findItem<IQEField>(primaryKeyFields.get(), Variant(textOf(key.columns->primaryKeyColumns[i])));
    const auto foreignKeyField =
        findItem<IQEField>(foreignKeyFields.get(), Variant(textOf(key.columns->foreignKeyColumns[i])));
    // If the second of three columns lacks a field on either side, both lists hold the first and
    // third, and equal positions still belong together.
    if (!primaryKeyField || !foreignKeyField) continue;  // fields stay in pairs
    primaryKey_.fields->addObject(primaryKeyField.get());
    foreignKey_.fields->addObject(foreignKeyField.get());
  }
}

CQEForeignKeyInfo::Side CQEForeignKeyInfo::makeSide(const char16_t* keyName, IQETables& tables,
                                                    const char16_t* tableName) const {
  ComPtr<IQETable> table;
  // A table that can't be had ends the construction, so a finished object has both.
  ThrowIfFailed(tables.get_Item(Variant(textOf(tableName)), table.put()));
  return {std::u16string(textOf(keyName)), std::move(table), make<CQEFields>(sessionLink(), readOnlyCollection)};
}

}  // namespace tv
