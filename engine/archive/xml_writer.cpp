/*
 * Turns elements, attributes and text into indented XML and hands it to a byte sink as UTF-8 or
 * UTF-16. Every piece goes through write(), which gathers it in pending_ until flush() encodes it,
 * so a caller has to flush once more at the end. depth_ ties BeginElement to EndElement and sets
 * the indentation. The generator puts a declaration and a root element around the schema and data
 * that a derived class writes.
 */
#include "archive/xml_writer.h"

#include <tvplatform/text.h>

#include "archive/xml_text.h"
#include "core/logging.h"

namespace tv {
namespace {

constexpr std::u16string_view sectionBegin = u"<![CDATA[";
constexpr std::u16string_view sectionEnd = u"]]>";
// Counted in UTF-16 units, not bytes. A long text is appended whole, so pending_ may grow past
// this before it is flushed.
constexpr std::size_t pendingLimit = 32'768;

bool needsCData(std::u16string_view text) { return text.find_first_of(u"\"'&<>") != text.npos; }

// Text ends at its first zero, which XML can't hold.
std::u16string_view withoutZero(std::u16string_view text) { return text.substr(0, text.find(u'\0')); }

// Values stand in double quotes, so an apostrophe needs no escape.
std::u16string escaped(std::u16string_view value) {
  std::u16string text;
  for (const char16_t character : value) {
    if (character == u'&') text += u"&amp;";
    else if (character == u'<') text += u"&lt;";
    else if (character == u'"') text += u"&quot;";
    else text += character;
  }
  return text;
}

}  // namespace

void XmlWriter::write(std::u16string_view text) {
  pending_ += text;
  if (pending_.size() >= pendingLimit) flush();
}

void XmlWriter::flush() {
  // Half a character waits for the other half.
  std::u16string half;
  // 0xD800 to 0xDBFF begin a surrogate pair: 0xD83D & 0xFC00 is 0xD800. Encoded apart, the halves
  // would not make one character in UTF-8.
  if (!pending_.empty() && (pending_.back() & 0xFC00) == 0xD800) {
    half = pending_.back();
    pending_.pop_back();
  }
  if (encoding_ == XmlEncoding::utf16) {
    sink_.write(std::as_bytes(std::span(pending_)));
  } else {
    const std::string text = toUtf8(pending_);
    sink_.write(std::as_bytes(std::span(text)));
  }
  pending_ = std::move(half);
}

void XmlWriter::indent() {
  for (std::size_t i = 0; i < depth_; ++i) write(u"  ");
}

void XmlWriter::begin(std::u16string_view name, const XmlAttributes& attributes) {
  indent();
  write(u"<");
  write(name);
  for (const XmlAttribute& attribute : attributes) {
    write(u" ");
    write(attribute.name);
    write(u"=\"");
    write(escaped(attribute.value));
    write(u"\"");
  }
}

void XmlWriter::WriteDeclaration(const XmlAttributes& attributes) {
  TV_ASSERT(depth_ == 0);
  begin(u"?xml version=\"1.0\"", attributes);
  write(u"?>\r\n");
}

void XmlWriter::BeginElement(std::u16string_view name, const XmlAttributes& attributes, bool isEmpty) {
  TV_ASSERT(IsValidTagName(name));
  begin(name, attributes);
  write(isEmpty ? u"/>\r\n" : u">\r\n");
  if (!isEmpty) ++depth_;
}

void XmlWriter::EndElement(std::u16string_view name) {
  TV_ASSERT(depth_ > 0);
  // depth_ is unsigned: below zero it would wrap round and indent() would write almost without
  // end.
  if (depth_ > 0) --depth_;
  indent();
  write(u"</");
  write(name);
  write(u">\r\n");
}

void XmlWriter::WriteElement(std::u16string_view name, std::u16string_view text, const XmlAttributes& attributes) {
  begin(name, attributes);
  write(u">");
  writeText(withoutZero(text));
  write(u"</");
  write(name);
  write(u">\r\n");
}

void XmlWriter::writeText(std::u16string_view text) {
  if (!needsCData(text)) return write(text);
  write(sectionBegin);
  // What would end the section is shared out among two.
  for (std::size_t end; (end = text.find(sectionEnd)) != text.npos; text.remove_prefix(end + 2)) {
    // With a]]>b this writes a]] and the next section starts with >b, so neither holds the whole
    // end mark.
    write(text.substr(0, end + 2));
    write(sectionEnd);
    write(sectionBegin);
  }
  write(text);
  write(sectionEnd);
}

std::u16string XmlWriter::MakeValidTagName(std::u16string_view name) {
  std::u16string base;
  for (const char16_t character : name) {
    if (canBeInTagName(character)) {
      base += character;
      continue;
    }
    // Adding 0x10000 keeps the leading zeros: $ is 0x24, the sum is 10024 in hex, and without its
    // first digit that gives _x0024_.
    const std::u16string code = toLower(toText(std::uint64_t{0x10000} + character, 16));
    base += u"_x" + code.substr(1) + u"_";
  }
  if (base.empty() || !canBeginTagName(base[0])) base.insert(0, 1, u'_');
  std::u16string unique = base;
  // A second Order becomes Order_2, a third Order_3. Names stay taken for the life of the writer,
  // at whatever depth they are used.
  for (std::int64_t count = 2; !names_.insert(unique).second; ++count) unique = base + u"_" + toText(count);
  return unique;
}

void XmlDocumentGenerator::generate(std::u16string_view rootName, bool includeSchema, bool includeData) {
  if (!includeSchema && !includeData) return;
  writer_.WriteDeclaration();
  const std::u16string root = writer_.MakeValidTagName(rootName);
  writer_.BeginElement(root);
  if (includeSchema) {
    constexpr std::u16string_view schema = u"xsd:schema";
    writer_.BeginElement(
        schema, {{u"targetNamespace", u""}, {u"xmlns", u""}, {u"xmlns:xsd", u"http://www.w3.org/2001/XMLSchema"}});
    writeSchemaContent();
    writer_.EndElement(schema);
  }
  if (includeData) writeData();
  writer_.EndElement(root);
  // A short document never reaches pendingLimit, so without this nothing of it would arrive at the
  // sink.
  writer_.flush();
}

}  // namespace tv
