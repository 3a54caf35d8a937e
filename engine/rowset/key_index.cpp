/*
 * Finds the places of rows by key, after all rows have been added and build() has been called. As
 * long as the entries fit into memory, build() links them into hash lists; otherwise they go
 * through a sorter into a file ordered by loose key, with the first key of each page kept in
 * memory. Searches run through collect(), which hides the difference and leaves it to the caller
 * which keys count.
 */
#include "rowset/key_index.h"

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
  entries_.push_back({key, place, none, none});
  if (entries_.size() * sizeof(Entry) > memoryLimit_) moveToSorter();
}

void KeyIndex::build() {
  if (sorter_) return buildFile();
  // A power of two above the number of entries, such as 8 for 5 of them, so there is at least one
  // list even without entries.
  lists_.assign(std::bit_ceil(entries_.size() + 1), none);
  // Goes backwards because each row is put before the later ones with its key, so that next leads
  // through them in the order of adding.
  for (Row row = static_cast<Row>(entries_.size()); row-- > 0;) {
    Entry& entry = entries_[row];
    Row* place = &lists_[listOf(entry.key)];
    while (*place != none && !entries_[*place].key.isSame(entry.key)) place = &entries_[*place].otherKeys;
    entry.next = std::exchange(*place, row);
    if (entry.next == none) ++keyCount_;
    else entry.otherKeys = std::exchange(entries_[entry.next].otherKeys, none);
  }
}

template <class Accept>
void KeyIndex::collect(const RowKey& key, Places& places, Accept&& accepts) {
  if (file_) {
    return visitFile(key, [&](const Entry& entry) {
      if (accepts(entry.key)) places.push_back(entry.place);
    });
  }
  // Asks once for each different key, while the file asks for each entry, so accepts() must not
  // depend on the number of calls. Only this list is searched, so keys that may be equal have to
  // share it.
  for (Row other = lists_.empty() ? none : lists_[listOf(key)]; other != none; other = entries_[other].otherKeys) {
    if (!accepts(entries_[other].key)) continue;
    for (Row row = other; row != none; row = entries_[row].next) places.push_back(entries_[row].place);
  }
}

// False when a key that is not the same may still be equal. The places of the same keys are added
// even then.
bool KeyIndex::find(const RowKey& key, Places& places) {
  bool isSure = true;
  collect(key, places, [&](const RowKey& other) {
    if (other.isSame(key)) return true;
    isSure = isSure && !other.mayEqual(key);
    return false;
  });
  return isSure;
}

bool KeyIndex::isSure(const RowKey& key) {
  Places ignored;
  bool isSure = true;
  collect(key, ignored, [&](const RowKey& other) {
    isSure = isSure && (other.isSame(key) || !other.mayEqual(key));
    return false;
  });
  return isSure;
}

void KeyIndex::findSimilar(const RowKey& key, Places& places, const Accepts& accepts) {
  collect(key, places,
          [&](const RowKey& other) { return other.isSame(key) || (other.mayEqual(key) && accepts(other)); });
  // Each key brings its own rising places, and those of several keys have to be mixed. This sorts
  // whatever the caller had in the list, too.
  std::ranges::sort(places);  // as the source gave them
}

// ---- Too many for memory ----

void KeyIndex::moveToSorter() {
  if (!sorter_) sorter_ = std::make_unique<RowSorter>(memoryLimit_);
  for (const Entry& entry : entries_) {
    // The high half goes first, so that the sorter's comparison of units follows the numeric
    // order.
    const char16_t looseKey[] = {static_cast<char16_t>(entry.key.loose >> 16), static_cast<char16_t>(entry.key.loose)};
    // The entry travels as raw bytes inside a text, so it must be trivially copyable and have an
    // even size.
    std::u16string content(sizeof entry / sizeof(char16_t), u'\0');
    std::memcpy(content.data(), &entry, sizeof entry);
    sorter_->add({looseKey, std::size(looseKey)}, std::array{Variant(content)});
  }
  entries_.clear();
}

void KeyIndex::buildFile() {
  // Sends the rest after the others, so that all entries are in the sorter.
  moveToSorter();
  file_ = std::make_unique<Spool>(toNativePath(temporaryDirectory()), entriesOfPage * sizeof(Entry));
  std::u16string key;
  std::vector<Variant> row;
  for (std::size_t count = 0; sorter_->next(key, row); ++count) {
    if (count % entriesOfPage == 0) pages_.push_back(static_cast<std::uint32_t>(key[0] << 16 | key[1]));
    file_->write(std::as_bytes(std::span(view(row[0].bstrVal))));
  }
  sorter_.reset();
  std::vector<Entry>().swap(entries_);
}

template <class Visit>
void KeyIndex::visitFile(const RowKey& key, Visit&& visit) {
  // The page before the first one that starts with the key may end with it.
  std::size_t page = static_cast<std::size_t>(std::ranges::lower_bound(pages_, key.loose) - pages_.begin());
  // If pages start with 10, 20, 20 and 30, the search for 20 finds page 1 and starts at page 0,
  // which may end with 20. It stops at the first greater key.
  page -= page > 0;
  for (std::uint64_t place = page * entriesOfPage * sizeof(Entry); place < file_->size(); place += sizeof(Entry)) {
    Entry entry;
    std::memcpy(&entry, file_->read(place, sizeof entry).data(), sizeof entry);
    if (entry.key.loose > key.loose) return;
    if (entry.key.loose == key.loose) visit(entry);
  }
}

}  // namespace tv
