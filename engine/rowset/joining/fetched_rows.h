#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "core/session_link.h"
#include "rowset/joining/key_columns.h"
#include "rowset/joining/key_index.h"
#include "rowset/keeping/stored_rows.h"

namespace tv {

// All rows of a child rowset, once they were fetched. Then they are found by their keys.
//
// Rows with exactly the wanted key are its rows, and those that no source could take for equal to it are not. Of the
// rows in between, the similar ones, only the source can tell.
class FetchedRows {
 public:
  using Places = KeyIndex::Places;

  // Where nothing else leads to the rows, the source stays open, and the failure of its query is thrown.
  FetchedRows(SessionLink session, RowSource& source, bool isOnlyWay, const KeyColumns& columns,
              std::size_t memoryLimit);

  bool isComplete() const { return state_ == State::Complete; }
  bool hasFailed() const { return state_ == State::Failed; }
  // Runs the query and fetches its rows while `goesOn` says so. Where these aren't all, they are forgotten: few sources
  // can pause while other commands run. Of more rows than `maximum` no source needs to deliver all; 0 is no limit.
  // A failure is logged, not thrown: it may be due to a row that nobody looks up.
  void fetch(std::uint32_t maximum, const std::function<bool()>& goesOn);
  // The rows can be fetched anew, also after a failure.
  void forget();

  // ---- Once the rows are complete ----

  StoredRows& rows() { return *rows_; }
  // The rows of the key. False when there are similar rows of which only the source can tell.
  bool find(const WantedKey& key, Places& places);
  // Appends the rows with exactly this key.
  void findSame(const RowKey& key, Places& places) { index_->findSame(key, places); }
  // Appends these and all similar ones.
  void findSimilar(const RowKey& key, Places& places);
  // Learns whether a column ignores the letter case, from which of the similar rows the source gave for the key.
  void learnLetterCase(const WantedKey& key, const Places& rowsOfKey);
  // The source's answers for so many keys are enough for that.
  static constexpr std::size_t keysForLetterCase = 16;

 private:
  enum class State { Missing, Complete, Failed };

  // Whether a key column ignores the case of the letters from A to Z.
  struct LetterCase {
    std::optional<bool> isIgnored;
    std::size_t timesHeeded = 0;
  };

  void prepare();
  std::optional<bool> hasKey(StoredRows::Place row, const WantedKey& key, LetterCase** decidingCase = nullptr);

  const SessionLink session_;
  RowSource& source_;
  const bool isOnlyWay_;
  const KeyColumns& columns_;
  const std::size_t memoryLimit_;
  State state_ = State::Missing;
  std::optional<StoredRows> rows_;
  std::optional<KeyIndex> index_;
  std::vector<LetterCase> letterCases_;  // one for each key column
  std::vector<Variant> similarRow_;
};

}  // namespace tv
