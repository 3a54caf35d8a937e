#include <tvplatform/process_wide.h>
#include <tvplatform/thread.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace tv {
namespace {

// Where a thread sleeps. One signal stands for all that can wake it: a posted function or an event.
class Mailbox {
 public:
  std::uint32_t signals() const { return signals_; }
  void sleep(std::uint32_t seenSignals) const { signals_.wait(seenSignals); }
  void wake() {
    ++signals_;
    signals_.notify_one();
  }

  void post(std::function<void()> function) {
    {
      const std::lock_guard lock(mutex_);
      posted_.push_back(std::move(function));
    }
    wake();
  }

  bool runNext() {
    std::function<void()> function;
    {
      const std::lock_guard lock(mutex_);
      if (posted_.empty()) return false;
      function = std::move(posted_.front());
      posted_.pop_front();
    }
    function();
    return true;
  }

 private:
  std::atomic<std::uint32_t> signals_{0};
  std::mutex mutex_;
  std::deque<std::function<void()>> posted_;
};

struct Mailboxes {
  std::mutex mutex;
  std::unordered_map<std::uint32_t, std::shared_ptr<Mailbox>> byThread;
};

thread_local bool threadEnds = false;

class OwnMailbox {
 public:
  OwnMailbox() {
    auto& all = processWide<Mailboxes>();
    const std::lock_guard lock(all.mutex);
    all.byThread[currentThreadId()] = mailbox;
  }
  ~OwnMailbox() {
    threadEnds = true;
    auto& all = processWide<Mailboxes>();
    const std::lock_guard lock(all.mutex);
    all.byThread.erase(currentThreadId());
  }

  const std::shared_ptr<Mailbox> mailbox = std::make_shared<Mailbox>();
};

std::shared_ptr<Mailbox> ownMailbox() {
  // Destructors that run late in a thread may still wait; nobody can post to them any more.
  if (threadEnds) return std::make_shared<Mailbox>();
  thread_local const OwnMailbox own;
  return own.mailbox;
}

}  // namespace

std::uint32_t currentThreadId() {
  thread_local const auto id = static_cast<std::uint32_t>(gettid());
  return id;
}

bool postToThread(std::uint32_t threadId, std::function<void()> function) {
  auto& all = processWide<Mailboxes>();
  const std::lock_guard lock(all.mutex);
  const auto found = all.byThread.find(threadId);
  if (found == all.byThread.end()) return false;
  found->second->post(std::move(function));
  return true;
}

std::size_t runPosted() {
  const auto mailbox = ownMailbox();
  std::size_t count = 0;
  while (mailbox->runNext()) ++count;
  return count;
}

// Stands on the stack of a thread that waits, in the event's list.
struct Event::Waiter {
  std::shared_ptr<Mailbox> mailbox;
  Waiter* next = nullptr;
  std::atomic<bool> released{false};

  static Waiter setMark;  // in place of a list: the event is set
};
constinit Event::Waiter Event::Waiter::setMark;

void Event::set() {
  // From here on the event may be gone, and each waiter as soon as it is released.
  Waiter* waiter = waiters_.exchange(&Waiter::setMark);
  if (waiter == &Waiter::setMark) return;
  while (waiter) {
    Waiter* next = waiter->next;
    const auto mailbox = std::move(waiter->mailbox);
    waiter->released = true;
    mailbox->wake();
    waiter = next;
  }
}

void Event::reset() {
  Waiter* expected = &Waiter::setMark;
  waiters_.compare_exchange_strong(expected, nullptr);
}

bool Event::isSet() const { return waiters_ == &Waiter::setMark; }

void Event::wait() noexcept {
  const auto mailbox = ownMailbox();  // also when the event is set already: others may post from now on
  if (isSet()) return;
  Waiter waiter{mailbox};
  waiter.next = waiters_;
  do {
    if (waiter.next == &Waiter::setMark) return;
  } while (!waiters_.compare_exchange_weak(waiter.next, &waiter));

  for (;;) {
    const std::uint32_t signals = mailbox->signals();
    if (waiter.released) return;
    if (!mailbox->runNext()) mailbox->sleep(signals);
  }
}

}  // namespace tv

namespace {
thread_local std::uint32_t apartmentUses = 0;
}

HRESULT CoInitialize(void*) { return apartmentUses++ == 0 ? S_OK : S_FALSE; }

void CoUninitialize() {
  if (apartmentUses > 0) --apartmentUses;
}
