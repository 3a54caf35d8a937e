#include "rowset/key_index.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace tv {

void KeyIndex::build() {
  lists_.assign(std::bit_ceil(entries_.size() + 1), none);
  for (Row row = static_cast<Row>(entries_.size()); row-- > 0;) {
    Entry& entry = entries_[row];
    Row* place = &lists_[listOf(entry.key)];
    while (*place != none && !entries_[*place].key.isSame(entry.key)) place = &entries_[*place].otherKeys;
    entry.next = std::exchange(*place, row);
    if (entry.next != none) entry.otherKeys = std::exchange(entries_[entry.next].otherKeys, none);
  }
}

bool KeyIndex::find(const RowKey& key, Places& places) const {
  bool isSure = true;
  for (Row other = lists_.empty() ? none : lists_[listOf(key)]; other != none; other = entries_[other].otherKeys) {
    if (entries_[other].key.isSame(key))
      for (Row row = other; row != none; row = entries_[row].next) places.push_back(entries_[row].place);
    else if (entries_[other].key.mayEqual(key)) isSure = false;
  }
  return isSure;
}

void KeyIndex::findSimilar(const RowKey& key, Places& places) const {
  for (Row other = lists_.empty() ? none : lists_[listOf(key)]; other != none; other = entries_[other].otherKeys) {
    if (!entries_[other].key.isSame(key) && !entries_[other].key.mayEqual(key)) continue;
    for (Row row = other; row != none; row = entries_[row].next) places.push_back(entries_[row].place);
  }
  std::ranges::sort(places);  // as the source gave them
}

}  // namespace tv
