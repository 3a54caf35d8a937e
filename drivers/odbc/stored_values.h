#pragma once

#include <memory>
#include <span>
#include <string>

#include "driverkit/records.h"
#include "odbc/source.h"

namespace tv::odbc {

// SQLite's driver reads all rows of a statement with parameters at once. So the values are inserted, as parameters,
// into a temporary table, and the query refers to them there: its rows then come one by one.
class StoredValues {
 public:
  // Called at logon; a connection from the driver manager's pool has the table already. Making it later would end outer
  // joins that are being read.
  static void makeTable(const std::shared_ptr<Source>& source);

  StoredValues(std::shared_ptr<Source> source, std::span<const Owned<DbValue>> values);
  ~StoredValues();
  StoredValues(const StoredValues&) = delete;
  StoredValues& operator=(const StoredValues&) = delete;

  // What stands for a value in a statement, by its number from 0, or for several behind IN.
  std::u16string reference(std::size_t first, std::size_t count) const;

 private:
  const std::shared_ptr<Source> source_;
  const std::int64_t first_;
  const std::int64_t end_;
};

}  // namespace tv::odbc
