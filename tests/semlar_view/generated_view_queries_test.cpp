// Queries made at random on views whose tables lie in two files, or all in one. Their rows must be those that SQLite
// itself gives where it has all tables.

#include <algorithm>
#include <array>
#include <random>

#include "semlar_view/view_query_fixture.h"

namespace tv {
namespace {

// One bit for each table, so that a column's tables, a query's tables and a layout can be joined
// with | and tested with &. Lead, for one, needs 1 | 2 = 3.
constexpr unsigned ofOrders = 1, ofCustomers = 2, ofParts = 4;
// Layout 5 puts orders and parts into the second file and leaves customers in the first; layouts 0
// and 7 keep all three together.
constexpr unsigned layouts = 8;  // for each table a bit, which is set where it lies in the second file

// The same value said twice: `name` is what a query on the view asks for, `sql` what the command
// for SQLite says. `tables` must list the tables that `sql` reads, because the FROM clause is made
// from it.
struct Column {
  const char16_t* name;
  const char16_t* sql;
  unsigned tables;
  bool isText = false;
};

// The order counts: addView() takes the texts of its formulas from places 5 to 7 and gives these
// names to the element's fields one by one, and the summaries draw from the first two.
constexpr Column columns[] = {{u"Number", u"orders.id", ofOrders},
                              {u"Amount", u"orders.amount", ofOrders},
                              {u"Customer", u"customers.name", ofCustomers, true},
                              {u"Rank", u"customers.rank", ofCustomers},
                              {u"Part", u"parts.title", ofParts, true},
                              {u"Twice", u"orders.amount * 2", ofOrders},
                              {u"Lead", u"orders.amount - customers.rank", ofOrders | ofCustomers},
                              {u"Cost", u"orders.amount * parts.price", ofOrders | ofParts}};

// Gives an empty value as soon as one operand isn't a 32-bit number, as arithmetic on NULL gives
// NULL in SQL. Needs at least two values, in the order of the operation's arguments.
Variant calculate(const std::vector<Variant>& values, std::int32_t (*operation)(std::int32_t, std::int32_t)) {
  const bool isKnown = std::ranges::all_of(values, [](const Variant& value) { return value.vt == VT_I4; });
  return isKnown ? Variant(operation(values[0].lVal, values[1].lVal)) : Variant();
}

// Holds one view for each layout over the same rows, and builds every random query twice side by
// side: as a query on the view and as a command for SQLite.
struct GeneratedViewQueries : ViewQueryTest {
  GeneratedViewQueries() {
    std::vector<std::u16string> commands = {
        u"CREATE TABLE orders (id INTEGER, part INTEGER, customer INTEGER, "
        u"amount INTEGER)",
        u"CREATE TABLE customers (id INTEGER, name VARCHAR(20), rank INTEGER)",
        u"CREATE TABLE parts (id INTEGER, title VARCHAR(20), price INTEGER)"};
    const auto insert = [&](const char16_t* table, const std::u16string& values) {
      commands.push_back(u"INSERT INTO " + std::u16string(table) + u" VALUES (" + values + u")");
    };
    // Parts and customers are drawn from 1 to 7, but their tables have ids up to 6. An order with
    // 7 or NULL therefore finds no partner, and there inner and outer joins differ.
    for (std::int64_t id = 1; id <= 25; ++id)
      insert(u"orders", toText(id) + u", " + anyNumber(7) + u", " + anyNumber(7) + u", " + anyNumber(9));
    // Ids are drawn too, so they can repeat or be NULL: two customers with id 3 double each order
    // of customer 3.
    for (int i = 0; i < 6; ++i) {
      insert(u"customers", anyNumber(6) + u", " + anyText() + u", " + anyNumber(5));
      insert(u"parts", anyNumber(6) + u", " + anyText() + u", " + anyNumber(5));
    }
    // Both files get all tables with the same rows. So one file alone can answer for the whole,
    // while a view reads from each file just the tables its layout puts there.
    for (auto* file : files) run(*file, commands);
    // Views are added from layout 0 upward, since start() and source() use the layout as index
    // into `views` and `isOuter`.
    for (unsigned layout = 0; layout < layouts; ++layout) addView(layout);
    whole = openFile(*files[0]);
  }

