/*
 * Collects rows in memory and, whenever they exceed the limit, writes them out as a sorted run.
 * The first next() sorts what is left, and then rows come either from memory or from a merge that
 * takes the least key of all runs. Equal keys keep their order because the sort is stable and the
 * runs stay in order of age.
 */
#include "rowset/keeping/row_sorter.h"

#include <algorithm>

namespace tv {

namespace {

constexpr std::size_t mostRuns = 64;
constexpr std::size_t runBuffer = std::size_t{1} << 20;

}  // namespace

void RowSorter::add(std::u16string_view key, std::span<const Variant> row) {
  // A run already holds the wanted number of rows with keys up to this one, and a later row with
  // an equal key would come behind them.
  if (end_ && key >= *end_) return;
  columnCount_ = row.size();
  if (!rows_)
    rows_ = std::make_unique<StoredRows>(2 * memoryLimit_);  // with room to spare, so that they stay in memory
  entries_.push_back({keys_.size(), key.size(), rows_->append(row)});
  keys_ += key;
  if (rows_->end() + keys_.size() * sizeof(char16_t) + entries_.size() * sizeof(Entry) > memoryLimit_) writeRun();
}

void RowSorter::sort() {
  std::ranges::stable_sort(entries_, {}, [&](const Entry& entry) { return keyOf(entry); });
}

void RowSorter::writeRun() {
  sort();
  // Rows are cut off only here, so next() may give more than the wanted number, and the caller has
  // to count.
  if (entries_.size() >= wantedRows_) {
    entries_.resize(wantedRows_);
    end_ = keyOf(entries_.back());
  }
  Run run{std::make_unique<StoredRows>(runBuffer)};
  std::vector<Variant> row(1 + columnCount_);
  for (const Entry& entry : entries_) {
    row[0] = Variant(keyOf(entry));
    rows_->read(entry.place, std::span(row).subspan(1));
    run.rows->append(row);
  }
  runs_.push_back(std::move(run));
  // The next rows_ counts its places from 0 again, so the entries have to go together with this
  // one.
  rows_.reset();
  keys_.clear();
  entries_.clear();
  if (runs_.size() == mostRuns) mergeRuns();
}

void RowSorter::Run::read() { rows->read(place, next); }

void RowSorter::Run::advance() {
  place = rows->next(place);
  if (!isAtEnd()) read();
}

// The run whose next row has the least key, the earliest one among equals. Null when all runs have ended.
RowSorter::Run* RowSorter::firstRun() {
  Run* first = nullptr;
  for (Run& run : runs_)
    if (!run.isAtEnd() && (!first || run.key() < first->key())) first = &run;
  return first;
}

void RowSorter::mergeRuns() {
  Run merged{std::make_unique<StoredRows>(runBuffer)};
  for (Run& run : runs_) {
    run.next.resize(1 + columnCount_);
    run.read();
  }
  while (Run* const run = firstRun()) {
    merged.rows->append(run->next);
    run->advance();
  }
  runs_.clear();
  // It holds the oldest rows and has to stand first, as firstRun() prefers the earlier run among
  // equals.
  runs_.push_back(std::move(merged));
}

bool RowSorter::next(std::u16string& key, std::vector<Variant>& row) {
  if (!std::exchange(isSorted_, true)) {
    // What is left in memory becomes the last run, since below the rows come from memory or from
    // runs, but not from both.
    if (!runs_.empty() && !entries_.empty()) writeRun();
    sort();
    for (Run& run : runs_) {
      run.next.resize(1 + columnCount_);
      run.read();
    }
  }
  row.resize(columnCount_);
  if (runs_.empty()) {
    if (position_ == entries_.size()) return false;
    const Entry& entry = entries_[position_++];
    key = keyOf(entry);
    rows_->read(entry.place, row);
    return true;
  }
  Run* const run = firstRun();
  if (!run) return false;
  // Copied before advance(), which overwrites the row that the run's key points into.
  key = run->key();
  std::ranges::move(run->next.begin() + 1, run->next.end(), row.begin());
  run->advance();
  return true;
}

}  // namespace tv
