#pragma once

#include <tvqe/driver_api.h>
#include <tvqe/results.h>

#include <cstdint>
#include <source_location>
#include <string>
#include <vector>

#include "core/session_link.h"
#include "driverkit/records.h"

namespace tv {

// Thrown below the public surface and turned into a result there. Without a message it passes on a
// failure that was reported already, or that needs no report.
class QEException {
 public:
  explicit QEException(HRESULT result, std::uint32_t messageId = 0, std::u16string argument = {})
      : result_(result), messageId_(messageId), arguments_{std::move(argument)} {}

  HRESULT result() const { return result_; }
  std::uint32_t messageId() const { return messageId_; }
  const std::vector<std::u16string>& arguments() const { return arguments_; }

 private:
  HRESULT result_;
  std::uint32_t messageId_;
  std::vector<std::u16string> arguments_;
};

inline void ThrowIfFailed(HRESULT result) {
  if (FAILED(result)) throw QEException(result);
}

// In a catch block: the result that stands for the exception, where there is no session to report to.
HRESULT resultOfException();
// In a catch block that goes on another way: logs what follows from the exception, and its cause. Hosts see nothing.
void logException(const SessionLink& session, std::u16string_view consequence,
                  std::source_location place = std::source_location::current());

// Each report makes an error object, which becomes the thread's error information and the session's
// latest error, and gives the result back. A success is no error and leaves everything as it was.
// Message 0 is an empty text; the session may be none.
HRESULT ReportError(const SessionRef& session, HRESULT result, std::uint32_t messageId = 0,
                    const std::vector<std::u16string>& arguments = {},
                    std::source_location place = std::source_location::current());
HRESULT RaiseErrorObject(const SessionRef& session, HRESULT result, const std::u16string& text,
                         std::source_location place = std::source_location::current());
HRESULT ReportQEException(const SessionRef& session, const QEException& exception,
                          std::source_location place = std::source_location::current());
// One error for each one of the driver's chain, with the driver's texts.
HRESULT ReportDriverError(const SessionRef& session, DbErr status, const DbErrorInfo* errors);
HRESULT ReportDriverError(const SessionRef& session, DbErr status, const Owned<DbErrorInfo>& errors);
// Reports a failure of one of the repository's objects, with the text that it left on this thread.
HRESULT ErrorInfoToDriverStatus(const SessionRef& session, HRESULT result,
                                std::source_location place = std::source_location::current());

HRESULT MapDriverStatusToHResult(DbErr status);

struct RepositoryError {
  HRESULT result;
  std::uint32_t messageId;  // 0: none
};
RepositoryError MapRepositoryError(HRESULT result);

}  // namespace tv
