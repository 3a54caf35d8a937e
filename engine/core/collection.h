#pragma once

#include <tvplatform/enumerator.h>

#include <concepts>
#include <cstdint>
#include <vector>

#include "core/collection_rowset.h"
#include "core/getters.h"
#include "core/logging.h"
#include "core/messages.h"
#include "core/object_base.h"
#include "core/object_list.h"
#include "core/variants.h"

namespace tv {

struct CollectionSettings {
  bool readOnlyMembers = false;  // hosts can't add or remove
  bool allowDuplicateNames = false;
  bool keepsNamesakes = false;  // the name of an item that leaves finds the next one of that name
  // In whose object tree the items are listed. The collection keeps the owner, until the owner makes it its
  // own child.
  QEConnectedObject* owner = nullptr;
};
inline constexpr CollectionSettings readOnlyCollection{.readOnlyMembers = true};

// The base of every collection class: ICollection is its interface, IItem that of its items. It
// implements whichever of the standard methods ICollection declares. Owners fill a collection with
// addObject, which no rule for hosts binds. More are further interfaces.
template <class ICollection, class IItem, class... More>
class QEObjectCollection : public EngineTreeObject<ICollection, More...> {
 public:
  explicit QEObjectCollection(SessionLink session, CollectionSettings settings = {})
      : EngineTreeObject<ICollection, More...>(std::move(session)),
        settings_(settings),
        items_(settings.owner, settings.keepsNamesakes) {
    if (settings.owner) this->keepParent(*settings.owner);
  }

  HRESULT get__NewEnum(IUnknown** enumerator) {
    if (!enumerator) return E_POINTER;
    *enumerator = nullptr;
    return this->method([&] {
      std::vector<Variant> values;
      values.reserve(items_.size());
      for (std::size_t i = 0; i < items_.size(); ++i) values.push_back(Variant(item(i)));
      *enumerator = enumerate(std::move(values)).detach();
    });
  }

  HRESULT get_Count(std::int32_t* count) { return assignOut(count, static_cast<std::int32_t>(items_.size())); }

  HRESULT get_Item(std::int32_t position, IItem** item) {
    if (!item) return E_POINTER;
    *item = nullptr;
    if (position < 0 || static_cast<std::size_t>(position) >= items_.size()) return DISP_E_BADINDEX;
    ComPtr<IItem>(this->item(position)).copyTo(item);
    return S_OK;
  }

  HRESULT get_Item(VARIANT index, IItem** item) {
    if (!item) return E_POINTER;
    *item = nullptr;
    return this->method([&] {
      const Position position = find(index);
      return position.result == S_OK ? get_Item(position.value, item) : position.result;
    });
  }

  HRESULT Add(IItem* item) {
    if (settings_.readOnlyMembers) return this->report(QE_E_READ_ONLY, message::readOnlyProperty);
    if (!item) return E_POINTER;
    return this->method([&] {
      const std::u16string name = getItemName(item);
      if (!settings_.allowDuplicateNames && items_.findName(name))
        throw QEException(QE_E_READ_ONLY, message::alreadyInCollection, ObjectList::normalizedName(name));
      addObject(item);
    });
  }

  HRESULT Remove(VARIANT index) {
    if (settings_.readOnlyMembers) return this->report(QE_E_READ_ONLY, message::readOnlyProperty);
    return this->method([&] {
      const Position position = find(index);
      return position.result == S_OK ? removeObjectAt(position.value) : position.result;
    });
  }

  HRESULT RemoveAll() {
    if (settings_.readOnlyMembers) return this->report(QE_E_READ_ONLY, message::readOnlyProperty);
    removeAllObjects();
    return S_OK;
  }

  HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) {
    if (!connection || !rowset) return E_POINTER;
    return this->answer(rowset,
                        [&] { return OpenCollectionRowset(*this, ICollection::iid, this->unknown(), connection); });
  }

  std::size_t size() const { return items_.size(); }
  IItem* item(std::size_t position) const { return static_cast<IItem*>(items_.at(position)); }

