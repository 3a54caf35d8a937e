// What hosts get to see of a source's rows.

#include <tvplatform/text.h>
#include <tvqe/query.h>

#include <array>
#include <cstring>

#include "core/collection.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "drivers/host_connection.h"
#include "host_buffers.h"
#include "temporary_directory.h"

namespace tv {
namespace {

// Opens rowsets the way a host does and checks values, types, moves and failures against what was
// written. Tables are made and filled by makeTable() and run(), over a connection apart from
// hostConnection_, on which openRowset() works. HostBuffers adds memory that the rowset fills as
// it moves, and JoinedHostBuffers does the same for a query that links tables of two connections.
// A rowset stands on its first row once it is open, so tests read before they move; MoveNext()
// gives S_FALSE behind the last row.
class HostRowset : public HostConnection {
 protected:
  ComPtr<IQERowset> openRowset(const std::u16string& command) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(hostConnection_->OpenRowset(Variant(command), QEOpenRowset_CommandTextType, Variant(), rowset.put()),
              S_OK);
    return rowset;
  }
  static std::vector<ComPtr<IQERowsetColumn>> columnsOf(const ComPtr<IQERowset>& rowset) {
    return itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
  }
  static Variant value(const ComPtr<IQERowset>& rowset, std::size_t column = 0) {
    return ask(columnsOf(rowset).at(column).get(), &IQERowsetColumn::get_Value);
  }
};

TEST_F(HostRowset, RunsMariaDbsCommandsThatHoldOthers) {
  if (!isMariaDb()) GTEST_SKIP() << "needs MariaDB";
  makeTable(u"host_counts", u"a INTEGER, b INTEGER");
  run(u"CREATE OR REPLACE PROCEDURE host_two() BEGIN SELECT 1; SELECT 2; END");
  // A CALL that yields two results gives the host the first, so the value is 1 and not 2.
  EXPECT_EQ(VariantGetInt32(value(openRowset(u"CALL host_two()"))), 1);
  run(u"DROP PROCEDURE host_two");
  // This command and the next have semicolons inside, yet each must go to the server as one
  // statement. The IF inserts two rows, the trigger turns each into 1 and 2, and the sum is 2 * (1
  // + 2) = 6.
  run(u"CREATE TRIGGER host_trigger BEFORE INSERT ON host_counts FOR EACH ROW BEGIN SET NEW.a = 1; SET NEW.b = 2; END");
  run(u"IF TRUE THEN INSERT INTO host_counts VALUES (); INSERT INTO host_counts VALUES (); END IF");
  EXPECT_EQ(VariantGetInt32(value(openRowset(u"SELECT SUM(a + b) FROM host_counts"))), 6);
}

// SQLite's driver remembers the columns of a table, and reads on behind the last one that is left.
TEST_F(HostRowset, HasTheColumnsThatAnotherProgramHasLeft) {
  const TemporaryDirectory directory;
  std::vector<std::u16string> tables{u"host_columns"};
  const std::u16string columns = u"a INTEGER, b INTEGER, c VARCHAR(10), d INTEGER";
  makeTable(tables[0], columns);
  if (isSqlite()) {
    const std::u16string attach = u"ATTACH '" + (directory.path() / "other.db").u16string() + u"' AS other";
    // SQLite attaches a database to a single connection, so both the one of run() and the host's
    // need it. The second table has the name of the first, which tells whether remembered columns
    // are kept apart by database.
    run(attach);
    openRowset(attach);
    run(u"CREATE TABLE " + tables.emplace_back(u"other.host_columns") + u" (" + columns + u")");
  }
  const auto texts = [&](const std::u16string& command) {
    std::u16string texts;
    const auto rowset = openRowset(command);
    for (std::size_t i = 0; i < columnsOf(rowset).size(); ++i) texts += VariantToString(value(rowset, i)) + u' ';
    return toUtf8(texts);
  };
  for (const std::u16string& table : tables) {
    run(u"INSERT INTO " + table + u" VALUES (1, 2, 'three', 4)");
    const std::u16string commands[] = {u"SELECT * FROM " + table, u"SELECT h.* FROM " + table + u" h"};
    for (const std::u16string& command : commands) EXPECT_EQ(texts(command), "1 2 three 4 ");
    // The changes build on each other: 1 2 three 4 loses its first value, then its last, then
    // gains a 5. The commands keep their text throughout, so a column list remembered from an
    // earlier run would show as a wrong result.
    for (const auto& [change, expected] : {std::pair(u"DROP COLUMN a", "2 three 4 "),
                                           {u"DROP COLUMN d", "2 three "},
                                           {u"ADD COLUMN e INTEGER DEFAULT 5", "2 three 5 "}}) {
      run(u"ALTER TABLE " + table + u" " + change);  // over a connection of its own
      for (const std::u16string& command : commands) EXPECT_EQ(texts(command), expected);
    }
  }
  if (!isSqlite()) return;
  // SQLite lets a view name a table that doesn't exist and complains when the view is used, so
  // reading other tables has to get past it.
  run(u"CREATE VIEW none AS SELECT * FROM gone");  // which concerns no other command
  EXPECT_EQ(texts(u"SELECT * FROM host_columns"), "2 three 5 ");
}

// MariaDB sends a further result behind the rows of some commands, and other statements wait until that is read.
TEST_F(HostRowset, OfAnyCommandLeavesTheConnectionToOthers) {
  if (!isMariaDb()) GTEST_SKIP() << "needs MariaDB";
  makeTable(u"host_beside", u"a INTEGER");
  run(u"INSERT INTO host_beside VALUES (1), (2), (3)");
  // A handler belongs to the connection that opened it, so this goes over the host's and not
  // through run().
  openRowset(u"HANDLER host_beside OPEN");
  run(u"CREATE OR REPLACE PROCEDURE host_rows() SELECT 1 UNION ALL SELECT 2 UNION ALL SELECT 3");
  run(u"CREATE OR REPLACE PROCEDURE host_two() BEGIN SELECT 1 UNION ALL SELECT 2 UNION ALL SELECT 3; SELECT 4; END");
  const std::u16string commands[] = {u"CALL host_rows()",
                                     u"{call host_two()}",
                                     u"BEGIN NOT ATOMIC SELECT 1 UNION ALL SELECT 2 UNION ALL SELECT 3; END",
                                     u"VALUES (1), (2), (3)",
                                     u"-- three\n (values (1), (2), (3));",
                                     u"VALUES (1), (2) UNION ALL SELECT 3",
                                     u"SET STATEMENT max_statement_time = 10 FOR SELECT 1 UNION ALL SELECT 2 UNION ALL "
                                     u"SELECT 3",
                                     u"SET  -- blanks\n\tSTATEMENT max_statement_time = 10 FOR VALUES (1), (2), (3)",
                                     u"HANDLER host_beside READ FIRST LIMIT 3"};
  const auto other = [&] { EXPECT_EQ(VariantGetInt32(value(openRowset(u"SELECT 5"))), 5); };
  for (const std::u16string& command : commands) {
    SCOPED_TRACE(toUtf8(command));
    ComPtr<IQERowset> columns;
    // Asks for columns alone; another command must work while this rowset lives and again once it
    // is released.
    EXPECT_EQ(hostConnection_->OpenRowset(Variant(command), QEOpenRowset_ForSchemaOnly, Variant(), columns.put()),
              S_OK);
    other();
    columns = nullptr;
    other();
    // The other command comes while the rowset stands on row 1, 2 or 3, or for 0 not until the
    // end. The rowset must then go on with the very next row, none lost or repeated.
    for (int rowsBefore = 0; rowsBefore <= 3; ++rowsBefore) {
      const auto rowset = openRowset(command);
      for (int row = 1; row <= 3; ++row) {
        ASSERT_EQ(VariantGetInt32(value(rowset)), row);
        if (row == rowsBefore) other();
        EXPECT_EQ(rowset->MoveNext(), row < 3 ? S_OK : S_FALSE);
      }
      other();
    }
    const auto closed = openRowset(command);
    closed->Close();
    other();
    // Two rowsets of one command take turns on the same connection. Each moves twice from row 1,
    // so both must stand on 3 whatever the other has read in between.
    const auto first = openRowset(command), second = openRowset(command);
    for (const auto& rowset : {first, second, first, second}) EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(VariantGetInt32(value(first)), 3);
    EXPECT_EQ(VariantGetInt32(value(second)), 3);
  }
  openRowset(u"HANDLER host_beside CLOSE");
  for (const std::u16string command :
       {u"HELP 'select'", u"HELP 'no such topic'", u"OPTIMIZE TABLE host_beside", u"XA RECOVER"}) {
    SCOPED_TRACE(toUtf8(command));
    EXPECT_FALSE(columnsOf(openRowset(command)).empty());
    other();
  }
  run(u"DROP PROCEDURE host_rows");
  run(u"DROP PROCEDURE host_two");
}

// MariaDB's driver takes some failures for mere warnings.
TEST_F(HostRowset, FailsWhereItsProcedureDoes) {
  if (!isMariaDb()) GTEST_SKIP() << "needs MariaDB";
  makeTable(u"host_whole", u"a INTEGER");
  // Reads to the end, because a statement that fails behind a SELECT may not show until the rows
  // ahead of it have been read. The end is asked for before each move, since a rowset can be
  // empty. Afterwards the connection must still run SELECT 5, whether the source has failed or
  // not.
  const auto fails = [&](const Variant& source, bool closesAnother = false) {
    // Open while the new rowset is made and released before that one is read, which must not hide
    // the failure.
    auto older = closesAnother ? openRowset(u"SELECT 6") : nullptr;
    ComPtr<IQERowset> rowset;
    HRESULT result = hostConnection_->OpenRowset(source, QEOpenRowset_Default, Variant(), rowset.put());
    older = nullptr;
    for (VARIANT_BOOL isAtEnd = VARIANT_FALSE; SUCCEEDED(result) && !isAtEnd;) {
      result = rowset->get_EOF(&isAtEnd);
      if (SUCCEEDED(result) && !isAtEnd) result = rowset->MoveNext();
    }
    EXPECT_EQ(VariantGetInt32(value(openRowset(u"SELECT 5"))), 5);
    return FAILED(result);
  };
  for (const std::u16string rows : {u"", u"SELECT 1; ", u"SELECT 1; SELECT 2; "}) {
    // For an INTEGER column MariaDB's strict mode refuses '1 piece' and 'many', while '1' is
    // converted.
    for (const auto& [values, areRefused] : {std::pair(u"('1 piece')", true), {u"('many')", true}, {u"('1')", false}}) {
      const std::u16string body = rows + u"INSERT INTO host_whole VALUES " + values + u"; ";
      SCOPED_TRACE(toUtf8(body));
      run(u"CREATE OR REPLACE PROCEDURE host_rows() BEGIN " + body + u"END");
      run(u"CREATE OR REPLACE PROCEDURE host_output(OUT n INTEGER) BEGIN " + body + u"SET n = 1; END");
      ComPtr<IQETable> procedure;
      ask(hostConnection_.get(), &IQEConnection::get_Tables)->get_Item(Variant(u"host_output"), procedure.put());
      EXPECT_EQ(fails(Variant(procedure.get())), areRefused);
      EXPECT_EQ(fails(Variant(u"CALL host_rows()")), areRefused);
      EXPECT_EQ(fails(Variant(u"CALL host_rows()"), true), areRefused);
      // A MariaDB function can't return result sets, so it is tried with the insert alone.
      if (!rows.empty()) continue;
      run(u"CREATE OR REPLACE FUNCTION host_value() RETURNS INTEGER BEGIN " + body + u"RETURN 1; END");
      EXPECT_EQ(fails(Variant(u"SELECT host_value()")), areRefused);
    }
  }
  for (const std::u16string routine : {u"PROCEDURE host_rows", u"PROCEDURE host_output", u"FUNCTION host_value"})
    run(u"DROP " + routine);
}

TEST_F(HostRowset, HasValuesOfItsFieldsTypesAndNulls) {
  // The NULL behind TIMESTAMP matters to MariaDB, where such a column can otherwise be NOT NULL by
  // default, and the second row needs a null there.
  makeTable(u"host_values",
            u"a INTEGER, b DOUBLE PRECISION, c DECIMAL(10, 2), d VARCHAR(20), e DATE, f TIMESTAMP NULL, "
            u"g TEXT, h " +
                blobType());
  // The blanks behind Ada don't reach the host: Ada alone is expected below.
  run(u"INSERT INTO host_values VALUES (1, 0.5, 12.25, 'Ada  ', '2026-12-31', '2026-12-31 23:59:58', 'long', " +
      blob(u"00ff") + u")");
  run(u"INSERT INTO host_values VALUES (NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL)");
  const auto rowset = openRowset(u"SELECT * FROM host_values");
  const auto columns = columnsOf(rowset);
  ASSERT_EQ(columns.size(), 8u);
  std::vector<std::string> texts;
  for (const auto& column : columns) {
    const Variant value = ask(column.get(), &IQERowsetColumn::get_Value);
    const auto type =
        ask(ask(column.get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_DataType, QEUnknownValue);
    EXPECT_EQ(value.vt, type == QEBlobValue ? VT_ARRAY | VT_UI1 : ValueTypeToVarType(type));
    EXPECT_FALSE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
    const std::string shown = show(value);
    // show() puts the type ahead of a colon; cutting at the first one leaves the value, even where
    // it has colons of its own, as a time does.
    texts.push_back(shown.substr(shown.find(':') + 1));
  }
  texts.resize(4);
  EXPECT_EQ(texts, (std::vector<std::string>{"1", "0.5", "12.25", "Ada"}));
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  for (const auto& column : columns) {
    EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).vt, VT_EMPTY);
    EXPECT_TRUE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
  }
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
}

