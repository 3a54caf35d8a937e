// A million rows are tested against: first = 7 AND (second IN (100 values) OR second BETWEEN two more), with the
// engine's criteria and with the same test written by hand.
#include <benchmark/benchmark.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "criteria/compiled_criteria.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

constexpr std::int32_t rowCount = 1'000'000;

// Two columns of integers, fractions or texts.
template <class MakeValue>
std::vector<Variant> makeRows(MakeValue&& makeValue) {
  // Row by row: row r has its first column at 2 * r and its second at 2 * r + 1, which Rows and
  // testByHand rely on.
  std::vector<Variant> values;
  values.reserve(2 * rowCount);
  // The default seed gives the same rows on each run and for both ways of testing, so their match
  // counts can be compared.
  std::minstd_rand random;
  for (std::int32_t i = 0; i < rowCount; ++i) {
    // About seven rows in eight get a 7 and pass the first condition; the second column is spread
    // over 0 to 999.
    values.push_back(makeValue(random() % 8 ? 7 : 3));
    values.push_back(makeValue(static_cast<std::int32_t>(random() % 1000)));
  }
  return values;
}

// Shows the flat vector to the criteria as one row at a time. The caller moves on by raising row;
// the vector is held by reference and has to outlive this.
struct Rows final : RowValues {
  explicit Rows(const std::vector<Variant>& values) : values(values) {}
  const VARIANT& value(std::size_t column) override { return values[row * 2 + column]; }
  const std::vector<Variant>& values;
  std::size_t row = 0;
};

template <class MakeValue>
void testCriteria(benchmark::State& state, MakeValue&& makeValue) {
  const auto session = make<CQESession>();
  const std::vector<Variant> values = makeRows(makeValue);
  ComPtr<IQESummaryField> fields[2];
  for (auto& field : fields) session->CreateSummaryField(field.put());
  // Makes a node that compares the field of a column with a value, which may also be an array or a
  // range.
  const auto condition = [&](std::size_t column, const Variant& value) {
    ComPtr<IQERangeInfoNode> node;
    session->CreateRangeInfoNode(node.put());
    node->put_Value(value);
    node->put_Field(fields[column].get());
    return node;
  };
  SafeArray list(VT_VARIANT, 100);
  // The list is 0, 10, ... 990. detach gives the value up to the array, so the temporary Variant
  // doesn't free a text that the array now holds.
  for (std::int32_t i = 0; i < 100; ++i) ArrayAccess<VARIANT>(list.get())[i] = makeValue(i * 10).detach();
  ComPtr<IQERangeValue> range;
  session->CreateRangeValue(range.put());
  range->put_StartValue(makeValue(300));
  range->put_EndValue(makeValue(400));

  const auto root = condition(0, makeValue(7));
  // The second column's node takes the list, and the range is ORed to it before the whole is ANDed
  // to the first column's node, which gives the brackets of the condition.
  const auto either = condition(1, Variant(std::move(list), VT_VARIANT));
  either->AppendORedCriteria(condition(1, Variant(range.get())).get());
  root->AppendANDedCriteria(either.get());
  // The comparison as a number is the column's index: 1 for the second field, 0 for the first.
  const auto resolve = [&](IQEField* field) -> FieldSource { return std::size_t{field == fields[1].get()}; };
  // Compiled once, outside the loop, so that the matching alone is timed.
  CompiledCriteria criteria(root.get(), resolve, false);

  std::size_t matches = 0;
  for (auto _ : state) {
    matches = 0;
    Rows rows(values);
    for (; rows.row < rowCount; ++rows.row) matches += criteria.matches(rows);
  }
  // Equal counts from testCriteria and testByHand for the same kind of value show that both apply
  // the same test. Of the 1,000 possible second values 100 are in the list and 101 in the range,
  // with 11 in both, so 190 match: about 166,000 rows in a million.
  state.counters["matches"] = static_cast<double>(matches);
  state.SetItemsProcessed(state.iterations() * rowCount);
}

template <class MakeValue, class IsMatch>
void testByHand(benchmark::State& state, MakeValue&& makeValue, IsMatch&& isMatch) {
  const std::vector<Variant> values = makeRows(makeValue);
  std::size_t matches = 0;
  for (auto _ : state) {
    matches = 0;
    for (std::size_t row = 0; row < rowCount; ++row) matches += isMatch(values[row * 2], values[row * 2 + 1]);
  }
  state.counters["matches"] = static_cast<double>(matches);
  state.SetItemsProcessed(state.iterations() * rowCount);
}

Variant integer(std::int32_t number) { return Variant(number); }
Variant fraction(std::int32_t number) { return Variant(number / 10.0); }
Variant text(std::int32_t number) {
  const std::u16string digits = toText(std::int64_t{number});
  // Zeros up to four digits, as in "Customer 0007", make texts sort as their numbers do, which the
  // range and the binary search need. A number of more than four digits would make the subtraction
  // wrap around.
  return Variant(u"Customer " + std::u16string(4 - digits.size(), u'0') + digits);
}

void integersByHand(benchmark::State& state) {
  std::vector<std::int32_t> list;
  for (std::int32_t i = 0; i < 100; ++i) list.push_back(i * 10);
  testByHand(state, integer, [&](const VARIANT& first, const VARIANT& second) {
    // The type is tested before the value is read, since lVal means something for VT_I4 alone. The
    // list was filled in ascending order, as binary_search requires.
    return first.vt == VT_I4 && first.lVal == 7 && second.vt == VT_I4 &&
           (std::ranges::binary_search(list, second.lVal) || (second.lVal >= 300 && second.lVal <= 400));
  });
}

void fractionsByHand(benchmark::State& state) {
  std::vector<double> list;
  // Multiplied as an integer and then divided, just as fraction(i * 10) does it, so that equal
  // numbers are equal doubles.
  for (std::int32_t i = 0; i < 100; ++i) list.push_back(i * 10 / 10.0);
  testByHand(state, fraction, [&](const VARIANT& first, const VARIANT& second) {
    return first.vt == VT_R8 && first.dblVal == 0.7 && second.vt == VT_R8 &&
           (std::ranges::find(list, second.dblVal) != list.end() || (second.dblVal >= 30 && second.dblVal <= 40));
  });
}

// Without regard to case, as the criteria do it.
void textsByHand(benchmark::State& state) {
  const auto lower = [](const VARIANT& value) { return toLower(view(value.bstrVal)); };
  std::vector<std::u16string> list;
  for (std::int32_t i = 0; i < 100; ++i) list.push_back(lower(text(i * 10)));
  const std::u16string seven = lower(text(7));
  const std::u16string start = lower(text(300));
  const std::u16string end = lower(text(400));
  testByHand(state, text, [&](const VARIANT& first, const VARIANT& second) {
    // Texts are lowered anew for each comparison. A row that fails on its first column returns
    // before its second text is lowered.
    if (first.vt != VT_BSTR || lower(first) != seven || second.vt != VT_BSTR) return false;
    const std::u16string value = lower(second);
    return std::ranges::binary_search(list, value) || (value >= start && value <= end);
  });
}

BENCHMARK_CAPTURE(testCriteria, integers, integer)->Unit(benchmark::kMillisecond);
BENCHMARK(integersByHand)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(testCriteria, fractions, fraction)->Unit(benchmark::kMillisecond);
BENCHMARK(fractionsByHand)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(testCriteria, texts, text)->Unit(benchmark::kMillisecond);
BENCHMARK(textsByHand)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tv
