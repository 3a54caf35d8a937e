#pragma once

#include <tvplatform/values.h>

namespace tv {

inline void check(HRESULT result) {
  if (FAILED(result)) throw ResultError(result);
}

// Runs the work behind a C function and turns what it throws into a result.
template <class Work>
HRESULT resultOf(Work&& work) {
  try {
    work();
    return S_OK;
  } catch (const ResultError& error) {
    return error.result();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  }
}

}  // namespace tv
