#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "archive/utf8_source.h"

namespace tv {

struct XmlElement {
  std::string_view attribute(std::string_view name) const;  // empty without it

  std::size_t depth = 0;   // 1 for the outermost
  std::string name;        // without a prefix
  std::string attributes;  // as they stand
  std::string text;        // up to the first child
  std::uint32_t children = 0;
  bool isWhole = false;  // read to its end
};

// The elements of an XML text, one after the other in the order of their beginnings. The text is read as far as needed,
// and only what wasn't taken yet is in memory. Values keep their line ends and control characters, which other parsers
// change or refuse. Nothing outside the text can be named in it: it may have no document type.
class XmlElements {
 public:
  explicit XmlElements(ByteSource& source) : source_(source) {}

  const XmlElement* next();  // null behind the last one
  const XmlElement* nextWhole();
  XmlElement take();  // what next() gave

 private:
  struct OpenElement {
    std::string name;
    std::uint64_t number;
  };

  std::string_view rest() const { return std::string_view(text_).substr(position_); }
  bool fill();
  std::size_t find(std::string_view mark, std::size_t from);
  std::size_t endOfTag();
  void readOn();
  void begin(std::string_view tag);
  void end(std::string_view tag);
  std::string_view takeBetween(std::string_view begin, std::string_view end);
  XmlElement* innermost();  // null when it was taken
  std::string* wantedText();

  Utf8Source source_;
  std::string text_;
  std::size_t position_ = 0;
  std::vector<OpenElement> open_;
  std::deque<XmlElement> elements_;
  std::uint64_t taken_ = 0;
  bool isAtEnd_ = false;
};

}  // namespace tv
