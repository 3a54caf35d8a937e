/*
 * Finds the rows of a child rowset by key, and then hands them out as a forward-only row source.
 * findRows looks in the index of stored rows first, then in the answers kept from earlier
 * commands; failing both, it goes on fetching the whole rowset or asks the source for a batch of
 * keys. Measured times decide between these two. A hit leaves places in found_ and their store in
 * foundIn_, from which move fills row_ for read and keptValue. Without a hit, these calls go to
 * the source itself.
 */
#include "rowset/keyed_rows.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "criteria/cqe_range_info_node.h"
#include "rowset/field_value.h"

namespace tv {

namespace {

// Also the number of rows that are read between two looks at the clock in fetchOn.
constexpr std::size_t blockRows = 256;
constexpr std::size_t manyKeys = 256;  // for one command, unless their number hardly matters to the source
constexpr std::size_t mostKeys = 8192;
constexpr std::size_t mostUnsureKeys = 8 * mostKeys;  // where rows are known, but not which keys they equal
constexpr std::size_t bytesOfAnswer = 128;            // about
constexpr std::chrono::duration<double> slowLookUp(0.005);

// A single value stands for itself, several become an array of variants. The array takes over a
// copy of each, which is why the copy is detached.
Variant listOf(const std::vector<Variant>& values) {
  if (values.size() == 1) return values[0];
  SafeArray list(VT_VARIANT, values.size());
  const ArrayAccess<VARIANT> elements(list.get());
  for (std::size_t i = 0; i < values.size(); ++i) elements[i] = Variant(values[i]).detach();
  return Variant(std::move(list), VT_VARIANT);
}

// Throws for a value that can't be compared here.
void addTo(RowKey& key, const Variant& value, QEValueTypeEnum type) {
  // The value is tried as it is, and a copy converted to the column's type only when the key
  // refuses it.
  if (key.add(value, type)) return;
  Variant converted = value;
  ConvertToFieldType(converted, ValueTypeToVarType(type));
  if (!key.add(converted, type)) throw QEException(E_UNEXPECTED);
}

RowKey partOf(const Variant& value, QEValueTypeEnum type) {
  RowKey part;
  addTo(part, value, type);
  return part;
}

// Empty when the source describes its columns in another way; knowsColumns then takes look-ups by
// key as unsupported.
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
  // This closes allRows_ too, by way of stopFetching.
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

// Goes back to the state before the first look-up, with its times and batch size. foundIn_ may
// point into one of the stores that are dropped here, so isFound_ must become false with them. The
// key columns and mostKeysAtOnce_ stay as they are.
void KeyedRows::forgetRows() {
  stopFetching();
  canFetch_ = true;
  fetchTime_ = lookUpTime_ = latestLookUp_ = {};
  keysAtOnce_ = 1;
  keysAsked_ = 0;
  answers_.clear();
  answerRows_.reset();
  found_.clear();
  isFound_ = false;
}

bool KeyedRows::knowsColumns(std::span<const KeyValue> key) {
  if (fields_.empty()) {
    // The columns of the first key are those of all.
    fields_ = fieldsOf(source_->columnFields());
    // Without fields, fields_ stays empty, so that the next look-up asks the source for them
    // again.
    isSupported_ = !fields_.empty();
    if (!isSupported_) return false;
    columns_.resize(fields_.size());
    std::iota(columns_.begin(), columns_.end(), 0);
    row_.resize(fields_.size());
    for (const KeyValue& part : key) {
      const QEValueTypeEnum type = ask(fields_[part.column].get(), &IQEField::get_DataType, QEUnknownValue);
      isSupported_ = isSupported_ && RowKey::supports(type);
      keyColumns_.push_back({part.column, type});
    }
  }
  // A later look-up has to name the same columns in the same order, since its key is compared with
  // those that were made from these.
  return isSupported_ && std::ranges::equal(key, keyColumns_, {}, &KeyValue::column, &KeyColumn::column);
}

// None for a row that has a null there, and is no key's.
std::optional<RowKey> KeyedRows::keyOf(std::span<const Variant> row) const {
  RowKey key;
  for (const auto& [column, type] : keyColumns_) {
    if (VariantIsNull(row[column])) return std::nullopt;
    addTo(key, row[column], type);
  }
  return key;
}

// ---- Fetching all rows ----

// How long further look-ups are expected to take. While no end of the parent's rows is in sight, several times as many
// as there are until now are likely to follow.
KeyedRows::Seconds KeyedRows::timeForLookUps() {
  // A source that can't test criteria leaves nothing but fetching, for which there is no time
  // limit then.
  if (!sourceTests_ || keyColumns_.empty() || std::isinf(limits_.patience))
    return Seconds(std::numeric_limits<double>::infinity());
  // No look-up has been timed yet. Zero keeps fetchOn from starting, so that the source is asked
  // first.
  if (lookUpTime_ == Clock::duration::zero()) return Seconds(0);
  std::vector<Variant> noValues;
  // With a latest look-up of 2 ms, up to 1024 rows are counted ahead. If there are that many, no
  // end is in sight, and at least 4 * 1024 = 4096 are assumed. At 256 keys for each command this
  // makes 4096 / 256 + 1 = 17 commands, or 34 ms times the patience. If there are just 100 rows
  // ahead, one command is expected.
  const std::size_t many = Seconds(latestLookUp_) < slowLookUp ? 4 * manyKeys : mostKeys;
  const std::size_t rowsAhead = next_.rows ? next_.rows->readAhead({}, many, noValues) : 0;
  const std::size_t rows = rowsAhead < many ? rowsAhead : 4 * std::max(rowsAhead, keysAsked_);
  const auto commands = static_cast<double>(rows / std::max(keysAtOnce_, manyKeys) + 1);
  // A quarter of the time that look-ups have taken so far is the least, even when few rows are
  // ahead.
  return limits_.patience * std::max<Seconds>(Seconds(latestLookUp_) * commands, Seconds(lookUpTime_) / 4);
}

// Goes on where it stopped, unless look-ups are likely to be done before. True when all rows are there.
bool KeyedRows::fetchOn() {
  constexpr Seconds leastTime(0.01);
  if (!canFetch_) return false;
  const auto start = Clock::now();
  // fetchTime_ sums up the earlier rounds. With 50 ms for look-ups and 30 ms already spent on
  // fetching, 20 ms are left for this round; below 10 ms none is started. The clock is read
  // between blocks, so a slow block may exceed the limit.
  const Seconds timeLeft = timeForLookUps() - fetchTime_;
  if (timeLeft < leastTime) return false;
  try {
    // After a round that ran out of time isFetching_ is still set, and the next block follows the
    // last one.
    if (!isFetching_) startFetching();
    while (isFetching_ && Clock::now() - start < timeLeft) fetchBlock();
  } catch (...) {
    // Perhaps because of a row that nobody looks up. Whoever does gets the failure.
    stopFetching();
    // Bars further attempts until forgetRows is called.
    canFetch_ = false;
  }
  fetchTime_ += Clock::now() - start;
  return isComplete_;
}

void KeyedRows::startFetching() {
  // The rows get half of the memory and their index a quarter. The rows of answers get another
  // quarter in keepAnswers.
  allStored_.emplace(limits_.bytes / 2);
  index_.emplace(limits_.bytes / 4);
  allRows_->restrictTo({.hasParent = true});
  const Landing landing = allRows_->move(RowMove::First);
  // Fetching can't wait for a source. fetchOn catches this and gives up fetching.
  if (landing == Landing::Pending) throw QEException(E_UNEXPECTED);
  isFetching_ = landing != Landing::NoRow;
  isComplete_ = !isFetching_;
  if (!isFetching_) return;
  // The move has already landed on the first row, so its values are read one by one, and readRows
  // goes on behind it. The first block can therefore have 257 rows.
  block_.clear();
  for (const std::size_t column : columns_) allRows_->read(column, block_.emplace_back());
}

void KeyedRows::fetchBlock() {
  const bool isAtEnd = allRows_->readRows(columns_, blockRows, block_) < blockRows;
  for (std::span<const Variant> rest = block_; !rest.empty(); rest = rest.subspan(columns_.size())) {
    const auto row = rest.first(columns_.size());
    const StoredRows::Place place = allStored_->append(row);
    // A row with a null in its key is stored but gets no entry in the index.
    if (const auto key = keyOf(row)) index_->add(*key, place);
  }
  block_.clear();
  if (!isAtEnd) return;
  // The index has to be built after the last row was added and before isComplete_ lets findRows
  // use it.
  index_->build();
  isFetching_ = false;
  isComplete_ = true;
}

void KeyedRows::stopFetching() {
  isFetching_ = isComplete_ = false;
  index_.reset();
  allStored_.reset();
  // Clearing the vector would keep its memory; the swap releases it.
  std::vector<Variant>().swap(block_);
  try {
    allRows_->close();
  } catch (const std::exception&) {
    // Nobody waits for its rows any more.
  }
}

// ---- Asking the source ----

bool KeyedRows::isKnown(const RowKey& key) {
  // An empty answer counts as well: the source has said that there are no such rows. A key for
  // which the index isn't sure remains unknown, and the source is asked.
  if (answers_.contains(key.exact)) return true;
  KeyIndex::Places ignored;
  return isComplete_ && index_->find(key, ignored);
}

// False for a key that can't be asked for beside those that are there.
bool KeyedRows::add(Question& question, std::vector<Variant> values, const RowKey& key) const {
  // Two keys that the source could take for equal must not share a command, since a row could then
  // belong to either. This keeps out duplicates too.
  const auto isSimilar = [&](const RowKey& other) { return other.isSame(key) || other.mayEqual(key); };
  const auto [first, last] = question.byLooseKey.equal_range(key.loose);
  if (std::any_of(first, last, [&](const auto& known) { return isSimilar(question.keys[known.second]); })) return false;
  RowKey converted;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const QEValueTypeEnum type = keyColumns_[i].type;
    values[i] = ConvertRangeValue(type, std::move(values[i]));
    if (!converted.add(values[i], type)) return false;
  }
  // If the conversion has changed the value, the command would look for another one. Up to here
  // nothing was added, so a refused key leaves the question as it was.
  if (!converted.isSame(key)) return false;  // the field can't hold it
  question.byLooseKey.emplace(key.loose, question.keys.size());
  question.keys.push_back(key);
  // The values stay in step with the keys, one for each key even if it repeats, because
  // isOnlyKeyOf finds them by the key's number. The parts hold the different ones of each column.
  // A part must be made before its value is moved away.
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (values.size() > 1) {
      const RowKey part = partOf(values[i], keyColumns_[i].type);
      const auto [begin, end] = question.parts[i].equal_range(part.loose);
      if (std::none_of(begin, end, [&](const auto& known) { return known.second.isSame(part); }))
        question.parts[i].emplace(part.loose, part);
    }
    question.values[i].push_back(std::move(values[i]));
  }
  return true;
}

