#include "rowset/joining/keyed_rows.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_set>

#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "criteria/cqe_range_info_node.h"
#include "driverkit/values.h"
#include "rowset/surface/field_value.h"

namespace tv {

namespace {

constexpr std::size_t blockRows = 256;
constexpr std::size_t manyKeys = 256;  // for one command, unless their number hardly matters to the source
constexpr std::size_t mostKeys = 8192;
constexpr std::size_t mostText = 8 << 20;              // in the keys of one command
constexpr std::size_t mostUnsureKeys = 32 * mostKeys;  // where rows are known, but not which keys they equal
constexpr std::size_t manyAlike = 8;                   // for each that can be asked for
constexpr int enoughDifferentCases = 8;                // to know that a column doesn't ignore the letter case
constexpr std::size_t keysForCases = 2 * enoughDifferentCases;

// Throws for a value that can't be compared here.
RowKey keyOf(const Variant& value, const KeyColumn& column) {
  if (const auto key = column.keyOf(value)) return *key;
  Variant converted = value;
  ConvertToFieldType(converted, ValueTypeToVarType(column.type));
  if (const auto key = column.keyOf(converted)) return *key;
  throw QEException(E_UNEXPECTED);
}

const VARIANT& valueOf(const VARIANT& value) { return value; }
const VARIANT& valueOf(const KeyValue& part) { return *part.value; }

bool differInCaseOnly(const VARIANT& left, const VARIANT& right) {
  if (left.vt != VT_BSTR || right.vt != VT_BSTR) return false;
  return std::ranges::equal(view(left.bstrVal), view(right.bstrVal), [](char16_t character, char16_t other) {
    const int letter = character | 0x20;
    return character == other || ((character ^ other) == 0x20 && letter >= u'a' && letter <= u'z');
  });
}

std::vector<ComPtr<IQEField>> fieldsOf(const ColumnFields& columns) {
  if (const auto* fields = std::get_if<std::vector<ComPtr<IQEField>>>(&columns)) return *fields;
  return {};
}

}  // namespace

KeyedRows::KeyedRows(SessionLink session, std::unique_ptr<RowSource> source, std::unique_ptr<RowSource> allRows,
                     KeyedRowsLimits limits)
    : session_(std::move(session)),
      source_(std::move(source)),
      allRows_(std::move(allRows)),
      limits_(limits),
      mostKeysAtOnce_(mostKeys) {}

void KeyedRows::close() {
  forgetRows();
  source_->close();
}

bool KeyedRows::cancel() {
  forgetRows();
  return source_->cancel();
}

void KeyedRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  usesBuffers_ = !buffers.empty();
  if (usesBuffers_) forgetRows();
  source_->useClientBuffers(std::move(buffers));
}

void KeyedRows::forgetRows() {
  stopFetching();
  canFetch_ = true;
  hasFailed_ = false;
  fetchTime_ = lookUpTime_ = latestLookUp_ = {};
  keysAtOnce_ = 1;
  mostKeysAtOnce_ = mostKeys;
  keysAsked_ = 0;
  forgetAnswers();
  found_.clear();
  isFound_ = false;
}

bool KeyedRows::knowsColumns(std::span<const KeyValue> key) {
  if (fields_.empty()) {
    // The columns of the first key are those of all.
    fields_ = fieldsOf(source_->columnFields());
    isSupported_ = !fields_.empty();
    if (!isSupported_) return false;
    columns_.resize(fields_.size());
    std::iota(columns_.begin(), columns_.end(), 0);
    row_.resize(fields_.size());
    similarRow_.resize(fields_.size());
    for (const KeyValue& part : key) {
      const QEValueTypeEnum type = ask(fields_[part.column].get(), &IQEField::get_DataType, QEUnknownValue);
      isSupported_ = isSupported_ && RowKey::supports(type);
      keyColumns_.push_back({part.column, type, fields_[part.column]});
    }
    if (std::ranges::any_of(keyColumns_, [](const KeyColumn& column) { return isText(column.type); })) {
      const bool comparesByLetter = source_->comparesTextsByLetter();
      for (KeyColumn& column : keyColumns_) column.comparesByLetter = comparesByLetter;
    }
  }
  return isSupported_ && std::ranges::equal(key, keyColumns_, {}, &KeyValue::column, &KeyColumn::column);
}

