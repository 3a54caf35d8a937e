/*
 * Turns records into bytes and back. The writer gathers values in a buffer that goes to the spool,
 * leaves a placeholder for the length of each record and fills it in when the record ends. The
 * reader keeps the end of each open record and refuses values beyond it. On both sides records_ is
 * the stack of open records and mask_ combines their tags, so beginning and ending have to be
 * paired. Only variants carry their type; other values have to be read in the order and widths in
 * which they were written.
 */
#include "archive/tslv_archive.h"

#include <tvplatform/text.h>
#include <tvqe/results.h>

#include <algorithm>
#include <bit>
#include <limits>

#include "core/errors.h"
#include "core/messages.h"
#include "core/variants.h"

namespace tv {
namespace {

// The first word of a record. Its lowest bits are the tag unless that is too large.
constexpr std::uint16_t longLength = 0xC000;  // the width of the length: 4, 2, 1 or 0 bytes
constexpr std::uint16_t hasVersion = 0x2000;
constexpr std::uint16_t stringsHaveLengths = 0x1000;
constexpr std::uint16_t isMasked = 0x0800;
constexpr std::uint16_t tagFollows = 0x0400;
constexpr std::uint16_t tagBits = 0x03FF;

constexpr VARTYPE byteArray = VT_ARRAY | VT_UI1;
constexpr std::uint32_t placeholder = 0;
constexpr std::uint8_t largestDecimalScale = 28;

// Only the low byte of the tag counts: 0x0105 gives 0x05, and 0x0100 masks nothing.
std::byte maskOf(std::uint16_t tag) { return static_cast<std::byte>(tag); }

void applyMask(std::span<std::byte> bytes, std::byte mask) {
  if (mask == std::byte{}) return;
  for (std::byte& byte : bytes) byte ^= mask;
}

[[noreturn]] void failAtEndOfRecord() { throw QEException(QE_E_TSLV_READ_PAST_END, message::endOfRecord); }
[[noreturn]] void failAtEndOfData() { throw QEException(QE_E_END_OF_FILE, message::endOfFile); }

std::u16string upToZero(std::span<const std::byte> bytes) {
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return fromUtf8(text.substr(0, text.find('\0')));
}

}  // namespace

// ---- Writing ----

void TslvWriter::flush() {
  target_.write({buffer_.get(), used_});
  used_ = 0;
}

void TslvWriter::append(std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    if (used_ == bufferSize) flush();
    const std::size_t count = std::min(bytes.size(), bufferSize - used_);
    std::transform(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(count), buffer_.get() + used_,
                   [mask = mask_](std::byte byte) { return byte ^ mask; });
    used_ += count;
    bytes = bytes.subspan(count);
  }
  if (records_.empty()) flush();
}

void TslvWriter::beginRecord(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version) {
  std::uint16_t header = longLength | stringsHaveLengths | isMasked;
  if (version != defaultRecordVersion) header |= hasVersion;
  // With the default version, tag 5 gives the word 0xD805. Tag 0x0400 doesn't fit into the ten
  // bits and gives 0xDC00, with the tag as a word of its own behind it.
  header |= tag.id > tagBits ? tagFollows : tag.id;
  write(header);
  if (header & tagFollows) write(tag.id);
  if (header & hasVersion) write(version);
  write(placeholder);
  // The header is masked by the outer records only, since the reader learns this tag from it. XOR
  // combines nested masks: tag 6 within tag 5 gives 3.
  mask_ ^= maskOf(tag.id);
  // The position behind the placeholder: the length counts from the save id on.
  records_.push_back({size(), maskOf(tag.id)});
  write(saveId);
}

