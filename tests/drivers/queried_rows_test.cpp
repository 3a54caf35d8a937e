// The rows that hosts get for their queries, over one connection or several.

#include <tvplatform/text.h>
#include <tvqe/query.h>

#include <algorithm>
#include <clocale>
#include <functional>
#include <map>

#include "core/collection.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"
#include "drivers/source_under_test.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

using Rows = std::vector<std::string>;
using Node = ComPtr<IQERangeInfoNode>;

struct QueriedRows : SourceUnderTest {
  QueriedRows() { startQuery(); }

  // ---- Tables and fields: "b.x", or "2:b.x" over a second connection, or "f:b.x" of a SQLite file ----

  std::u16string file() const {
    return u"DRIVER=SQLite3;NoCreat=0;Database=" + (directory_.path() / "file.db").u16string();
  }
  void runInFile(std::initializer_list<std::u16string> commands) {
    const DbHandle source = std::exchange(connection_, 0);
    std::optional<Owned<DbLogonInfo>> returned;
    expectNoError(driver_->DbLogonServer(*logonTo(file()), returned, false, u"", connection_, &error_));
    for (const std::u16string& command : commands) run(command);
    driver_->DbLogoffServer(connection_);
    connection_ = source;
  }
  ComPtr<IQEConnection> connection(char16_t number = u'1') {
    ComPtr<IQEConnection>& connection = connections_[number];
    if (connection) return connection;
    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    connection->put_ConnectionString(Bstr(number == u'f' ? file() : connectionString()).get());
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    return connection;
  }
  ComPtr<IQETable> table(std::u16string_view name) {
    const bool isElsewhere = name.size() > 1 && name[1] == u':';
    ComPtr<IQETable> table;
    EXPECT_EQ(ask(connection(isElsewhere ? name[0] : u'1').get(), &IQEConnection::get_Tables)
                  ->get_Item(Variant(name.substr(isElsewhere ? 2 : 0)), table.put()),
              S_OK);
    return table;
  }
  ComPtr<IQEField> field(std::u16string_view name) {
    const std::size_t dot = name.find(u'.');
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table(name.substr(0, dot)).get(), &IQETable::get_Fields)
                  ->get_Item(Variant(name.substr(dot + 1)), field.put()),
              S_OK);
    return field;
  }
  std::vector<ComPtr<IQEField>> fieldsOfCommand(const char16_t* text) {
    ComPtr<IQERowset> command;
    EXPECT_EQ(connection()->OpenRowset(Variant(text), QEOpenRowset_Default, Variant(), command.put()), S_OK);
    const auto table = ask(command.get(), &IQERowset::BuildTableForRowset);
    return itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
  }

  // ---- Queries ----

  void startQuery() { session->CreateQueryInfo(query.put()); }
  void require(std::initializer_list<std::u16string_view> names) {
    for (const auto name : names) ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(name).get());
  }
  void link(std::u16string_view from, std::u16string_view to, QEJoinTypeEnum type = QEInnerJoin,
            QELinkOperatorEnum comparison = QEEqualLink) {
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(field(from).get());
    link->put_ToField(field(to).get());
    link->put_JoinType(type);
    link->put_LinkOperator(comparison);
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  }
  Node condition(const ComPtr<IQEField>& field, QERangeOperatorEnum is, const Variant& value = {}) {
    Node node;
    session->CreateRangeInfoNode(node.put());
    node->put_Field(field.get());
    node->put_Operator(is);
    EXPECT_EQ(node->put_Value(value), S_OK);
    return node;
  }
  Node join(QERangeNodeTypeEnum type, std::initializer_list<Node> nodes) {
    Node node;
    session->CreateRangeInfoNode(node.put());
    node->put_NodeType(type);
    for (const Node& child : nodes) ask(node.get(), &IQERangeInfoNode::get_ChildNodes)->Add(child.get());
    return node;
  }
  static Variant list(std::initializer_list<Variant> values) {
    SafeArray array(VT_VARIANT, values.size());
    const ArrayAccess<VARIANT> elements(array.get());
    for (std::size_t i = 0; i < values.size(); ++i) elements[i] = Variant(values.begin()[i]).detach();
    return Variant(std::move(array), VT_VARIANT);
  }
  Variant range(const Variant& start, const Variant& end) {
    ComPtr<IQERangeValue> range;
    session->CreateRangeValue(range.put());
    range->put_StartValue(start);
    range->put_EndValue(end);
    return Variant(range.get());
  }
  // Of no table, with a value for this query.
  ComPtr<IQEParameter> parameter(const Variant& value, QEValueTypeEnum type = QEInt32sValue) {
    ComPtr<IQEParameters> parameters;
    ComPtr<IQEParameter> parameter;
    session->CreateParameters(parameters.put());
    EXPECT_EQ(parameters->MakeParameterWithId(nullptr, nullptr, Bstr(u"p").get(), nullptr, QEInputParameter, type, 4, 0,
                                              VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put()),
              S_OK);
    if (value.vt != VT_EMPTY) ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(parameter.get(), value);
    return parameter;
  }
  Node condition(std::u16string_view name, QERangeOperatorEnum is, const Variant& value = {}) {
    return condition(field(name), is, value);
  }

  // Sorted, since sources give them in any order.
  Rows rowsOf(const ComPtr<IQERowset>& rowset) {
    Rows texts;
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd;) {
      std::string& text = texts.emplace_back();
      for (const auto& column : columns) {
        const Variant value = ask(column.get(), &IQERowsetColumn::get_Value);
        text += (text.empty() ? "" : " ") + (value.vt == VT_EMPTY ? "-" : toUtf8(VariantToString(value)));
      }
      if (FAILED(rowset->MoveNext())) return {"failed"};
    }
    std::ranges::sort(texts);
    return texts;
  }
  Rows rowsOfQuery(QEOpenRowsetOptionEnum options = QEOpenRowset_CreateComposite) {
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(options, rowset.put()))) return {"failed: " + reason()};
    return rowsOf(rowset);
  }
  // Of a procedure, twice the same, and its output.
  Rows rowsOfCall(std::u16string_view name, std::u16string_view parameter, const Variant& argument) {
    const auto procedure = table(name);
    ComPtr<IQEParameter> described;
    EXPECT_EQ(ask(procedure.get(), &IQETable::get_Parameters)->get_Item(Variant(parameter), described.put()), S_OK);
    ComPtr<IQEParameterValue> value;
    session->CreateParameterValue(value.put());
    value->put_Parameter(described.get());
    EXPECT_EQ(value->put_Value(argument), S_OK);
    ComPtr<IQERowset> rowset;
    if (FAILED(connection()->OpenRowset(Variant(procedure.get()), QEOpenRowset_Default, Variant(value.get()),
                                        rowset.put())))
      return Rows{"failed: " + reason()};
    Rows rows = rowsOf(rowset);
    if (!rows.empty()) {
      rowset->MoveFirst();
      EXPECT_EQ(rowsOf(rowset), rows);
    }
    const auto output = ask(rowset.get(), &IQERowset::get_ParameterOutputValues);
    for (const auto& item : itemsOf<IQEParameterValue>(output.get())) {
      const Variant value = ask(item.get(), &IQEParameterValue::get_Value);
      rows.push_back("out " + (value.vt & VT_ARRAY ? show(value) : toUtf8(VariantToString(value))));
    }
    return rows;
  }
  Rows where(const Node& criteria) {
    query->put_RangeInfo(criteria.get());
    return rowsOfQuery();
  }
  std::string reason() {
    ComPtr<IQEError> error;
    const auto errors = itemsOf<IQEError>(ask(session.get(), &IQESession::get_Errors).get());
    return errors.empty() ? "" : toUtf8(ask(errors.back().get(), &IQEError::get_ErrorMessage));
  }

  const ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEQueryInfo> query;

 private:
  std::map<char16_t, ComPtr<IQEConnection>> connections_;
};

