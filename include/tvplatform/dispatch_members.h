#pragma once

#include <tvplatform/dispatch.h>

#include <array>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

// What a class of objects needs to answer IDispatch from the Members of its interface.
namespace tv {

namespace dispatch {

inline constexpr std::size_t maxParameters = 16;

struct Parameter {
  VARTYPE type;     // of the value, or of what the pointer of an out parameter points to
  const GUID* iid;  // of an interface, else null
  bool isOut;
};

enum class Kind : std::uint8_t { method, get, put };

// Calls the member with one value for each parameter, already of its type.
using Call = HRESULT (*)(IDispatch* object, VARIANT* values);

struct Member {
  std::string_view name;
  std::int32_t id = 0;
  Kind kind = Kind::method;
  std::uint32_t optional = 0;
  std::span<const Parameter> parameters;
  Call call = nullptr;
};

TVPLATFORM_API HRESULT findIds(std::span<const Member> members, const char16_t* const* names, std::uint32_t count,
                               std::int32_t* ids);
TVPLATFORM_API HRESULT invoke(std::span<const Member> members, IDispatch* object, std::int32_t id, std::uint16_t kind,
                              const DISPPARAMS* arguments, VARIANT* result, std::uint32_t* badArgument);

template <class T>
concept Interface = std::is_class_v<T> && !std::is_same_v<T, VARIANT>;

template <class T>
inline constexpr bool isOut = false;
template <class T>
inline constexpr bool isOut<T*> = !Interface<T> && !std::is_same_v<T*, BSTR>;

template <class T>
constexpr VARTYPE valueType() {
  static_assert(!std::is_same_v<T, bool>, "interfaces use VARIANT_BOOL");
  if constexpr (std::is_same_v<T, VARIANT>) return VT_VARIANT;
  else if constexpr (std::is_same_v<T, BSTR>) return VT_BSTR;
  else if constexpr (std::is_pointer_v<T>)
    return std::is_base_of_v<IDispatch, std::remove_pointer_t<T>> ? VT_DISPATCH : VT_UNKNOWN;
  else if constexpr (std::is_same_v<T, VARIANT_BOOL>) return VT_BOOL;
  else if constexpr (std::is_same_v<T, float>) return VT_R4;
  else if constexpr (std::is_same_v<T, double>) return VT_R8;
  else {
    constexpr bool isSigned = std::is_enum_v<T> || std::is_signed_v<T>;
    if constexpr (sizeof(T) == 1) return isSigned ? VT_I1 : VT_UI1;
    else if constexpr (sizeof(T) == 2) return isSigned ? VT_I2 : VT_UI2;
    else if constexpr (sizeof(T) == 4) return isSigned ? VT_I4 : VT_UI4;
    else return isSigned ? VT_I8 : VT_UI8;
  }
}

template <class T>
constexpr Parameter describe() {
  using Value = std::conditional_t<isOut<T>, std::remove_pointer_t<T>, T>;
  const GUID* iid = nullptr;
  if constexpr (std::is_pointer_v<Value> && !std::is_same_v<Value, BSTR>) iid = &std::remove_pointer_t<Value>::iid;
  return {valueType<Value>(), iid, isOut<T>};
}

template <class T>
T argument(VARIANT& value) {
  if constexpr (std::is_same_v<T, VARIANT>) return value;
  else if constexpr (std::is_same_v<T, VARIANT*>) return &value;
  else if constexpr (isOut<T>) return static_cast<T>(static_cast<void*>(&value.llVal));
  else {
    T result;
    std::memcpy(&result, &value.llVal, sizeof result);
    return result;
  }
}

template <auto Function>
constexpr std::string_view functionName() {
  std::string_view name = __PRETTY_FUNCTION__;  // ... [with auto Function = &IShelf::get_Label; ...]
  name.remove_prefix(name.find("Function = &"));
  name = name.substr(0, name.find_first_of(";]"));
  return name.substr(name.rfind("::") + 2);
}

template <class Class, class... Arguments>
struct Signature {
  static_assert(sizeof...(Arguments) <= maxParameters);
  static constexpr std::array<Parameter, sizeof...(Arguments)> parameters{describe<Arguments>()...};