void TslvWriter::endRecord() {
  if (records_.empty()) throw QEException(E_UNEXPECTED);
  const OpenRecord record = records_.back();
  records_.pop_back();
  // The placeholder belongs to the header, so the length is masked without this record's own tag.
  mask_ ^= record.mask;
  const std::uint64_t length = size() - record.valuesBegin;
  if (length > std::numeric_limits<std::uint32_t>::max()) throw QEException(E_OUTOFMEMORY);
  auto bytes = bigEndian(static_cast<std::uint32_t>(length));
  applyMask(bytes, mask_);
  const std::uint64_t position = record.valuesBegin - bytes.size();
  if (position < target_.size() || records_.empty()) flush();
  // write() doesn't split an integer between two flushes, so the placeholder stands whole either
  // in the target or in the buffer.
  if (position < target_.size()) target_.overwrite(position, bytes);
  else std::ranges::copy(bytes, buffer_.get() + (position - target_.size()));
}

void TslvWriter::writeBytes(std::u16string_view, std::span<const std::byte> bytes) {
  if (bytes.size() > std::numeric_limits<std::uint32_t>::max()) throw QEException(E_OUTOFMEMORY);
  write(static_cast<std::uint32_t>(bytes.size()));
  append(bytes);
}

void TslvWriter::writeDouble(std::u16string_view, double value) { write(std::bit_cast<std::uint64_t>(value)); }

void TslvWriter::writeString(std::u16string_view name, std::u16string_view value) {
  // Most texts are ASCII. Whether this one is shows while it is copied.
  constexpr std::size_t lengthSize = sizeof(std::uint32_t);
  // Room is needed for the length, the text and its zero: with 10 bytes left, a text of 5 still
  // fits. The inner minimum keeps the subtraction from wrapping when fewer than 4 are left.
  if (value.size() < bufferSize - used_ - std::min(lengthSize, bufferSize - used_)) {
    std::byte* const target = buffer_.get() + used_ + lengthSize;
    char16_t all = 0;
    for (std::size_t i = 0; i < value.size(); ++i) {
      all |= value[i];
      target[i] = static_cast<std::byte>(value[i]) ^ mask_;
    }
    target[value.size()] = mask_;
    // The text was put behind a gap for its length, beyond used_, so it doesn't count until here,
    // and one that isn't ASCII is simply written over. Outside of all records write() would flush
    // and reset used_, leaving the text behind, hence the second condition.
    if (all < 0x80 && !records_.empty()) {
      write(static_cast<std::uint32_t>(value.size() + 1));
      used_ += value.size() + 1;
      return;
    }
  }
  const std::string text = toUtf8(value);
  writeBytes(name, std::as_bytes(std::span(text.c_str(), text.size() + 1)));
}

void TslvWriter::writeVariant(std::u16string_view name, const VARIANT& value, ObjectIds* ids) {
  // Objects behind an indirection get no id and are written as 0, here and for VT_BYREF below.
  if (value.vt == VT_VARIANT) return writeVariant(name, value.pvarVal ? *value.pvarVal : Variant(), nullptr);
  if (value.vt & VT_BYREF) {
    Variant copy;
    ThrowIfFailed(VariantCopyInd(&copy, &value));
    return writeVariant(name, copy, nullptr);
  }
  // The reader chooses the width of the value by this word, so the cases here have to match those
  // in readVariants().
  write(value.vt);
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return;
    case VT_I1:
    case VT_UI1:
      return write(value.bVal);
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return write(value.uiVal);
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_ERROR:
      return write(value.ulVal);
    case VT_R4:
      return writeDouble(name, value.fltVal);
    case VT_R8:
    case VT_DATE:
      return writeDouble(name, value.dblVal);
    case VT_CY:
      return write(value.llVal);
    case VT_BSTR:
      return writeString(name, view(value.bstrVal));
    case VT_DISPATCH:
    case VT_UNKNOWN:
      return write(ids && value.punkVal ? ids->idForObject(value.punkVal) : std::uint32_t{0});
    case VT_DECIMAL: {
      const DECIMAL decimal = getDecimal(value);
      write(decimal.scale);
      write(decimal.sign);
      write(decimal.Hi32);
      return write(decimal.Lo64);
    }
    case byteArray: {
      const std::int32_t count = SafeArrayGetElementCount(value.parray);
      if (count < 0) throw QEException(E_UNEXPECTED);
      const ArrayAccess<std::byte> bytes(value.parray);
      return writeBytes(name, {bytes.data(), static_cast<std::size_t>(count)});
    }
    default:
      throw QEException(E_UNEXPECTED);
  }
}

