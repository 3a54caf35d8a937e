// Queries made at random, whose rows are compared with a plain evaluation.

#include <tvplatform/text.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "driverkit/dates.h"
#include "drivers/plain_evaluation.h"
#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

// Draws random queries, has the source run them, and compares the rows with those that evaluate()
// finds in memory. GeneratedQueries::fillTable() writes each row twice, as an INSERT and as cells
// of a MemoryTable, so both sides start from the same data. GeneratedQuery then builds a whole
// definition in its constructor: tables, joins, criteria, fields or groups, sorting. The test
// passes that definition to evaluate() and, through rowsOf(), to the driver. A single generator
// with a fixed seed feeds tables and queries alike, so adding or dropping a draw changes what
// comes after it.
constexpr std::uint32_t tablesQuery = 2;

// Positions in this list tell the kind of a column all through the tests: the same index picks
// from types, from a row's Cells and in anyValue(). A keyword and a name with a blank are among
// them, so a command that leaves out the quotes fails.
const std::vector<std::u16string> columns = {u"n", u"group", u"the day", u"time"};
// SQL's LIKE takes % and _ for wildcards. If the _ of a_b got there unescaped, a%b and a!b would
// match as well.
const std::vector<std::u16string> someTexts = {u"", u"a", u"ab", u"a%b", u"a_b", u"a!b", u"a\\b", u"b*", u"it's"};
const std::vector<std::u16string> somePatterns = {u"a*",  u"*b",  u"a?b",    u"a\\?b", u"*\\*", u"a%*",
                                                  u"a_b", u"*!*", u"a\\\\b", u"*",     u""};

// Numbers, texts, dates and times, by the column's position.
constexpr std::uint32_t types[] = {QEInt32sValue, QEStringValue, QEDateValue, QEDatetimeValue};

class GeneratedQuery {
 public:
  using Quote = std::function<std::u16string(std::u16string_view)>;

  GeneratedQuery(std::mt19937& random, const std::vector<MemoryTable>& tables, std::uint32_t joinTypes, Quote quote)
      : random_(random), joinTypes_(joinTypes), quote_(std::move(quote)) {
    const int count = number(1, 4);
    // The same table may be drawn more than once, which gives self-joins; the aliases table 0,
    // table 1 and so on keep them apart.
    for (int i = 0; i < count; ++i) {
      tables_.push_back(query_.addTable(pick(tables).name, u"table " + toText(std::int64_t{i})));
    }
    if (count > 2 || chance(2)) query_.join(joined(tables_));
    if (chance(2)) query_.where(criteria(3));
    if (chance(3)) {
      selectGroups();
    } else {
      for (int i = number(1, 4); i; --i) select(anyField());
      if (chance(4)) query_.distinct();
    }
    for (int i = number(0, 2); i; --i) {
      // Kept as positions among the selected fields, so the test can find the same column in a
      // row. Both branches above select at least one field, without which the range would be
      // empty.
      sortColumns_.push_back(number(0, fields_.size() - 1));
      query_.sortBy(fields_[sortColumns_.back()], chance(2));
    }
  }

  const DbQueryDefinition& definition() const { return *query_; }
  const std::vector<int>& sortColumns() const { return sortColumns_; }

 private:
  using Field = Owned<DbFieldInfo>;
  struct Group {
    Field field;
    int column;
  };

  // Both ends are included, and first must not exceed last. The standard leaves open how a
  // distribution uses its generator, so a seed is sure to give the same queries only with the same
  // library.
  int number(int first, int last) { return std::uniform_int_distribution(first, last)(random_); }
  bool chance(int oneIn) { return number(1, oneIn) == 1; }
  template <class T>
  const T& pick(const std::vector<T>& items) {
    return items[number(0, items.size() - 1)];
  }

  Field anyField(int column) {
    DbTableInfo* table = pick(tables_);
    if (column == 0 && chance(4)) {
      Field sum = expression(columns[0], u"(" + quote_(textOf(table->alias)) + u".n + 1)");
      sum->table = table;
      return sum;
    }
    return field(table, columns[column], types[column]);
  }
  Field anyField() { return anyField(number(0, 3)); }

  Owned<DbValue> anyValue(int column) {
    if (column == 0) return tv::number(number(0, 5));
    if (column == 1) return text(pick(someTexts));
    // The days are those that fillTable() writes. The hour is 1 in one case of six: chance(3) has
    // to allow it and the draw from 0 to 1 has to hit it; otherwise the value is a midnight.
    return date(2026, 1, number(1, 4), 3600 * number(0, chance(3)));
  }

