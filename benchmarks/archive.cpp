/*
 * Times writing the same 100,000 rows as an archive and as bare values, and compressing them. One
 * function fills a spool through a TslvWriter and serves three of the four benchmarks: two send
 * the spool through writeLayers into a sink that adds up lengths, and the zlib one takes the
 * spool's bytes before its loop starts. The bare version copies equal values into a buffer that is
 * allocated once, ahead of the timing.
 */
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "archive/layers.h"
#include "archive/tslv_archive.h"

// 100,000 records of 8 values: the archive beside the bare values, with texts as UTF-8, in memory that is there
// already; and the compressed archive, with all that goes before, beside zlib alone on the same bytes.
namespace {

using namespace tv;

constexpr int recordCount = 100'000;

class CountingSink final : public ByteSink {
 public:
  // Adds up the lengths and drops the data, so that storing the output is no part of the time.
  void write(Bytes data) override { size += data.size(); }
  void finish() override {}
  std::size_t size = 0;
};

void writeRecords(Spool& spool) {
  TslvWriter writer(spool);
  writer.beginRecord(tag::rowsetData, 0, defaultRecordVersion);
  for (int i = 0; i < recordCount; ++i) {
    writer.beginRecord(tag::row, 0, defaultRecordVersion);
    for (int value = 0; value < 4; ++value) writer.writeInt32(u"", i + value);
    for (int value = 0; value < 2; ++value) writer.writeDouble(u"", i / 7.0);
    for (int value = 0; value < 2; ++value) writer.writeString(u"", u"a text of a common length");
    writer.endRecord();
  }
  // Closes the rowsetData record, which has to stay open around the rows nested in it.
  writer.endRecord();
}

std::vector<std::byte> archiveBytes() {
  Spool spool("/tmp");
  writeRecords(spool);
  MemorySink sink;
  spool.copyTo(sink);
  // bytes is a member of a local object, which a return doesn't move by itself: without std::move
  // the whole archive would be copied.
  return std::move(sink.bytes);
}

void writePlain(benchmark::State& state) {
  // A record takes 4 * 4 + 2 * 8 + 2 * (4 + 25) = 90 bytes. append checks no bounds, so further
  // values need a higher limit here.
  constexpr std::size_t mostPerRecord = 100;
  const auto target = std::make_unique<char[]>(recordCount * mostPerRecord);
  std::size_t size = 0;
  for (auto _ : state) {
    char* end = target.get();
    const auto append = [&](const auto& value) {
      std::memcpy(end, &value, sizeof value);
      end += sizeof value;
    };
    const auto appendText = [&](std::u16string_view text) {
      append(static_cast<std::uint32_t>(text.size()));
      // Narrows a UTF-16 unit to one byte, which gives UTF-8 for ASCII texts like the one below.
      end = std::transform(text.begin(), text.end(), end, [](char16_t c) { return static_cast<char>(c); });
    };
    for (int i = 0; i < recordCount; ++i) {
      for (int value = 0; value < 4; ++value) append(i + value);
      for (int value = 0; value < 2; ++value) append(i / 7.0);
      for (int value = 0; value < 2; ++value) appendText(u"a text of a common length");
    }
    size = static_cast<std::size_t>(end - target.get());
    benchmark::DoNotOptimize(target.get());
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}
void writeArchive(benchmark::State& state) {
  std::uint64_t size = 0;
  for (auto _ : state) {
    Spool spool("/tmp");
    writeRecords(spool);
    CountingSink sink;
    writeLayers(spool, {}, sink);
    size = sink.size;
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}

void compressPlain(benchmark::State& state) {
  // Made before the loop, so that the writing isn't timed.
  const std::vector<std::byte> bytes = archiveBytes();
  for (auto _ : state) {
    std::vector<Bytef> target(compressBound(bytes.size()));
    // Goes in as the buffer's capacity and comes out as the compressed length.
    uLongf size = target.size();
    compress2(target.data(), &size, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size(), 3);
    benchmark::DoNotOptimize(size);
  }
}
void compressArchive(benchmark::State& state) {
  for (auto _ : state) {
    Spool spool("/tmp");
    writeRecords(spool);
    CountingSink sink;
    writeLayers(spool, {.compress = true}, sink);
    benchmark::DoNotOptimize(sink.size);
  }
}

BENCHMARK(writePlain);
BENCHMARK(writeArchive);
BENCHMARK(compressPlain);
BENCHMARK(compressArchive);

}  // namespace
