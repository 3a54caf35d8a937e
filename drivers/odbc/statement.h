#pragma once

#include <atomic>
#include <chrono>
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

// Throws for a text with a lone surrogate, which could swallow the next character, even the quote that ends a literal.
void requireWellFormed(std::u16string_view text);

// A statement of a data source with its result. Failures of the source are DriverErrors. Its ODBC handle is made at the
// first call.
class Statement {
 public:
  explicit Statement(std::shared_ptr<Source> source) : source_(std::move(source)) {}
  ~Statement();
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  Source& source() const { return *source_; }

  // Runs a function that calls ODBC with the statement's handle and returns ODBC's result; throws if that is a failure.
  // Rows of another statement that the call could end are set aside first.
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

  // Like call(), for a function that takes texts and so has a wide and a narrow form. Each text is passed as an address
  // and a length; std::nullopt as a null address, which differs from an empty text where ODBC takes patterns.
  template <class Wide, class Narrow, class... Arguments>
  SQLRETURN callWithTexts(Wide* wide, Narrow* narrow, const Arguments&... arguments) {
    if (source_->isWide()) return callWithArguments(wide, argument<WideText>(arguments)...);
    return callWithArguments(narrow, argument<NarrowText>(arguments)...);
  }

  void setAttribute(SQLINTEGER attribute, SQLULEN value);
  // False when the source has no such attribute or takes another value.
  bool trySetAttribute(SQLINTEGER attribute, SQLULEN value);

  // What the source says about the last call.
  DriverError error() const { return lastError(SQL_HANDLE_STMT, handle_.get(), source_->isWide(), queryFailed); }

  // Whether the last call failed since the source doesn't understand the command, and so did nothing.
  bool wasNotUnderstood() const { return failedWith("42"); }
  // Whether the last call failed since the source can't run the command in this way.
  bool wasNotSupported() const { return failedWith("0A"); }

  void prepare(std::u16string_view text);
  // Whether no other statement can run before this one's results are all read, or its cursor is closed.
  bool holdsUpOthers() const { return holdsUpOthers_; }
  // Goes to the first result with columns, if there is one.
  void execute();
  // Like execute(), but not through a cursor of PostgreSQL's driver. That delays changes of data or refuses them, and
  // the driver crashes when the connection breaks amid many rows.
  void executeWithoutCursor();
  // Executes `query`, which is prepared. PostgreSQL then gives its rows in portions, and keeps what it changes until
  // they are read. Other sources, and any text that is no plain query, give the whole result.
  void executeInPortions(std::u16string_view query);
  struct Portion {
    std::int64_t wantedRows = 0;  // 0: the result is whole. Fewer rows come only at its end.
    std::chrono::duration<double> time{};
  };
  const Portion& portion() const { return portion_; }
  // Goes on to the next rows, when those of the last portion are read.
  void fetchPortion(std::int64_t wantedRows);
  // Tells the source how long the way there takes. Call it between two portions.
  void measureLatency();
  // Goes to the next result with columns; false when there is none.
  bool nextResult();
  // Learns the columns without executing.
  void describe();
  // 0 when the driver doesn't tell.
  std::size_t parameterCount();
  bool fetch() { return call(SQLFetch) != SQL_NO_DATA; }
  void closeCursor();
  // Closes the cursor after a failure to read its rows.
  void abandonCursor() noexcept;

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

  // Marks an ODBC call as running, so that cancel() has something to end. Once the Call is destroyed, no SQLCancel is
  // on its way to the source, where it could hit the next call.
  class Call {
   public:
    explicit Call(Statement& statement) : statement_(statement) {
      const std::lock_guard lock(statement_.callMutex_);
      statement_.isCallRunning_ = !statement_.isCanceled();
    }
    ~Call() {
      {
        const std::lock_guard lock(statement_.callMutex_);
        statement_.isCallRunning_ = false;
      }
      statement_.callHasEnded_.notify_all();
    }
    Call(const Call&) = delete;
    explicit operator bool() const { return statement_.isCallRunning_; }

   private:
    Statement& statement_;
  };

  void open();
  bool failedWith(std::string_view stateClass) const;
  bool hasFailedWithWarning() const;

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
  void free();

  const std::shared_ptr<Source> source_;
  Handle handle_;
  Portion portion_;
  std::size_t columnCount_ = 0;
  bool holdsUpOthers_ = false;
  std::atomic<bool> isCanceled_{false};
  std::mutex callMutex_;
  std::condition_variable callHasEnded_;
  bool isCallRunning_ = false;
};

}  // namespace tv::odbc
