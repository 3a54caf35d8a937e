/*
 * Turns a parent's wanted key values, and the same columns of a child's rows, into row keys that
 * can be compared. The first key given to `accept` fixes the columns and how their values are
 * read, and reading keys relies on that. Wanted values that all fit are only pointed to; otherwise
 * they are copied and converted. A row's value is converted only when it gives no key as it is.
 */
#include "rowset/joining/key_columns.h"

#include <algorithm>
#include <numeric>

#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/values.h"
#include "rowset/surface/field_value.h"

namespace tv {

namespace {

Variant withoutMidnight(const VARIANT& value) {
  if (value.vt != VT_BSTR) return Variant(value);
  std::u16string text(view(value.bstrVal));
  // For a text of blanks only, `find_last_not_of` gives npos, which plus 1 wraps to 0, so nothing
  // is cut.
  const std::size_t end = text.find_last_not_of(u' ') + 1;  // blanks there mean something to some sources
  if (std::u16string_view(text).substr(0, end).ends_with(midnightText))
    text.erase(end - midnightText.size(), midnightText.size());
  return Variant(text);
}

}  // namespace

bool KeyColumn::isOfItsKind(const VARIANT& value) const {
  if (hasDateTexts) return false;
  if (value.vt == ValueTypeToVarType(type)) return true;
  const auto key = keyOf(value);
  return key && key->folded != 0;  // a whole number, which is the same in all types of numbers
}

bool KeyColumn::convert(Variant& value) const {
  if (isOfItsKind(value)) return true;
  // Only dates are among texts that stand for dates.
  const bool isDate = value.vt == VT_DATE && value.date != 0;
  // A boolean column takes just what passed above. A text column without date texts refuses dates,
  // and one with them refuses all else; a date of 0 doesn't count as a date here.
  if (type == QEBooleanValue || (isText(type) && hasDateTexts != isDate)) return false;
  Variant number;  // many texts may be none, and exceptions are slow
  if (isNumber(type) && value.vt == VT_BSTR && FAILED(VariantChangeType(&number, &value, 0, VT_R8))) return false;
  try {
    value = ConvertComparedValue(type, std::move(value));
    return true;
  } catch (const ResultError&) {
    return false;
  }
}

std::optional<RowKey> KeyColumn::keyOfDateText(const VARIANT& value) const {
  return RowKey::of(withoutMidnight(value), type, comparesByLetter);
}

bool KeyColumn::mayEqual(const VARIANT& wanted, const VARIANT& inRow) const {
  if (hasDateTexts) return RowKey::mayEqual(wanted, withoutMidnight(inRow), type, comparesByLetter);
  return RowKey::mayEqual(wanted, inRow, type, comparesByLetter);
}

RowKey KeyColumn::keyInRow(const Variant& value) const {
  if (const auto key = keyOf(value)) return *key;
  Variant converted = value;
  ConvertToFieldType(converted, ValueTypeToVarType(type));
  if (const auto key = keyOf(converted)) return *key;
  throw QEException(E_UNEXPECTED);
}

bool KeyColumns::accept(std::span<const KeyValue> key, RowSource& source) {
  // `rowColumns_` stays empty when the source gives no fields, so the next call asks again.
  if (rowColumns_.empty()) describe(key, source);
  // The order counts too: after a first key on columns 2 and 5, one on 5 and 2 is refused, because
  // values are matched to `keyColumns_` by position.
  return areSupported_ && std::ranges::equal(key, keyColumns_, {}, &KeyValue::column, &KeyColumn::column);
}

void KeyColumns::describe(std::span<const KeyValue> key, RowSource& source) {
  const ColumnFields columns = source.columnFields();
  const auto* const fields = std::get_if<std::vector<ComPtr<IQEField>>>(&columns);
  if (!fields || fields->empty()) return;
  rowColumns_.resize(fields->size());
  std::iota(rowColumns_.begin(), rowColumns_.end(), 0);
  for (const KeyValue& part : key) {
    const ComPtr<IQEField>& field = (*fields)[part.column];
    const QEValueTypeEnum type = ask(field.get(), &IQEField::get_DataType, QEUnknownValue);
    // The first key's value decides whether a text column holds date texts. `convert` then refuses
    // later values of the other kind.
    keyColumns_.push_back({part.column, type, field, isText(type) && part.value->vt == VT_DATE});
  }
  areSupported_ = std::ranges::all_of(keyColumns_, RowKey::supports, &KeyColumn::type);
  if (std::ranges::none_of(keyColumns_, [](const KeyColumn& column) { return isText(column.type); })) return;
  const bool comparesByLetter = source.comparesTextsByLetter();
  for (KeyColumn& column : keyColumns_) column.comparesByLetter = comparesByLetter;
}

bool KeyColumns::readWanted(std::span<const KeyValue> values, WantedKey& key) const {
  const auto isOfItsKind = [](const KeyColumn& column, const VARIANT* value) { return column.isOfItsKind(*value); };
  // One misfit sends all values through `converted`, because the conversion works in place and
  // mustn't change the parent's own values.
  if (!std::ranges::equal(keyColumns_, values, isOfItsKind, {}, &KeyValue::value)) {
    key.converted.clear();
    for (const KeyValue& value : values) key.converted.emplace_back(*value.value);
    return readWanted(key.converted, key);
  }
  key.values.resize(values.size());
  std::ranges::transform(values, key.values.begin(), &KeyValue::value);
  return readParts(key);
}

// The key then points into `values`, so it can be used only while these stay where they are. After
// false, some of them may be converted already, and the key may still hold parts of an earlier
// one.
bool KeyColumns::readWanted(std::span<Variant> values, WantedKey& key) const {
  for (std::size_t i = 0; i < values.size(); ++i)
    if (VariantIsNull(values[i]) || !keyColumns_[i].convert(values[i])) return false;
  key.values.resize(values.size());
  std::ranges::transform(values, key.values.begin(), [](const VARIANT& value) { return &value; });
  return readParts(key);
}

bool KeyColumns::readParts(WantedKey& key) const {
  key.parts.clear();
  for (std::size_t i = 0; i < key.values.size(); ++i) {
    const auto part = keyColumns_[i].keyOf(*key.values[i]);
    if (!part) return false;
    key.parts.push_back(*part);
  }
  key.whole = RowKey::of(key.parts);
  return true;
}

bool KeyColumns::readParts(std::span<const Variant> row, std::vector<RowKey>& parts) const {
  parts.clear();
  for (const KeyColumn& column : keyColumns_) {
    if (VariantIsNull(row[column.column])) return false;
    // `row` holds all columns of the child, not just the key's, so values are picked by column
    // number.
    parts.push_back(column.keyInRow(row[column.column]));
  }
  return true;
}

}  // namespace tv
