/*
 * Logs a test on to a live data source through the driver's own functions and wraps these for the
 * tests. The constructor loads the driver, logs on and then asks for the version and the quotes,
 * which later decide how names and values are written. A query goes from open, which gives a
 * rowset handle, through fields, move and value; readAll does all of this and closes the rowset.
 * The calls share one error_, whose chain is printed when a status is not the expected one.
 */
#include "drivers/source_under_test.h"

#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <ranges>

#include "core/connection_string.h"
#include "driver/search_path.h"
#include "driverkit/properties.h"
#include "driverkit/values.h"
#include "drivers/query_parts.h"

namespace tv {

SourceUnderTest::SourceUnderTest() {
  // Comes before the driver is loaded, as its counterpart comes after the driver's release in the
  // destructor.
  InitDbThreadPool();
  DbDllSettings settings;
  settings.dllName = u"tvdb_odbc.dll";
  settings.searchPath = BuildDriverSearchPath();
  driver_ = std::make_shared<DbDll>(settings);

  connectionString_ = environmentValue(u"TVQE_TEST_CONNECTION");
  // Without a connection in the environment, the tests use an SQLite file in their own temporary
  // directory.
  isSqlite_ = connectionString_.empty();
  if (isSqlite_) {
    connectionString_ = u"DRIVER=SQLite3;NoCreat=0;Database=" + (directory_.path() / "test.db").u16string();
  }
  std::optional<Owned<DbLogonInfo>> returned;
  expectNoError(driver_->DbLogonServer(*logonTo(connectionString_), returned, false, u"", connection_, &error_));
  // Needs the logon above. The type that show puts in front does no harm, because the text is only
  // searched for a product's name. For SQLite it stays empty, so isPostgres and isMariaDb are both
  // false.
  if (!isSqlite_) version_ = show(rows(u"SELECT version()")[0][0]);
  std::uint32_t quotes = 0;
  expectNoError(driver_->DbGetInfo(connection_, DbInfo_Quotes, quotes, &error_));
  // The opening quote is in the upper 16 bits and the closing one in the lower: 0x005B005D would
  // give [ and ].
  quotes_[0] = static_cast<char16_t>(quotes >> 16);
  quotes_[1] = static_cast<char16_t>(quotes);
}

SourceUnderTest::~SourceUnderTest() {
  if (isSqlite_) tables_.clear();  // they go with their file
  // The last table made goes first, so a table may refer to those made before it.
  for (const std::u16string& table : tables_ | std::views::reverse) run(u"DROP TABLE " + table);
  driver_->DbLogoffServer(connection_);
  // Released by hand, since the member would otherwise outlive the thread pool that ends on the
  // next line.
  driver_.reset();
  TermDbThreadPool();
}

// Makes one text property for each pair, in the given order; a key that comes twice gives two
// properties.
Owned<DbLogonInfo> SourceUnderTest::logonWith(std::span<const ConnectionStringPair> properties) {
  Owned<DbLogonInfo> logon;
  for (const ConnectionStringPair& pair : properties) {
    Owned<DbProperty> property;
    setText(property->name, pair.key);
    property->valueType = QEStringValue;
    SetDbValueBuffer(*property->value, QEStringValue, newText(pair.value));
    add(*logon->logonProperties, property.get());
  }
  return logon;
}

Owned<DbLogonInfo> SourceUnderTest::logonTo(std::u16string_view connectionString) {
  // A text that can't be parsed makes value() throw.
  return logonWith(ParseConnectionString(connectionString).value());
}

std::u16string SourceUnderTest::quoted(std::u16string_view name) const {
  std::u16string result(1, quotes_[0]);
  // Only the closing quote is doubled: with [ and ], the name a]b becomes [a]]b].
  for (const char16_t character : name) result.append(character == quotes_[1] ? 2 : 1, character);
  return result + quotes_[1];
}

std::u16string SourceUnderTest::literal(std::u16string_view text) {
  std::u16string literal;
  expectNoError(
      driver_->DbConvertValueToString(connection_, *tv::text(text), QEStringValue, 0, true, literal, &error_));
  return literal;
}

std::u16string SourceUnderTest::blob(std::u16string_view hexadecimal) const {
  return (isPostgres() ? u"'\\x" : u"x'") + std::u16string(hexadecimal) + u"'";
}

void SourceUnderTest::run(const std::u16string& command) {
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, 3, nullptr, nullptr, command, {}, rowset, nullptr, &error_));
  // A command without rows leaves the handle at 0.
  if (rowset) driver_->DbCloseRowset(rowset);
}

