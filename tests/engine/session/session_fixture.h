#pragma once

#include <gtest/gtest.h>

#include "session/cqe_session.h"

namespace tv {

inline Variant variant(std::int16_t value) {
  Variant result;
  result.vt = VT_I2;
  result.iVal = value;
  return result;
}

// A session, and the error that its latest failure left.
struct SessionTest : testing::Test {
  std::int32_t errorCount() {
    ComPtr<IQEErrors> errors;
    std::int32_t count = -1;
    session->get_Errors(errors.put());
    errors->get_Count(&count);
    return count;
  }
  std::u16string errorText(std::int32_t index = 0) {
    ComPtr<IQEErrors> errors;
    ComPtr<IQEError> error;
    Bstr text;
    session->get_Errors(errors.put());
    if (SUCCEEDED(errors->get_Item(index, error.put()))) error->get_ErrorMessage(text.put());
    return text.str();
  }

  ComPtr<CQESession> session = make<CQESession>();
};

}  // namespace tv