TEST_F(QueriedRows, NumbersAreComparedAsNumbers) {
  makeTable(u"numbers", u"b INTEGER, s SMALLINT, d DECIMAL(10,2)");
  run(u"INSERT INTO numbers VALUES (1, 1, 1), (2, 2, 2), (3, 3, 3)");
  for (const std::u16string column : {u"b", u"s", u"d"})
    run(u"CREATE INDEX numbers_" + column + u" ON numbers (" + column + u")");
  require({u"numbers.b"});
  for (const char16_t* name : {u"numbers.b", u"numbers.s", u"numbers.d"}) {
    SCOPED_TRACE(toUtf8(name));
    const auto is = [&](QERangeOperatorEnum test, const Variant& value) { return where(condition(name, test, value)); };
    EXPECT_EQ(is(QESelectIfGreaterThan, Variant(1.5)), (Rows{"2", "3"}));
    EXPECT_EQ(is(QESelectIfEqual, Variant(1.5)), Rows());
    EXPECT_EQ(is(QESelectIfEqual, Variant(1.999)), Rows());
    EXPECT_EQ(is(QESelectIfEqual, list({Variant(1.999), Variant(1.999)})), Rows());
    EXPECT_EQ(is(QESelectIfNotEqual, Variant(1.5)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfLessThan, Variant(1.5)), Rows{"1"});
    EXPECT_EQ(is(QESelectIfGreaterThan, Variant(u"1.5")), (Rows{"2", "3"}));
    EXPECT_EQ(is(QESelectIfLessThan, Variant(70000)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfEqual, Variant(70000)), Rows());
    EXPECT_EQ(is(QESelectIfLessThan, Variant(1e10)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfNotEqual, Variant(1e30)), (Rows{"1", "2", "3"}));
    EXPECT_EQ(is(QESelectIfEqual, list({Variant(1.5), Variant(u"2.0"), Variant(1e10)})), Rows{"2"});
    EXPECT_EQ(is(QESelectIfEqual, range(Variant(1.5), Variant(2.5))), Rows{"2"});
    for (const VARTYPE type : {VT_I8, VT_UI8}) {
      const auto number = [&](const char16_t* text) {
        Variant value(text);
        EXPECT_EQ(VariantChangeType(&value, &value, 0, type), S_OK);
        return value;
      };
      const Variant two = number(u"2");
      for (const Variant& large : {number(u"5000000000"), number(u"9223372036854775807")}) {
        EXPECT_EQ(is(QESelectIfLessThan, large), (Rows{"1", "2", "3"}));
        EXPECT_EQ(is(QESelectIfEqual, large), Rows());
        EXPECT_EQ(is(QESelectIfNotEqual, large), (Rows{"1", "2", "3"}));
        EXPECT_EQ(is(QESelectIfEqual, list({two, large})), Rows{"2"});
        EXPECT_EQ(is(QESelectIfNotEqual, list({two, large})), (Rows{"1", "3"}));
        EXPECT_EQ(is(QESelectIfEqual, range(two, large)), (Rows{"2", "3"}));
      }
    }
  }
}

// SQLite knows no type of what a view computes.
TEST_F(QueriedRows, NumbersWithoutATypeAreComparedAsNumbers) {
  if (!isSqlite()) return;
  makeTable(u"loose", u"v");
  run(u"INSERT INTO loose VALUES (6), (14), (20.5), ('6'), ('x'), (NULL)");
  require({u"loose.v"});
  const auto is = [&](QERangeOperatorEnum test, const Variant& value) {
    return where(condition(u"loose.v", test, value));
  };
  EXPECT_EQ(is(QESelectIfGreaterThan, Variant(9)), (Rows{"14", "20.5", "x"}));
  EXPECT_EQ(is(QESelectIfLessThan, Variant(u"14.0")), (Rows{"6"}));
  EXPECT_EQ(is(QESelectIfNotLessThan, Variant(14)), (Rows{"14", "20.5", "6", "x"}));
  EXPECT_EQ(is(QESelectIfNotGreaterThan, Variant(6)), (Rows{"6", "6"}));
  EXPECT_EQ(is(QESelectIfEqual, range(Variant(10), Variant(30))), (Rows{"14", "20.5"}));

  makeTable(u"codes", u"v VARCHAR(10)");
  run(u"INSERT INTO codes VALUES ('001'), ('007'), ('10'), ('8')");
  startQuery();
  require({u"codes.v"});
  EXPECT_EQ(where(condition(u"codes.v", QESelectIfLessThan, Variant(u"007"))), (Rows{"001"}));
}

TEST_F(QueriedRows, NumbersOfOtherTypesMeetInLinks) {
  makeTable(u"fractions", u"x DOUBLE PRECISION");
  makeTable(u"wholes", u"n INTEGER");
  run(u"INSERT INTO fractions VALUES (0.5), (1), (10000000000)");
  run(u"INSERT INTO wholes VALUES (0), (1)");
  const auto rows = [&](QELinkOperatorEnum comparison) {
    startQuery();
    require({u"fractions.x", u"2:wholes.n"});
    link(u"fractions.x", u"2:wholes.n", QEInnerJoin, comparison);
    return rowsOfQuery();
  };
  EXPECT_EQ(rows(QEEqualLink), Rows{"1 1"});
  EXPECT_EQ(rows(QELessThanOrEqualLink), (Rows{"0.5 1", "1 1"}));
  EXPECT_EQ(rows(QENotEqualLink), (Rows{"0.5 0", "0.5 1", "1 0", "10000000000 0", "10000000000 1"}));

  makeTable(u"singles", u"s " + std::u16string(isMariaDb() ? u"FLOAT" : u"REAL"));
  run(u"INSERT INTO singles VALUES (0.1), (0.2)");
  run(u"INSERT INTO fractions VALUES (0.1)");
  startQuery();
  require({u"singles.s", u"2:fractions.x"});
  link(u"singles.s", u"2:fractions.x");
  EXPECT_EQ(rowsOfQuery(), Rows{"0.1 0.1"});

  makeTable(u"longs", u"n BIGINT");
  run(u"INSERT INTO longs VALUES (1), (3000000000)");  // more than the other table's column can hold
  startQuery();
  require({u"longs.n", u"2:wholes.n"});
  link(u"longs.n", u"2:wholes.n", QELeftOuterJoin);
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 1", "3000000000 -"}));
}

TEST_F(QueriedRows, DatesAndNumbersThatCantBeTheOtherMeetInNoLink) {
  makeTable(u"days", u"day DATE");
  makeTable(u"counts", u"small SMALLINT, large DOUBLE PRECISION");
  run(u"INSERT INTO days VALUES ('2026-01-05')");
  run(u"INSERT INTO counts VALUES (5, 10000000000)");
  for (const auto& [from, to] : {std::pair(u"days.day", u"counts.small"), {u"counts.large", u"days.day"}}) {
    const auto rows = [&](QELinkOperatorEnum comparison) {
      const std::u16string other = std::u16string(u"2:") + to;
      startQuery();
      require({from, other});
      link(from, other, QEInnerJoin, comparison);
      return rowsOfQuery();
    };
    SCOPED_TRACE(toUtf8(from));
    EXPECT_EQ(rows(QEEqualLink), Rows());
    EXPECT_EQ(rows(QENotEqualLink).size(), 1u);
    EXPECT_TRUE(rows(QELessThanLink).at(0).starts_with("failed: A link compares the field '" + toUtf8(to)));
  }
}

// SQLite keeps any text in a column. Rows that a key finds are compared with it as their source would.
TEST_F(QueriedRows, TextsAmongDatesAndNumbersMeetOthersInLinks) {
  if (!isSqlite()) GTEST_SKIP();
  makeTable(u"plain", u"k INTEGER, day DATE, n INTEGER");
  makeTable(u"odd", u"k INTEGER, day DATE, n INTEGER");
  run(u"INSERT INTO plain VALUES (1, '2026-03-01', 5)");
  run(u"INSERT INTO odd VALUES (1, '2026-02-01', 4), (1, '2026-04-01', 6), (1, '', ''), (1, 'soon', 'many')");
  for (const std::u16string name : {u"day", u"n"}) {
    for (const QELinkOperatorEnum comparison : {QELessThanLink, QEGreaterThanOrEqualLink, QENotEqualLink}) {
      const auto rows = [&](bool hasKey) {
        startQuery();
        require({u"plain.k", u"plain." + name, u"2:odd." + name, u"2:odd.k"});
        link(u"plain." + name, u"2:odd." + name, QEInnerJoin, comparison);
        if (hasKey) link(u"plain.k", u"2:odd.k");
        return rowsOfQuery();
      };
      EXPECT_EQ(rows(true), rows(false)) << toUtf8(name) << ", comparison " << comparison;
    }
  }
}

TEST_F(QueriedRows, TextsOfFixedLengthMeetOthersInLinks) {
  makeTable(u"fixed_texts", u"x CHAR(10)");
  makeTable(u"free_texts", u"y VARCHAR(10)");
  run(u"INSERT INTO fixed_texts VALUES ('a'), ('b')");
  run(u"INSERT INTO free_texts VALUES ('a'), ('c')");
  for (const auto& [from, to] :
       {std::pair(u"fixed_texts.x", u"2:free_texts.y"), {u"free_texts.y", u"2:fixed_texts.x"}}) {
    startQuery();
    require({from, to});
    link(from, to);
    EXPECT_EQ(rowsOfQuery(), Rows{"a a"});
  }
}

TEST_F(QueriedRows, DatesAtMidnightMeetTheirTextsWithATimeOrWithout) {
  makeTable(u"moments", u"at " + std::u16string(isMariaDb() ? u"DATETIME" : u"TIMESTAMP"));
  makeTable(u"notes", u"day VARCHAR(20)");
  run(u"INSERT INTO moments VALUES ('2026-01-05 00:00:00'), ('2026-01-06 10:00:00')");
  run(u"INSERT INTO notes VALUES ('2026-01-05 00:00:00'), ('2026-01-05'), ('2026-01-06 10:00:00'), ('2026-01-06')");
  const auto count = [&](std::u16string_view from, std::u16string_view to, QELinkOperatorEnum comparison) {
    startQuery();
    require({from, to});
    link(from, to, QEInnerJoin, comparison);
    return rowsOfQuery().size();
  };
  EXPECT_EQ(count(u"moments.at", u"2:notes.day", QEEqualLink), 3u);
  EXPECT_EQ(count(u"moments.at", u"2:notes.day", QENotEqualLink), 5u);
  EXPECT_EQ(count(u"2:notes.day", u"moments.at", QEEqualLink), 3u);
}