// False for a row that has a null there, and is no key's.
bool KeyedRows::readKey(std::span<const Variant> row, std::vector<RowKey>& parts) const {
  parts.clear();
  for (const KeyColumn& column : keyColumns_) {
    if (VariantIsNull(row[column.column])) return false;
    parts.push_back(keyOf(row[column.column], column));
  }
  return true;
}

// The same for a key of the parent's next rows, which must be of the column's type.
bool KeyedRows::readNextKey(std::span<const Variant> key, std::vector<RowKey>& parts) const {
  parts.clear();
  for (std::size_t i = 0; i < key.size(); ++i) {
    const auto part = VariantIsNull(key[i]) ? std::nullopt : keyColumns_[i].keyOf(key[i]);
    if (!part) return false;
    parts.push_back(*part);
  }
  return true;
}

// ---- Fetching all rows ----

// How long further look-ups are expected to take. While no end of the parent's rows is in sight, several times as many
// as there are until now are likely to follow.
KeyedRows::Seconds KeyedRows::timeForLookUps() {
  if (!sourceTests_ || hasFailed_ || keyColumns_.empty() || std::isinf(limits_.patience))
    return Seconds(std::numeric_limits<double>::infinity());
  if (lookUpTime_ == Clock::duration::zero()) return Seconds(0);
  std::vector<Variant> noValues;
  const std::size_t rowsAhead = next_.rows ? next_.rows->readAhead({}, mostKeys, noValues) : 0;
  const std::size_t rows = rowsAhead < mostKeys ? rowsAhead : 4 * std::max(rowsAhead, keysAsked_);
  const auto commands = static_cast<double>(rows / std::max(keysAtOnce_, manyKeys) + 1);
  return limits_.patience * std::max<Seconds>(Seconds(latestLookUp_) * commands, Seconds(lookUpTime_) / 4);
}

// Goes on where it stopped, unless look-ups are likely to be done before. True when all rows are there.
bool KeyedRows::fetchOn() {
  constexpr Seconds leastTime(0.01);
  if (!canFetch_) return false;
  const auto start = Clock::now();
  const Seconds timeLeft = timeForLookUps() - fetchTime_;
  if (timeLeft < leastTime) return false;
  try {
    if (!isFetching_) startFetching();
    while (isFetching_ && Clock::now() - start < timeLeft) fetchBlock();
  } catch (...) {
    // Perhaps because of a row that nobody looks up. Whoever does gets the failure.
    stopFetching();
    canFetch_ = false;
  }
  fetchTime_ += Clock::now() - start;
  return isComplete_;
}

void KeyedRows::startFetching() {
  allStored_.emplace(limits_.bytes / 2);
  index_.emplace(limits_.bytes / 4);
  allRows_->restrictTo({.hasParent = true});
  const Landing landing = allRows_->move(RowMove::First);
  if (landing == Landing::Pending) throw QEException(E_UNEXPECTED);
  isFetching_ = landing != Landing::NoRow;
  isComplete_ = !isFetching_;
  if (!isFetching_) return;
  block_.clear();
  for (const std::size_t column : columns_) allRows_->read(column, block_.emplace_back());
}

void KeyedRows::fetchBlock() {
  const bool isAtEnd = allRows_->readRows(columns_, blockRows, block_) < blockRows;
  std::vector<RowKey> parts;
  for (std::span<const Variant> rest = block_; !rest.empty(); rest = rest.subspan(columns_.size())) {
    const auto row = rest.first(columns_.size());
    const StoredRows::Place place = allStored_->append(row);
    if (readKey(row, parts)) index_->add(RowKey::of(parts), place);
  }
  block_.clear();
  if (!isAtEnd) return;
  index_->build();
  isFetching_ = false;
  isComplete_ = true;
  forgetAnswers();
  // There is no index that would find the keys of a few rows sooner, and one that the source refused may not be asked
  // for any more.
  mostKeysAtOnce_ = mostUnsureKeys;
  keysAtOnce_ = comparesByLetter() ? keysForCases : mostUnsureKeys;
}

void KeyedRows::stopFetching() {
  isFetching_ = isComplete_ = false;
  index_.reset();
  allStored_.reset();
  std::vector<Variant>().swap(block_);
  try {
    allRows_->close();
  } catch (...) {
    // Nobody waits for its rows any more.
  }
}

