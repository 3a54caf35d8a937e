/*
 * Checks the layers between an archive's records and its file or stream: header, compression,
 * encryption and Base64. Data goes through writeLayers into a MemorySink and comes back through a
 * LayeredSource, which is given only the bytes and has to learn the layers from them. Other tests
 * hold the exact stored bytes fixed, or feed damaged ones and expect a certain code. The last one
 * covers Spool, which holds the data before it is layered.
 */
#include "archive/layers.h"

#include <gtest/gtest.h>
#include <tvqe/results.h>
#include <zlib.h>

#include <random>

#include "archive/base64.h"
#include "archive/compression.h"
#include "archive/endpoints.h"
#include "archive/stream_header.h"
#include "core/errors.h"
#include "engine/archive/archive_bytes.h"
#include "engine/archive/byte_stream.h"
#include "temporary_directory.h"

namespace tv {
namespace {

// The size is the seed, so the same size gives the same bytes on each run. Only 50 different
// values occur, which leaves something to compress.
std::vector<std::byte> randomBytes(std::size_t size) {
  std::mt19937 random(static_cast<unsigned>(size));
  std::vector<std::byte> bytes(size);
  for (std::byte& byte : bytes) byte = static_cast<std::byte>(random() % 50);
  return bytes;
}

// Only a QEException becomes a code. Other exceptions pass through and fail the test.
HRESULT resultOf(auto call) {
  try {
    call();
    return S_OK;
  } catch (const QEException& exception) {
    return exception.result();
  }
}

TEST(ArchiveLayers, EachCombinationIsReadBackWithoutBeingTold) {
  const TemporaryDirectory directory;
  for (const std::size_t size : {0, 1, 16, 64'511, 64'512, 65'537, 200'000, 1'200'000}) {
    const std::vector<std::byte> data = randomBytes(size);
    for (int combination = 0; combination < 8; ++combination) {
      // The three bits of the number switch the three layers: 5 sets the first and the third.
      const SaveLayers layers{(combination & 1) != 0, (combination & 2) != 0, (combination & 4) != 0};
      Spool spool(directory.path());
      spool.write(data);
      MemorySink sink;
      writeLayers(spool, layers, sink);
      if (combination == 2) {
        // Encryption keeps the length of the data, so what is added is the same 36 bytes for each
        // size.
        EXPECT_EQ(sink.bytes.size(), size + 36);  // encrypted only
      }
      // Isn't told of the layers.
      LayeredSource source(std::make_unique<MemorySource>(std::move(sink.bytes)));
      EXPECT_EQ(readAll(source), data) << size << " bytes, combination " << combination;
    }
  }
}

TEST(ArchiveLayers, HaveTheBytesThatStoredFilesHave) {
  const auto header = [](StreamHeader header) {
    MemorySink sink;
    WriteStreamHeader(header, sink);
    return hexOf(sink.bytes);
  };
  // The 12 is the header's own length in hex, 18 bytes. With an uncompressed size it is 14, for 20
  // bytes, and 1000 appears as 03 E8, high byte first.
  EXPECT_EQ(header({}), "51 45 4E 47 01 00 00 00 00 12 00 00 00 00 00 00 00 00");
  EXPECT_EQ(header({.uncompressedSize = 1000, .initVector = {}}),
            "51 45 4E 47 01 00 00 00 00 14 00 00 00 01 00 00 03 E8 01 00");

  const auto deflated = [](std::string_view text) {
    MemorySink sink;
    DeflatingSink deflating(sink);
    deflating.write(bytesOf(text));
    deflating.finish();
    return hexOf(sink.bytes);
  };
  // A whole zlib stream, even for no data: 78 5E begins it, and an Adler-32 checksum ends it,
  // which is 1 for nothing.
  EXPECT_EQ(deflated(""), "78 5E 03 00 00 00 00 01");
  EXPECT_EQ(deflated("abc"), "78 5E 4B 4C 4A 06 00 02 4D 01 27");

  CipherBlock vector;
  for (std::size_t i = 0; i < vector.size(); ++i) vector[i] = static_cast<std::byte>(i);
  std::vector<std::byte> zeros(32);
  // Encrypting zeros shows the cipher's bare key stream, so a change to the key, the vector or the
  // mode alters these bytes.
  CfbStream(streamEncryptionKey(), vector, true).transform(zeros);
  EXPECT_EQ(hexOf(zeros),
            "37 A1 74 11 B0 B2 CF 25 49 3F 6D 81 13 9E 29 0A 3D A4 AE 53 C3 BE 53 BA D5 9F F3 72 16 32 8A 54");

  EXPECT_EQ(Base64Encode(bytesOf("abc")), u"YWJj");
  // One byte gives two signs of padding, and two bytes, as below, give one.
  EXPECT_EQ(Base64Encode(bytesOf("\xFF")), u"/w==");
  EXPECT_EQ(Base64Decode(u"YWI="), bytesOf("ab"));
}

// What is compressed in several pieces is one stream for everyone, and no larger than it would be in one piece.
TEST(ArchiveLayers, LongDataIsOneCompressedStream) {
  // The part is shorter than deflate's window of 32 KB, so each repeat can refer to the one
  // before. Pieces compressed without a view of what precedes them would lose this at each border.
  const std::vector<std::byte> part = randomBytes(30'000);
  std::vector<std::byte> data;
  while (data.size() < 20'000'000) data.insert(data.end(), part.begin(), part.end());
  MemorySink sink;
  DeflatingSink deflating(sink);
  deflating.write(data);
  deflating.finish();
  std::vector<std::byte> back(data.size());
  uLongf size = back.size();
  // Expects a single zlib stream and checks its sum at the end.
  ASSERT_EQ(uncompress(reinterpret_cast<Bytef*>(back.data()), &size, reinterpret_cast<const Bytef*>(sink.bytes.data()),
                       sink.bytes.size()),
            Z_OK);
  EXPECT_TRUE(back == data);
  std::vector<Bytef> alone(compressBound(data.size()));
  uLongf sizeAlone = alone.size();
  compress2(alone.data(), &sizeAlone, reinterpret_cast<const Bytef*>(data.data()), data.size(), 3);
  // Allows a twentieth more than zlib needs in one go at level 3.
  EXPECT_LE(sink.bytes.size(), sizeAlone + sizeAlone / 20);
}

TEST(ArchiveLayers, LaterSectionsOfAHeaderAreSkipped) {
  // 24 bytes long: the last six are of a section that nobody knows yet.
  auto bytes = fromHex("51 45 4E 47 02 00 00 00 00 18 00 00 00 00 00 00 00 00 01 02 03 04 05 06 41");
  LayeredSource source(std::make_unique<MemorySource>(std::move(bytes)));
  EXPECT_EQ(readAll(source), bytesOf("A"));
}

TEST(ArchiveLayers, DamageIsFound) {
  // The first case differs from a good header only in the 01 before its last byte's end. The
  // flipped byte is 4B where the stream of "abc" has 4A: it still unpacks, and the checksum tells.
  // The asterisk is no letter of Base64.
  const struct {
    const char* name;
    std::vector<std::byte> bytes;
    HRESULT result;
  } cases[] = {
      {"newer compression", fromHex("51454E4701000000001400000001000003E80101"), QE_E_NEWER_FORMAT},
      {"cut header", fromHex("51454E470100000000"), QE_E_END_OF_FILE},
      {"cut compressed data", fromHex("51454E4701000000001400000001000003E80100785E4B"), QE_E_COMPRESSION},
      {"flipped byte", fromHex("51454E4701000000001400000001000000030100785E4B4C4B0600024D0127"), QE_E_COMPRESSION},
      {"no Base64", bytesOf("BASE64++YW*j"), QE_E_ENCODING},
  };
  for (const auto& damaged : cases)
    EXPECT_EQ(resultOf([&] {
                LayeredSource source(std::make_unique<MemorySource>(damaged.bytes));
                readAll(source);
              }),
              damaged.result)
        << damaged.name;
}

TEST(ArchiveLayers, DamageIsFoundHoweverSlowlyTheDataComes) {
  ByteStream stream;
  // Each read brings one byte, so the checksum arrives long after the text it belongs to.
  stream.bytesPerCall = 1;
  for (const std::byte byte : fromHex("51454E4701000000001400000001000000030100785E4B4C4B0600024D0127"))
    stream.bytes += static_cast<char>(byte);
  LayeredSource source(std::make_unique<StreamSource>(&stream));
  std::array<std::byte, 100> buffer;
  // The buffer has room for far more than the three bytes of text, so this one read runs to the
  // end of the stream and has to report the damage itself.
  EXPECT_EQ(resultOf([&] { source.read(buffer); }), QE_E_COMPRESSION);
}

TEST(Spool, SpillsToAFileThatNobodySeesAndCanBeChanged) {
  const TemporaryDirectory directory;
  Spool spool(directory.path(), 1000);
  std::vector<std::byte> data = randomBytes(10'050);
  // Pieces of 150 bytes don't meet the limit of 1000 exactly: the seventh brings the sum from 900
  // to 1050.
  for (std::size_t i = 0; i < data.size(); i += 150) spool.write(Bytes(data).subspan(i, 150));
  // Though the data is ten times the limit, the folder shows no file.
  EXPECT_TRUE(std::filesystem::is_empty(directory.path()));
  // The ten bytes from 1049 lie across the end of the seventh piece, and those from 10'040 are the
  // last of the data.
  for (const std::size_t position : {0, 17, 1049, 9'990, 10'040}) {
    std::ranges::fill(std::span(data).subspan(position, 10), std::byte{0xEE});
    spool.overwrite(position, Bytes(data).subspan(position, 10));
  }
  MemorySink sink;
  spool.copyTo(sink);
  EXPECT_EQ(sink.bytes, data);
}

}  // namespace
}  // namespace tv
