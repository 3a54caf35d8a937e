/*
 * Declares two nested dispatch interfaces and a reference counted class that implements them, so
 * that tests can pass strings, numbers, variants and interface pointers in both directions. The
 * Members lists tie ids and options to the virtual methods, and Parent links an interface to its
 * base. Values live in the private fields of Note, which the getters and setters reach mostly
 * through two small helpers. Strings and interfaces that come out belong to the caller.
 */
#pragma once

#include <tvplatform/dispatch_members.h>
#include <tvplatform/enumerator.h>
#include <tvplatform/object.h>
#include <tvplatform/values.h>

// A small family of interfaces with an argument of every kind.

enum NoteColor : std::uint32_t { White = 0, Yellow = 1 };

struct IPaper : IDispatch {
  static constexpr GUID iid = tv::guid("5A2A1F60-2C5D-4F0E-9B52-6E1C4A6F0B01");
  using Parent = IDispatch;

  virtual HRESULT get_Owner(IUnknown** owner) = 0;

  using Members = tv::Members<999, &IPaper::get_Owner>;
};

// The virtual methods stand in the same order as in Members, with the setter of Width before its
// getter. Their order also fixes the call table, so modules that exchange notes must be built with
// the same declaration.
struct INote : IPaper {
  static constexpr GUID iid = tv::guid("5A2A1F60-2C5D-4F0E-9B52-6E1C4A6F0B02");
  using Parent = IPaper;

  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT put_Text(BSTR text) = 0;
  virtual HRESULT put_Width(double width) = 0;
  virtual HRESULT get_Width(double* width) = 0;
  virtual HRESULT get_IsOpen(VARIANT_BOOL* isOpen) = 0;
  virtual HRESULT put_IsOpen(VARIANT_BOOL isOpen) = 0;
  virtual HRESULT get_Color(NoteColor* color) = 0;
  virtual HRESULT put_Color(NoteColor color) = 0;
  virtual HRESULT get_Next(INote** next) = 0;
  virtual HRESULT put_Next(INote* next) = 0;
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT put_Value(VARIANT value) = 0;
  virtual HRESULT get_Size(std::uint8_t* size) = 0;
  virtual HRESULT put_Size(std::uint8_t size) = 0;
  virtual HRESULT get_Item(std::int32_t index, BSTR* letter) = 0;
  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT Split(std::int32_t position, BSTR* head, BSTR* tail) = 0;
  virtual HRESULT Join(BSTR text, VARIANT separator, NoteColor color, INote** note) = 0;
  virtual HRESULT Fail(BSTR* text, INote** note) = 0;

  using Members =
      tv::Members<&INote::get_Text, &INote::put_Text, &INote::put_Width, &INote::get_Width, &INote::get_IsOpen,
                  &INote::put_IsOpen, &INote::get_Color, &INote::put_Color, &INote::get_Next, &INote::put_Next, -20,
                  &INote::get_Value, &INote::put_Value, &INote::get_Size, &INote::put_Size, &INote::get_Item,
                  &INote::get__NewEnum, 0x20, &INote::Split, tv::optional(2), &INote::Join, &INote::Fail>;
};

class Note final : public tv::ComObject<tv::Dispatch<INote>, tv::ErrorInfoFor<INote>> {
 public:
  explicit Note(std::u16string_view text = {}) : text_(text) {}

