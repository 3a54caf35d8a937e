/*
 * Turns records, lists and values into nested XML elements and reads them back. The writer keeps a
 * stack of open elements, so each begin needs its end, and it flushes the output when the
 * outermost one is closed. The reader pulls elements from a forward-only stream and tells the
 * children of the open record from everything else by their depth. Values must therefore be read
 * in the order they were written, under the same names, while those left unread at the end of a
 * record are skipped. Text that doesn't fit the wanted type raises QE_E_INVALID_XML_FORMAT.
 */
#include "archive/xml_archive.h"

#include <locale.h>
#include <tvplatform/text.h>
#include <tvqe/results.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <optional>

#include "archive/base64.h"
#include "archive/xml_text.h"
#include "core/errors.h"
#include "core/messages.h"
#include "core/variants.h"

namespace tv {
namespace {

struct TypeName {
  VARTYPE type;
  std::u16string_view name;
};
constexpr VARTYPE byteArray = VT_ARRAY | VT_UI1;
// Serves both directions: writeVariant looks up the name for a type, readValue the type for a
// name. Changing a name here makes existing archives read that value as a string.
constexpr TypeName typeNames[] = {
    {VT_EMPTY, u"VT_EMPTY"},
    {VT_NULL, u"VT_NULL"},
    {VT_I2, u"VT_I2"},
    {VT_I4, u"VT_I4"},
    {VT_R4, u"VT_R4"},
    {VT_R8, u"VT_R8"},
    {VT_CY, u"VT_CY"},
    {VT_DATE, u"VT_DATE"},
    {VT_BSTR, u"VT_BSTR"},
    {VT_DISPATCH, u"VT_DISPATCH"},
    {VT_ERROR, u"VT_ERROR"},
    {VT_BOOL, u"VT_BOOL"},
    {VT_VARIANT, u"VT_VARIANT"},
    {VT_UNKNOWN, u"VT_UNKNOWN"},
    {VT_DECIMAL, u"VT_DECIMAL"},
    {VT_RECORD, u"VT_RECORD"},
    {VT_I1, u"VT_I1"},
    {VT_UI1, u"VT_UI1"},
    {VT_UI2, u"VT_UI2"},
    {VT_UI4, u"VT_UI4"},
    {VT_I8, u"VT_I8"},
    {VT_UI8, u"VT_UI8"},
    {VT_INT, u"VT_INT"},
    {VT_UINT, u"VT_UINT"},
    {byteArray, u"VT_ARRAY_UI1"},
};

// All names in archives are ASCII.
bool isNamed(std::string_view text, std::u16string_view name) { return std::ranges::equal(text, name); }

// An unlisted type gives an empty name, which typeOfName doesn't find either, so such a value
// comes back as VT_BSTR.
std::u16string_view nameOfType(VARTYPE type) {
  const auto found = std::ranges::find(typeNames, type, &TypeName::type);
  return found == std::end(typeNames) ? std::u16string_view() : found->name;
}
std::optional<VARTYPE> typeOfName(std::string_view name) {
  const auto found = std::ranges::find_if(typeNames, [&](const TypeName& type) { return isNamed(name, type.name); });
  return found == std::end(typeNames) ? std::nullopt : std::optional(found->type);
}

[[noreturn]] void fail() { throw QEException(QE_E_INVALID_XML_FORMAT, message::invalidXml); }

// The number must fill the whole text and fit the type: "12 " and "+5" give nothing, nor does "-1"
// for an unsigned type or "256" for std::uint8_t.
template <class Number>
std::optional<Number> parse(std::string_view text) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (text.empty() || error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

// Unlike std::from_chars, this one also takes the numbers next to 0.
std::optional<double> parseDouble(const std::string& text) {
  // Made once and kept, so that the decimal sign is a point whatever locale the process has set.
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  char* end = nullptr;
  const double number = strtod_l(text.c_str(), &end, plain);
  // An end before the last character means that something follows the number. strtod_l also takes
  // "INF", "-INF" and "NAN", which DoubleToText writes for values without digits.
  if (text.empty() || end != text.c_str() + text.size()) return std::nullopt;
  return number;
}

// Floating-point numbers, booleans and error codes have their own branches; other types start as a
// string and go through VariantChangeType. Throws when the text doesn't fit.
Variant toType(std::string_view text, VARTYPE type) {
  if (type == VT_R8 || type == VT_R4) {
    const auto number = parseDouble(std::string(text));
    if (!number) fail();
    if (type == VT_R8) return Variant(*number);
    Variant value;
    value.fltVal = static_cast<float>(*number);
    value.vt = VT_R4;
    return value;
  }
  if (type == VT_BOOL) {
    if (text == "true" || text == "false") return Variant(text == "true");
    // Any number is taken too: "0" is false, "1" and "-1" are true.
    const auto number = parse<std::int32_t>(text);
    if (!number) fail();
    return Variant(*number != 0);
  }
  if (type == VT_ERROR) {
    // The code stands in the text as a signed decimal number, so it is read as VT_I4 and only the
    // type is changed afterwards.
    Variant value = toType(text, VT_I4);
    value.vt = VT_ERROR;
    return value;
  }
  Variant value(fromUtf8(text));
  if (type == VT_BSTR) return value;
  Variant converted;
  if (FAILED(VariantChangeType(&converted, &value, 0, type))) fail();
  return converted;
}

}  // namespace

// ---- Writing ----

void XmlArchiveWriter::begin(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version, bool isEmpty) {
  XmlAttributes attributes;
  // Both attributes are left out when they hold what the reader assumes without them: id 0 and
  // defaultRecordVersion.
  if (saveId != 0) attributes.push_back({u"id", toText(std::int64_t{saveId})});
  if (version != defaultRecordVersion) attributes.push_back({u"schema", toText(std::int64_t{version})});
  writer_.BeginElement(tag.name, attributes, isEmpty);
  // An empty element is closed at once, but still gets an entry, so that endRecord finds one for
  // each begin. Only a view is kept: the characters of the name must live until then.
  open_.push_back(isEmpty ? std::u16string_view() : tag.name);
}

void XmlArchiveWriter::beginRecord(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version) {
  begin(tag, saveId, version, false);
}

void XmlArchiveWriter::beginCollection(const PersistTag& tag, std::uint32_t count, std::uint16_t version) {
  // The count itself isn't written, since the reader counts the children. It only decides whether
  // the element stays open.
  begin(tag, 0, version, count == 0);
}

void XmlArchiveWriter::endRecord() {
  if (open_.empty()) throw QEException(E_UNEXPECTED);
  if (!open_.back().empty()) writer_.EndElement(open_.back());
  open_.pop_back();
  if (open_.empty()) writer_.flush();
}

void XmlArchiveWriter::writeBytes(std::u16string_view name, std::span<const std::byte> bytes) {
  writeString(name, Base64Encode(bytes));
}

void XmlArchiveWriter::writeDouble(std::u16string_view name, double value) { writeString(name, DoubleToText(value)); }

void XmlArchiveWriter::writeInt64(std::u16string_view name, std::int64_t value) { writeString(name, toText(value)); }

void XmlArchiveWriter::writeEnum(std::u16string_view name, std::int32_t value, EnumNames names) {
  // A value without a name is written as its number, and readEnum accepts both.
  const std::u16string_view text = nameOfEnum(names, value);
  if (text.empty()) writeInt32(name, value);
  else writeString(name, text);
}

void XmlArchiveWriter::writeVariant(std::u16string_view name, const VARIANT& value, ObjectIds* ids) {
  Variant plain;
  // Resolves references first, so that the type written below is that of the value and not of a
  // pointer to it.
  ThrowIfFailed(VariantCopyInd(&plain, &value));
  std::u16string text;
  if (VariantIsInterface(plain))
    text = toText(std::int64_t{ids && plain.punkVal ? ids->idForObject(plain.punkVal) : 0});
  else text = VariantToText(plain);
  // The type goes along as an attribute because the text alone is ambiguous: "1" may be a number,
  // a string or an object's id.
  writer_.WriteElement(name, text, {{u"vt", std::u16string(nameOfType(VariantGetType(plain)))}});
}

// ---- Reading ----

// Makes the open record's next child the next element.
bool XmlArchiveReader::hasRecord() {
  const XmlElement* element = elements_.next();
  // Drops what is left of children already passed or closed. With a record open at depth 2, its
  // children have depth 3: an element at 4 is dropped, one at 3 is the next child, and one at 2 or
  // less means that there are no more.
  for (; element && element->depth > depth_ + 1; element = elements_.next()) elements_.take();
  return element && element->depth > depth_;
}

void XmlArchiveReader::findChild() {
  if (!hasRecord()) fail();
}

RecordHeader XmlArchiveReader::beginRecord() {
  findChild();
  // Taken as soon as its start tag is known, so the record's content needn't be in memory as a
  // whole.
  const XmlElement element = elements_.take();
  ++depth_;
  RecordHeader header;
  header.name = fromUtf8(element.name);
  // A missing or unreadable number counts as the default, not as an error.
  header.saveId = parse<std::uint32_t>(element.attribute("id")).value_or(0);
  header.version = static_cast<std::uint16_t>(
      parse<std::uint32_t>(element.attribute("schema")).value_or(std::uint32_t{defaultRecordVersion}));
  return header;
}

void XmlArchiveReader::endRecord() {
  if (depth_ == 0) throw QEException(E_UNEXPECTED);
  // The rest is skipped when more is read. Here nothing more will be, and it shows whether the text is whole.
  if (--depth_ == 0)
    while (elements_.next()) elements_.take();
}

std::uint32_t XmlArchiveReader::beginCollection(const PersistTag& expected) {
  findChild();
  // The number of children is known only at the end tag, so the whole list is read into memory
  // here. This must precede opening the record, as the children of a taken element are no longer
  // counted.
  const std::uint32_t count = elements_.nextWhole()->children;
  RecordReader::beginRecord(expected);
  return count;
}

XmlElement XmlArchiveReader::nextValue(std::u16string_view name) {
  if (depth_ == 0) throw QEException(E_UNEXPECTED);
  findChild();
  // The text may come in several pieces, so the element must be complete before it is taken.
  elements_.nextWhole();
  XmlElement element = elements_.take();
  // The element is already taken at this point: after a wrong name the reader can't go back and
  // try another.
  if (!isNamed(element.name, name)) fail();
  return element;
}

std::u16string XmlArchiveReader::readString(std::u16string_view name) { return fromUtf8(nextValue(name).text); }

template <class Integer>
Integer XmlArchiveReader::readInteger(std::u16string_view name) {
  const auto number = parse<Integer>(nextValue(name).text);
  if (!number) fail();
  return *number;
}

std::int64_t XmlArchiveReader::readInt64(std::u16string_view name) { return readInteger<std::int64_t>(name); }

double XmlArchiveReader::readDouble(std::u16string_view name) { return toType(nextValue(name).text, VT_R8).dblVal; }

bool XmlArchiveReader::readBool(std::u16string_view name) {
  return toType(nextValue(name).text, VT_BOOL).boolVal != VARIANT_FALSE;
}

std::int32_t XmlArchiveReader::readEnum(std::u16string_view name) {
  const std::string text = nextValue(name).text;
  // Names come first; only a text that is no known name is tried as a number.
  const auto value = enumOfName(fromUtf8(text));
  const auto number = value ? value : parse<std::int32_t>(text);
  if (!number) fail();
  return *number;
}

std::vector<std::byte> XmlArchiveReader::readBytes(std::u16string_view name) { return Base64Decode(readString(name)); }

void XmlArchiveReader::readVariants(std::u16string_view name, std::span<Variant> values, ObjectsById* objects) {
  // Each value is an element of its own, and all of them have the same name.
  for (Variant& value : values) value = readValue(name, objects);
}

Variant XmlArchiveReader::readValue(std::u16string_view name, ObjectsById* objects) {
  const XmlElement element = nextValue(name);
  const std::string& text = element.text;
  // Without a known type the text is kept as a string.
  const VARTYPE type = typeOfName(element.attribute("vt")).value_or(VT_BSTR);
  switch (type) {
    case VT_EMPTY:
      return {};
    case VT_NULL: {
      Variant null;
      null.vt = VT_NULL;
      return null;
    }
    case VT_UNKNOWN:
    case VT_DISPATCH: {
      const auto id = parse<std::uint32_t>(text);
      if (!id) fail();
      // Id 0 stands for no object. Without a table of objects the id can't be resolved, and the
      // result is an empty Variant too, but the text must be a number in either case.
      return *id != 0 && objects ? objectValue(type, objects->objectForId(*id)) : Variant();
    }
    case byteArray: {
      const std::vector<std::byte> bytes = Base64Decode(fromUtf8(text));
      return BytesToVariant({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
    }
    default:
      return toType(text, type);
  }
}

}  // namespace tv
