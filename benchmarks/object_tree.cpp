// Using the objects of a large tree one by one, against the same for objects that stand alone. The
// ratio must not grow with the tree.

#include "core/object_tree.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

class Node final : public tv::TreeObject<IUnknown> {};
class Lone final : public tv::ComObject<IUnknown> {};

void treeObjects(benchmark::State& state) {
  const auto top = tv::make<Node>();
  std::vector<Node*> children;
  for (int i = 0; i < state.range(0); ++i) {
    const auto child = tv::make<Node>();
    top->addChild(child.get());
    children.push_back(child.get());
  }
  for (auto _ : state)
    for (Node* child : children) benchmark::DoNotOptimize(tv::ComPtr<Node>(child));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(treeObjects)->Arg(100)->Arg(10'000);

void loneObjects(benchmark::State& state) {
  std::vector<tv::ComPtr<Lone>> objects;
  for (int i = 0; i < state.range(0); ++i) objects.push_back(tv::make<Lone>());
  for (auto _ : state)
    for (const auto& object : objects) benchmark::DoNotOptimize(tv::ComPtr<Lone>(object));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(loneObjects)->Arg(100)->Arg(10'000);

}  // namespace
