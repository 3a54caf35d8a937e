#pragma once

#include "core/cqe_properties.h"
#include "saving/saved_record.h"
#include "session/cqe_session.h"

namespace tv {

// A list of properties, which may be null. When reading, add() gets each one.
template <class Add>
void keepProperties(SavedRecord& record, const PersistTag& list, const CQEProperties* properties, Add add) {
  std::vector<Persistent*> kept;
  for (Persistent* const item : savedItems(properties))
    if (!dynamic_cast<CQEProperty&>(*item).has(QEPropAttribute_DoNotPersist)) kept.push_back(item);
  record.include(kept);
  record.contents(
      {list, tag::property}, kept, [&] { return make<CQEProperty>(SessionLink::weak(&record.session())); }, add);
}

}  // namespace tv