// Whichever of the two is looked up, and though each has its own form for a value.
TEST_F(QueriedRows, MeetThoseOfASqliteFile) {
  constexpr int rowCount = 1000;
  std::u16string values;
  for (int i = 0; i < rowCount; ++i) {
    char text[100];
    std::snprintf(text, sizeof text, "%s(%d, '10:00:%02d.%03d', %.17g)", i ? ", " : "", i, i % 60, i, (i + 1) / 7.0);
    values += fromUtf8(text);
  }
  makeTable(u"here",
            u"id INTEGER, clock " + std::u16string(isSqlite() ? u"TIME" : u"TIME(3)") + u", x DOUBLE PRECISION");
  run(u"INSERT INTO here VALUES " + values);
  runInFile({u"CREATE TABLE there (id INTEGER, clock TIME, x DOUBLE)", u"INSERT INTO there VALUES " + values});
  for (const std::u16string column : {u"clock", u"x"}) {
    for (const auto& [from, to] :
         {std::pair<std::u16string, std::u16string>(u"here.", u"f:there."), {u"f:there.", u"here."}}) {
      startQuery();
      require({from + u"id", from + column, to + u"id", to + column});
      link(from + column, to + column);
      const Rows rows = rowsOfQuery();
      EXPECT_EQ(rows.size(), rowCount) << toUtf8(from + column);
      for (const std::string& row : rows) {
        const std::size_t half = row.size() / 2;
        ASSERT_EQ(row.substr(0, half), row.substr(half + 1));
      }
    }
  }
}

TEST_F(QueriedRows, HaveDatesBesideOneOfThousandsOfValues) {
  makeTable(u"visits", u"name VARCHAR(10), place VARCHAR(10), day DATE");
  run(u"INSERT INTO visits VALUES ('7999', 'here', '2026-01-05'), ('8000', 'there', '2026-01-06')");
  std::vector<std::u16string> names;
  for (std::int64_t i = 0; i < 8000; ++i) names.push_back(toText(i));
  const Variant list(StringVectorToSafeArray(names), VT_BSTR);
  require({u"visits.place", u"visits.day"});
  const Rows rows = where(condition(u"visits.name", QESelectIfEqual, list));
  ASSERT_EQ(rows.size(), 1);
  EXPECT_TRUE(rows[0].starts_with("here ")) << rows[0];
}

TEST_F(QueriedRows, ByBinaryValuesFailWithAReason) {
  makeTable(u"pictures", u"content " + blobType());
  run(u"INSERT INTO pictures VALUES (" + blob(u"00fe") + u")");
  require({u"pictures.content", u"2:pictures.content"});
  link(u"pictures.content", u"2:pictures.content");
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: " + toUtf8(loadMessage(message::binaryValue))});
}

TEST_F(QueriedRows, HaveTheSameNumbersInEveryLocale) {
  makeTable(u"prices", u"id INTEGER, x DECIMAL(10, 2), y DOUBLE PRECISION");
  run(u"INSERT INTO prices VALUES (1, 1.25, 1.25), (2, 2.5, 2.5)");
  const std::string before = std::setlocale(LC_ALL, nullptr);
  for (const char* locale : {"C", "de_DE.UTF-8", "fr_FR.UTF-8"}) {
    if (!std::setlocale(LC_ALL, locale)) continue;  // not installed
    for (const std::u16string_view column : {u"prices.x", u"prices.y"}) {
      startQuery();
      require({u"prices.x", u"prices.y"});
      query->put_RangeInfo(condition(column, QESelectIfGreaterThan, Variant(1.5)).get());
      EXPECT_EQ(rowsOfQuery(), Rows{"2.5 2.5"}) << locale;
    }
    startQuery();
    ComPtr<IQESummaryField> average;
    session->CreateSummaryField(average.put());
    average->put_SummaryOperation(QESummaryOp_Average);
    average->put_SummarizedField(field(u"prices.id").get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(average.get());
    EXPECT_EQ(rowsOfQuery(), Rows{"1.5"}) << locale;
  }
  std::setlocale(LC_ALL, before.c_str());
}

TEST_F(QueriedRows, AreFoundByTheBeginningOfWhatIsReadAsAText) {
  makeTable(u"documents", u"id UUID, mark CHAR(5)");
  run(u"INSERT INTO documents VALUES ('a0000000-0000-4000-8000-000000000001', 'a'), "
      u"('b0000000-0000-4000-8000-000000000002', 'b')");
  for (const auto& [name, is, value] : {std::tuple(u"documents.id", QESelectIfStartWith, u"b00"),
                                        {u"documents.id", QESelectIfNotLike, u"a*1"},
                                        {u"documents.mark", QESelectIfLike, u"b"}}) {
    startQuery();
    require({u"documents.mark"});
    query->put_RangeInfo(condition(name, is, Variant(value)).get());
    EXPECT_EQ(rowsOfQuery(), Rows{"b"});
  }
}

TEST_F(QueriedRows, AreFoundByPatternsInAnyLetterCaseWhereTheColumnIgnoresIt) {
  if (!isPostgres() || rows(u"SELECT 1 FROM pg_available_extensions WHERE name = 'citext'").empty()) GTEST_SKIP();
  run(u"CREATE EXTENSION IF NOT EXISTS citext");
  makeTable(u"people", u"name CITEXT, mark VARCHAR(10)");
  run(u"INSERT INTO people VALUES ('Ann', 'Ann'), ('bob', 'bob')");
  require({u"people.name"});
  EXPECT_EQ(where(condition(u"people.name", QESelectIfLike, Variant(u"a*"))), Rows{"Ann"});
  EXPECT_EQ(where(condition(u"people.mark", QESelectIfLike, Variant(u"a*"))), Rows());
}

// SQLite ends a right join when a table is made before the join has come to the rows without a match.
TEST_F(QueriedRows, OuterJoinsGoOnWhileOthersLookForValues) {
  makeTable(u"few", u"t VARCHAR(10)");
  makeTable(u"many", u"t VARCHAR(10)");
  run(u"INSERT INTO few VALUES ('a')");
  std::u16string rows = u"('a')";
  for (int i = 1; i < 3'000; ++i) rows += i < 2'000 ? u", ('a')" : u", ('b')";
  run(u"INSERT INTO many VALUES " + rows);
  require({u"few.t", u"many.t"});
  link(u"few.t", u"many.t", QERightOuterJoin);
  ComPtr<IQERowset> joined;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, joined.put()), S_OK);
  startQuery();
  require({u"few.t"});
  EXPECT_EQ(where(condition(u"few.t", QESelectIfEqual, Variant(u"a"))), Rows{"a"});
  EXPECT_EQ(rowsOf(joined).size(), 3'000u) << reason();
}

// One source has truth values, another one writes numbers for them.
TEST_F(QueriedRows, OnlyOneIsTrueAndOnlyZeroIsFalse) {
  makeTable(u"numbers", u"n INTEGER");
  makeTable(u"truths", u"t " + std::u16string(isMariaDb() ? u"BIT(1)" : u"BOOLEAN"));
  run(u"INSERT INTO numbers VALUES (0), (1), (5), (NULL)");
  run(u"INSERT INTO truths VALUES (TRUE), (FALSE), (NULL)");
  const Rows pairs{"0 False", "1 True"};
  for (const bool startsWithNumbers : {true, false}) {
    startQuery();
    require({u"numbers.n", u"2:truths.t"});
    if (startsWithNumbers) link(u"numbers.n", u"2:truths.t");
    else link(u"2:truths.t", u"numbers.n");
    EXPECT_EQ(rowsOfQuery(), startsWithNumbers ? pairs : (Rows{"False 0", "True 1"}));
  }
  for (const bool startsWithNumbers : {true, false}) {
    startQuery();
    require({u"numbers.n", u"2:truths.t"});
    if (startsWithNumbers) link(u"numbers.n", u"2:truths.t", QEInnerJoin, QENotEqualLink);
    else link(u"2:truths.t", u"numbers.n", QEInnerJoin, QENotEqualLink);
    EXPECT_EQ(rowsOfQuery(), startsWithNumbers ? (Rows{"0 True", "1 False", "5 False", "5 True"})
                                               : (Rows{"False 1", "False 5", "True 0", "True 5"}));
  }
  startQuery();
  require({u"numbers.n", u"2:truths.t"});
  EXPECT_EQ(where(condition(u"numbers.n", QESelectIfEqual, Variant(field(u"2:truths.t").get()))), pairs);
  EXPECT_EQ(where(condition(u"2:truths.t", QESelectIfEqual, Variant(field(u"numbers.n").get()))), pairs);
}

TEST_F(QueriedRows, AreOnlySummarizedByOneSource) {
  makeTable(u"buyers", u"id INTEGER");
  makeTable(u"sales", u"buyer INTEGER, amount INTEGER");
  run(u"INSERT INTO buyers VALUES (1), (2)");
  run(u"INSERT INTO sales VALUES (1, 10), (1, 20), (2, 30)");
  const auto startSumOf = [&](const ComPtr<IQEField>& amount) {
    startQuery();
    ComPtr<IQESummaryField> sum;
    session->CreateSummaryField(sum.put());
    sum->put_SummarizedField(amount.get());
    sum->put_SummaryOperation(QESummaryOp_Sum);
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(sum.get());
  };
  const auto sumOver = [&](std::u16string_view id) {
    startSumOf(field(u"sales.amount"));
    link(id, u"sales.buyer");
    return where(condition(id, QESelectIfGreaterThan, Variant(0)));
  };
  EXPECT_EQ(sumOver(u"buyers.id"), Rows{"60"});
  EXPECT_TRUE(sumOver(u"2:buyers.id").at(0).starts_with("failed: Grouping/summaries"));

  startSumOf(fieldsOfCommand(u"SELECT amount FROM sales").at(0));
  EXPECT_TRUE(rowsOfQuery().at(0).starts_with("failed: Grouping/summaries"));
}

TEST_F(QueriedRows, SummariesAreChosenByWhetherTheyHaveADeviation) {
  if (isSqlite()) GTEST_SKIP() << "has no deviations";
  makeTable(u"marks", u"mark INTEGER");
  run(u"INSERT INTO marks VALUES (1), (2)");
  const auto summary = [&](QESummaryOpTypeEnum operation) {
    ComPtr<IQESummaryField> summary;
    session->CreateSummaryField(summary.put());
    summary->put_SummarizedField(field(u"marks.mark").get());
    summary->put_SummaryOperation(operation);
    return summary;
  };
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(summary(QESummaryOp_Count).get());
  const auto deviation = summary(QESummaryOp_PopStandardDev);
  query->put_GroupRangeInfo(condition(deviation, QESelectIfNotIsNull).get());
  EXPECT_EQ(rowsOfQuery(), Rows{"2"});
  query->put_GroupRangeInfo(condition(deviation, QESelectIfIsNull).get());
  EXPECT_EQ(rowsOfQuery(), Rows{});
}

// A source that groups, sorts and joins tests them itself; those of a procedure or a command are the engine's to test.
TEST_F(QueriedRows, ConditionsThatStateNothingLeaveNothingOut) {
  makeTable(u"stated", u"x INTEGER");
  run(u"INSERT INTO stated VALUES (1), (2), (3)");
  require({u"stated.x"});
  Node empty, appended;
  session->CreateRangeInfoNode(empty.put());
  session->CreateRangeInfoNode(appended.put());
  appended->AppendANDedCriteria(condition(u"stated.x", QESelectIfGreaterThan, Variant(1)).get());
  EXPECT_EQ(where(empty), (Rows{"1", "2", "3"}));
  EXPECT_EQ(where(appended), (Rows{"2", "3"}));
  EXPECT_EQ(where(join(QERange_OrNode, {empty, condition(u"stated.x", QESelectIfEqual, Variant(1))})), Rows{"1"});
  EXPECT_EQ(where(join(QERange_AndNode, {})), (Rows{"1", "2", "3"}));
  EXPECT_EQ(where(join(QERange_OrNode, {})), Rows());
}

TEST_F(QueriedRows, ConditionsWithoutAColumnAreDecided) {
  makeTable(u"decided", u"x INTEGER, y INTEGER");
  run(u"INSERT INTO decided VALUES (1, 10), (2, 20), (3, 30)");
  require({u"decided.x"});
  const auto five = parameter(Variant(5));
  const Node isFive = condition(five, QESelectIfEqual, Variant(5));
  const Node isSix = condition(five, QESelectIfEqual, Variant(6));
  const Node isOne = condition(u"decided.x", QESelectIfEqual, Variant(1));
  const Rows all{"1", "2", "3"};
  EXPECT_EQ(where(isFive), all);
  EXPECT_EQ(where(isSix), Rows());
  EXPECT_EQ(where(join(QERange_OrNode, {isSix, isOne})), Rows{"1"});
  EXPECT_EQ(where(join(QERange_OrNode, {isFive, isOne})), all);
  EXPECT_EQ(where(join(QERange_AndNode, {isFive, isOne})), Rows{"1"});
  EXPECT_EQ(where(join(QERange_AndNode, {isSix, isOne})), Rows());

  const Variant y(field(u"decided.y").get()), x(field(u"decided.x").get());
  const auto twenty = parameter(Variant(20));
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, y)), Rows{"2"});
  EXPECT_EQ(where(condition(twenty, QESelectIfLessThan, y)), Rows{"3"});
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, range(x, y))), (Rows{"2", "3"}));
  EXPECT_EQ(where(condition(twenty, QESelectIfNotEqual, range(x, y))), Rows{"1"});
  EXPECT_EQ(where(condition(twenty, QESelectIfEqual, list({Variant(1), y}))), Rows{"2"});
  EXPECT_EQ(where(condition(u"decided.y", QESelectIfEqual, Variant(twenty.get()))), Rows{"2"});
  EXPECT_EQ(where(condition(u"decided.y", QESelectIfNotEqual, list({Variant(twenty.get()), Variant(10)}))), Rows{"3"});
}

