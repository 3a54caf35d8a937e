#include "session/tables/cqe_database_field.h"

#include "core/getters.h"

namespace tv {

namespace {

// A column that keeps its id and type is the same one under another name.
QEChangeTypeEnum changeBetween(const FieldDescription& old, const FieldDescription& current) {
  const bool isRedescribed = old.name != current.name || old.description != current.description;
  const bool hasSameIdentity = old.id == current.id && old.type == current.type;
  if (!hasSameIdentity || (isRedescribed && old.id.empty())) return QEChange_Modified;
  if (old.size != current.size && current.type == QEStringValue) return QEChange_Modified;
  if (isRedescribed || old.size != current.size || old.attributes != current.attributes ||
      old.precision != current.precision)
    return QEChanged_MinimallyModified;
  return QEChange_None;
}

}  // namespace

HRESULT CQEDatabaseField::get_IsConstant(VARIANT_BOOL* isConstant) {
  return isConstant ? table_.get_IsFlat(isConstant) : report(E_POINTER);
}

HRESULT CQEDatabaseField::Update(IQEDatabaseField* field, QEChangeTypeEnum* change) {
  if (!field || !change) return report(E_POINTER);
  return method([&] {
    FieldDescription current = describe(field);
    current.canBeProcessedOnServer = description_.canBeProcessedOnServer;
    *change = changeBetween(description_, current);
    description_ = std::move(current);
    isOffline_ = false;
  });
}

}  // namespace tv
