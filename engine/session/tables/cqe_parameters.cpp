#include "session/tables/cqe_parameters.h"

namespace tv {

ComPtr<CQEParameter> CQEParameters::makeParameter(ParameterDescription description, IQETable* table) {
  if (table_) table = table_;
  auto* const tableNode = engineObjectPointer<QEConnectedObject>(table);
  if (table && !tableNode) throw QEException(report(E_INVALIDARG));  // only the engine's own can be watched
  auto parameter = make<CQEParameter>(sessionLink(), std::move(description), table);
  if (table && !settings_.owner) tableNode->addChild(parameter.get());  // and so it keeps the table
  addObject(parameter.get());
  return parameter;
}

HRESULT CQEParameters::MakeParameterWithId(IQETable* table, BSTR id, BSTR name, BSTR description,
                                           QEParameterDirectionEnum direction, QEValueTypeEnum type, std::int32_t size,
                                           std::int32_t attributes, VARIANT_BOOL isNullable,
                                           VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges,
                                           VARIANT defaultValue, IQEParameter** parameter) {
  return answer(parameter, [&] {
    ParameterDescription made{
        .id = std::u16string(view(id)),
        .name = std::u16string(view(name)),
        .description = std::u16string(view(description)),
        .direction = direction,
        .type = type,
        .size = size,
        .attributes = attributes,
        .isNullable = isNullable != VARIANT_FALSE,
        .allowsMultipleValues = allowsMultipleValues != VARIANT_FALSE,
        .allowsRanges = allowsRanges != VARIANT_FALSE,
        .defaultValue = copyDefaultValue(defaultValue, session()),
    };
    const auto added = makeParameter(std::move(made), table);
    added->put_IsOffline(VARIANT_TRUE);
    return added;
  });
}

}  // namespace tv
