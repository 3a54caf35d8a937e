/*
 * Checks commands that begin with #QE: and are answered by the engine with rows about tables,
 * connections and properties. One test covers the parser alone, which splits a command into a name
 * and arguments. The others open a rowset through the fixture's connection and read one column of
 * it, or a word for the kind of error, so that rows and failures compare alike.
 */
#include "opening/metadata_commands.h"

#include "engine/opening/opening_fixture.h"

namespace tv {
namespace {

using Rows = std::vector<Texts>;

struct MetadataCommands : OpeningTest {
  // The column of that name; the error when there are no rows.
  Texts column(const char16_t* text, std::u16string_view name) {
    const HRESULT result = openRowset(Variant(text));
    if (result == QE_E_COMMAND) return {u"wrong: " + errorText()};
    if (result == QE_E_CONNECTION_CLOSED) return {u"closed: " + errorText()};
    if (FAILED(result)) return {result == E_INVALIDARG ? u"no command" : u"failed: " + errorText()};
    const Texts names = columnNames(rowset.get());
    // For an unknown name this is the number of columns, and row.at then throws. Without rows the
    // name is not looked at, which is why the error cases can pass an empty one.
    const auto position = static_cast<std::size_t>(std::ranges::find(names, name) - names.begin());
    Texts values;
    for (const Texts& row : remainingRows(rowset.get())) values.push_back(row.at(position));
    return values;
  }
};

TEST(MetadataCommand, IsANameWithArguments) {
  const auto arguments = [](std::u16string_view text) {
    const auto command = ParseMetadataCommand(text);
    if (!command) return std::vector<std::u16string>{u"wrong"};
    EXPECT_EQ(command->name, u"name");
    return command->arguments;
  };
  // An opening parenthesis with nothing after it may stay unclosed, but name(a below may not.
  for (const char16_t* text : {u"name", u" name ( ) ", u"name("}) EXPECT_EQ(arguments(text), Texts{});
  // Bare text loses its leading spaces and keeps the trailing ones. Quoted text keeps both, may
  // contain commas and the other kind of quote, and what follows its closing quote, here x, is
  // dropped. The comma at the end adds no argument.
  EXPECT_EQ(arguments(u"name( a b , ' c, \"d ' x, \"it's\",)"), (Texts{u"a b ", u" c, \"d ", u"it's"}));
  EXPECT_EQ(arguments(u"name(,a,,b)"), (Texts{u"", u"a", u"", u"b"}));
  for (const char16_t* text : {u"name(a", u"name(a) b", u"name('a)", u"name(\"a')"})
    EXPECT_EQ(arguments(text), Texts{u"wrong"});
}

TEST_F(MetadataCommands, ShowTablesAndTheirMembers) {
  Owned<DbIndexInfo> index;
  setText(index->name, u"Both");
  index->fieldCount = 2;
  // The braces set both pointers to null before setText is given them.
  index->fieldNames = new char16_t* [2] {};
  setText(index->fieldNames[0], u"City");
  setText(index->fieldNames[1], u"Id");
  driver->tables[0].indexes = {index};

  EXPECT_EQ(column(u"#QE:tables", u"Name"), (Texts{u"Orders", u"Empty"}));
  EXPECT_EQ(column(u"#QE:TABLES( )", u"Name"), (Texts{u"Orders", u"Empty"}));
  // Without an argument the fields of both tables follow one another: Id and City of Orders, then
  // Id of Empty.
  EXPECT_EQ(column(u"#QE:table_fields", u"Name"), (Texts{u"Id", u"City", u"Id"}));
  // The table name is trimmed and compared without regard to case, even when quoted.
  EXPECT_EQ(column(u"#QE:table_fields(' orders ')", u"Name"), (Texts{u"Id", u"City"}));
  EXPECT_EQ(column(u"#QE:table_fields('None')", u"Name"), Texts{});
  // One row for each field of an index, so the single index gives two.
  EXPECT_EQ(column(u"#QE:table_indexes", u"Ordinal"), (Texts{u"1", u"2"}));
  EXPECT_EQ(column(u"#QE:table_indexes(Orders)", u"FieldName"), (Texts{u"City", u"Id"}));
  EXPECT_EQ(column(u"#QE:table_parameters", u"Name"), Texts{});
  EXPECT_EQ(column(u"#QE:server_functions(None)", u"FunctionName"), Texts{});
  EXPECT_EQ(column(u"#QE:connections", u"State"), Texts{u"0"});

  // Another prefix is the driver's.
  column(u"#qe:tables", u"Name");
  EXPECT_EQ(command, u"#qe:tables");
}

TEST_F(MetadataCommands, TellWhatIsWrong) {
  const Texts closed{u"closed: This operation is not valid for a closed connection."};
  // The first pass ends by closing the connection. Wrong commands must be reported alike in both
  // passes, tables need an open connection, and the property lists do not.
  for (const bool isOpen : {true, false}) {
    EXPECT_EQ(column(u"#QE:table_fields('a", u""), Texts{u"wrong: Invalid command syntax."});
    EXPECT_EQ(column(u"#QE:tables(a)", u""), Texts{u"wrong: "});
    EXPECT_EQ(column(u"#QE:table_fields(a,b)", u""), Texts{u"wrong: "});
    EXPECT_EQ(column(u"#QE:views", u""), Texts{u"wrong: "});
    EXPECT_EQ(column(u"#QE:", u""), Texts{u"no command"});
    EXPECT_EQ(column(u"#QE:(a)", u""), Texts{u"no command"});
    EXPECT_EQ(column(u"#QE:tables(", u"Name"), isOpen ? (Texts{u"Orders", u"Empty"}) : closed);
    EXPECT_NE(column(u"#QE:session_properties", u"Name"), Texts{});
    EXPECT_NE(column(u"#QE:connection_properties", u"Name"), Texts{});
    connection->Close();
  }
  // A connection open for design only counts as closed for this command.
  engineObject<CQEConnection>(connection.get())->setState(QEConnectionOpenDesignOnly);
  EXPECT_EQ(column(u"#QE:tables", u"Name"), closed);
}

TEST_F(MetadataCommands, ShowNoPassword) {
  connection->Close();
  // The same word stands under three password names, so one search through the cells finds a leak
  // of any of them.
  ASSERT_EQ(connection->put_ConnectionString(Bstr(u"UID=me;PWD=hush;Password=hush;Session Password=hush").get()), S_OK);
  for (const char16_t* text : {u"#QE:connections", u"#QE:connection_properties", u"#QE:session_properties"}) {
    ASSERT_EQ(openRowset(Variant(text)), S_OK);
    for (const Texts& row : remainingRows(rowset.get()))
      for (const std::u16string& cell : row) EXPECT_EQ(cell.find(u"hush"), cell.npos);
  }
  // Shows that the connection string is still listed, since the search above would also pass if it
  // were simply left out.
  EXPECT_TRUE(column(u"#QE:connections", u"ConnectionString").at(0).starts_with(u"UID=me;"));
}

}  // namespace
}  // namespace tv
