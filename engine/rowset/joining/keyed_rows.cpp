/*
 * Finds the child rows for a parent's key and then serves them one by one. findRows goes through
 * findWanted, which takes an answer from earlier look-ups or from the fetched rows and, where
 * neither has one, fetches more or asks the source. The result is a list of places in one of two
 * stores, which foundIn_ points to; move steps through it and fills row_, from which values are
 * read. While foundIn_ is null, moves and reads go to the source instead.
 */
#include "rowset/joining/keyed_rows.h"

#include <algorithm>
#include <utility>

namespace tv {

// The members are read here, not the parameters, which have been moved from by then.
KeyedRows::KeyedRows(SessionLink session, std::unique_ptr<RowSource> source, std::unique_ptr<RowSource> allRows,
                     KeyedRowsLimits limits)
    : source_(std::move(source)),
      allRows_(std::move(allRows)),
      pace_(limits.patience),
      fetched_(session, allRows_ ? *allRows_ : *source_, !allRows_, columns_, limits.bytes),
      lookUps_(session, *source_, columns_, fetched_, pace_, limits.bytes) {}

void KeyedRows::close() {
  forgetRows();
  source_->close();
}

bool KeyedRows::cancel() {
  forgetRows();
  return source_->cancel();
}

void KeyedRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  // This has to be read before the move below hands the list over.
  usesBuffers_ = !buffers.empty();
  if (usesBuffers_) forgetRows();
  source_->useClientBuffers(std::move(buffers));
}

void KeyedRows::forgetRows() {
  fetched_.forget();
  lookUps_.restart();
  pace_.restart();
  // It points into one of the two stores whose rows were just given up.
  foundIn_ = nullptr;
}

// ---- Finding ----

RowsByKey KeyedRows::findRows(std::span<const KeyValue> key, const NextKeys& next) {
  // Cleared first, so that moves go to the source after an early return. The same key as before
  // keeps its places in found_ without a new search, but only while look-ups are exact.
  StoredRows* const formerlyFoundIn = std::exchange(foundIn_, nullptr);
  const RowKey formerKey = wanted_.whole;
  if (!columns_.accept(key, *source_) || !columns_.readWanted(key, wanted_)) return RowsByKey::Unknown;
  row_.resize(columns_.ofRow().size());
  next_ = next;
  if (!formerlyFoundIn || !wanted_.whole.isSame(formerKey) || lookUps_.restriction() != Restriction::Exact)
    return findWanted();
  foundIn_ = formerlyFoundIn;
  return RowsByKey::Found;
}

// The loop goes round again only when all rows have come, the source has answered, or look-ups have stopped working.
RowsByKey KeyedRows::findWanted() {
  for (;;) {
    if (const auto answer = lookUps_.answerFor(wanted_.whole)) {
      found_.assign(answer->begin(), answer->end());
      if (fetched_.isComplete() && columns_.compareByLetter()) fetched_.learnLetterCase(wanted_, found_);
      foundIn_ = &lookUps_.rows();
      return lookUps_.restriction() == Restriction::Exact ? RowsByKey::Found : RowsByKey::Similar;
    }
    if (!fetched_.isComplete()) {
      if (fetchAll()) continue;
    } else if (fetched_.find(wanted_, found_)) {
      foundIn_ = &fetched_.rows();
      return RowsByKey::Found;
    } else if (lookUps_.restriction() == Restriction::None) {
      found_.clear();
      fetched_.findSimilar(wanted_.whole, found_);
      foundIn_ = &fetched_.rows();
      return RowsByKey::Similar;
    }
    if (columns_.ofKey().empty()) return RowsByKey::Unknown;  // no key to ask for
    using enum KeyLookUps::Outcome;
    const auto outcome = lookUps_.lookUp(wanted_, next_);
    // Other outcomes go round to search again. Once fetching has failed, waiting for all rows
    // would be in vain, as fetchAll then returns false at once.
    if (outcome == Failed || (outcome == NeedsAllRows && fetched_.hasFailed())) return RowsByKey::Unknown;
  }
}

