#include <tvplatform/text.h>

#include <algorithm>

#include "core/connection_properties.h"
#include "core/getters.h"
#include "core/messages.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_foreign_key_info.h"
#include "session/tables/cqe_table.h"
#include "session/tables/cqe_tables.h"

namespace tv {

// ---- Expressions ----

HRESULT CQEConnection::CreateExpressionField(BSTR text, BSTR name, QEValueTypeEnum type, std::int32_t size,
                                             std::int32_t attributes, std::int32_t precision,
                                             IQEExpressionField** field) {
  if (!field) return report(E_POINTER);
  *field = nullptr;
  if (view(text).empty()) return report(E_INVALIDARG);
  return method([&] {
    // Only an open connection could ask its server for the type.
    if (!isOpenNow() && (type == QEUnknownValue || size == 0))
      throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
    if (!ReadBoolConnectionPropertyById(this, capability::expressionsSupported))
      throw QEException(E_NOTIMPL, message::expressionsNotSupported);

    const auto created = make<CQEExpressionField>(
        *this, view(text),
        FieldDescription{.name = view(name).empty() ? makeDefaultExpressionName() : std::u16string(view(name)),
                         .type = type,
                         .size = size,
                         .attributes = attributes,
                         .precision = precision});
    expressionFields_.push_back(created.get());
    return assignOut(field, created);
  });
}

std::u16string CQEConnection::makeDefaultExpressionName() {
  const std::u16string base = loadMessageString(message::expression);
  while (true) {
    const std::u16string name = base + toText(std::int64_t{++lastExpressionNumber_});
    if (std::ranges::none_of(expressionFields_, [&](const auto* field) { return equalNoCase(field->name(), name); }))
      return name;
  }
}

void CQEConnection::forgetExpressionField(CQEExpressionField* field) { std::erase(expressionFields_, field); }

HRESULT CQEConnection::get_ExpressionFields(IQEFields** fields) {
  return answer(fields, [&] {
    const auto list = make<CQEFields>(sessionLink(), readOnlyCollection);
    for (CQEExpressionField* field : expressionFields_) list->addObject(field);
    return list;
  });
}

// ---- Foreign keys ----

// A host gives a table or the name of one; anything else stands for none.
std::optional<Owned<DbTableInfo>> CQEConnection::recordOfTable(const VARIANT& table) {
  ComPtr<IQETable> found;
  if (VariantIsInterface(table)) found = query<IQETable>(VariantGetInterface(table));
  else if (VariantIsString(table)) found = tables().findKnown(VariantGetString(table));
  else return std::nullopt;
  if (!found) throw QEException(E_INVALIDARG);
  return TableToDbTableInfo(found.get());
}

HRESULT CQEConnection::GetForeignKeyInfo(VARIANT primaryKeyTable, VARIANT foreignKeyTable,
                                         IQEForeignKeyInfoItems** items) {
  return answer(items, [&] {
    if (!isOpenNow()) throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
    const auto primaryKeyRecord = recordOfTable(primaryKeyTable);
    const auto foreignKeyRecord = recordOfTable(foreignKeyTable);
    const auto keys = source_->fetchForeignKeys(primaryKeyRecord ? primaryKeyRecord->get() : nullptr,
                                                foreignKeyRecord ? foreignKeyRecord->get() : nullptr);

    const auto list = make<CQEForeignKeyInfoItems>(sessionLink(), readOnlyCollection);
    for (const auto& key : keys) list->addObject(make<CQEForeignKeyInfo>(sessionLink(), tables(), *key).get());
    return list;
  });
}

}  // namespace tv
