/*
 * Checks that records survive saving and loading in both forms, the binary one and XML.
 * writeValues and readValues are the two halves of one agreement: they must name the same things
 * in the same order, and work on the common RecordWriter and RecordReader, so each format and each
 * place uses them unchanged. Further tests fix the exact bytes and texts of each form, read forms
 * that only other writers produce, and check the code for each failure. The last test damages good
 * archives at random and reads them.
 */
#include "archive/record_archive.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvqe/query.h>
#include <tvqe/results.h>

#include <cfloat>
#include <chrono>
#include <cstdlib>
#include <random>

#include "archive/layers.h"
#include "archive/saved_data.h"
#include "archive/tslv_archive.h"
#include "archive/xml_archive.h"
#include "archive/xml_text.h"
#include "core/errors.h"
#include "core/variants.h"
#include "engine/archive/archive_bytes.h"
#include "engine/archive/byte_stream.h"
#include "temporary_directory.h"

namespace tv {
namespace {

// Two kinds of exception carry a code, and both are turned into it. Anything else passes through
// and fails the test.
HRESULT resultOf(auto call) {
  try {
    call();
    return S_OK;
  } catch (const QEException& exception) {
    return exception.result();
  } catch (const ResultError& error) {
    return error.result();
  }
}

// Gives the bare records, without the header or layers that saveArchive puts around them.
std::vector<std::byte> tslv(auto write) {
  Spool spool("");
  TslvWriter writer(spool);
  write(writer);
  MemorySink sink;
  spool.copyTo(sink);
  return std::move(sink.bytes);
}

std::string xml(auto write) {
  MemorySink sink;
  XmlWriter text(sink, XmlEncoding::utf8);
  XmlArchiveWriter writer(text);
  write(writer);
  // Built before the two writers are destroyed, so the text must have reached the sink without
  // their destructors.
  return {reinterpret_cast<const char*>(sink.bytes.data()), sink.bytes.size()};
}

// Sets all eight bytes of the content, so that a narrow type has no remains in its upper bytes:
// VT_I2 with 0xFFFE is -2 followed by zeros. expectSame relies on this. Not for types that own
// memory, such as VT_BSTR, whose content is a pointer.
Variant ofType(VARTYPE type, std::int64_t content) {
  Variant value;
  value.vt = type;
  value.llVal = content;
  return value;
}

Variant ofFloat(float number) {
  // Clears all eight bytes first, as the float fills only four.
  Variant value = ofType(VT_R4, 0);
  value.fltVal = number;
  return value;
}

// Called anew for writing and for reading, so it must give the same values in the same order each
// time.
std::vector<Variant> everyKindOfValue() {
  const std::uint8_t bytes[] = {0, 1, 255};
  // Numbers are near the ends of their types or hard to write as text, down to the smallest
  // double. VT_CY counts ten-thousandths, so -5000 is -0.5. One text holds what XML treats
  // specially: markup, the end of a CDATA section, a line break and blanks at both ends. The dates
  // include one before day zero and one with microseconds.
  return {
      Variant(),
      ofType(VT_NULL, 0),
      ofType(VT_I1, 0xFF),
      ofType(VT_UI1, 200),
      ofType(VT_I2, 0xFFFE),
      ofType(VT_UI2, 65'535),
      Variant(INT32_MIN),
      Variant(UINT32_MAX),
      ofType(VT_INT, 5),
      ofType(VT_UINT, 5),
      ofType(VT_ERROR, 0x80004005),
      ofFloat(0.1F),
      Variant(1234567.89),
      Variant(DBL_MAX),
      Variant(-5e-324),
      ofType(VT_CY, -5000),
      Variant::fromDate(45'000.5),
      Variant::fromDate(45'123),
      Variant::fromDate(-1.25),
      Variant::fromDate(45'000 + 3661.123456 / 86'400),
      Variant(true),
      Variant(false),
      Variant(u""),
      Variant(u" a & b < \"c\" ]]> \r\n \u00E4\U0001F600 "),
      Variant(u"  "),
      Variant(DECIMAL{.wReserved = 0, .scale = 28, .sign = 0x80, .Hi32 = 7, .Lo64 = UINT64_MAX}),
      BytesToVariant(bytes),
      BytesToVariant({}),
  };
}

void expectSame(const VARIANT& actual, const VARIANT& expected, std::size_t position) {
  EXPECT_EQ(actual.vt, expected.vt) << position;
  if (expected.vt == VT_BSTR) {
    EXPECT_EQ(view(actual.bstrVal), view(expected.bstrVal)) << position;
  } else if (expected.vt == VT_DECIMAL) {
    EXPECT_EQ(getDecimal(actual).Lo64, getDecimal(expected).Lo64) << position;
    EXPECT_EQ(getDecimal(actual).scale, getDecimal(expected).scale) << position;
  } else if (expected.vt == VT_DATE) {
    // A date may pass through text, so it needn't be equal to the last bit. 1e-11 days are under a
    // microsecond, and just over one step of a double near 45,000.
    EXPECT_NEAR(actual.date, expected.date, 1e-11) << position;
  } else if (expected.vt & VT_ARRAY) {
    EXPECT_EQ(VariantToBytes(actual), VariantToBytes(expected)) << position;
  } else if (expected.vt != VT_EMPTY && expected.vt != VT_NULL) {
    // Equal by value, and below by all eight bytes, which also finds remains above a narrow value.
    // Empty and null have nothing to compare but their type.
    EXPECT_EQ(VARCMP_EQ, VarCmp(&actual, &expected, 0, 0)) << position;
    EXPECT_EQ(actual.llVal, expected.llVal) << position;
  }
}

void writeValues(RecordWriter& writer) {
  const std::vector<Variant> values = everyKindOfValue();
  writer.beginRecord(tag::session, 1, 2306);
  writer.beginCollection(tag::values, static_cast<std::uint32_t>(values.size()));
  for (const Variant& value : values) {
    writer.beginRecord(tag::value);
    writer.writeVariant(u"Value", value);
    writer.endRecord();
  }
  writer.endCollection();
  // An empty collection has a form of its own in XML, and must still be begun and ended when read.
  writer.beginCollection(tag::links, 0);
  writer.endCollection();
  writer.writeInt64(u"Large", INT64_MIN);
  writer.writeEnum(u"JoinType", QELeftOuterJoin, enumNames::joinTypes);
  writer.writeEnum(u"JoinType", QETableRelationJoin, enumNames::joinTypes);
  writer.writeDouble(u"Double", 0.1);
  writer.writeBool(u"Bool", true);
  // readValues doesn't ask for this. It has to stay the last thing in the record, where ending the
  // record skips it. Before a value that is read, it would be in the way.
  writer.writeString(u"Unread", u"added by a later version");
  writer.endRecord();
}

void readValues(RecordReader& reader) {
  const std::vector<Variant> values = everyKindOfValue();
  const RecordHeader header = reader.beginRecord(tag::session);
  EXPECT_EQ(header.saveId, 1);
  EXPECT_EQ(header.version, 2306);
  // ASSERT leaves only this function. The caller goes on with its next format or place.
  ASSERT_EQ(reader.beginCollection(tag::values), values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    reader.beginRecord(tag::value);
    expectSame(reader.readVariant(u"Value"), values[i], i);
    reader.endRecord();
  }
  reader.endCollection();
  // Begun and ended like any other, or the reader wouldn't stand at Large next.
  EXPECT_EQ(reader.beginCollection(tag::links), 0);
  reader.endCollection();
  EXPECT_EQ(reader.readInt64(u"Large"), INT64_MIN);
  EXPECT_EQ(reader.readEnum(u"JoinType"), QELeftOuterJoin);
  EXPECT_EQ(reader.readEnum(u"JoinType"), QETableRelationJoin);
  EXPECT_EQ(reader.readDouble(u"Double"), 0.1);
  EXPECT_TRUE(reader.readBool(u"Bool"));
  // Passes over the text that was written last and never read.
  reader.endRecord();
}

TEST(RecordArchive, EveryValueIsReadBackFromEveryPlace) {
  const TemporaryDirectory directory;
  // A temporary name made by adding to this one would be too long for the file system, so saving
  // has to find another way.
  const std::u16string file = (directory.path() / std::string(255, 's')).u16string();  // no name may be longer
  for (const int format : {0, 1, 2, 3, 0x10000, 0x20000, 0x70000, 0x70002}) {
    const auto saveFormat = static_cast<QESaveFormatEnum>(format);
    saveArchive(saveFormat, {.fileName = file}, {}, writeValues);
    // The temporary archive lives until this statement ends, which is as long as its reader is
    // needed.
    readValues(LoadedArchive(saveFormat, {.fileName = file}).reader());

    ByteStream stream;
    // Moves one byte per call, so saving and loading have to repeat calls that did only a part.
    stream.bytesPerCall = 1;
    saveArchive(saveFormat, {.fileName = {}, .stream = &stream}, {}, writeValues);
    readValues(LoadedArchive(saveFormat, {.fileName = {}, .stream = &stream}).reader());

    Variant memory;
    saveArchive(saveFormat, {.fileName = {}, .stream = nullptr, .memory = &memory}, {}, writeValues);
    // In memory, XML is a text and not an array of bytes, so its beginning is compared instead of
    // reading it back.
    if (format & QESaveFormat_Xml) {
      EXPECT_TRUE(VariantGetString(memory).starts_with(u"<Session id=\"1\" schema=\"2306\">\r\n  <Values>"));
    } else {
      readValues(LoadedArchive(saveFormat, {.fileName = {}, .stream = nullptr, .bytes = memory.parray}).reader());
    }
  }
}

TEST(RecordArchive, AFailedSaveLeavesTheOldFile) {
  const TemporaryDirectory directory;
  const std::u16string file = (directory.path() / "saved").u16string();
  saveArchive(QESaveFormat_Xml, {.fileName = file}, {}, writeValues);
  for (const auto format : {QESaveFormat_Default, QESaveFormat_Xml})
    EXPECT_EQ(resultOf([&] {
                saveArchive(format, {.fileName = file}, {}, [](RecordWriter& writer) {
                  // Writes everything before it throws, so the failure comes as late as it can,
                  // with a whole new archive at hand.
                  writeValues(writer);
                  throw QEException(E_INVALIDARG);
                });
              }),
              E_INVALIDARG);
  // Read as XML, as first saved, though one of the failed saves had another format.
  readValues(LoadedArchive(QESaveFormat_Xml, {.fileName = file}).reader());
  // Only the old file is in the folder: the failed saves left no temporary one.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.path()), {}), 1);

  ByteStream full;
  // Less than the archive needs. The stream's own code must reach the caller unchanged.
  full.capacity = 100;
  EXPECT_EQ(resultOf([&] { saveArchive(QESaveFormat_Default, {.fileName = {}, .stream = &full}, {}, writeValues); }),
            E_OUTOFMEMORY);
  EXPECT_EQ(resultOf([&] { saveArchive(QESaveFormat_Default, {.fileName = u"/dev/full"}, {}, writeValues); }),
            QE_E_FILE_WRITE);
}

TEST(RecordArchive, FailuresHaveTheirCodes) {
  EXPECT_EQ(resultOf([] { saveArchive(QESaveFormat_Default, {}, {}, writeValues); }), QE_E_NO_DESTINATION);
  EXPECT_EQ(resultOf([] { LoadedArchive(QESaveFormat_Default, {}); }), QE_E_NO_SOURCE);
  EXPECT_EQ(resultOf([] { LoadedArchive(QESaveFormat_Default, {.fileName = u"/missing/file"}); }), QE_E_FILE_CREATE);
  // The same missing file has another code when XML was asked for.
  EXPECT_EQ(resultOf([] { LoadedArchive(QESaveFormat_Xml, {.fileName = u"/missing/file"}); }), QE_E_XML_NOT_LOADED);
}

// ---- The binary form ----

TEST(TslvArchive, HasTheBytesThatStoredFilesHave) {
  // Its number 1024 is 0400 in hex, more than one byte holds. With the version 2305, which is
  // 0901, it appears in the last of the expected texts.
  constexpr PersistTag large{1024, u"Large"};
  EXPECT_EQ(hexOf(tslv([](RecordWriter& writer) {
              writer.beginRecord(tag::expressionField, 1);
              writer.writeInt32(u"", 7);
              writer.writeString(u"", u"ab");
              writer.endRecord();
            })),
            "D8 05 00 00 00 0F 05 05 05 04 05 05 05 02 05 05 05 06 64 67 05");
  EXPECT_EQ(hexOf(tslv([](RecordWriter& writer) {
              writer.beginRecord(tag::expressionField);
              writer.beginRecord(tag::table, 2);
              writer.endRecord();
              writer.endRecord();
            })),
            "D8 05 00 00 00 0E 05 05 05 05 DD 06 05 05 05 01 06 06 06 04");
  EXPECT_EQ(hexOf(tslv([&](RecordWriter& writer) {
              writer.beginRecord(large, 0, 2305);
              writer.endRecord();
            })),
            "FC 00 04 00 09 01 00 00 00 04 00 00 00 00");
}

TEST(TslvArchive, OtherFormsOfRecordsAreRead) {
  std::string longText;
  for (int i = 0; i < 300; ++i) longText += "41 ";
  // The letters are single bytes here, and come back as 300 characters of UTF-16. The size 01 31
  // is 305: four bytes of id, 300 letters and a closing zero.
  MemorySource source(fromHex("80 05 01 31 00 00 00 09 " + longText + "00"));
  TslvReader reader(source);
  EXPECT_EQ(reader.beginRecord().saveId, 9);
  EXPECT_EQ(reader.readString(u""), std::u16string(300, u'A'));
  reader.endRecord();

  MemorySource narrow(fromHex("50 05 0A 00 00 00 09 00 00 00 02 41 00 10 05"));
  TslvReader narrowReader(narrow);
  EXPECT_EQ(narrowReader.beginRecord(tag::expressionField).saveId, 9);
  EXPECT_EQ(narrowReader.readString(u""), u"A");
  // More bytes follow in the source, but they belong to the next record: the end of the record is
  // the limit.
  EXPECT_EQ(resultOf([&] { narrowReader.readUInt8(u""); }), QE_E_TSLV_READ_PAST_END);
  // The record can still be ended after the failed read, and the reader then stands at the next
  // one.
  narrowReader.endRecord();
  EXPECT_EQ(resultOf([&] { narrowReader.beginRecord(); }), QE_E_TSLV_READ_PAST_END);  // no room for its id
}

TEST(TslvArchive, SizesAreNotTrusted) {
  // The text claims nearly 4 GB, and so does the record around it, so the two agree with each
  // other. Only the end of the source, after one byte, shows that it isn't there.
  MemorySource lie(fromHex("D0 05 FF FF FF FF 00 00 00 01 FF FF FF F0 41"));
  TslvReader reader(lie);
  reader.beginRecord();
  EXPECT_EQ(resultOf([&] { reader.readString(u""); }), QE_E_END_OF_FILE);

  // Here the record has 9 bytes: four of id, four of length and one of content. The claimed length
  // goes beyond the record, which is found without asking the source and has another code.
  MemorySource beyond(fromHex("D0 05 00 00 00 09 00 00 00 01 FF FF FF FF 41"));
  TslvReader beyondReader(beyond);
  beyondReader.beginRecord();
  EXPECT_EQ(resultOf([&] { beyondReader.readBytes(u""); }), QE_E_TSLV_READ_PAST_END);
}

// ---- XML ----

TEST(XmlArchive, ElementsLookAsTheyDoInStoredFiles) {
  // Shows the rules of the form: id and schema appear only where they were given, an empty
  // collection is a single element, and an enum is written by name. The end mark of CDATA inside
  // the name is split over two sections, as it would otherwise end the first.
  EXPECT_EQ(xml([](RecordWriter& writer) {
              writer.beginRecord(tag::session, 3, 2306);
              writer.beginCollection(tag::links, 0);
              writer.endCollection();
              writer.beginRecord(tag::table);
              writer.writeEnum(u"JoinType", QEInnerJoin, enumNames::joinTypes);
              writer.writeString(u"Name", u"a]]>b");
              writer.endRecord();
              writer.endRecord();
            }),
            "<Session id=\"3\" schema=\"2306\">\r\n"
            "  <Links/>\r\n"
            "  <Table>\r\n"
            "    <JoinType>QEInnerJoin</JoinType>\r\n"
            "    <Name><![CDATA[a]]]]><![CDATA[>b]]></Name>\r\n"
            "  </Table>\r\n"
            "</Session>\r\n");
}

TEST(XmlArchive, ValuesHaveTheirTexts) {
  // Doubles have at least six decimals and more if they need them. Currency counts
  // ten-thousandths, so -125'000 is -12.5, without zeros at the end. A date at midnight has no
  // time, and a quarter of a day is 06:00:00.
  const struct {
    Variant value;
    const char16_t* text;
  } cases[] = {
      {Variant(123.456), u"1.234560E+002"},
      {Variant(1234567.89), u"1.23456789E+006"},
      {ofType(VT_CY, 0), u"0"},
      {ofType(VT_CY, -1), u"-0.0001"},
      {ofType(VT_CY, 1'230'000), u"123"},
      {ofType(VT_CY, -125'000), u"-12.5"},
      {Variant::fromDate(45'358), u"2024-03-07"},
      {Variant::fromDate(45'358.25), u"2024-03-07 06:00:00"},
      {ofType(VT_I8, INT64_MIN), u"-9223372036854775808"},
  };
  for (const auto& value : cases) EXPECT_EQ(VariantToText(value.value), value.text);
  // 37'230 seconds are 10 hours, 20 minutes and 30 seconds, and the second number is in
  // nanoseconds.
  EXPECT_EQ(TimeToText(37'230, 500'000'000), u"10:20:30.5");
  // As a datetime value the same date has a T where the text above has a blank.
  EXPECT_EQ(ValueToText(QEDatetimeValue, Variant::fromDate(45'358.25)), u"2024-03-07T06:00:00");
}

TEST(XmlArchive, NamesOfElementsAreValidAndUnique) {
  MemorySink sink;
  XmlWriter writer(sink, XmlEncoding::utf8);
  // The writer remembers the names it has given, so the order counts: the second "Order Date" gets
  // _2. Names that differ only in case are different names.
  for (const auto& [name, expected] :
       std::initializer_list<std::pair<const char16_t*, const char16_t*>>{{u"Order Date", u"Order_x0020_Date"},
                                                                          {u"Order Date", u"Order_x0020_Date_2"},
                                                                          {u"2nd", u"_2nd"},
                                                                          {u"", u"_"},
                                                                          {u"Name", u"Name"},
                                                                          {u"name", u"name"}})
    EXPECT_EQ(writer.MakeValidTagName(name), expected);
  for (const char16_t* name : {u"xsd:element", u"_a.b-c"}) EXPECT_TRUE(IsValidTagName(name));
  // One colon may stand between two names, but neither two of them nor one at the start.
  for (const char16_t* name : {u"", u"a:b:c", u":a", u"1a", u"a&b"}) EXPECT_FALSE(IsValidTagName(name));
}

TEST(XmlArchive, WhatIsReadMustBeNext) {
  const auto read = [](std::string_view text, auto&& body) {
    // The reader is also built in here, so text that is refused at once gives a code like any
    // other.
    return resultOf([&] {
      MemorySource source(bytesOf(text));
      XmlArchiveReader reader(source);
      reader.beginRecord(tag::session);
      body(reader);
    });
  };
  const auto readName = [](RecordReader& reader) { reader.readString(u"Name"); };
  EXPECT_EQ(read("<Session><Name>a</Name></Session>", readName), S_OK);
  EXPECT_EQ(read("<Session><name>a</name></Session>", readName), QE_E_INVALID_XML_FORMAT);
  // An unknown element isn't skipped when a certain one is asked for, only at the end of its
  // record.
  EXPECT_EQ(read("<Session><Extra/><Name>a</Name></Session>", readName), QE_E_INVALID_XML_FORMAT);
  EXPECT_EQ(read("<Session></Session>", readName), QE_E_INVALID_XML_FORMAT);
  EXPECT_EQ(read("<Table><Name>a</Name></Table>", readName), E_FAIL);
  EXPECT_EQ(read("<Session><Name>a</Session>", readName), QE_E_XML_NOT_LOADED);
  EXPECT_EQ(read("<Session><J>QENoJoin</J></Session>", [](RecordReader& reader) { reader.readEnum(u"J"); }),
            QE_E_INVALID_XML_FORMAT);
  // The document type is refused, so the entity never becomes a name.
  EXPECT_EQ(read("<!DOCTYPE Session [<!ENTITY e SYSTEM \"file:///etc/passwd\">]><Session><Name>&e;</Name></Session>",
                 readName),
            QE_E_XML_NOT_LOADED);
}

// Files may have been through other programs.
TEST(XmlArchive, ReadsWhatOtherProgramsWrite) {
  const auto read = [](std::string_view text) {
    MemorySource source(bytesOf(text));
    XmlArchiveReader reader(source);
    reader.beginRecord(tag::session);
    const std::uint32_t count = reader.beginCollection(tag::connections);
    reader.endCollection();
    const std::u16string name = reader.readString(u"Name");
    reader.endRecord();
    // The count and the name in one text: two connections and the name a give "2a".
    return toText(std::int64_t{count}) + name;
  };
  // Signs that would mislead a simple search: a closing mark within quotes and within a remark,
  // blanks around the equals sign, a prefix, and a Connection inside another. Only the two direct
  // ones count, and neither the inner one nor the one in a remark.
  const std::string text =
      "<?xml version='1.0'?><!-- a > b --><q:Session id = \"1\" note='/>'>\n"
      "<Connections><Connection><Connection/></Connection ><!--<Connection/>--><Connection a='>' /></Connections>\n"
      "<Extra/></q:Session>\n";
  const auto withName = [&](std::string_view name) {
    std::string changed = text;
    // The 8 is the length of the Extra element that the name replaces.
    return changed.replace(changed.find("<Extra/>"), 8, "<Name>" + std::string(name) + "</Name>");
  };
  // References are resolved once, so an escaped ampersand followed by lt; stays a text. Unknown
  // references and a lone ampersand are kept as they are. Within CDATA nothing is resolved, and
  // instructions and remarks vanish from the text around them.
  for (const auto& [name, expected] : std::initializer_list<std::pair<std::string_view, std::u16string_view>>{
           {"", u"2"},
           {" a\r\n\x01", u"2 a\r\n\x01"},
           {"&lt;&#65;&#x20AC;&amp;lt;&other;&", u"2<A\u20AC&lt;&other;&"},
           {"a<![CDATA[<b>&lt;]]><![CDATA[]]]]>c<?d?>e<!--f-->g", u"2a<b>&lt;]]ceg"}})
    EXPECT_EQ(read(withName(name)), expected) << name;

  const std::u16string wide = fromUtf8(withName("\u20AC"));
  std::string swapped = "\xFE\xFF";
  // High byte first, as the mark FE FF at the start announces.
  for (const char16_t character : wide) swapped += {static_cast<char>(character >> 8), static_cast<char>(character)};
  EXPECT_EQ(read(swapped), u"2\u20AC");
  EXPECT_EQ(read("\xEF\xBB\xBF" + withName("\u20AC")), u"2\u20AC");
  // The byte 80 is the euro sign in windows-1252. It isn't valid UTF-8 by itself, so the reader
  // has to heed the declared encoding.
  std::string western = withName("\x80");
  western.insert(western.find("?>"), " encoding='windows-1252'");
  EXPECT_EQ(read(western), u"2\u20AC");

  // A second root, a cut end, no markup, nothing at all, a document type and an unknown encoding.
  // Any failure will do here, not a certain code.
  for (const std::string& damaged : {text + "<Session/>", text.substr(0, text.size() - 3), std::string("no XML"),
                                     std::string(), "<!DOCTYPE a>" + text, "<?xml encoding='none'?>" + withName("")})
    EXPECT_NE(resultOf([&] { read(damaged); }), S_OK) << damaged;
}

// The text is read in steps of 64 KB, and the end of one may fall anywhere.
TEST(XmlArchive, ReadsWhatLiesAcrossTwoSteps) {
  const std::string begin = "<Session><Name>", rest = "&amp;&#x20AC;\u20AC<![CDATA[<]]><!--a-->&lt;</Name></Session>";
  for (std::size_t inFirstStep = 0; inFirstStep <= rest.size(); ++inFirstStep) {
    // Places the border of 65'536 bytes after inFirstStep bytes of the rest. The beginning has 15
    // bytes, so for 3 the filling is 65'518 long. Over the loop the border passes through every
    // reference, mark and multibyte character.
    const std::size_t filling = 65'536 - begin.size() - inFirstStep;
    MemorySource source(bytesOf(begin + std::string(filling, 'x') + rest));
    XmlArchiveReader reader(source);
    reader.beginRecord(tag::session);
    // The filling has one byte and one character per x, so its length also tells where the rest
    // begins in the text.
    EXPECT_EQ(toUtf8(reader.readString(u"Name").substr(filling)), "&\u20AC\u20AC<<") << inFirstStep;
  }
}

// ---- Damaged data ----

void readWhateverComes(RecordReader& reader, int depth = 0) {
  reader.beginRecord();
  for (int i = 0; i < 20; ++i) {
    try {
      reader.readVariant(u"Value");
    } catch (const QEException&) {
      if (depth < 50) readWhateverComes(reader, depth + 1);
      else break;
    }
  }
  reader.endRecord();
}

// Takes a moment, or as many seconds as TVQE_STRESS_SECONDS says.
TEST(RecordArchive, DamagedDataNeitherCrashesNorHangs) {
  const char* seconds = std::getenv("TVQE_STRESS_SECONDS");
  // Without the variable the end is now, and only the 1000 rounds below are run. They are run in
  // any case, however short the time.
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 0);
  const std::vector<std::byte> binary = tslv(writeValues);
  const std::vector<std::byte> text = bytesOf(xml(writeValues));
  Variant layered;
  saveArchive(static_cast<QESaveFormatEnum>(QESaveFormat_CompressData | QESaveFormat_EncryptData),
              {.fileName = {}, .stream = nullptr, .memory = &layered}, {}, writeValues);
  const std::vector<std::uint8_t> layeredBytes = VariantToBytes(layered);

  // A fixed seed, so a failure in a certain round comes back on the next run.
  std::mt19937 random(5);
  // Works on a copy, so the good archive serves each round.
  const auto damage = [&](std::vector<std::byte> bytes, int places) {
    for (int i = 0; i < places; ++i) bytes[random() % bytes.size()] = static_cast<std::byte>(random());
    // One in seven is also cut short, perhaps to nothing.
    if (random() % 7 == 0) bytes.resize(random() % bytes.size());
    return bytes;
  };
  for (int round = 0; round < 1000 || std::chrono::steady_clock::now() < end; ++round) {
    // The code doesn't matter, since damage may also go unnoticed. An exception of another kind
    // isn't caught by resultOf and fails the test.
    resultOf([&] {
      MemorySource source(damage(binary, 1 + round % 5));
      TslvReader reader(source);
      readWhateverComes(reader);
    });
    resultOf([&] {
      MemorySource source(damage(text, 1 + round % 5));
      XmlArchiveReader reader(source);
      readWhateverComes(reader);
    });
    resultOf([&] {
      const Bytes bytes = std::as_bytes(std::span(layeredBytes));
      LayeredSource source(std::make_unique<MemorySource>(damage({bytes.begin(), bytes.end()}, 1 + round % 3)));
      // Only unpacks the layers, without reading records from what comes out.
      readAll(source);
    });
  }
}

}  // namespace
}  // namespace tv