TEST_F(HostRowset, HasEachOfSeveralFieldsWithTheSameName) {
  // The value of each column is its position, so a lookup that mixes up two names gives a wrong
  // number. Some names differ in letter case or not at all, and b(2) looks like one made up to
  // tell doubles apart.
  const std::u16string names[] = {u"a", u"a", u"A", u"a", u"b(2)", u"A"};
  std::u16string command = u"SELECT 0 AS first";
  for (std::size_t i = 0; i < std::size(names); ++i)
    command += u", " + toText(std::int64_t(i + 1)) + u" AS " + quoted(names[i]);
  const auto rowset = openRowset(command);
  for (std::size_t i = 0; i <= std::size(names); ++i)
    EXPECT_EQ(VariantGetInt32(value(rowset, i)), static_cast<std::int32_t>(i));
}

TEST_F(HostRowset, HasTheRowsOfACommandThatEndsInAComment) {
  // Without a line break at its end, a -- comment swallows whatever is put behind the command, and
  // its apostrophe must not be taken for the start of a literal.
  for (const char16_t* comment : {u" -- it's", u" -- it's\n", u" /* it's */"})
    EXPECT_EQ(VariantGetInt32(value(openRowset(u"SELECT 5 AS a" + std::u16string(comment)))), 5);
}

