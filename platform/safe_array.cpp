/*
 * Keeps an array of one or more dimensions in a single zeroed block behind a SAFEARRAY pointer.
 * The constructors throw, and the C functions turn that into an HRESULT or a null pointer. Copying
 * and destroying go element by element where the elements own something, and treat the block as
 * plain bytes otherwise. The lock count ties the access functions to SafeArrayDestroy, which
 * refuses while a lock is held.
 */
#include <tvplatform/element.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

#include "result_of.h"

namespace {

struct FreeBlock {
  void operator()(std::byte* block) const { std::free(block); }
};

}  // namespace

struct SAFEARRAY {
  // All elements are zero, which is the empty value of every type.
  SAFEARRAY(VARTYPE elementType, std::span<const SAFEARRAYBOUND> dimensions);
  SAFEARRAY(const SAFEARRAY& other);
  ~SAFEARRAY();

  bool ownsContent() const {
    return type == VT_BSTR || type == VT_UNKNOWN || type == VT_DISPATCH || type == VT_VARIANT;
  }
  std::byte* element(std::size_t index) const { return data.get() + index * elementSize; }

  const VARTYPE type;
  const std::size_t elementSize;
  const std::vector<SAFEARRAYBOUND> bounds;
  // The product over all dimensions: 3 by 4 makes 12, and one empty dimension makes 0.
  std::size_t count = 1;
  std::unique_ptr<std::byte, FreeBlock> data;
  std::atomic<std::uint32_t> locks = 0;
};

SAFEARRAY::SAFEARRAY(VARTYPE elementType, std::span<const SAFEARRAYBOUND> dimensions)
    : type(elementType),
      elementSize(type & VT_ARRAY ? 0 : tv::elementSize(type)),
      bounds(dimensions.begin(), dimensions.end()) {
  // The size is 0 for VT_ARRAY types, so arrays of arrays end here too.
  if (elementSize == 0 || bounds.empty()) throw tv::ResultError(E_INVALIDARG);
  for (const auto& [elements, lower] : bounds) {
    // In 64 bits, as the sum can leave the 32-bit range: lower bound 2147483647 with 2 elements
    // gives 2147483648 and is refused.
    const std::int64_t upper = std::int64_t{lower} + elements - 1;
    if (upper < INT32_MIN || upper > INT32_MAX) throw tv::ResultError(E_INVALIDARG);
    if (__builtin_mul_overflow(count, elements, &count)) throw std::bad_alloc();
  }
  if (count == 0) return;
  // Fails by itself when count times elementSize overflows.
  data.reset(static_cast<std::byte*>(std::calloc(count, elementSize)));
  if (!data) throw std::bad_alloc();
}

// The other constructor has finished before this body runs, so a throw in here calls the
// destructor, which finds the elements not yet copied still zero.
SAFEARRAY::SAFEARRAY(const SAFEARRAY& other) : SAFEARRAY(other.type, other.bounds) {
  if (!ownsContent()) {
    if (data) std::memcpy(data.get(), other.data.get(), count * elementSize);
    return;
  }
  for (std::size_t i = 0; i < count; ++i) {
    if (type == VT_VARIANT) {
      tv::check(VariantCopy(reinterpret_cast<VARIANT*>(element(i)), reinterpret_cast<VARIANT*>(other.element(i))));
      continue;
    }
    const VARIANT copy = tv::Variant(tv::viewElement(type, other.element(i))).detach();
    // Only the pointer goes into the element, which now owns it in place of the detached VARIANT.
    std::memcpy(element(i), &copy.byref, elementSize);
  }
}

// The block is freed after this body, together with data, so the elements can still be read here.
SAFEARRAY::~SAFEARRAY() {
  if (!ownsContent()) return;
  for (std::size_t i = 0; i < count; ++i) {
    if (type == VT_VARIANT) {
      VariantClear(reinterpret_cast<VARIANT*>(element(i)));
      continue;
    }
    VARIANT content = tv::viewElement(type, element(i));
    VariantClear(&content);
  }
}

SAFEARRAY* SafeArrayCreate(VARTYPE type, std::uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
  if (!bounds) return nullptr;
  SAFEARRAY* array = nullptr;
  // The result is dropped, as array stays null when the constructor throws.
  tv::resultOf([&] { array = std::make_unique<SAFEARRAY>(type, std::span(bounds, dimensions)).release(); });
  return array;
}

SAFEARRAY* SafeArrayCreateVector(VARTYPE type, std::int32_t lowerBound, std::uint32_t count) {
  const SAFEARRAYBOUND bound{count, lowerBound};
  return SafeArrayCreate(type, 1, &bound);
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
  if (!array) return S_OK;
  if (array->locks != 0) return DISP_E_ARRAYISLOCKED;
  std::unique_ptr<SAFEARRAY> owner(array);
  return S_OK;
}

HRESULT SafeArrayCopy(const SAFEARRAY* source, SAFEARRAY** copy) {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  if (!source) return S_OK;
  return tv::resultOf([&] { *copy = std::make_unique<SAFEARRAY>(*source).release(); });
}

std::uint32_t SafeArrayGetDim(const SAFEARRAY* array) {
  return array ? static_cast<std::uint32_t>(array->bounds.size()) : 0;
}

HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type) {
  if (!array || !type) return E_POINTER;
  *type = array->type;
  return S_OK;
}

HRESULT SafeArrayGetLBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound) {
  if (!array || !bound) return E_POINTER;
  if (dimension == 0 || dimension > array->bounds.size()) return DISP_E_BADINDEX;
  *bound = array->bounds[dimension - 1].lLbound;
  return S_OK;
}

// An empty dimension ends one below its lower bound: 0 elements from 1 on give 0.
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound) {
  std::int32_t lower = 0;
  if (!bound) return E_POINTER;
  if (const HRESULT result = SafeArrayGetLBound(array, dimension, &lower); FAILED(result)) return result;
  *bound = static_cast<std::int32_t>(std::int64_t{lower} + array->bounds[dimension - 1].cElements - 1);
  return S_OK;
}

// Each success needs its own SafeArrayUnaccessData. The data is null when the array has no
// elements.
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
  if (!array || !data) return E_POINTER;
  ++array->locks;
  *data = array->data.get();
  return S_OK;
}

HRESULT SafeArrayUnaccessData(SAFEARRAY* array) {
  if (!array) return E_POINTER;
  // A failed exchange loads the current count into locks, so threads that race can't push it below
  // zero.
  for (std::uint32_t locks = array->locks; locks != 0;)
    if (array->locks.compare_exchange_weak(locks, locks - 1)) return S_OK;
  return E_UNEXPECTED;
}