  void select(const Field& field) {
    query_.select(field);
    fields_.push_back(field);
  }

  // ---- Joins ----

  Field fieldOf(const std::vector<DbTableInfo*>& tables, int column) {
    // Draws again until the field belongs to one of the given tables. This ends because they are a
    // part of tables_, with at least one in it.
    Field field = anyField(column);
    while (!std::ranges::count(tables, field->table)) field = anyField(column);
    return field;
  }

  LinkTree links(const std::vector<DbTableInfo*>& first, const std::vector<DbTableInfo*>& second, int depth) {
    if (depth && chance(3)) {
      return link(chance(2) ? andAll : orAny, links(first, second, depth - 1), links(first, second, depth - 1));
    }
    const int column = number(0, 3);
    LinkTree from = operand(valueOf(fieldOf(first, column)));
    if (column == 0 && chance(4)) from = link(plus, std::move(from), operand(tv::number(1)));
    LinkTree to = operand(chance(6) ? anyValue(column) : valueOf(fieldOf(second, column)));
    return link(pick(std::vector{equalTo, equalTo, notEqualTo, lessThan}), std::move(from), std::move(to));
  }

  JoinTree joined(const std::vector<DbTableInfo*>& tables) {
    if (tables.size() == 1) return leaf(tables[0]);
    // Leaves at least one table on either side, which is what ends the recursion: four tables
    // split as 1 and 3, 2 and 2, or 3 and 1.
    const auto middle = tables.begin() + number(1, tables.size() - 1);
    const std::vector<DbTableInfo*> first(tables.begin(), middle), second(middle, tables.end());
    const Join type = pick(std::vector{inner, left, right, full, cross});
    JoinTree a = joined(first), b = joined(second);
    if (type == cross) return join(cross, std::move(a), std::move(b));
    // Not every source can do a full join by anything but equality.
    const bool isFull = type == full && joinTypes_ & full;
    LinkTree condition =
        isFull ? link(equalTo, operand(valueOf(field(pick(first), u"n"))), operand(valueOf(field(pick(second), u"n"))))
               : links(first, second, 2);
    // A type that the source doesn't have falls back to an inner join. That holds for full joins
    // too, which is why isFull asks for the source's support before it narrows the condition.
    return join(joinTypes_ & type ? type : inner, std::move(a), std::move(b), std::move(condition));
  }

  // ---- Criteria ----

  Criteria criteria(int depth) {
    if (depth && chance(2)) {
      std::vector<Criteria> children;
      for (int i = number(0, 3); i; --i) children.push_back(criteria(depth - 1));
      return combine(chance(2) ? DbRangeNode_And : DbRangeNode_Or, std::move(children));
    }
    const int column = number(0, 3);
    return test(anyField(column), column);
  }

  Criteria test(const Field& field, int column) {
    // Adding 1 to a kind makes it its negation, so the values of Is must keep each negated form
    // right behind the plain one.
    const Is negation = Is(chance(3));
    if (column == 1 && chance(2)) {
      const Is kind = chance(2) ? like : startsWith;
      const auto& source = kind == like ? somePatterns : someTexts;
      Owned<DbValue> value = text(pick(source));
      if (chance(3)) value = list({value, text(pick(source))});
      return criterion(field, Is(kind + negation), value);
    }
    switch (number(1, 6)) {
      case 1:
        return criterion(field, Is(null + negation));
      case 2:
        return criterion(field, Is(equal + negation), range(maybe(column), chance(2), maybe(column), chance(2)));
      case 3:
        return criterion(
            field, Is(equal + negation),
            list({anyValue(column), maybe(column), range(maybe(column), chance(2), anyValue(column), chance(2))}));
      case 4:
        return criterion(field, Is(equal + negation), maybe(column));
      case 5:
        // Another column is compared in where criteria alone. With groups, standard SQL allows no
        // column in a having clause that is neither grouped nor summarised. groups_ is still empty
        // while the constructor draws the where criteria, since selectGroups() runs later.
        if (!field->summaryOperation && groups_.empty())
          return criterion(field, Is(pick(std::vector{equal, less, greater}) + negation), valueOf(anyField(column)));
        [[fallthrough]];
      default:
        return criterion(field, Is(pick(std::vector{equal, less, greater}) + negation), anyValue(column));
    }
  }

  Owned<DbValue> maybe(int column) { return chance(3) ? Owned<DbValue>() : anyValue(column); }

  // ---- Groups ----

