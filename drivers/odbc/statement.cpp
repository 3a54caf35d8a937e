#include "odbc/statement.h"

#include <tvplatform/text.h>

#include <array>

#include "odbc/sql/subquery.h"

namespace tv::odbc {

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

// The commands around the portions of a result. One name will do: the rows of a cursor are all read before another
// command runs.
constexpr std::u16string_view openingOfCursor = u"BEGIN;DECLARE tvqe_rows NO SCROLL CURSOR WITH HOLD FOR ";
constexpr std::u16string_view endOfCursor = u"CLOSE tvqe_rows;COMMIT";

std::u16string fetchCommand(std::int64_t rows) { return u"FETCH " + toText(rows) + u" IN tvqe_rows"; }

bool hasFailedWith(std::string_view stateClass, SQLSMALLINT handleType, SQLHANDLE handle) {
  char state[6] = {};
  SQLGetDiagField(handleType, handle, 1, SQL_DIAG_SQLSTATE, state, sizeof state, nullptr);
  return std::string_view(state).starts_with(stateClass);
}

DriverError lostConnection(const DriverError& reason) {
  return {reason.status(), u"The connection to the data source is lost. Close it and open it again.", reason.texts()};
}

// SQLite prepares a * for the columns that it knows, and looks for new ones only as it runs. Where another program has
// dropped one meanwhile, its driver reads on behind the last value.
void readSchema(const std::shared_ptr<Source>& source) {
  Statement statement(source);
  statement.prepare(u"PRAGMA table_info(sqlite_)");  // looks through attached databases, too; no table may be called so
  statement.execute();
  while (statement.fetch()) {
  }
}

}  // namespace

void requireWellFormed(std::u16string_view text) {
  if (isWellFormed(text)) return;
  throw DriverError(DbErr_InvalidArgument, u"A text for the data source has half of a character: a surrogate alone.");
}

void Statement::open() {
  if (!source_->isOpen_) throw DriverError(DbErr_InvalidArgument, u"The connection is closed.");
  try {
    handle_ = Handle(SQL_HANDLE_STMT, source_->handle());
  } catch (const std::bad_alloc&) {
    if (!hasFailedWith("08", SQL_HANDLE_DBC, source_->handle())) throw;
    throw lostConnection(lastError(SQL_HANDLE_DBC, source_->handle(), source_->isWide(), queryFailed));
  }
  source_->statements_.insert(this);
}

Statement::~Statement() { restart(); }

void Statement::restart() {
  const std::lock_guard lock(source_->calls_);
  // To free this one, MariaDB's driver would throw away the results that another one still has to read.
  PendingRows* const pending = source_->pending_;
  if (handle_.get() && pending && &pending->statement != this && pending->statement.holdsUpOthers())
    pending->setAsideFor(pending->statement);
  source_->statements_.erase(this);
  free();
  columnCount_ = 0;
}

Statement::NarrowText::NarrowText(Text text) : isNull(!text), bytes(text ? toUtf8(*text) : std::string()) {}

SQLRETURN Statement::check(SQLRETURN result) {
  if (result == SQL_SUCCESS || result == SQL_NO_DATA) return result;
  if (result == SQL_SUCCESS_WITH_INFO && !hasFailedWithWarning()) return result;
  if (isCanceled()) throw DriverError(canceled, u"The query was canceled.");
  const DriverError failure = error();
  if (!failedWith("08")) throw failure;
  throw lostConnection(failure);
}

bool Statement::failedWith(std::string_view stateClass) const {
  return hasFailedWith(stateClass, SQL_HANDLE_STMT, handle_.get());
}

// MariaDB gives some errors the state of a warning, and its driver then takes them for one. It tells of no real ones.
bool Statement::hasFailedWithWarning() const {
  if (!source_->isMariaDb_ || !failedWith("01000")) return false;
  SQLINTEGER number = 0;
  SQLGetDiagField(SQL_HANDLE_STMT, handle_.get(), 1, SQL_DIAG_NATIVE, &number, 0, nullptr);
  return number != 0;
}

