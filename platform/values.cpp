/*
 * Gives ResultError one fixed message; its HRESULT tells failures apart.
 */
#include <tvplatform/values.h>

namespace tv {

const char* ResultError::what() const noexcept { return "a value could not be made or copied"; }

}  // namespace tv
