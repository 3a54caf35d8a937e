/*
 * Measures what a call through IDispatch::Invoke costs over a plain virtual call. A small counter
 * object takes both kinds of call: directly through its interface, and by id with the argument in
 * a Variant. Its methods do next to nothing, so the time is mostly that of the way there.
 */
#include <benchmark/benchmark.h>
#include <tvplatform/dispatch_members.h>
#include <tvplatform/object.h>
#include <tvplatform/values.h>

// A call by id through IDispatch beside the direct one.
namespace {

// The benchmarks call Add by id 1 and Note by id 2, which is the order of Members.
struct ICounter : IDispatch {
  static constexpr GUID iid = tv::guid("5A2A1F60-2C5D-4F0E-9B52-6E1C4A6F0B30");
  using Parent = IDispatch;
  virtual HRESULT Add(std::int32_t amount, std::int32_t* sum) = 0;
  virtual HRESULT Note(BSTR text) = 0;
  using Members = tv::Members<&ICounter::Add, &ICounter::Note>;
};

class Counter final : public tv::ComObject<tv::Dispatch<ICounter>> {
  // Private here, yet callable through ICounter, where it is public. noinline keeps the direct
  // call a real one.
  [[gnu::noinline]] HRESULT Add(std::int32_t amount, std::int32_t* sum) override {
    *sum = sum_ += amount;
    return S_OK;
  }
  // SysStringLen reads the length stored before the text, so the text's length costs no time.
  HRESULT Note(BSTR text) override {
    sum_ += static_cast<std::int32_t>(SysStringLen(text));
    return S_OK;
  }
  std::int32_t sum_ = 0;
};

tv::ComPtr<ICounter> makeCounter() {
  tv::ComPtr<ICounter> counter = tv::make<Counter>();
  benchmark::DoNotOptimize(counter);  // the class is unknown, as for any host
  return counter;
}

void addDirectly(benchmark::State& state) {
  const auto counter = makeCounter();
  std::int32_t sum = 0;
  for (auto _ : state) benchmark::DoNotOptimize(counter->Add(1, &sum));
}
BENCHMARK(addDirectly);

void invoke(benchmark::State& state, std::int32_t id, tv::Variant argument) {
  const auto counter = makeCounter();
  // One positional argument and no named ones. The structure borrows the Variant, which lives
  // through the loop.
  DISPPARAMS arguments{&argument, nullptr, 1, 0};
  for (auto _ : state) {
    tv::Variant result;
    const HRESULT invoked = counter->Invoke(id, {}, 0, DISPATCH_METHOD, &arguments, &result, nullptr, nullptr);
    if (FAILED(invoked)) state.SkipWithError("the call failed");
  }
}
BENCHMARK_CAPTURE(invoke, addThroughDispatch, 1, tv::Variant(1));
// The text has to become a number before Add can take it, so the difference from the line above is
// the conversion.
BENCHMARK_CAPTURE(invoke, addThroughDispatchFromText, 1, tv::Variant(u"1"));

void noteDirectly(benchmark::State& state) {
  const auto counter = makeCounter();
  const tv::Bstr text(u"a short text");
  for (auto _ : state) benchmark::DoNotOptimize(counter->Note(text.get()));
}
BENCHMARK(noteDirectly);
BENCHMARK_CAPTURE(invoke, noteThroughDispatch, 2, tv::Variant(u"a short text"));

}  // namespace
