#include <tvplatform/text.h>

#include <algorithm>

#include "core/connection_properties.h"
#include "core/getters.h"
#include "core/messages.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_table.h"
#include "session/tables/cqe_tables.h"

namespace tv {

HRESULT CQEConnection::CreateExpressionField(BSTR text, BSTR name, QEValueTypeEnum type, std::int32_t size,
                                             std::int32_t attributes, std::int32_t precision,
                                             IQEExpressionField** field) {
  if (!field) return report(E_POINTER);
  *field = nullptr;
  if (view(text).empty()) return report(E_INVALIDARG);
  return method([&] {
    // Only an open connection could ask its server for the type. For an offline one that may wait.
    if (!isOffline_ && !isOpenNow() && (type == QEUnknownValue || size == 0))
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

HRESULT CQEConnection::get_ExpressionFields(IQEFields** fields) {
  return answer(fields, [&] {
    const auto list = make<CQEFields>(sessionLink(), readOnlyCollection);
    for (CQEExpressionField* field : expressionFields_) list->addObject(field);
    return list;
  });
}

}  // namespace tv
