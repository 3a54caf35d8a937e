/*
 * Splits XML text into a queue of elements while reading no further than the caller needs. Each
 * call of readOn consumes one tag, text, comment, instruction or section from the buffer and
 * updates the stack of open elements and the queue. Elements are numbered in the order of their
 * start tags, which links a stack entry to its place in the queue and shows whether it was taken
 * already. Reading more moves the buffer, so views into it hold only until the next fill.
 */
#include "archive/xml_elements.h"

#include <tvqe/results.h>
#include <unicode/utf8.h>

#include <charconv>

#include "archive/record_archive.h"
#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::size_t stepSize = 65'536;
constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view commentBegin = "<!--", commentEnd = "-->";
constexpr std::string_view sectionBegin = "<![CDATA[", sectionEnd = "]]>";
constexpr std::string_view instructionBegin = "<?", instructionEnd = "?>";

[[noreturn]] void fail() { throw QEException(QE_E_XML_NOT_LOADED, message::xmlNotLoaded); }

// What stands between "&" and ";"; empty for what XML itself doesn't know.
std::string characterOf(std::string_view name) {
  // Only these five names are known, as there is no document type to declare others.
  constexpr std::pair<std::string_view, std::string_view> known[] = {
      {"lt", "<"}, {"gt", ">"}, {"amp", "&"}, {"quot", "\""}, {"apos", "'"}};
  for (const auto& [entity, character] : known)
    if (name == entity) return std::string(character);
  if (!name.starts_with('#')) return {};
  name.remove_prefix(1);
  // "#x41" and "#65" both give "A". Surrogates, codes above 0x10FFFF and trailing characters give
  // an empty text.
  const bool isHexadecimal = name.starts_with('x');
  if (isHexadecimal) name.remove_prefix(1);
  std::uint32_t code = 0;
  const char* const end = name.data() + name.size();
  const auto parsed = std::from_chars(name.data(), end, code, isHexadecimal ? 16 : 10);
  if (parsed.ec != std::errc() || parsed.ptr != end || code > 0x10FFFF || U_IS_SURROGATE(code)) return {};
  char bytes[4];
  std::size_t size = 0;
  U8_APPEND_UNSAFE(bytes, size, code);
  return {bytes, size};
}

void appendUnescaped(std::string& target, std::string_view text) {
  for (std::size_t place; (place = text.find('&')) != text.npos;) {
    target += text.substr(0, place);
    text.remove_prefix(place);
    // Counts the "&" and ";" as well: "&#x10FFFF;" has just these 10 characters. The limit keeps a
    // lone "&" from searching a long text for a semicolon.
    constexpr std::size_t longestName = 10;
    const std::size_t end = text.substr(0, longestName).find(';');
    const std::string character = end == text.npos ? std::string() : characterOf(text.substr(1, end - 1));
    // An unknown reference stays as it stands. Only its "&" is passed over, so "&&lt;" becomes
    // "&<".
    target += character.empty() ? "&" : character;
    text.remove_prefix(character.empty() ? 1 : end + 1);
  }
  target += text;
}

}  // namespace

// Walks over key and quoted value pairs, so that a key within another's value isn't found. The
// result is a view into this element, with references such as "&amp;" not replaced.
std::string_view XmlElement::attribute(std::string_view wanted) const {
  std::string_view rest = attributes;
  while (true) {
    rest.remove_prefix(std::min(rest.find_first_not_of(blanks), rest.size()));
    const std::string_view key = rest.substr(0, rest.find_first_of(" \t\r\n="));
    const std::size_t begin = rest.find_first_of("\"'");
    if (begin == rest.npos) return {};
    const std::size_t end = rest.find(rest[begin], begin + 1);
    if (end == rest.npos) return {};
    if (key == wanted) return rest.substr(begin + 1, end - begin - 1);
    rest.remove_prefix(end + 1);
  }
}

const XmlElement* XmlElements::next() {
  while (elements_.empty() && !isAtEnd_) readOn();
  return elements_.empty() ? nullptr : &elements_.front();
}

const XmlElement* XmlElements::nextWhole() {
  // The pointer stays valid while more is read, because adding at the end of a deque doesn't move
  // its elements. An end of the text before the end tag throws in readOn.
  const XmlElement* const element = next();
  while (element && !element->isWhole) readOn();
  return element;
}

XmlElement XmlElements::take() {
  // The queue mustn't be empty: next() has to have given an element before.
  XmlElement element = std::move(elements_.front());
  elements_.pop_front();
  // Together with pop_front this keeps number - taken_ the right index for the elements that
  // remain.
  ++taken_;
  return element;
}

bool XmlElements::fill() {
  // Drops the consumed part. Places counted from the start of rest() stay right, but views don't.
  text_.erase(0, position_);
  position_ = 0;
  const std::size_t size = text_.size();
  text_.resize(size + stepSize);
  text_.resize(size + readFully(source_, std::as_writable_bytes(std::span(text_).subspan(size))));
  return text_.size() > size;
}

