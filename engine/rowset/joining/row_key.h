#pragma once

#include <tvplatform/variant.h>
#include <tvqe/value_types.h>

#include <cstdint>
#include <optional>
#include <span>

namespace tv {

// What can be said of the values of some columns without asking their source which it takes for equal.
struct RowKey {
  std::uint64_t exact = 0;   // differs for other values than these
  std::uint32_t loose = 0;   // the same for all that any source may take for equal
  std::uint32_t folded = 1;  // differs for plain values that no source takes for equal; 0 for others

  bool isSame(const RowKey& other) const { return exact == other.exact; }
  // For some source.
  bool mayEqual(const RowKey& other) const {
    return loose == other.loose && (folded == 0 || other.folded == 0 || folded == other.folded);
  }

  // Where to look for those that may be equal to a plain value: it, and all others by what is loose.
  std::uint32_t hash() const { return folded ? folded : loose; }

  static bool supports(QEValueTypeEnum type);
  // The key that has these parts.
  static RowKey of(std::span<const RowKey> parts);
  // Of a value as the source delivered it. None for one that can't be compared so. Sources that compare texts by letter
  // take fewer for equal.
  static std::optional<RowKey> of(const VARIANT& value, QEValueTypeEnum type, bool byLetter = false);
  // Whether some source may take the values for equal. The keys of others may be alike by chance.
  static bool mayEqual(const VARIANT& value, const VARIANT& other, QEValueTypeEnum type, bool byLetter);
};

}  // namespace tv
