#pragma once

#include <tvqe/driver_api.h>
#include <tvqe/errors.h>

#include "core/collection.h"

namespace tv {

// One failure: the thread's error information and a list of errors at the same time. It may outlive
// its session.
class CQEErrors final : public QEObjectCollection<IQEErrors, IQEError, IErrorInfo> {
 public:
  // A success has no error.
  static ComPtr<CQEErrors> create(const SessionRef& session, HRESULT result, std::u16string message);
  // One error for each one of the chain; without a chain, one without a text.
  static ComPtr<CQEErrors> createFromDriverError(const SessionRef& session, DbErr status, const DbErrorInfo* chain);

  CQEErrors(const SessionRef& session, std::u16string description);

  HRESULT GetGUID(GUID* guid) override { return assignOut(guid, GUID{}); }
  HRESULT GetSource(BSTR* source) override { return assignOut(source, std::u16string_view()); }
  HRESULT GetDescription(BSTR* description) override { return assignOut(description, description_); }
  HRESULT GetHelpFile(BSTR* file) override { return assignOut(file, std::u16string_view()); }
  HRESULT GetHelpContext(std::uint32_t* context) override { return assignOut(context, 0u); }

 private:
  const std::u16string description_;
};

}  // namespace tv
