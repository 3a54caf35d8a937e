#include <algorithm>

#include "core/cqe_range_value.h"
#include "core/object_list.h"
#include "core/report_objects.h"
#include "semlar_view/field_definitions.h"
#include "semlar_view/hidden_fields.h"
#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_capabilities.h"
#include "semlar_view/view_fields.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {

// ---- What it can do ----

void SemlarViewSource::addCapabilities(CQEProperties& properties) {
  if (infoId().empty()) return;  // nothing is known of a view that the connection has lost
  prepare();
  addViewCapabilities(properties, {.connections = itemsOf<IQEConnection>(dataConnections_.all().get())});
}

void SemlarViewSource::updateCapabilities(CQEProperties& properties) {
  if (session().runtimeLocation() != QERuntimeLocation_Client) addCapabilities(properties);
}

void SemlarViewSource::checkAvailability(QEDataSourceAvailabilityEnum& dll, QEDataSourceAvailabilityEnum& server) {
  if (view_) dll = server = QEDataSourceAvailable;
}

// ---- Parameters ----

namespace {

RepositoryRangeBound boundOf(const RangeEnd& end) {
  return end.isInclusive ? RepositoryRangeBound_Inclusive : RepositoryRangeBound_Exclusive;
}

ComPtr<IParameterValueCollection> toRepositoryValues(const Variant& value, std::int32_t kind) {
  auto values = createReportObject<IParameterValueCollection>();
  const auto range = query<IQERangeValue>(VariantGetInterface(value));
  if (range && kind != ParameterValueKind_Discrete) {
    const RangeEnd start = startOf(range.get());
    const RangeEnd end = endOf(range.get());
    ThrowIfFailed(values->AddRange(start.value, boundOf(start), end.value, boundOf(end)));
  } else if (kind == ParameterValueKind_Discrete || kind == ParameterValueKind_Both) {
    const auto discrete = createReportObject<IDiscreteParameterValue>();
    ThrowIfFailed(discrete->put_Value(value));
    ThrowIfFailed(values->Add(Variant(discrete.get())));
  }
  return values;
}

}  // namespace

void SemlarViewSource::setConnectionParameterValues(IQEParameterValues* values) {
  if (!values) return;
  parameterInputs_.clear();
  parameterUser_.reset();
  for (const auto& value : itemsOf<IQEParameterValue>(values))
    parameterInputs_.push_back({nameOfParameter(value.get()), ask(value.get(), &IQEParameterValue::get_Value)});

  if (view_) openView();
  const RepositoryScope scope = this->scope();
  getMetaDataSession();  // says what is wrong with the logon
  passParameterValues(calls());
}

void SemlarViewSource::passParameterValues(const RepositoryCalls& calls) {
  // What the host typed for one user isn't for the next.
  const auto user = dataConnections_.currentUser(calls);
  if (parameterUser_ && parameterUser_ != user) return parameterInputs_.clear();
  parameterUser_ = user;
  if (!view_) throw QEException(connection_.report(E_FAIL));
  ComPtr<IRepositoryCollection<>> fields;
  calls.check(getViewMetaData()->GetParameterFields(currentRepositoryUser, 1, nullptr, fields.put()));
  if (!fields) return;
  dataConnections_.withdrawRefusedValues(calls);  // later, the host's values would go with them
  dataConnections_.parameterValuesChanged();
  for (const auto& field : calls.items(fields)) {
    const auto parameter = query<IParameterFieldDefinition>(field);
    if (!parameter) continue;
    const auto nameOf = [](const ParameterInput& input) { return ObjectList::normalizedName(input.name); };
    const auto name = ObjectList::normalizedName(calls.get(parameter, &IFieldDefinition::get_Name));
    const auto input = std::ranges::find(parameterInputs_, name, nameOf);
    if (input == parameterInputs_.end()) continue;
    const auto kind = calls.get(parameter, &IParameterFieldDefinition::get_ValueKind);
    calls.check(parameter->put_CurrentValues(toRepositoryValues(input->value, kind).get()));
  }
}

std::optional<ComPtr<IQEParameters>> SemlarViewSource::usedParameters(std::int32_t userId, IQEFields* usedFields) {
  if (!usedFields) return nullptr;
  if (view_) openView();
  const RepositoryScope scope = this->scope();
  const RepositoryCalls calls = this->calls();
  const auto definitions = definitionsOf(session(), itemsOf<IQEField>(usedFields));
  ComPtr<IRepositoryCollection<>> fields;
  calls.check(getViewMetaData()->GetParameterFields(userId, 1, definitions.get(), fields.put()));
  if (!fields) return nullptr;
  const auto parameters = make<CQEParameters>(connection_.sessionLink(), &connection_);
  for (const auto& field : calls.items(fields))
    if (const auto definition = query<IParameterFieldDefinition>(field))
      parameters->makeParameter(describe(definition, connection_.session()));
  return parameters;
}

ComPtr<IQEFields> SemlarViewSource::hiddenFields(IQEFields* usedFields) {
  if (!usedFields) return nullptr;
  const auto fields = itemsOf<IQEField>(usedFields);
  return findHiddenFields(*this, {.used = fields, .delivered = fields});
}

}  // namespace tv
