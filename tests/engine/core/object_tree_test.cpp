/*
 * Checks how long trees of reference-counted nodes live and in which order they are freed. Each
 * node writes a "clean" entry from cleanUp and a "delete" entry from its destructor into the
 * Events of the fixture, and the tests compare that list after references are dropped. Hooks in
 * Events let a test take references in the middle of the freeing.
 */
#include "core/object_tree.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace tv {
namespace {

struct Events {
  std::vector<std::string> list;
  std::function<void(IUnknown*)> onCleanUp;
  std::function<void(IUnknown*)> onDelete;
};

class Node final : public TreeObject<IUnknown> {
 public:
  Node(Events& events, std::string name) : events_(events), name_(std::move(name)) { enableCleanUp(); }
  ~Node() override {
    if (events_.onDelete) events_.onDelete(this);
    events_.list.push_back("delete " + name_);
  }

 private:
  void cleanUp() override {
    events_.list.push_back("clean " + name_);
    if (events_.onCleanUp) events_.onCleanUp(this);
  }

  Events& events_;
  std::string name_;
};

using List = std::vector<std::string>;

struct ObjectTree : testing::Test {
  ComPtr<Node> node(const char* name) { return make<Node>(events, name); }

  Events events;
};

TEST_F(ObjectTree, LivesAsLongAsAnyOfItIsReferencedAndIsFreedChildrenFirst) {
  // Each round keeps a different node, so a reference to the leaf or the middle must hold the tree
  // just as one to the top does.
  for (int held = 0; held < 3; ++held) {
    events.list.clear();
    ComPtr<Node> nodes[] = {node("top"), node("middle"), node("leaf")};
    nodes[0]->addChild(nodes[1].get());
    nodes[1]->addChild(nodes[2].get());
    Node* const last = nodes[held].get();
    last->AddRef();
    for (auto& each : nodes) each.reset();
    EXPECT_TRUE(events.list.empty());
    // This call frees the whole tree, yet it returns 1 and not 0.
    EXPECT_EQ(last->Release(), 1u);
    EXPECT_EQ(events.list,
              (List{"clean leaf", "clean middle", "clean top", "delete leaf", "delete middle", "delete top"}));
  }
}

TEST_F(ObjectTree, ChildStaysAttachedUntilRemovedAsOftenAsItWasAdded) {
  const auto top = node("top");
  // The detached reference is given up by hand below; from then on only the two additions keep the
  // child.
  Node* const child = node("child").detach();
  top->addChild(child);
  top->addChild(child);
  child->Release();
  EXPECT_FALSE(top->removeChild(child));
  EXPECT_TRUE(events.list.empty());
  EXPECT_TRUE(top->removeChild(child));
  EXPECT_EQ(events.list, (List{"clean child", "delete child"}));
}

TEST_F(ObjectTree, RemovedButReferencedChildKeepsItsFormerParent) {
  auto top = node("top");
  auto child = node("child");
  top->addChild(child.get());
  // The result is false because the child is still referenced and so not yet released from its
  // parent.
  EXPECT_FALSE(top->removeChild(child.get()));
  top.reset();
  EXPECT_TRUE(events.list.empty());
  child.reset();
  EXPECT_EQ(events.list, (List{"clean child", "delete child", "clean top", "delete top"}));
}

TEST_F(ObjectTree, RemovedChildCanJoinAnotherParent) {
  auto first = node("first");
  auto second = node("second");
  auto child = node("child");
  first->addChild(child.get());
  first->removeChild(child.get());
  second->addChild(child.get());
  first.reset();
  EXPECT_EQ(events.list, (List{"clean first", "delete first"}));
  child.reset();
  EXPECT_EQ(events.list.size(), 2u);
  second.reset();
  // The first parent left two entries; the second and the child it now holds add two each.
  EXPECT_EQ(events.list.size(), 6u);
}

TEST_F(ObjectTree, ReferencesTakenWhileItIsFreedDoNoHarm) {
  const auto borrow = [](IUnknown* object) {
    object->AddRef();
    object->Release();
  };
  events.onCleanUp = borrow;
  events.onDelete = borrow;
  auto top = node("top");
  top->addChild(node("child").get());
  top.reset();
  EXPECT_EQ(events.list, (List{"clean child", "clean top", "delete child", "delete top"}));
}

TEST_F(ObjectTree, ReferenceKeptWhileItIsCleanedUpKeepsTheWholeTree) {
  ComPtr<IUnknown> kept;
  events.onCleanUp = [&](IUnknown* object) {
    // The size check limits this to the first cleanup. Without it the second cleanup, after kept
    // is reset, would take a reference again.
    if (!kept && events.list.size() == 1) kept = ComPtr<IUnknown>(object);
  };
  auto top = node("top");
  top->addChild(node("child").get());
  top.reset();
  EXPECT_EQ(events.list, (List{"clean child", "clean top"}));
  kept.reset();
  // Two entries are there already; both nodes are cleaned a second time and then deleted, which
  // makes six.
  EXPECT_EQ(events.list.size(), 6u);
}

// Each thread always has one reference, on one object after another.
TEST_F(ObjectTree, IsFreedOnceByWhicheverThreadLetsGoLast) {
  constexpr std::size_t threadCount = 4;
  for (int round = 0; round < 200; ++round) {
    events.list.clear();
    std::vector<Node*> nodes{node("top").detach()};
    for (std::size_t i = 1; i < 10; ++i) {
      nodes.push_back(node("child").detach());
      // Node i goes below node (i - 1) / 3: 1 to 3 below the top, 4 to 6 below node 1, 7 to 9
      // below node 2.
      nodes[(i - 1) / 3]->addChild(nodes[i]);
    }
    std::vector<std::thread> threads;
    for (std::size_t t = 0; t < threadCount; ++t)
      threads.emplace_back([&nodes, held = ComPtr<Node>(nodes[t]), t]() mutable {
        // The new reference is taken before the old one is dropped, so the tree can't be freed
        // between two steps.
        for (std::size_t step = 1; step < 50; ++step) held = ComPtr<Node>(nodes[(t + step * (2 * t + 1)) % 10]);
      });
    for (Node* const each : nodes) each->Release();
    for (auto& thread : threads) thread.join();
    // Ten nodes give one "clean" and one "delete" each; more would mean that two threads had freed
    // the tree.
    EXPECT_EQ(events.list.size(), 20u);
    EXPECT_EQ(events.list.back(), "delete top");
  }
}

}  // namespace
}  // namespace tv