// Fetches all rows, if that pays. True when they have come.
bool KeyedRows::fetchAll() {
  const auto keysAhead = [this](std::size_t rows, JoinPace::Seconds time) {
    return lookUps_.keysAhead(next_, rows, time);
  };
  while (!fetched_.isComplete()) {
    if (fetched_.hasFailed()) return false;
    // When look-ups don't work there is nothing to weigh, so the fetch has no limit. Otherwise,
    // JoinPace grants some time and a number of rows for each part, and a time of zero ends the
    // fetching for now.
    const auto [time, maximumRows] = lookUps_.work() ? pace_.nextFetch(keysAhead) : unlimitedFetch;
    if (time == JoinPace::Seconds::zero()) return false;
    const JoinPace::Seconds start = pace_.now();
    fetched_.fetch(maximumRows, [&, limit = time] { return pace_.now() - start < limit; });
    if (!fetched_.isComplete()) pace_.fetchedPart(start);
  }
  // No found place can point into these answers now, since findRows has cleared foundIn_ before
  // the search.
  lookUps_.forgetAnswers();
  if (columns_.compareByLetter()) pace_.allRowsFetched(FetchedRows::keysForLetterCase);
  else pace_.allRowsFetched();
  return true;
}

// ---- Rows ----

void KeyedRows::invalidate() {
  if (!foundIn_) source_->invalidate();
}

Landing KeyedRows::move(RowMove move) {
  if (!foundIn_) return source_->move(move);
  // Stops one behind the last row: with two rows the positions go 0, 1, 2, 2, and an empty list
  // gives NoRow at once.
  position_ = move == RowMove::First ? 0 : std::min(position_ + 1, found_.size());
  if (position_ == found_.size()) return Landing::NoRow;
  foundIn_->read(found_[position_], row_);
  return Landing::Row;
}

void KeyedRows::read(std::size_t column, Variant& value) {
  if (foundIn_) value = row_[column];
  else source_->read(column, value);
}

const Variant* KeyedRows::keptValue(std::size_t column) {
  // For found rows, the value pointed to changes when the next move fills row_ anew.
  return foundIn_ ? &row_[column] : source_->keptValue(column);
}

// The rest of the rows that were found, then those that the parent's next rows will find, as far as these are known.
RowsAhead KeyedRows::readAhead(std::span<const std::size_t> columns, std::size_t maximum,
                               std::chrono::duration<double> time, std::vector<Variant>& values) {
  if (!foundIn_) return {};
  std::size_t count = 0;
  // A buffer of its own, since row_ still holds the current row.
  std::vector<Variant> row(row_.size());
  const auto read = [&](StoredRows& rows, std::span<const StoredRows::Place> places) {
    for (const StoredRows::Place place : places.first(std::min(places.size(), maximum - count))) {
      rows.read(place, row);
      for (const std::size_t column : columns) values.push_back(row[column]);
      ++count;
    }
  };
  read(*foundIn_, std::span(found_).subspan(std::min(position_ + 1, found_.size())));
  const std::size_t width = columns_.ofKey().size();
  if (!next_.rows || width == 0) return {count};

  std::vector<Variant> nextValues;
  const bool isCut = next_.rows->readAhead(next_.columns, maximum - count, time, nextValues).isCut;
  WantedKey key;
  KeyIndex::Places places;
  for (std::span<Variant> rest = nextValues; !rest.empty() && count < maximum; rest = rest.subspan(width)) {
    if (!columns_.readWanted(rest.first(width), key)) continue;
    // A key that neither store can answer is passed over; no look-up is started for it here.
    if (const auto answer = lookUps_.answerFor(key.whole)) read(lookUps_.rows(), *answer);
    else if (fetched_.isComplete() && fetched_.find(key, places)) read(fetched_.rows(), places);
  }
  return {count, isCut};
}

}  // namespace tv
