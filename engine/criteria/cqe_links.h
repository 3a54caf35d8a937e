#pragma once

#include <tvqe/joins.h>

#include "core/collection.h"

namespace tv {

class CQELinks final : public QEObjectCollection<IQELinks, IQELink> {
 public:
  explicit CQELinks(SessionLink session) : QEObjectCollection(std::move(session), {}) {}
};

}  // namespace tv
