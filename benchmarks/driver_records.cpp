// A list of field descriptions, copied and freed: records of the driver contract beside plain
// structs that hold the same texts.

#include <benchmark/benchmark.h>

#include <string>

#include "driverkit/records.h"

namespace {

constexpr int fieldCount = 10'000;

std::u16string numbered(std::u16string text, int number) {
  // Digits are ASCII and widen to the same UTF-16 units: number 42 gives "Customer name 42".
  for (char digit : std::to_string(number)) text += static_cast<char16_t>(digit);
  return text;
}

void copyRecords(benchmark::State& state) {
  std::vector<tv::Owned<DbFieldInfo>> fields(fieldCount);
  for (int i = 0; i < fieldCount; ++i) {
    // The three texts have 15 units or more, past the small buffers of the usual standard
    // libraries, so in the plain structs too a copied text needs an allocation.
    fields[i]->name = tv::newText(numbered(u"Customer name ", i));
    fields[i]->expressionText = tv::newText(numbered(u"Customers.Name ", i));
    fields[i]->description = tv::newText(numbered(u"The name that the customer is known by ", i));
  }
  for (auto _ : state) {
    // The copy ends with the pass, so the time covers both copying and freeing 10,000 fields.
    auto copy = fields;
    benchmark::DoNotOptimize(copy.data());
  }
}
BENCHMARK(copyRecords);

// The three texts are set to the same values as in copyRecords; the other members keep their
// defaults and are there to be copied along.
struct PlainField {
  void* table = nullptr;
  std::uint32_t kind = 1;
  std::u16string name;
  std::u16string expression;
  std::uint32_t summary = 0;
  std::u16string description;
  std::uint32_t type = 255, size = 0, attributes = 0, precision = 0;
};

void copyPlainStructs(benchmark::State& state) {
  std::vector<PlainField> fields(fieldCount);
  for (int i = 0; i < fieldCount; ++i) {
    fields[i].name = numbered(u"Customer name ", i);
    fields[i].expression = numbered(u"Customers.Name ", i);
    fields[i].description = numbered(u"The name that the customer is known by ", i);
  }
  for (auto _ : state) {
    auto copy = fields;
    benchmark::DoNotOptimize(copy.data());
  }
}
BENCHMARK(copyPlainStructs);

}  // namespace
