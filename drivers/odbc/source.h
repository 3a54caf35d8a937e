#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "odbc/diagnostics.h"
#include "odbc/handle.h"

namespace tv::odbc {

class Statement;

// An open data source. Not every ODBC driver bears calls from several threads, so that one call runs
// at a time, and each source has an environment of its own.
class Source {
 public:
  // Connects; a failure is a DriverError.
  explicit Source(std::u16string_view connectionString);
  ~Source() { close(); }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  // Ends the statements, too; what is called on them later fails.
  void close();

  // Whether texts go to the source in UTF-16. A driver without wide functions takes UTF-8.
  bool isWide() const { return isWide_; }

  // SQLite keeps values of any type in any column. Its driver gives null for what isn't of the declared
  // type, and shortens what doesn't fit, unless it is asked for texts.
  bool hasLooseTypes() const { return hasLooseTypes_; }

  // What the source says of itself: empty, or `otherwise`, when it doesn't.
  std::u16string text(SQLUSMALLINT information) const;
  SQLUINTEGER number(SQLUSMALLINT information, SQLUINTEGER otherwise = 0) const;

  bool isOpen() const;
  SQLHANDLE handle() const { return connection_.get(); }

 private:
  friend class Statement;

  void connect(std::u16string_view connectionString);
  bool keepsEveryCharacter() const;

  Handle environment_;
  Handle connection_;
  bool isOpen_ = false;
  bool isWide_ = true;
  bool hasLooseTypes_ = false;
  mutable std::mutex calls_;
  std::set<Statement*> statements_;
};

}  // namespace tv::odbc