// Whether a row that the source let pass must be that of the key: no other value could stand for one of its parts.
bool KeyedRows::isOnlyKeyOf(const Question& question, std::size_t key, std::span<const Variant> row) const {
  // With one column, the row passed because of the very value that the key consists of.
  if (keyColumns_.size() == 1) return true;
  for (std::size_t i = 0; i < keyColumns_.size(); ++i) {
    const auto [column, type] = keyColumns_[i];
    const RowKey part = partOf(row[column], type), own = partOf(question.values[i][key], type);
    const auto [first, last] = question.parts[i].equal_range(part.loose);
    if (std::any_of(first, last,
                    [&](const auto& known) { return known.second.mayEqual(part) && !known.second.isSame(own); }))
      return false;
  }
  return true;
}

void KeyedRows::addNextKeys(Question& question) {
  std::vector<Variant> values;
  const std::size_t width = keyColumns_.size();
  // The key that is looked up is already in the question. With keysAtOnce_ at 4, three more are
  // read ahead.
  const std::size_t wanted = keysAtOnce_ - question.keys.size();
  next_.rows->readAhead(next_.columns, wanted, values);
  for (auto value = values.begin(); value != values.end(); value += static_cast<std::ptrdiff_t>(width)) {
    std::vector<Variant> parts(std::make_move_iterator(value),
                               std::make_move_iterator(value + static_cast<std::ptrdiff_t>(width)));
    RowKey key;
    bool isKey = true;
    // Rows of the parent with a null or an unsuitable value in the key are passed over. So are
    // keys that add refuses; they are looked up when their turn comes.
    for (std::size_t i = 0; i < width && isKey; ++i)
      isKey = !VariantIsNull(parts[i]) && key.add(parts[i], keyColumns_[i].type);
    try {
      if (isKey && !isKnown(key)) add(question, std::move(parts), key);
    } catch (const std::exception&) {
      // When its turn comes, it is looked up alone.
    }
  }
}