  // Each has joins of its own kinds.
  void addView(unsigned layout) {
    const auto fileOf = [&](unsigned table) -> MemoryDataConnection& { return *files[layout & table ? 1 : 0]; };
    auto& orders = repository.addTable(
        fileOf(ofOrders), u"orders",
        {{u"id", QEInt32sValue}, {u"part", QEInt32sValue}, {u"customer", QEInt32sValue}, {u"amount", QEInt32sValue}});
    auto& customers =
        repository.addTable(fileOf(ofCustomers), u"customers",
                            {{u"id", QEInt32sValue}, {u"name", QEStringValue, 20}, {u"rank", QEInt32sValue}});
    auto& parts = repository.addTable(
        fileOf(ofParts), u"parts", {{u"id", QEInt32sValue}, {u"title", QEStringValue, 20}, {u"price", QEInt32sValue}});

    // Nor can the source join each of them.
    parts.properties->values[u"Table_IsLinkable"] = Variant(layout % 3 != 0);
    MemoryView& view = *views.emplace_back(&repository.addView(u"View " + toText(std::int64_t{layout})));
    view.tables = {&orders, &customers, &parts};
    // Drawn once for the view and kept, because source() must write the same kinds of joins: first
    // that of customers, then that of parts.
    isOuter.push_back({chance(2), chance(2)});
    view.addJoin({{orders.fields[2], customers.fields[0]}}, isOuter.back()[0] ? QELeftOuterJoin : QEInnerJoin);
    view.addJoin({{orders.fields[1], parts.fields[0]}}, isOuter.back()[1] ? QELeftOuterJoin : QEInnerJoin);

    // All three formulas read orders, so they belong to the connection where that table lies.
    // `isOfDatabase` decides whether the source may work them out or the formula evaluator has to.
    const auto formula = [&](const char16_t* text, bool isOfDatabase) {
      auto made = repository.addFormula({u"formula", QEInt32sValue}, text, isOfDatabase ? evaluatedByDatabase : 1);
      made->properties->values[u"ConnectionCUID"] = Variant(fileOf(ofOrders).cuid);
      return made;
    };
    // Reads orders alone, so the database can work it out in every layout, and it gets no
    // `compute`.
    const auto twice = formula(columns[5].sql, true);
    twice->usedTables = {&orders};
    // The database can do this one only where orders and customers share a file, in layouts 0, 3,
    // 4 and 7. For the others it has the fields to fetch and a `compute`, whose values follow
    // `usedFields`: amount 5 and rank 2 give 3.
    const auto lead = formula(columns[6].sql, &fileOf(ofOrders) == &fileOf(ofCustomers));
    lead->usedTables = {&orders, &customers};
    lead->usedFields = {orders.fields[3], customers.fields[2]};
    lead->compute = [](const std::vector<Variant>& values) {
      return calculate(values, [](auto a, auto b) { return a - b; });
    };
    // Left to the evaluator even where orders and parts share a file, so that layouts 0 and 7 have
    // such a formula too.
    const auto cost = formula(columns[7].sql, false);
    cost->usedFields = {orders.fields[3], parts.fields[2]};
    cost->compute = [](const std::vector<Variant>& values) {
      return calculate(values, [](auto a, auto b) { return a * b; });
    };

    std::vector<const char16_t*> names;
    for (const Column& column : columns) names.push_back(column.name);
    name(view.addElement(u"Sales", {orders.fields[0], orders.fields[3], customers.fields[1], customers.fields[2],
                                    parts.fields[1], twice, lead, cost}),
         names);
  }

  // ---- Chance ----

  int number(int first, int last) { return std::uniform_int_distribution(first, last)(random); }
  // True once in `oneIn` draws on average: chance(4) in a quarter of them, chance(1) every time.
  bool chance(int oneIn) { return number(1, oneIn) == 1; }
  std::u16string anyNumber(int last) { return chance(6) ? u"NULL" : toText(std::int64_t{number(1, last)}); }
  std::u16string anyText() {
    return chance(6) ? u"NULL" : u"'" + std::u16string(1, static_cast<char16_t>(number('a', 'e'))) + u"'";
  }
  const Column& anyColumn() { return columns[static_cast<std::size_t>(number(0, std::size(columns) - 1))]; }

  // ---- Each adds the same to the query and to the command ----