// They must not become other dates, nor keep other rows from being read.
TEST_F(HostRowset, HasWhatNoDateCanBeAsText) {
  const std::u16string timestamp = isMariaDb() ? u"DATETIME" : u"TIMESTAMP";
  // In a VARIANT, dates begin with the year 100, so the year 50 doesn't fit, and a time of
  // 24:00:00 would be the next day's midnight. Such values have to come as text, which show()
  // marks with 8 for VT_BSTR: 8:0050-01-02.
  std::vector<std::pair<std::u16string, std::string>> values{{u"DATE", "0050-01-02"},
                                                             {timestamp, "0050-01-02 03:04:05"}};
  if (isPostgres()) values.insert(values.end(), {{u"TIME", "24:00:00"}, {timestamp, "0050-01-02 00:00:00 BC"}});
  else values.insert(values.end(), {{u"TIME", "838:59:59"}, {u"TIME", "-00:00:01"}});
  std::u16string columns, literals;
  for (const auto& [type, text] : values) {
    // The length of the literals so far makes the names distinct, as it grows with each value: c0,
    // then c14.
    columns += u", c" + toText(std::int64_t(literals.size())) + u' ' + type;
    literals += u", '" + fromUtf8(text) + u"'";
  }
  makeTable(u"host_dates", u"id INTEGER" + columns);
  run(u"INSERT INTO host_dates VALUES (1" + literals + u")");
  run(u"INSERT INTO host_dates (id) VALUES (2)");
  const auto rowset = openRowset(u"SELECT * FROM host_dates ORDER BY id");
  for (std::size_t i = 0; i < values.size(); ++i) EXPECT_EQ(show(value(rowset, i + 1)), "8:" + values[i].second);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(value(rowset, 1).vt, VT_EMPTY);
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
}