// Whatever else the same range is compared with.
TEST_F(QueriedRows, RangesAreComparedAsTheirFieldIs) {
  makeTable(u"ranged", u"n INTEGER, t VARCHAR(10)");
  run(u"INSERT INTO ranged VALUES (1, '1'), (2, '2'), (3, '3'), (10, '10'), (20, '20')");
  require({u"ranged.n"});
  const Variant twoToTen(parameter(range(Variant(2), Variant(10))).get());
  const Variant oneToTwenty(parameter(range(Variant(1), Variant(20))).get());
  const auto both = [&](const Variant& value) {
    return where(join(QERange_AndNode, {condition(u"ranged.t", QESelectIfEqual, value),
                                        condition(u"ranged.n", QESelectIfEqual, value)}));
  };
  EXPECT_EQ(both(twoToTen), Rows());  // no text lies between '2' and '10'
  EXPECT_EQ(both(oneToTwenty), (Rows{"1", "10", "2", "20"}));
  EXPECT_EQ(both(list({Variant(3), oneToTwenty})), (Rows{"1", "10", "2", "20", "3"}));
  EXPECT_EQ(both(range(Variant(1), Variant(20))), (Rows{"1", "10", "2", "20"}));
}

TEST_F(QueriedRows, NothingIsEqualToNothing) {
  makeTable(u"missing", u"x INTEGER");
  run(u"INSERT INTO missing VALUES (1), (2), (NULL)");
  require({u"missing.x"});
  const Variant nothings[] = {Variant(), list({}), list({Variant()})};
  for (const Variant& nothing : nothings) {
    EXPECT_EQ(where(condition(u"missing.x", QESelectIfEqual, nothing)), Rows());
    EXPECT_EQ(where(condition(u"missing.x", QESelectIfNotEqual, nothing)), (Rows{"1", "2"}));
  }
  const Variant one = list({Variant(1), Variant()});
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfEqual, one)), Rows{"1"});
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfNotEqual, one)), Rows{"2"});
  EXPECT_EQ(where(condition(u"missing.x", QESelectIfIsNull)), Rows{"-"});
}

TEST_F(QueriedRows, TopNBringsItsTable) {
  makeTable(u"sellers", u"id INTEGER, name VARCHAR(10)");
  makeTable(u"sales", u"seller INTEGER, amount INTEGER");
  run(u"INSERT INTO sellers VALUES (1, 'Ann'), (2, 'Bob'), (3, 'Cid')");
  run(u"INSERT INTO sales VALUES (1, 10), (2, 30), (3, 20)");
  require({u"sellers.name"});
  link(u"sellers.id", u"sales.seller");
  ComPtr<IQESummaryField> sum;
  session->CreateSummaryField(sum.put());
  sum->put_SummarizedField(field(u"sales.amount").get());
  ComPtr<IQETopNInfo> top;
  session->CreateTopNInfo(top.put());
  top->put_GroupField(field(u"sellers.name").get());
  top->put_SummaryField(sum.get());
  top->put_NumberToDo(1);
  ask(query.get(), &IQEQueryInfo::get_TopNInfos)->Add(top.get());
  EXPECT_EQ(rowsOfQuery(), Rows{"Bob"});

  session->report(E_FAIL, message::expressionsNotSupported);
  const std::string earlier = reason();
  top->put_SummaryField(nullptr);
  EXPECT_EQ(rowsOfQuery(), Rows{"Cid"});
  EXPECT_EQ(reason(), earlier);
}

