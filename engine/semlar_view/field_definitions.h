#pragma once

#include <tvqe/repository.h>

#include <string>
#include <unordered_map>

#include "core/parameter_description.h"
#include "semlar_view/repository_calls.h"
#include "session/tables/cqe_table.h"

namespace tv {

// The table that has the fields which row filters need beside those of a query.
inline constexpr std::u16string_view hiddenTableName = u"TavrinHiddenTable";

// Gives an engine table one field for each of the repository's definitions, whose CUID becomes the field's id.
class MetaDataFields {
 public:
  MetaDataFields(RepositoryCalls calls, const ComPtr<CQETable>& table);

  struct Field {
    ComPtr<CQEDatabaseField> field;  // null when the definition can't be read
    bool isNew = false;
  };
  // Throws when the repository fails to tell the id, by which alone it finds the field again.
  Field add(const ComPtr<IFieldDefinition>& definition);

 private:
  const RepositoryCalls calls_;
  const ComPtr<CQETable> table_;
  const bool isHiddenTable_;
  std::unordered_map<std::u16string, ComPtr<CQEDatabaseField>> byId_;
};

// The parameter that stands for one of the repository's. Throws the repository's failures as they come.
ParameterDescription describe(const ComPtr<IParameterFieldDefinition>& definition, const SessionRef& session);

}  // namespace tv
