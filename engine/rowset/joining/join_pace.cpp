#include "rowset/joining/join_pace.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace tv {
namespace {

constexpr JoinPace::Seconds noLimit(std::numeric_limits<double>::infinity());
constexpr JoinPace::Seconds leastFetchTime(0.01);  // less isn't worth beginning

}  // namespace

void JoinPace::fetchWhileItPays(bool lookUpsWork, RowSource* parentRows, const std::function<bool()>& fetchStep) {
  const Seconds start = now();
  const Seconds timeLeft = lookUpsWork ? timeForFetching(parentRows) - fetchTime_ : noLimit;
  if (timeLeft < leastFetchTime) return;
  for (bool goesOn = true; goesOn;) goesOn = fetchStep() && now() - start < timeLeft;
  fetchTime_ += now() - start;
}

// While no end of the parent's rows is in sight, several times as many as there were until now are likely to follow.
JoinPace::Seconds JoinPace::timeForFetching(RowSource* parentRows) const {
  if (std::isinf(patience_)) return noLimit;
  if (lookUpTime_ == Seconds::zero()) return Seconds::zero();
  std::vector<Variant> noValues;
  const RowsAhead ahead = parentRows ? parentRows->readAhead({}, mostKeys, noValues) : RowsAhead{};
  const bool isEndNear = ahead.count < mostKeys && !ahead.isCut;
  const std::size_t rowsToCome = isEndNear ? ahead.count : 4 * std::max(ahead.count, keysLookedUp_);
  const auto lookUpsToCome = static_cast<double>(rowsToCome / std::max(keysAtOnce_, manyKeys) + 1);
  return patience_ * std::max(latestLookUp_ * lookUpsToCome, lookUpTime_ / 4);
}

// Fetching pays where the source has no index, and then a look-up reads the whole table, however few its keys are. The
// limit after a failure is lifted, too: the key that the source refused may never be asked for again.
void JoinPace::allRowsFetched(std::size_t keysAtFirst) {
  hasAllRows_ = true;
  keysAtOnce_ = keysAtFirst;
  mostKeysAtOnce_ = mostSimilarKeys;
}

void JoinPace::lookedUp(std::size_t keys, Seconds start, bool isFirstTry) {
  const Seconds time = now() - start;
  const bool moreKeysAreCheap = keysAtOnce_ < manyKeys || time < 2 * latestLookUp_;
  latestLookUp_ = time;
  lookUpTime_ += time;
  keysLookedUp_ += keys;
  if (hasAllRows_) keysAtOnce_ = mostKeysAtOnce_;
  else if (isFirstTry && moreKeysAreCheap) keysAtOnce_ = std::min(4 * keysAtOnce_, mostKeysAtOnce_);
}

void JoinPace::tooManyKeys(std::size_t keys) { mostKeysAtOnce_ = keysAtOnce_ = std::max<std::size_t>(keys / 4, 1); }

}  // namespace tv
