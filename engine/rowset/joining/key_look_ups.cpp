#include "rowset/joining/key_look_ups.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "core/errors.h"
#include "rowset/joining/row_blocks.h"

namespace tv {
namespace {

constexpr std::size_t mostText = 8 << 20;  // characters in the keys of one look-up
// Keys are asked for by halves when each one in a question keeps more similar keys out of it than this.
constexpr std::size_t manySimilarKeys = 8;

void addKey(KeyQuestion& question, const WantedKey& key) {
  std::vector<Variant> values;
  for (const VARIANT* value : key.values) values.emplace_back(*value);
  question.add(values, key.parts);
}

}  // namespace

KeyLookUps::KeyLookUps(SessionLink session, RowSource& source, const KeyColumns& columns, FetchedRows& fetched,
                       JoinPace& pace, std::size_t memoryLimit)
    : session_(std::move(session)),
      source_(source),
      columns_(columns),
      fetched_(fetched),
      pace_(pace),
      memoryLimit_(memoryLimit) {}

void KeyLookUps::forgetAnswers() {
  answers_.clear();
  answeredRows_.reset();
}

void KeyLookUps::restart() {
  forgetAnswers();
  singleLookUpFailed_ = false;
}

// ---- Asking ----

KeyLookUps::Outcome KeyLookUps::lookUp(const WantedKey& key, const NextKeys& next, Way way) {
  if (answers_.bytes() > memoryLimit_ / 4) forgetAnswers();
  using Admits = KeyQuestion::Admits;
  KeyQuestion question(columns_.ofKey(), way == Way::ByHalves ? Admits::AnyKeys
                                         : way == Way::Apart  ? Admits::FarApart
                                                              : Admits::Dissimilar);
  JoinPace::Seconds start = pace_.now();
  try {
    addKey(question, key);
    if (way != Way::Alone && pace_.keysAtOnce() > 1 && next.rows) addNextKeys(question, next);
    start = pace_.now();  // the parent's rows are needed anyway, however long they took
    // Halves need a single column: with several, the parts of other keys would let rows pass.
    const bool hasManySimilar = question.leftOut() > manySimilarKeys * question.keys().size();
    if (way == Way::Together && hasManySimilar && fetched_.isComplete() && columns_.ofKey().size() == 1)
      return lookUp(key, next, Way::ByHalves);
    if (way == Way::ByHalves ? !askByHalves(question) : !askAtOnce(question)) return Outcome::NeedsAllRows;
    source_.invalidate();
  } catch (...) {
    const bool isSingle = question.keys().size() <= 1;
    logException(session_, isSingle ? u"A join can't look up a key. It tries other ways, which may take longer."
                                    : u"A join can't look up so many keys at once. It asks for fewer.");
    source_.invalidate();
    if (isSingle) return afterSingleFailure(key);
    pace_.tooManyKeys(pace_.keysAtOnce());
  }
  pace_.lookedUp(question.keys().size(), start, way == Way::Together);
  if (answers_.find(key.whole)) return Outcome::Answered;
  return way == Way::Alone ? Outcome::Failed : lookUp(key, next, way == Way::Apart ? Way::Alone : Way::Apart);
}

// Calls `visit` for the keys of the parent's next rows whose own rows aren't known yet, until it returns false.
template <class Visit>
RowsAhead KeyLookUps::visitNextKeys(const NextKeys& next, std::size_t rows, JoinPace::Seconds time, Visit&& visit) {
  std::vector<Variant> values;
  const RowsAhead ahead = next.rows->readAhead(next.columns, rows, time, values);
  const std::size_t width = columns_.ofKey().size();
  WantedKey key;
  KeyIndex::Places places;
  for (std::span<Variant> rest = values; !rest.empty(); rest = rest.subspan(width)) {
    try {
      if (!columns_.readWanted(rest.first(width), key) || answers_.find(key.whole)) continue;
      if (fetched_.isComplete() && fetched_.find(key, places)) continue;
      if (!visit(rest.first(width), key)) break;
    } catch (...) {
      // The failure comes again when the parent is on this key's row.
    }
  }
  return ahead;
}

KeysAhead KeyLookUps::keysAhead(const NextKeys& next, std::size_t rows, JoinPace::Seconds time) {
  if (!next.rows) return {};
  std::vector<std::uint64_t> keys;
  const RowsAhead ahead = visitNextKeys(next, rows, time, [&](const auto&, const WantedKey& key) {
    keys.push_back(key.whole.exact);
    return true;
  });
  std::ranges::sort(keys);
  const std::size_t count = keys.size() - std::ranges::unique(keys).size();
  return {count, ahead.count < rows && !ahead.isCut, ahead.isCut};
}

void KeyLookUps::addNextKeys(KeyQuestion& question, const NextKeys& next) {
  std::size_t textSize = 0;
  visitNextKeys(next, pace_.keysAtOnce() - question.keys().size(), pace_.timeForReadingAhead(),
                [&](std::span<Variant> values, const WantedKey& key) {
                  for (const Variant& value : values) textSize += value.vt == VT_BSTR ? view(value.bstrVal).size() : 0;
                  question.add(values, key.parts);
                  return textSize < mostText;
                });
}

bool KeyLookUps::restrictTo(ComPtr<IQERangeInfoNode> criteria) {
  source_.invalidate();
  restriction_ = source_.restrictTo({.hasParent = true, .criteria = std::move(criteria)});
  return restriction_ != Restriction::None;
}

// Asks for all keys with one command. Keys stay without an answer where a row could belong to more than one of them.
// False when the source doesn't test keys.
bool KeyLookUps::askAtOnce(KeyQuestion& question) {
  if (!restrictTo(question.criteria(session_))) return false;
  const std::vector<RowKey>& keys = question.keys();
  const bool hasAllRows = fetched_.isComplete();
  std::vector<KeyIndex::Places> found(keys.size());
  std::unordered_set<std::uint64_t> seenRows;
  std::unordered_multimap<std::uint32_t, RowKey> disputedRows;  // their keys, by the loose hash
  std::vector<RowKey> parts;
  if (!hasAllRows && !answeredRows_) answeredRows_.emplace(memoryLimit_ / 4);
  RowBlocks(source_, columns_.ofRow()).readAll([&](std::span<const Variant> row) {
    if (!columns_.readParts(row, parts)) return;
    const RowKey key = RowKey::of(parts);
    if (hasAllRows && !seenRows.insert(key.exact).second) return;
    const std::size_t owner = keys.size() == 1 ? 0 : question.ownerOf(parts);
    if (owner == KeyQuestion::several) disputedRows.emplace(key.loose, key);
    if (owner >= keys.size()) return;
    if (hasAllRows) fetched_.findSame(key, found[owner]);
    else found[owner].push_back(keepAnsweredRow(row));
  });
  for (std::size_t i = 0; i < keys.size(); ++i) {
    const auto [first, last] = disputedRows.equal_range(keys[i].loose);
    if (std::any_of(first, last, [&](const auto& row) { return row.second.mayEqual(keys[i]); })) continue;
    if (hasAllRows) std::ranges::sort(found[i]);  // as the source gave them
    answers_.add(keys[i], found[i]);
  }
  return true;
}

// A failure to write the temporary file spoils the rows of earlier answers, so these keys must be asked for again.
StoredRows::Place KeyLookUps::keepAnsweredRow(std::span<const Variant> row) {
  try {
    return answeredRows_->append(row);
  } catch (...) {
    forgetAnswers();
    throw;
  }
}

// Groups the keys that are similar, and asks for all groups. A group for which rows came is halved and asked for again,
// until each is a single key or has no rows. Groups that have no row in common share a command. False when the source
// doesn't test keys.
bool KeyLookUps::askByHalves(const KeyQuestion& question) {
  struct Group {
    std::span<std::size_t> keys;  // their numbers in the question
    std::vector<RowKey> rows;     // the keys of rows that may be theirs; at first one that stands for all similar rows
  };
  const std::vector<RowKey>& keys = question.keys();
  const auto looseKeyOf = [&](std::size_t number) { return keys[number].loose; };
  std::vector<std::size_t> numbers(keys.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  std::ranges::stable_sort(numbers, {}, looseKeyOf);
  std::vector<Group> groups;
  for (std::span rest(numbers); !rest.empty(); rest = rest.subspan(groups.back().keys.size())) {
    const std::uint32_t loose = looseKeyOf(rest[0]);
    const auto end = std::ranges::upper_bound(rest, loose, {}, looseKeyOf);
    groups.push_back({{rest.begin(), end}, {{.exact = loose}}});
  }

  std::vector<RowKey> key;
  KeyIndex::Places places;
  for (bool isFirst = true; !groups.empty(); isFirst = false) {
    std::size_t size = answers_.bytes();
    for (const Group& group : groups) size += group.rows.size() * sizeof(RowKey);
    if (size > memoryLimit_ / 2) {  // many of the keys are equal, and have many rows
      pace_.tooManyKeys(keys.size());
      break;
    }
    std::vector<Group> asked, others;
    std::vector<std::size_t> askedKeys;
    std::unordered_map<std::uint64_t, std::size_t> owners;  // for a row's key, its group in `asked`
    for (Group& group : groups) {
      if (std::ranges::any_of(group.rows, [&](const RowKey& row) { return owners.contains(row.exact); })) {
        others.push_back(std::move(group));
        continue;
      }
      for (const RowKey& row : group.rows) owners.emplace(row.exact, asked.size());
      askedKeys.insert(askedKeys.end(), group.keys.begin(), group.keys.end());
      asked.push_back({group.keys, {}});
    }
    if (!restrictTo(question.criteria(session_, askedKeys))) return false;
    std::unordered_set<std::uint64_t> knownRows;
    RowBlocks(source_, columns_.ofRow()).readAll([&](std::span<const Variant> row) {
      if (!columns_.readParts(row, key) || !knownRows.insert(key[0].exact).second) return;
      const auto owner = owners.find(isFirst ? key[0].loose : key[0].exact);
      if (owner == owners.end()) throw QEException(E_UNEXPECTED);  // the source takes more for equal than is known here
      asked[owner->second].rows.push_back(key[0]);
    });

    groups = std::move(others);
    for (Group& group : asked) {
      if (group.keys.size() > 1 && !group.rows.empty()) {
        const std::size_t half = group.keys.size() / 2;
        groups.push_back({group.keys.first(half), group.rows});
        groups.push_back({group.keys.subspan(half), std::move(group.rows)});
        continue;
      }
      places.clear();
      for (const RowKey& row : group.rows) fetched_.findSame(row, places);
      std::ranges::sort(places);  // as the source gave them
      for (const std::size_t number : group.keys) answers_.add(keys[number], places);
    }
  }
  return true;
}

// ---- A key that the source fails to look up ----

// Some sources fail for a value that the column can't hold, such as a text outside its character set. Such a key has no
// rows, but only all rows can show that.
KeyLookUps::Outcome KeyLookUps::afterSingleFailure(const WantedKey& key) {
  singleLookUpFailed_ = true;
  if (!fetched_.isComplete()) return Outcome::NeedsAllRows;
  if (!columnCannotHold(key)) return Outcome::Failed;  // the rowset then asks by criteria, and the host gets the error
  answers_.add(key.whole, {});
  return Outcome::Answered;
}

// Whether the failure is due to the key's value: no row has exactly that value, and the source finds a similar row by
// that row's own key, but still nothing by this one.
bool KeyLookUps::columnCannotHold(const WantedKey& key) {
  KeyIndex::Places places;
  fetched_.findSame(key.whole, places);
  if (!places.empty()) return false;
  fetched_.findSimilar(key.whole, places);
  if (places.empty()) return false;

  std::vector<Variant> row(columns_.ofRow().size());
  fetched_.rows().read(places.front(), row);
  WantedKey similar;
  for (const KeyColumn& column : columns_.ofKey()) similar.values.push_back(&row[column.column]);
  return columns_.readParts(row, similar.parts) && sourceFinds(similar) && !sourceFinds(key);
}

// Whether the source gives a row for the key, without failing.
bool KeyLookUps::sourceFinds(const WantedKey& key) {
  KeyQuestion question(columns_.ofKey(), KeyQuestion::Admits::FarApart);
  bool hasRow = false;
  try {
    addKey(question, key);
    if (restrictTo(question.criteria(session_)))
      RowBlocks(source_, columns_.ofRow()).readAll([&](const auto&) { hasRow = true; });
  } catch (...) {
    hasRow = false;
  }
  source_.invalidate();
  return hasRow;
}

}  // namespace tv
