/*
 * Stores consecutive rows in one buffer of fixed-width cells, with a map beside it for values too
 * long for their cells. Writers fill next() and then call add(), which makes the row part of the
 * block. save() and load() turn a block into bytes and back, so that RowFile can keep it on disk.
 * The columns are only referred to, so they must outlive the block, and there has to be at least
 * one.
 */
#include "odbc/row_block.h"

#include <algorithm>
#include <cstring>

namespace tv::odbc {
namespace {

constexpr std::size_t bytesPerBlock = 256 * 1024;
constexpr std::size_t maximumRows = 1000;

// No real length reaches this, so a null stays distinct from an empty value, whose size is 0.
constexpr std::uint64_t nullSize = -1;

void write(std::string& bytes, std::uint64_t number) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

std::string_view take(std::string_view& bytes, std::size_t size) {
  const std::string_view taken = bytes.substr(0, size);
  bytes.remove_prefix(size);
  return taken;
}
std::uint64_t takeNumber(std::string_view& bytes) {
  std::uint64_t number = 0;
  std::memcpy(&number, take(bytes, sizeof number).data(), sizeof number);
  return number;
}

}  // namespace

// Rows of 1024 bytes give 256 to a block, and a row wider than 256 KB still gets a block for
// itself.
RowBlock::RowBlock(std::span<const Column> columns)
    : columns_(columns),
      rowSize_(columns.back().end()),
      capacity_(std::clamp<std::size_t>(bytesPerBlock / rowSize_, 1, maximumRows)),
      rows_(std::make_unique_for_overwrite<std::byte[]>((1 + capacity_) * rowSize_)) {}

void RowBlock::restart(std::int64_t first) {
  first_ = first;
  count_ = 0;
  longValues_.clear();
  sizeOfLongValues_ = 0;
}

// There must be a row from `number` on, or the division is by zero.
std::int64_t RowBlock::bytesPerRow(std::int64_t number) const {
  constexpr std::size_t besideValue = 48;
  const std::int64_t count = end() - number;
  std::size_t bytes = 0;
  for (; number < end(); ++number)
    for (const Column& column : columns_) bytes += besideValue + column.size(row(number));
  return static_cast<std::int64_t>(bytes) / count;
}

const std::string* RowBlock::longValue(std::int64_t number, std::size_t column) const {
  const auto found = longValues_.find({number, column});
  return found == longValues_.end() ? nullptr : &found->second;
}

// The reference stays valid while other values are added, until restart().
const std::string& RowBlock::addLongValue(std::int64_t number, std::size_t column, std::string value) {
  sizeOfLongValues_ += value.size();
  return longValues_.emplace(std::pair(number, column), std::move(value)).first->second;
}

// Each cut cell must have its long value by now; Rows reads them first.
std::string RowBlock::save() const {
  std::string saved;
  write(saved, static_cast<std::uint64_t>(first_));
  write(saved, count_);
  for (std::int64_t number = first_; number < end(); ++number) {
    for (std::size_t i = 0; i < columns_.size(); ++i) {
      const std::byte* values = row(number);
      if (columns_[i].isNull(values)) {
        write(saved, nullSize);
        continue;
      }
      const std::string_view bytes = columns_[i].isCut(values) ? *longValue(number, i) : columns_[i].cell(values);
      write(saved, bytes.size());
      saved += bytes;
    }
  }
  return saved;
}

void RowBlock::load(std::string_view saved) {
  restart(static_cast<std::int64_t>(takeNumber(saved)));
  for (std::uint64_t count = takeNumber(saved); count > 0; --count) {
    for (std::size_t i = 0; i < columns_.size(); ++i) {
      const std::uint64_t size = takeNumber(saved);
      if (size == nullSize) {
        columns_[i].write(next(), std::nullopt);
        continue;
      }
      const std::string_view bytes = take(saved, size);
      // The row isn't added yet, so end() is its number.
      if (!columns_[i].write(next(), bytes)) addLongValue(end(), i, std::string(bytes));
    }
    add();
  }
}

}  // namespace tv::odbc
