#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "odbc/diagnostics.h"
#include "odbc/handle.h"

namespace tv::odbc {

class Statement;

// Rows that are still to come from a source that doesn't keep them when another statement runs.
class PendingRows {
 public:
  explicit PendingRows(const Statement& statement) : statement(statement) {}
  // Reads the remaining rows, unless `next` is canceled meanwhile. Called with the source locked.
  virtual void setAsideFor(const Statement& next) noexcept = 0;

  const Statement& statement;

 protected:
  ~PendingRows() = default;
};

// An open data source. Not every ODBC driver bears calls from several threads, so that one call runs
// at a time, and each source has an environment of its own.
class Source {
 public:
  // Connects; a failure is a DriverError.
  explicit Source(std::u16string_view connectionString);
  ~Source() { close(); }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  // Frees the statements' handles, too; later calls on these statements fail.
  void close();

  // Whether texts go to the source in UTF-16. A driver without wide functions takes UTF-8.
  bool isWide() const { return isWide_; }
  // Whether texts come from the source in UTF-8 when they are asked for as bytes. MariaDB's driver takes long for
  // UTF-16, and loses the end of long texts.
  bool givesUtf8() const { return givesUtf8_; }

  // SQLite keeps values of any type in any column. Its driver gives null for what isn't of the declared
  // type, and shortens what doesn't fit, unless it is asked for texts.
  bool isSqlite() const { return isSqlite_; }
  // Its driver gives today, or a part of it, for a date that it can't express, unless it is asked for texts.
  bool isPostgres() const { return isPostgres_; }
  bool isMariaDbOrMySql() const { return isMariaDb_ || isMySql_; }

  // What PostgreSQL's driver lets change while it is connected, by the numbers of its connection attributes.
  enum Setting : SQLINTEGER {
    UseDeclareFetch = 65539,  // whether it reads what is executed next through a cursor
    Fetch = 65541,            // how many rows it gets from a cursor at a time
    Autocommit = SQL_ATTR_AUTOCOMMIT,
  };
  // 0 for other drivers.
  SQLULEN setting(Setting setting) const;
  // Changes a setting while it lives. Keep the source locked meanwhile.
  class ChangedSetting {
   public:
    ChangedSetting(Source& source, Setting setting, SQLULEN value)
        : source_(source), setting_(setting), before_(source.setting(setting)), isChanged_(value != before_) {
      if (isChanged_) source_.change(setting_, value);
    }
    ~ChangedSetting() {
      if (isChanged_) source_.change(setting_, before_);
    }
    ChangedSetting(const ChangedSetting&) = delete;

   private:
    Source& source_;
    const Setting setting_;
    const SQLULEN before_;
    const bool isChanged_;
  };

  // Whether a result without columns is always a command's last one. MariaDB's driver then crashes when it is asked for
  // the next result of a command that holds others, such as a trigger or an IF.
  bool endsAtResultWithoutColumns() const { return endsAtResultWithoutColumns_; }
  // Whether a further result may follow the command's rows, as it does behind a procedure's. MariaDB runs nothing else
  // before that is read.
  bool holdsUpOthers(std::u16string_view command) const;
  // Whether the command has rows that MariaDB doesn't announce. Its driver then leaves them unread, and the connection
  // unusable.
  bool hidesRowsOf(std::u16string_view command) const;

  // What the source says of itself: empty, or `otherwise`, when it doesn't.
  std::u16string text(SQLUSMALLINT information) const;
  SQLUINTEGER number(SQLUSMALLINT information, SQLUINTEGER otherwise = 0) const;

  // How long a command takes that needs no time, as far as Statement::measureLatency has found out.
  std::chrono::duration<double> latency() const { return latency_; }

  // Whether another statement may end the rows that one still has to read. Some sources run one at a time;
  // others keep open rows in a transaction, which ends with the first statement that fails.
  bool endsPendingRows() const { return endsPendingRows_; }

  // Keeps the calls of other threads out.
  std::unique_lock<std::recursive_mutex> lock() const { return std::unique_lock(calls_); }
  // Call both with the source locked. Only the statement that ran last can have pending rows.
  void addPending(PendingRows& rows) { pending_ = &rows; }
  void removePending(const PendingRows& rows) {
    if (pending_ == &rows) pending_ = nullptr;
  }

  bool isOpen() const;
  SQLHANDLE handle() const { return connection_.get(); }

 private:
  friend class Statement;

  void connect(std::u16string_view connectionString);
  void change(Setting setting, SQLULEN value);
  bool keepsEveryCharacter() const;
  bool givesUtf8InAnyLocale() const;
  bool takesSeveralCommandsInOneText() const;
  void makeWayFor(const Statement& next) {
    if (pending_ && &pending_->statement != &next) pending_->setAsideFor(next);
  }

  Handle environment_;
  Handle connection_;
  bool isOpen_ = false;
  bool isWide_ = true;
  bool givesUtf8_ = false;
  std::chrono::duration<double> latency_{};
  bool isSqlite_ = false;
  bool isPostgres_ = false;
  bool isMariaDb_ = false;
  bool isMySql_ = false;
  bool endsAtResultWithoutColumns_ = false;
  bool endsPendingRows_ = false;
  mutable std::recursive_mutex calls_;
  std::set<Statement*> statements_;
  PendingRows* pending_ = nullptr;
};

}  // namespace tv::odbc
