#pragma once

#include <chrono>
#include <functional>

#include "rowset/surface/row_source.h"

namespace tv {

// Chooses between looking keys up and fetching all rows of a child rowset, and how many keys one look-up asks for.
// Neither the number of rows nor whether the source has an index is known, so both go by the clock: fetching gets as
// much time as the look-ups to come are expected to take. Nothing else in a join goes by the clock, but for rows that
// are read ahead: a host waits for them a moment only.
class JoinPace {
 public:
  using Seconds = std::chrono::duration<double>;
  using Clock = std::function<Seconds()>;

  // `patience` is the time for fetching as a multiple of the time expected for look-ups. It may be 0 or infinite.
  explicit JoinPace(double patience, Clock clock = steadyClock) : patience_(patience), clock_(std::move(clock)) {}

  Seconds now() const { return clock_(); }
  // Forgets all that was measured.
  void restart() { *this = JoinPace(patience_, clock_); }

  // ---- Fetching ----

  // Calls `fetchStep` until it returns false or the time for fetching is used up, perhaps not at all. The parent's
  // rows, where they are known, tell how many look-ups are to come. Where look-ups don't work, there is no limit.
  void fetchWhileItPays(bool lookUpsWork, RowSource* parentRows, const std::function<bool()>& fetchStep);
  // From now on the source is asked only which similar keys are equal: for so many at first, then for very many.
  void allRowsFetched(std::size_t keysAtFirst = mostSimilarKeys);

  // ---- Looking up ----

  std::size_t keysAtOnce() const { return keysAtOnce_; }
  // A look-up that began at `start` is over. Unless it was a second try, the next one may ask for more keys.
  void lookedUp(std::size_t keys, Seconds start, bool isFirstTry);
  // Later look-ups ask for a quarter of so many keys at most.
  void tooManyKeys(std::size_t keys);

 private:
  static constexpr std::size_t manyKeys = 256;  // for one look-up, unless their number hardly matters to the source
  static constexpr std::size_t mostKeys = 8192;
  static constexpr std::size_t mostSimilarKeys = 32 * mostKeys;

  static Seconds steadyClock() { return std::chrono::steady_clock::now().time_since_epoch(); }
  Seconds timeForFetching(RowSource* parentRows) const;

  double patience_;
  Clock clock_;
  Seconds fetchTime_{};
  Seconds lookUpTime_{};
  Seconds latestLookUp_{};
  std::size_t keysLookedUp_ = 0;
  std::size_t keysAtOnce_ = 1;
  std::size_t mostKeysAtOnce_ = mostKeys;
  bool hasAllRows_ = false;
};

}  // namespace tv
