// Saving and loading a rowset, beside the same records written and read by hand, and beside zlib alone on the same
// bytes.

#include "rowset/surface/saved_rows.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <zlib.h>

#include <filesystem>

#include "archive/endpoints.h"
#include "core/collection.h"
#include "core/variants.h"
#include "rowset/surface/cqe_rowset.h"
#include "session/cqe_session.h"

namespace {

using namespace tv;

// Times saving and loading of generated rows in several formats. CountedRows supplies the records;
// save and load take them through a rowset, while saveByHand and loadByHand use the archive
// classes directly and show how much of the time is the format's. All write to one file in a
// temporary directory, each replacing the one before, and report adds memory and file size to the
// times. The loading benchmarks write their file before the timed loop.
constexpr std::size_t columnCount = 8;
constexpr std::u16string_view columnValue = u"ColumnValue";

// Texts, numbers and whole numbers in turn.
class CountedRows final : public RowSource {
 public:
  explicit CountedRows(std::int64_t count) : count_(count), values_(columnCount) {}

  QERowsetStateEnum state() override { return QERowsetOpen; }
  void close() override {}
  ColumnFields columnFields() override {
    std::vector<FieldDescription> fields;
    for (std::size_t i = 0; i < columnCount; ++i)
      fields.push_back({.name = u"F", .type = i % 4 == 3 ? QENumberValue : i % 2 ? QEStringValue : QEInt32sValue});
    return fields;
  }
  Landing move(RowMove move) override {
    // Rows are numbered from 0, and any move but First goes one on. With a count of 3, rows 0 to 2
    // exist and the move to 3 gives NoRow.
    row_ = move == RowMove::First ? 0 : row_ + 1;
    for (std::size_t i = 0; i < columnCount; ++i) {
      if (i % 4 == 3) values_[i] = Variant(static_cast<double>(row_) / 7);
      else if (i % 2 == 0) values_[i] = Variant(static_cast<std::int32_t>(row_));
      else if (row_ == 0) values_[i] = Variant(u"a text of a common length");
    }
    return row_ < count_ ? Landing::Row : Landing::NoRow;
  }
  void read(std::size_t column, Variant& value) override { value = values_[column]; }
  // Lends the stored value without a copy. The pointer stays valid, but the next move changes what
  // it points to.
  const Variant* keptValue(std::size_t column) override { return &values_[column]; }

