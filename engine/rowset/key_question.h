#pragma once

#include <tvplatform/values.h>
#include <tvqe/criteria.h>

#include <limits>
#include <span>
#include <unordered_map>
#include <vector>

#include "core/session_link.h"
#include "rowset/hash_lists.h"
#include "rowset/row_key.h"

namespace tv {

// A column whose values are a part of the key.
struct KeyColumn {
  std::size_t column;
  QEValueTypeEnum type;
  ComPtr<IQEField> field;
  bool comparesByLetter = false;         // texts, see RowSource
  std::optional<bool> ignoresCase = {};  // of letters from A to Z, once that is known
  int differentCases = 0;                // times that it didn't seem so

  std::optional<RowKey> keyOf(const VARIANT& value) const { return RowKey::of(value, type, comparesByLetter); }
};

// Keys that a source is asked for at once. In none of their columns could it take one of their values for another, so
// that the rows that it gives tell whose they are.
class KeyQuestion {
 public:
  // A row may still come into question for several keys. Not where these are kept apart from all that are like them.
  KeyQuestion(std::span<const KeyColumn> columns, bool keepsApart)
      : keepsApart_(keepsApart), columns_(columns), values_(columns.size()) {}

  // Takes the values, of which the parts tell. False for a key that is there, or can't be beside those that are.
  bool add(std::span<Variant> values, std::span<const RowKey> parts);
  const std::vector<RowKey>& keys() const { return keys_; }

  // For the rows with these keys. With several columns they let rows pass that have the parts of different keys. To be
  // called once, for they take the values.
  ComPtr<IQERangeInfoNode> criteria(const SessionLink& session);

  // The number of the key that a row has, if it is equal to one for the source.
  std::size_t ownerOf(std::span<const RowKey> partsOfRow) const;
  static constexpr std::size_t none = std::numeric_limits<std::size_t>::max();
  static constexpr std::size_t several = none - 1;  // come into question

 private:
  // The different ones of a column.
  struct Values {
    std::vector<Variant> values;
    std::vector<RowKey> keys;
    HashLists byHash;
    HashLists byLooseKey;

    void add(Variant value, const RowKey& key);
    // Calls `visit` with the number of each that some source may take for this one, until it returns true. Whether it
    // did.
    template <class Visit>
    bool findSimilar(const RowKey& key, Visit&& visit) const;
  };

  const bool keepsApart_;
  const std::span<const KeyColumn> columns_;
  std::vector<Values> values_;  // of each column
  std::vector<RowKey> keys_;
  std::unordered_map<std::uint64_t, std::size_t> numbers_;  // of the keys, where they have several parts
};

}  // namespace tv
