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
  // What may be beside a key. Unless this is anything, the source could take none of their values in a column for
  // another, so that the rows that it gives tell whose they are.
  enum class Beside {
    Anything,   // where there is one column
    Different,  // a row may still come into question for several keys
    Unlike,
  };
  KeyQuestion(std::span<const KeyColumn> columns, Beside beside)
      : beside_(beside), columns_(columns), values_(columns.size()) {}

  // Takes the values, of which the parts tell. False for a key that is there, or can't be beside those that are.
  bool add(std::span<Variant> values, std::span<const RowKey> parts);
  const std::vector<RowKey>& keys() const { return keys_; }
  std::size_t leftOut() const { return leftOut_; }  // as they are like others

  // For the rows with these keys. With several columns they let rows pass that have the parts of different keys. To be
  // called once, for they take the values.
  ComPtr<IQERangeInfoNode> criteria(const SessionLink& session);
  // For the rows with some of them, by their numbers, where there is one column.
  ComPtr<IQERangeInfoNode> criteria(const SessionLink& session, std::span<const std::size_t> numbers) const;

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

  const Beside beside_;
  const std::span<const KeyColumn> columns_;
  std::vector<Values> values_;  // of each column
  std::vector<RowKey> keys_;
  std::size_t leftOut_ = 0;
  std::unordered_map<std::uint64_t, std::size_t> numbers_;  // of the keys, unless those of their only parts tell
};

}  // namespace tv