void SourceUnderTest::makeTable(const std::u16string& name, const std::u16string& columns) {
  run(u"CREATE TABLE " + name + u" (" + columns + u")");
  // Kept as it was given, because the destructor puts it into DROP TABLE unchanged; a name that
  // needs quotes must come with them.
  tables_.push_back(name);
}

// The caller has to close the rowset; readAll does so.
DbHandle SourceUnderTest::open(const std::u16string& command, const DbQueryOptionsBlock* options) {
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, 3, nullptr, options, command, {}, rowset, nullptr, &error_));
  return rowset;
}

std::vector<Owned<DbFieldInfo>> SourceUnderTest::fields(DbHandle rowset) {
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(driver_->DbFetchRowsetFields(rowset, fields, &error_));
  return fields;
}

DbErr SourceUnderTest::move(DbHandle rowset, DbReadDirection direction, DbHandle bookmark) {
  return driver_->DbReadRecord(rowset, direction, bookmark, direction == DbRead_First, &error_);
}

// Ordinals count from 1. The field is bound anew for each value.
Variant SourceUnderTest::value(DbHandle rowset, std::uint32_t ordinal) {
  DbBindInfo field;
  field.fieldOrdinal = ordinal;
  bool usesClientBuffer = false;
  DbHandle binding = 0;
  expectNoError(driver_->DbBindToField(rowset, field, usesClientBuffer, binding, &error_));
  Variant value;
  expectNoError(driver_->DbReadVariantColumnValue(rowset, binding, QEUnknownValue, 0, value, &error_));
  return value;
}

std::vector<SourceUnderTest::Row> SourceUnderTest::readAll(DbHandle rowset) {
  const std::size_t count = fields(rowset).size();
  std::vector<Row> rows;
  DbErr status = move(rowset, DbRead_First);
  for (; status == DbErr_NoError; status = move(rowset, DbRead_Next)) {
    Row& row = rows.emplace_back();
    for (std::uint32_t i = 1; i <= count; ++i) row.push_back(value(rowset, i));
  }
  // Running out of records is the normal end. After another status the test fails, but the rowset
  // is still closed and the rows read so far are returned.
  if (status != DbErr_NoMoreRecords) expectNoError(status);
  driver_->DbCloseRowset(rowset);
  return rows;
}

// The type number keeps equal-looking values apart: the 32-bit integer 5 gives "3:5", the text 5
// gives "8:5".
std::string SourceUnderTest::show(const VARIANT& value) {
  if (value.vt == VT_EMPTY) return "empty";
  const std::string type = std::to_string(value.vt) + ':';
  if (value.vt == VT_R8 || value.vt == VT_DATE) return type + toUtf8(toText(value.dblVal));
  if (value.vt == (VT_ARRAY | VT_UI1)) {
    // The upper bound is the last index, hence the + 1 below; an empty array has -1 and gives no
    // bytes.
    std::int32_t last = -1;
    SafeArrayGetUBound(value.parray, 1, &last);
    const ArrayAccess<char> bytes(value.parray);
    return type + std::string(bytes.data(), bytes.data() + last + 1);
  }
  Variant text;
  EXPECT_EQ(VariantChangeType(&text, &value, 0, VT_BSTR), S_OK);
  return type + toUtf8(view(text.bstrVal));
}

// Doesn't end the test, so the code after a failed call still runs.
void SourceUnderTest::expectNoError(DbErr status) const { EXPECT_EQ(status, DbErr_NoError) << texts(); }

std::string SourceUnderTest::texts() const {
  std::string texts;
  for (const DbErrorInfo* error = error_.get(); error; error = error->next)
    texts += toUtf8(textOf(error->message)) + '\n';
  return texts;
}

}  // namespace tv
