#pragma once

#include <memory>
#include <utility>

#include "driver/db_dll.h"

namespace tv {

// A rowset that a driver has open, and closes with this object.
class RowsetHandle {
 public:
  RowsetHandle() = default;
  RowsetHandle(std::shared_ptr<DbDll> dbDll, DbHandle handle) : dbDll_(std::move(dbDll)), handle_(handle) {}
  RowsetHandle(RowsetHandle&& other) noexcept
      : dbDll_(std::move(other.dbDll_)), handle_(std::exchange(other.handle_, 0)) {}
  ~RowsetHandle() { close(); }
  RowsetHandle& operator=(RowsetHandle other) noexcept {
    std::swap(dbDll_, other.dbDll_);
    std::swap(handle_, other.handle_);
    return *this;
  }

  DbHandle get() const { return handle_; }
  explicit operator bool() const { return handle_ != 0; }
  void forget() { handle_ = 0; }  // the driver has closed it already
  DbErr close(Owned<DbErrorInfo>* error = nullptr) {
    return handle_ ? dbDll_->DbCloseRowset(std::exchange(handle_, 0), error) : DbErr_NoError;
  }

 private:
  std::shared_ptr<DbDll> dbDll_;
  DbHandle handle_ = 0;
};

}  // namespace tv
