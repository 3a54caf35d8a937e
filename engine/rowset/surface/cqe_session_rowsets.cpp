// What the session makes for rowsets.
#include "archive/saved_data.h"
#include "rowset/surface/cqe_client_binding_info.h"
#include "rowset/surface/cqe_rowset.h"
#include "rowset/surface/saved_rows.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQESession::CreateClientBindingInfo(std::int64_t location, std::int32_t size, BSTR fieldName,
                                            IQEClientBindingInfo** info) {
  return answer(info, [&] {
    // The buffer starts with an unknown value type, as the host gives only name, location and
    // size.
    return make<CQEClientBindingInfo>(SessionLink::counted(this),
                                      ClientBuffer{std::u16string(view(fieldName)), location, size, QEUnknownValue});
  });
}

HRESULT CQESession::LoadRowset(VARIANT data, QESaveFormatEnum format, IQERowset** rowset) {
  return answer(rowset, [&] {
    return readSavedData([&] {
      auto rows = std::make_unique<SavedRows>(data, format);
      // The name is copied out before rows is moved into the new rowset, so that it doesn't depend
      // on what the move leaves behind.
      const std::u16string name = rows->name();
      auto loaded = make<CQERowset>(SessionLink::counted(this), RowsetDescription{.name = name}, std::move(rows));
      // Hosts get the rowset only after this move; if it throws, they get none.
      loaded->goToFirstRow();
      return loaded;
    });
  });
}

}  // namespace tv
