#pragma once

#include <tvplatform/values.h>
#include <tvqe/criteria.h>

#include <limits>
#include <span>
#include <unordered_map>
#include <vector>

#include "core/session_link.h"
#include "rowset/joining/hash_lists.h"
#include "rowset/joining/key_columns.h"

namespace tv {

// Keys that a source is asked for at once.
class KeyQuestion {
 public:
  // Which keys may share a question. Similar keys (see RowKey) are kept apart, so that each row of the answer tells
  // by its own key whose it is.
  enum class Admits {
    AnyKeys,     // for a key of one column that is asked for by halves
    Dissimilar,  // no two are similar, though a row may still be similar to two of them
    FarApart,    // not even their loose hashes are equal, so that no row is similar to two
  };
  KeyQuestion(std::span<const KeyColumn> columns, Admits admits)
      : admits_(admits), columns_(columns), values_(columns.size()) {}

  // Adds a key and moves its values out, unless it is there already or isn't admitted.
  void add(std::span<Variant> values, std::span<const RowKey> parts);
  const std::vector<RowKey>& keys() const { return keys_; }
  std::size_t leftOut() const { return leftOut_; }  // the keys that weren't admitted

  // Criteria that select the rows of all keys: a list of values for each column. With several columns, rows that mix
  // the parts of different keys pass, too. The values are moved out, so this can be called only once.
  ComPtr<IQERangeInfoNode> criteria(const SessionLink& session);
  // Criteria for the keys with these numbers, where there is one column.
  ComPtr<IQERangeInfoNode> criteria(const SessionLink& session, std::span<const std::size_t> numbers) const;

  // The number of the key that a row of the answer belongs to.
  std::size_t ownerOf(std::span<const RowKey> partsOfRow) const;
  static constexpr std::size_t none = std::numeric_limits<std::size_t>::max();
  static constexpr std::size_t several = none - 1;  // the row is similar to more than one key

 private:
  // The distinct values of one column.
  struct Values {
    std::vector<Variant> values;
    std::vector<RowKey> keys;
    HashLists byHash;
    HashLists byLooseKey;

    void add(Variant value, const RowKey& key);
    // Calls `visit` with the number of each value that is the same or similar. Stops and returns true when `visit`
    // does.
    template <class Visit>
    bool findSimilar(const RowKey& key, Visit&& visit) const;
  };

  const Admits admits_;
  const std::span<const KeyColumn> columns_;
  std::vector<Values> values_;  // of each column
  std::vector<RowKey> keys_;
  std::size_t leftOut_ = 0;
  std::unordered_map<std::uint64_t, std::size_t> numbers_;  // by RowKey::exact; unused where values_[0] tells
};

}  // namespace tv
