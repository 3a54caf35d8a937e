#pragma once

#include <tvplatform/variant.h>

#include <cstddef>

// Values that stand alone in memory, without a type word of their own: the elements of arrays and
// what a by-reference VARIANT points to.
namespace tv {

// 0 for a type that no element can have.
TVPLATFORM_API std::size_t elementSize(VARTYPE type);

// The element as a VARIANT that owns nothing. Not for elements that are VARIANTs themselves.
TVPLATFORM_API VARIANT viewElement(VARTYPE type, const void* element);

// A longer chain of references than this leads in a circle.
inline constexpr int mostReferences = 16;

// The value that a chain of references leads to, as a VARIANT that owns nothing. Throws ResultError
// for a chain that leads to no value.
TVPLATFORM_API VARIANT resolveReferences(const VARIANT& value);

}  // namespace tv