  // Its result is a number, unless any column will do.
  Field anySummary(bool ofAnyColumn = false) {
    const Summary operation = pick(std::vector{sum, average, maximum, minimum, count, distinctCount});
    // Counts give a number whatever they count, so they may take any column. A maximum or minimum
    // has its column's type and keeps to n unless ofAnyColumn is set; sums and averages stay with
    // n. The condition on a summary in selectGroups() relies on this, as it compares with numbers.
    const bool isCount = operation == count || operation == distinctCount;
    const bool suits = isCount || (ofAnyColumn && (operation == maximum || operation == minimum));
    const int column = suits ? number(0, 3) : 0;
    return field(pick(tables_), columns[column], types[column], operation);
  }

  void selectGroups() {
    for (int i = number(0, 2); i; --i) {
      const int column = number(0, 3);
      groups_.push_back({anyField(column), column});
      query_.groupBy(groups_.back().field);
      if (!chance(4)) select(groups_.back().field);
    }
    for (int i = number(1, 2); i; --i) select(anySummary(true));
    if (chance(3)) query_.distinct();
    if (chance(2)) {
      std::vector<Criteria> conditions{test(anySummary(), 0)};
      if (!groups_.empty() && chance(2)) {
        const Group& group = pick(groups_);
        conditions.push_back(test(group.field, group.column));
      }
      query_.having(combine(chance(2) ? DbRangeNode_And : DbRangeNode_Or, std::move(conditions)));
    }
    if (groups_.empty() || !chance(2)) return;
    query_.keepTop(groups_.front().field, anySummary(true), number(0, 3), chance(2), chance(2));
  }

  std::mt19937& random_;
  const std::uint32_t joinTypes_;
  const Quote quote_;
  QueryDefinition query_;
  std::vector<DbTableInfo*> tables_;
  std::vector<Field> fields_;
  std::vector<Group> groups_;
  std::vector<int> sortColumns_;
};

class GeneratedQueries : public SourceUnderTest {
 protected:
  void fillTable(std::mt19937& random, const std::u16string& name, int rows) {
    // Texts must compare here as they do in memory. MariaDB's usual collations ignore letter case
    // and trailing blanks, which utf8mb4_nopad_bin does not.
    makeTable(quoted(name), u"n INTEGER, " + quoted(u"group") + u" VARCHAR(10)" +
                                (isMariaDb() ? u" COLLATE utf8mb4_nopad_bin, " : u", ") + quoted(u"the day") +
                                u" DATE, " + quoted(u"time") + (isMariaDb() ? u" DATETIME" : u" TIMESTAMP"));
    MemoryTable table{name, columns, {}};
    const auto number = [&](int last) { return std::uniform_int_distribution(0, last)(random); };
    for (int i = 0; i < rows; ++i) {
      // n goes up to 4 while anyValue() draws up to 5, so some comparisons find no plain n; n + 1
      // can still reach it.
      const int n = number(4), day = 1 + number(3), time = 1 + number(3), hour = number(1);
      const std::u16string& group = someTexts[number(someTexts.size() - 1)];
      // SQLite keeps a date in whatever form it comes.
      static const std::vector<std::u16string> midnights = {u"", u" 00:00", u" 00:00:00", u"T00:00:00",
                                                            u" 00:00:00.000Z"};
      // All forms in a list have to mean the same moment: the cells hold 3600 seconds for an hour,
      // so 01:00:00.0004 must come out as 01:00:00.
      static const std::vector<std::u16string> hours = {u" 01:00:00", u"T01:00", u" 01:00:00.0004", u"T01:00:00Z"};
      const auto date = [&](int day, const std::vector<std::u16string>& forms) {
        // Servers get the first form and make no draw for it, so the data differ between SQLite
        // and the servers though the seed is the same.
        return u"'2026-01-0" + toText(std::int64_t{day}) + forms[isSqlite() ? number(forms.size() - 1) : 0] + u"'";
      };
      const auto secondsOf = [](int day) { return secondsPerDay * MakeDbDate(2026, 1, day); };
      Cells row{double(n), toUtf8(group), secondsOf(day), secondsOf(time) + 3600 * hour};
      std::u16string values[] = {toText(std::int64_t{n}), literal(group), date(day, midnights),
                                 date(time, hour ? hours : midnights)};
      std::u16string list;
      for (std::size_t column = 0; column < row.size(); ++column) {
        if (number(3) == 0) {
          row[column] = {};
          values[column] = u"NULL";
        }
        list += (column ? u", " : u"") + values[column];
      }
      run(u"INSERT INTO " + quoted(name) + u" VALUES (" + list + u")");
      table.rows.push_back(std::move(row));
    }
    if (isPostgres()) run(u"ANALYZE " + quoted(name));
    tables_.push_back(std::move(table));
  }

