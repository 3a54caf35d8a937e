#include "odbc/row_file.h"

#include <stdlib.h>
#include <tvplatform/files.h>
#include <tvplatform/text.h>
#include <unistd.h>

#include <algorithm>

namespace tv::odbc {
namespace {

void check(const std::ios& file) {
  if (!file) throw DriverError(queryFailed, u"There is no room to keep rows in a temporary file.");
}

}  // namespace

RowFile::RowFile() {
  std::string path = toUtf8(temporaryDirectory()) + "/tvdb_odbc_XXXXXX";
  const int descriptor = mkstemp(path.data());  // which nobody else may read
  file_.open(path, std::ios::in | std::ios::out | std::ios::binary);
  close(descriptor);
  unlink(path.c_str());
  check(file_);
}

std::vector<RowFile::Place>::const_iterator RowFile::find(std::int64_t number) const {
  const auto place = std::ranges::upper_bound(blocks_, number, {}, &Place::end);
  return place != blocks_.end() && place->first <= number ? place : blocks_.end();
}

void RowFile::add(const RowBlock& block) {
  file_.seekp(0, std::ios::end);
  const std::streamoff offset = file_.tellp();
  block.save(file_);
  check(file_.flush());
  blocks_.push_back({block.end(), block.first(), offset});
}

void RowFile::load(std::int64_t number, RowBlock& block) {
  file_.clear();
  file_.seekg(find(number)->offset);
  block.load(file_);
  check(file_);
}

}  // namespace tv::odbc
