#include "odbc/stored_values.h"

#include <tvplatform/text.h>

#include <atomic>

#include "odbc/parameter.h"
#include "odbc/statement.h"

namespace tv::odbc {
namespace {

// Several queries may have theirs at the same time.
std::int64_t reserve(std::size_t count) {
  static std::atomic<std::int64_t> next{1};
  return next.fetch_add(static_cast<std::int64_t>(count));
}

}  // namespace

StoredValues::StoredValues(std::shared_ptr<Source> source, std::span<const Owned<DbValue>> values)
    : source_(std::move(source)), first_(reserve(values.size())), end_(first_ + std::ssize(values)) {
  Statement create(source_);
  create.prepare(u"CREATE TABLE IF NOT EXISTS temp.tvdb_odbc_values (id INTEGER PRIMARY KEY, value)");
  create.execute();
  std::int64_t id = first_;
  for (const Owned<DbValue>& value : values) {
    Statement insert(source_);
    insert.prepare(u"INSERT INTO temp.tvdb_odbc_values VALUES (" + toText(id++) + u", ?)");
    Parameter parameter(*source_, *value);
    parameter.bind(insert, 1);
    insert.execute();
  }
}

StoredValues::~StoredValues() {
  try {
    Statement remove(source_);
    remove.prepare(u"DELETE FROM temp.tvdb_odbc_values WHERE id >= " + toText(first_) + u" AND id < " + toText(end_));
    remove.execute();
  } catch (const std::exception&) {  // they have gone with the connection
  }
}

std::u16string StoredValues::reference(std::size_t number) const {
  return u"(SELECT +value FROM temp.tvdb_odbc_values WHERE id = " + toText(first_ + static_cast<std::int64_t>(number)) +
         u")";
}

}  // namespace tv::odbc