// ---- Reading ----

bool TslvReader::fill() {
  // Called when the whole buffer has been used up, so nothing unread is lost. filled_ still holds
  // the size of the old content here.
  bufferBegin_ += filled_;
  next_ = 0;
  filled_ = source_.read(buffer_);
  findReadable();
  return filled_ > 0;
}

void TslvReader::findReadable() {
  const std::uint64_t end = records_.empty() ? 0 : records_.back().end;
  // With the buffer beginning at 65,536 and the record ending at 65,636, 100 bytes are readable.
  // Without a record the end is 0, and so is the result. This has to be renewed whenever the
  // buffer or the innermost record changes.
  readable_ = end < bufferBegin_ ? 0 : static_cast<std::size_t>(std::min<std::uint64_t>(end - bufferBegin_, filled_));
}

void TslvReader::take(std::span<std::byte> bytes) {
  const std::span<std::byte> all = bytes;
  while (!bytes.empty()) {
    if (next_ == filled_ && !fill()) failAtEndOfData();
    const std::size_t count = std::min(bytes.size(), filled_ - next_);
    std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(next_), count, bytes.begin());
    next_ += count;
    bytes = bytes.subspan(count);
  }
  // The bytes may come from several fillings but stand in the same records, so they are unmasked
  // together.
  applyMask(all, mask_);
}

void TslvReader::skip(std::uint64_t count) {
  while (count > 0) {
    if (next_ == filled_ && !fill()) failAtEndOfData();
    const std::size_t step = static_cast<std::size_t>(std::min<std::uint64_t>(count, filled_ - next_));
    next_ += step;
    count -= step;
  }
}

void TslvReader::readInto(std::span<std::byte> bytes) {
  // A nested record can claim to go beyond the one around it, which leaves the position behind the
  // outer end. That is ruled out before the subtraction below, which would wrap.
  if (records_.empty() || position() > records_.back().end) throw QEException(E_UNEXPECTED);
  if (bytes.size() > records_.back().end - position()) failAtEndOfRecord();
  take(bytes);
}