// ---- Asking the source ----

void KeyedRows::forgetAnswers() {
  answers_.clear();
  answerRows_.reset();
}

void KeyedRows::addNextKeys(KeyQuestion& question) {
  std::vector<Variant> values;
  std::vector<RowKey> parts;
  KeyIndex::Places places;
  const std::size_t width = keyColumns_.size();
  next_.rows->readAhead(next_.columns, keysAtOnce_ - question.keys().size(), values);
  std::size_t textSize = 0;
  for (std::span<Variant> rest = values; !rest.empty() && textSize < mostText; rest = rest.subspan(width)) {
    const auto key = rest.first(width);
    for (const Variant& value : key) textSize += value.vt == VT_BSTR ? view(value.bstrVal).size() : 0;
    try {
      if (!readNextKey(key, parts)) continue;
      const RowKey wanted = RowKey::of(parts);
      if (!answers_.find(wanted) && !(isComplete_ && findAmongAll(key, wanted, places))) question.add(key, parts);
    } catch (...) {
      // When its turn comes, it is looked up alone.
    }
  }
}

// Adds what the source says of the key, and perhaps of the next ones, to the answers. False when it can't be asked so.
bool KeyedRows::askSource(std::span<const KeyValue> key, const RowKey& wanted, Way way) {
  if (answers_.size() > limits_.bytes / 4) forgetAnswers();
  using Beside = KeyQuestion::Beside;
  KeyQuestion question(keyColumns_, way == Way::ByHalves ? Beside::Anything
                                    : way == Way::Apart  ? Beside::Unlike
                                                         : Beside::Different);
  const auto start = Clock::now();
  try {
    std::vector<Variant> values;
    for (const KeyValue& part : key) values.emplace_back(*part.value);
    if (!addKey(question, values)) return false;
    if (way != Way::Alone && keysAtOnce_ > 1 && next_.rows) addNextKeys(question);
    // With several columns, the parts of other keys would let rows pass.
    const bool hasManyAlike = question.leftOut() > manyAlike * question.keys().size();
    if (way == Way::Together && isComplete_ && keyColumns_.size() == 1 && hasManyAlike)
      return askSource(key, wanted, Way::ByHalves);
    if (way == Way::ByHalves ? !askByHalves(question) : !askAtOnce(question)) return canFetch_;
    source_->invalidate();
  } catch (...) {
    source_->invalidate();
    if (question.keys().size() <= 1) {
      // Perhaps a value that the column can't hold. Among all rows none is like it, or it is made sure.
      hasFailed_ = true;
      if (!isComplete_) return canFetch_;
      if (!isRefused(key, wanted)) return false;  // whoever looks it up gets the failure
      answers_.add(wanted, {});
      return true;
    }
    mostKeysAtOnce_ = keysAtOnce_ = std::max<std::size_t>(keysAtOnce_ / 4, 1);
  }
  const auto time = Clock::now() - start;
  lookUpTime_ += time;
  keysAsked_ += question.keys().size();
  const bool isCheap = keysAtOnce_ < manyKeys || time < 2 * latestLookUp_;
  latestLookUp_ = time;
  if (isComplete_) keysAtOnce_ = mostKeysAtOnce_;
  else if (way == Way::Together && isCheap) keysAtOnce_ = std::min(4 * keysAtOnce_, mostKeysAtOnce_);
  if (answers_.find(wanted)) return true;
  return way != Way::Alone && askSource(key, wanted, way == Way::Apart ? Way::Alone : Way::Apart);
}

bool KeyedRows::addKey(KeyQuestion& question, std::span<Variant> values) const {
  std::vector<RowKey> parts;
  for (std::size_t i = 0; i < values.size(); ++i) parts.push_back(keyOf(values[i], keyColumns_[i]));
  return question.add(values, parts);
}

bool KeyedRows::restrictTo(ComPtr<IQERangeInfoNode> criteria) {
  source_->invalidate();
  sourceTests_ = source_->restrictTo({.hasParent = true, .criteria = std::move(criteria)});
  return sourceTests_;
}

