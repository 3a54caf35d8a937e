#pragma once

#include <tvqe/errors.h>

#include "core/object_base.h"

namespace tv {

class CQEError final : public EngineObject<IQEError> {
 public:
  CQEError(SessionLink session, HRESULT code, std::u16string message)
      : EngineObject(std::move(session)), code_(code), message_(std::move(message)) {}

  HRESULT get_ErrorCode(HRESULT* code) override { return assignOut(code, code_); }
  HRESULT get_ErrorMessage(BSTR* message) override { return assignOut(message, message_); }
  // The engine's own errors have no other number.
  HRESULT get_NativeError(std::int32_t* code) override { return assignOut(code, 0); }

 private:
  const HRESULT code_;
  const std::u16string message_;
};

}  // namespace tv
