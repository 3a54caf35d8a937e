#pragma once

#include <tvqe/connection.h>

#include "core/collection.h"

namespace tv {

class CQEConnections final : public QEObjectCollection<IQEConnections, IQEConnection> {
 public:
  explicit CQEConnections(SessionLink session) : QEObjectCollection(std::move(session), {}) {}
};

}  // namespace tv
