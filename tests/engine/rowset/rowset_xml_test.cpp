/*
 * Checks the XML that a rowset writes, as a text from get_Xml, into a stream through Encapsulate
 * and into a file through WriteXml. Most expectations are whole documents, so spaces, line ends
 * and the order of elements count. Others read the document back with pugixml or compare a
 * disturbed run with a quiet one. The rowsets read the test's data by reference, which therefore
 * has to outlive them.
 */
#include <tvplatform/text.h>
#include <tvqe/results.h>

#include <fstream>
#include <pugixml.hpp>
#include <sstream>

#include "engine/archive/byte_stream.h"
#include "engine/rowset/rowset_fixture.h"
#include "temporary_directory.h"

namespace tv {
namespace {

constexpr auto withChildren =
    static_cast<QERowsetXmlOptionEnum>(QERowsetXml_IncludeSchema | QERowsetXml_IncludeData |
                                       QERowsetXml_IncludeRowNumbers | QERowsetXml_IncludeChildRowsets);

struct RowsetXml : RowsetTest {
  // Gives a failure as a text too, with the low 16 bits of its code, so that one comparison of
  // strings covers both outcomes.
  static std::string xmlOf(IQERowset* rowset, QERowsetXmlOptionEnum options = {}, std::int32_t maximumRows = 0) {
    Bstr text;
    const HRESULT result = rowset->get_Xml(options, maximumRows, text.put());
    return result == S_OK ? toUtf8(text.view()) : "failed " + std::to_string(result & 0xFFFF);
  }
  ComPtr<CQERowset> opened(MemoryRows::Data& data, const char16_t* name = u"Rows") {
    data.isOpen = true;
    auto rowset = rowsetOf(data, name);
    rowset->MoveFirst();
    return rowset;
  }
};

TEST_F(RowsetXml, ShowsSchemaAndRowsWithThoseOfTheChildren) {
  MemoryRows::Data orders{
      .fields = {{.name = u"Order Date", .type = QEInt32sValue}, {.name = u"", .type = QEDateValue}},
      .rows = {{Variant(1), Variant()},
               {Variant(2), Variant::fromDate(45'000)},
               {Variant(3), Variant()},
               {Variant(), Variant()}}};
  MemoryRows::Data lines{
      .fields = {{.name = u"Order Date", .type = QEInt32sValue}, {.name = u"Text", .type = QEStringValue}},
      .rows = {{Variant(1), Variant(u"a")}, {Variant(3), Variant(u"b]]>c")}, {Variant(3), Variant(u"d")}}};
  const auto parent = opened(orders, u"");
  const auto child = rowsetOf(lines, u"Lines");
  // The parent stands on its second row when the XML is asked for, and the document still begins
  // with the first.
  parent->MoveNext();
  ASSERT_EQ(parent->AttachChildRowset(child.get(), link(field(parent.get()), QEEqualLink, field(child.get())).get()),
            S_OK);

  // Names are made fit for elements: the space becomes _x0020_, the empty name an underscore, and
  // the child's second "Order Date" gets _2. A null writes no element, so row 4 is bare. The text
  // b]]>c would end its CDATA section early and is split between ]] and >. Day 45000 is
  // 2023-03-15.
  std::string expected = R"(<?xml version="1.0"?>
<DocumentElement>
  <xsd:schema targetNamespace="" xmlns="" xmlns:xsd="http://www.w3.org/2001/XMLSchema">
    <xsd:element name="Rowset">
      <xsd:complexType>
        <xsd:sequence>
          <xsd:element name="Order_x0020_Date" minOccurs="0" type="xsd:int"/>
          <xsd:element name="_" minOccurs="0" type="xsd:date"/>
        </xsd:sequence>
        <xsd:attribute name="rowNumber" type="xsd:unsignedInt"/>
      </xsd:complexType>
    </xsd:element>
    <xsd:complexType name="Lines">
      <xsd:sequence>
        <xsd:element name="Order_x0020_Date_2" minOccurs="0" type="xsd:int"/>
        <xsd:element name="Text" minOccurs="0" type="xsd:string"/>
      </xsd:sequence>
      <xsd:attribute name="rowNumber" type="xsd:unsignedInt"/>
    </xsd:complexType>
  </xsd:schema>
  <Rowset rowNumber="1">
    <Order_x0020_Date>1</Order_x0020_Date>
    <Lines rowNumber="1">
      <Order_x0020_Date_2>1</Order_x0020_Date_2>
      <Text>a</Text>
    </Lines>
  </Rowset>
  <Rowset rowNumber="2">
    <Order_x0020_Date>2</Order_x0020_Date>
    <_>2023-03-15</_>
  </Rowset>
  <Rowset rowNumber="3">
    <Order_x0020_Date>3</Order_x0020_Date>
    <Lines rowNumber="1">
      <Order_x0020_Date_2>3</Order_x0020_Date_2>
      <Text><![CDATA[b]]]]><![CDATA[>c]]></Text>
    </Lines>
    <Lines rowNumber="2">
      <Order_x0020_Date_2>3</Order_x0020_Date_2>
      <Text>d</Text>
    </Lines>
  </Rowset>
  <Rowset rowNumber="4">
  </Rowset>
</DocumentElement>
)";
  // Gives the literal the line ends of the real output. The inserted character pushes the line
  // feed to i + 1, so going on at i + 2 keeps the search from finding the same one again.
  for (std::size_t i = 0; (i = expected.find('\n', i)) != expected.npos; i += 2) expected.insert(i, "\r");
  EXPECT_EQ(xmlOf(parent.get(), withChildren), expected);
  // The limit is the parent's alone.
  const std::string limited = xmlOf(parent.get(), withChildren, 3);
  // Cuts out parent row 4, whose two lines take 26 and 13 characters with their line ends, 39
  // together. Both children of row 3 stay, although they would exceed a limit of three rows
  // counted over parents and children.
  EXPECT_EQ(limited, expected.replace(expected.find("  <Rowset rowNumber=\"4\""), 39, ""));
}

TEST_F(RowsetXml, TakesRowsFromTheFirstOneOn) {
  auto data = numbers({1, 2, 3, 4, 5});
  const auto rowset = opened(data);
  rowset->MoveNext();
  EXPECT_EQ(xmlOf(rowset.get(), QERowsetXml_IncludeData, 2),
            "<?xml version=\"1.0\"?>\r\n<DocumentElement>\r\n"
            "  <Rows>\r\n    <N>1</N>\r\n  </Rows>\r\n  <Rows>\r\n    <N>2</N>\r\n  </Rows>\r\n</DocumentElement>\r\n");
  // Two rows were written from the first on, and the rowset is left on the one behind them, not on
  // row 2 where it stood before.
  EXPECT_EQ(number(rowset.get()), 3);
  auto none = numbers({});
  EXPECT_EQ(xmlOf(opened(none).get()), "failed " + std::to_string(QE_E_ROWSET_EMPTY & 0xFFFF));
}

TEST_F(RowsetXml, HostsStreamMayMoveTheRowset) {
  auto data = numbers({});
  for (int i = 0; i < 20'000; ++i) data.rows.push_back({Variant(i)});
  const auto rowset = opened(data);
  for (const int options : {0, int{QEEncapsulateRowset_DynamicXmlSchema}}) {
    std::string expected;
    for (const bool moves : {false, true}) {
      const auto stream = make<ByteStream>();
      // The flag lives inside the lambda, so the rowset is sent back to its first row at the
      // stream's first call and left alone afterwards.
      if (moves)
        stream->onCall = [&, isFirst = true]() mutable {
          if (std::exchange(isFirst, false)) rowset->MoveFirst();
        };
      rowset->MoveFirst();
      ASSERT_EQ(rowset->Encapsulate(Variant(static_cast<IUnknown*>(stream.get())), QESaveFormat_Xml, 0,
                                    static_cast<QEEncapsulateRowsetOptionEnum>(options), nullptr),
                S_OK);
      // The quiet run comes first and sets expected. The disturbed one has to give the same bytes,
      // with no row doubled or left out.
      EXPECT_TRUE(!moves || stream->bytes == expected);
      expected = stream->bytes;
    }
  }
}

TEST_F(RowsetXml, ShowsValuesOfOtherTypesThanTheirColumns) {
  // The values do not fit their columns: 300 is beyond a signed byte and "soon" is no date. They
  // are written as what they are, and the empty text gives an empty element where a null would
  // give none.
  MemoryRows::Data data{.fields = {{.name = u"N", .type = QEInt8sValue}, {.name = u"D", .type = QEDateValue}},
                        .rows = {{Variant(300), Variant(u"soon")}, {Variant(u""), Variant(1e300)}}};
  EXPECT_EQ(xmlOf(opened(data).get(), QERowsetXml_IncludeData),
            "<?xml version=\"1.0\"?>\r\n<DocumentElement>\r\n"
            "  <Rows>\r\n    <N>300</N>\r\n    <D>soon</D>\r\n  </Rows>\r\n"
            "  <Rows>\r\n    <N></N>\r\n    <D>1.000000E+300</D>\r\n  </Rows>\r\n</DocumentElement>\r\n");
}

TEST_F(RowsetXml, EveryTextMakesADocumentThatCanBeRead) {
  std::u16string all;
  // Counts down so that a low surrogate comes before the high ones and no two form a valid pair by
  // chance. The real pair is added behind them.
  for (int character = 0xFFFF; character >= 0; --character) all += static_cast<char16_t>(character);
  all += u"\U0001F600";
  MemoryRows::Data data{.fields = {}, .rows = {{}}};
  for (std::size_t i = 0; i < all.size(); i += 1000) {
    // The same odd characters serve as the column's name, so they have to be made fit for an
    // element as well.
    data.fields.push_back({.name = all.substr(i, 1000), .type = QEMemoValue});
    data.rows[0].push_back(Variant(all.substr(i, 1000) + u"|"));
  }
  const std::string xml = xmlOf(opened(data).get());
  pugi::xml_document document;
  // By default pugixml turns carriage returns into line feeds, which would make the texts differ.
  ASSERT_TRUE(document.load_buffer(xml.data(), xml.size(), pugi::parse_default & ~pugi::parse_eol));
  std::u16string found;
  for (const pugi::xml_node column : document.document_element().child("Rows")) {
    found += fromUtf8(column.child_value());
    found.pop_back();
  }
  const auto isLost = [](char16_t character) {
    return (character < u' ' && character != u'\t' && character != u'\n' && character != u'\r') ||
           (character >= 0xD800 && character < 0xE000) || character >= 0xFFFE;
  };
  // These characters have no place in XML 1.0 and come back as U+FFFD. The last two units are the
  // valid pair, whose halves would be replaced if they were looked at one by one.
  std::replace_if(all.begin(), all.end() - 2, isLost, 0xFFFD);
  EXPECT_TRUE(found == all);
}

TEST_F(RowsetXml, AFileIsReplacedOnlyWhenItMayBe) {
  const TemporaryDirectory directory;
  const auto path = directory.path() / "rows.xml";
  const Bstr name(fromUtf8(path.native()));
  const auto content = [&] {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  };
  auto one = numbers({1});
  auto two = numbers({1, 2});
  const auto rowset = opened(one);
  EXPECT_EQ(rowset->WriteXml(nullptr, VARIANT_TRUE, {}, 0), E_INVALIDARG);
  EXPECT_EQ(rowset->WriteXml(name.get(), VARIANT_FALSE, {}, 0), S_OK);
  const std::string first = content();
  EXPECT_EQ(first, xmlOf(rowset.get()));
  EXPECT_EQ(opened(two)->WriteXml(name.get(), VARIANT_FALSE, {}, 0), QE_E_FILE_CREATE);
  EXPECT_EQ(content(), first);
  EXPECT_EQ(opened(two)->WriteXml(name.get(), VARIANT_TRUE, {}, 0), S_OK);
  EXPECT_NE(content(), first);
  // A row without values cannot be read, so this write fails behind a good first row. The file has
  // to keep the content of the last write that succeeded.
  two.rows[1].clear();
  const std::string second = content();
  EXPECT_TRUE(FAILED(opened(two)->WriteXml(name.get(), VARIANT_TRUE, {}, 0)));
  EXPECT_EQ(content(), second);
  // One entry means that the failed writes left no second file behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.path()), {}), 1);
}

}  // namespace
}  // namespace tv