void Statement::setAttribute(SQLINTEGER attribute, SQLULEN value) {
  call(SQLSetStmtAttr, attribute, reinterpret_cast<SQLPOINTER>(value), SQLINTEGER{0});
}

bool Statement::trySetAttribute(SQLINTEGER attribute, SQLULEN value) {
  SQLRETURN result = SQL_ERROR;
  run([&](SQLHSTMT handle) {
    result = SQLSetStmtAttr(handle, attribute, reinterpret_cast<SQLPOINTER>(value), 0);
    return SQL_SUCCESS;
  });
  return result == SQL_SUCCESS;
}

void Statement::prepare(std::u16string_view text) {
  if (source_->isSqlite() && text.find(u'*') != text.npos) readSchema(source_);
  callWithTexts(SQLPrepareW, SQLPrepare, text);
  holdsUpOthers_ = source_->holdsUpOthers(text);
}

void Statement::execute() {
  call(SQLExecute);
  describe();
  if (columnCount_ == 0) nextResult();
}

void Statement::executeWithoutCursor() {
  const auto lock = source_->lock();
  const Source::ChangedSetting withoutCursors(*source_, Source::UseDeclareFetch, false);
  execute();
}

void Statement::executeInPortions(std::u16string_view query) {
  const auto lock = source_->lock();
  // They need a transaction, whose end would also end one of the host's.
  const bool mayHavePortions = source_->setting(Source::UseDeclareFetch) && source_->setting(Source::Autocommit);
  const auto rows = static_cast<std::int64_t>(source_->setting(Source::Fetch));
  if (!mayHavePortions || rows == 0 || !(beginsWith(query, u"select") || beginsWith(query, u"with")))
    return executeWithoutCursor();
  const Clock::time_point start = Clock::now();
  try {
    // The source refuses several commands in the parentheses. For a cursor that is held it also refuses FOR UPDATE,
    // whose locks would last as long as the rows are read.
    prepare(std::u16string(openingOfCursor) + u'(' + subquery(query) + u");" + fetchCommand(rows));
    execute();
    portion_ = {.wantedRows = rows, .time = Clock::now() - start};
  } catch (const DriverError&) {
    if (!wasNotSupported() && !failedWith("42601")) throw;
    prepare(query);
    executeWithoutCursor();
  }
}

void Statement::fetchPortion(std::int64_t wantedRows) {
  const Clock::time_point start = Clock::now();
  call(SQLFreeStmt, SQLUSMALLINT{SQL_CLOSE});
  callWithTexts(SQLExecDirectW, SQLExecDirect, fetchCommand(wantedRows));
  portion_ = {.wantedRows = wantedRows, .time = Clock::now() - start};
}

void Statement::measureLatency() {
  const Clock::time_point start = Clock::now();
  call(SQLFreeStmt, SQLUSMALLINT{SQL_CLOSE});
  callWithTexts(SQLExecDirectW, SQLExecDirect, u"MOVE 0 IN tvqe_rows");
  source_->latency_ = Clock::now() - start;
}

void Statement::closeCursor() {
  call(SQLFreeStmt, SQLUSMALLINT{SQL_CLOSE});
  if (!portion_.wantedRows) return;
  callWithTexts(SQLExecDirectW, SQLExecDirect, endOfCursor);
  portion_ = {};
}

void Statement::abandonCursor() noexcept {
  if (!std::exchange(portion_, {}).wantedRows) return;
  std::string command = "ROLLBACK";
  SQLFreeStmt(handle_.get(), SQL_CLOSE);
  SQLExecDirect(handle_.get(), reinterpret_cast<SQLCHAR*>(command.data()), SQL_NTS);
}

void Statement::free() {
  try {
    if (portion_.wantedRows) closeCursor();
  } catch (const DriverError&) {  // also when the statement is canceled
    abandonCursor();
  }
  handle_ = {};
}