  unsigned start() {
    const auto layout = static_cast<unsigned>(number(0, layouts - 1));
    open(*views[layout]);
    // use() only adds tables, so a query must begin here, before its first column, or it would
    // inherit those of the last one.
    tables = 0;
    return layout;
  }
  static void add(std::u16string& list, const char16_t* separator, const char16_t* item) {
    if (!list.empty()) list += separator;
    list += item;
  }
  // Each column of a query, also one in its criteria, has to pass through here before source() is
  // called; otherwise the command would name a table that its FROM clause lacks.
  const Column& use(const Column& column) {
    tables |= column.tables;
    return column;
  }

  // Returns a node and the condition that says the same in SQL. `depth` bounds the nesting: from
  // 2, at most two levels of And and Or stand above a comparison.
  std::pair<ComPtr<IQERangeInfoNode>, std::u16string> criteria(int depth) {
    if (depth > 0 && chance(2)) {
      const bool isOr = chance(2);
      std::vector<ComPtr<IQERangeInfoNode>> parts;
      std::u16string text;
      for (int i = number(2, 3); i > 0; --i) {
        auto [node, condition] = criteria(depth - 1);
        parts.push_back(node);
        // The first part opens the parenthesis and later ones bring the operator, as in "(a OR b
        // OR c", closed on return. The parentheses keep SQL's precedence from regrouping nested
        // parts.
        text += (text.empty() ? u"(" : isOr ? u" OR " : u" AND ") + condition;
      }
      return {join(isOr ? QERange_OrNode : QERange_AndNode, parts), text + u")"};
    }
    const Column& column = use(anyColumn());
    const std::u16string sql = u"(" + std::u16string(column.sql) + u")";
    if (chance(6)) {
      const bool isNegated = chance(2);
      return {condition(column.name, isNegated ? QESelectIfNotIsNull : QESelectIfIsNull, Variant()),
              sql + (isNegated ? u" IS NOT NULL" : u" IS NULL")};
    }
    const std::pair<QERangeOperatorEnum, const char16_t*> operators[] = {
        {QESelectIfEqual, u" = "},        {QESelectIfNotEqual, u" <> "},   {QESelectIfLessThan, u" < "},
        {QESelectIfNotLessThan, u" >= "}, {QESelectIfGreaterThan, u" > "}, {QESelectIfNotGreaterThan, u" <= "}};
    const auto& [test, comparison] = operators[number(0, 5)];
    // Drawn from the range of the stored values, so that comparisons often hit. The node gets text
    // for number columns too, where the command has a bare number.
    const std::u16string value =
        column.isText ? std::u16string(1, static_cast<char16_t>(number('a', 'e'))) : toText(std::int64_t{number(1, 9)});
    return {condition(column.name, test, Variant(value)),
            sql + comparison + (column.isText ? u"'" + value + u"'" : value)};
  }

  std::u16string maybeCriteria() {
    if (chance(4)) return {};
    const auto [node, text] = criteria(2);
    query->put_RangeInfo(node.get());
    return u" WHERE " + text;
  }

  // Joins only the tables the query needs: a query on orders alone keeps orders without a
  // customer, even if the view's join is an inner one. Customers and parts together (2 | 4 = 6)
  // still start from orders, as nothing else links them.
  std::u16string source(unsigned layout) const {
    if (tables == ofCustomers) return u" FROM customers";
    if (tables == ofParts) return u" FROM parts";
    std::u16string text = u" FROM orders";
    const auto join = [&](bool isOuter) { return isOuter ? u" LEFT JOIN " : u" JOIN "; };
    if (tables & ofCustomers)
      text += join(isOuter[layout][0]) + std::u16string(u"customers ON orders.customer = customers.id");
    if (tables & ofParts) text += join(isOuter[layout][1]) + std::u16string(u"parts ON orders.part = parts.id");
    return text;
  }