struct JoinedRowsOfQueries : QueriedRows {
  JoinedRowsOfQueries() {
    for (const char16_t* name : {u"jm", u"ja", u"jb", u"jc"}) makeTable(name, u"id INTEGER, x INTEGER");
    run(u"INSERT INTO jm VALUES (1, 1), (2, 2), (3, 3)");
    run(u"INSERT INTO ja VALUES (1, 10), (1, 11), (2, 20)");
    run(u"INSERT INTO jb VALUES (1, 100), (3, 300)");
    run(u"INSERT INTO jc VALUES (10, 1), (20, 300), (11, 100), (10, 100)");
    require({u"jm.id", u"2:ja.x", u"3:jb.x"});
  }
};

TEST_F(JoinedRowsOfQueries, StandSideBySideWhicheverWayTheyAreLinked) {
  link(u"jm.id", u"2:ja.id", QEParallelJoin);
  link(u"3:jb.id", u"jm.id", QEParallelJoin);
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 100 1", "1 11 1 - -", "2 20 2 - -", "3 - - 300 3"}));
}

TEST_F(JoinedRowsOfQueries, KeepTheirParentsBesideRowsThatLackTheirOwn) {
  startQuery();
  require({u"jm.id", u"2:ja.x", u"3:jc.x"});
  link(u"jm.id", u"2:ja.id", QEParallelJoin);
  link(u"2:ja.x", u"3:jc.id");
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 1 10", "1 10 1 100 10", "1 11 1 100 11", "2 20 2 300 20", "3 - - - -"}));
}

TEST_F(JoinedRowsOfQueries, MeetInARing) {
  startQuery();
  require({u"jm.id", u"2:ja.x", u"3:jb.x", u"4:jc.id"});
  link(u"jm.id", u"2:ja.id");
  link(u"jm.id", u"3:jb.id");
  link(u"2:ja.x", u"4:jc.id");
  link(u"3:jb.x", u"4:jc.x");
  EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 1 100 1 10 100", "1 11 1 100 1 11 100"}));
}

TEST_F(JoinedRowsOfQueries, TellWhyATableWithoutALinkHasNone) {
  ComPtr<IQERowset> rowset;
  query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put());
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_ParameterOutputValues));
  EXPECT_EQ(rowsOf(rowset).size(), 18u);
  run(u"ALTER TABLE jb RENAME TO jd");
  EXPECT_NE(rowsOfQuery().at(0).find("jb"), std::string::npos) << rowsOfQuery().at(0);
  run(u"ALTER TABLE jd RENAME TO jb");
  connection(u'3')->Close();
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: This operation is not valid for a closed connection."});
}

TEST_F(JoinedRowsOfQueries, RunAProcedureOnceForAllOfThem) {
  if (!isPostgres()) GTEST_SKIP() << "other sources don't list the columns of a procedure";
  makeTable(u"jcalls", u"id INTEGER");
  run(u"CREATE FUNCTION jcall() RETURNS TABLE (id INTEGER, x INTEGER) LANGUAGE sql AS "
      u"'INSERT INTO jcalls VALUES (1); SELECT id, x FROM ja'");
  const auto open = [&] {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK) << reason();
    return rowset;
  };
  for (const QEJoinTypeEnum type : {QEInnerJoin, QELeftOuterJoin, QEUnknownJoin}) {
    startQuery();
    require({u"jm.id", u"2:jcall.id", u"2:jcall.x"});
    if (type != QEUnknownJoin) link(u"jm.id", u"2:jcall.id", type);
    run(u"DELETE FROM jcalls");
    const auto rowset = open();
    ASSERT_TRUE(rowset);
    const Rows found = rowsOf(rowset);
    if (type == QEInnerJoin) EXPECT_EQ(found, (Rows{"1 1 10", "1 1 11", "2 2 20"}));
    else EXPECT_EQ(found.size(), type == QEUnknownJoin ? 9u : 4u);
    EXPECT_EQ(rowset->MoveFirst(), S_OK) << reason();
    EXPECT_EQ(rowsOf(rowset), found);
    EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_ParameterOutputValues));
    EXPECT_EQ(rows(u"SELECT id FROM jcalls").size(), 1u);
  }
  startQuery();
  require({u"jm.id", u"2:jcall.id", u"2:jcall.x"});
  link(u"jm.id", u"2:jcall.id");
  EXPECT_EQ(where(condition(u"2:jcall.x", QESelectIfEqual, Variant(11))), Rows{"1 1 11"});
  run(u"DROP FUNCTION jcall");
}

TEST_F(QueriedRows, ScrollOnlyWhenAsked) {
  makeTable(u"scrolled", u"x INTEGER");
  run(u"INSERT INTO scrolled VALUES (1), (2), (3)");
  require({u"scrolled.x"});
  ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field(u"scrolled.x").get(), VARIANT_TRUE);
  const VARIANT text = Variant(u"SELECT x FROM scrolled ORDER BY x").detach();
  VARIANT reference{};
  reference.vt = VT_BYREF | VT_VARIANT;
  reference.pvarVal = const_cast<VARIANT*>(&text);
  const auto queryOnCommand = [&] {
    ComPtr<IQERowset> command;
    connection()->OpenRowset(reference, QEOpenRowset_ForSchemaOnly, Variant(), command.put());
    const auto table = ask(command.get(), &IQERowset::BuildTableForRowset);
    ComPtr<IQEQueryInfo> query;
    session->CreateQueryInfo(query.put());
    for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
      ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    return query;
  }();
  for (const int options : {QEOpenRowset_Default, QEOpenRowset_ScrollableCursorRequired}) {
    for (IQEQueryInfo* const opened : {query.get(), queryOnCommand.get(), static_cast<IQEQueryInfo*>(nullptr)}) {
      SCOPED_TRACE(testing::Message() << options
                                      << (!opened                 ? " command"
                                          : opened == query.get() ? " query"
                                                                  : " both"));
      ComPtr<IQERowset> rowset;
      const auto wanted = static_cast<QEOpenRowsetOptionEnum>(options);
      const HRESULT result = opened ? opened->OpenRowset(wanted, rowset.put())
                                    : connection()->OpenRowset(reference, wanted, Variant(), rowset.put());
      ASSERT_EQ(result, S_OK) << reason();
      const auto column = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()).front();
      EXPECT_FALSE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
      EXPECT_EQ(rowset->MoveNext(), S_OK);
      const bool scrolls = options != QEOpenRowset_Default;
      EXPECT_EQ(rowset->MovePrevious(), scrolls ? S_OK : QE_E_FORWARD_ONLY);
      if (!scrolls) {
        EXPECT_EQ(reason(), "This rowset does not support moving to the previous or last row.");
      }
      EXPECT_EQ(rowset->MoveLast(), scrolls ? S_OK : QE_E_FORWARD_ONLY);
      EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).lVal, scrolls ? 3 : 2);
      while (rowset->MoveNext() == S_OK) {
      }
      Variant bookmark;
      EXPECT_EQ(rowset->get_Bookmark(&bookmark), QE_E_PAST_END);
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).lVal, 1);
    }
  }
  VariantClear(const_cast<VARIANT*>(&text));
}

// What the engine itself does with them decides on whether they are counted and can be gone back to.
TEST_F(QueriedRows, OfACommandAreCountedAndScroll) {
  makeTable(u"arranged", u"x INTEGER");
  run(u"INSERT INTO arranged VALUES (1), (2), (2)");
  const auto x = fieldsOfCommand(u"SELECT x FROM arranged").at(0);
  const struct {
    const char* what;
    std::function<void()> arrange;
    HRESULT goesBack;
    std::int32_t count;  // 0: unknown
  } cases[] = {
      {"all", [] {}, S_OK, 3},
      {"selected", [&] { query->put_RangeInfo(condition(x, QESelectIfEqual, Variant(2)).get()); }, S_OK, 0},
      {"sorted", [&] { ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(x.get(), VARIANT_TRUE); },
       QE_E_FORWARD_ONLY, 0},
      {"limited", [&] { ask(query.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(2); },
       QE_E_FORWARD_ONLY, 0},
      {"distinct", [&] { query->put_SelectDistinctRecords(VARIANT_TRUE); }, QE_E_FORWARD_ONLY, 0},
  };
  for (const auto& [what, arrange, goesBack, count] : cases) {
    SCOPED_TRACE(what);
    startQuery();
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(x.get());
    arrange();
    ComPtr<IQERowset> rowset;
    ASSERT_EQ(query->OpenRowset(QEOpenRowset_ScrollableCursorRequired, rowset.put()), S_OK) << reason();
    EXPECT_EQ(ask(rowset.get(), &IQERowset::get_RowCount, -1), count);
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(rowset->MovePrevious(), goesBack);
  }
}

TEST_F(QueriedRows, OfAChildFollowItsParentFromBothEnds) {
  makeTable(u"above", u"x INTEGER");
  makeTable(u"below", u"x INTEGER, y INTEGER");
  run(u"INSERT INTO above VALUES (1), (2)");
  run(u"INSERT INTO below VALUES (1, 10), (1, 11), (2, 20), (2, 21)");
  require({u"above.x", u"2:below.y"});
  link(u"above.x", u"2:below.x");
  for (const auto name : {u"above.x", u"2:below.y"})
    ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field(name).get(), VARIANT_TRUE);
  ComPtr<IQERowset> parent;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_ScrollableCursorRequired, parent.put()), S_OK) << reason();
  const auto child = itemsOf<IQERowset>(ask(parent.get(), &IQERowset::get_ChildRowsets).get()).at(0);
  const auto number = [&] {
    const auto column = itemsOf<IQERowsetColumn>(ask(child.get(), &IQERowset::get_Columns).get()).front();
    return VariantToString(ask(column.get(), &IQERowsetColumn::get_Value));
  };

  std::vector<std::u16string> numbers;
  for (const auto move : {&IQERowset::MoveFirst, &IQERowset::MoveNext, &IQERowset::MovePrevious, &IQERowset::MoveLast})
    for (const auto moveParent : {&IQERowset::MoveFirst, &IQERowset::MoveNext}) {
      EXPECT_EQ((parent.get()->*moveParent)(), S_OK);
      EXPECT_EQ((child.get()->*move)(), S_OK);
      numbers.push_back(number());
    }
  EXPECT_EQ(numbers, (std::vector<std::u16string>{u"10", u"20", u"10", u"20", u"11", u"21", u"11", u"21"}));

  // Also when a bookmark led back to a row of the parent's former one.
  parent->MoveFirst();
  child->MoveFirst();
  const Variant bookmark = ask(child.get(), &IQERowset::get_Bookmark);
  parent->MoveNext();
  EXPECT_EQ(child->put_Bookmark(bookmark), S_OK);
  EXPECT_EQ(child->MoveLast(), S_OK);
  EXPECT_EQ(number(), u"21");

  // Without its links it has all rows.
  parent->MoveFirst();
  child->MoveFirst();
  EXPECT_EQ(tv::query<IQERowsetHierarchy>(child)->put_ParentRowsetLinks(nullptr), S_OK);
  EXPECT_EQ(child->MoveNext(), S_OK);
  parent->MoveNext();
  EXPECT_EQ(child->MoveLast(), S_OK);
  EXPECT_EQ(number(), u"21");
}

