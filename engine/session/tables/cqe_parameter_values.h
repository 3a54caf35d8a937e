#pragma once

#include <optional>
#include <vector>

#include "core/collection.h"
#include "driverkit/records.h"
#include "session/tables/cqe_parameter_value.h"

namespace tv {

std::u16string nameOfParameter(IQEParameterValue* value);

// Values for parameters. Each is found by its place, by its parameter, or by the parameter's name, which
// those of two tables may share.
class CQEParameterValues final
    : public QEObjectCollectionWithNameLookup<IQEParameterValues, IQEParameterValue, nameOfParameter> {
 public:
  explicit CQEParameterValues(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), {.allowDuplicateNames = true, .keepsNamesakes = true}) {}

  HRESULT GetNthParameter(std::int32_t index, IQEParameter** parameter) override;
  HRESULT Add(IQEParameter* parameter, VARIANT value) override;  // of another type it fails, and leaves none
  HRESULT Remove(VARIANT index) override;
  HRESULT get_Value(VARIANT index, VARIANT* value) override;

  // The index may also be the parameter.
  HRESULT getParameterValue(VARIANT index, IQEParameterValue** value);
  // What the parameter stands for: its default value unless it was given another one.
  Variant valueOf(IQEParameter* parameter) const;
  // A file may hold a value for each of several objects that are one parameter: the last one counts.
  void removeSupersededValues();

 private:
  IQEParameterValue* valueFor(IQEParameter* parameter) const;
};

// What a driver gets: parallel lists, in which only inputs have values.
struct DriverParameterValues {
  std::vector<Owned<DbParameterInfo>> parameters;
  std::vector<std::optional<Owned<DbValue>>> values;

  std::uint32_t count() const { return static_cast<std::uint32_t>(parameters.size()); }
};
// No collection gives empty lists.
DriverParameterValues ParameterValuesToDriver(IQEParameterValues* values, const SessionRef& session);

// The values in one: empty for none, the object itself for one, an array of objects for more.
Variant ParameterValuesToVariant(IQEParameterValues* values);
// The same of the default values of a table's parameters.
Variant MakeParameterValues(IQETable* table, const SessionLink& session);

}  // namespace tv
