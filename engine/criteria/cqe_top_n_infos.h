#pragma once

#include <tvqe/query.h>

#include "core/collection.h"

namespace tv {

class CQETopNInfos final : public QEObjectCollection<IQETopNInfos, IQETopNInfo> {
 public:
  explicit CQETopNInfos(SessionLink session) : QEObjectCollection(std::move(session), {}) {}
};

}  // namespace tv
