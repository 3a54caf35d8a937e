#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>

namespace tv {

// The keys that the parent's next rows bring, without those that are known.
struct KeysAhead {
  std::size_t count = 0;
  bool areAll = false;  // the parent's last row is in sight
  bool areCut = false;  // more rows would take too much time or memory
};

// How all rows of a table may be fetched. Their number is limited, too: some drivers give the first row only when they
// have them all.
struct Fetch {
  std::chrono::duration<double> time{};  // zero: not at all
  std::uint32_t maximumRows = 0;         // 0: any number
};
inline constexpr Fetch unlimitedFetch{.time = std::chrono::duration<double>(std::numeric_limits<double>::infinity())};

// Chooses between looking keys up and fetching all rows of a child rowset, and how many keys one look-up asks for.
// Neither the number of rows nor whether the source has an index is known, so both go by the clock. Nothing else in a
// join does, but for rows that are read ahead: for these, a host waits a part of the time that look-ups took.
//
// The first rows are looked up, so that a host has them soon, and a small table is fetched at once. Where look-ups take
// much longer than any command, each reads the whole table. Then that is fetched, unless few look-ups are left. Else
// fetching is tried for a part of the time that the look-ups to come are expected to take. A fetch that takes too long,
// since rows are wide or the machine is busy, is given up; as look-ups go on to take time, a longer one is tried.
class JoinPace {
 public:
  using Seconds = std::chrono::duration<double>;
  using Clock = std::function<Seconds()>;
  // Looks at so many of the parent's next rows, for so long at most.
  using Preview = std::function<KeysAhead(std::size_t rows, Seconds time)>;

  // `patience` multiplies the time for fetching. It may be 0 or infinite.
  explicit JoinPace(double patience, Clock clock = steadyClock) : patience_(patience), clock_(std::move(clock)) {}

  Seconds now() const { return clock_(); }
  // Forgets all that was measured.
  void restart() { *this = JoinPace(patience_, clock_); }

  // ---- Fetching ----

  // What is to be tried before the next look-up.
  Fetch nextFetch(const Preview& keysAhead);
  // A fetch that began at `start` didn't bring all rows.
  void fetchedPart(Seconds start);
  // From now on the source is asked only which similar keys are equal: for so many at first, then for very many.
  void allRowsFetched(std::size_t keysAtFirst = veryManyKeys);

  // ---- Looking up ----

  std::size_t keysAtOnce() const { return keysAtOnce_; }
  // How long to wait for further rows of the parent, whose keys the next look-up asks for, too.
  Seconds timeForReadingAhead() const;
  // A look-up that began at `start` is over. Unless it was a second try, the next one may ask for more keys.
  void lookedUp(std::size_t keys, Seconds start, bool isFirstTry);
  // Later look-ups ask for a quarter of so many keys at most.
  void tooManyKeys(std::size_t keys);

 private:
  static constexpr std::size_t fewKeys = 8;
  static constexpr std::size_t firstPage = 128;  // rows that a host wants soon
  static constexpr std::size_t mostKeys = 8192;  // for one look-up
  static constexpr std::size_t veryManyKeys = 32 * mostKeys;

  static Seconds steadyClock() { return std::chrono::steady_clock::now().time_since_epoch(); }
  Fetch fetchWhatEachLookUpReads(Seconds reading, const Preview& keysAhead);
  Fetch fetchInsteadOfLookUps(const Preview& keysAhead);
  Fetch fetchFor(Seconds time);
  Seconds timeForLookUps(std::size_t keys) const;

  double patience_;
  Clock clock_;
  std::optional<Seconds> latency_;  // what any command takes, once it was measured
  Seconds longestFetch_{};          // that was tried
  Seconds latestLookUp_{};
  Seconds quickestLookUp_{std::numeric_limits<double>::infinity()};
  Seconds lookUpTime_{};  // of all look-ups
  std::size_t lookUps_ = 0;
  std::size_t latestKeys_ = 0;  // of the latest look-up
  std::size_t keysLookedUp_ = 0;
  std::size_t nextDecision_ = 0;  // when so many keys are looked up
  std::size_t keysAtOnce_ = 1;
  std::size_t mostKeysAtOnce_ = mostKeys;
  bool hasAllRows_ = false;
};

}  // namespace tv
