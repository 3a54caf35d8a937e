#pragma once

#include <tvplatform/error_info.h>
#include <tvplatform/unknown.h>

#include <atomic>
#include <utility>

namespace tv {

// Marks what each module has its own copy of, whichever visibility the module is built with.
#define TVPLATFORM_OWN __attribute__((visibility("hidden")))

// How many objects and server locks of this module are alive.
struct TVPLATFORM_OWN ModuleUse {
  static std::atomic<std::int32_t>& count() {
    static std::atomic<std::int32_t> uses{0};
    return uses;
  }
};

namespace detail {

template <class Interface>
concept HasParent = requires {
  typename Interface::Parent;
};

template <class Interface>
constexpr bool answers(const GUID& iid) {
  if (iid == Interface::iid) return true;
  if constexpr (HasParent<Interface>) return answers<typename Interface::Parent>(iid);
  return false;
}

}  // namespace detail

// The base of every class of objects: a reference count and QueryInterface from the list of its
// interfaces, each a plain interface or a class that implements one. Where several extend the same
// interface, the first one answers for it. An object is born with one reference, which make() hands to
// the caller. A class may override Release to end its objects in another way.
template <class First, class... More>
class ComObject : public First, public More... {
 public:
  TVPLATFORM_OWN ComObject() { ++ModuleUse::count(); }
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(const GUID& iid, void** object) override {
    if (!object) return E_POINTER;
    *object = iid == IUnknown::iid ? unknown() : find<First, More...>(iid);
    if (!*object) return E_NOINTERFACE;
    this->AddRef();
    return S_OK;
  }
  std::uint32_t AddRef() override { return ++references_; }
  std::uint32_t Release() override {
    const std::uint32_t left = --references_;
    if (left == 0) {
      references_ = 1;  // destructors may lend the object out once more
      delete this;
    }
    return left;
  }

  // The pointer that identifies the object.
  IUnknown* unknown() { return static_cast<First*>(this); }

 protected:
  TVPLATFORM_OWN virtual ~ComObject() { --ModuleUse::count(); }

  std::atomic<std::uint32_t> references_{1};

 private:
  template <class Interface, class... Rest>
  IUnknown* find(const GUID& iid) {
    if (detail::answers<Interface>(iid)) return static_cast<Interface*>(this);
    if constexpr (sizeof...(Rest) > 0) return find<Rest...>(iid);
    return nullptr;
  }
};

// A new object with its first reference.
template <class Class, class... Arguments>
ComPtr<Class> make(Arguments&&... arguments) {
  return ComPtr<Class>::take(new Class(std::forward<Arguments>(arguments)...));
}

// Put into a class's list, tells hosts that failures of the main interface leave error information.
template <class Main>
struct ErrorInfoFor : ISupportErrorInfo {
  HRESULT InterfaceSupportsErrorInfo(const GUID& iid) override { return iid == Main::iid ? S_OK : S_FALSE; }
};

// An object of Class that is part of another one: its interfaces hand every IUnknown call to the
// outer object, which holds it by the unknown that make() gives.
template <class Class>
class Aggregated final : public Class {
 public:
  template <class... Arguments>
  static ComPtr<IUnknown> make(IUnknown* outer, Arguments&&... arguments) {
    return ComPtr<IUnknown>(&(new Aggregated(outer, std::forward<Arguments>(arguments)...))->inner_);
  }

  HRESULT QueryInterface(const GUID& iid, void** object) override { return outer_->QueryInterface(iid, object); }
  std::uint32_t AddRef() override { return outer_->AddRef(); }
  std::uint32_t Release() override { return outer_->Release(); }

 private:
  class Inner final : public IUnknown {
   public:
    explicit Inner(Aggregated& object) : object_(object) {}
    HRESULT QueryInterface(const GUID& iid, void** object) override {
      if (!object) return E_POINTER;
      if (iid != IUnknown::iid) return object_.Class::QueryInterface(iid, object);
      AddRef();
      *object = this;
      return S_OK;
    }
    std::uint32_t AddRef() override { return ++references_; }
    std::uint32_t Release() override {
      const std::uint32_t left = --references_;
      if (left == 0) delete &object_;
      return left;
    }

   private:
    Aggregated& object_;
    std::atomic<std::uint32_t> references_{0};
  };

  template <class... Arguments>
  explicit Aggregated(IUnknown* outer, Arguments&&... arguments)
      : Class(std::forward<Arguments>(arguments)...), outer_(outer) {}

  IUnknown* outer_;  // not counted: it owns this object
  Inner inner_{*this};
};

// Whether two interface pointers belong to one object.
inline bool isSameObject(IUnknown* a, IUnknown* b) {
  if (a == b) return true;
  const auto identity = query<IUnknown>(a);
  return identity && identity == query<IUnknown>(b);
}

}  // namespace tv
