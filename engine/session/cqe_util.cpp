#include "session/cqe_util.h"

#include "core/report_objects.h"
#include "session/connection_description.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQEUtil::ConvertIQTVConnectionInfoToIQEConnection(IQESession* session, IQTVConnectionInfo* info,
                                                          VARIANT_BOOL convertPassword, IQEConnection** connection) {
  const auto own = engineObject<CQESession>(session);
  if (!own) return E_POINTER;
  if (!info || !connection) return own->report(E_POINTER);
  try {
    const auto created = ConnectionInfoToQEConnection(*own, *info, convertPassword != VARIANT_FALSE);
    return *connection ? S_OK : assignOut(connection, created);
  } catch (...) {
    return resultOfException();
  }
}

HRESULT CQEUtil::ConvertIQEConnectionToIQTVConnectionInfo(IQEConnection* connection, VARIANT_BOOL convertPassword,
                                                          IQTVConnectionInfo** info) {
  if (!connection) return E_POINTER;
  ComPtr<IQESession> session;
  if (const HRESULT result = connection->get_Session(session.put()); FAILED(result)) return result;
  const auto own = engineObject<CQESession>(session.get());
  if (!own) return E_POINTER;
  if (!info) return own->report(E_POINTER);
  try {
    const auto target = *info ? ComPtr<IQTVConnectionInfo>(*info) : createReportObject<IQTVConnectionInfo>();
    QEConnectionToConnectionInfo(*connection, convertPassword != VARIANT_FALSE, *target);
    return *info ? S_OK : assignOut(info, target);
  } catch (...) {
    return resultOfException();
  }
}

}  // namespace tv
