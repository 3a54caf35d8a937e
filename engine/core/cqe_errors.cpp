#include "core/cqe_errors.h"

#include "core/cqe_error.h"
#include "driverkit/records.h"

namespace tv {

CQEErrors::CQEErrors(const SessionRef& session, std::u16string description)
    : QEObjectCollection(SessionLink::weak(session.get()), {.readOnlyMembers = true}),
      description_(std::move(description)) {}

ComPtr<CQEErrors> CQEErrors::create(const SessionRef& session, HRESULT result, std::u16string message) {
  auto errors = make<CQEErrors>(session, message);
  if (result != S_OK) errors->addObject(make<CQEError>(errors->sessionLink(), result, std::move(message)).get());
  return errors;
}

ComPtr<CQEErrors> CQEErrors::createFromDriverError(const SessionRef& session, DbErr status, const DbErrorInfo* chain) {
  const DbErrorInfo withoutText{.status = status};
  auto errors = make<CQEErrors>(session, std::u16string(chain ? textOf(chain->message) : u""));
  for (const DbErrorInfo* error = chain ? chain : &withoutText; error; error = error->next) {
    const HRESULT code = MapDriverStatusToHResult(error->status == DbErr_NoError ? status : error->status);
    errors->addObject(make<CQEError>(errors->sessionLink(), code, std::u16string(textOf(error->message))).get());
  }
  return errors;
}

}  // namespace tv