TEST_F(QueriedRows, NullsAreKnownBeforeTheyAreRead) {
  ComPtr<IQERowset> rowset;
  makeTable(u"nulls", u"x INTEGER");
  run(u"INSERT INTO nulls VALUES (NULL)");
  connection()->OpenRowset(Variant(u"SELECT x FROM nulls"), QEOpenRowset_Default, Variant(), rowset.put());
  ASSERT_TRUE(rowset);
  const auto column = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()).front();
  EXPECT_TRUE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
}

TEST_F(QueriedRows, OfARowsetsTableAreTheSameEachTime) {
  makeTable(u"orders_now", u"id INTEGER, total INTEGER");
  makeTable(u"lines_now", u"order_id INTEGER, text VARCHAR(10)");
  run(u"INSERT INTO orders_now VALUES (1, 10), (2, 20), (3, 30)");
  run(u"INSERT INTO lines_now VALUES (1, 'a'), (1, 'b'), (2, 'c')");
  require({u"orders_now.id", u"orders_now.total"});
  ComPtr<IQERowset> ofQuery, ofCommand;
  query->OpenRowset(QEOpenRowset_Default, ofQuery.put());
  connection()->OpenRowset(Variant(u"SELECT id, total FROM orders_now"), QEOpenRowset_Default, Variant(),
                           ofCommand.put());
  for (const auto& rowset : {ofQuery, ofCommand}) {
    ASSERT_TRUE(rowset);
    const auto fields =
        itemsOf<IQEField>(ask(ask(rowset.get(), &IQERowset::BuildTableForRowset).get(), &IQETable::get_Fields).get());
    startQuery();
    for (const auto& field : fields) ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    const auto plain = query;
    EXPECT_EQ(rowsOfQuery(), (Rows{"1 10", "2 20", "3 30"}));

    startQuery();
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields[0].get());
    require({u"2:lines_now.text"});
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(fields[0].get());
    link->put_ToField(field(u"2:lines_now.order_id").get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    query->put_RangeInfo(condition(fields[1], QESelectIfLessThan, Variant(20)).get());
    for (int i = 0; i < 3; ++i) EXPECT_EQ(rowsOfQuery(), (Rows{"1 10 a 1", "1 10 b 1"}));

    query = plain;
    EXPECT_EQ(rowsOfQuery(), (Rows{"1 10", "2 20", "3 30"}));
  }
}

TEST_F(QueriedRows, OfARowsetsTableHaveTheFractionsOfAverages) {
  makeTable(u"marks", u"mark SMALLINT");
  run(u"INSERT INTO marks VALUES (1), (2)");
  ComPtr<IQESummaryField> average;
  session->CreateSummaryField(average.put());
  average->put_SummarizedField(field(u"marks.mark").get());
  average->put_SummaryOperation(QESummaryOp_Average);
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(average.get());
  ComPtr<IQERowset> rowset;
  ASSERT_EQ(query->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);

  const auto table = ask(rowset.get(), &IQERowset::BuildTableForRowset);
  startQuery();
  for (const auto& field : itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get()))
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  EXPECT_EQ(rowsOfQuery(), Rows{"1.5"});
}

TEST_F(QueriedRows, MeetThoseOfACommandByBinaryKeys) {
  makeTable(u"keyed", u"n INTEGER, k " + blobType());
  run(u"INSERT INTO keyed VALUES (1, " + blob(u"0102") + u"), (2, " + blob(u"0201") + u"), (3, " + blob(u"02") + u")");
  const auto fields = fieldsOfCommand(u"SELECT n, k FROM keyed WHERE n > 1");
  require({u"keyed.n"});
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields.at(0).get());
  ComPtr<IQELink> link;
  session->CreateLink(link.put());
  link->put_FromField(field(u"keyed.k").get());
  link->put_ToField(fields.at(1).get());
  ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  EXPECT_EQ(rowsOfQuery(), (Rows{"2  2 ", "3  3 "}));  // the keys have no text
}

TEST_F(QueriedRows, OfACommandMindTheLetterCaseWhenAsked) {
  makeTable(u"letters", u"x VARCHAR(10)");
  run(u"INSERT INTO letters VALUES ('b'), ('B')");
  const auto x = fieldsOfCommand(u"SELECT x FROM letters").at(0);
  ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(x.get());
  EXPECT_EQ(where(condition(x, QESelectIfEqual, Variant(u"B"))), (Rows{"B", "b"}));
  EXPECT_EQ(rowsOfQuery(QEOpenRowset_CaseSensitiveStringData), Rows{"B"});
}

TEST_F(QueriedRows, OfACommandThatWritesAreKept) {
  if (isSqlite()) return;  // its driver gives none
  makeTable(u"written", u"x INTEGER");
  for (const bool readsAhead : {false, true}) {
    ComPtr<IQEProperty> poolSize;
    ask(session.get(), &IQESession::get_Properties)->get_Item(Variant(u"Record Pool Size"), poolSize.put());
    ASSERT_EQ(poolSize->put_Value(Variant(readsAhead ? 10 : 0)), S_OK);
    ComPtr<IQERowset> rowset;
    connection(readsAhead ? u'2' : u'1')
        ->OpenRowset(Variant(u"INSERT INTO written VALUES (1), (2) RETURNING x"), QEOpenRowset_Default, Variant(),
                     rowset.put());
    ASSERT_TRUE(rowset) << reason();
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(rowsOf(rowset), (Rows{"1", "2"}));
    }
    rowset->Close();
  }
  EXPECT_EQ(show(rows(u"SELECT count(*) + 0 FROM written")[0][0]).back(), '4');
}

