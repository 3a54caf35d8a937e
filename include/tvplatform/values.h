/*
 * Wraps the raw texts, arrays and tagged values that cross an object's surface in classes that
 * free them at the end of a scope. Ownership moves by plain pointer or struct: detach gives the
 * content up and leaves the wrapper empty, while take and put, where a class has them, bring
 * content in from a call. Failed allocations and copies surface as C++ exceptions instead of
 * HRESULTs. A Variant can be built from the text and array wrappers, which hand it their content
 * without a copy.
 */
#pragma once

#include <tvplatform/dispatch.h>
#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

#include <exception>
#include <new>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace tv {

// Thrown where a value cannot be made or copied.
class TVPLATFORM_API ResultError : public std::exception {
 public:
  explicit ResultError(HRESULT result) : result_(result) {}
  HRESULT result() const { return result_; }
  const char* what() const noexcept override;

 private:
  HRESULT result_;
};

// The characters of a BSTR. Not for other texts: it reads the length that stands in front of a BSTR.
inline std::u16string_view view(const char16_t* text) { return {text ? text : u"", SysStringLen(text)}; }

// Owns a BSTR.
class Bstr {
 public:
  Bstr() = default;
  // A default string_view has a null data pointer, which SysAllocStringLen would read as a request
  // for zeros, so an empty literal stands in for it.
  explicit Bstr(std::u16string_view text)
      : text_(SysAllocStringLen(text.data() ? text.data() : u"", static_cast<std::uint32_t>(text.size()))) {
    if (!text_) throw std::bad_alloc();
  }
  Bstr(const Bstr& other) : Bstr() {
    // A null text stays null in the copy, with no allocation.
    if (other.text_) *this = Bstr(other.view());
  }
  Bstr(Bstr&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
  ~Bstr() { SysFreeString(text_); }
  // The parameter is already a copy or a moved text, so nothing can fail here; the old text leaves
  // with `other`. Assigning an object to itself works for the same reason.
  Bstr& operator=(Bstr other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }

  static Bstr take(BSTR text) {
    Bstr owner;
    owner.text_ = text;
    return owner;
  }

  // Gives the text this length; the caller then writes all its characters. Allocates only when the text has no room.
  void resize(std::size_t length) {
    // The length is tested before the cast, which would turn 4294967296 into 0.
    if (length > UINT32_MAX || !SysResizeString(&text_, static_cast<std::uint32_t>(length))) throw std::bad_alloc();
  }

  BSTR get() const { return text_; }
  BSTR detach() { return std::exchange(text_, nullptr); }
  BSTR* put() {
    // Detaching first leaves text_ null, so a callee that fails without writing leaves no pointer
    // to freed memory.
    SysFreeString(detach());
    return &text_;
  }
  std::u16string_view view() const { return tv::view(text_); }
  std::u16string str() const { return std::u16string(view()); }

 private:
  BSTR text_ = nullptr;
};

// Owns a SAFEARRAY.
class SafeArray {
 public:
  SafeArray() = default;
  explicit SafeArray(SAFEARRAY* array) : array_(array) {}
  // The count is limited to what a signed 32-bit index can reach; a larger one skips the call and
  // ends in the same bad_alloc as a failed allocation. Indexes run from 0 to count - 1.
  SafeArray(VARTYPE type, std::size_t count)
      : array_(count <= INT32_MAX ? SafeArrayCreateVector(type, 0, static_cast<std::uint32_t>(count)) : nullptr) {
    if (!array_) throw std::bad_alloc();
  }
  SafeArray(SafeArray&& other) noexcept : array_(other.detach()) {}
  SafeArray& operator=(SafeArray&& other) noexcept {
    // The former array isn't freed here but passes to `other`, and goes when that object does.
    std::swap(array_, other.array_);
    return *this;
  }
  ~SafeArray() {
    if (array_) SafeArrayDestroy(array_);
  }

  SAFEARRAY* get() const { return array_; }
  SAFEARRAY* detach() { return std::exchange(array_, nullptr); }
  explicit operator bool() const { return array_ != nullptr; }

