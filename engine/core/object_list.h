#pragma once

#include <tvplatform/unknown.h>

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tv {

// The items of a collection in their order, found by position, name or object. A name is trimmed and
// taken without regard to case, unless an item has it exactly; of several items with one name the first
// is found by it. When that one leaves, the name goes with it, unless the list keeps namesakes: then the
// next one is found.
class ObjectList {
 public:
  // A list that holds no references is for items that something else keeps alive.
  explicit ObjectList(bool holdsReferences, bool keepsNamesakes = false)
      : holdsReferences_(holdsReferences), keepsNamesakes_(keepsNamesakes) {}
  ~ObjectList() { clear(); }
  ObjectList(const ObjectList&) = delete;
  ObjectList& operator=(const ObjectList&) = delete;

  static std::u16string normalizedName(std::u16string_view name);

  std::size_t size() const { return entries_.size(); }
  IUnknown* at(std::size_t position) const { return entries_[position].item; }

  void add(IUnknown* item, std::u16string_view name);
  std::optional<std::size_t> findName(std::u16string_view name) const;
  std::optional<std::size_t> findObject(IUnknown* object) const;
  void removeAt(std::size_t position);
  void clear();
  void hold();  // from now on the list holds references

 private:
  struct Entry {
    IUnknown* item;
    IUnknown* identity;
    std::u16string name;  // with which it joined: it may change later
  };
  struct Place {
    IUnknown* identity;
    std::size_t position;  // where it joined; removals of others may have moved it forward since
  };
  using Places = std::unordered_map<std::u16string, Place>;

  std::size_t positionOf(const Place& place) const;

  bool holdsReferences_;
  const bool keepsNamesakes_;
  std::vector<Entry> entries_;
  Places firstOfKey_;   // by normalized name
  Places laterOfName_;  // of those whose key was taken, by exact name
};

}  // namespace tv