// Takes memory only as the data comes: the size may be a lie.
std::vector<std::byte> TslvReader::readBlock(std::uint64_t size) {
  if (records_.empty() || position() > records_.back().end) throw QEException(E_UNEXPECTED);
  if (size > records_.back().end - position()) failAtEndOfRecord();
  std::vector<std::byte> bytes;
  while (bytes.size() < size) {
    const std::size_t done = bytes.size();
    // A block of 200,000 bytes grows to 65,536, then 131,072, then 200,000, so a false size costs
    // little before the data runs out.
    bytes.resize(static_cast<std::size_t>(std::min<std::uint64_t>(size, std::max<std::size_t>(2 * done, 65'536))));
    take(std::span(bytes).subspan(done));
  }
  return bytes;
}

RecordHeader TslvReader::beginRecord() {
  if (records_.size() == deepestRecord) throw QEException(E_UNEXPECTED);
  RecordHeader result;
  // The header is read with take() because it may stand outside of all records, where read() would
  // throw.
  const auto header = take<std::uint16_t>();
  result.id = header & tagFollows ? take<std::uint16_t>() : static_cast<std::uint16_t>(header & tagBits);
  if (header & hasVersion) result.version = take<std::uint16_t>();
  std::uint32_t length = 0;
  switch (header >> 14) {
    case 1:
      length = take<std::uint8_t>();
      break;
    case 2:
      length = take<std::uint16_t>();
      break;
    case 3:
      length = take<std::uint32_t>();
      break;
  }
  stringsHaveLengths_ = header & stringsHaveLengths;
  const std::byte mask = header & isMasked ? maskOf(result.id) : std::byte{};
  // The new mask and end have to be in force before the save id is read, as it is the first thing
  // inside the record.
  mask_ ^= mask;
  records_.push_back({position() + length, mask});
  findReadable();
  result.saveId = read<std::uint32_t>();
  return result;
}

void TslvReader::endRecord() {
  if (records_.empty() || position() > records_.back().end) throw QEException(E_UNEXPECTED);
  const OpenRecord record = records_.back();
  // Values that the caller didn't read are passed over, so the next read begins behind the record.
  skip(record.end - position());
  records_.pop_back();
  mask_ ^= record.mask;
  findReadable();
}

double TslvReader::readDouble(std::u16string_view) { return std::bit_cast<double>(read<std::uint64_t>()); }

std::u16string TslvReader::readString(std::u16string_view name) {
  return stringsHaveLengths_ ? upToZero(readBytes(name)) : readOldString();
}

std::u16string TslvReader::readOldString() {
  std::vector<std::byte> text;
  // Each byte goes through read(), so a missing zero leads to an error at the end of the record.
  do text.push_back(read<std::byte>());
  while (text.back() != std::byte{});
  return upToZero(text);
}

// As readString(), but most texts are short and ASCII: they go straight to where they stay.
void TslvReader::readText(std::u16string_view name, Variant& value) {
  const std::size_t start = next_;
  const std::size_t size = stringsHaveLengths_ && isAtHand(sizeof(std::uint32_t)) ? takeAtHand<std::uint32_t>() : 0;
  // A zero is stored as the mask itself.
  if (size > 0 && isAtHand(size) && buffer_[next_ + size - 1] == mask_) {  // with the zero at its end
    const std::string_view text(reinterpret_cast<const char*>(buffer_.data() + next_), size - 1);
    if (value.vt != VT_BSTR) value.put()->vt = VT_BSTR;
    if (!SysResizeString(&value.bstrVal, static_cast<std::uint32_t>(text.size()))) throw std::bad_alloc();
    next_ += size;
    if (widenAscii(text, value.bstrVal, std::to_integer<unsigned char>(mask_))) return;
  }
  // Nothing above refills the buffer, so going back to the start is enough to read the text again,
  // now with any characters and across the end of the buffer.
  next_ = start;
  value = Variant(readString(name));
}

void TslvReader::readVariants(std::u16string_view name, std::span<Variant> values, ObjectsById* objects) {
  for (Variant& value : values) {
    const auto type = read<VARTYPE>();
    // Texts are handled before clear(), so that readText() can put them into the string that the
    // value already has.
    if (type == VT_BSTR) {
      readText(name, value);
      continue;
    }
    value.clear();
    switch (type) {
      case VT_EMPTY:
      case VT_NULL:
        break;
      case VT_I1:
      case VT_UI1:
        value.bVal = read<std::uint8_t>();
        break;
      case VT_I2:
      case VT_UI2:
      case VT_BOOL:
        value.uiVal = read<std::uint16_t>();
        break;
      case VT_I4:
      case VT_UI4:
      case VT_INT:
      case VT_UINT:
      case VT_ERROR:
        value.ulVal = read<std::uint32_t>();
        break;
      case VT_R4:
        value.fltVal = static_cast<float>(readDouble(name));
        break;
      case VT_R8:
      case VT_DATE:
        value.dblVal = readDouble(name);
        break;
      case VT_CY:
        value.llVal = read<std::int64_t>();
        break;
      case VT_DISPATCH:
      case VT_UNKNOWN: {
        const auto id = read<std::uint32_t>();
        value = objectValue(type, id != 0 && objects ? objects->objectForId(id) : nullptr);
        break;
      }
      case VT_DECIMAL: {
        DECIMAL decimal = {};
        decimal.scale = read<std::uint8_t>();
        decimal.sign = read<std::uint8_t>();
        if (decimal.scale > largestDecimalScale) throw QEException(E_UNEXPECTED);
        decimal.Hi32 = read<std::uint32_t>();
        decimal.Lo64 = read<std::uint64_t>();
        value = Variant(decimal);
        break;
      }
      case byteArray: {
        const std::vector<std::byte> bytes = readBytes(name);
        value = BytesToVariant({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
        break;
      }
      default:
        throw QEException(E_UNEXPECTED);
    }
    // The cases that fill a plain field leave the type to this line.
    value.vt = type;
  }
}

}  // namespace tv