  // Success with a null owner is a valid answer, so callers must test the pointer as well as the
  // result.
  HRESULT get_Owner(IUnknown** owner) override {
    *owner = nullptr;
    return S_OK;
  }
  HRESULT get_Text(BSTR* text) override { return copy(text_.view(), text); }
  // Stores a copy, since the incoming BSTR stays the property of the caller.
  HRESULT put_Text(BSTR text) override { return set(text_, tv::Bstr(tv::view(text))); }
  HRESULT put_Width(double width) override { return set(width_, width); }
  HRESULT get_Width(double* width) override { return set(*width, width_); }
  HRESULT get_IsOpen(VARIANT_BOOL* isOpen) override { return set(*isOpen, isOpen_); }
  HRESULT put_IsOpen(VARIANT_BOOL isOpen) override { return set(isOpen_, isOpen); }
  HRESULT get_Color(NoteColor* color) override { return set(*color, color_); }
  HRESULT put_Color(NoteColor color) override { return set(color_, color); }
  HRESULT get_Next(INote** next) override {
    next_.copyTo(next);
    return S_OK;
  }
  // Wrapping the raw pointer gives set two arguments of one type and makes the field hold a
  // reference. Notes linked in a ring therefore keep each other alive until a link is put to null.
  HRESULT put_Next(INote* next) override { return set(next_, tv::ComPtr(next)); }
  // VariantCopy clears its target before it fills it, so the caller must pass an initialised
  // VARIANT.
  HRESULT get_Value(VARIANT* value) override { return VariantCopy(value, &value_); }
  HRESULT put_Value(VARIANT value) override { return VariantCopy(&value_, &value); }
  HRESULT get_Size(std::uint8_t* size) override { return set(*size, size_); }
  HRESULT put_Size(std::uint8_t size) override { return set(size_, size); }
  HRESULT get_Item(std::int32_t index, BSTR* letter) override {
    // Indexes start at 0 and count UTF-16 units: with "abc", 2 gives "c" and 3 gives
    // DISP_E_BADINDEX, leaving the result untouched.
    if (index < 0 || static_cast<std::size_t>(index) >= text_.view().size()) return DISP_E_BADINDEX;
    return copy(text_.view().substr(static_cast<std::size_t>(index), 1), letter);
  }
  HRESULT get__NewEnum(IUnknown** enumerator) override {
    std::vector<tv::Variant> letters;
    // The letters are copied into variants up front, so a later put_Text does not change an
    // enumeration already handed out.
    for (const char16_t letter : text_.view()) letters.emplace_back(std::u16string_view(&letter, 1));
    *enumerator = tv::enumerate(std::move(letters)).detach();
    return S_OK;
  }
  // The position must lie between 0 and the length. Position 1 in "abcd" gives "a" and "bcd";
  // position 4 gives the whole text and an empty tail.
  HRESULT Split(std::int32_t position, BSTR* head, BSTR* tail) override {
    copy(text_.view().substr(0, static_cast<std::size_t>(position)), head);
    return copy(text_.view().substr(static_cast<std::size_t>(position)), tail);
  }
  // The separator is a blank when it is left out.
  HRESULT Join(BSTR text, VARIANT separator, NoteColor color, INote** note) override {
    std::u16string joined = text_.str();
    // An omitted argument arrives as VT_ERROR. Anything else is read as a string without
    // conversion, so the separator must be a VT_BSTR.
    joined += separator.vt == VT_ERROR ? u" " : tv::view(separator.bstrVal);
    joined += tv::view(text);
    const auto result = tv::make<Note>(joined);
    result->color_ = color;
    *note = tv::ComPtr<INote>(result).detach();
    return S_OK;
  }
  // Leaves results behind, as careless objects do.
  HRESULT Fail(BSTR* text, INote** note) override {
    // Both results are set before the failure is returned, so a caller has to free the string and
    // release the note even on E_ABORT.
    copy(u"half done", text);
    *note = tv::ComPtr<INote>(this).detach();
    return E_ABORT;
  }

 private:
  template <class T>
  static HRESULT set(T& target, T value) {
    target = std::move(value);
    return S_OK;
  }
  // Overwrites the target without freeing what it held, so the caller must not pass a BSTR it
  // still owns.
  static HRESULT copy(std::u16string_view text, BSTR* target) {
    *target = tv::Bstr(text).detach();
    return S_OK;
  }

  tv::Bstr text_;
  double width_ = 0;
  VARIANT_BOOL isOpen_ = VARIANT_FALSE;
  NoteColor color_ = White;
  tv::ComPtr<INote> next_;
  tv::Variant value_;
  std::uint8_t size_ = 0;
};
