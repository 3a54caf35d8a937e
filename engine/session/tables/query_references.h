#pragma once

#include "core/driver_values.h"
#include "session/tables/field_records.h"

namespace tv {

// What stands for a value in a query: its fields.
class QueryReferences final : public ValueReferences {
 public:
  explicit QueryReferences(const TableRecords& tables) : tables_(tables) {}

  bool toDriverValue(IUnknown* object, Owned<DbValue>& value) const override;

 private:
  const TableRecords& tables_;
};

}  // namespace tv
