#pragma once

#include "core/driver_values.h"
#include "session/tables/field_records.h"

namespace tv {

// The fields that stand for a value in a query.
class FieldReferences final : public ValueReferences {
 public:
  explicit FieldReferences(const TableRecords& tables) : tables_(tables) {}

  bool toDriverValue(IUnknown* object, Owned<DbValue>& value) const override;

 private:
  const TableRecords& tables_;
};

}  // namespace tv
