#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "odbc/column.h"

namespace tv::odbc {

// Rows of a result that follow each other, numbered from 1. Values that are longer than their cells are kept apart, as
// long values.
class RowBlock {
 public:
  explicit RowBlock(std::span<const Column> columns);

  std::int64_t first() const { return first_; }
  std::int64_t end() const { return first_ + static_cast<std::int64_t>(count_); }
  bool contains(std::int64_t number) const { return number >= first_ && number < end(); }
  std::size_t rowSize() const { return rowSize_; }
  std::size_t room() const { return capacity_ - count_; }
  bool isFull() const { return count_ == capacity_ || sizeOfLongValues_ > mostLongValueBytes; }

  void restart(std::int64_t first);
  // Holds no row. SQLite's driver, when it reads a value again, writes the length to the bound row, too.
  std::byte* spareRow() { return rows_.get(); }
  // Where the next row is to be written, before it is added.
  std::byte* next() { return rows_.get() + (1 + count_) * rowSize_; }
  void add(std::size_t count = 1) { count_ += count; }

  const std::byte* row(std::int64_t number) const {
    return rows_.get() + static_cast<std::size_t>(1 + number - first_) * rowSize_;
  }
  // How much memory a driver needs for one of the rows from `number` on, if it keeps each value by itself.
  std::int64_t bytesPerRow(std::int64_t number) const;
  const std::string* longValue(std::int64_t number, std::size_t column) const;
  const std::string& addLongValue(std::int64_t number, std::size_t column, std::string value);

  // The block as bytes for a file, without the unused room of its cells.
  std::string save() const;
  void load(std::string_view saved);

 private:
  static constexpr std::size_t mostLongValueBytes = 1024 * 1024;  // beyond which a block is full

  const std::span<const Column> columns_;
  const std::size_t rowSize_;
  const std::size_t capacity_;
  const std::unique_ptr<std::byte[]> rows_;
  std::int64_t first_ = 1;
  std::size_t count_ = 0;
  std::map<std::pair<std::int64_t, std::size_t>, std::string> longValues_;
  std::size_t sizeOfLongValues_ = 0;
};

}  // namespace tv::odbc
