#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "odbc/source.h"

namespace tv::odbc {

// Half a character can take what follows it along, even the quote that ends a text, so no source gets one.
void requireWellFormed(std::u16string_view text);

// A statement of a data source with its result. Failures of the source are DriverErrors. The source gets to know it
// with its first call.
class Statement {
 public:
  explicit Statement(std::shared_ptr<Source> source) : source_(std::move(source)) {}
  ~Statement();
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  Source& source() const { return *source_; }

  // Runs a function that gets the statement's handle and calls ODBC with it; its result is that of a call.
  // Rows that another statement has open are safe afterwards.
  template <class Function>
  SQLRETURN run(const Function& function) {
    const std::lock_guard sourceLock(source_->calls_);
    if (!handle_.get()) open();
    source_->makeWayFor(*this);
    SQLRETURN result = SQL_INVALID_HANDLE;
    if (const Call call(*this); call) result = function(handle_.get());
    return check(result);
  }

  // Calls a function of ODBC that takes the statement's handle first.
  template <class Function, class... Arguments>
  SQLRETURN call(Function* function, Arguments... arguments) {
    return run([&](SQLHSTMT handle) { return function(handle, arguments...); });
  }

  // The same for a function that takes texts, in its two forms. Each text stands for an address and a
  // length; none at all differs from an empty one in the functions that take patterns.
  template <class Wide, class Narrow, class... Arguments>
  SQLRETURN callWithTexts(Wide* wide, Narrow* narrow, const Arguments&... arguments) {
    if (source_->isWide()) return callWithArguments(wide, argument<WideText>(arguments)...);
    return callWithArguments(narrow, argument<NarrowText>(arguments)...);
  }

  void setAttribute(SQLINTEGER attribute, SQLULEN value);
  void setAttribute(SQLINTEGER attribute, void* address);
  // False when the source has no such attribute or takes another value.
  bool trySetAttribute(SQLINTEGER attribute, SQLULEN value);

  // What the source says about the last call.
  DriverError error() const { return lastError(SQL_HANDLE_STMT, handle_.get(), source_->isWide(), queryFailed); }

  // Whether it failed since the source doesn't understand the command, and so did nothing.
  bool wasNotUnderstood() const { return failedWith("42"); }
  // The same for one that it can't run in this way.
  bool wasNotSupported() const { return failedWith("0A"); }

  void prepare(std::u16string_view text) { callWithTexts(SQLPrepareW, SQLPrepare, text); }
  // Goes to the first result with columns, if there is one.
  void execute();
  // The same where the driver would read through a cursor, which keeps changes of data waiting or refuses them.
  void executeWithoutCursor();
  // The next one with columns; false when there is none.
  bool nextResult();
  // Learns the columns without executing.
  void describe();
  bool fetch() { return call(SQLFetch) != SQL_NO_DATA; }
  void closeCursor() { call(SQLFreeStmt, SQLUSMALLINT{SQL_CLOSE}); }

  std::size_t columnCount() const { return columnCount_; }
  // What the result's column says of itself.
  std::u16string attributeText(SQLUSMALLINT column, SQLUSMALLINT attribute);
  SQLLEN attribute(SQLUSMALLINT column, SQLUSMALLINT attribute);

  // Values of the current row, read in the order of their columns.
  std::optional<std::u16string> text(SQLUSMALLINT column);
  std::optional<std::int64_t> number(SQLUSMALLINT column);
  // A value's bytes, without a terminator; false for a null.
  bool read(SQLUSMALLINT column, SQLSMALLINT type, std::string& bytes);

  // Forgets command and result. A cancel still holds.
  void restart();

  // May come from any thread. Ends the call that is running, and fails those that follow.
  void cancel();
  bool isCanceled() const { return isCanceled_.load(std::memory_order_relaxed); }

 private:
  friend class Source;

  // While there is one, a cancel has something to end. When it has gone, no cancel is on its way to the source any
  // more, where it could meet the next call.
  class Call {
   public:
    explicit Call(Statement& statement) : statement_(statement) {
      const std::lock_guard lock(statement_.callMutex_);
      statement_.isCalled_ = !statement_.isCanceled();
    }
    ~Call() {
      {
        const std::lock_guard lock(statement_.callMutex_);
        statement_.isCalled_ = false;
      }
      statement_.callHasEnded_.notify_all();
    }
    Call(const Call&) = delete;
    explicit operator bool() const { return statement_.isCalled_; }

   private:
    Statement& statement_;
  };

  void open();
  bool failedWith(std::string_view stateClass) const;

  using Text = std::optional<std::u16string_view>;

  struct NarrowText {
    explicit NarrowText(Text text);
    auto get() const {
      return std::tuple(isNull ? nullptr : reinterpret_cast<SQLCHAR*>(const_cast<char*>(bytes.data())), bytes.size());
    }
    bool isNull;
    std::string bytes;
  };
  // MariaDB's driver reads past the end of a text with letters such as a capital O with a stroke, by a unit for each.
  struct WideText {
    explicit WideText(Text text) : isNull(!text), size(text ? text->size() : 0), units(text.value_or(u"")) {
      units.resize(2 * size);
    }
    auto get() const {
      return std::tuple(isNull ? nullptr : reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(units.data())), size);
    }
    bool isNull;
    std::size_t size;
    std::u16string units;
  };
  struct Number {
    auto get() const { return std::tuple(value); }
    int value;
  };
  template <class ToText, class T>
  static auto argument(const T& value) {
    if constexpr (std::is_integral_v<T>) {
      return Number{value};
    } else {
      const Text text(value);
      if (text) requireWellFormed(*text);
      return ToText(text);
    }
  }

  template <class Function, class... Arguments>
  SQLRETURN callWithArguments(Function* function, const Arguments&... arguments) {
    return run([&](SQLHSTMT handle) {
      return std::apply(function, std::tuple_cat(std::tuple(handle), std::tuple_cat(arguments.get()...)));
    });
  }

  SQLRETURN check(SQLRETURN result);
  void free() { handle_ = {}; }

  const std::shared_ptr<Source> source_;
  Handle handle_;
  std::size_t columnCount_ = 0;
  std::atomic<bool> isCanceled_{false};
  std::mutex callMutex_;
  std::condition_variable callHasEnded_;
  bool isCalled_ = false;
};

}  // namespace tv::odbc
