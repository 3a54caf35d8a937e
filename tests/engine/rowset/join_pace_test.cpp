/*
 * Drives JoinPace against a simulated clock, so that whole joins of up to a million keys run
 * without real waiting. The fixture's clock value is shared: the simulation adds the cost of each
 * fetch, look-up and list row to it, and the pace reads it back through its callback to judge what
 * things cost. One test holds total and first-page times to limits per scenario; the others check
 * extreme settings and the number of keys asked for at once.
 */
#include "rowset/joining/join_pace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace tv {
namespace {

using namespace std::chrono_literals;
using Seconds = JoinPace::Seconds;

constexpr Seconds hidden = 0s;  // the time for a row of the list, where none is seen ahead

// A second table as the clock shows it.
struct Table {
  Seconds latency;  // of any command
  // Charged once per look-up however many keys it carries, so without an index a few large
  // look-ups cost far less than many small ones.
  Seconds reading;  // of the whole table by each look-up, where there is no index
  double rows;
  Seconds perKey = 5us;
  Seconds perRow = 1us;
  Seconds quiet = 1h;  // then the machine gets busy, and all takes four times as long
};

struct JoinPaceTest : testing::Test {
  // Joins a list of so many keys with the table, as KeyedRows does.
  void join(const Table& table, double keys, Seconds perParentRow = 500ns) {
    pace.restart();
    now = firstPage = {};
    // Splits work at the moment the machine gets busy: with quiet at 300ms and now at 290ms, 20ms
    // of work takes 10 + 4 * 10 = 50ms.
    const auto timeFor = [&](Seconds work) {
      const Seconds quietWork = std::clamp(table.quiet - now, Seconds::zero(), work);
      return quietWork + 4 * (work - quietWork);
    };
    double known = 0, ahead = 0;  // rows of the list
    const auto readAhead = [&](double rows, Seconds wait) {
      // The wait buys whole rows only: 1ms at 500ns a row allows 2,000. Callers make sure that
      // ahead is below known + rows, which keeps the upper bound of the clamp from going negative.
      const double more = std::clamp(std::floor(wait / perParentRow), 0.0, std::min(known + rows, keys) - ahead);
      ahead += std::max(more, 0.0);
      now += timeFor(std::max(more, 0.0) * perParentRow);
    };
    while (known < keys) {
      const Fetch fetch = pace.nextFetch([&](std::size_t rows, Seconds wait) -> KeysAhead {
        // Must return before readAhead, which would divide by a zero time per row.
        if (perParentRow == hidden) return {.areAll = true};
        const auto wanted = static_cast<double>(rows);
        if (ahead < known + wanted) readAhead(wanted, wait);
        const double seen = std::min(ahead - known, wanted);
        return {static_cast<std::size_t>(seen), seen < wanted && ahead == keys, seen < wanted && ahead < keys};
      });
      const Seconds start = now;
      if (fetch.time > 0s) {
        // Each attempt pays for the table from its first row again, so a fetch that was cut short
        // leaves nothing but lost time. With 3e6 rows at 1us, one limited to 10ms adds 10ms and
        // the loop goes on.
        const Seconds needed = timeFor(table.latency + std::min<double>(table.rows, fetch.maximumRows) * table.perRow);
        now += std::min(needed, fetch.time);
        if (needed < fetch.time && table.rows < fetch.maximumRows) break;
        pace.fetchedPart(start);
        continue;
      }
      const auto wanted = static_cast<double>(pace.keysAtOnce());
      if (perParentRow != hidden && ahead < known + wanted) readAhead(wanted, pace.timeForReadingAhead());
      // At least one key, so that the loop advances even if no row was read ahead. A hidden list
      // keeps ahead at 0 and therefore joins one key per look-up.
      const double asked = std::clamp(ahead - known, 1.0, wanted);
      const Seconds asking = now;
      now += timeFor(table.latency + table.reading + asked * table.perKey);
      pace.lookedUp(static_cast<std::size_t>(asked), asking, true);
      known += asked;
      if (known >= 100 && firstPage == 0s) firstPage = now;
    }
    // Fewer than 100 rows were looked up before the end, so the first page is there only now.
    if (firstPage == 0s) firstPage = now;
    // Pays for list rows not read yet, mostly after a complete fetch; ahead counts those already
    // paid for.
    now += timeFor(std::max(keys - ahead, 0.0) * perParentRow);
  }

