#pragma once

#include <tvplatform/values.h>

#include <new>
#include <string>
#include <type_traits>

namespace tv {

// What a getter of an interface answers, whoever implements it. A getter that fails leaves the initial
// value, and so does a null object. A text that there is no memory for isn't an empty one: that throws.
template <class Object, class Interface, class Value>
Value ask(Object* object, HRESULT (Interface::*getter)(Value*), std::type_identity_t<Value> initial = {}) {
  Value value = initial;
  return object && SUCCEEDED((object->*getter)(&value)) ? value : initial;
}
template <class Object, class Interface>
std::u16string ask(Object* object, HRESULT (Interface::*getter)(BSTR*)) {
  Bstr text;
  const HRESULT result = object ? (object->*getter)(text.put()) : E_POINTER;
  if (result == E_OUTOFMEMORY) throw std::bad_alloc();
  return SUCCEEDED(result) ? text.str() : std::u16string();
}
template <class Object, class Interface>
Variant ask(Object* object, HRESULT (Interface::*getter)(VARIANT*)) {
  Variant value;
  return object && SUCCEEDED((object->*getter)(&value)) ? std::move(value) : Variant();
}
template <class Object, class Interface, class Result>
ComPtr<Result> ask(Object* object, HRESULT (Interface::*getter)(Result**)) {
  ComPtr<Result> result;
  return object && SUCCEEDED((object->*getter)(result.put())) ? std::move(result) : nullptr;
}

}  // namespace tv
