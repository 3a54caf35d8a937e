#include "core/object_base.h"

#include <tvqe/session.h>

#include "core/messages.h"

namespace tv {

HRESULT QEBase::report(HRESULT result, std::uint32_t messageId, std::u16string argument,
                       std::source_location place) const {
  return ReportError(session(), result, messageId, {std::move(argument)}, place);
}

std::u16string QEBase::loadMessageString(std::uint32_t messageId, bool inSessionLanguage) const {
  const SessionRef session = inSessionLanguage ? this->session() : SessionRef();
  return loadMessage(messageId, session ? session->getLanguageCode() : std::u16string());
}

HRESULT QEBase::getSession(IQESession** session) const {
  if (!session) return E_POINTER;
  *session = nullptr;
  const SessionRef current = this->session();
  if (!current) return E_UNEXPECTED;
  ComPtr<IQESession>(current->sessionInterface()).copyTo(session);
  return S_OK;
}

HRESULT QEBase::reportCurrentException(std::source_location place) const {
  try {
    throw;
  } catch (const QEException& exception) {
    return ReportQEException(session(), exception, place);
  } catch (const ResultError& error) {
    return error.result();
  } catch (...) {
    return ReportError(session(), resultOfException(), 0, {}, place);
  }
}

}  // namespace tv
