#pragma once

#include <tvqe/driver_api.h>

#include <new>

#include "core/logging.h"

namespace tv {

// The status that a function answers, or that stands for what it throws.
template <class Function>
DbErr statusOf(const Function& function) noexcept {
  try {
    return function();
  } catch (const std::bad_alloc&) {
    return DbErr_OutOfMemory;
  } catch (...) {
    TV_ASSERT(false);
    return DbErr_Unexpected;
  }
}

}  // namespace tv
