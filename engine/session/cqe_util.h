#pragma once

#include <tvplatform/object.h>
#include <tvqe/util.h>

namespace tv {

class CQEUtil final : public ComObject<IQEUtil> {
 public:
  HRESULT ConvertIQTVConnectionInfoToIQEConnection(IQESession* session, IQTVConnectionInfo* info,
                                                   VARIANT_BOOL convertPassword, IQEConnection** connection) override;
  HRESULT ConvertIQEConnectionToIQTVConnectionInfo(IQEConnection* connection, VARIANT_BOOL convertPassword,
                                                   IQTVConnectionInfo** info) override;
};

}  // namespace tv