 private:
  const std::int64_t count_;
  std::int64_t row_ = 0;
  std::vector<Variant> values_;
};

const std::filesystem::path& directory() {
  static const struct Directory {
    // The process id keeps runs at the same time apart. The path is initialized before the
    // constructor body creates the directory, and the static's destructor removes it with its
    // files at exit.
    std::filesystem::path path = std::filesystem::temp_directory_path() / ("tvqe-bench-" + std::to_string(getpid()));
    Directory() { std::filesystem::create_directory(path); }
    ~Directory() { std::filesystem::remove_all(path); }
  } directory;
  return directory.path;
}
std::u16string fileName() { return (directory() / "rows").u16string(); }

void writeByHand(std::int64_t count, QESaveFormatEnum format) {
  saveArchive(format, {.fileName = fileName()}, u"", [&](RecordWriter& archive) {
    CountedRows rows(count);
    // Each begin has its end, and loadByHand must ask for the same tags and names in the same
    // order.
    archive.beginRecord(tag::rowsetData);
    for (Landing landing = rows.move(RowMove::First); landing == Landing::Row; landing = rows.move(RowMove::Next)) {
      archive.beginRecord(tag::row);
      archive.beginCollection(tag::columnValues, columnCount);
      for (std::size_t i = 0; i < columnCount; ++i) archive.writeVariant(columnValue, *rows.keptValue(i));
      archive.endCollection();
      archive.endRecord();
    }
    archive.endRecord();
  });
}

void saveRowset(const ComPtr<CQESession>& session, std::int64_t count, QESaveFormatEnum format) {
  const ComPtr<IQERowset> rowset =
      make<CQERowset>(session->sessionLink(), RowsetDescription{}, std::make_unique<CountedRows>(count));
  rowset->MoveFirst();
  // A failed save would be timed as a very fast one, so the program stops.
  if (FAILED(rowset->Encapsulate(Variant(fileName()), format, 0, QEEncapsulateRowset_Default, nullptr))) std::abort();
}

void report(benchmark::State& state) {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives ru_maxrss in kilobytes. It is the highest use of the whole process so far, so
  // benchmarks that ran earlier count too; only one run alone shows its own peak.
  state.counters["peakMB"] = static_cast<double>(usage.ru_maxrss) / 1024;
  state.counters["fileMB"] = static_cast<double>(std::filesystem::file_size(directory() / "rows")) / 1e6;
}

void saveByHand(benchmark::State& state, QESaveFormatEnum format) {
  for (auto _ : state) writeByHand(state.range(), format);
  report(state);
}
void save(benchmark::State& state, QESaveFormatEnum format) {
  const auto session = make<CQESession>();
  for (auto _ : state) saveRowset(session, state.range(), format);
  report(state);
}

void loadByHand(benchmark::State& state, QESaveFormatEnum format) {
  writeByHand(state.range(), format);
  for (auto _ : state) {
    LoadedArchive loaded(format, {.fileName = fileName()});
    RecordReader& archive = loaded.reader();
    archive.beginRecord(tag::rowsetData);
    // The number of rows comes from the benchmark's argument, not from the file, and must be the
    // one writeByHand was given above. The number of columns does come from the archive.
    for (std::int64_t row = 0; row < state.range(); ++row) {
      archive.beginRecord(tag::row);
      const std::uint32_t count = archive.beginCollection(tag::columnValues);
      for (std::uint32_t i = 0; i < count; ++i) {
        const Variant value = archive.readVariant(columnValue);  // the host's own, as below
        benchmark::DoNotOptimize(value);
      }
      archive.endCollection();
      archive.endRecord();
    }
  }
  report(state);
}
void load(benchmark::State& state, QESaveFormatEnum format) {
  const auto session = make<CQESession>();
  saveRowset(session, state.range(), format);
  for (auto _ : state) {
    ComPtr<IQERowset> rowset;
    if (FAILED(session->LoadRowset(Variant(fileName()), format, rowset.put()))) std::abort();
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    for (; !ask(rowset.get(), &IQERowset::get_EOF, VARIANT_TRUE); rowset->MoveNext())
      for (const auto& column : columns) {
        Variant value;
        column->get_Value(&value);
        benchmark::DoNotOptimize(value);
      }
  }
  report(state);
}

void compressAlone(benchmark::State& state) {
  writeByHand(state.range(), QESaveFormat_Default);
  MemorySink bytes;
  FileSource file(fileName());
  // The file is in memory before the loop, so only zlib is timed.
  copyAll(file, bytes);
  for (auto _ : state) {
    // compressBound is the most that the result can take, so compress2 cannot run out of room.
    // size goes in as that room and comes out as the compressed length, which is why it is set
    // anew in each iteration.
    std::vector<Bytef> target(compressBound(bytes.bytes.size()));
    uLongf size = target.size();
    compress2(target.data(), &size, reinterpret_cast<const Bytef*>(bytes.bytes.data()), bytes.bytes.size(), 3);
    benchmark::DoNotOptimize(size);
  }
}

void writeXml(benchmark::State& state) {
  const auto session = make<CQESession>();
  for (auto _ : state) {
    // A new rowset for each iteration, so each starts from the first row of a fresh source.
    const ComPtr<IQERowset> rowset =
        make<CQERowset>(session->sessionLink(), RowsetDescription{}, std::make_unique<CountedRows>(state.range()));
    rowset->MoveFirst();
    if (FAILED(rowset->WriteXml(Bstr(fileName()).get(), VARIANT_TRUE, QERowsetXml_Default, 0))) std::abort();
  }
  report(state);
}

// Begins with Arg so that it can follow an arrow in the registrations below.
#define ROWS Arg(1'000'000)->Unit(benchmark::kMillisecond)
BENCHMARK_CAPTURE(saveByHand, binary, QESaveFormat_Default)->ROWS;
BENCHMARK_CAPTURE(save, binary, QESaveFormat_Default)->ROWS;
BENCHMARK_CAPTURE(loadByHand, binary, QESaveFormat_Default)->ROWS;
BENCHMARK_CAPTURE(load, binary, QESaveFormat_Default)->ROWS;
BENCHMARK(compressAlone)->ROWS;
BENCHMARK_CAPTURE(save, compressed, QESaveFormat_CompressData)->ROWS;
BENCHMARK_CAPTURE(saveByHand, xml, QESaveFormat_Xml)->ROWS;
BENCHMARK_CAPTURE(save, xml, QESaveFormat_Xml)->ROWS;
BENCHMARK(writeXml)->ROWS;
BENCHMARK_CAPTURE(loadByHand, xml, QESaveFormat_Xml)->ROWS;
BENCHMARK_CAPTURE(load, xml, QESaveFormat_Xml)->ROWS;
// Ten times the rows of the others: if memory does not depend on the number of rows, peakMB stays
// about the same. The peak of a process never falls, so run earlier these two would hide the
// figures of the smaller ones.
BENCHMARK_CAPTURE(save, binary, QESaveFormat_Default)->Arg(10'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load, binary, QESaveFormat_Default)->Arg(10'000'000)->Unit(benchmark::kMillisecond);

}  // namespace
