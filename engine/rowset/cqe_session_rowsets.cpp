// What the session makes for rowsets.
#include "rowset/cqe_client_binding_info.h"
#include "session/cqe_session.h"

namespace tv {

// The field name is copied into the buffer's description, so the caller's string needn't outlive
// the call. The value type starts out as QEUnknownValue.
HRESULT CQESession::CreateClientBindingInfo(std::int64_t location, std::int32_t size, BSTR fieldName,
                                            IQEClientBindingInfo** info) {
  return answer(info, [&] {
    return make<CQEClientBindingInfo>(SessionLink::counted(this),
                                      ClientBuffer{std::u16string(view(fieldName)), location, size, QEUnknownValue});
  });
}

}  // namespace tv
