/*
 * Checks an event source whose sinks connect through a connection point, get a cookie and hear the
 * event until they are taken off by that cookie. A sink adds the hour to a shared sum, from which
 * the fixture's ring works out how many heard it. Sinks also run an action chosen by the test,
 * which sets their result or changes the connections while the event is being fired.
 */
#include <gtest/gtest.h>
#include <tvplatform/event_source.h>
#include <tvplatform/object.h>

#include <functional>
#include <thread>

using tv::ComPtr;

namespace {

struct IBellEvents : IUnknown {
  static constexpr GUID iid = tv::guid("5A2A1F60-2C5D-4F0E-9B52-6E1C4A6F0B20");
  virtual HRESULT Rung(std::int32_t hour, std::int32_t* strokes) = 0;
};

class Bell final : public tv::ComObject<tv::EventSource<IBellEvents>> {
 public:
  // One pointer goes to all sinks, so their strokes add up.
  HRESULT ring(std::int32_t* strokes) { return fire(&IBellEvents::Rung, 12, strokes); }
};

class Listener final : public tv::ComObject<IBellEvents> {
 public:
  using Action = std::function<HRESULT()>;
  explicit Listener(Action action = [] { return S_OK; }) : action_(std::move(action)) {}

  HRESULT Rung(std::int32_t hour, std::int32_t* strokes) override {
    *strokes += hour;
    return action_();
  }

 private:
  const Action action_;
};

class EventSourceTest : public testing::Test {
 protected:
  // Members are initialized before this body runs, so the bell already exists.
  EventSourceTest() { bell_->FindConnectionPoint(IBellEvents::iid, point_.put()); }

  std::uint32_t advise(Listener::Action action = [] { return S_OK; }) {
    std::uint32_t cookie = 99;
    // The temporary pointer ends with this statement; from then on the connection holds the
    // listener.
    EXPECT_EQ(point_->Advise(tv::make<Listener>(std::move(action)).get(), &cookie), S_OK);
    return cookie;
  }
  // How many sinks heard the bell.
  std::int32_t ring() {
    std::int32_t strokes = 0;
    result_ = bell_->ring(&strokes);
    // The hour is 12, so 24 strokes mean two sinks.
    return strokes / 12;
  }

  ComPtr<Bell> bell_ = tv::make<Bell>();
  ComPtr<IConnectionPoint> point_;
  // Starts as a failure, so an S_OK seen later must come from a ring.
  HRESULT result_ = E_FAIL;
};

}  // namespace

TEST_F(EventSourceTest, CookiesCountFromOneAndAreUsedAgain) {
  for (std::uint32_t cookie = 1; cookie <= 5; ++cookie) EXPECT_EQ(advise(), cookie);
  EXPECT_EQ(point_->Unadvise(1), S_OK);
  EXPECT_EQ(point_->Unadvise(4), S_OK);
  // 0 is never given out, 1 has just been freed, and 6 and 9 lie beyond the five in use.
  for (const std::uint32_t cookie : {0, 1, 6, 9}) EXPECT_EQ(point_->Unadvise(cookie), CONNECT_E_NOCONNECTION);
  // 1 and 4 are free and the lower is taken, which leaves 4 as the gap in the list below.
  EXPECT_EQ(advise(), 1u);

  ComPtr<IEnumConnections> connections;
  ASSERT_EQ(point_->EnumConnections(connections.put()), S_OK);
  CONNECTDATA found[9];
  std::uint32_t count = 0;
  EXPECT_EQ(connections->Next(9, found, &count), S_FALSE);
  std::vector<std::uint32_t> cookies;
  for (std::uint32_t i = 0; i < count; ++i) {
    cookies.push_back(found[i].dwCookie);
    // Next gives out a reference with each sink, and the caller has to release it.
    found[i].pUnk->Release();
  }
  EXPECT_EQ(cookies, (std::vector<std::uint32_t>{1, 2, 3, 5}));
}