// With several columns these let rows pass that have the parts of different keys.
ComPtr<IQERangeInfoNode> KeyedRows::criteriaFor(const Question& question) const {
  ComPtr<IQERangeInfoNode> criteria;
  // Each column gets a condition with its list of values, and these are joined by AND. For the
  // keys (1, 2) and (3, 4) a row with (1, 4) passes as well, and keepAnswers has to sort it out.
  for (std::size_t i = 0; i < keyColumns_.size(); ++i) {
    const auto node = make<CQERangeInfoNode>(session_);
    ThrowIfFailed(node->put_Field(fields_[keyColumns_[i].column].get()));
    ThrowIfFailed(node->put_Operator(QESelectIfEqual));
    ThrowIfFailed(node->put_Value(listOf(question.values[i])));
    if (criteria) ThrowIfFailed(criteria->AppendANDedCriteria(node.get()));
    else criteria = node;
  }
  return criteria;
}

// Adds what the source says of the key, and perhaps of the next ones, to the answers. False when it can't be asked so.
bool KeyedRows::askSource(std::span<const KeyValue> key, const RowKey& wanted, bool alone) {
  // Answers hold places in answerRows_, so both have to go together. With a limit of 128 MiB this
  // happens after 262,144 answers.
  if (answers_.size() > limits_.bytes / 4 / bytesOfAnswer) {
    answers_.clear();
    answerRows_.reset();
  }
  // There is no index that would find the keys of a few rows sooner.
  if (isComplete_ && mostKeysAtOnce_ == mostKeys) keysAtOnce_ = mostKeysAtOnce_ = mostUnsureKeys;
  Question question;
  question.values.resize(keyColumns_.size());
  question.parts.resize(keyColumns_.size());
  const auto start = Clock::now();
  try {
    std::vector<Variant> values;
    for (const KeyValue& part : key) values.emplace_back(*part.value);
    if (!add(question, std::move(values), wanted)) return false;
    if (!alone && keysAtOnce_ > 1 && next_.rows) addNextKeys(question);
    source_->invalidate();
    sourceTests_ = source_->restrictTo({.hasParent = true, .criteria = criteriaFor(question)});
    // Returning true sends findRows round again, where the time for fetching is now unlimited. If
    // fetching has failed before, false ends its loop.
    if (!sourceTests_) return canFetch_;
    keepAnswers(question);
    source_->invalidate();
  } catch (const std::exception&) {
    source_->invalidate();
    if (question.keys.size() <= 1) return false;  // whoever looks it up gets the failure
    // A failed batch may have been too large. A quarter of its size is the limit from now on:
    // after 8192 keys, 2048.
    mostKeysAtOnce_ = keysAtOnce_ = std::max<std::size_t>(keysAtOnce_ / 4, 1);
  }
  const auto time = Clock::now() - start;
  lookUpTime_ += time;
  keysAsked_ += question.keys.size();
  // Batches grow from 1 to 4, 16, 64 and 256 keys in any case, and beyond that while a command
  // takes less than twice as long as the one before. The comparison needs the old latestLookUp_,
  // so it comes before the assignment.
  const bool isCheap = keysAtOnce_ < manyKeys || time < 2 * latestLookUp_;
  latestLookUp_ = time;
  if (!alone && isCheap) keysAtOnce_ = std::min(4 * keysAtOnce_, mostKeysAtOnce_);
  // The key has no answer if the batch failed or a row left it unsure. It is then asked for once
  // more without others, which can't leave it unsure.
  return answers_.contains(wanted.exact) || (!alone && askSource(key, wanted, true));
}