bool Statement::nextResult() {
  do {
    const bool hadColumns = std::exchange(columnCount_, 0) != 0;
    if (!hadColumns && source_->endsAtResultWithoutColumns()) return false;
    if (call(SQLMoreResults) == SQL_NO_DATA) return false;
    describe();
  } while (columnCount_ == 0);
  return true;
}

void Statement::describe() {
  SQLSMALLINT count = 0;
  call(SQLNumResultCols, &count);
  columnCount_ = count;
}

std::size_t Statement::parameterCount() {
  SQLSMALLINT count = 0;
  run([&](SQLHSTMT handle) {
    if (!SQL_SUCCEEDED(SQLNumParams(handle, &count))) count = 0;
    return SQL_SUCCESS;
  });
  return count;
}

std::u16string Statement::attributeText(SQLUSMALLINT column, SQLUSMALLINT attribute) {
  SQLSMALLINT length = 0;
  if (source_->isWide()) {
    std::array<char16_t, 1024> text{};
    call(SQLColAttributeW, column, attribute, static_cast<SQLPOINTER>(text.data()), SQLSMALLINT{sizeof text}, &length,
         static_cast<SQLLEN*>(nullptr));
    return text.data();
  }
  std::array<char, 4096> text{};
  call(SQLColAttribute, column, attribute, static_cast<SQLPOINTER>(text.data()), SQLSMALLINT{sizeof text}, &length,
       static_cast<SQLLEN*>(nullptr));
  return fromUtf8(text.data());
}

SQLLEN Statement::attribute(SQLUSMALLINT column, SQLUSMALLINT attribute) {
  SQLLEN value = 0;
  call(SQLColAttribute, column, attribute, SQLPOINTER{nullptr}, SQLSMALLINT{0}, static_cast<SQLSMALLINT*>(nullptr),
       &value);
  return value;
}

bool Statement::read(SQLUSMALLINT column, SQLSMALLINT type, std::string& bytes) {
  const std::size_t terminator = type == SQL_C_WCHAR ? sizeof(SQLWCHAR) : type == SQL_C_CHAR ? 1 : 0;
  bytes.resize(256);
  for (std::size_t size = 0;;) {
    SQLLEN left = 0;
    const SQLRETURN result = call(SQLGetData, column, type, static_cast<SQLPOINTER>(bytes.data() + size),
                                  static_cast<SQLLEN>(bytes.size() - size), &left);
    if (left == SQL_NULL_DATA) return false;
    const std::size_t capacity = bytes.size() - size - terminator;
    const bool isWhole = result == SQL_NO_DATA || (left != SQL_NO_TOTAL && static_cast<std::size_t>(left) <= capacity);
    if (isWhole) {
      bytes.resize(size + (result == SQL_NO_DATA ? 0 : left));
      return true;
    }
    size += capacity;
    // Room for the rest at once, when the source knows its size.
    const std::size_t more = left == SQL_NO_TOTAL ? bytes.size() : left - capacity;
    bytes.resize(size + more + terminator);
  }
}

std::optional<std::u16string> Statement::text(SQLUSMALLINT column) {
  std::string bytes;
  if (!source_->isWide()) {
    if (!read(column, SQL_C_CHAR, bytes)) return std::nullopt;
    return fromUtf8(bytes);
  }
  if (!read(column, SQL_C_WCHAR, bytes)) return std::nullopt;
  std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
  bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * sizeof(char16_t));
  return text;
}

// Not every driver gives 64 bits, but all give texts.
std::optional<std::int64_t> Statement::number(SQLUSMALLINT column) {
  return leadingInteger(text(column).value_or(u""));
}

void Statement::cancel() {
  std::unique_lock lock(callMutex_);
  isCanceled_ = true;
  // ODBC drivers are at their weakest when SQLCancel meets the end of a call, so a short call gets time to end by
  // itself. A source that hasn't begun the command yet ignores SQLCancel, so it is repeated.
  for (auto time = 50ms; time < 5s; time *= 2) {
    if (callHasEnded_.wait_for(lock, time, [this] { return !isCallRunning_; })) return;
    SQLCancel(handle_.get());
  }
}

}  // namespace tv::odbc
