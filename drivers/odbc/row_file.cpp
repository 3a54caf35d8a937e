/*
 * Appends saved blocks to a temporary file and finds them again by row number, through a list of
 * places kept in memory.
 */
#include "odbc/row_file.h"

#include <tvplatform/files.h>

#include <algorithm>

namespace tv::odbc {
namespace {

void check(bool hasWorked) {
  if (!hasWorked) throw DriverError(queryFailed, u"There is no room to keep rows in a temporary file.");
}

}  // namespace

RowFile::RowFile() : file_(TemporaryFile::create(temporaryDirectory())) { check(file_ != nullptr); }

// The first block that ends behind the row is the only candidate. With blocks of rows 1 to 100 and
// 201 to 300, row 150 leads to the second, which starts too late.
std::vector<RowFile::Place>::const_iterator RowFile::find(std::int64_t number) const {
  const auto place = std::ranges::upper_bound(blocks_, number, {}, &Place::end);
  return place != blocks_.end() && place->first <= number ? place : blocks_.end();
}

void RowFile::add(const RowBlock& block) {
  const std::uint64_t offset = blocks_.empty() ? 0 : blocks_.back().offset + blocks_.back().size;
  std::string bytes = block.save();
  check(file_->write(offset, std::as_writable_bytes(std::span(bytes))));
  blocks_.push_back({block.end(), block.first(), offset, bytes.size()});
}

void RowFile::load(std::int64_t number, RowBlock& block) {
  // find() must succeed here, so contains() has to be asked first.
  const Place& place = *find(number);
  std::string bytes(place.size, '\0');
  check(file_->read(place.offset, std::as_writable_bytes(std::span(bytes))));
  block.load(bytes);
}

}  // namespace tv::odbc