void KeyedRows::keepAnswers(const Question& question) {
  if (!answerRows_) answerRows_.emplace(limits_.bytes / 4);
  std::vector<KeyIndex::Places> found(question.keys.size());
  std::vector<bool> isUnsure(question.keys.size());
  const auto keep = [&](std::span<const Variant> row) {
    const StoredRows::Place place = answerRows_->append(row);
    // With a single key, each row that passes is taken as its own without comparing.
    if (question.keys.size() == 1) return found[0].push_back(place);
    const auto key = keyOf(row);
    if (!key) return;
    std::vector<std::size_t> owners;
    const auto [first, last] = question.byLooseKey.equal_range(key->loose);
    for (auto known = first; known != last; ++known)
      if (question.keys[known->second].mayEqual(*key)) owners.push_back(known->second);
    // The source takes more for equal than is known here.
    if (owners.empty() && keyColumns_.size() == 1) throw QEException(E_UNEXPECTED);
    // A row that may belong to several keys, or to one but not for certain, makes them unsure.
    // They get no answer from this command and are asked for again.
    if (owners.size() == 1 && (question.keys[owners[0]].isSame(*key) || isOnlyKeyOf(question, owners[0], row)))
      found[owners[0]].push_back(place);
    else
      for (const std::size_t owner : owners) isUnsure[owner] = true;
  };

  const Landing landing = source_->move(RowMove::First);
  if (landing == Landing::Pending) throw QEException(E_UNEXPECTED);
  if (landing != Landing::NoRow) {
    std::vector<Variant> rows;
    for (const std::size_t column : columns_) source_->read(column, rows.emplace_back());
    for (bool isAtEnd = false; !isAtEnd; rows.clear()) {
      isAtEnd = source_->readRows(columns_, blockRows, rows) < blockRows;
      for (std::span<const Variant> rest = rows; !rest.empty(); rest = rest.subspan(columns_.size()))
        keep(rest.first(columns_.size()));
    }
  }
  // Keys without rows get an empty answer, so they aren't asked for again. Nothing is entered
  // before the last row was read, so a failure on the way leaves no partial answers.
  for (std::size_t i = 0; i < found.size(); ++i)
    if (!isUnsure[i]) answers_[question.keys[i].exact] = std::move(found[i]);
}

