#include "session/tables/field_records.h"

#include "core/errors.h"
#include "core/getters.h"
#include "session/tables/field_description.h"

namespace tv {

namespace {

// The first one that an expression uses stands for all.
ComPtr<IQETable> tableOf(IQEField* field, IQEExpressionField* expression) {
  if (!expression) return ask(query<IQEDatabaseField>(field).get(), &IQEDatabaseField::get_table);
  ComPtr<IQETable> table;
  if (const auto tables = ask(expression, &IQEExpressionField::get_Tables)) tables->get_Item(Variant(0), table.put());
  return table;
}

DbTableInfo* recordOf(const ComPtr<IQETable>& table, const TableRecords& tables) {
  if (!table) return nullptr;
  const auto found = tables.find(table.get());
  if (found == tables.end()) throw QEException(QE_E_JOIN);
  return found->second;
}

}  // namespace

Owned<DbFieldInfo> MakeDbFieldInfo(IQEField* field, const TableRecords& tables) {
  if (!field) throw QEException(E_POINTER);
  const QEFieldKindEnum kind = ask(field, &IQEField::get_FieldKind);

  if (const auto summary = query<IQESummaryField>(field); summary && kind == QEFieldKind_SummaryField) {
    ComPtr<IQEField> summarized;
    ThrowIfFailed(summary->get_SummarizedField(summarized.put()));
    Owned<DbFieldInfo> record = MakeDbFieldInfo(summarized.get(), tables);
    record->summaryOperation = ask(summary.get(), &IQESummaryField::get_SummaryOperation);
    return record;
  }
  if (kind != QEFieldKind_Database && kind != QEFieldKind_Expression) throw QEException(E_UNEXPECTED);

  const FieldDescription description = describe(field);
  const auto expression = kind == QEFieldKind_Expression ? query<IQEExpressionField>(field) : nullptr;
  Owned<DbFieldInfo> record;
  record->table = recordOf(tableOf(field, expression.get()), tables);
  record->fieldKind = kind;
  setText(record->name, description.name);
  if (expression) setText(record->expressionText, ask(expression.get(), &IQEExpressionField::get_ExpressionText));
  setText(record->description, description.description);
  record->valueType = description.type;
  record->fieldSize = static_cast<std::uint32_t>(description.size);
  record->attributes = static_cast<std::uint32_t>(description.attributes);
  record->precision = static_cast<std::uint32_t>(description.precision);
  return record;
}

}  // namespace tv