// Whether the source, which failed to look the key up, does so again, but finds a row that is like it. A value that is
// there can't be one that the column can't hold.
bool KeyedRows::isRefused(std::span<const KeyValue> key, const RowKey& wanted) {
  KeyIndex::Places same;
  std::vector<Variant> values, similarValues;
  for (const KeyValue& part : key) values.emplace_back(*part.value);
  index_->findSimilar(wanted, same, [&](StoredRows::Place row) {
    if (!similarValues.empty()) return false;
    allStored_->read(row, similarRow_);
    for (const KeyColumn& column : keyColumns_) similarValues.push_back(similarRow_[column.column]);
    return false;
  });
  const auto findsRows = [&](std::span<Variant> asked) {
    KeyQuestion question(keyColumns_, KeyQuestion::Beside::Unlike);
    bool hasRow = false;
    try {
      if (addKey(question, asked) && restrictTo(question.criteria(session_)))
        readAnswer([&](const auto&) { hasRow = true; });
    } catch (...) {
      hasRow = false;
    }
    source_->invalidate();
    return hasRow;
  };
  return same.empty() && !similarValues.empty() && findsRows(similarValues) && !findsRows(values);
}

template <class Keep>
void KeyedRows::readAnswer(Keep&& keep) {
  const Landing landing = source_->move(RowMove::First);
  if (landing == Landing::Pending) throw QEException(E_UNEXPECTED);
  if (landing == Landing::NoRow) return;
  std::vector<Variant> rows;
  for (const std::size_t column : columns_) source_->read(column, rows.emplace_back());
  for (bool isAtEnd = false; !isAtEnd; rows.clear()) {
    isAtEnd = source_->readRows(columns_, blockRows, rows) < blockRows;
    for (std::span<const Variant> rest = rows; !rest.empty(); rest = rest.subspan(columns_.size()))
      keep(rest.first(columns_.size()));
  }
}

// The source gives the rows with these keys. A key is left without an answer when it isn't clear whose a row is.
// False when the source doesn't test keys.
bool KeyedRows::askAtOnce(KeyQuestion& question) {
  if (!restrictTo(question.criteria(session_))) return false;
  const std::vector<RowKey>& keys = question.keys();
  std::vector<KeyIndex::Places> found(keys.size());
  std::unordered_set<std::uint64_t> knownKeys;
  std::unordered_multimap<std::uint32_t, RowKey> unsureKeys;
  std::vector<RowKey> parts;
  if (!isComplete_ && !answerRows_) answerRows_.emplace(limits_.bytes / 4);
  readAnswer([&](std::span<const Variant> row) {
    if (!readKey(row, parts)) return;
    const RowKey key = RowKey::of(parts);
    if (isComplete_ && !knownKeys.insert(key.exact).second) return;
    const std::size_t owner = keys.size() == 1 ? 0 : question.ownerOf(parts);
    if (owner == KeyQuestion::several) unsureKeys.emplace(key.loose, key);
    if (owner >= keys.size()) return;
    if (isComplete_) index_->findSame(key, found[owner]);
    else found[owner].push_back(answerRows_->append(row));
  });
  for (std::size_t i = 0; i < keys.size(); ++i) {
    const auto [first, last] = unsureKeys.equal_range(keys[i].loose);
    if (std::any_of(first, last, [&](const auto& other) { return other.second.mayEqual(keys[i]); })) continue;
    if (isComplete_) std::ranges::sort(found[i]);  // as the source gave them
    answers_.add(keys[i], found[i]);
  }
  return true;
}

