/*
 * Exercises events together with functions posted to threads. A thread can be posted to once it
 * has called runPosted or waited on an event, and posted functions run on that thread inside those
 * calls. The tests rely on this to order their steps, and they cover nested waits, an event reset
 * right after it is set, and events destroyed as soon as a wait returns.
 */
#include <gtest/gtest.h>
#include <tvplatform/thread.h>

#include <chrono>
#include <optional>
#include <thread>
#include <vector>

using namespace tv;

namespace {

// Posts as soon as the thread can be posted to.
void postWhenReady(std::uint32_t thread, const std::function<void()>& function) {
  while (!postToThread(thread, function)) std::this_thread::yield();
}

}  // namespace

TEST(Event, StaysSetUntilReset) {
  Event event;
  EXPECT_FALSE(event.isSet());
  event.set();
  event.set();
  event.wait();
  EXPECT_TRUE(event.isSet());
  event.reset();
  event.reset();
  EXPECT_FALSE(event.isSet());
}

TEST(Event, AWaitRunsWhatIsPostedAndEndsOnlyOnItsEvent) {
  Event done;
  // Needs no lock: the posted functions and the final check all run on the waiting thread.
  std::vector<int> ran;
  const auto waiter = currentThreadId();
  std::thread other([&] {
    for (int i = 0; i < 3; ++i) postWhenReady(waiter, [&ran, i] { ran.push_back(i); });
    // The last function waits itself, while the event of the outer wait is set.
    postWhenReady(waiter, [&] {
      Event inner;
      std::thread setter([&] {
        // The outer wait is still below on the same stack. It may return only after this function
        // has finished, so 3 is in the list although done was set earlier.
        done.set();
        inner.set();
      });
      inner.wait();
      setter.join();
      ran.push_back(3);
    });
  });
  done.wait();
  other.join();
  EXPECT_EQ(ran, (std::vector{0, 1, 2, 3}));
}

TEST(Event, ReleasesEveryWaiterEvenWhenResetAtOnce) {
  Event event;
  std::atomic<int> waiting = 0;
  std::vector<std::thread> waiters;
  for (int i = 0; i < 4; ++i)
    waiters.emplace_back([&] {
      // A wait that runs a posted function stands in the event's list.
      runPosted();
      // The helper has posted and ended before the wait begins, so only the wait itself can run
      // the function. A count of 4 thus proves that all four threads are inside it.
      std::thread([&, id = currentThreadId()] { postToThread(id, [&] { ++waiting; }); }).join();
      event.wait();
    });
  while (waiting < 4) std::this_thread::yield();
  event.set();
  // The flag may be down again before a waiter wakes, so set itself must release the waiters.
  event.reset();
  for (auto& waiter : waiters) waiter.join();
}

// The waiter destroys both the event and, every so often, its whole thread as soon as the wait ends.
TEST(Event, MayGoAsSoonAsTheWaitEnds) {
  std::atomic<Event*> posted = nullptr;
  std::atomic<bool> done = false;
  std::thread setter([&] {
    while (!done) {
      // exchange takes the pointer away, so each posted event is set exactly once.
      if (Event* event = posted.exchange(nullptr)) event->set();
      else std::this_thread::yield();
    }
  });
  for (int thread = 0; thread < 20; ++thread)
    std::thread([&] {
      for (int i = 0; i < 100; ++i) {
        // Destroyed at the end of each round while the setter may still be returning from set,
        // which therefore must not touch the event once the waiter can leave.
        std::optional<Event> event(std::in_place);
        posted = &*event;
        event->wait();
      }
    }).join();
  done = true;
  setter.join();
}

TEST(Thread, PostsOnlyToThreadsThatListen) {
  const auto post = [](std::uint32_t thread) { return postToThread(thread, [] {}); };
  std::uint32_t id = 0;
  std::thread([&] {
    id = currentThreadId();
    EXPECT_FALSE(post(id));
    // Finds nothing to run, but opens the thread for posting from here on.
    EXPECT_EQ(runPosted(), 0u);
    EXPECT_TRUE(post(id));
    EXPECT_TRUE(post(id));
    EXPECT_EQ(runPosted(), 2u);
  }).join();
  EXPECT_NE(id, 0u);
  EXPECT_NE(id, currentThreadId());
  // The thread has ended, so its id no longer accepts functions.
  EXPECT_FALSE(post(id));
}

TEST(Thread, ListensAfterAWaitThatWasOverAtOnce) {
  std::thread([] {
    Event event;
    event.set();
    // Returns at once because the event is set, yet must still make the thread listen.
    event.wait();
    EXPECT_TRUE(postToThread(currentThreadId(), [] {}));
  }).join();
}

TEST(Thread, CountsApartmentsPerThread) {
  std::thread([] {
    EXPECT_EQ(CoInitialize(nullptr), S_OK);
    // A repeated call reports S_FALSE but still counts, so it takes two calls of CoUninitialize
    // before S_OK comes back.
    EXPECT_EQ(CoInitialize(nullptr), S_FALSE);
    CoUninitialize();
    CoUninitialize();
    EXPECT_EQ(CoInitialize(nullptr), S_OK);
  }).join();
}
