#include "odbc/stored_values.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <atomic>
#include <deque>

#include "odbc/parameter.h"
#include "odbc/statement.h"

namespace tv::odbc {
namespace {

constexpr std::size_t valuesAtOnce = 200;

// The first of `count` unused ids. Several queries may have values in the table at the same time.
std::int64_t reserve(std::size_t count) {
  static std::atomic<std::int64_t> next{1};
  return next.fetch_add(static_cast<std::int64_t>(count));
}

}  // namespace

void StoredValues::makeTable(const std::shared_ptr<Source>& source) {
  Statement create(source);
  create.prepare(u"CREATE TABLE IF NOT EXISTS temp.tvdb_odbc_values (id INTEGER PRIMARY KEY, value)");
  create.execute();
}

StoredValues::StoredValues(std::shared_ptr<Source> source, std::span<const Owned<DbValue>> values)
    : source_(std::move(source)), first_(reserve(values.size())), end_(first_ + std::ssize(values)) {
  std::int64_t id = first_;
  while (!values.empty()) {
    const auto block = values.first(std::min(values.size(), valuesAtOnce));
    values = values.subspan(block.size());
    std::u16string text = u"INSERT INTO temp.tvdb_odbc_values VALUES ";
    Statement insert(source_);
    std::deque<Parameter> parameters;
    for (const Owned<DbValue>& value : block) {
      text += (parameters.empty() ? u"(" : u", (") + toText(id++) + u", ?)";
      parameters.emplace_back(*source_, *value);
    }
    insert.prepare(text);
    SQLUSMALLINT ordinal = 0;
    for (Parameter& parameter : parameters) parameter.bind(insert, ++ordinal);
    insert.execute();
  }
}

StoredValues::~StoredValues() {
  try {
    Statement remove(source_);
    remove.prepare(u"DELETE FROM temp.tvdb_odbc_values WHERE id >= " + toText(first_) + u" AND id < " + toText(end_));
    remove.execute();
  } catch (const std::exception&) {  // the values have gone with the connection
  }
}

// The plus sign takes the column's affinity from the value, so that SQLite compares it as the other operand's type.
std::u16string StoredValues::reference(std::size_t first, std::size_t count) const {
  const std::int64_t id = first_ + static_cast<std::int64_t>(first);
  std::u16string query = u"SELECT +value FROM temp.tvdb_odbc_values WHERE id ";
  if (count == 1) return u"(" + query + u"= " + toText(id) + u")";
  return query + u"BETWEEN " + toText(id) + u" AND " + toText(id + static_cast<std::int64_t>(count) - 1);
}

}  // namespace tv::odbc
