#pragma once

#include <tvplatform/values.h>

#include <optional>
#include <span>
#include <vector>

#include "rowset/joining/row_key.h"
#include "rowset/surface/row_source.h"

namespace tv {

// A column whose values are a part of the key.
struct KeyColumn {
  std::size_t column;
  QEValueTypeEnum type;
  ComPtr<IQEField> field;
  // Texts that stand for dates. One at midnight may have its time or not.
  bool hasDateTexts = false;
  bool comparesByLetter = false;  // see RowSource::comparesTextsByLetter

  bool isOfItsKind(const VARIANT& value) const;
  // Gives a wanted value the type in which criteria compare it with the column. False where they do more than that, or
  // fail: then it has no key.
  bool convert(Variant& value) const;
  std::optional<RowKey> keyOf(const VARIANT& value) const {
    return hasDateTexts ? keyOfDateText(value) : RowKey::of(value, type, comparesByLetter);
  }
  std::optional<RowKey> keyOfDateText(const VARIANT& value) const;
  bool mayEqual(const VARIANT& wanted, const VARIANT& inRow) const;
  // Of a value in a row of the source, which may be of another type. Throws when it can't be converted.
  RowKey keyInRow(const Variant& value) const;
};

// A key whose rows are looked for.
struct WantedKey {
  std::vector<const VARIANT*> values;  // one for each key column, owned by the parent's rows or `converted`
  std::vector<Variant> converted;
  std::vector<RowKey> parts;  // one for each value
  RowKey whole;
};

// The columns of a child rowset, and those among them by which its rows are looked up.
class KeyColumns {
 public:
  // Whether rows can be found by the columns of this key. The first key decides which columns these are.
  bool accept(std::span<const KeyValue> key, RowSource& source);

  std::span<const std::size_t> ofRow() const { return rowColumns_; }  // the numbers of all columns
  std::span<const KeyColumn> ofKey() const { return keyColumns_; }
  bool compareByLetter() const { return !keyColumns_.empty() && keyColumns_[0].comparesByLetter; }  // all or none do

  // The key of the parent's current row, or of one that was read ahead, whose values get their columns' types. False
  // when a value is null, or can't be converted.
  bool readWanted(std::span<const KeyValue> values, WantedKey& key) const;
  bool readWanted(std::span<Variant> values, WantedKey& key) const;
  // The parts of the key in a row of the child. False when one is null: no key finds that row.
  bool readParts(std::span<const Variant> row, std::vector<RowKey>& parts) const;

 private:
  void describe(std::span<const KeyValue> key, RowSource& source);
  bool readParts(WantedKey& key) const;

  std::vector<std::size_t> rowColumns_;
  std::vector<KeyColumn> keyColumns_;
  bool areSupported_ = false;
};

}  // namespace tv
