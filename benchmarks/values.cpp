/*
 * Times three small operations on values, each in standard C++ and with the platform's Bstr or
 * Variant: making a string, copying a value, and turning a number into text and back. Inputs or
 * results pass through DoNotOptimize, so that the compiler can't drop the work.
 */
#include <benchmark/benchmark.h>
#include <tvplatform/values.h>

#include <charconv>
#include <string>
#include <variant>

namespace {

// Longer than what the common standard libraries keep inside a std::u16string, so the plain string
// allocates memory too.
constexpr std::u16string_view shortText = u"twelve chars";

void textPlain(benchmark::State& state) {
  for (auto _ : state) {
    std::u16string text(shortText);
    benchmark::DoNotOptimize(text.data());
  }
}
void textBstr(benchmark::State& state) {
  for (auto _ : state) {
    tv::Bstr text(shortText);
    benchmark::DoNotOptimize(text.get());
  }
}

void copyPlain(benchmark::State& state) {
  std::variant<std::monostate, std::int32_t, double, std::u16string> value(5.5);
  for (auto _ : state) {
    // The compiler must assume that the value may have changed here, so it can't copy a known 5.5.
    benchmark::DoNotOptimize(value);
    auto copy = value;
    benchmark::DoNotOptimize(copy);
  }
}
void copyVariant(benchmark::State& state) {
  tv::Variant value(5.5);
  for (auto _ : state) {
    benchmark::DoNotOptimize(value);
    tv::Variant copy = value;
    benchmark::DoNotOptimize(copy);
  }
}

template <class T>
void numberTextPlain(benchmark::State& state, T number) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(number);
    char text[32];
    // to_chars writes no terminating zero, so the end it returns is needed for reading back.
    const char* end = std::to_chars(text, std::end(text), number).ptr;
    benchmark::DoNotOptimize(text);
    T read = 0;
    std::from_chars(text, end, read);
    benchmark::DoNotOptimize(read);
  }
}
void numberTextVariant(benchmark::State& state, const tv::Variant& number) {
  for (auto _ : state) {
    tv::Variant value;
    VariantChangeType(&value, &number, 0, VT_BSTR);
    // Source and target are the same variant, which VariantChangeType allows. The type of the
    // original number makes this the way back from the text.
    VariantChangeType(&value, &value, 0, number.vt);
    benchmark::DoNotOptimize(value);
  }
}

BENCHMARK(textPlain);
BENCHMARK(textBstr);
BENCHMARK(copyPlain);
BENCHMARK(copyVariant);
BENCHMARK_CAPTURE(numberTextPlain, integer, 1234567);
BENCHMARK_CAPTURE(numberTextVariant, integer, tv::Variant(1234567));
BENCHMARK_CAPTURE(numberTextPlain, fraction, 1234.56789012345);
BENCHMARK_CAPTURE(numberTextVariant, fraction, tv::Variant(1234.56789012345));

}  // namespace
