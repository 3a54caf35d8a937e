#pragma once

#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/connection.h>
#include <tvqe/repository.h>

#include <source_location>
#include <string>
#include <type_traits>
#include <vector>

#include "core/errors.h"
#include "core/running_call.h"

namespace tv {

// How the engine calls the repository's objects: a failure is reported with what the repository said of it, and thrown.
//
//   const RepositoryCalls calls(session());
//   const std::u16string name = calls.get(element, &IViewElement::get_Name);
//   for (const auto& field : calls.items(calls.get(element, &IViewElement::get_Fields))) ...
class RepositoryCalls {
 public:
  explicit RepositoryCalls(SessionRef session) : session_(std::move(session)) {}

  void check(HRESULT result, std::source_location place = std::source_location::current()) const {
    if (FAILED(result)) throw QEException(ErrorInfoToDriverStatus(session_, result, place));
  }

  // What a getter answers: a text, a number or an object, which may be null.
  template <class Object, class Interface, class Value>
  auto get(const ComPtr<Object>& object, HRESULT (Interface::*getter)(Value*), std::type_identity_t<Value> initial = {},
           std::source_location place = std::source_location::current()) const {
    if (!object) check(E_POINTER, place);
    if constexpr (std::is_same_v<Value, BSTR>) {
      Bstr text;
      check((object.get()->*getter)(text.put()), place);
      return text.str();
    } else if constexpr (std::is_pointer_v<Value>) {
      ComPtr<std::remove_pointer_t<Value>> result;
      check((object.get()->*getter)(result.put()), place);
      return result;
    } else if constexpr (std::is_same_v<Value, VARIANT>) {
      Variant value;
      check((object.get()->*getter)(&value), place);
      return value;
    } else {
      Value value = initial;
      check((object.get()->*getter)(&value), place);
      return value;
    }
  }

  // Any of them may be null. A collection that is null has none.
  template <class Collection>
  auto items(const ComPtr<Collection>& collection, std::source_location place = std::source_location::current()) const {
    return itemsOf(collection.get(), place);
  }

 private:
  template <class Item>
  std::vector<ComPtr<Item>> itemsOf(IRepositoryCollection<Item>* collection, std::source_location place) const {
    std::vector<ComPtr<Item>> items;
    std::int32_t count = 0;
    if (collection) check(collection->get_Count(&count), place);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<Item> item;
      check(collection->get_Item(i, item.put()), place);
      items.push_back(std::move(item));
    }
    return items;
  }

  SessionRef session_;
};

// Tells the repository for the time of a scope in which language this thread calls it. The repository may run code of
// the host, which mustn't take away the connection meanwhile.
class RepositoryScope {
 public:
  RepositoryScope(const IQEConnection& connection, const ComPtr<IMetaDataService>& service,
                  std::u16string_view languageCode)
      : call_(&connection), threads_(query<IRepositoryThreads>(service)) {
    if (threads_ && FAILED(threads_->ThreadInitialize(localeId(languageCode), &cookie_))) threads_.reset();
  }
  ~RepositoryScope() {
    if (threads_) threads_->ThreadUninitialize(cookie_);
  }
  RepositoryScope(const RepositoryScope&) = delete;
  RepositoryScope& operator=(const RepositoryScope&) = delete;

 private:
  const RunningCall call_;
  ComPtr<IRepositoryThreads> threads_;
  std::uint32_t cookie_ = 0;
};

}  // namespace tv
