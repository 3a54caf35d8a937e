#pragma once

#include <tvplatform/values.h>

#include "core/session_link.h"
#include "driverkit/values.h"

namespace tv {

// Turns objects that stand for a value, such as fields and parameters, into their driver form.
class ValueReferences {
 public:
  virtual ~ValueReferences() = default;
  // False for an object that stands for itself.
  virtual bool toDriverValue(IUnknown* object, Owned<DbValue>& value) const = 0;
};

// A value in any of the engine's forms: a single one, a list, a range object, or an object that
// `references` knows. Throws QEException.
Owned<DbValue> RangeValueToDriverValues(const VARIANT& value, const SessionRef& session,
                                        const ValueReferences* references = nullptr);

// A range becomes a read-only range object, a list an array; a field and a parameter give their name.
Variant DriverValueToVariant(const DbValue& value, const SessionRef& session);

// Empty for a list or an object. Throws QEException for a value that has no text.
std::u16string VariantToString(const VARIANT& value);

}  // namespace tv
