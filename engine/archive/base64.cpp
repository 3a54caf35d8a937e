/*
 * Converts bytes to Base64 text and back, for whole strings and for streams. Two functions handle
 * one group of 3 bytes or 4 characters, and their callers cut the data at group borders. The sink
 * carries up to 2 bytes from one write to the next, so finish() must follow to pad them. The
 * source decodes block by block and puts off the error for foreign text until more data is asked
 * for.
 */
#include "archive/base64.h"

#include <tvqe/results.h>

#include <algorithm>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
// Both marks lie above the largest character value, 63, so one comparison with padding catches
// either.
constexpr std::uint32_t padding = 64;
constexpr std::uint32_t invalid = 65;

constexpr auto characterValues = [] {
  std::array<std::uint8_t, 256> values;
  values.fill(invalid);
  for (std::size_t i = 0; i < alphabet.size(); ++i)
    values[static_cast<unsigned char>(alphabet[i])] = static_cast<std::uint8_t>(i);
  values['='] = padding;
  return values;
}();

// 1 to 3 bytes of one group.
template <class Character>
void encodeGroup(const std::byte* bytes, std::size_t count, Character* text) {
  std::uint32_t group = 0;
  // Missing bytes count as zero, which keeps the group at 24 bits.
  for (std::size_t i = 0; i < 3; ++i) group = group << 8 | (i < count ? std::to_integer<std::uint32_t>(bytes[i]) : 0);
  // Bytes fill one character more than their number, and the rest is padding. The single byte 0x4D
  // gives the group 0x4D0000, whose first values are 19 and 16: TQ==.
  for (std::size_t i = 0; i < 4; ++i)
    text[i] = static_cast<Character>(i <= count ? alphabet[group >> (18 - 6 * i) & 63] : '=');
}

[[noreturn]] void fail() { throw QEException(QE_E_ENCODING, message::encodingFailed); }

// The number of bytes, 0 for what is no Base64. What stands in the last place and is no character of the alphabet is
// taken for padding.
template <class Character>
std::size_t decodeGroup(const Character* text, std::byte* bytes) {
  std::uint32_t values[4];
  for (std::size_t i = 0; i < 4; ++i) {
    // Without the unsigned type, a negative char would pass the check below and index in front of
    // the table.
    const auto character = static_cast<std::make_unsigned_t<Character>>(text[i]);
    if (character > 127) return 0;
    values[i] = characterValues[character];
  }
  // The first two characters must carry data, since even one byte needs both; padding may begin at
  // the third.
  if (values[0] >= padding || values[1] >= padding || values[2] > padding) return 0;
  const std::size_t count = values[2] == padding ? 1 : values[3] >= padding ? 2 : 3;
  // The mask turns padding, 64, into zero bits. TQ== gives 19 << 18 | 16 << 12, which is 0x4D0000,
  // and one byte is taken from it.
  const std::uint32_t group = values[0] << 18 | values[1] << 12 | (values[2] & 63) << 6 | (count == 3 ? values[3] : 0);
  for (std::size_t i = 0; i < count; ++i) bytes[i] = static_cast<std::byte>(group >> (16 - 8 * i));
  return count;
}

}  // namespace

std::u16string Base64Encode(Bytes bytes) {
  // Rounds up to whole groups: 4 bytes need 8 characters, and no bytes give an empty text.
  std::u16string text((bytes.size() + 2) / 3 * 4, u'=');
  char16_t* group = text.data();
  for (; !bytes.empty(); group += 4) {
    const std::size_t count = std::min<std::size_t>(bytes.size(), 3);
    encodeGroup(bytes.data(), count, group);
    bytes = bytes.subspan(count);
  }
  return text;
}

std::vector<std::byte> Base64Decode(std::u16string_view text) {
  if (text.size() % 4 != 0) fail();
  std::vector<std::byte> bytes(text.size() / 4 * 3);
  std::size_t size = 0;
  for (std::size_t i = 0; i < text.size(); i += 4) {
    const std::size_t count = decodeGroup(&text[i], &bytes[size]);
    // A group of fewer than 3 bytes holds padding and may stand only at the end.
    if (count == 0 || (count < 3 && i + 4 < text.size())) fail();
    size += count;
  }
  bytes.resize(size);
  return bytes;
}

void Base64Sink::write(Bytes data) {
  if (!pending_.empty()) {
    // Completes the group begun by earlier writes. With 2 bytes held and 5 new ones, 1 goes here,
    // 3 form a group of their own and 1 is held for the next call.
    const std::size_t missing = std::min(3 - pending_.size(), data.size());
    pending_.insert(pending_.end(), data.begin(), data.begin() + static_cast<std::ptrdiff_t>(missing));
    data = data.subspan(missing);
    if (pending_.size() < 3) return;
  }
  // Here pending_ holds either nothing or a full group, so the division counts exactly the groups
  // written below.
  std::vector<std::byte> text((pending_.size() + data.size()) / 3 * 4);
  std::byte* group = text.data();
  if (!pending_.empty()) {
    encodeGroup(pending_.data(), 3, group);
    group += 4;
    pending_.clear();
  }
  for (; data.size() >= 3; data = data.subspan(3), group += 4) encodeGroup(data.data(), 3, group);
  pending_.assign(data.begin(), data.end());
  inner_.write(text);
}

void Base64Sink::finish() {
  if (!pending_.empty()) {
    std::byte group[4];
    encodeGroup(pending_.data(), pending_.size(), group);
    inner_.write(group);
    pending_.clear();
  }
  inner_.finish();
}

void Base64Source::decodeMore() {
  if (isBehindText_) fail();
  std::array<std::byte, 65'536> text;
  // The block's length is a multiple of 4, so no group is split between two calls. A plain read
  // could return less before the end, which the next line would take for the end.
  const std::size_t size = readFully(inner_, text);
  isAtEnd_ = size < text.size();
  decoded_.resize(size / 4 * 3);
  position_ = 0;
  std::size_t decoded = 0;
  for (std::size_t i = 0; i + 4 <= size; i += 4) {
    const std::size_t count = decodeGroup(reinterpret_cast<const char*>(&text[i]), &decoded_[decoded]);
    decoded += count;
    if (count == 3) continue;
    isBehindText_ = count == 0;
    // This overrides the end found above: after a foreign group the source isn't at its end, so
    // the next call gets to fail() instead of reporting a normal end.
    isAtEnd_ = count > 0;  // whatever follows the padding isn't part of the data
    break;
  }
  decoded_.resize(decoded);
}

std::size_t Base64Source::read(std::span<std::byte> buffer) {
  // A block can decode to nothing, for instance when the text ended exactly with the block before;
  // the loop then finds the end or lets decodeMore() throw.
  while (position_ == decoded_.size()) {
    if (isAtEnd_) return 0;
    decodeMore();
  }
  const std::size_t count = std::min(buffer.size(), decoded_.size() - position_);
  std::copy_n(decoded_.begin() + static_cast<std::ptrdiff_t>(position_), count, buffer.begin());
  position_ += count;
  return count;
}

}  // namespace tv