// Its place in the rest of the text, which is read that far: what rest() gave before is out of date.
std::size_t XmlElements::find(std::string_view mark, std::size_t from) {
  while (true) {
    const std::size_t place = rest().find(mark, from);
    if (place != rest().npos) return place;
    // Goes back far enough for a mark cut in two by the end of the buffer: for "-->" and 100
    // characters the search resumes at 98.
    from = std::max(from, rest().size() - std::min(rest().size(), mark.size() - 1));
    if (!fill()) return rest().npos;
  }
}

std::size_t XmlElements::endOfTag() {
  char quote = 0;
  for (std::size_t place = 1; place < rest().size() || fill(); ++place) {
    const char character = rest()[place];
    // Within quotes ">" doesn't end the tag: for <a b="1>2"> the result is 10, the place of the
    // last character.
    if (quote) quote = character == quote ? 0 : quote;
    else if (character == '>') return place;
    else if (character == '"' || character == '\'') quote = character;
    else if (character == '<') break;
  }
  fail();
}

// Takes one tag, text or other piece.
void XmlElements::readOn() {
  while (rest().size() < sectionBegin.size() && fill()) continue;
  // By now the buffer holds at least as many characters as the longest mark has, or all that are
  // left, so no mark below is missed because it is cut.
  if (rest().empty()) {
    // The text may end only after a root element that was closed.
    if (!open_.empty() || taken_ + elements_.size() == 0) fail();
    isAtEnd_ = true;
  } else if (!rest().starts_with('<')) {
    const bool isBeforeRoot = taken_ + elements_.size() == 0;
    if (isBeforeRoot && blanks.find(rest().front()) == blanks.npos) fail();  // no XML, and may be large
    // Must run before rest() is used again, as it may refill the buffer. Having the whole text up
    // to the next tag also keeps references in one piece.
    const std::size_t nextTag = find("<", 0);
    const std::string_view escaped = rest().substr(0, nextTag);
    if (std::string* text = wantedText()) appendUnescaped(*text, escaped);
    position_ += escaped.size();
  } else if (rest().starts_with(commentBegin)) {
    takeBetween(commentBegin, commentEnd);
  } else if (rest().starts_with(instructionBegin)) {
    takeBetween(instructionBegin, instructionEnd);
  } else if (rest().starts_with(sectionBegin)) {
    const std::string_view section = takeBetween(sectionBegin, sectionEnd);
    if (std::string* text = wantedText()) *text += section;
  } else {
    const std::size_t size = endOfTag();
    const std::string_view tag = rest().substr(1, size - 1);
    position_ += size + 1;
    if (tag.starts_with('/')) end(tag.substr(1));
    else begin(tag);
  }
}

std::string_view XmlElements::takeBetween(std::string_view begin, std::string_view end) {
  // Searches behind the opening mark, so that the dashes of "<!-->" don't count as its end.
  const std::size_t place = find(end, begin.size());
  if (place == rest().npos) fail();
  const std::string_view content = rest().substr(begin.size(), place - begin.size());
  position_ += place + end.size();
  return content;
}

void XmlElements::begin(std::string_view tag) {
  const bool isEmpty = tag.ends_with('/');
  if (isEmpty) tag.remove_suffix(1);
  const std::string_view name = tag.substr(0, tag.find_first_of(blanks));
  const bool isSecondRoot = open_.empty() && taken_ + elements_.size() > 0;
  // A name with "!" is a document type or another declaration, which is refused here. The depth
  // limit keeps nested input from growing the stack without bound.
  if (name.empty() || name.starts_with('!') || isSecondRoot || open_.size() > deepestRecord) fail();
  // Must come before the push, while the parent is still the innermost element.
  if (XmlElement* parent = innermost()) ++parent->children;
  // Keeps the name with its prefix, because the end tag has to repeat it; the element itself gets
  // the part behind the colon.
  open_.push_back({std::string(name), taken_ + elements_.size()});
  XmlElement& element = elements_.emplace_back();
  element.depth = open_.size();
  element.name = name.substr(name.find(':') + 1);
  element.attributes = tag.substr(name.size());
  if (isEmpty) end(name);
}

void XmlElements::end(std::string_view tag) {
  if (open_.empty() || tag.substr(0, tag.find_first_of(blanks)) != open_.back().name) fail();
  if (XmlElement* element = innermost()) element->isWhole = true;
  open_.pop_back();
}

XmlElement* XmlElements::innermost() {
  // A taken element belongs to the caller, so nothing can be added to it any more.
  if (open_.empty() || open_.back().number < taken_) return nullptr;
  return &elements_[open_.back().number - taken_];
}

std::string* XmlElements::wantedText() {
  XmlElement* const element = innermost();
  // Text behind the first child, such as the indentation between children, is dropped.
  return element && element->children == 0 ? &element->text : nullptr;
}

}  // namespace tv
