#include "rowset/joining/join_pace.h"

#include <algorithm>
#include <cmath>

namespace tv {
namespace {

using Seconds = JoinPace::Seconds;

constexpr Seconds shortWait(0.05);    // which a host hardly notices
constexpr Seconds slowLookUp(0.01);   // where it pays to ask for many keys at once, if that takes no longer
constexpr Seconds leastPerKey(5e-6);  // to write and send it, and to read its row

constexpr std::uint32_t rowsOfSmallTable = 250;  // which come about as quickly as a single one
constexpr double mostRowsPerSecond = 2'000'000;  // that a source delivers
constexpr double deliveryFactor = 20;  // how much longer a source takes to deliver a table than to read through it

// Whether fetching all rows is quicker isn't known, so it gets a part of the time that it may save.
constexpr double partToRisk = 0.5;
constexpr Seconds leastToTry(0.01);
constexpr Seconds mostAtFirst(0.2);  // while the host may want no more than some pages
// Where the parent goes on behind very many rows, so many times as many keys are likely to follow, unless they recur.
constexpr std::size_t lengthOfLongLists = 15;

}  // namespace

// ---- Fetching ----

Fetch JoinPace::nextFetch(const Preview& keysAhead) {
  if (std::isinf(patience_)) return unlimitedFetch;
  if (lookUps_ == 0) return {};
  if (!latency_) {
    // One look-up more will do, unless that was said before: not every parent shows its next rows.
    if (lookUps_ < 4 && keysAhead(keysAtOnce_ + 1, shortWait).areAll) return {};
    return {.time = patience_ * std::max(latestLookUp_, shortWait), .maximumRows = rowsOfSmallTable};
  }
  if (lookUps_ == 1) return {};  // which also warmed the source up
  const Seconds reading = quickestLookUp_ - *latency_;
  if (reading > *latency_) {
    const Fetch fetch = fetchWhatEachLookUpReads(reading, keysAhead);
    if (fetch.time > Seconds::zero() || longestFetch_ == Seconds::zero()) return fetch;
    // That one took too long, but the look-ups to come may take longer still.
  }
  if (keysLookedUp_ < firstPage || keysLookedUp_ < nextDecision_) return {};
  return fetchInsteadOfLookUps(keysAhead);
}

Fetch JoinPace::fetchWhatEachLookUpReads(Seconds reading, const Preview& keysAhead) {
  const Seconds delivery = deliveryFactor * reading;
  const auto enoughKeys = static_cast<std::size_t>(delivery / timeForLookUps(1)) + 1;
  if (lookUpTime_ < delivery) {  // a parent whose rows come slowly never shows enough of them
    const KeysAhead keys = keysAhead(enoughKeys, std::max(timeForReadingAhead(), delivery / 10));
    if (keys.areAll || keys.count < enoughKeys / 4) return {};
  }
  return fetchFor(patience_ * 4 * std::max(delivery, lookUpTime_));
}

Fetch JoinPace::fetchInsteadOfLookUps(const Preview& keysAhead) {
  const bool isBeginning = keysLookedUp_ < mostKeys;
  for (Seconds wait = timeForReadingAhead();;) {
    const KeysAhead keys = keysAhead(veryManyKeys, wait);
    std::size_t keysToCome = keys.count;
    if (keys.areCut) keysToCome = std::max(keys.count, keysLookedUp_);
    else if (!keys.areAll) keysToCome *= 10 * keys.count > 9 * veryManyKeys ? lengthOfLongLists : 2;
    const Seconds time = patience_ * std::max(partToRisk * timeForLookUps(keysToCome), lookUpTime_ / 4);
    if (isBeginning || !keys.areCut || time <= wait) {
      const bool comesLater = isBeginning && time > mostAtFirst;
      nextDecision_ = comesLater ? mostKeys : keysLookedUp_ + keys.count / 2;
      return comesLater || time < leastToTry ? Fetch{} : fetchFor(*latency_ + time);
    }
    wait = time;  // the parent's rows are needed anyway, and tell whether a long fetch pays
  }
}

Fetch JoinPace::fetchFor(Seconds time) {
  if (time < 2 * longestFetch_) return {};
  longestFetch_ = time;
  const double rows = time.count() * mostRowsPerSecond;
  return {.time = time, .maximumRows = static_cast<std::uint32_t>(std::clamp<double>(rows, 1, 0x7FFF'FFFF))};
}

void JoinPace::fetchedPart(Seconds start) {
  if (latency_) return;
  latency_ = now() - start;
  // The first look-up may have read the whole table, and then the next one does, too.
  if (lookUps_ == 1 && latestLookUp_ > 2 * *latency_) keysAtOnce_ = std::min(keysAtOnce_, fewKeys);
}

// Fetching pays where the source has no index, and then a look-up reads the whole table, however few its keys are. The
// limit after a failure is lifted, too: the key that the source refused may never be asked for again.
void JoinPace::allRowsFetched(std::size_t keysAtFirst) {
  hasAllRows_ = true;
  keysAtOnce_ = keysAtFirst;
  mostKeysAtOnce_ = veryManyKeys;
}

// ---- Looking up ----

Seconds JoinPace::timeForLookUps(std::size_t keys) const {
  const bool isNoise = latestLookUp_ < 1.5 * quickestLookUp_;
  const Seconds forKeys = isNoise ? Seconds::zero() : latestLookUp_ - quickestLookUp_;
  const Seconds perKey = std::max(leastPerKey, forKeys / static_cast<double>(latestKeys_));
  return static_cast<double>(keys) * (perKey + quickestLookUp_ / static_cast<double>(mostKeys));
}

Seconds JoinPace::timeForReadingAhead() const { return std::max(latestLookUp_, shortWait); }

void JoinPace::lookedUp(std::size_t keys, Seconds start, bool isFirstTry) {
  const Seconds time = now() - start;
  const bool areKeysFree = lookUps_ > 0 && keys >= 2 * latestKeys_ && time < 1.5 * latestLookUp_;
  const bool areKeysCheap = lookUps_ == 0 || time < 2 * latestLookUp_;
  latestLookUp_ = time;
  latestKeys_ = keys;
  quickestLookUp_ = std::min(quickestLookUp_, time);
  lookUpTime_ += time;
  keysLookedUp_ += keys;
  ++lookUps_;
  if (hasAllRows_) {
    keysAtOnce_ = mostKeysAtOnce_;
  } else if (isFirstTry && areKeysCheap) {
    std::size_t next = 16 * keysAtOnce_;
    if (areKeysFree && time > slowLookUp) next = mostKeys;
    else if (lookUps_ == 1 && time < 2 * shortWait) next = firstPage;
    keysAtOnce_ = std::min(next, mostKeysAtOnce_);
  }
}

void JoinPace::tooManyKeys(std::size_t keys) { mostKeysAtOnce_ = keysAtOnce_ = std::max<std::size_t>(keys / 4, 1); }

}  // namespace tv
