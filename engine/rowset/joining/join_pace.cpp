#include "rowset/joining/join_pace.h"

#include <algorithm>
#include <cmath>

namespace tv {
namespace {

using Seconds = JoinPace::Seconds;

constexpr Seconds shortWait(0.05);   // for a host
constexpr Seconds slowLookUp(0.03);  // where it pays to ask for many keys at once
constexpr double mostRowsPerSecond = 2'000'000;

// Sources deliver a table in 20 to 30 times the time that they take to read through it.
constexpr double deliveryFactor = 40;
constexpr std::size_t fewLookUps = 12;  // which are quicker than delivering the table

// Whether fetching all rows is quicker isn't known, so it gets a part of the time that it may save.
constexpr double partToRisk = 1.0 / 3;
constexpr Seconds leastToTry(0.05);
// Where the parent goes on behind very many rows, so many times as many keys are likely to follow, unless they recur.
constexpr std::size_t lengthOfLongLists = 20;

}  // namespace

// ---- Fetching ----

Fetch JoinPace::nextFetch(const Preview& keysAhead) {
  if (std::isinf(patience_)) return unlimitedFetch;
  if (lookUps_ < 2 || keysLookedUp_ < nextDecision_) return {};  // the first look-up also warms the source up
  return keysAtOnce_ <= manyKeys || areKeysFree_ ? fetchOfWholeTable(keysAhead) : fetchInsteadOfLookUps(keysAhead);
}

Fetch JoinPace::fetchOfWholeTable(const Preview& keysAhead) {
  const std::size_t rows = fewLookUps * std::max(keysAtOnce_, manyKeys);
  const KeysAhead keys = keysAhead(rows, timeForReadingAhead());
  if (keys.areAll || keys.count < rows / 4) return {};
  if (latency_ == Seconds::zero()) return {.time = patience_ * latestLookUp_, .maximumRows = 256};
  if (latestLookUp_ < 2 * latency_) return {};
  nextDecision_ = keysLookedUp_ + keys.count / 2;
  return fetchFor(patience_ * deliveryFactor * latestLookUp_);
}

Fetch JoinPace::fetchInsteadOfLookUps(const Preview& keysAhead) {
  for (Seconds wait = timeForReadingAhead();;) {
    const KeysAhead keys = keysAhead(veryManyKeys, wait);
    std::size_t keysToCome = keys.count;
    if (keys.areCut) keysToCome = std::max(keys.count, keysLookedUp_);
    else if (!keys.areAll) keysToCome *= 10 * keys.count > 9 * veryManyKeys ? lengthOfLongLists : 2;
    const double lookUpsToCome = static_cast<double>(keysToCome) / static_cast<double>(latestKeys_);
    const Seconds time = patience_ * partToRisk * lookUpsToCome * latestLookUp_;
    if (!keys.areCut || time <= wait) {
      nextDecision_ = keysLookedUp_ + keys.count / 2;
      return time < leastToTry ? Fetch{} : fetchFor(time);
    }
    wait = time;  // the parent's rows are needed anyway, and tell whether a long fetch pays
  }
}

Fetch JoinPace::fetchFor(Seconds time) {
  if (time < 2 * longestFetch_) return {};
  longestFetch_ = time;
  const double rows = time.count() * mostRowsPerSecond;
  return {.time = time, .maximumRows = static_cast<std::uint32_t>(std::min<double>(rows, 0x7FFF'FFFF))};
}

void JoinPace::fetchedPart(Seconds start) {
  if (latency_ == Seconds::zero()) latency_ = now() - start;
}

// Fetching pays where the source has no index, and then a look-up reads the whole table, however few its keys are. The
// limit after a failure is lifted, too: the key that the source refused may never be asked for again.
void JoinPace::allRowsFetched(std::size_t keysAtFirst) {
  hasAllRows_ = true;
  keysAtOnce_ = keysAtFirst;
  mostKeysAtOnce_ = veryManyKeys;
}

// ---- Looking up ----

Seconds JoinPace::timeForReadingAhead() const { return std::max(latestLookUp_, shortWait); }

void JoinPace::lookedUp(std::size_t keys, Seconds start, bool isFirstTry) {
  const Seconds time = now() - start;
  const bool moreKeysAreCheap = keysAtOnce_ < manyKeys || time < 2 * latestLookUp_;
  areKeysFree_ = time > slowLookUp && lookUps_ > 0 && keys >= 2 * latestKeys_ && time < 1.5 * latestLookUp_;
  latestLookUp_ = time;
  latestKeys_ = keys;
  ++lookUps_;
  keysLookedUp_ += keys;
  if (hasAllRows_ || (isFirstTry && areKeysFree_)) keysAtOnce_ = mostKeysAtOnce_;
  else if (isFirstTry && moreKeysAreCheap) keysAtOnce_ = std::min(4 * keysAtOnce_, mostKeysAtOnce_);
}

void JoinPace::tooManyKeys(std::size_t keys) { mostKeysAtOnce_ = keysAtOnce_ = std::max<std::size_t>(keys / 4, 1); }

}  // namespace tv
