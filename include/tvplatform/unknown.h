#pragma once

#include <tvplatform/guid.h>
#include <tvplatform/result.h>

#include <cstddef>
#include <type_traits>
#include <utility>

// Every interface is an abstract struct with its id as `iid` and, unless it stands directly on
// IUnknown, the interface it extends as `Parent`. Methods keep their order: callers of other
// modules reach them by position.
struct IUnknown {
  static constexpr GUID iid = tv::guid("00000000-0000-0000-C000-000000000046");

  virtual HRESULT QueryInterface(const GUID& iid, void** object) = 0;
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
};

namespace tv {

// Holds one reference on an object.
template <class T>
class ComPtr {
 public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}
  explicit ComPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> ComPtr(const ComPtr<U>& other) : ComPtr(static_cast<T*>(other.get())) {}
  ~ComPtr() { reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over a reference that the caller holds.
  static ComPtr take(T* object) {
    ComPtr pointer;
    pointer.object_ = object;
    return pointer;
  }

  void reset() {
    if (T* object = std::exchange(object_, nullptr)) object->Release();
  }
  // Gives the reference to the caller.
  T* detach() { return std::exchange(object_, nullptr); }

  // For calls that hand out a reference: factory->CreateInstance(..., pointer.put()).
  T** put() {
    reset();
    return &object_;
  }
  void** putVoid() { return reinterpret_cast<void**>(put()); }

  // Hands out a further reference as an out argument does.
  void copyTo(T** target) const {
    if (object_) object_->AddRef();
    *target = object_;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const ComPtr& a, const ComPtr& b) { return a.object_ == b.object_; }
  friend bool operator==(const ComPtr& a, std::nullptr_t) { return !a.object_; }

 private:
  T* object_ = nullptr;
};

// The object's interface T, or null when it has none.
template <class T, class Object>
ComPtr<T> query(Object* object) {
  ComPtr<T> result;
  if (object && FAILED(object->QueryInterface(T::iid, result.putVoid()))) return nullptr;
  return result;
}
template <class T, class Object>
ComPtr<T> query(const ComPtr<Object>& object) {
  return query<T>(object.get());
}

}  // namespace tv
