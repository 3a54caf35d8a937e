#pragma once

#include <tvplatform/variant.h>
#include <tvqe/value_types.h>

#include <cstdint>
#include <optional>
#include <span>

namespace tv {

// Three hashes of the values of a key, which tell without asking a source whether two keys are the same, are different
// for every source, or are similar: some source may take them for equal, as it may "a", "A" and "a ".
//
// Plain values are whole numbers, ASCII texts, and all texts of a source that compares by letter. Sources disagree less
// about these, so two of them are told apart by a finer hash.
struct RowKey {
  std::uint64_t exact = 0;   // equal for identical values only
  std::uint32_t loose = 0;   // equal for all values that any source may take for equal
  std::uint32_t folded = 1;  // the finer hash of a plain value; 0 where the value isn't plain

  bool isSame(const RowKey& other) const { return exact == other.exact; }
  // Whether the keys are the same or similar.
  bool mayEqual(const RowKey& other) const {
    return loose == other.loose && (folded == 0 || other.folded == 0 || folded == other.folded);
  }

  // Under which hash tables list the key.
  std::uint32_t hash() const { return folded ? folded : loose; }

  static bool supports(QEValueTypeEnum type);
  // The key that has these parts.
  static RowKey of(std::span<const RowKey> parts);
  // The key of one value of a column; none when the value isn't of the column's type. For `byLetter`, see
  // RowSource::comparesTextsByLetter.
  static std::optional<RowKey> of(const VARIANT& value, QEValueTypeEnum type, bool byLetter = false);
  // The same as the member, but by the hashes in full length: those of a key may be equal by chance.
  static bool mayEqual(const VARIANT& value, const VARIANT& other, QEValueTypeEnum type, bool byLetter);
};

}  // namespace tv