// Asks for all of the keys, then for each half of those that are alike if rows came for them, and so on, until it is
// clear whose the rows are. Halves that have no row in common are asked for together. False when the source doesn't
// test keys.
bool KeyedRows::askByHalves(const KeyQuestion& question) {
  struct Part {
    std::span<std::size_t> keys;  // their numbers
    std::vector<RowKey> rows;     // that may have them; at first one that stands for all
  };
  const std::vector<RowKey>& keys = question.keys();
  const auto looseKeyOf = [&](std::size_t number) { return keys[number].loose; };
  std::vector<std::size_t> numbers(keys.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  std::ranges::stable_sort(numbers, {}, looseKeyOf);
  std::vector<Part> parts;
  for (std::span rest(numbers); !rest.empty(); rest = rest.subspan(parts.back().keys.size())) {
    const std::uint32_t loose = looseKeyOf(rest[0]);
    const auto end = std::ranges::upper_bound(rest, loose, {}, looseKeyOf);
    parts.push_back({{rest.begin(), end}, {{.exact = loose}}});
  }

  std::vector<RowKey> key;
  KeyIndex::Places places;
  for (bool isFirst = true; !parts.empty(); isFirst = false) {
    std::size_t size = answers_.size();
    for (const Part& part : parts) size += part.rows.size() * sizeof(RowKey);
    if (size > limits_.bytes / 2) {  // many of the keys are equal, and have many rows
      mostKeysAtOnce_ = std::max<std::size_t>(keys.size() / 4, 1);
      break;
    }
    std::vector<Part> asked, others;
    std::vector<std::size_t> askedKeys;
    std::unordered_map<std::uint64_t, std::size_t> owners;  // of the rows, among the parts that are asked for
    for (Part& part : parts) {
      if (std::ranges::any_of(part.rows, [&](const RowKey& row) { return owners.contains(row.exact); })) {
        others.push_back(std::move(part));
        continue;
      }
      for (const RowKey& row : part.rows) owners.emplace(row.exact, asked.size());
      askedKeys.insert(askedKeys.end(), part.keys.begin(), part.keys.end());
      asked.push_back({part.keys, {}});
    }
    if (!restrictTo(question.criteria(session_, askedKeys))) return false;
    std::unordered_set<std::uint64_t> knownRows;
    readAnswer([&](std::span<const Variant> row) {
      if (!readKey(row, key) || !knownRows.insert(key[0].exact).second) return;
      const auto owner = owners.find(isFirst ? key[0].loose : key[0].exact);
      if (owner == owners.end()) throw QEException(E_UNEXPECTED);  // the source takes more for equal than is known here
      asked[owner->second].rows.push_back(key[0]);
    });

    parts = std::move(others);
    for (Part& part : asked) {
      if (part.keys.size() > 1 && !part.rows.empty()) {
        const std::size_t half = part.keys.size() / 2;
        parts.push_back({part.keys.first(half), part.rows});
        parts.push_back({part.keys.subspan(half), std::move(part.rows)});
        continue;
      }
      places.clear();
      for (const RowKey& row : part.rows) index_->findSame(row, places);
      std::ranges::sort(places);  // as the source gave them
      for (const std::size_t number : part.keys) answers_.add(keys[number], places);
    }
  }
  return true;
}

// ---- Looking up ----

// Whether a row has the key for the source, as far as that is known. Where it depends only on whether one column
// ignores the letter case, `unsureCase` is that column.
template <class Value>
std::optional<bool> KeyedRows::hasKey(std::span<Value> key, StoredRows::Place row, KeyColumn** unsureCase) {
  KeyColumn* onlyUnsure = nullptr;
  bool isUnsure = false;
  allStored_->read(row, similarRow_);
  for (std::size_t i = 0; i < key.size(); ++i) {
    KeyColumn& column = keyColumns_[i];
    const VARIANT& value = valueOf(key[i]);
    const Variant& other = similarRow_[column.column];
    if (keyOf(other, column).isSame(*column.keyOf(value))) continue;
    if (!RowKey::mayEqual(value, other, column.type, column.comparesByLetter)) return false;
    if (!column.comparesByLetter || !differInCaseOnly(value, other)) return std::nullopt;
    if (!column.ignoresCase) onlyUnsure = std::exchange(isUnsure, true) ? nullptr : &column;
    else if (!*column.ignoresCase) return false;
  }
  if (unsureCase) *unsureCase = onlyUnsure;
  return isUnsure ? std::nullopt : std::optional(true);
}

// False when only the source can tell which rows have the key.
template <class Value>
bool KeyedRows::findAmongAll(std::span<Value> key, const RowKey& wanted, KeyIndex::Places& places) {
  places.clear();
  if (index_->find(wanted, places)) return true;
  places.clear();
  return index_->findSimilar(wanted, places, [&](StoredRows::Place row) { return hasKey(key, row); });
}

// From the rows that the source gave for a key, and from others that are like it.
void KeyedRows::learnFrom(std::span<const KeyValue> key, const RowKey& wanted, const KeyIndex::Places& rows) {
  KeyIndex::Places ignored;
  std::size_t seen = 0;
  index_->findSimilar(wanted, ignored, [&](StoredRows::Place row) -> std::optional<bool> {
    KeyColumn* unsureCase = nullptr;
    if (++seen > keysForCases) return std::nullopt;
    if (hasKey(key, row, &unsureCase) || !unsureCase) return false;
    if (std::ranges::binary_search(rows, row)) unsureCase->ignoresCase = true;
    // A row that the source doesn't give may have been changed meanwhile.
    else if (++unsureCase->differentCases == enoughDifferentCases) unsureCase->ignoresCase = false;
    return false;
  });
}

RowsByKey KeyedRows::findRows(std::span<const KeyValue> key, const NextKeys& next) {
  const bool wasFound = std::exchange(isFound_, false);
  if (!knowsColumns(key)) return RowsByKey::Unknown;
  parts_.clear();
  for (std::size_t i = 0; i < key.size(); ++i) {
    const auto part = keyColumns_[i].keyOf(*key[i].value);
    if (!part) return RowsByKey::Unknown;
    parts_.push_back(*part);
  }
  const RowKey wanted = RowKey::of(parts_);
  next_ = next;
  isFound_ = wasFound && sourceTests_ && wanted.isSame(foundKey_);
  if (isFound_) return RowsByKey::Found;

  found_.clear();
  foundKey_ = wanted;
  for (;;) {
    if (const auto answer = answers_.find(wanted)) {
      foundIn_ = &answerStore();
      found_.assign(answer->begin(), answer->end());
      isFound_ = true;
      if (isComplete_ && comparesByLetter()) learnFrom(key, wanted, found_);
      return RowsByKey::Found;
    }
    if (isComplete_) {
      foundIn_ = &*allStored_;
      isFound_ = findAmongAll(key, wanted, found_);
      if (isFound_) return RowsByKey::Found;
      found_.clear();
      if (!sourceTests_) {
        index_->findSimilar(wanted, found_, [](StoredRows::Place) { return true; });
        isFound_ = true;
        return RowsByKey::Similar;
      }
    }
    if (!isComplete_ && fetchOn()) continue;
    if (!askSource(key, wanted, Way::Together)) return RowsByKey::Unknown;
  }
}

// ---- Rows ----

void KeyedRows::invalidate() {
  if (!isFound_) source_->invalidate();
}

Landing KeyedRows::move(RowMove move) {
  if (!isFound_) return source_->move(move);
  position_ = move == RowMove::First ? 0 : std::min(position_ + 1, found_.size());
  if (position_ == found_.size()) return Landing::NoRow;
  foundIn_->read(found_[position_], row_);
  return Landing::Row;
}

void KeyedRows::read(std::size_t column, Variant& value) {
  if (isFound_) value = row_[column];
  else source_->read(column, value);
}

const Variant* KeyedRows::keptValue(std::size_t column) {
  return isFound_ ? &row_[column] : source_->keptValue(column);
}

// The rest of those that were found, and those that the parent's next rows will find, as far as these are known.
std::size_t KeyedRows::readAhead(std::span<const std::size_t> columns, std::size_t maximum,
                                 std::vector<Variant>& values) {
  std::size_t count = 0;
  std::vector<Variant> row(columns_.size());
  const auto read = [&](StoredRows& rows, std::span<const StoredRows::Place> places) {
    for (const StoredRows::Place place : places.first(std::min(places.size(), maximum - count))) {
      rows.read(place, row);
      for (const std::size_t column : columns) values.push_back(row[column]);
      ++count;
    }
  };
  if (!isFound_) return 0;
  read(*foundIn_, std::span(found_).subspan(std::min(position_ + 1, found_.size())));
  if (!next_.rows || keyColumns_.empty()) return count;

  std::vector<Variant> keys;
  std::vector<RowKey> parts;
  KeyIndex::Places places;
  next_.rows->readAhead(next_.columns, maximum - count, keys);
  for (std::span<const Variant> rest = keys; !rest.empty() && count < maximum;
       rest = rest.subspan(keyColumns_.size())) {
    const auto key = rest.first(keyColumns_.size());
    if (!readNextKey(key, parts)) continue;
    const RowKey wanted = RowKey::of(parts);
    if (const auto answer = answers_.find(wanted)) read(answerStore(), *answer);
    else if (isComplete_ && findAmongAll(key, wanted, places)) read(*allStored_, places);
  }
  return count;
}

}  // namespace tv
