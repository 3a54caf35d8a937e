/*
 * Keeps keys with the places of their rows, and finds the places for an exact or a similar key.
 * All `add` calls come first, then `build`, then the searches. In memory the entries are linked
 * into hash lists; once they outgrow the limit, they pass through a sorter into a file ordered by
 * loose and folded hash. Every search runs through `collect`, which picks from what `visitSimilar`
 * offers.
 */
#include "rowset/joining/key_index.h"

#include <tvplatform/files.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

namespace tv {

namespace {

constexpr std::size_t entriesOfPage = 128;

}  // namespace

void KeyIndex::add(const RowKey& key, StoredRows::Place place) {
  (key.folded ? hasPlain_ : hasOthers_) = true;
  entries_.push_back({key, place, none, none});
  if (entries_.size() * sizeof(Entry) > memoryLimit_) moveToSorter();
}

void KeyIndex::build() {
  if (sorter_) return buildFile();
  lists_.assign(std::bit_ceil(entries_.size() + 1), none);
  // Going backwards puts each row before the later ones with its key, so the `next` links follow
  // the order of adding.
  for (Row row = static_cast<Row>(entries_.size()); row-- > 0;) {
    Entry& entry = entries_[row];
    Row* place = &lists_[placeOfHash(entry.key.hash(), lists_.size())];
    while (*place != none && !entries_[*place].key.isSame(entry.key)) place = &entries_[*place].otherKeys;
    entry.next = std::exchange(*place, row);
    // Only a key's first row links to other keys. With key A in rows 0 and 2 and key B in row 1,
    // all in one list, row 2 links to 1 at first. Then row 0 replaces row 2, takes over its link
    // to 1 and gets 2 as `next`.
    if (entry.next != none) entry.otherKeys = std::exchange(entries_[entry.next].otherKeys, none);
  }
}

// The main table holds plain keys by their folded hash, which a wanted key with `folded` 0 can't
// supply. This one holds the first row of each key by its loose hash.
void KeyIndex::listByLooseKey() {
  looseLists_.assign(lists_.size(), none);
  looseLinks_.resize(entries_.size());
  for (const Row first : lists_) {
    for (Row row = first; row != none; row = entries_[row].otherKeys)
      looseLinks_[row] = std::exchange(looseLists_[placeOfHash(entries_[row].key.loose, looseLists_.size())], row);
  }
}

template <class Visit>
bool KeyIndex::visitSimilar(const RowKey& key, Visit&& visit) {
  if (file_) {
    const std::uint64_t loose = std::uint64_t{key.loose} << 32;
    if (!key.folded) return visitFile(loose, loose | std::numeric_limits<std::uint32_t>::max(), visit);
    // Keys that aren't plain have 0 in the lower half of their sort key, so they lie exactly at
    // `loose`.
    return (!hasOthers_ || visitFile(loose, loose, visit)) && visitFile(sortKeyOf(key), sortKeyOf(key), visit);
  }
  if (lists_.empty()) return true;
  // Both hashes may lead to the same list. Testing the kind keeps its keys from being visited
  // twice.
  const auto visitList = [&](std::uint32_t hash, bool isPlain) {
    for (Row row = lists_[placeOfHash(hash, lists_.size())]; row != none; row = entries_[row].otherKeys)
      if ((entries_[row].key.folded != 0) == isPlain && !visit(entries_[row])) return false;
    return true;
  };
  if (key.folded) return visitList(key.folded, true) && (!hasOthers_ || visitList(key.loose, false));
  if (!hasPlain_) return visitList(key.loose, false);
  if (looseLists_.empty()) listByLooseKey();
  for (Row row = looseLists_[placeOfHash(key.loose, looseLists_.size())]; row != none; row = looseLinks_[row])
    if (!visit(entries_[row])) return false;
  return true;
}

template <class Accept>
bool KeyIndex::collect(const RowKey& key, Places& places, Accept&& accepts) {
  return visitSimilar(key, [&](const Entry& first) {
    // True takes the key's rows, false goes on to the next key, and nothing ends the search, when
    // `places` may already hold some rows.
    const std::optional<bool> isAccepted = first.key.isSame(key) ? true : accepts(first);
    if (!isAccepted.value_or(false)) return isAccepted.has_value();
    places.push_back(first.place);
    // Entries from the file were never linked, so there each row is visited by itself.
    for (Row row = first.next; row != none; row = entries_[row].next) places.push_back(entries_[row].place);
    return true;
  });
}

void KeyIndex::findSame(const RowKey& key, Places& places) {
  collect(key, places, [](const Entry&) { return false; });
}

bool KeyIndex::find(const RowKey& key, Places& places) {
  return collect(key, places,
                 [&](const Entry& other) { return other.key.mayEqual(key) ? std::nullopt : std::optional(false); });
}

bool KeyIndex::findSimilar(const RowKey& key, Places& places, const Accepts& accepts) {
  const bool isSure =
      collect(key, places, [&](const Entry& other) { return other.key.mayEqual(key) ? accepts(other.place) : false; });
  // Rows come key by key: 1 and 4 of one key and 2 of a similar one arrive as 1, 4, 2.
  std::ranges::sort(places);  // as the source gave them
  return isSure;
}

// ---- Too many for memory ----

void KeyIndex::moveToSorter() {
  if (!sorter_) sorter_ = std::make_unique<RowSorter>(memoryLimit_);
  for (const Entry& entry : entries_) {
    std::u16string key;
    // The highest 16 bits come first, so that the texts compare unit by unit as the numbers do.
    for (int shift = 48; shift >= 0; shift -= 16) key += static_cast<char16_t>(sortKeyOf(entry.key) >> shift);
    std::u16string content(sizeof entry / sizeof(char16_t), u'\0');
    std::memcpy(content.data(), &entry, sizeof entry);
    sorter_->add(key, std::array{Variant(content)});
  }
  entries_.clear();
}

void KeyIndex::buildFile() {
  moveToSorter();
  file_ = std::make_unique<Spool>(toNativePath(temporaryDirectory()), entriesOfPage * sizeof(Entry));
  std::u16string key;
  std::vector<Variant> row;
  for (std::size_t count = 0; sorter_->next(key, row); ++count) {
    Entry entry;
    std::memcpy(static_cast<void*>(&entry), view(row[0].bstrVal).data(), sizeof entry);
    if (count % entriesOfPage == 0) pages_.push_back(sortKeyOf(entry.key));
    file_->write(std::as_bytes(std::span(&entry, 1)));
  }
  sorter_.reset();
  // Unlike `clear`, the swap also gives back the memory.
  std::vector<Entry>().swap(entries_);
}

template <class Visit>
bool KeyIndex::visitFile(std::uint64_t firstKey, std::uint64_t lastKey, Visit&& visit) {
  // The page before the first one that starts with the key may end with it.
  std::size_t page = static_cast<std::size_t>(std::ranges::lower_bound(pages_, firstKey) - pages_.begin());
  // If pages start with 10, 20, 20 and 30, the search for 20 gets page 1 and steps back to page 0,
  // which may end in 20s.
  page -= page > 0;
  for (std::uint64_t place = page * entriesOfPage * sizeof(Entry); place < file_->size(); place += sizeof(Entry)) {
    Entry entry;
    std::memcpy(&entry, file_->read(place, sizeof entry).data(), sizeof entry);
    if (sortKeyOf(entry.key) > lastKey) return true;
    if (sortKeyOf(entry.key) >= firstKey && !visit(entry)) return false;
  }
  return true;
}

}  // namespace tv