  static Cell cellOf(const VARIANT& value) {
    if (value.vt == VT_EMPTY || value.vt == VT_NULL) return {};
    if (value.vt == VT_BSTR) return toUtf8(view(value.bstrVal));
    // A VARIANT counts days from 30 December 1899. Adding that day's number moves it to the count
    // of MakeDbDate(), and the product is rounded to whole seconds, the unit of the cells in
    // fillTable().
    if (value.vt == VT_DATE) return std::round((value.dblVal + MakeDbDate(1899, 12, 30)) * secondsPerDay);
    Variant number;
    EXPECT_EQ(VariantChangeType(&number, &value, 0, VT_R8), S_OK);
    // Sums depend on their order, and MariaDB averages with 4 behind the point.
    return std::round(number.dblVal * 1e4) / 1e4;
  }

  std::vector<Cells> rowsOf(const DbQueryDefinition& query, std::uint32_t maximum = 0) {
    DbQueryOptionsBlock options;
    options.maximumRecords = maximum;
    std::u16string command;
    expectNoError(driver_->DbBuildCommand(connection_, &query, &options, false, command, &error_));
    DbHandle rowset = 0;
    const DbErr status =
        driver_->DbExecuteQuery(connection_, tablesQuery, &query, &options, command, {}, rowset, nullptr, &error_);
    expectNoError(status);
    std::vector<Cells> result;
    if (status != DbErr_NoError) return result;
    for (const Row& row : readAll(rowset)) {
      Cells& cells = result.emplace_back();
      for (const Variant& value : row) cells.push_back(cellOf(value));
    }
    return result;
  }

  std::vector<MemoryTable> tables_;
};

std::string showRows(const std::vector<Cells>& rows) {
  std::string text;
  for (const Cells& row : rows) {
    for (const Cell& cell : row) {
      const double* number = std::get_if<double>(&cell);
      const std::string* string = std::get_if<std::string>(&cell);
      text += (number ? toUtf8(toText(*number)) : string ? "'" + *string + "'" : "null") + ' ';
    }
    text += '\n';
  }
  return text;
}

TEST_F(GeneratedQueries, GiveWhatThePlainEvaluationGives) {
  std::mt19937 random(20261231);
  fillTable(random, u"orders", 7);
  fillTable(random, u"order items", 6);
  fillTable(random, u"select", 5);
  fillTable(random, u"no rows", 0);
  std::uint32_t joinTypes = 0;
  expectNoError(driver_->DbGetInfo(connection_, DbInfo_SupportedJoinTypes, joinTypes, &error_));

  const auto quote = [this](std::u16string_view name) { return quoted(name); };
  std::size_t rowCount = 0;
  for (int i = 0; i < 4000 && !HasFailure(); ++i) {
    const GeneratedQuery query(random, tables_, joinTypes, quote);
    std::u16string command;
    driver_->DbBuildCommand(connection_, &query.definition(), nullptr, true, command);
    SCOPED_TRACE(std::to_string(i) + ": " + toUtf8(command));
    const std::vector<Cells> expected = evaluate(query.definition(), tables_, isPostgres());
    std::vector<Cells> sorted = expected;
    std::ranges::sort(sorted);
    rowCount += expected.size();

    // A maximum of 0 sets no limit. With 3, it's up to the source which of several rows that tie
    // is kept: sorted by 1, 2, 2, 2, any two of the 2s may come. So sort columns are compared
    // place by place, while whole rows just have to be among the expected ones. Without a limit
    // the counts are equal, and being among them means being the same.
    for (const std::uint32_t maximum : {0, 3}) {
      std::vector<Cells> actual = rowsOf(query.definition(), maximum);
      const auto both = [&] { return showRows(expected) + "----\n" + showRows(actual); };
      ASSERT_EQ(actual.size(), maximum ? std::min<std::size_t>(maximum, expected.size()) : expected.size()) << both();
      for (std::size_t row = 0; row < actual.size(); ++row) {
        for (const int column : query.sortColumns()) EXPECT_EQ(actual[row][column], expected[row][column]);
      }
      std::ranges::sort(actual);
      EXPECT_TRUE(std::ranges::includes(sorted, actual)) << both();
    }
  }
  // More than 2.5 rows a query on average; this fails if the queries come to find too little to
  // compare.
  EXPECT_GT(rowCount, 10000u);
}

}  // namespace
}  // namespace tv
