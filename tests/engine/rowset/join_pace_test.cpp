#include "rowset/joining/join_pace.h"

#include <gtest/gtest.h>

#include <utility>

namespace tv {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t endless = 100'000'000;

struct JoinPaceTest : testing::Test {
  void lookUp(JoinPace::Seconds time, JoinPace::Seconds timePerKey = {}) {
    const JoinPace::Seconds start = pace.now();
    const std::size_t keys = std::min(pace.keysAtOnce(), keysToCome);
    now += time + timePerKey * keys;
    keysToCome -= keys;
    pace.lookedUp(keys, start, true);
  }
  // For how long it fetches. A small part of the rows comes after `latency`; there are more.
  double fetch(JoinPace::Seconds latency = 1ms) {
    Fetch fetch = next();
    if (fetch.maximumRows == 256) {
      const JoinPace::Seconds start = pace.now();
      now += latency;
      pace.fetchedPart(start);
      fetch = next();
    }
    EXPECT_EQ(fetch.maximumRows, static_cast<std::uint32_t>(fetch.time.count() * 2e6));
    return fetch.time.count();
  }
  Fetch next() {
    return pace.nextFetch([&](std::size_t rows, JoinPace::Seconds wait) -> KeysAhead {
      const auto rowsInTime = static_cast<std::size_t>(wait / timePerParentRow);
      const std::size_t most = std::min(rows, rowsInTime);
      const auto keys = static_cast<std::size_t>(newKeys * static_cast<double>(std::min(keysToCome, most)));
      return {keys, keysToCome < most, rowsInTime < std::min(rows, keysToCome)};
    });
  }
  void restart(std::size_t keys) {
    pace.restart();
    keysToCome = keys;
  }

  JoinPace::Seconds now{};
  JoinPace pace{1, [this] { return now; }};
  std::size_t keysToCome = endless;
  JoinPace::Seconds timePerParentRow = 100ns;
  double newKeys = 1;  // in each row
};

TEST_F(JoinPaceTest, FetchesATableThatEachLookUpReadsUnlessFewAreLeft) {
  const struct {
    const char* what;
    std::size_t keys;
    JoinPace::Seconds latency, lookUp, fetch;
  } cases[] = {
      {"no index", 100'000, 1ms, 5ms, 200ms},
      {"no index, few keys", 1'000, 1ms, 5ms, 0ms},
      {"no index, a large table", endless, 1ms, 200ms, 8s},
      {"no index, a large table, and few look-ups with very many keys", 50'000, 1ms, 200ms, 0ms},
      {"an index", endless, 1ms, 1ms, 0ms},
      {"an index on a distant server", endless, 100ms, 100ms, 0ms},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    restart(test.keys);
    EXPECT_EQ(fetch(test.latency), 0) << "nothing is measured yet";
    lookUp(10 * test.lookUp);  // the source is still cold
    EXPECT_EQ(fetch(test.latency), 0);
    lookUp(test.lookUp);
    EXPECT_NEAR(fetch(test.latency), test.fetch.count(), 1e-6);
    EXPECT_EQ(fetch(test.latency), 0) << "it was in vain";
  }
}

TEST_F(JoinPaceTest, TriesToFetchForAPartOfTheTimeOfManyLookUps) {
  const struct {
    const char* what;
    std::size_t keys;
    JoinPace::Seconds timePerParentRow;
    double least, most;  // in all
    double newKeys = 1;  // in each row
  } cases[] = {
      {"few", 1'500, 100ns, 0, 0},
      {"many", 200'000, 100ns, 0.2, 0.5},
      {"many that come slowly", 200'000, 2us, 0.1, 0.5},
      {"many that come very slowly", 20'000, 1ms, 0, 0.1},
      {"no end in sight", endless, 100ns, 6, 12},
      {"no end in sight, but the same keys again", endless, 100ns, 0, 0.1, 0.01},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    restart(test.keys);
    timePerParentRow = test.timePerParentRow;
    newKeys = test.newKeys;
    double total = 0, latest = 0;
    for (std::size_t keys = 0; keysToCome > 0 && keys < 1'000'000; keys = test.keys - keysToCome) {
      const double time = fetch();
      EXPECT_TRUE(time == 0 || time >= 2 * std::exchange(latest, time));
      EXPECT_TRUE(time == 0 || keys > 256) << "the first rows come soon";
      total += time;
      lookUp(200us, 5us);
    }
    EXPECT_GE(total, test.least);
    EXPECT_LE(total, test.most);
  }
}

TEST_F(JoinPaceTest, FetchesAllWithoutLimitOrNothing) {
  pace = JoinPace(std::numeric_limits<double>::infinity(), [this] { return now; });
  EXPECT_EQ(next().time, unlimitedFetch.time);
  EXPECT_EQ(next().maximumRows, 0u);
  pace = JoinPace(0, [this] { return now; });
  for (int i = 0; i < 10; ++i) {
    lookUp(1s);
    EXPECT_EQ(fetch(), 0);
  }
}

TEST_F(JoinPaceTest, AsksForMoreKeysWhileTheyCostLittle) {
  const auto keysAfter = [&](int lookUps, std::chrono::milliseconds eachLookUp, std::chrono::milliseconds eachKey) {
    for (int i = 0; i < lookUps; ++i) lookUp(eachLookUp, eachKey);
    return pace.keysAtOnce();
  };
  EXPECT_EQ(keysAfter(5, 0ms, 1ms), 256u);
  pace.restart();
  EXPECT_EQ(keysAfter(4, 20ms, 0ms), 256u);
  pace.restart();
  EXPECT_EQ(keysAfter(2, 1s, 0ms), 8'192u);
  EXPECT_NEAR(pace.timeForReadingAhead().count(), 1, 1e-6);
  pace.tooManyKeys(8'192);
  EXPECT_EQ(keysAfter(10, 1s, 0ms), 2'048u);
  pace.allRowsFetched(16);
  EXPECT_EQ(pace.keysAtOnce(), 16u);
  EXPECT_GT(keysAfter(1, 0ms, 1ms), 8'192u);
}

}  // namespace
}  // namespace tv
