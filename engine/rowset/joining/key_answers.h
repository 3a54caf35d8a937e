/*
 * Keeps the places of all answers one after another in a single vector, of which each answer knows
 * its part, and finds answers by hash lists that number them in the order of adding.
 */
#pragma once

#include <span>
#include <vector>

#include "rowset/joining/hash_lists.h"
#include "rowset/joining/row_key.h"
#include "rowset/keeping/stored_rows.h"

namespace tv {

// For each key that a source was asked for, the places of its rows.
class KeyAnswers {
 public:
  using Places = std::span<const StoredRows::Place>;

  // Of a key added twice, find() gives the later answer, as lists begin with their newest item.
  void add(const RowKey& key, Places places) {
    lists_.add(hashOf(key));
    answers_.push_back({key.exact, places_.size(), places.size()});
    places_.insert(places_.end(), places.begin(), places.end());
  }
  // Without a value the key was never added; an empty span means it has no rows. The span points
  // into places_, so it is valid only until the next add() or clear().
  std::optional<Places> find(const RowKey& key) const {
    std::optional<Places> found;
    lists_.find(hashOf(key), [&](std::size_t number) {
      const Answer& answer = answers_[number];
      if (answer.key != key.exact) return false;
      found = Places(places_).subspan(answer.first, answer.count);
      return true;
    });
    return found;
  }
  void clear() { *this = {}; }
  std::size_t bytes() const { return answers_.size() * sizeof(Answer) + places_.size() * sizeof(StoredRows::Place); }

 private:
  struct Answer {
    std::uint64_t key;  // RowKey::exact
    std::size_t first;  // in places_
    std::size_t count;
  };
  // Folds both halves together: 0x1'0000'0003 gives 3 ^ 1 = 2.
  static std::uint32_t hashOf(const RowKey& key) { return static_cast<std::uint32_t>(key.exact ^ (key.exact >> 32)); }

  HashLists lists_;
  std::vector<Answer> answers_;
  std::vector<StoredRows::Place> places_;
};

}  // namespace tv
