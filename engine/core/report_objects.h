#pragma once

#include <tvplatform/classes.h>
#include <tvplatform/values.h>

#include "core/errors.h"

// For work with the report engine's objects, which ends at the first one that fails.
namespace tv {

// A new object of the class that implements the interface.
template <class Interface>
ComPtr<Interface> createReportObject() {
  ComPtr<Interface> object;
  ThrowIfFailed(CoCreateInstance(Interface::classId, nullptr, Interface::iid, object.putVoid()));
  return object;
}

// What a getter answers. Throws QEException when it fails, or has no object to give.
template <class Value, class Object, class Interface>
Value read(Object& object, HRESULT (Interface::*getter)(Value*), std::type_identity_t<Value> value = {}) {
  ThrowIfFailed((object.*getter)(&value));
  return value;
}
template <class Object, class Interface>
std::u16string read(Object& object, HRESULT (Interface::*getter)(BSTR*)) {
  Bstr text;
  ThrowIfFailed((object.*getter)(text.put()));
  return text.str();
}
template <class Object, class Interface, class Result>
ComPtr<Result> read(Object& object, HRESULT (Interface::*getter)(Result**)) {
  ComPtr<Result> result;
  ThrowIfFailed((object.*getter)(result.put()));
  if (!result) throw QEException(E_UNEXPECTED);
  return result;
}

template <class Collection, class Interface, class Item, class Use>
void forEachItem(Collection& items, HRESULT (Interface::*getItem)(std::int32_t, Item**), Use use) {
  const std::int32_t count = read(items, &Collection::get_Count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<Item> item;
    ThrowIfFailed((items.*getItem)(i, item.put()));
    if (!item) throw QEException(E_UNEXPECTED);
    use(*item);
  }
}

}  // namespace tv