// Opened for its columns first, or read again and again by the engine itself.
TEST_F(QueriedRows, OfACommandThatWritesAreWrittenOnce) {
  if (isSqlite()) return;  // its driver gives none
  makeTable(u"once", u"x INTEGER");
  makeTable(u"beside", u"x INTEGER");
  run(u"INSERT INTO beside VALUES (1), (2), (3)");
  const std::u16string insert = u"INSERT INTO once VALUES (1), (2) RETURNING x";
  const auto open = [&](const Variant& source, QEOpenRowsetOptionEnum options = QEOpenRowset_Default) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(connection()->OpenRowset(source, options, Variant(), rowset.put()), S_OK) << reason();
    return rowset;
  };
  const auto openColumns = [&] { return open(Variant(insert), QEOpenRowset_ForSchemaOnly); };
  const auto tableOfColumns = [&] { return ask(openColumns().get(), &IQERowset::BuildTableForRowset); };
  const auto resync = [&](const ComPtr<IQETable>& table) {
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(table->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK) << reason();
  };
  const auto tableByHand = [&] {
    ComPtr<IQETable> table;
    connection()->MakeTable(Bstr(u"made").get(), nullptr, nullptr, Bstr(u"made").get(), QETableType_RowsetTable,
                            VARIANT_TRUE, table.put());
    table->put_RowsetCommandText(Bstr(insert).get());
    resync(table);
    return table;
  };
  const auto sorted = [&](const ComPtr<IQETable>& table) {
    startQuery();
    const auto fields = itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(fields.at(0).get());
    ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(fields.at(0).get(), VARIANT_FALSE);
    return fields.at(0);
  };
  const auto joined = [&](const ComPtr<IQETable>& table, bool isParent) {
    const auto key = sorted(table);
    const auto other = field(u"2:beside.x");
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField((isParent ? key : other).get());
    link->put_ToField((isParent ? other : key).get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(other.get());
  };
  const auto openQuery = [&] {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK) << reason();
    return rowset;
  };

  const std::pair<const char*, std::function<ComPtr<IQERowset>()>> ways[] = {
      {"itself", [&] { return open(Variant(insert)); }},
      {"its columns", openColumns},
      {"another one, after its columns", [&] { return openColumns(), openColumns(), open(Variant(insert)); }},
      {"its table", [&] { return open(Variant(tableOfColumns().get())); }},
      {"its table's rowset",
       [&] {
         const auto table = tableOfColumns();
         resync(table);
         ComPtr<IQERowset> rowset;
         table->get_Rowset(Variant(), rowset.put());
         return rowset;
       }},
      {"a table made by hand", [&] { return sorted(tableByHand()), openQuery(); }},
      {"sorted", [&] { return sorted(tableOfColumns()), openQuery(); }},
      {"joined as a parent", [&] { return joined(tableOfColumns(), true), openQuery(); }},
      {"joined as a child", [&] { return joined(tableOfColumns(), false), openQuery(); }},
      {"a child made by hand", [&] { return joined(tableByHand(), false), openQuery(); }},
      {"saved",
       [&] {
         auto rowset = open(Variant(insert));
         Variant data;
         EXPECT_EQ(rowset->Encapsulate(Variant(), QESaveFormat_Default, 0, QEEncapsulateRowset_Default, &data), S_OK);
         return rowset;
       }},
  };
  const auto written = [&] { return rows(u"SELECT x FROM once").size(); };
  for (const auto& [way, openIt] : ways) {
    SCOPED_TRACE(way);
    run(u"DELETE FROM once");
    const auto rowset = openIt();
    ASSERT_TRUE(rowset);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(rowset->MoveFirst(), S_OK) << reason();
      Rows found = rowsOf(rowset);
      if (found.size() == 3) found.pop_back();  // of the other table alone
      EXPECT_TRUE(found == (Rows{"1", "2"}) || found == (Rows{"1 1", "2 2"})) << testing::PrintToString(found);
    }
    EXPECT_EQ(written(), 2u);
  }

  // Rows that somebody else has taken don't come back by writing others.
  const auto columns = openColumns();
  const auto taken = open(Variant(insert));
  run(u"DELETE FROM once");
  EXPECT_EQ(columns->MoveFirst(), E_FAIL);
  EXPECT_EQ(reason(),
            "The command has run already, and may change data when it runs again. Open a new rowset to run it.");
  EXPECT_EQ(written(), 0u);
  open(Variant(insert));
  EXPECT_EQ(written(), 2u);
}

TEST_F(QueriedRows, AreNoneOfACommandThatOnlyWrites) {
  makeTable(u"silent", u"x INTEGER");
  const std::u16string command = u"INSERT INTO silent VALUES (1)";
  for (const bool isOtherFirst : {false, true}) {
    ComPtr<IQERowset> columns, rowset;
    EXPECT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_ForSchemaOnly, Variant(), columns.put()), S_OK);
    ASSERT_TRUE(columns) << reason();
    if (isOtherFirst) connection()->OpenRowset(Variant(command), QEOpenRowset_Default, Variant(), rowset.put());
    else rowset = columns;
    ASSERT_TRUE(rowset) << reason();
    for (int i = 0; i < 2; ++i) rowset->MoveFirst();
    EXPECT_EQ(rowsOf(rowset), Rows());
    EXPECT_EQ(rows(u"SELECT x FROM silent").size(), isOtherFirst ? 2u : 1u);
  }
}

TEST_F(QueriedRows, OfACommandThatOnlyReadsAreThoseOfNow) {
  makeTable(u"present", u"x INTEGER");
  run(u"INSERT INTO present VALUES (0)");
  for (const char16_t* command : {u"-- all of it\nSELECT x FROM present", u"/* all */ SELECT x FROM present",
                                  u"SELECT x FROM present WHERE 'update' <> ''", u"(SELECT x FROM present)"}) {
    if (isSqlite() && command[0] == u'(') continue;
    run(u"UPDATE present SET x = 1");
    ComPtr<IQERowset> columns, rowset;
    ASSERT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_ForSchemaOnly, Variant(), columns.put()), S_OK);
    run(u"UPDATE present SET x = 2");
    ASSERT_EQ(connection()->OpenRowset(Variant(command), QEOpenRowset_Default, Variant(), rowset.put()), S_OK);
    EXPECT_EQ(rowsOf(rowset), Rows{"2"}) << toUtf8(command);
  }
}

TEST_F(QueriedRows, OfACommandThatHasLostAColumnFailByItsName) {
  makeTable(u"losing", u"a INTEGER, b INTEGER");
  makeTable(u"beside", u"x INTEGER");
  run(u"INSERT INTO losing VALUES (1, 1)");
  run(u"INSERT INTO beside VALUES (1)");
  ComPtr<IQETable> command;
  connection()->MakeTable(Bstr(u"command").get(), nullptr, nullptr, Bstr(u"command").get(), QETableType_RowsetTable,
                          VARIANT_TRUE, command.put());
  command->put_RowsetCommandText(Bstr(u"SELECT * FROM losing").get());
  const auto resync = [&] {
    QEChangeTypeEnum changes[4]{};
    EXPECT_EQ(command->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK) << reason();
  };
  resync();
  const auto fields = itemsOf<IQEField>(ask(command.get(), &IQETable::get_Fields).get());
  const auto &a = fields.at(0), &b = fields.at(1);
  run(u"ALTER TABLE losing DROP COLUMN b");
  resync();

  const auto require = [&](const ComPtr<IQEField>& field) {
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  };
  const auto linkWithOther = [&](bool isParent) {
    const auto other = field(u"2:beside.x");
    require(other);
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField((isParent ? b : other).get());
    link->put_ToField((isParent ? other : b).get());
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  };
  const std::function<void()> uses[] = {
      [&] { require(b); },
      [&] { ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(b.get(), VARIANT_TRUE); },
      [&] { query->put_RangeInfo(condition(b, QESelectIfEqual, Variant(1)).get()); },
      [&] { linkWithOther(true); },
      [&] { linkWithOther(false); },
  };
  for (const auto& use : uses) {
    startQuery();
    require(a);
    use();
    EXPECT_EQ(rowsOfQuery(), Rows{"failed: The rowset has no column 'b'."}) << &use - uses;
  }
  startQuery();
  require(a);
  EXPECT_EQ(rowsOfQuery(), Rows{"1"});
}

