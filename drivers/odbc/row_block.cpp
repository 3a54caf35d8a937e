#include "odbc/row_block.h"

#include <algorithm>
#include <istream>
#include <ostream>

namespace tv::odbc {
namespace {

constexpr std::size_t bytesPerBlock = 256 * 1024;
constexpr std::size_t maximumRows = 1000;

constexpr std::uint64_t nullSize = -1;

void write(std::ostream& stream, std::uint64_t number) {
  stream.write(reinterpret_cast<const char*>(&number), sizeof number);
}

std::uint64_t readNumber(std::istream& stream) {
  std::uint64_t number = 0;
  stream.read(reinterpret_cast<char*>(&number), sizeof number);
  return number;
}

}  // namespace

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

const std::string* RowBlock::longValue(std::int64_t number, std::size_t column) const {
  const auto found = longValues_.find({number, column});
  return found == longValues_.end() ? nullptr : &found->second;
}

const std::string& RowBlock::addLongValue(std::int64_t number, std::size_t column, std::string value) {
  sizeOfLongValues_ += value.size();
  return longValues_.emplace(std::pair(number, column), std::move(value)).first->second;
}

void RowBlock::save(std::ostream& stream) const {
  write(stream, static_cast<std::uint64_t>(first_));
  write(stream, count_);
  for (std::int64_t number = first_; number < end(); ++number) {
    for (std::size_t i = 0; i < columns_.size(); ++i) {
      const std::byte* values = row(number);
      if (columns_[i].isNull(values)) {
        write(stream, nullSize);
        continue;
      }
      const std::string_view bytes = columns_[i].isCut(values) ? *longValue(number, i) : columns_[i].cell(values);
      write(stream, bytes.size());
      stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    }
  }
}

void RowBlock::load(std::istream& stream) {
  restart(static_cast<std::int64_t>(readNumber(stream)));
  for (std::uint64_t count = readNumber(stream); count > 0; --count) {
    for (std::size_t i = 0; i < columns_.size(); ++i) {
      const std::uint64_t size = readNumber(stream);
      if (size == nullSize) {
        columns_[i].write(next(), std::nullopt);
        continue;
      }
      std::string bytes(size, '\0');
      stream.read(bytes.data(), static_cast<std::streamsize>(size));
      if (!columns_[i].write(next(), bytes)) addLongValue(end(), i, std::move(bytes));
    }
    add();
  }
}

}  // namespace tv::odbc