  template <auto Function>
  static HRESULT call(IDispatch* object, [[maybe_unused]] VARIANT* values) {
    return [&]<std::size_t... Index>(std::index_sequence<Index...>) {
      return (static_cast<Class*>(object)->*Function)(argument<Arguments>(values[Index])...);
    }
    (std::index_sequence_for<Arguments...>());
  }
};

template <class Class, class... Arguments>
consteval Signature<Class, Arguments...> signature(HRESULT (Class::*)(Arguments...)) {
  return {};
}

template <std::size_t Count>
class ListBuilder {
 public:
  constexpr void add(std::int32_t id) { id_ = id; }
  constexpr void add(Optional optional) { optional_ = optional.count; }

  template <auto Function>
  constexpr void addMember() {
    using Type = decltype(signature(Function));
    Member member{.name = functionName<Function>(),
                  .optional = optional_,
                  .parameters = Type::parameters,
                  .call = Type::template call<Function>};
    if (member.name.starts_with("get_")) member.kind = Kind::get;
    if (member.name.starts_with("put_")) member.kind = Kind::put;
    if (member.kind != Kind::method) member.name.remove_prefix(4);
    member.id = idOf(member.name);
    members[size_++] = member;
    id_.reset();
    optional_ = 0;
  }

  std::array<Member, Count> members;

 private:
  constexpr std::int32_t idOf(std::string_view name) {
    if (id_) {
      if (*id_ > 0) next_ = *id_ + 1;
      return *id_;
    }
    for (std::size_t i = 0; i < size_; ++i)
      if (members[i].name == name) return members[i].id;
    if (name == "_NewEnum") return DISPID_NEWENUM;
    if (name == "Item") return DISPID_VALUE;
    return next_++;
  }

  std::size_t size_ = 0;
  std::int32_t next_ = 1;
  std::optional<std::int32_t> id_;  // given for the next member
  std::uint32_t optional_ = 0;
};

template <auto... Items>
consteval auto build(Members<Items...>) {
  ListBuilder<(0 + ... + std::is_member_pointer_v<decltype(Items)>)> list;
  const auto add = [&]<auto Item>() {
    if constexpr (std::is_member_pointer_v<decltype(Item)>) list.template addMember<Item>();
    else list.add(Item);
  };
  (add.template operator()<Items>(), ...);
  return list.members;
}

// An interface's own members and those of all that it extends.
template <class Interface>
consteval auto allMembers() {
  if constexpr (std::is_same_v<Interface, IDispatch>) {
    return std::array<Member, 0>{};
  } else {
    static_assert(!std::is_same_v<typename Interface::Members, typename Interface::Parent::Members>,
                  "the interface has no list of its own members");
    constexpr auto own = build(typename Interface::Members{});
    constexpr auto inherited = allMembers<typename Interface::Parent>();
    std::array<Member, own.size() + inherited.size()> all;
    for (std::size_t i = 0; i < own.size(); ++i) all[i] = own[i];
    for (std::size_t i = 0; i < inherited.size(); ++i) all[own.size() + i] = inherited[i];
    return all;
  }
}

template <class Interface>
inline constexpr auto members = allMembers<Interface>();

}  // namespace dispatch

// The base of a class that implements Interface, with calls by name done.
template <class Interface>
class Dispatch : public Interface {
 public:
  HRESULT GetTypeInfoCount(std::uint32_t* count) override {
    if (!count) return E_POINTER;
    *count = 1;
    return S_OK;
  }
  HRESULT GetTypeInfo(std::uint32_t, std::uint32_t, ITypeInfo** info) override {
    if (!info) return E_POINTER;
    *info = nullptr;
    return E_NOTIMPL;
  }
  HRESULT GetIDsOfNames(const GUID&, const char16_t* const* names, std::uint32_t count, std::uint32_t,
                        std::int32_t* ids) override {
    return dispatch::findIds(dispatch::members<Interface>, names, count, ids);
  }
  HRESULT Invoke(std::int32_t member, const GUID&, std::uint32_t, std::uint16_t kind, DISPPARAMS* arguments,
                 VARIANT* result, EXCEPINFO*, std::uint32_t* badArgument) override {
    return dispatch::invoke(dispatch::members<Interface>, this, member, kind, arguments, result, badArgument);
  }
};

}  // namespace tv