  void addObject(IItem* item) { items_.add(item, getItemName(item)); }
  // An object of the engine with a known name: nothing has to be asked of it.
  template <std::derived_from<QEConnectedObject> Object>
  void addObject(Object* item, std::u16string_view name) {
    items_.add(static_cast<IItem*>(item), name, item);
  }

  HRESULT removeObject(IItem* item) {
    const auto position = items_.findObject(item);
    return position ? removeObjectAt(*position) : DISP_E_BADINDEX;
  }

  HRESULT removeObjectAt(std::size_t position) {
    if (position >= items_.size()) return DISP_E_BADINDEX;
    const ComPtr<IItem> item(this->item(position));
    if (!canRemoveObject(item.get())) return this->report(QE_E_CANNOT_REMOVE, message::itemNotRemovable);
    items_.removeAt(position);
    objectRemoved(item.get());
    return S_OK;
  }

  void removeAllObjects() {
    for (std::size_t i = 0; i < items_.size(); ++i) objectRemoved(item(i));
    items_.clear();
  }

 protected:
  struct Position {
    HRESULT result;
    std::int32_t value = -1;
  };

  // The name by which an item is found; collections without names leave it empty.
  virtual std::u16string getItemName(IItem*) const { return {}; }
  virtual bool findsByName() const { return false; }
  virtual bool canRemoveObject(IItem*) const { return true; }
  virtual void objectRemoved(IItem*) {}

  // By name, by position from 0, or by the object itself.
  Position find(const VARIANT& index) const {
    std::optional<std::size_t> found;
    if (findsByName() && VariantIsString(index)) found = items_.findName(VariantGetString(index));
    else if (VariantIsInteger(index)) return positionOf(index);
    else if (VariantIsInterface(index)) found = items_.findObject(VariantGetInterface(index));
    else return {E_INVALIDARG};
    if (!found) return {DISP_E_BADINDEX};
    return {S_OK, static_cast<std::int32_t>(*found)};
  }

  const CollectionSettings settings_;

 private:
  Position positionOf(const VARIANT& index) const {
    const double position = VariantGetDouble(index);  // holds any integer
    if (position < 0 || position >= static_cast<double>(items_.size())) return {DISP_E_BADINDEX};
    return {S_OK, static_cast<std::int32_t>(position)};
  }

  ObjectList items_;
};

// A collection whose items are found by name, too: by what their getter `nameOf` answers, or a function of
// that kind: std::u16string nameOf(IItem*).
template <class ICollection, class IItem, auto nameOf>
class QEObjectCollectionWithNameLookup : public QEObjectCollection<ICollection, IItem> {
 public:
  using QEObjectCollection<ICollection, IItem>::QEObjectCollection;

 protected:
  std::u16string getItemName(IItem* item) const final {
    if constexpr (std::is_member_function_pointer_v<decltype(nameOf)>) {
      return ask(item, nameOf);
    } else {
      return nameOf(item);
    }
  }
  bool findsByName() const final { return true; }
};

// The item that any collection has under a name, a position or the like; null when it has none.
template <class IItem, class ICollection>
ComPtr<IItem> findItem(ICollection* collection, const VARIANT& index) {
  ComPtr<IItem> item;
  const HRESULT result = collection ? collection->get_Item(index, item.put()) : E_POINTER;
  if (result == E_OUTOFMEMORY) throw std::bad_alloc();
  return SUCCEEDED(result) ? std::move(item) : nullptr;
}

// The items of any collection, as it stands now. The walk ends early at an element that is no IItem.
template <class IItem, class ICollection>
std::vector<ComPtr<IItem>> itemsOf(ICollection* collection) {
  std::vector<ComPtr<IItem>> items;
  ComPtr<IUnknown> unknown;
  TV_ASSERT(collection != nullptr);
  if (!collection || FAILED(collection->get__NewEnum(unknown.put()))) return items;
  const auto enumerator = query<IEnumVARIANT>(unknown);
  if (!enumerator) return items;
  while (true) {
    Variant element;
    std::uint32_t fetched = 0;
    if (enumerator->Next(1, &element, &fetched) != S_OK || fetched != 1) return items;
    auto item = query<IItem>(VariantGetInterface(element));
    if (!item) return items;
    items.push_back(std::move(item));
  }
}

}  // namespace tv
