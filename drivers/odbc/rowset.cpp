/*
 * Presents the result of an executed statement to the engine: it finds columns by number or name,
 * moves between rows and converts the current row's values. The constructor settles the columns
 * and creates the rows over them. After that, readRecord() makes a row current, and the value
 * methods read it through currentValue(), which throws if the last move reached no row. Column
 * handles and row numbers count from 1, which leaves 0 for "no such field" and for the place
 * before the first row.
 */
#include "odbc/rowset.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace tv::odbc {

Rowset::Rowset(std::shared_ptr<Statement> statement, const Options& options)
    : values_(options.values),
      statement_(std::move(statement)),
      columns_(options.columns.empty() ? columnsOf(*statement_, options.types) : options.columns),
      scrolls_(options.scrolls),
      maximum_(options.maximumRecords ? options.maximumRecords : std::numeric_limits<std::int64_t>::max()) {
  if (columns_.empty()) return;
  fieldCount_ = columns_.size() - options.untyped.size();
  // Rows refers to `columns_` instead of copying it, so it sees the types that learnTypes() sets
  // afterwards.
  rows_.emplace(statement_, columns_, maximum_);
  learnTypes(options.untyped);
  rows_->keepAll(scrolls_);
}

// Gives each untyped column the type that its values have in the first `rowsThatTell` rows.
void Rowset::learnTypes(std::span<const std::size_t> untyped) {
  constexpr std::int64_t rowsThatTell = 1000;
  // The results of SQLite's typeof(). A column with values of several types gets the one that comes last here.
  constexpr std::pair<std::string_view, SQLSMALLINT> types[] = {{"null", SQL_VARCHAR},
                                                                {"integer", SQL_BIGINT},
                                                                {"real", SQL_DOUBLE},
                                                                {"blob", SQL_VARBINARY},
                                                                {"text", SQL_VARCHAR}};
  if (untyped.empty()) return;
  // Up to 1000 rows are read here before the engine asks for row 1, so they have to stay
  // reachable.
  rows_->keepAll(true);
  std::vector<std::size_t> found(untyped.size());
  for (std::int64_t row = 1; row <= rowsThatTell && rows_->goTo(row); ++row) {
    for (std::size_t i = 0; i < untyped.size(); ++i) {
      const auto type = std::ranges::find(types, rows_->value(fieldCount_ + i), [](const auto& t) { return t.first; });
      // The higher index wins: integer (1) and text (4) in one column give SQL_VARCHAR, integer
      // and real (2) give SQL_DOUBLE. A column with nothing but nulls stays at 0, which is
      // SQL_VARCHAR too.
      if (type != std::end(types)) found[i] = std::max<std::size_t>(found[i], type - types);
    }
  }
  for (std::size_t i = 0; i < untyped.size(); ++i) columns_[untyped[i]].setType(types[found[i]].second);
}

std::vector<Owned<DbFieldInfo>> Rowset::fetchRowsetFields() {
  std::vector<Owned<DbFieldInfo>> result;
  for (const Column& column : fields()) result.push_back(column.describe());
  return result;
}

DbHandle Rowset::bindToField(const DbBindInfo& field) {
  // An ordinal of 0 wraps to a huge number and fails this test.
  if (field.bindType == DbBindType_ByOrdinal && field.fieldOrdinal - 1 < fieldCount_) return field.fieldOrdinal;
  std::u16string name(textOf(field.fieldName));
  // `others` goes down only at a matching name. With columns Amount, Tax, Amount and an occurrence
  // of 1, the first match lowers it to 0 and the second one returns 3.
  const auto find = [&](std::uint32_t others, bool isExact) -> DbHandle {
    for (std::size_t i = 0; field.bindType == DbBindType_ByName && i < fieldCount_; ++i) {
      const std::u16string& own = columns_[i].name();
      if ((isExact ? own == name : equalNoCase(own, name)) && others-- == 0) return i + 1;
    }
    return 0;
  };
  for (const bool isExact : {true, false})
    if (const DbHandle found = find(field.occurrence, isExact)) return found;
  // The engine took "Amount(2)" for a repeated Amount, but a column may have just that name.
  if (field.occurrence) name += u'(' + toText(std::int64_t{field.occurrence}) + u')';
  // `find` holds `name` by reference, so it now looks for the extended name.
  if (const DbHandle found = find(0, true)) return found;
  throw DriverError(noSuchField, u"The result has no field " + name + u".");
}

