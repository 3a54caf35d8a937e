#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "archive/byte_streams.h"

namespace tv {

enum class XmlEncoding { utf8, utf16 };

struct XmlAttribute {
  std::u16string_view name;
  std::u16string value;
};
using XmlAttributes = std::vector<XmlAttribute>;

// Writes XML element by element, each on a line of its own.
class XmlWriter {
 public:
  XmlWriter(ByteSink& sink, XmlEncoding encoding) : sink_(sink), encoding_(encoding) {}

  void WriteDeclaration(const XmlAttributes& attributes = {});
  void BeginElement(std::u16string_view name, const XmlAttributes& attributes = {}, bool isEmpty = false);
  void EndElement(std::u16string_view name);
  void WriteElement(std::u16string_view name, std::u16string_view text, const XmlAttributes& attributes = {});
  // A name for an element that this writer has not given before.
  std::u16string MakeValidTagName(std::u16string_view name);
  // Hands on what is written so far. The sink isn't finished.
  void flush();

 private:
  void begin(std::u16string_view name, const XmlAttributes& attributes);
  void indent();
  void write(std::u16string_view text);
  void writeText(std::u16string_view text);

  ByteSink& sink_;
  const XmlEncoding encoding_;
  std::size_t depth_ = 0;
  std::u16string pending_;
  std::unordered_set<std::u16string> names_;
};

// The frame of a document that describes itself: a root element, a schema and the data.
class XmlDocumentGenerator {
 public:
  explicit XmlDocumentGenerator(XmlWriter& writer) : writer_(writer) {}
  virtual ~XmlDocumentGenerator() = default;

  void generate(std::u16string_view rootName, bool includeSchema, bool includeData);

 protected:
  virtual void writeSchemaContent() = 0;
  virtual void writeData() = 0;

  XmlWriter& writer_;
};

}  // namespace tv
