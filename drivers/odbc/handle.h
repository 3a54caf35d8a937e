/*
 * Owns an ODBC handle, which is freed once, by its last holder; handles allocated under a parent
 * must be destroyed before it.
 */
#pragma once

#include <new>
#include <utility>

#include "odbc/odbc_api.h"

namespace tv::odbc {

// A handle of the driver manager.
class Handle {
 public:
  Handle() = default;
  Handle(SQLSMALLINT type, SQLHANDLE parent) : type_(type) {
    if (!SQL_SUCCEEDED(SQLAllocHandle(type, parent, &handle_)) || !handle_) throw std::bad_alloc();
  }
  Handle(Handle&& other) noexcept : type_(other.type_), handle_(std::exchange(other.handle_, nullptr)) {}
  // Swapping leaves the old handle with `other`, whose destructor frees it, and makes assignment
  // to itself harmless.
  Handle& operator=(Handle&& other) noexcept {
    std::swap(type_, other.type_);
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Handle() {
    if (handle_) SQLFreeHandle(type_, handle_);
  }

  SQLHANDLE get() const { return handle_; }

 private:
  SQLSMALLINT type_ = 0;
  SQLHANDLE handle_ = nullptr;
};

}  // namespace tv::odbc
