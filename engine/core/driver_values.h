#pragma once

#include <tvplatform/values.h>
#include <tvqe/parameters.h>

#include <optional>

#include "core/session_link.h"
#include "driverkit/values.h"

namespace tv {

// Turns objects that stand for a value, such as fields, into their driver form.
class ValueReferences {
 public:
  virtual ~ValueReferences() = default;
  // False for an object that stands for itself.
  virtual bool toDriverValue(IUnknown* object, Owned<DbValue>& value) const = 0;
};

// A value in any of the engine's forms: a single one, a list, a range object, a parameter, or an object
// that `references` knows. A parameter stands for the value that it has in `parameterValues`, and for
// itself without one. Throws QEException.
Owned<DbValue> RangeValueToDriverValues(const VARIANT& value, const SessionRef& session,
                                        const ValueReferences* references = nullptr,
                                        IQEParameterValues* parameterValues = nullptr);
// Nothing for a value that no driver could take.
std::optional<Owned<DbValue>> toDriverValueIfPossible(const VARIANT& value, const SessionRef& session);

// A range becomes a read-only range object, a list an array; a field and a parameter give their name.
Variant DriverValueToVariant(const DbValue& value, const SessionRef& session);

}  // namespace tv
