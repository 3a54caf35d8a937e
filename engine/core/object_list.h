#pragma once

#include <tvplatform/unknown.h>

#include <atomic>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tv {

class QEConnectedObject;

// The items of a collection in their order, found by position, name or object. A name is trimmed and
// taken without regard to case, unless an item has it exactly; of several items with one name the first
// is found by it. When that one leaves, the name goes with it, unless the list keeps namesakes: then the
// next one is found.
//
// A list holds references on its items, or has an owner in an object tree, whose children they are for as
// long as they are listed. Several lists may have the same item.
class ObjectList {
 public:
  explicit ObjectList(QEConnectedObject* owner = nullptr, bool keepsNamesakes = false)
      : owner_(owner), keepsNamesakes_(keepsNamesakes) {}
  ~ObjectList() { clear(); }
  ObjectList(const ObjectList&) = delete;
  ObjectList& operator=(const ObjectList&) = delete;

  static std::u16string normalizedName(std::u16string_view name);

  std::size_t size() const { return entries_.size(); }
  IUnknown* at(std::size_t position) const { return entries_[position].item; }

  // The node is the item's own in an object tree, where the caller knows it.
  void add(IUnknown* item, std::u16string_view name, QEConnectedObject* node = nullptr);
  std::optional<std::size_t> findName(std::u16string_view name) const;
  std::optional<std::size_t> findObject(IUnknown* object) const;
  void removeAt(std::size_t position);
  void clear();

 private:
  struct Entry {
    IUnknown* item;
    IUnknown* identity;
    QEConnectedObject* child;  // of the owner; null for an item that the list references
    std::size_t nameEnd;       // in names_, where it follows that of the item before
  };
  struct Place {
    IUnknown* identity;
    std::size_t position;  // where it joined; removals of others may have moved it forward since
  };
  using Places = std::unordered_map<std::u16string, Place>;

  std::u16string_view nameAt(std::size_t position) const;
  void learnNames() const;
  std::size_t positionOf(const Place& place) const;
  void letGo(const Entry& entry);

  QEConnectedObject* const owner_;
  const bool keepsNamesakes_;
  std::vector<Entry> entries_;
  std::u16string names_;  // with which the items joined: theirs may change later

  // Most lists are never asked for a name: these know the names of the first items, up to all when one is looked for.
  mutable std::atomic<std::size_t> learnt_{0};
  mutable Places firstOfKey_;   // by normalized name
  mutable Places laterOfName_;  // of those whose key was taken, by exact name
};

}  // namespace tv
