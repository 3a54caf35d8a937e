#pragma once

#include <tvqe/tables.h>

#include "core/collection.h"

namespace tv {

class CQEForeignKeyInfoItems final : public QEObjectCollection<IQEForeignKeyInfoItems, IQEForeignKeyInfo> {
 public:
  explicit CQEForeignKeyInfoItems(SessionLink session)
      : QEObjectCollection(std::move(session), {.readOnlyMembers = true}) {}
};

}  // namespace tv
