/*
 * Copies all rows of a join's source into memory with an index of their keys, so that later keys
 * are found without asking the source. fetch() ends complete, or drops everything when the rows
 * are too many or reading fails. find() and the other searches need the rows and index of a
 * completed fetch. Keys that aren't identical are compared by hasKey(), which uses what
 * learnLetterCase() has learned from rows the source itself returned.
 */
#include "rowset/joining/fetched_rows.h"

#include <algorithm>
#include <utility>

#include "core/errors.h"
#include "rowset/joining/row_blocks.h"

namespace tv {
namespace {

// Letters of a to z differ from their capitals by 0x20 alone, as 0x41 and 0x61 do. "[" and "{" do
// so too, hence the check of the range. Equal texts also pass.
bool differInCaseOnly(const VARIANT& left, const VARIANT& right) {
  if (left.vt != VT_BSTR || right.vt != VT_BSTR) return false;
  return std::ranges::equal(view(left.bstrVal), view(right.bstrVal), [](char16_t character, char16_t other) {
    const int letter = character | 0x20;
    return character == other || ((character ^ other) == 0x20 && letter >= u'a' && letter <= u'z');
  });
}

}  // namespace

FetchedRows::FetchedRows(SessionLink session, RowSource& source, bool isOnlyWay, const KeyColumns& columns,
                         std::size_t memoryLimit)
    : session_(std::move(session)),
      source_(source),
      isOnlyWay_(isOnlyWay),
      columns_(columns),
      memoryLimit_(memoryLimit) {}

// ---- Fetching ----

void FetchedRows::fetch(std::uint32_t maximum, const std::function<bool()>& goesOn) {
  bool hasRun = false;
  try {
    prepare();
    source_.restrictTo({.hasParent = true, .maximumRows = maximum});
    RowBlocks blocks(source_, columns_.ofRow());
    std::vector<RowKey> parts;
    std::uint32_t count = 0;
    bool hasMore = blocks.start();
    for (hasRun = true; hasMore && goesOn();) {
      hasMore = blocks.readBlock([&](std::span<const Variant> row) {
        const StoredRows::Place place = rows_->append(row);
        // A row whose key parts can't be read is stored and counted but not indexed.
        if (columns_.readParts(row, parts)) index_->add(RowKey::of(parts), place);
        ++count;
      });
    }
    // Reaching the maximum counts as incomplete, since more rows may have been cut off: with a
    // maximum of 1000, 999 rows are kept and 1000 are dropped. A maximum of 0 sets no limit.
    if (hasMore || (maximum > 0 && count == maximum)) return forget();
    index_->build();
    state_ = State::Complete;
  } catch (...) {
    forget();
    if (!hasRun && isOnlyWay_) throw;  // a procedure that failed doesn't run once more
    logException(session_, u"A join can't fetch all rows of a table. It looks up their keys, which may take longer.");
    state_ = State::Failed;
  }
}

void FetchedRows::prepare() {
  rows_.emplace(memoryLimit_ / 2);
  index_.emplace(memoryLimit_ / 4);
  letterCases_.resize(columns_.ofKey().size());
  similarRow_.resize(columns_.ofRow().size());
}

void FetchedRows::forget() {
  state_ = State::Missing;
  index_.reset();
  rows_.reset();
  // When the source is the only way to the rows, it is left open.
  if (isOnlyWay_) return;
  try {
    source_.close();
  } catch (...) {
    // Nobody waits for its rows any more.
  }
}

// ---- Finding ----

bool FetchedRows::find(const WantedKey& key, Places& places) {
  places.clear();
  if (index_->find(key.whole, places)) return true;
  // The failed search may have left places behind.
  places.clear();
  return index_->findSimilar(key.whole, places, [&](StoredRows::Place row) { return hasKey(row, key); });
}

void FetchedRows::findSimilar(const RowKey& key, Places& places) {
  index_->findSimilar(key, places, [](StoredRows::Place) { return true; });
}

// Whether the source takes the row's key for the wanted one; nothing when that isn't known. Where the answer depends
// only on whether one column ignores the letter case, `decidingCase` is that column's.
std::optional<bool> FetchedRows::hasKey(StoredRows::Place row, const WantedKey& key, LetterCase** decidingCase) {
  LetterCase* onlyUnknown = nullptr;
  bool isUnknown = false;
  rows_->read(row, similarRow_);
  for (std::size_t i = 0; i < key.values.size(); ++i) {
    const KeyColumn& column = columns_.ofKey()[i];
    const VARIANT& wanted = *key.values[i];
    const Variant& value = similarRow_[column.column];
    if (column.keyInRow(value).isSame(key.parts[i])) continue;
    if (!column.mayEqual(wanted, value)) return false;
    if (!column.comparesByLetter || !differInCaseOnly(wanted, value)) return std::nullopt;
    LetterCase& letterCase = letterCases_[i];
    // The first column in doubt is remembered; a second one resets it to null, as the answer then
    // no longer depends on one column.
    if (!letterCase.isIgnored) onlyUnknown = std::exchange(isUnknown, true) ? nullptr : &letterCase;
    else if (!*letterCase.isIgnored) return false;
  }
  if (decidingCase) *decidingCase = onlyUnknown;
  return isUnknown ? std::nullopt : std::optional(true);
}

void FetchedRows::learnLetterCase(const WantedKey& key, const Places& rowsOfKey) {
  Places ignored;
  std::size_t seen = 0;
  index_->findSimilar(key.whole, ignored, [&](StoredRows::Place row) -> std::optional<bool> {
    LetterCase* letterCase = nullptr;
    if (++seen > keysForLetterCase) return std::nullopt;
    if (hasKey(row, key, &letterCase).has_value() || !letterCase) return false;
    // Needs rowsOfKey sorted. One row that the source returned despite different case settles that
    // case is ignored.
    if (std::ranges::binary_search(rowsOfKey, row)) letterCase->isIgnored = true;
    // One missing row proves nothing: it may have been changed since it was fetched.
    else if (++letterCase->timesHeeded == keysForLetterCase / 2) letterCase->isIgnored = false;
    return false;
  });
}

}  // namespace tv
