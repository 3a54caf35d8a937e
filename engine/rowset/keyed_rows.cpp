#include "rowset/keyed_rows.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "core/driver_values.h"
#include "core/getters.h"
#include "core/numbers.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/values.h"
#include "rowset/field_value.h"

namespace tv {

namespace {

constexpr std::size_t blockRows = 256;
constexpr double exactNumbers = 1e15;  // numbers count to their 15th digit

std::optional<std::int64_t> wholeNumber(double number) {
  if (!(std::abs(number) < exactNumbers) || number != std::trunc(number)) return std::nullopt;
  return static_cast<std::int64_t>(number);
}

// Nothing for a value that is no whole number, or a large one. A column of 64-bit integers has all their digits.
std::optional<std::int64_t> wholeNumber(const VARIANT& value, QEValueTypeEnum type) {
  switch (value.vt) {
    case VT_I4:
      return value.lVal;
    case VT_R8:
      return wholeNumber(value.dblVal);
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
    case VT_UI4:
      return wholeNumber(VariantGetDouble(value));
    case VT_CY:
      if (value.cyVal.int64 % 10'000 != 0) return std::nullopt;
      return wholeNumber(static_cast<double>(value.cyVal.int64 / 10'000));
    case VT_DECIMAL: {
      DECIMAL decimal = getDecimal(value);
      if (decimal.Hi32 != 0) return std::nullopt;
      for (; decimal.scale > 0 && decimal.Lo64 % 10 == 0; --decimal.scale) decimal.Lo64 /= 10;
      const bool isExact = type == QEInt64sValue || type == QEInt64uValue;
      const auto end = isExact ? std::uint64_t{1} << 63 : static_cast<std::uint64_t>(exactNumbers);
      if (decimal.scale > 0 || decimal.Lo64 >= end) return std::nullopt;
      const auto magnitude = static_cast<std::int64_t>(decimal.Lo64);
      return decimal.sign ? -magnitude : magnitude;
    }
    default:
      return std::nullopt;
  }
}

std::optional<std::int64_t> wholeDay(const VARIANT& value) {
  return value.vt == VT_DATE ? wholeNumber(value.dblVal) : std::nullopt;
}

// A single number stays as it is, so that numbers that follow each other, as keys do, are found side by side.
std::uint64_t mix(std::uint64_t hash, std::uint64_t part) { return hash * 0x9E3779B97F4A7C15 + part; }

std::uint64_t hashOfText(const VARIANT& value, std::u16string& key) {
  makeTextKey(trimRight(view(value.bstrVal)), true, key);
  return std::hash<std::u16string_view>()(key);
}

std::size_t contentSize(const VARIANT& value) {
  constexpr std::size_t overhead = 24;
  if (value.vt == VT_BSTR) return view(value.bstrVal).size() * sizeof(char16_t) + overhead;
  if (!VariantIsArray(value)) return 0;
  return static_cast<std::size_t>(std::max(SafeArrayGetElementCount(VariantGetArray(value)), 0)) + 2 * overhead;
}

std::vector<QEValueTypeEnum> typesOf(const ColumnFields& columns) {
  std::vector<QEValueTypeEnum> types;
  if (const auto* fields = std::get_if<std::vector<ComPtr<IQEField>>>(&columns))
    for (const auto& field : *fields) types.push_back(ask(field.get(), &IQEField::get_DataType, QEUnknownValue));
  else
    for (const auto& field : std::get<std::vector<FieldDescription>>(columns)) types.push_back(field.type);
  return types;
}

}  // namespace

KeyedRows::KeyedRows(std::unique_ptr<RowSource> source, KeyedRowsLimits limits)
    : source_(std::move(source)), limits_(limits), rowsOfAttempt_(limits.rows) {}

void KeyedRows::close() {
  forgetRows();
  source_->close();
}

void KeyedRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  usesBuffers_ = !buffers.empty();
  if (usesBuffers_) forgetRows();
  source_->useClientBuffers(std::move(buffers));
}

void KeyedRows::forgetRows() {
  isComplete_ = isFound_ = false;
  truncate(0);
  lists_.clear();
  answers_.clear();
  asked_.clear();
  contentBytes_ = 0;
}

// ---- Fetching ----

// The columns of the first key are those of all.
bool KeyedRows::knowsKey(std::span<const KeyValue> key) {
  if (columns_.empty()) {
    const std::vector<QEValueTypeEnum> types = typesOf(source_->columnFields());
    columns_.resize(types.size());
    std::ranges::transform(types, std::back_inserter(types_), ValueTypeToVarType);
    std::iota(columns_.begin(), columns_.end(), 0);
    for (const KeyValue& part : key) {
      const QEValueTypeEnum type = types[part.column];
      isKeySupported_ = isKeySupported_ && (type == QEStringValue || type == QEDateValue || isNumber(type));
      keyColumns_.push_back({part.column, type});
    }
  }
  return isKeySupported_ && std::ranges::equal(key, keyColumns_, {}, &KeyValue::column, &KeyColumn::column);
}

bool KeyedRows::fetchAll() {
  const auto start = std::chrono::steady_clock::now();
  truncate(0);
  source_->invalidate();
  try {
    source_->restrictTo({.hasParent = true, .criteria = nullptr, .maximumRows = rowsOfAttempt_ + 1});
    isComplete_ = append(rowsOfAttempt_, true);
    if (isComplete_) buildIndex();
  } catch (...) {
    // Perhaps because of a row that nobody looks up. Whoever does gets the failure.
    isKeySupported_ = false;
  }
  source_->invalidate();
  lookUpTime_ = attemptTime_ = {};
  if (isComplete_) return true;
  forgetRows();
  attemptTime_ = std::chrono::steady_clock::now() - start;
  if (rowsOfAttempt_ < none / 8) rowsOfAttempt_ *= 4;
  return false;
}

// All rows that the source gives now. False when they are too many.
bool KeyedRows::append(std::size_t maximum, bool withKeys) {
  truncate(rowCount());  // an earlier call may have failed in the middle
  const std::size_t width = columns_.size();
  const std::size_t firstValue = values_.size();
  const Landing landing = source_->move(RowMove::First);
  if (landing == Landing::NoRow) return true;
  if (landing == Landing::Pending) throw QEException(E_UNEXPECTED);
  for (const std::size_t column : columns_) source_->read(column, values_.emplace_back());
  std::size_t measured = firstValue;
  for (bool isAtEnd = false; !isAtEnd;) {
    isAtEnd = source_->readRows(columns_, blockRows, values_) < blockRows;
    for (; measured < values_.size(); ++measured) contentBytes_ += contentSize(values_[measured]);
    if (withKeys && !addKeys()) return false;
    if ((values_.size() - firstValue) / width > maximum) return false;
    if (isFull()) return false;
  }
  next_.resize(values_.size() / width, none);
  hashes_.resize(next_.size());
  return true;
}

void KeyedRows::truncate(RowNumber count) {
  next_.resize(count);
  hashes_.resize(count);
  const std::size_t valueCount = count * columns_.size();
  for (std::size_t i = valueCount; i < values_.size(); ++i)
    contentBytes_ -= std::min(contentBytes_, contentSize(values_[i]));
  values_.resize(valueCount);
  if (count == 0) std::vector<Variant>().swap(values_);
}

// Of the latest rows, as long as these are in the processor's cache. False for a value that can't be compared here.
bool KeyedRows::addKeys() {
  for (RowNumber row = rowCount(); row < values_.size() / columns_.size(); ++row) {
    const auto isMissing = [&](const KeyColumn& key) { return VariantIsNull(value(row, key.column)); };
    const bool hasKey = std::ranges::none_of(keyColumns_, isMissing);
    const auto hash = hasKey ? hashOf(row) : 0;
    if (!hash) return isKeySupported_ = false;
    hashes_.push_back(*hash);
    next_.push_back(hasKey ? none : withoutKey);
  }
  return true;
}

void KeyedRows::buildIndex() {
  lists_.assign(std::bit_ceil(std::size_t{rowCount()} + 1), none);
  for (RowNumber row = rowCount(); row-- > 0;)
    next_[row] = next_[row] == withoutKey ? none : std::exchange(listOf(hashes_[row]), row);
}

// ---- Keys: what may be equal has the same hash ----

std::optional<std::uint64_t> KeyedRows::hashOf(RowNumber row) {
  std::uint64_t hash = 0;
  for (const KeyColumn& key : keyColumns_) {
    const Variant* seen = &value(row, key.column);  // by the rowset, which tests what it converted
    Variant converted;
    if (seen->vt != types_[key.column]) {
      converted = *seen;
      ConvertToFieldType(converted, types_[key.column]);
      seen = &converted;
    }
    if (key.type == QEStringValue) {
      if (seen->vt != VT_BSTR) return std::nullopt;
      hash = mix(hash, hashOfText(*seen, textKey_));
      continue;
    }
    auto number = key.type == QEDateValue ? wholeDay(*seen) : wholeNumber(*seen, key.type);
    if (!number) {
      if (key.type == QEDateValue || seen->vt == VT_BSTR) return std::nullopt;
      // Only a whole number is looked up here. This one may count as such.
      number = wholeNumber(RoundDoubleToFifteenDigits(VariantGetDouble(*seen)));
    }
    hash = mix(hash, static_cast<std::uint64_t>(number.value_or(0)));
  }
  return hash;
}

std::optional<std::uint64_t> KeyedRows::hashOf(std::span<const KeyValue> key) {
  std::uint64_t hash = 0;
  for (std::size_t i = 0; i < key.size(); ++i) {
    const VARIANT& value = *key[i].value;
    if (keyColumns_[i].type == QEStringValue) {
      if (value.vt != VT_BSTR) return std::nullopt;
      hash = mix(hash, hashOfText(value, textKey_));
      continue;
    }
    const auto number = keyColumns_[i].type == QEDateValue ? wholeDay(value) : wholeNumber(value, keyColumns_[i].type);
    if (!number) return std::nullopt;
    hash = mix(hash, static_cast<std::uint64_t>(*number));
  }
  return hash;
}

bool KeyedRows::hasKey(RowNumber row, std::span<const KeyValue> key) const {
  for (std::size_t i = 0; i < key.size(); ++i) {
    const Variant& own = value(row, key[i].column);
    const VARIANT& wanted = *key[i].value;
    const QEValueTypeEnum type = keyColumns_[i].type;
    if (type == QEStringValue) {
      if (own.vt != VT_BSTR || view(own.bstrVal) != view(wanted.bstrVal)) return false;
    } else {
      const auto number = type == QEDateValue ? wholeDay(own) : wholeNumber(own, type);
      if (!number || number != (type == QEDateValue ? wholeDay(wanted) : wholeNumber(wanted, type))) return false;
    }
  }
  return true;
}

// The row itself or the next one in its list, with the hash that is looked up.
KeyedRows::RowNumber KeyedRows::sameKey(RowNumber row) const {
  while (row != none && hashes_[row] != hash_) row = next_[row];
  return row;
}

// ---- Looking up ----

bool KeyedRows::findRows(std::span<const KeyValue> key, std::size_t more) {
  isFound_ = false;
  asked_.clear();
  if (!knowsKey(key)) return false;
  if (!isComplete_) ++lookUps_;
  if (!isComplete_ && !(isWorthFetching(more) && fetchAll())) return false;
  const auto hash = hashOf(key);
  if (!hash) return false;
  hash_ = *hash;
  start_ = sameKey(listOf(hash_));
  isFound_ = true;
  for (RowNumber row = start_; isFound_ && row != none; row = sameKey(next_[row])) isFound_ = hasKey(row, key);
  if (isFound_) return true;
  if (isFull()) return false;
  for (const KeyValue& part : key) {
    const auto text = VariantToString(*part.value);
    asked_ += fromUtf8(std::to_string(text.size()) + ':') + text;
  }
  return false;
}

bool KeyedRows::restrictTo(const ParentLink& link) {
  const auto answer = asked_.empty() ? answers_.end() : answers_.find(asked_);
  if (answer == answers_.end()) return sourceTests_ = source_->restrictTo(link);
  start_ = answer->second;
  isFound_ = true;
  return sourceTests_;
}

// Reads the answer to what was asked.
void KeyedRows::keepAnswer() {
  const RowNumber start = rowCount();
  const bool fits = append(limits_.rows, false);
  source_->invalidate();
  if (!fits) {
    truncate(start);
    asked_.clear();
    return;
  }
  for (RowNumber row = start; row < rowCount(); ++row) {
    hashes_[row] = hash_;
    next_[row] = row + 1 < rowCount() ? row + 1 : none;
  }
  contentBytes_ += asked_.size() * sizeof(char16_t) + sizeof(*answers_.begin()) + 2 * sizeof(void*);
  start_ = answers_[std::exchange(asked_, {})] = start < rowCount() ? start : none;
  isFound_ = true;
}

// ---- Rows ----

void KeyedRows::invalidate() {
  if (!isFound_) source_->invalidate();
}

Landing KeyedRows::move(RowMove move) {
  if (!isFound_ && !asked_.empty() && move == RowMove::First) keepAnswer();
  if (!isFound_) {
    const auto start = std::chrono::steady_clock::now();
    const Landing landing = source_->move(move);
    lookUpTime_ += std::chrono::steady_clock::now() - start;
    return landing;
  }
  if (move == RowMove::First) row_ = start_;
  else if (row_ != none) row_ = sameKey(next_[row_]);
  return row_ == none ? Landing::NoRow : Landing::Row;
}

void KeyedRows::read(std::size_t column, Variant& value) {
  if (isFound_) value = this->value(row_, column);
  else source_->read(column, value);
}

const Variant* KeyedRows::keptValue(std::size_t column) {
  if (!isFound_) return source_->keptValue(column);
  return &value(row_, column);
}

}  // namespace tv
