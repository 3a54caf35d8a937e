/*
 * Keeps one bit per table number in 64-bit words, so that union, intersection, difference and
 * comparison work on whole words. The number of words is fixed at construction, and the operators
 * pair them by index, so both operands must have been made for the same table count.
 */
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace tv {

// Some of a plan's tables, by their numbers. Sets of one plan are made for the same number of tables.
class TableSet {
 public:
  // Rounds up: 64 tables take one word, 65 take two and 0 take none.
  explicit TableSet(std::size_t tableCount) : words_((tableCount + 63) / 64) {}

  // Table 70 is bit 6 of word 1. The number isn't checked and must be below the table count; the
  // shift needs the 64-bit one, as a plain int couldn't reach the upper bits.
  void add(std::size_t table) { words_[table / 64] |= std::uint64_t{1} << (table % 64); }
  bool has(std::size_t table) const { return words_[table / 64] >> (table % 64) & 1; }

  std::size_t count() const {
    std::size_t count = 0;
    for (const std::uint64_t word : words_) count += static_cast<std::size_t>(std::popcount(word));
    return count;
  }
  bool empty() const {
    return std::ranges::all_of(words_, [](std::uint64_t word) { return word == 0; });
  }
  // What is left of a word after masking is in the other set but missing here. An empty set is
  // therefore included in each set of its size, even in another empty one.
  bool includes(const TableSet& other) const {
    return std::ranges::equal(words_, other.words_, [](auto mine, auto theirs) { return (theirs & ~mine) == 0; });
  }
  bool meets(const TableSet& other) const {
    return !std::ranges::equal(words_, other.words_, [](auto mine, auto theirs) { return (theirs & mine) == 0; });
  }

  TableSet& operator|=(const TableSet& other) {
    for (std::size_t i = 0; i < words_.size(); ++i) words_[i] |= other.words_[i];
    return *this;
  }
  TableSet& operator&=(const TableSet& other) {
    for (std::size_t i = 0; i < words_.size(); ++i) words_[i] &= other.words_[i];
    return *this;
  }
  TableSet& operator-=(const TableSet& other) {
    for (std::size_t i = 0; i < words_.size(); ++i) words_[i] &= ~other.words_[i];
    return *this;
  }
  friend TableSet operator|(TableSet a, const TableSet& b) { return a |= b; }
  friend TableSet operator&(TableSet a, const TableSet& b) { return a &= b; }
  friend TableSet operator-(TableSet a, const TableSet& b) { return a -= b; }
  friend bool operator==(const TableSet&, const TableSet&) = default;

  // In the order of their numbers.
  std::vector<std::size_t> tables() const {
    std::vector<std::size_t> tables;
    for (std::size_t i = 0; i < words_.size(); ++i) {
      // Clears the lowest set bit in each round, so the loop runs once per table: 10100 in binary
      // gives 2, then 4.
      for (std::uint64_t rest = words_[i]; rest; rest &= rest - 1)
        tables.push_back(i * 64 + static_cast<std::size_t>(std::countr_zero(rest)));
    }
    return tables;
  }

 private:
  std::vector<std::uint64_t> words_;
};

}  // namespace tv