  // Declared before pace, whose callback reads it.
  Seconds now{}, firstPage{};
  JoinPace pace{1, [this] { return now; }};
};

TEST_F(JoinPaceTest, TakesLittleLongerThanTheQuickerWay) {
  const struct {
    const char* what;
    Table table;
    double keys;
    // Limits that the wrong choice would exceed: for a million keys and 3e6 rows, fetching takes
    // about 3s plus 500ms for the list, while look-ups need 5s for the keys alone, against 4500ms.
    Seconds most, mostForFirstPage;
    Seconds perParentRow = 500ns;
  } cases[] = {
      {"a small table", {1ms, 0ms, 200}, 1'000'000, 600ms, 5ms},
      {"a small table of a distant server", {20ms, 0ms, 200}, 1'500, 50ms, 50ms},
      {"few rows with a large table", {1ms, 0ms, 3e6}, 1'500, 15ms, 5ms},
      {"more rows with a large table", {1ms, 0ms, 3e6}, 15'000, 150ms, 5ms},
      {"many rows with a large table", {1ms, 0ms, 3e6}, 200'000, 1800ms, 5ms},
      {"very many rows with a large table", {1ms, 0ms, 3e6}, 1'000'000, 4500ms, 5ms},
      {"many rows with a large table of a distant server", {20ms, 0ms, 3e6}, 200'000, 2500ms, 100ms},
      {"as many rows on both sides", {1ms, 0ms, 1e5}, 100'000, 350ms, 5ms},
      {"no index, few rows", {1ms, 150ms, 3e6}, 1'500, 500ms, 500ms},
      {"no index, more rows", {1ms, 150ms, 3e6}, 15'000, 800ms, 600ms},
      {"no index, as many rows on both sides", {100us, 5ms, 1e5}, 100'000, 200ms, 150ms},
      {"no index, and a busy machine", {100us, 75ms, 1e6, 5us, 2400ns, 300ms}, 1'000'000, 20s, 7s},
      {"no index, and wide rows", {100us, 90ms, 1e6, 5us, 6100ns}, 1'000'000, 7s, 7s},
      {"no index, wide rows, and a shorter list", {100us, 90ms, 1e6, 5us, 6100ns}, 50'000, 1500ms, 800ms, 2us},
      {"a list that doesn't show its next rows", {1ms, 0ms, 2e4}, 15'000, 300ms, 150ms, hidden},
      {"the same without an index, and very wide rows", {100us, 90ms, 1e6, 5us, 10us}, 15'000, 30s, 30s, hidden},
      {"a list that comes slowly", {1ms, 0ms, 3e6}, 1'500, 1700ms, 200ms, 1ms},
      {"a list that comes slowly, and no index", {1ms, 150ms, 3e6}, 1'500, 6s, 1s, 1ms},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    join(test.table, test.keys, test.perParentRow);
    EXPECT_LE(now, test.most);
    EXPECT_LE(firstPage, test.mostForFirstPage);
  }
}

TEST_F(JoinPaceTest, FetchesAllWithoutLimitOrNothing) {
  const JoinPace::Preview endless = [](std::size_t rows, Seconds) { return KeysAhead{rows}; };
  pace = JoinPace(std::numeric_limits<double>::infinity(), [this] { return now; });
  EXPECT_EQ(pace.nextFetch(endless).time, unlimitedFetch.time);
  EXPECT_EQ(pace.nextFetch(endless).maximumRows, 0u);
  pace = JoinPace(0, [this] { return now; });
  // Even ten look-ups of a second each must not bring about a fetch when the factor is 0.
  for (int i = 0; i < 10; ++i) {
    const Seconds start = now;
    now += 1s;
    pace.lookedUp(pace.keysAtOnce(), start, true);
    EXPECT_EQ(pace.nextFetch(endless).time, 0s);
  }
}

TEST_F(JoinPaceTest, AsksForMoreKeysWhileTheyCostLittle) {
  // Returns the size of the look-up that would come next. State carries over between calls unless
  // restart comes between them, so the order of the expectations below matters.
  const auto keysAfter = [&](int lookUps, Seconds eachLookUp, Seconds eachKey) {
    for (int i = 0; i < lookUps; ++i) {
      const Seconds start = now;
      const std::size_t keys = pace.keysAtOnce();
      now += eachLookUp + static_cast<double>(keys) * eachKey;
      pace.lookedUp(keys, start, true);
    }
    return pace.keysAtOnce();
  };
  EXPECT_EQ(keysAfter(2, 0ms, 1ms), 128u);
  pace.restart();
  EXPECT_EQ(keysAfter(2, 20ms, 0ms), 8'192u);
  pace.tooManyKeys(8'192);
  // The refused size keeps its effect: ten slow look-ups, whose cost doesn't depend on the keys,
  // still end at a quarter of 8,192.
  EXPECT_EQ(keysAfter(10, 1s, 0ms), 2'048u);
  EXPECT_NEAR(pace.timeForReadingAhead().count(), 1, 1e-6);
  pace.allRowsFetched(16);
  EXPECT_EQ(pace.keysAtOnce(), 16u);
  // A single look-up of 16 keys is enough to go past the size refused earlier, although each key
  // costs 1ms.
  EXPECT_GT(keysAfter(1, 0ms, 1ms), 8'192u);
}

}  // namespace
}  // namespace tv