// ---- Looking up ----

RowsByKey KeyedRows::findRows(std::span<const KeyValue> key, const NextKeys& next) {
  const bool wasFound = std::exchange(isFound_, false);
  if (!knowsColumns(key)) return RowsByKey::Unknown;
  RowKey wanted;
  for (std::size_t i = 0; i < key.size(); ++i)
    if (!wanted.add(*key[i].value, keyColumns_[i].type)) return RowsByKey::Unknown;
  next_ = next;
  // The same key twice in a row keeps its rows, and a move to the first starts over. Similar rows
  // are excluded by sourceTests_, for they would be reported as found here.
  isFound_ = wasFound && sourceTests_ && wanted.isSame(foundKey_);
  if (isFound_) return RowsByKey::Found;

  found_.clear();
  foundKey_ = wanted;
  // A round either returns or changes what the next one finds: all rows are stored, the key has an
  // answer, or the source turns out not to test criteria.
  for (;;) {
    if (isComplete_) {
      foundIn_ = &*allStored_;
      isFound_ = index_->find(wanted, found_);
      if (isFound_) return RowsByKey::Found;
      // The index may have appended rows although it isn't sure that these are all.
      found_.clear();
      if (!sourceTests_) {
        index_->findSimilar(wanted, found_);
        isFound_ = true;
        return RowsByKey::Similar;
      }
    }
    const auto answer = answers_.find(wanted.exact);
    if (answer != answers_.end()) {
      foundIn_ = &*answerRows_;
      // The places are copied, but they are good for answerRows_ alone, so foundIn_ has to be set
      // along with them.
      found_ = answer->second;
      isFound_ = true;
      return RowsByKey::Found;
    }
    if (!isComplete_ && fetchOn()) continue;
    if (!askSource(key, wanted, false)) return RowsByKey::Unknown;
  }
}

// ---- Rows ----

void KeyedRows::invalidate() {
  if (!isFound_) source_->invalidate();
}

Landing KeyedRows::move(RowMove move) {
  if (!isFound_) return source_->move(move);
  // Whatever isn't a move to the first row goes one forward. Behind the last row the position
  // stays at found_.size(), however often this is called.
  position_ = move == RowMove::First ? 0 : std::min(position_ + 1, found_.size());
  if (position_ == found_.size()) return Landing::NoRow;
  foundIn_->read(found_[position_], row_);
  return Landing::Row;
}

void KeyedRows::read(std::size_t column, Variant& value) {
  if (isFound_) value = row_[column];
  else source_->read(column, value);
}

// For found rows the pointer leads into row_, which the next move overwrites.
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
  // The current row is left out. At the end the offset is held at the size, since a larger one
  // isn't allowed for a span.
  read(*foundIn_, std::span(found_).subspan(std::min(position_ + 1, found_.size())));
  if (!next_.rows || keyColumns_.empty()) return count;

  std::vector<Variant> keys;
  const std::size_t width = keyColumns_.size();
  // One parent row is requested for each row still wanted: with a maximum of 10 and 3 rows left
  // here, 7. Some may find no rows and others several, so the loop also stops at the maximum.
  const std::size_t keyCount = next_.rows->readAhead(next_.columns, maximum - count, keys);
  for (std::size_t i = 0; i < keyCount && count < maximum; ++i) {
    RowKey key;
    bool isKey = true;
    for (std::size_t j = 0; j < width && isKey; ++j)
      isKey = !VariantIsNull(keys[i * width + j]) && key.add(keys[i * width + j], keyColumns_[j].type);
    if (!isKey) continue;
    KeyIndex::Places places;
    // Keys whose rows aren't known yet are passed over; the source isn't asked here.
    if (const auto answer = answers_.find(key.exact); answer != answers_.end()) read(*answerRows_, answer->second);
    else if (isComplete_ && index_->find(key, places)) read(*allStored_, places);
  }
  return count;
}

}  // namespace tv