TEST_F(EventSourceTest, RefusesSinksThatCannotHear) {
  std::uint32_t cookie = 99;
  // The bell is an object but doesn't implement IBellEvents. The refusal also resets the cookie
  // from 99 to 0.
  EXPECT_EQ(point_->Advise(bell_->unknown(), &cookie), CONNECT_E_CANNOTCONNECT);
  EXPECT_EQ(cookie, 0u);
  EXPECT_EQ(point_->Advise(nullptr, &cookie), E_POINTER);
  EXPECT_EQ(point_->Advise(bell_->unknown(), nullptr), E_POINTER);
  // No refused sink stayed connected, and an event without sinks counts as a success.
  EXPECT_EQ(ring(), 0);
  EXPECT_EQ(result_, S_OK);
}

TEST_F(EventSourceTest, EverySinkIsCalledAndTheLastOneAnswers) {
  // This failure neither stops the second sink nor outlasts its S_FALSE.
  advise([] { return E_FAIL; });
  advise([] { return S_FALSE; });
  EXPECT_EQ(ring(), 2);
  EXPECT_EQ(result_, S_FALSE);
}

TEST_F(EventSourceTest, SinksMayComeAndGoWhileTheEventFires) {
  // The first sink takes off itself and then the second, which hasn't been called yet. Its own
  // listener is still running at that point, so the source must keep it alive until it returns.
  advise([&] {
    point_->Unadvise(1);
    return point_->Unadvise(2);
  });
  advise([] { return E_FAIL; });
  advise([&] {
    // The first fills slot 1, which was passed; the second slot 2, the third slot 4, still to come;
    // the fourth makes new slots, which wait for the next event.
    for (int i = 0; i < 4; ++i) advise();
    return E_ABORT;
  });
  // Slots 1, 3 and 4 heard the event. The new sink in slot 4 came last, so its S_OK replaces
  // E_ABORT, and the E_FAIL of slot 2 was never returned.
  EXPECT_EQ(ring(), 3);
  EXPECT_EQ(result_, S_OK);
}

TEST_F(EventSourceTest, ThePointKeepsItsSourceAndHasAnIdentityOfItsOwn) {
  ComPtr<IConnectionPointContainer> container;
  ASSERT_EQ(point_->GetConnectionPointContainer(container.put()), S_OK);
  EXPECT_TRUE(tv::isSameObject(container.get(), bell_->unknown()));
  EXPECT_FALSE(tv::isSameObject(point_.get(), bell_->unknown()));

  GUID events;
  EXPECT_EQ(point_->GetConnectionInterface(&events), S_OK);
  EXPECT_EQ(events, IBellEvents::iid);
  ComPtr<IConnectionPoint> other;
  EXPECT_EQ(bell_->FindConnectionPoint(IUnknown::iid, other.put()), CONNECT_E_NOCONNECTION);
  ComPtr<IEnumConnectionPoints> points;
  ASSERT_EQ(bell_->EnumConnectionPoints(points.put()), S_OK);
  // The count may be null here because one element is asked for.
  EXPECT_EQ(points->Next(1, other.put(), nullptr), S_OK);
  EXPECT_EQ(other, point_);

  // Once these are gone, point_ is the fixture's only hold on the source, and advising must still
  // work.
  container.reset();
  points.reset();
  other.reset();
  bell_.reset();
  EXPECT_EQ(advise(), 1u);
}

TEST_F(EventSourceTest, FiresWhileOtherThreadsAdvise) {
  std::thread visitor([&] {
    // Each sink is taken off before the next one is added, so a ring can meet at most one.
    for (int i = 0; i < 2000; ++i) point_->Unadvise(advise());
  });
  for (int i = 0; i < 2000; ++i) EXPECT_LE(ring(), 1);
  visitor.join();
  // After the join nothing is connected any more.
  EXPECT_EQ(ring(), 0);
}
