#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

namespace tv {

// Where a hash belongs in a table, whose size is a power of two. Hashes may differ in a few bits only.
inline std::size_t placeOfHash(std::uint32_t hash, std::size_t tableSize) {
  return (hash ^ (hash >> 15)) & (tableSize - 1);
}

// A hash table of numbers, for items that its user keeps in a vector.
class HashLists {
 public:
  std::size_t size() const { return links_.size(); }
  void clear() { *this = {}; }

  // Adds the hash of the next item, whose number is size().
  void add(std::uint32_t hash) {
    links_.push_back({hash, none});
    if (links_.size() > heads_.size()) return grow();
    link(links_.size() - 1);
  }

  // Calls `visit` with the number of each item that has the hash, and perhaps of others. Stops and returns true when
  // `visit` does.
  template <class Visit>
  bool find(std::uint32_t hash, Visit&& visit) const {
    if (heads_.empty()) return false;
    for (std::uint32_t number = heads_[placeOf(hash)]; number != none; number = links_[number].next)
      if (visit(std::size_t{number})) return true;
    return false;
  }

 private:
  static constexpr std::uint32_t none = std::numeric_limits<std::uint32_t>::max();
  struct Link {
    std::uint32_t hash;
    std::uint32_t next;
  };

  std::size_t placeOf(std::uint32_t hash) const { return placeOfHash(hash, heads_.size()); }

  void link(std::size_t number) {
    std::uint32_t& head = heads_[placeOf(links_[number].hash)];
    links_[number].next = head;
    head = static_cast<std::uint32_t>(number);
  }
  void grow() {
    heads_.assign(std::bit_ceil(2 * links_.size() + 14), none);
    for (std::size_t number = 0; number < links_.size(); ++number) link(number);
  }

  std::vector<std::uint32_t> heads_;
  std::vector<Link> links_;
};

}  // namespace tv