TEST_F(HostRowset, HasLongValuesWhole) {
  // Each of these characters takes two bytes in UTF-8, so 100,000 characters are 200,000 bytes,
  // and a mix-up of both counts would cut the text. The blob has 50,000 * 2 bytes, so its last
  // index is 99,999; its zero bytes must not end it.
  const std::u16string text(100'000, u'\u00e9');
  std::u16string bytes;
  for (int i = 0; i < 50'000; ++i) bytes += u"00fe";
  makeTable(u"host_long",
            u"id INTEGER, t " + std::u16string(isMariaDb() ? u"LONGTEXT" : u"TEXT") + u", b " + blobType());
  for (const char16_t* id : {u"1", u"2"})
    run(u"INSERT INTO host_long VALUES (" + std::u16string(id) + u", '" + text + u"', " + blob(bytes) + u")");
  const auto rowset = openRowset(u"SELECT * FROM host_long ORDER BY id");
  for (int i = 0; i < 2; ++i) {
    const Variant blobValue = value(rowset, 2);  // before the text
    EXPECT_EQ(value(rowset, 1).bstrVal, text);
    std::int32_t last = 0;
    SafeArrayGetUBound(blobValue.parray, 1, &last);
    EXPECT_EQ(last, 99'999);
    EXPECT_EQ(rowset->MoveNext(), i == 0 ? S_OK : S_FALSE);
  }
}

TEST_F(HostRowset, TellsWhenItsServerIsGone) {
  if (!isPostgres()) GTEST_SKIP() << "needs a server that ends connections";
  const std::u16string process = value(openRowset(u"SELECT pg_backend_pid() || ''")).bstrVal;
  const std::u16string numbers = u"SELECT n FROM generate_series(1, 1000000) n";
  const auto rowset = openRowset(numbers);
  // Starts on row 1 and moves 499,999 times, which leads to row 500,000, halfway through.
  for (int row = 1; row < 500'000; ++row) ASSERT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(value(rowset).lVal, 500'000);
  run(u"SELECT pg_terminate_backend(" + process + u")");

  HRESULT result = S_OK;
  // Rows that have already arrived may still be given, so the failure can take a while. S_FALSE
  // would end the loop too, but it would pass a cut-off result for a complete one; the test
  // insists on a failure.
  for (int row = 0; result == S_OK && row < 500'000; ++row) result = rowset->MoveNext();
  EXPECT_TRUE(FAILED(result));
  rowset->Close();
  hostConnection_->Close();
  EXPECT_EQ(hostConnection_->Open(QEOpenConnection_Default), S_OK);
  // The rowset outlives the closing of its connection: once that is open again, MoveFirst() starts
  // from row 1.
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(value(rowset).lVal, 1);
}

// ---- Memory of the host's own ----

struct HostBuffers : HostRowset {
  // In bytes, enough for 31 characters and their terminator. A VARCHAR(20) takes 42, while a
  // VARCHAR(32) would take 66 and so gets no buffer below.
  static constexpr std::size_t size = 64;

  // Gives a buffer for each of a command's fields, c0, c1 and so on.
  ComPtr<IQERowset> openWithBuffers(const std::u16string& command, std::size_t count) {
    // Sized before any address is taken, as the rowset writes to these addresses when it moves.
    // Another call replaces the buffers, so a rowset from an earlier call must not be moved any
    // more while it is bound to them.
    buffers_.assign(count, {});
    std::vector<HostBuffer> bound;
    for (std::size_t i = 0; i < count; ++i) bound.push_back({name(i), buffers_[i].data(), size});
    ComPtr<IQERowset> rowset;
    hostConnection_->OpenRowsetWithBindingInfo(bindingsOf(*session_, bound), nullptr, Variant(command),
                                               QEOpenRowset_CommandTextType, Variant(), rowset.put());
    return rowset;
  }
  static std::u16string name(std::size_t column) { return u"c" + toText(static_cast<std::int64_t>(column)); }
  template <class T>
  T held(std::size_t column) const {
    // Copied out bytewise, because the buffer holds plain bytes that may not be aligned for T; T
    // may take up to 64 of them.
    T value;
    std::memcpy(&value, buffers_[column].data(), sizeof value);
    return value;
  }
  // A table of numbered rows with these values.
  void makeRows(const std::u16string& table, const std::u16string& type, const std::vector<std::u16string>& values) {
    makeTable(table, u"c0 INTEGER, c1 " + type);
    for (std::size_t i = 0; i < values.size(); ++i)
      run(u"INSERT INTO " + table + u" VALUES (" + toText(std::int64_t(i + 1)) + u", " + values[i] + u")");
  }

  std::vector<std::array<std::byte, size>> buffers_;
};

// Nothing but the way differs.
TEST_F(HostBuffers, HaveTheValuesThatColumnsHave) {
  const struct {
    std::u16string type;
    std::vector<std::u16string> values;
    bool isBuffered = true;
  } columns[] = {
      {u"SMALLINT", {u"-32768", u"32767"}},
      {u"INTEGER", {u"0", u"-2147483648", u"2147483647"}},
      {u"BIGINT", {u"9223372036854775807", u"-9223372036854775807", u"0"}},
      {u"DOUBLE PRECISION", {u"0.1", u"-1e300", u"1e-300", u"0"}},
      {u"DECIMAL(18,4)", {u"1234567890.5", u"-0.0001"}},
      {u"VARCHAR(20)", {u"''", u"'It''s'", u"'K\u00e4se \U0001F600'", u"'  b '", u"'12345678901234567890'"}},
      {u"DATE", {u"'2026-12-31'", u"'1850-02-03'", u"'9999-12-31'", u"'1582-10-15'"}},
      {u"TIME", {u"'00:00:00'", u"'23:59:59'"}},
      {isMariaDb() ? u"DATETIME" : u"TIMESTAMP", {u"'2026-12-31 23:59:59'", u"'1850-02-03 06:00:00'"}},
      {u"BOOLEAN", {u"true", u"false", isSqlite() ? u"'true'" : u"true"}},
      {u"VARCHAR(32)", {u"'too long for the buffer, if it comes'"}, false},
      {isMariaDb() ? u"LONGTEXT" : u"TEXT", {u"'memo'"}, false},
      {blobType(), {blob(u"00ff7f")}, false},
  };
  constexpr std::size_t rowCount = 40;
  std::u16string types;
  for (std::size_t i = 0; i < std::size(columns); ++i)
    types += (i ? u", " : u"") + name(i) + u" " + columns[i].type + (columns[i].type == u"TIMESTAMP" ? u" NULL" : u"");
  makeTable(u"host_buffers", types + u", id INTEGER");
  for (std::size_t row = 0; row < rowCount; ++row) {
    std::u16string values;
    for (const auto& column : columns) {
      // Runs through the values and then one null: with two values, rows 0, 1 and 2 get the first,
      // the second and NULL. Since the lists differ in length, nulls and values of different
      // columns meet in changing ways.
      const std::size_t index = row % (column.values.size() + 1);
      // The text for VARCHAR(32) has 36 characters, which servers refuse, so this column stays
      // null. It is there for its declared length.
      const bool isShort = column.type != u"VARCHAR(32)";
      values += (index < column.values.size() && isShort ? column.values[index] : u"NULL") + u", ";
    }
    run(u"INSERT INTO host_buffers VALUES (" + values + toText(std::int64_t(row)) + u")");
  }

  const std::u16string command = u"SELECT * FROM host_buffers ORDER BY id";
  const auto plain = openRowset(command);
  const auto buffered = openWithBuffers(command, std::size(columns));
  ASSERT_TRUE(plain && buffered);
  const auto plainColumns = columnsOf(plain);
  const auto bufferedColumns = columnsOf(buffered);
  for (std::size_t row = 0; row < rowCount; ++row) {
    for (std::size_t i = 0; i < std::size(columns); ++i) {
      SCOPED_TRACE("row " + std::to_string(row) + ", " + toUtf8(columns[i].type));
      IQERowsetColumn* const column = bufferedColumns[i].get();
      const Variant expected = ask(plainColumns[i].get(), &IQERowsetColumn::get_Value);
      const Variant value = ask(column, &IQERowsetColumn::get_Value);
      EXPECT_EQ(ask(column, &IQERowsetColumn::get_UsingClientBindingInfo) != 0, columns[i].isBuffered);
      EXPECT_EQ(ask(column, &IQERowsetColumn::get_IsCurrentValueNull) != 0, expected.vt == VT_EMPTY);
      if (expected.vt == VT_R8 && value.vt == VT_R8) EXPECT_DOUBLE_EQ(value.dblVal, expected.dblVal);
      else EXPECT_EQ(show(value), show(expected));
    }
    EXPECT_EQ(plain->MoveNext(), row + 1 < rowCount ? S_OK : S_FALSE);
    EXPECT_EQ(buffered->MoveNext(), row + 1 < rowCount ? S_OK : S_FALSE);
  }
}

TEST_F(HostBuffers, FollowEveryMoveUntilTheyAreTakenBack) {
  makeRows(u"host_rows", u"VARCHAR(10)", {u"'one'", u"NULL", u"'three'", u"'four'"});
  // No buffer goes by the name unbuffered, so c0 is read the usual way while c1 fills its buffer.
  const auto rowset = openWithBuffers(u"SELECT c0 AS unbuffered, c1 FROM host_rows ORDER BY c0", 2);
  const auto text = [&] { return std::u16string(held<std::array<char16_t, size / 2>>(1).data()); };
  EXPECT_EQ(text(), u"one");
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  // A null empties the buffer, so the text of the row before doesn't linger.
  EXPECT_EQ(text(), u"");
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(text(), u"three");
  EXPECT_TRUE(show(value(rowset, 0)).ends_with(":3"));
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(text(), u"one");
  EXPECT_EQ(rowset->Close(), S_OK);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(text(), u"one");

  // An empty Variant takes the buffers back. The sevens written next are still there two moves
  // later, while the column itself gives three.
  EXPECT_EQ(rowset->SetupClientBindingInfo(Variant()), S_OK);
  buffers_[1].fill(std::byte{7});
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(view(value(rowset, 1).bstrVal), u"three");
  EXPECT_EQ(buffers_[1].front(), std::byte{7});
}

// Two tables of numbered rows, whose second columns link them over two connections.
struct JoinedHostBuffers : HostBuffers {
  ComPtr<IQERowset> join(const std::u16string& type, const std::vector<std::u16string>& values,
                         bool isWithCommand = false) {
    // Counted up by each call, so a test that joins twice gets tables of its own each time.
    const std::u16string number = toText(++joins_);
    const std::u16string tables[] = {u"host_left" + number, u"host_right" + number};
    const ComPtr<IQEConnection> connections[] = {hostConnection_, otherConnection_};
    ComPtr<IQEQueryInfo> query;
    session_->CreateQueryInfo(query.put());
    ComPtr<IQEField> keys[2];
    buffers_.assign(4, {});
    std::vector<HostBuffer> bound;
    for (std::size_t i = 0; i < 2; ++i) {
      makeRows(tables[i], type, values);
      ComPtr<IQETable> table;
      ask(connections[i].get(), &IQEConnection::get_Tables)->get_Item(Variant(tables[i]), table.put());
      if (isWithCommand && i == 1) {
        // Replaces the table by one built from a command's rowset. This block then lets go of the
        // rowset, so the query is left with the table alone.
        const auto rows = openRowset(u"SELECT * FROM " + tables[i]);
        rows->put_Name(Bstr(tables[i]).get());
        rows->BuildTableForRowset(table.put());
      }
      for (const char16_t* field : {u"c0", u"c1"}) {
        // c1 comes last and so stays in keys[i]; it is what the link below compares. The buffers
        // are taken in the order left c0, left c1, right c0, right c1.
        ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(field), keys[i].put());
        ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(keys[i].get());
        bound.push_back({tables[i] + u'.' + field, buffers_[bound.size()].data(), size});
      }
    }
    link(query, keys[0], keys[1]);
    ComPtr<IQERowset> rowset;
    query->OpenRowsetWithBindingInfo(bindingsOf(*session_, bound), QEOpenRowset_CreateComposite, rowset.put());
    return rowset;
  }

  const ComPtr<IQEConnection> otherConnection_ = connect();
  std::int64_t joins_ = 0;
};

TEST_F(JoinedHostBuffers, AreKnownToTheColumnsAndLeftAloneWhenTakenBack) {
  for (const bool isWithCommand : {false, true}) {
    const auto rowset = join(u"INTEGER", {u"1", u"2", u"3"}, isWithCommand);
    ASSERT_TRUE(rowset);
    for (const auto& column : columnsOf(rowset))
      EXPECT_TRUE(ask(column.get(), &IQERowsetColumn::get_UsingClientBindingInfo));
    for (std::size_t i = 0; i < 4; ++i) EXPECT_EQ(held<std::int32_t>(i), 1);
    EXPECT_EQ(rowset->SetupClientBindingInfo(Variant()), S_OK);
    for (auto& buffer : buffers_) buffer.fill(std::byte{7});
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(VariantGetInt32(value(rowset, 2)), 2);
    for (const auto& buffer : buffers_) EXPECT_EQ(buffer.front(), std::byte{7});
  }
}

TEST_F(JoinedHostBuffers, LoseNoRowWhoseKeyTheyHoldNearly) {
  // A buffer can be coarser than the key: cut to whole seconds, the first two times would both be
  // 10:00:00 and each would match two rows. The row numbers on both sides show that each row meets
  // just its own counterpart.
  const std::pair<std::u16string, std::vector<std::u16string>> cases[] = {
      {u"DOUBLE PRECISION", {u"0.007", u"0.013", u"0.57"}},
      {isMariaDb() ? u"DATETIME(3)" : u"TIMESTAMP",
       {u"'2026-12-31 10:00:00.500'", u"'2026-12-31 10:00:00.750'", u"'2026-12-31 10:00:01'"}}};
  for (const auto& [type, keys] : cases) {
    SCOPED_TRACE(toUtf8(type));
    const auto rowset = join(type, keys);
    ASSERT_TRUE(rowset);
    for (std::int32_t row = 1; row <= 3; ++row) {
      EXPECT_EQ(held<std::int32_t>(0), row);
      EXPECT_EQ(held<std::int32_t>(2), row);
      EXPECT_EQ(rowset->MoveNext(), row < 3 ? S_OK : S_FALSE);
    }
  }
}

// SQLite has values of any type and length in every column.
TEST_F(HostBuffers, TellOfValuesThatTheyCantHold) {
  if (!isSqlite()) GTEST_SKIP() << "only a source with loose types has such values";
  const std::pair<std::u16string, std::u16string> cases[] = {
      {u"VARCHAR(10)", u"'a text that is much longer than its field was declared'"},
      {u"INTEGER", u"1.5"},
      {u"INTEGER", u"'seven'"},
      {u"DOUBLE PRECISION", u"1.7e308"},
      {u"DATE", u"'2026-12-31 10:00:00'"},
  };
  std::int64_t number = 0;
  for (const auto& [type, value] : cases) {
    SCOPED_TRACE(toUtf8(type + u" " + value));
    const std::u16string table = u"host_rows" + toText(++number);
    // The value stands between two nulls, so opening succeeds and the failure falls on the first
    // move. That move still arrives at row 2, where the column can give the value that the buffer
    // couldn't take, and later moves work as usual.
    makeRows(table, type, {u"NULL", value, u"NULL"});
    const auto rowset = openWithBuffers(u"SELECT * FROM " + table + u" ORDER BY c0", 2);
    ASSERT_TRUE(rowset);
    EXPECT_TRUE(ask(columnsOf(rowset)[1].get(), &IQERowsetColumn::get_UsingClientBindingInfo));
    EXPECT_TRUE(FAILED(rowset->MoveNext()));
    ComPtr<IErrorInfo> error;
    Bstr text;
    ASSERT_EQ(GetErrorInfo(0, error.put()), S_OK);
    error->GetDescription(text.put());
    EXPECT_NE(text.str().find(u"The field c1 "), std::u16string::npos) << toUtf8(text.str());
    // Qualified because the value of the loop hides the method.
    EXPECT_EQ(VariantGetInt32(HostRowset::value(rowset, 0)), 2);
    EXPECT_NE(HostRowset::value(rowset, 1).vt, VT_EMPTY);
    EXPECT_EQ(rowset->MoveNext(), S_OK);
    EXPECT_EQ(held<std::int64_t>(0), 3);
    EXPECT_EQ(rowset->MoveNext(), S_FALSE);
    EXPECT_EQ(rowset->MoveFirst(), S_OK);
    EXPECT_EQ(held<std::int64_t>(0), 1);
  }
}

}  // namespace
}  // namespace tv
