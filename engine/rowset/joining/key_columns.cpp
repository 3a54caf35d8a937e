#include "rowset/joining/key_columns.h"

#include <algorithm>
#include <numeric>

#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/values.h"
#include "rowset/surface/field_value.h"

namespace tv {

bool KeyColumn::isOfItsKind(const VARIANT& value) const {
  if (value.vt == ValueTypeToVarType(type)) return true;
  const auto key = keyOf(value);
  return key && key->folded != 0;  // a whole number, which is the same in all types of numbers
}

void KeyColumn::convert(Variant& value) const {
  const bool isDateAsText = value.vt == VT_DATE && isText(type);  // which may be written in several ways
  if (isOfItsKind(value) || type == QEBooleanValue || isDateAsText) return;
  value = ConvertComparedValue(type, std::move(value));
}

RowKey KeyColumn::keyInRow(const Variant& value) const {
  if (const auto key = keyOf(value)) return *key;
  Variant converted = value;
  ConvertToFieldType(converted, ValueTypeToVarType(type));
  if (const auto key = keyOf(converted)) return *key;
  throw QEException(E_UNEXPECTED);
}

bool KeyColumns::accept(std::span<const KeyValue> key, RowSource& source) {
  if (rowColumns_.empty()) describe(key, source);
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
    keyColumns_.push_back({part.column, ask(field.get(), &IQEField::get_DataType, QEUnknownValue), field});
  }
  areSupported_ = std::ranges::all_of(keyColumns_, RowKey::supports, &KeyColumn::type);
  if (std::ranges::none_of(keyColumns_, [](const KeyColumn& column) { return isText(column.type); })) return;
  const bool comparesByLetter = source.comparesTextsByLetter();
  for (KeyColumn& column : keyColumns_) column.comparesByLetter = comparesByLetter;
}

bool KeyColumns::readWanted(std::span<const KeyValue> values, WantedKey& key) const {
  const auto isOfItsKind = [](const KeyColumn& column, const VARIANT* value) { return column.isOfItsKind(*value); };
  if (!std::ranges::equal(keyColumns_, values, isOfItsKind, {}, &KeyValue::value)) {
    key.converted.clear();
    for (const KeyValue& value : values) key.converted.emplace_back(*value.value);
    return readWanted(key.converted, key);
  }
  key.values.resize(values.size());
  std::ranges::transform(values, key.values.begin(), &KeyValue::value);
  return readParts(key);
}

bool KeyColumns::readWanted(std::span<Variant> values, WantedKey& key) const {
  if (std::ranges::any_of(values, VariantIsNull)) return false;
  try {
    for (std::size_t i = 0; i < values.size(); ++i) keyColumns_[i].convert(values[i]);
  } catch (const ResultError&) {
    return false;
  }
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
    parts.push_back(column.keyInRow(row[column.column]));
  }
  return true;
}

}  // namespace tv
