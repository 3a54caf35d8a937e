#include <tvplatform/classes.h>

#include "semlar_view/semlar_view_source.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQESession::CreateSemlarViewConnection(BSTR viewId, IQEConnection** connection) {
  return answer(connection, [&] {
    const auto created = makeSemlarViewConnection(*this);
    SemlarViewSource::of(created.get())->setInfoId(view(viewId));
    addConnection(*created);
    return created;
  });
}

ComPtr<CQEConnection> makeSemlarViewConnection(CQESession& session) {
  ComPtr<IMetaDataService> service;
  const HRESULT result = CoCreateInstance(IMetaDataService::classId, nullptr, IMetaDataService::iid, service.putVoid());
  if (FAILED(result)) throw QEException(result, message::noMetaDataService);
  return make<CQEConnection>(
      session, [&](CQEConnection& connection) { return std::make_unique<SemlarViewSource>(connection, service); });
}

}  // namespace tv