DbErr Rowset::readRecord(std::uint32_t direction, DbHandle bookmark, bool) {
  if (statement_->isCanceled()) throw DriverError(canceled, u"The query was canceled.");
  if (!rows_) return DbErr_NoMoreRecords;
  std::int64_t number = 0;
  switch (direction) {
    case DbRead_First:
      number = 1;
      break;
    case DbRead_Next:
      number = position_ + 1;
      break;
    case DbRead_Previous:
      number = position_ - 1;
      break;
    case DbRead_Last:
      break;
    case DbRead_Bookmark:
      number = static_cast<std::int64_t>(bookmark);
      break;
    default:
      throw DriverError(DbErr_InvalidArgument, u"There is no such direction to read in.");
  }
  const bool canGo = scrolls_ || direction == DbRead_Next || (direction == DbRead_First && !rows_->isGone(1));
  // A refused move leaves the current row readable, since nothing has been changed yet.
  if (!canGo) return DbErr_CannotGoBack;
  hasRow_ = false;  // also when the source fails
  if (direction == DbRead_Last) number = rows_->count();
  hasRow_ = number > 0 && rows_->goTo(number);
  // With 5 rows, a step on from the last one leaves 6 here, however often it is repeated, so a
  // single step back reaches row 5 again. A step back from row 1 leaves 0, and the next step on
  // reaches row 1.
  position_ = hasRow_ ? number : number > 0 ? rows_->count() + 1 : 0;
  return hasRow_ ? DbErr_NoError : DbErr_NoMoreRecords;
}

std::optional<std::string_view> Rowset::currentValue(DbHandle binding) {
  // The extra type columns lie behind `fieldCount_` and are refused, as is a binding of 0, which
  // wraps.
  if (binding - 1 >= fieldCount_ || !hasRow_) {
    throw DriverError(DbErr_InvalidArgument, u"There is no current record or no such field.");
  }
  return rows_->value(binding - 1);
}

void Rowset::readColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t, VARIANT& value) {
  if (const auto bytes = currentValue(binding)) columns_[binding - 1].convert(*bytes, type, value);
}

Owned<DbFieldInfo> Rowset::describeField(DbHandle binding) { return columns_.at(binding - 1).describe(); }

bool Rowset::writeColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t, FieldBuffer& buffer) {
  const auto bytes = currentValue(binding);
  return bytes && columns_[binding - 1].write(*bytes, type, buffer);
}

DbHandle Rowset::getBookmark() {
  if (!scrolls_) return DriverRowset::getBookmark();
  return static_cast<DbHandle>(position_);
}

std::uint32_t Rowset::getNRecords() {
  if (rows_ && (scrolls_ || rows_->hasReadAll())) {
    // Counting may make another row current. Until the old one is reached again `hasRow_` stays
    // false, so a failure in between leaves no row to read from.
    const bool hadRow = std::exchange(hasRow_, false);
    const std::int64_t count = rows_->count();
    hasRow_ = hadRow && rows_->goTo(position_);
    return static_cast<std::uint32_t>(count);
  }
  if (statement_->portion().wantedRows) return DriverRowset::getNRecords();
  SQLLEN count = 0;
  statement_->call(SQLRowCount, &count);
  if (count <= 0) return DriverRowset::getNRecords();
  return static_cast<std::uint32_t>(std::min<std::int64_t>(count, maximum_));
}

}  // namespace tv::odbc
