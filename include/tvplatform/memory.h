#pragma once

#include <tvplatform/result.h>

#include <cstddef>

// Blocks of memory that one module makes and another frees, held by handles. Drivers hand blobs
// over in them.
using HGLOBAL = void*;

inline constexpr std::uint32_t GMEM_MOVEABLE = 0x0002;
inline constexpr std::uint32_t GMEM_ZEROINIT = 0x0040;
inline constexpr std::uint32_t GMEM_DDESHARE = 0x2000;
inline constexpr std::uint32_t GMEM_INVALID_HANDLE = 0x8000;

TVPLATFORM_API HGLOBAL GlobalAlloc(std::uint32_t flags, std::size_t size);
TVPLATFORM_API void* GlobalLock(HGLOBAL block);  // null for an invalid handle
TVPLATFORM_API bool GlobalUnlock(HGLOBAL block);
TVPLATFORM_API std::size_t GlobalSize(HGLOBAL block);
// GMEM_INVALID_HANDLE for any pointer that GlobalAlloc did not give or that was freed.
TVPLATFORM_API std::uint32_t GlobalFlags(HGLOBAL block);
TVPLATFORM_API HGLOBAL GlobalFree(HGLOBAL block);  // null on success, else the handle
