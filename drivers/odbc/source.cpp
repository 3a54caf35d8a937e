#include "odbc/source.h"

#include <locale.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "odbc/sql/subquery.h"
#include "odbc/statement.h"

namespace tv::odbc {
namespace {

Handle makeEnvironment() {
  Handle environment(SQL_HANDLE_ENV, nullptr);
  SQLSetEnvAttr(environment.get(), SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  return environment;
}

SQLWCHAR* wide(std::u16string& text) { return reinterpret_cast<SQLWCHAR*>(text.data()); }
SQLCHAR* narrow(std::string& text) { return reinterpret_cast<SQLCHAR*>(text.data()); }

// Rows that come in portions take a third longer where each portion's memory goes back to the system when it is freed.
// The C library keeps up to twice as much as the largest block that was ever freed.
void keepFreedMemory() {
  void* volatile block = std::malloc(2 * 1024 * 1024);
  std::free(block);
}

SQLRETURN connectNarrow(SQLHDBC connection, std::u16string_view connectionString) {
  std::string text = toUtf8(connectionString);
  return SQLDriverConnect(connection, nullptr, narrow(text), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
}

SQLRETURN connectWide(SQLHDBC connection, std::u16string_view connectionString) {
  std::u16string text(connectionString);
  return SQLDriverConnectW(connection, nullptr, wide(text), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
}

}  // namespace

Source::Source(std::u16string_view connectionString)
    : environment_(makeEnvironment()), connection_(SQL_HANDLE_DBC, environment_.get()) {
  connect(connectionString);
  isOpen_ = true;
  givesUtf8_ = !isWide_ || givesUtf8InAnyLocale();
  const std::u16string name = text(SQL_DBMS_NAME);
  isSqlite_ = name == u"SQLite";
  isPostgres_ = name == u"PostgreSQL";
  if (isPostgres_) keepFreedMemory();
  isMariaDb_ = name == u"MariaDB";
  isMySql_ = name == u"MySQL";
  endsAtResultWithoutColumns_ = isMariaDbOrMySql() && !takesSeveralCommandsInOneText();
  endsPendingRows_ = number(SQL_MAX_CONCURRENT_ACTIVITIES) == 1 ||
                     number(SQL_CURSOR_ROLLBACK_BEHAVIOR, SQL_CB_PRESERVE) != SQL_CB_PRESERVE;
}

// The driver manager mangles a wide connection string on its way to a driver without wide functions,
// all but its ASCII characters. Whether a driver has wide functions shows only once it is connected.
void Source::connect(std::u16string_view connectionString) {
  const bool isAscii = std::ranges::all_of(connectionString, [](char16_t character) { return character < 0x80; });
  if (!isAscii && SQL_SUCCEEDED(connectNarrow(connection_.get(), connectionString))) {
    isWide_ = keepsEveryCharacter();
    if (!isWide_) return;
    SQLDisconnect(connection_.get());
  }
  if (!SQL_SUCCEEDED(connectWide(connection_.get(), connectionString))) {
    throw lastError(SQL_HANDLE_DBC, connection_.get(), true, logonFailed);
  }
  isWide_ = keepsEveryCharacter();
}

// Between wide calls and a driver without wide functions, the driver manager loses characters of two UTF-16 units.
bool Source::keepsEveryCharacter() const {
  std::u16string sent = u"SELECT '\U0001F600'";
  std::u16string received(2 * sent.size(), u'\0');
  SQLINTEGER length = 0;
  const SQLRETURN result = SQLNativeSqlW(connection_.get(), wide(sent), SQL_NTS, wide(received),
                                         static_cast<SQLINTEGER>(received.size()), &length);
  return !SQL_SUCCEEDED(result) || received.starts_with(sent);
}

// Some drivers encode narrow texts by the locale of the process, which may change. So the test runs in the "C" locale.
bool Source::givesUtf8InAnyLocale() const {
  std::u16string text = u"SELECT '\u00E9\U0001F600'";
  std::array<char, 16> received{};
  SQLLEN length = 0;
  const Handle statement(SQL_HANDLE_STMT, connection_.get());
  if (!SQL_SUCCEEDED(SQLExecDirectW(statement.get(), wide(text), SQL_NTS))) return false;
  const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  const locale_t current = uselocale(plain);
  const bool isRead =
      SQL_SUCCEEDED(SQLFetch(statement.get())) &&
      SQL_SUCCEEDED(SQLGetData(statement.get(), 1, SQL_C_CHAR, received.data(), received.size(), &length));
  uselocale(current);
  freelocale(plain);
  return isRead && std::string_view(received.data()) == "\u00E9\U0001F600";
}

// MariaDB does so only with an option of the connection, which its driver doesn't tell. The text is only prepared:
// where SQLExecDirect fails with it, the driver keeps a lock, and every other thread waits for ever.
bool Source::takesSeveralCommandsInOneText() const {
  std::string text = "DO 1; DO 2";
  const Handle statement(SQL_HANDLE_STMT, connection_.get());
  return SQL_SUCCEEDED(SQLPrepare(statement.get(), narrow(text), SQL_NTS));
}

bool Source::holdsUpOthers(std::u16string_view command) const {
  if (!isMariaDbOrMySql()) return false;
  const bool isQuery = beginsWith(command, u"select") || beginsWith(command, u"with");
  const bool maySeparateSeveral = !endsAtResultWithoutColumns_ && command.find(u';') != command.npos;
  return !isQuery || maySeparateSeveral;
}

bool Source::hidesRowsOf(std::u16string_view command) const {
  constexpr std::u16string_view openings[] = {u"values", u"help",       u"set statement", u"optimize",
                                              u"repair", u"load index", u"xa recover",    u"handler"};
  return isMariaDb_ && std::ranges::any_of(openings, [&](auto opening) { return beginsWith(command, opening); });
}

bool Source::isOpen() const {
  const std::lock_guard lock(calls_);
  return isOpen_;
}

void Source::close() {
  const std::lock_guard lock(calls_);
  if (!isOpen_) return;
  isOpen_ = false;
  for (Statement* statement : statements_) statement->free();
  SQLDisconnect(connection_.get());
}

std::u16string Source::text(SQLUSMALLINT information) const {
  const std::lock_guard lock(calls_);
  SQLSMALLINT bytes = 0;
  if (isWide_) {
    std::array<char16_t, 2048> buffer{};
    if (!SQL_SUCCEEDED(SQLGetInfoW(handle(), information, buffer.data(), sizeof buffer, &bytes))) return {};
    return buffer.data();
  }
  std::array<char, 4096> buffer{};
  if (!SQL_SUCCEEDED(SQLGetInfo(handle(), information, buffer.data(), buffer.size(), &bytes))) return {};
  return fromUtf8(buffer.data());
}

SQLULEN Source::setting(Setting setting) const {
  SQLULEN value = 0;
  const bool isKnown =
      isPostgres_ && SQL_SUCCEEDED(SQLGetConnectAttr(handle(), setting, &value, sizeof value, nullptr));
  return isKnown ? value : 0;
}

void Source::change(Setting setting, SQLULEN value) {
  if (isPostgres_) SQLSetConnectAttr(handle(), setting, reinterpret_cast<SQLPOINTER>(value), 0);
}

// SQLGetInfo writes 16 or 32 bits, depending on the information.
SQLUINTEGER Source::number(SQLUSMALLINT information, SQLUINTEGER otherwise) const {
  const std::lock_guard lock(calls_);
  SQLUINTEGER answer = 0;
  return SQL_SUCCEEDED(SQLGetInfo(handle(), information, &answer, sizeof answer, nullptr)) ? answer : otherwise;
}

}  // namespace tv::odbc
