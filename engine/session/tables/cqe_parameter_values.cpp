#include "session/tables/cqe_parameter_values.h"

#include <tvqe/tables.h>

#include <set>
#include <utility>

#include "core/driver_values.h"
#include "core/getters.h"
#include "core/parameter_description.h"
#include "session/tables/cqe_parameter.h"

namespace tv {

namespace {

ComPtr<IQEParameter> parameterOf(IQEParameterValue* value) { return ask(value, &IQEParameterValue::get_Parameter); }

Variant toVariant(const std::vector<ComPtr<IQEParameterValue>>& values) {
  std::vector<IUnknown*> objects;
  for (const auto& value : values) objects.push_back(value.get());
  if (objects.empty()) return {};
  return objects.size() == 1 ? Variant(objects.front()) : Variant(InterfaceVectorToSafeArray(objects), VT_UNKNOWN);
}

}  // namespace

std::u16string nameOfParameter(IQEParameterValue* value) {
  return ask(parameterOf(value).get(), &IQEParameter::get_Name);
}

IQEParameterValue* CQEParameterValues::valueFor(IQEParameter* parameter) const {
  const auto* const own = engineObjectPointer<CQEParameter>(parameter);
  for (std::size_t i = 0; i < size(); ++i) {
    const auto present = parameterOf(item(i));
    const auto* const ownPresent = engineObjectPointer<CQEParameter>(present.get());
    if (own && ownPresent ? own->isSameAs(*ownPresent) : isSameObject(present.get(), parameter)) return item(i);
  }
  return nullptr;
}

HRESULT CQEParameterValues::GetNthParameter(std::int32_t index, IQEParameter** parameter) {
  ComPtr<IQEParameterValue> value;
  const HRESULT result = get_Item(Variant(index), value.put());
  return FAILED(result) ? result : value->get_Parameter(parameter);
}

HRESULT CQEParameterValues::Add(IQEParameter* parameter, VARIANT value) {
  if (!parameter) return report(E_POINTER);
  if (IQEParameterValue* const present = valueFor(parameter)) return present->put_Value(value);
  return method([&] {
    const auto added = make<CQEParameterValue>(sessionLink(), parameter);
    addObject(added.get());
    return added->put_Value(value);
  });
}

HRESULT CQEParameterValues::Remove(VARIANT index) {
  const auto parameter = query<IQEParameter>(VariantGetInterface(index));
  if (!parameter) return QEObjectCollectionWithNameLookup::Remove(index);
  IQEParameterValue* const value = valueFor(parameter.get());
  return value ? removeObject(value) : report(DISP_E_BADINDEX);
}

HRESULT CQEParameterValues::getParameterValue(VARIANT index, IQEParameterValue** value) {
  if (!value) return report(E_POINTER);
  *value = nullptr;
  const auto parameter = query<IQEParameter>(VariantGetInterface(index));
  if (!parameter) return get_Item(index, value);
  const ComPtr<IQEParameterValue> found(valueFor(parameter.get()));
  return found ? assignOut(value, found) : report(DISP_E_BADINDEX);
}

Variant CQEParameterValues::valueOf(IQEParameter* parameter) const {
  IQEParameterValue* const given = valueFor(parameter);
  return given ? ask(given, &IQEParameterValue::get_Value) : ask(parameter, &IQEParameter::get_DefaultValue);
}

void CQEParameterValues::removeSupersededValues() {
  std::set<std::pair<std::u16string, std::u16string>> later;  // by scope and name
  for (std::size_t i = size(); i-- > 0;) {
    const auto parameter = engineObject<CQEParameter>(parameterOf(item(i)).get());
    if (!parameter) continue;
    std::u16string scope = parameter->scope();
    if (!scope.empty() && !later.emplace(std::move(scope), parameter->description().name).second) removeObjectAt(i);
  }
}

HRESULT CQEParameterValues::get_Value(VARIANT index, VARIANT* value) {
  if (!value) return report(E_POINTER);
  ComPtr<IQEParameterValue> found;
  const HRESULT result = getParameterValue(index, found.put());
  return FAILED(result) ? result : found->get_Value(value);
}

DriverParameterValues ParameterValuesToDriver(IQEParameterValues* values, const SessionRef& session) {
  DriverParameterValues records;
  if (!values) return records;
  for (const auto& item : itemsOf<IQEParameterValue>(values)) {
    ComPtr<IQEParameter> parameter;
    ThrowIfFailed(item->get_Parameter(parameter.put()));
    if (!parameter) throw QEException(ReportError(session, E_UNEXPECTED));
    records.parameters.push_back(ParameterToDbParameterInfo(parameter.get(), session));

    auto& record = records.values.emplace_back();
    const std::uint32_t direction = records.parameters.back()->direction;
    if (direction != QEInputParameter && direction != QEInputOutputParameter) continue;
    Variant value;
    if (SUCCEEDED(item->get_Value(&value))) record = toDriverValueIfPossible(value, session);
  }
  return records;
}

Variant ParameterValuesToVariant(IQEParameterValues* values) { return toVariant(itemsOf<IQEParameterValue>(values)); }

Variant MakeParameterValues(IQETable* table, const SessionLink& session) {
  if (!table) throw QEException(ReportError(session.lock(), E_POINTER));
  ComPtr<IQEParameters> parameters;
  ThrowIfFailed(table->get_Parameters(parameters.put()));
  std::vector<ComPtr<IQEParameterValue>> values;
  for (const auto& parameter : itemsOf<IQEParameter>(parameters.get())) {
    const Variant value = ask(parameter.get(), &IQEParameter::get_DefaultValue);
    values.emplace_back(make<CQEParameterValue>(session, parameter.get(), value));
  }
  return toVariant(values);
}

}  // namespace tv