 private:
  SAFEARRAY* array_ = nullptr;
};

// Access to an array's elements for the time of a scope.
template <class T>
class ArrayAccess {
 public:
  // The array must outlive this object, whose destructor unlocks it.
  explicit ArrayAccess(SAFEARRAY* array) : array_(array) {
    void* data = nullptr;
    // A null array_ marks failure, so that the destructor doesn't undo a lock that was never
    // taken. The bool test looks at it and not at data_, which is null for an empty array too.
    if (FAILED(SafeArrayAccessData(array, &data))) array_ = nullptr;
    data_ = static_cast<T*>(data);
  }
  ~ArrayAccess() {
    if (array_) SafeArrayUnaccessData(array_);
  }
  ArrayAccess(const ArrayAccess&) = delete;
  ArrayAccess& operator=(const ArrayAccess&) = delete;

  explicit operator bool() const { return array_ != nullptr; }
  T* data() const { return data_; }
  T& operator[](std::size_t index) const { return data_[index]; }

 private:
  SAFEARRAY* array_;
  T* data_ = nullptr;
};

// Owns a VARIANT and is one, so that it can be passed wherever a VARIANT is asked for.
class Variant : public VARIANT {
 public:
  Variant() : VARIANT{} {}
  explicit Variant(std::int32_t value) : Variant() { set(VT_I4).lVal = value; }
  explicit Variant(std::uint32_t value) : Variant() { set(VT_UI4).ulVal = value; }
  explicit Variant(double value) : Variant() { set(VT_R8).dblVal = value; }
  explicit Variant(bool value) : Variant() { set(VT_BOOL).boolVal = value ? VARIANT_TRUE : VARIANT_FALSE; }
  explicit Variant(std::u16string_view text) : Variant(Bstr(text)) {}
  explicit Variant(const char16_t* text) : Variant(std::u16string_view(text)) {}
  explicit Variant(Bstr text) : Variant() { set(VT_BSTR).bstrVal = text.detach(); }
  // setDecimal writes the type itself, after the 16 bytes of the decimal have covered `vt`.
  explicit Variant(const DECIMAL& value) : Variant() { setDecimal(*this, value); }
  template <class T>
  requires std::is_convertible_v<T*, IUnknown*>
  explicit Variant(T* object) : Variant() {
    // The Variant gets its own reference and the caller keeps the one it has. A null object still
    // gets the object type, with a null pointer.
    if (object) object->AddRef();
    set(std::is_convertible_v<T*, IDispatch*> ? VT_DISPATCH : VT_UNKNOWN).punkVal = object;
  }
  // An array of the given element type.
  Variant(SafeArray array, VARTYPE elementType) : Variant() {
    set(static_cast<VARTYPE>(VT_ARRAY | elementType)).parray = array.detach();
  }
  template <class T>
  requires(!std::is_convertible_v<T*, IUnknown*> && !std::is_same_v<std::remove_const_t<T>, char16_t>) Variant(T*)
  = delete;  // a stray pointer would become a bool

  // A by-reference value owns nothing, so its copy points to the same data as the original.
  Variant(const VARIANT& other) : VARIANT(other) {
    if (!ownsContent(vt)) return;
    // The bitwise copy shares its pointer with `other`. Marked empty, it is not taken for old
    // content of the target, which VariantCopy would free.
    vt = VT_EMPTY;
    check(VariantCopy(this, &other));
  }
  Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
  Variant(Variant&& other) noexcept : VARIANT(other.detach()) {}
  ~Variant() {
    if (ownsContent(vt)) VariantClear(this);
  }
  Variant& operator=(Variant other) noexcept {
    std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
    return *this;
  }

  // DATE is the same type as double, so the constructor would make a VT_R8 of it.
  static Variant fromDate(DATE value) {
    Variant result;
    result.set(VT_DATE).date = value;
    return result;
  }
  // Takes over what the caller owns.
  static Variant take(const VARIANT& value) {
    Variant result;
    static_cast<VARIANT&>(result) = value;
    return result;
  }

  VARIANT detach() { return std::exchange(static_cast<VARIANT&>(*this), VARIANT{}); }
  void clear() {
    if (ownsContent(vt)) VariantClear(this);
    else static_cast<VARIANT&>(*this) = {};
  }
  VARIANT* put() {
    clear();
    return this;
  }

 private:
  // Frees nothing, so it is only for a Variant that is still empty.
  VARIANT& set(VARTYPE type) {
    vt = type;
    return *this;
  }
  static void check(HRESULT result) {
    if (FAILED(result)) throw ResultError(result);
  }
};
// Holds as long as Variant adds no fields or virtual methods; arrays of one can then be passed as
// arrays of the other.
static_assert(sizeof(Variant) == sizeof(VARIANT));

}  // namespace tv