  // The fixed seed repeats the same draws in each run of a build, so a query's number in a failure
  // message finds it again. A draw added anywhere shifts all that follow.
  std::mt19937 random{30};
  std::array<MemoryDataConnection*, 2> files{&addFile(u"first"), &addFile(u"second")};
  std::vector<MemoryView*> views;
  std::vector<std::array<bool, 2>> isOuter;  // for each view, its joins
  ComPtr<IQEConnection> whole;
  unsigned tables = 0;  // that the query needs
};

TEST_F(GeneratedViewQueries, GiveTheRowsOfOneSource) {
  std::size_t rowCount = 0;
  std::size_t sortedCount = 0;
  for (int i = 0; i < 500; ++i) {
    const unsigned layout = start();
    const std::size_t sortCount = static_cast<std::size_t>(number(0, 2));
    const bool isDistinct = chance(4);
    query->put_SelectDistinctRecords(isDistinct ? VARIANT_TRUE : VARIANT_FALSE);
    std::u16string list;
    std::u16string order;
    // Sort columns come first in the list: with a `sortCount` of 2 and one more field there are
    // three, of which the first two are sorted. The comparison of the order below relies on these
    // places.
    for (std::size_t fieldCount = sortCount + static_cast<std::size_t>(number(1, 3)), j = 0; j < fieldCount; ++j) {
      const Column& column = use(anyColumn());
      require({column.name});
      add(list, u", ", column.sql);
      if (j >= sortCount) continue;
      sort(column.name);
      add(order, u", ", column.sql);
    }
    // Has to run before the command is put together, since criteria can bring in further tables
    // that source() must join.
    const std::u16string where = maybeCriteria();
    const std::u16string command = (isDistinct ? u"SELECT DISTINCT " : u"SELECT ") + list + source(layout) + where +
                                   (order.empty() ? u"" : u" ORDER BY " + order);
    SCOPED_TRACE("query " + std::to_string(i) + " on " + std::to_string(layout) + ": " + toUtf8(command));

    Rows expected = rowsOf(run(whole, command));
    Rows actual = rows();
    rowCount += expected.size();
    ASSERT_EQ(actual.size(), expected.size());
    // Compares just the sort columns, because rows that tie in them may come in any order. Where
    // the view can't push sorting down, no order is expected of it.
    if (sortCount > 0 && capability(u"Can Push Down Sorting")) {
      ++sortedCount;
      for (std::size_t row = 0; row < actual.size(); ++row)
        for (std::size_t column = 0; column < sortCount; ++column)
          ASSERT_EQ(actual[row][column], expected[row][column]);
    }
    // With both sides sorted alike, whole rows are compared with their duplicates, whatever order
    // they came in.
    std::ranges::sort(actual);
    std::ranges::sort(expected);
    ASSERT_EQ(actual, expected);
  }
  // Keeps the test from passing on empty results: 500 queries must give more than six rows on
  // average, and enough of them must have had their order compared.
  EXPECT_GT(rowCount, 3000u);
  EXPECT_GT(sortedCount, 50u);
}

// Hosts know before they ask which summaries are theirs to make.
TEST_F(GeneratedViewQueries, SummarizeAsOneSourceDoesOrNotAtAll) {
  std::size_t groupCount = 0;
  for (int i = 0; i < 300; ++i) {
    const unsigned layout = start();
    std::u16string groups;
    for (int j = number(1, 2); j > 0; --j) {
      const Column& column = use(anyColumn());
      require({column.name});
      ask(query.get(), &IQEQueryInfo::get_GroupFields)->Add(field(column.name).get());
      add(groups, u", ", column.sql);
    }
    // Number or Amount, both plain fields of orders. It passes through use() like the groups, so
    // orders is always in the FROM clause here.
    const Column& summarized = use(columns[number(0, 1)]);
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(sum(summarized.name).get());
    const std::u16string where = maybeCriteria();
    const std::u16string command =
        u"SELECT " + groups + u", SUM(" + summarized.sql + u")" + source(layout) + where + u" GROUP BY " + groups;
    SCOPED_TRACE("query " + std::to_string(i) + " on " + std::to_string(layout) + ": " + toUtf8(command));

    // Asked once the query is complete, as the answer can depend on its fields and criteria. Where
    // it's no, opening must fail with QE_E_GROUPING rather than give ungrouped rows.
    if (!capability(u"Can Push Down Grouping")) {
      open(QE_E_GROUPING);
      continue;
    }
    Rows expected = rowsOf(run(whole, command));
    Rows actual = rows();
    groupCount += expected.size();
    std::ranges::sort(actual);
    std::ranges::sort(expected);
    ASSERT_EQ(actual, expected);
  }
  // Refused queries add nothing here, so this fails if nearly all of them were refused.
  EXPECT_GT(groupCount, 300u);
}

}  // namespace
}  // namespace tv