// Most of them name no columns for their results.
TEST_F(QueriedRows, OfProceduresNeedNoListedColumns) {
  if (isSqlite()) return;  // it has none
  makeTable(u"called", u"a INTEGER, b VARCHAR(10)");
  run(u"INSERT INTO called VALUES (3, 'x'), (4, 'y')");
  const std::vector<std::u16string> postgres = {
      u"FUNCTION call_rows(n INTEGER) RETURNS SETOF called LANGUAGE sql AS 'SELECT * FROM called WHERE a > n'",
      u"PROCEDURE call_nothing(n INTEGER) LANGUAGE sql AS 'DELETE FROM called WHERE a = n'",
      u"PROCEDURE call_out(n INTEGER, INOUT m INTEGER) LANGUAGE plpgsql AS 'BEGIN m := n * 2; END'",
      u"FUNCTION call_row(n INTEGER, OUT m INTEGER, OUT t TEXT) LANGUAGE sql AS 'SELECT n * 2, ''after'''",
      u"FUNCTION call_texts(n INTEGER) RETURNS SETOF TEXT LANGUAGE sql AS 'SELECT b FROM called'",
      u"FUNCTION call_value(n INTEGER) RETURNS INTEGER LANGUAGE sql AS 'SELECT n + 1'",
      u"FUNCTION call_writing(n INTEGER) RETURNS SETOF called LANGUAGE sql AS "
      u"'INSERT INTO called VALUES (n * 3, ''z'') RETURNING *'"};
  const std::vector<std::u16string> mariaDb = {
      u"PROCEDURE call_rows(n INTEGER) SELECT * FROM called WHERE a > n",
      u"PROCEDURE call_nothing(n INTEGER) DELETE FROM called WHERE a = n",
      u"PROCEDURE call_out(n INTEGER, OUT m INTEGER) SET m = n * 2",
      u"PROCEDURE call_both(n INTEGER, OUT m INTEGER, OUT t VARCHAR(10)) BEGIN "
      u"SELECT * FROM called WHERE a > n; SELECT 'more'; "
      u"SET m = n * 2, t = 'after'; END",
      u"PROCEDURE call_namesakes(n INTEGER, OUT m INTEGER) BEGIN "
      u"SELECT called.a AS m FROM called WHERE called.a = n; SET m = n * 2; END",
      u"PROCEDURE call_exact(n BIGINT UNSIGNED, OUT a BIGINT UNSIGNED, OUT b BLOB, OUT c TIME, "
      u"OUT d SMALLINT UNSIGNED) SET a = 18446744073709551615, b = 'x', c = '-100:00:00', d = 65000",
      u"PROCEDURE call_failing(n INTEGER) BEGIN "
      u"INSERT INTO called VALUES (n, 'once'); SELECT * FROM no_table; END",
      u"FUNCTION call_value(n INTEGER) RETURNS INTEGER DETERMINISTIC RETURN n + 1",
      u"PROCEDURE call_writing(n INTEGER) INSERT INTO called VALUES (n * 3, 'z') "
      u"RETURNING a, b"};
  for (const std::u16string& procedure : isPostgres() ? postgres : mariaDb) run(u"CREATE " + procedure);
  const auto call = [&](const char16_t* name) { return rowsOfCall(name, u"n", Variant(3)); };
  EXPECT_EQ(call(u"call_rows"), Rows{"4 y"});
  EXPECT_EQ(call(u"call_out"), Rows{"out 6"});
  if (isMariaDb()) {
    EXPECT_EQ(call(u"call_both"), (Rows{"4 y", "out 6", "out after"}));
    EXPECT_EQ(call(u"call_namesakes"), (Rows{"3", "out 6"}));
    EXPECT_EQ(call(u"call_exact"), (Rows{"out 18446744073709551615", "out 8209:x", "out ", "out "}));
    EXPECT_NE(call(u"call_failing").at(0).find("no_table"), std::string::npos);
    EXPECT_EQ(rows(u"SELECT a FROM called WHERE b = 'once'").size(), 1u);
    run(u"DELETE FROM called WHERE b = 'once'");
  } else {
    EXPECT_EQ(call(u"call_row"), (Rows{"out 6", "out after"}));
    EXPECT_EQ(call(u"call_texts"), (Rows{"x", "y"}));
  }
  EXPECT_EQ(call(u"call_value"), Rows{"out 4"});
  EXPECT_EQ(call(u"call_nothing"), Rows());
  EXPECT_EQ(rows(u"SELECT a FROM called").size(), 1u);
  EXPECT_EQ(call(u"call_writing"), Rows{"9 z"});
  EXPECT_EQ(rows(u"SELECT a FROM called").size(), 2u);
  startQuery();
  EXPECT_EQ(rowsOfQuery(), Rows{"failed: The query has no field of a table. Add the fields that it should read."});
  for (const std::u16string& procedure : isPostgres() ? postgres : mariaDb)
    run(u"DROP " + procedure.substr(0, procedure.find(u'(')));
}

// A source gives all of them, in its order.
TEST_F(QueriedRows, OfAProcedureHaveEachFieldsOwnType) {
  if (!isPostgres()) GTEST_SKIP() << "only there has a procedure fields before it runs";
  run(u"CREATE FUNCTION mixed_row() RETURNS TABLE(i INTEGER, bo BOOLEAN, n NUMERIC(10, 2), x REAL, t TEXT) "
      u"LANGUAGE sql AS $$ SELECT 7, true, 1.25, 0.5, 'x' $$");
  makeTable(u"sevens", u"i INTEGER");
  run(u"INSERT INTO sevens VALUES (7)");
  const std::pair<std::u16string, std::string> columns[] = {
      {u"i", "7"}, {u"bo", "True"}, {u"n", "1.25"}, {u"x", "0.5"}, {u"t", "x"}};
  for (const auto& first : columns) {
    for (const auto& second : columns) {
      if (first == second) continue;
      SCOPED_TRACE(toUtf8(first.first + u", " + second.first));
      const bool areInOrder = &first < &second;
      const std::string expected = (areInOrder ? first : second).second + " " + (areInOrder ? second : first).second;
      startQuery();
      require({u"mixed_row." + first.first, u"mixed_row." + second.first});
      EXPECT_EQ(rowsOfQuery(), Rows{expected});
    }
  }
  startQuery();
  require({u"mixed_row.bo", u"mixed_row.i", u"2:sevens.i"});
  link(u"mixed_row.i", u"2:sevens.i");
  EXPECT_EQ(rowsOfQuery(), Rows{"7 True 7"});
  run(u"DROP FUNCTION mixed_row");
}

// The types of the arguments tell procedures with one name apart.
TEST_F(QueriedRows, OfProceduresWithOneNameAreTheDescribedOnes) {
  if (!isPostgres()) GTEST_SKIP() << "has no such procedures";
  run(u"CREATE SCHEMA named");
  run(u"CREATE TYPE named.\"Mood\" AS ENUM ('glad')");
  run(u"CREATE DOMAIN named.short_text AS VARCHAR(10)");
  const struct {
    std::u16string type;
    Variant value;
    std::string text;
  } cases[] = {{u"SMALLINT", Variant(5), "5"},
               {u"INTEGER", Variant(5), "5"},
               {u"BIGINT", Variant(5), "5"},
               {u"REAL", Variant(0.5), "0.5"},
               {u"DOUBLE PRECISION", Variant(0.5), "0.5"},
               {u"NUMERIC(10, 2)", Variant(1.25), "1.25"},
               {u"MONEY", Variant(1.25), "$1.25"},
               {u"OID", Variant(5), "5"},
               {u"BOOLEAN", Variant(true), "true"},
               {u"VARCHAR(3)", Variant(u"longer"), "longer"},
               {u"CHAR(3)", Variant(u"longer"), "longer"},
               {u"\"char\"", Variant(u"c"), "c"},
               {u"named.\"Mood\"", Variant(u"glad"), "glad"},
               {u"named.short_text", Variant(u"short"), "short"},
               {u"UUID", Variant(u"a0000000-0000-4000-8000-000000000001"), "a0000000-0000-4000-8000-000000000001"},
               {u"INTEGER[]", Variant(u"{1,2}"), "{1,2}"},
               {u"BIT(3)", Variant(u"101"), "101"},
               {u"INTERVAL", Variant(u"01:00:00"), "01:00:00"},
               {u"TIMETZ", Variant(u"10:00:00+00"), "10:00:00+00"},
               {u"JSONB", Variant(u"[1]"), "[1]"},
               {u"XML", Variant(u"<a/>"), "<a/>"},
               {u"TEXT", Variant(u"any"), "any"}};
  const auto make = [&](const std::u16string& name, const std::u16string& type, const std::u16string& result) {
    const std::u16string body = u" LANGUAGE sql AS $$ SELECT " + result + u" $$";
    run(u"CREATE FUNCTION named.rows" + name + u"(a " + type + u") RETURNS TABLE(b TEXT)" + body);
    run(u"CREATE FUNCTION named.value" + name + u"(a " + type + u") RETURNS TEXT" + body);
    run(u"CREATE FUNCTION named.output" + name + u"(a " + type + u", OUT b TEXT)" + body);
    run(u"CREATE PROCEDURE named.call" + name + u"(a " + type + u", INOUT b TEXT)" + body);
  };
  std::int64_t number = 0;
  for (const auto& [type, value, text] : cases) {
    SCOPED_TRACE(toUtf8(type));
    const std::u16string name = toText(++number);
    make(name, type, u"COALESCE(a::TEXT, 'nothing')");
    for (const bool isAlone : {true, false}) {
      SCOPED_TRACE(isAlone);
      for (const std::u16string other : {u"TEXT", u"INTEGER", u"DATE"})
        if (!isAlone && other != type) make(name, other, u"'another'");
      for (const auto& [argument, expected] : {std::pair(value, text), {Variant(), std::string("nothing")}}) {
        EXPECT_EQ(rowsOfCall(u"named.rows" + name, u"a", argument), Rows{expected});
        for (const std::u16string kind : {u"value", u"output", u"call"})
          EXPECT_EQ(rowsOfCall(u"named." + kind + name, u"a", argument), Rows{"out " + expected}) << toUtf8(kind);
      }
    }
  }

  // One that takes any number of them.
  run(u"CREATE FUNCTION named.list(VARIADIC a INTEGER[]) RETURNS TABLE(b TEXT) LANGUAGE sql AS 'SELECT a::TEXT'");
  run(u"CREATE FUNCTION named.list(a TEXT, c TEXT) RETURNS TABLE(b TEXT) LANGUAGE sql AS $$ SELECT 'another' $$");
  EXPECT_EQ(rowsOfCall(u"named.list", u"a", Variant(u"5")), Rows{"{5}"});

  // Though they have been made anew, in another order.
  run(u"DROP FUNCTION named.rows" + toText(number) + u"(TEXT)");
  run(u"CREATE FUNCTION named.rows" + toText(number) + u"(a TEXT) RETURNS TABLE(b TEXT) LANGUAGE sql AS 'SELECT a'");
  EXPECT_EQ(rowsOfCall(u"named.rows" + toText(number), u"a", Variant(u"5")), Rows{"5"});
  run(u"DROP SCHEMA named CASCADE");
}

}  // namespace
}  // namespace tv
