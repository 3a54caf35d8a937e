#include "core/errors.h"

#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "core/cqe_errors.h"
#include "core/getters.h"
#include "core/logging.h"
#include "core/messages.h"
#include "core/texts.h"

namespace tv {

namespace {

struct StatusRange {
  DbErr first;
  DbErr last;
  HRESULT result;
};

constexpr StatusRange driverStatuses[] = {
    {0, 0, S_OK},
    {10, 10, E_OUTOFMEMORY},
    {11, 11, E_UNEXPECTED},
    {12, 12, E_INVALIDARG},
    {13, 13, E_NOTIMPL},
    {20, 20, E_ABORT},
    {30, 30, QE_E_BUSY},
    {200, 202, QE_E_LOGON},
    {210, 210, QE_E_LOGON},
    {220, 223, QE_E_FILE},
    {224, 224, QE_E_COMPRESSION},
    {301, 303, QE_E_QUERY},
    {400, 400, QE_E_FIELD},
    {600, 600, QE_E_CONVERSION},
    {700, 701, QE_E_NO_DATABASE_DLL},
    {800, 809, QE_E_JOIN},
    {1000, 1000, failureCode(0x800D4000)},
    {1001, 1001, failureCode(0x800D4001)},
    {1002, 1002, failureCode(0x800D4002)},
    {1003, 1003, failureCode(0x800D4003)},
    {1004, 1004, failureCode(0x800D4004)},
};

struct RepositoryRange {
  std::uint32_t first;
  std::uint32_t last;
  RepositoryError error;
};

constexpr RepositoryError sdkError{failureCode(0x80049300), 1000};
constexpr RepositoryError cannotLoad{failureCode(0x80049301), 1001};
constexpr RepositoryError invalidSession{failureCode(0x80049302), 1002};
constexpr RepositoryError invalidObject{failureCode(0x80049303), 1003};
constexpr RepositoryError integrity{failureCode(0x80049304), 1004};
constexpr RepositoryError missing{failureCode(0x80049305), 1005};
constexpr RepositoryError noRight{failureCode(0x80049306), 1006};
constexpr RepositoryError invalidProperty{failureCode(0x80049307), 1007};
constexpr RepositoryError formula{failureCode(0x80049308), 1008};
constexpr RepositoryError dynamicConnection{failureCode(0x80049309), 1009};
constexpr RepositoryError filter{failureCode(0x800D3010), 1010};
constexpr RepositoryError tableLink{failureCode(0x800D3011), 1011};
constexpr RepositoryError notFound{failureCode(0x800D3013), 1018};
constexpr RepositoryError closedConnection{QE_E_CONNECTION_CLOSED, 1000};

constexpr RepositoryRange repositoryErrors[] = {
    {0x8002702A, 0x8002702B, dynamicConnection}, {0x80042907, 0x80042907, noRight},
    {0x80047000, 0x80047001, sdkError},          {0x80047002, 0x80047002, cannotLoad},
    {0x80047003, 0x80047003, invalidSession},    {0x80047004, 0x80047004, invalidObject},
    {0x80047005, 0x80047006, sdkError},          {0x80047007, 0x80047007, cannotLoad},
    {0x80047008, 0x80047009, sdkError},          {0x8004700A, 0x8004700C, cannotLoad},
    {0x8004700D, 0x8004700D, integrity},         {0x8004700E, 0x8004700E, sdkError},
    {0x8004700F, 0x8004700F, integrity},         {0x80047010, 0x80047010, notFound},
    {0x80047011, 0x80047011, sdkError},          {0x80047012, 0x80047013, noRight},
    {0x80047014, 0x80047014, closedConnection},  {0x80047015, 0x80047017, invalidProperty},
    {0x80047018, 0x80047018, missing},           {0x80047019, 0x8004701B, invalidProperty},
    {0x8004701C, 0x80047021, missing},           {0x80047022, 0x80047027, formula},
    {0x80047028, 0x80047029, dynamicConnection}, {0x8004702C, 0x80047031, filter},
    {0x80047032, 0x80047033, tableLink},         {0x80047034, 0x80047034, missing},
    {0x80047035, 0x80047035, integrity},         {0x80047036, 0x80047036, missing},
    {0x80047037, 0x80047037, invalidObject},     {0x80047038, 0x80047039, missing},
    {0x80047040, 0x80047040, integrity},         {0x80047041, 0x80047044, invalidProperty},
    {0x80047045, 0x80047046, formula},           {0x80047048, 0x8004704A, invalidProperty},
    {0x8004704B, 0x8004704B, noRight},           {0x8004704C, 0x8004704C, invalidProperty},
    {0x8004704D, 0x8004704D, noRight},
};

template <class Range, std::size_t count, class Code>
const Range* findRange(const Range (&table)[count], Code code) {
  const auto found = std::ranges::find_if(table, [=](const Range& r) { return r.first <= code && code <= r.last; });
  return found == std::end(table) ? nullptr : found;
}

void publish(const SessionRef& session, const ComPtr<CQEErrors>& errors) {
  SetErrorInfo(0, errors.get());
  if (session) session->setLastError(errors);
}

// An error that can't be recorded, for lack of memory perhaps, still is an error: its result reaches the caller.
template <class Action>
HRESULT withoutFailing(HRESULT result, Action action) {
  try {
    action();
  } catch (...) {
    // The report would have been the place to tell of this.
  }
  return result;
}

std::u16string textOfMessage(const SessionRef& session, std::uint32_t messageId,
                             const std::vector<std::u16string>& arguments) {
  if (messageId == 0) return {};
  std::u16string text = loadMessage(messageId, session ? session->getLanguageCode() : std::u16string());
  SubstituteMessageArguments(text, arguments);
  return text;
}

// In a catch block. An exception without a message may have been reported already, as drivers' failures are.
std::u16string textOfException(const SessionRef& session) {
  try {
    throw;
  } catch (const QEException& exception) {
    if (exception.messageId() != 0) return textOfMessage(session, exception.messageId(), exception.arguments());
    const ComPtr<IQEErrors> errors = session ? session->lastError() : nullptr;
    ComPtr<IQEError> error;
    const bool isReported = errors && SUCCEEDED(errors->get_Item(0, error.put())) &&
                            ask(error.get(), &IQEError::get_ErrorCode) == exception.result();
    return isReported ? ask(error.get(), &IQEError::get_ErrorMessage) : std::u16string();
  } catch (...) {
    return {};
  }
}

}  // namespace

HRESULT resultOfException() {
  try {
    throw;
  } catch (const QEException& exception) {
    return exception.result();
  } catch (const ResultError& error) {
    return error.result();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

void logException(const SessionLink& session, std::u16string_view consequence, std::source_location place) {
  if (!isLoggingLevelEnabled(1)) return;
  const HRESULT result = resultOfException();
  withoutFailing(result, [&] {
    char code[16];
    std::snprintf(code, sizeof code, "0x%08X", static_cast<unsigned>(result));
    const std::u16string cause = fromUtf8(code) + u" " + textOfException(session.lock());
    logRuntimeInfo(1, std::u16string(consequence) + u" The cause: " + cause, place);
  });
}

HRESULT ReportError(const SessionRef& session, HRESULT result, std::uint32_t messageId,
                    const std::vector<std::u16string>& arguments, std::source_location place) {
  if (SUCCEEDED(result)) return result;
  if (messageId == 0 && result == E_OUTOFMEMORY) messageId = message::outOfMemory;
  return withoutFailing(
      result, [&] { RaiseErrorObject(session, result, textOfMessage(session, messageId, arguments), place); });
}

HRESULT RaiseErrorObject(const SessionRef& session, HRESULT result, const std::u16string& text,
                         std::source_location place) {
  if (SUCCEEDED(result)) return result;
  return withoutFailing(result, [&] {
    if (isLoggingLevelEnabled(1)) {
      logRuntimeInfo(1, text + u" File Name: \"" + fromUtf8(place.file_name()) + u"\". Line: " +
                            toText(static_cast<std::int64_t>(place.line())));
    }
    publish(session, CQEErrors::create(session, result, text));
  });
}

HRESULT ReportQEException(const SessionRef& session, const QEException& exception, std::source_location place) {
  if (exception.messageId() == 0) return exception.result();
  return ReportError(session, exception.result(), exception.messageId(), exception.arguments(), place);
}

HRESULT ReportDriverError(const SessionRef& session, DbErr status, const DbErrorInfo* errors) {
  const HRESULT result = MapDriverStatusToHResult(status);
  if (result == S_OK) return result;
  return withoutFailing(result, [&] { publish(session, CQEErrors::createFromDriverError(session, status, errors)); });
}

HRESULT ReportDriverError(const SessionRef& session, DbErr status, const Owned<DbErrorInfo>& errors) {
  // A driver that said nothing left the record as it was.
  const bool saidNothing = errors->status == DbErr_NoError && !errors->message;
  return ReportDriverError(session, status, saidNothing ? nullptr : errors.get());
}

HRESULT ErrorInfoToDriverStatus(const SessionRef& session, HRESULT result, std::source_location place) {
  const RepositoryError error = MapRepositoryError(result);
  std::u16string argument;
  ComPtr<IErrorInfo> info;
  if (GetErrorInfo(0, info.put()) == S_OK) {
    Bstr description;
    if (const HRESULT failure = info->GetDescription(description.put()); FAILED(failure)) return failure;
    argument = u" - " + description.str();
  }
  if (error.messageId == 0) return RaiseErrorObject(session, error.result, argument, place);
  return ReportError(session, error.result, error.messageId, {argument}, place);
}

HRESULT MapDriverStatusToHResult(DbErr status) {
  const StatusRange* const range = findRange(driverStatuses, status);
  return range ? range->result : E_FAIL;
}

RepositoryError MapRepositoryError(HRESULT result) {
  const RepositoryRange* const range = findRange(repositoryErrors, static_cast<std::uint32_t>(result));
  return range ? range->error : RepositoryError{result, 0};
}

}  // namespace tv
