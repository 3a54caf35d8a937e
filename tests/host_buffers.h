/*
 * Wraps a host's memory areas in a variant that holds a VT_VARIANT array, with one client binding
 * object for each buffer in the order of the span.
 */
#pragma once

#include <tvplatform/values.h>
#include <tvqe/session.h>

#include <cstdint>
#include <span>
#include <string>

namespace tv {

// Memory of a host's for a field's values.
struct HostBuffer {
  std::u16string field;
  void* memory;
  std::int32_t size;
};

// As rowsets take them.
inline Variant bindingsOf(IQESession& session, std::span<const HostBuffer> buffers) {
  SafeArray bindings(VT_VARIANT, static_cast<std::uint32_t>(buffers.size()));
  for (std::size_t i = 0; i < buffers.size(); ++i) {
    ComPtr<IQEClientBindingInfo> binding;
    session.CreateClientBindingInfo(reinterpret_cast<std::int64_t>(buffers[i].memory), buffers[i].size,
                                    Bstr(buffers[i].field).get(), binding.put());
    // detach gives the reference up to the array slot, so the temporary variant doesn't release it
    // as well.
    ArrayAccess<VARIANT>(bindings.get())[i] = Variant(static_cast<IUnknown*>(binding.get())).detach();
  }
  return Variant(std::move(bindings), VT_VARIANT);
}

}  // namespace tv
