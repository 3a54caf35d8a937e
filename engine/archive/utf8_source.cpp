/*
 * Finds the encoding from the first 64 KiB of an XML text and then hands the text out as UTF-8.
 * Without a converter the bytes pass unchanged, first the rest of input_, then straight from the
 * inner source. With one, convert() goes through UTF-16 in pivot_, whose pointers keep what didn't
 * fit for the next call. The constructor already reads from the inner source, so its position is
 * no longer that of the text.
 */
#include "archive/utf8_source.h"

#include <tvqe/results.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::size_t bufferSize = 65'536;

// Empty where there is none. What can be read as it stands is no UTF-16, though copies of such texts may say so.
std::string declaredEncoding(std::string_view text) {
  if (!text.starts_with("<?xml")) return {};
  text = text.substr(0, text.find("?>"));
  constexpr std::string_view word = "encoding";
  const std::size_t place = text.find(word);
  if (place == text.npos) return {};
  text.remove_prefix(place + word.size());
  // For encoding="ISO-8859-1" this is the place behind the first quote. Without a quote it becomes
  // the end of the text, and the name is empty.
  const std::size_t begin = std::min(text.find_first_of("\"'"), text.size() - 1) + 1;
  const std::string name(text.substr(begin, text.find_first_of("\"'", begin) - begin));
  return ucnv_compareNames(name.substr(0, 3).c_str(), "UTF") == 0 ? std::string() : name;
}

}  // namespace

void Utf8Source::CloseConverter::operator()(UConverter* converter) const { ucnv_close(converter); }

Utf8Source::Utf8Source(ByteSource& inner) : inner_(inner) {
  refill();
  const std::string_view text(reinterpret_cast<const char*>(input_.data()), input_.size());
  UErrorCode error = U_ZERO_ERROR;
  std::int32_t markSize = 0;
  const char* mark =
      ucnv_detectUnicodeSignature(text.data(), static_cast<std::int32_t>(text.size()), &markSize, &error);
  std::string encoding;
  if (mark) encoding = mark;
  else if (text.starts_with(std::string_view("<\0", 2))) encoding = "UTF-16LE";
  else if (text.starts_with(std::string_view("\0<", 2))) encoding = "UTF-16BE";
  else encoding = declaredEncoding(text);
  next_ = static_cast<std::size_t>(markSize);
  if (encoding.empty() || encoding == "UTF-8") return;
  // ICU calls do nothing once the error code holds a failure, so one check after both is enough.
  // An unknown encoding ends there too.
  from_.reset(ucnv_open(encoding.c_str(), &error));
  to_.reset(ucnv_open("UTF-8", &error));
  if (U_FAILURE(error)) throw QEException(QE_E_XML_NOT_LOADED, message::xmlNotLoaded);
}

void Utf8Source::refill() {
  input_.resize(bufferSize);
  input_.resize(readFully(inner_, input_));
  next_ = 0;
}

std::size_t Utf8Source::read(std::span<std::byte> buffer) {
  if (from_) return convert(buffer);
  if (next_ == input_.size()) return inner_.read(buffer);
  const std::size_t count = std::min(buffer.size(), input_.size() - next_);
  std::copy_n(input_.begin() + static_cast<std::ptrdiff_t>(next_), count, buffer.begin());
  next_ += count;
  return count;
}

std::size_t Utf8Source::convert(std::span<std::byte> buffer) {
  char* const begin = reinterpret_cast<char*>(buffer.data());
  char* target = begin;
  // A result of 0 means the end, so input that yields nothing yet, such as the first byte of a
  // character, leads to another round.
  while (target == begin) {
    if (next_ == input_.size()) refill();
    // Only a refill that brings nothing shows the end. ICU is then told to flush, as no more input
    // can complete a character.
    const bool isAtEnd = input_.empty();
    const char* const input = reinterpret_cast<const char*>(input_.data());
    const char* source = input + next_;
    UErrorCode error = U_ZERO_ERROR;
    ucnv_convertEx(to_.get(), from_.get(), &target, begin + buffer.size(), &source, input + input_.size(),
                   pivot_.data(), &pivotNext_, &pivotEnd_, pivot_.data() + pivot_.size(), false, isAtEnd, &error);
    next_ = static_cast<std::size_t>(source - input);
    // A full target is no error: the rest waits in the pivot and the converters for the next call.
    if (U_FAILURE(error) && error != U_BUFFER_OVERFLOW_ERROR)
      throw QEException(QE_E_XML_NOT_LOADED, message::xmlNotLoaded);
    if (isAtEnd) break;
  }
  return static_cast<std::size_t>(target - begin);
}

}  // namespace tv
