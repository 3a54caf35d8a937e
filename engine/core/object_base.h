#pragma once

#include <tvplatform/dispatch_members.h>
#include <tvplatform/object.h>
#include <tvplatform/values.h>
#include <tvqe/session.h>

#include <new>
#include <type_traits>

#include "core/errors.h"
#include "core/object_tree.h"

namespace tv {

// Fills an out argument. A null one is the caller's mistake.
template <class T>
HRESULT assignOut(T* out, const std::type_identity_t<T>& value) {
  if (!out) return E_POINTER;
  *out = value;
  return S_OK;
}
inline HRESULT assignOut(BSTR* out, std::u16string_view text) {
  if (!out) return E_POINTER;
  *out = SysAllocStringLen(text.data(), static_cast<std::uint32_t>(text.size()));
  return *out ? S_OK : E_OUTOFMEMORY;
}
inline HRESULT assignOut(VARIANT_BOOL* out, bool value) {
  return assignOut<VARIANT_BOOL>(out, value ? VARIANT_TRUE : VARIANT_FALSE);
}
inline HRESULT assignOut(VARIANT* out, const VARIANT& value) { return out ? VariantCopyInd(out, &value) : E_POINTER; }
template <class Interface, class Object>
HRESULT assignOut(Interface** out, const ComPtr<Object>& object) {
  if (!out) return E_POINTER;
  ComPtr<Interface>(object).copyTo(out);
  return S_OK;
}
template <class Interface, class Object>
  requires std::is_class_v<Object>
HRESULT assignOut(Interface** out, Object* object) {
  return assignOut(out, ComPtr<Interface>(object));
}

// What an object of the engine is besides its interface: its session, and the way its failures are
// reported.
class QEBase {
 public:
  // Only the engine asks objects for this one, see engineObject.
  static constexpr GUID iid = tv::guid("5D0A3C59-6E0E-4B57-9E0B-1B6B6D3F7C21");

  SessionRef session() const { return session_.lock(); }
  const SessionLink& sessionLink() const { return session_; }
  virtual QEConnectedObject* connectedObject() { return nullptr; }  // of an object that lives in a tree

  HRESULT report(HRESULT result, std::uint32_t messageId = 0, std::u16string argument = {},
                 std::source_location place = std::source_location::current()) const;
  std::u16string loadMessageString(std::uint32_t messageId, bool inSessionLanguage = true) const;

 protected:
  explicit QEBase(SessionLink session) : session_(std::move(session)) {}
  virtual ~QEBase() = default;

  HRESULT getSession(IQESession** session) const;

  // The edge of a public method: runs its body and turns exceptions into reported results. The body
  // gives a result, or nothing for S_OK.
  template <class Body>
  HRESULT method(Body&& body, std::source_location place = std::source_location::current()) const {
    try {
      if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
        body();
        return S_OK;
      } else {
        return body();
      }
    } catch (...) {
      return reportCurrentException(place);
    }
  }

  // The whole body of a method that gives one thing: `make` gives its value, or throws. A null out pointer
  // is reported; until there is an answer, an object or text is null.
  template <class Out, class Make>
  HRESULT answer(Out* out, Make&& make, std::source_location place = std::source_location::current()) const {
    if (!out) return report(E_POINTER, 0, {}, place);
    if constexpr (std::is_pointer_v<Out>) *out = nullptr;
    return method([&] { return assignOut(out, make()); }, place);
  }

  // The same for a value that is there already.
  template <class Out, class Value>
  HRESULT getter(Out* out, const Value& value, std::source_location place = std::source_location::current()) const {
    if (!out) return report(E_POINTER, 0, {}, place);
    return method([&] { return assignOut(out, value); }, place);
  }
  // The same for an object that somebody has to set first: E_FAIL without one.
  template <class Interface, class Object>
  HRESULT objectGetter(Interface** out, const ComPtr<Object>& object,
                       std::source_location place = std::source_location::current()) const {
    const HRESULT result = getter(out, object, place);
    return result == S_OK && !object ? report(E_FAIL, 0, {}, place) : result;
  }

  // A setter's whole body, for what is taken as it comes.
  template <class Member>
  static HRESULT setter(Member& member, const std::type_identity_t<Member>& value) {
    member = value;
    return S_OK;
  }
  template <class Interface>
  static HRESULT setter(ComPtr<Interface>& member, std::type_identity_t<Interface>* object) {
    member = ComPtr<Interface>(object);
    return S_OK;
  }
  HRESULT setter(std::u16string& member, BSTR text) const {
    return method([&] { member = view(text); });
  }

 private:
  HRESULT reportCurrentException(std::source_location place) const;

  SessionLink session_;
};

// The base of a class with the public interface Main; More are further interfaces. Live, when given,
// is TreeObject for classes whose objects live in a tree.
template <template <class...> class Live, class Main, class... More>
class EngineObjectOf : public Live<Dispatch<Main>, ErrorInfoFor<Main>, More...>, public QEBase {
 public:
  HRESULT get_Session(IQESession** session) override { return getSession(session); }

  HRESULT QueryInterface(const GUID& iid, void** object) override {
    if (iid != QEBase::iid || !object)
      return Live<Dispatch<Main>, ErrorInfoFor<Main>, More...>::QueryInterface(iid, object);
    this->AddRef();
    *object = static_cast<QEBase*>(this);
    return S_OK;
  }

  QEConnectedObject* connectedObject() final {
    if constexpr (std::is_base_of_v<QEConnectedObject, EngineObjectOf>) return this;
    else return nullptr;
  }

 protected:
  explicit EngineObjectOf(SessionLink session) : QEBase(std::move(session)) {}
};

// The engine's own object behind an interface; null for a host's object, or one of another class. The
// plain pointer is good for as long as the caller's own.
template <class Class>
Class* engineObjectPointer(IUnknown* object) {
  void* base = nullptr;
  if (!object || FAILED(object->QueryInterface(QEBase::iid, &base))) return nullptr;
  object->Release();
  if constexpr (std::is_same_v<Class, QEConnectedObject>) return static_cast<QEBase*>(base)->connectedObject();
  else return dynamic_cast<Class*>(static_cast<QEBase*>(base));
}
template <class Class>
ComPtr<Class> engineObject(IUnknown* object) {
  return ComPtr<Class>(engineObjectPointer<Class>(object));
}

template <class Main, class... More>
class EngineObject : public EngineObjectOf<ComObject, Main, More...> {
 protected:
  using EngineObjectOf<ComObject, Main, More...>::EngineObjectOf;
};
template <class Main, class... More>
class EngineTreeObject : public EngineObjectOf<TreeObject, Main, More...> {
 protected:
  using EngineObjectOf<TreeObject, Main, More...>::EngineObjectOf;
};

}  // namespace tv
