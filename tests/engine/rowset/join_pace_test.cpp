#include "rowset/joining/join_pace.h"

#include <gtest/gtest.h>

#include "engine/rowset/memory_rows.h"

namespace tv {
namespace {

using namespace std::chrono_literals;

struct JoinPaceTest : testing::Test {
  void lookUp(JoinPace::Seconds duration) {
    const JoinPace::Seconds start = pace.now();
    time += duration;
    pace.lookedUp(pace.keysAtOnce(), start, true);
  }
  // How many steps it allows, of a thousand that take a second each.
  int fetch(bool lookUpsWork = true) {
    int steps = 0;
    pace.fetchWhileItPays(lookUpsWork, &parent, [&] {
      time += 1s;
      return ++steps < 1'000;
    });
    return steps;
  }

  JoinPace::Seconds time{};
  JoinPace pace{1, [this] { return time; }};
  MemoryRows::Data parentData{};
  MemoryRows parent{parentData};
};

TEST_F(JoinPaceTest, FetchesAsLongAsTheLookUpsToComeWouldTake) {
  const struct {
    std::size_t parentRows;
    JoinPace::Seconds lookUpTime;
    int steps;
  } cases[] = {
      {10, 1ms, 0},       // an index, and few keys
      {10, 3s, 3},        // no index, and one more look-up
      {2'000, 3s, 24},    // eight more
      {100'000, 1s, 129}  // no end in sight
  };
  for (const auto& test : cases) {
    time = {};
    pace.restart();
    parentData.rows.resize(test.parentRows);
    EXPECT_EQ(fetch(), 0) << "nothing is measured yet";
    lookUp(test.lookUpTime);
    EXPECT_EQ(fetch(), test.steps) << test.parentRows << " rows";
    EXPECT_EQ(fetch(), 0) << "the time is used up";
  }
}

TEST_F(JoinPaceTest, FetchesAllWhereLookUpsDoNotWork) { EXPECT_EQ(fetch(false), 1'000); }

TEST_F(JoinPaceTest, AsksForMoreKeysWhileTheyCostLittle) {
  const auto keysAfter = [&](int lookUps, std::chrono::milliseconds eachLookUp, std::chrono::milliseconds eachKey) {
    for (int i = 0; i < lookUps; ++i) lookUp(eachLookUp + eachKey * pace.keysAtOnce());
    return pace.keysAtOnce();
  };
  EXPECT_EQ(keysAfter(5, 0ms, 1ms), 256u);
  pace.restart();
  EXPECT_EQ(keysAfter(10, 1s, 0ms), 8'192u);
  pace.tooManyKeys(8'192);
  EXPECT_EQ(keysAfter(10, 1s, 0ms), 2'048u);
  pace.allRowsFetched(16);
  EXPECT_EQ(pace.keysAtOnce(), 16u);
  EXPECT_GT(keysAfter(1, 0ms, 1ms), 8'192u);
}

}  // namespace
}  // namespace tv
