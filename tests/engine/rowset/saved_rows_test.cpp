/*
 * Saves rowsets with Encapsulate to a file, a stream or memory, loads them with the session's
 * LoadRowset and compares the two. Saving starts at the current row and moves the rowset on, so a
 * test sets the position before each save. A loaded rowset reads its place as it goes: it runs
 * forward, and MoveFirst goes back to the start of the place. From this follow the tests in which
 * the file or stream changes after loading, is cut short or holds wrong bytes.
 */
#include <tvplatform/text.h>
#include <tvqe/results.h>

#include <fstream>

#include "core/messages.h"
#include "engine/archive/byte_stream.h"
#include "engine/rowset/rowset_fixture.h"
#include "rowset/keeping/rowset_rows.h"
#include "temporary_directory.h"

namespace tv {
namespace {

constexpr auto xmlFormat = QESaveFormat_Xml;
constexpr auto everyLayer =
    static_cast<QESaveFormatEnum>(QESaveFormat_CompressData | QESaveFormat_EncryptData | QESaveFormat_Base64Encode);

struct SavedRowsTest : RowsetTest {
  Variant fileName(const char* name = "rows") const { return Variant(fromUtf8((directory.path() / name).native())); }

  static HRESULT save(const ComPtr<CQERowset>& rowset, const Variant& destination, QESaveFormatEnum format = {},
                      std::int32_t maximumRows = 0, QEEncapsulateRowsetOptionEnum parts = {}) {
    return rowset->Encapsulate(destination, format, maximumRows, parts, nullptr);
  }
  // An empty destination together with a pointer for the result asks for the data itself; without
  // that pointer the call would fail with QE_E_NO_DESTINATION.
  Variant saveToMemory(const ComPtr<CQERowset>& rowset, QESaveFormatEnum format = {}) {
    Variant data;
    EXPECT_EQ(rowset->Encapsulate({}, format, 0, {}, &data), S_OK);
    return data;
  }
  HRESULT load(const Variant& data, ComPtr<IQERowset>& rowset, QESaveFormatEnum format = {}) {
    return session->LoadRowset(data, format, rowset.put());
  }
  ComPtr<IQERowset> load(const Variant& data, QESaveFormatEnum format = {}) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(load(data, rowset, format), S_OK);
    return rowset;
  }
  // Stands on the first row afterwards, which saving needs to take the rows from the start.
  ComPtr<CQERowset> opened(MemoryRows::Data& data) {
    data.isOpen = true;
    auto rowset = rowsetOf(data);
    rowset->MoveFirst();
    return rowset;
  }
  static std::vector<std::int32_t> remainingNumbers(IQERowset* rowset) {
    std::vector<std::int32_t> numbers;
    for (; !ask(rowset, &IQERowset::get_EOF, VARIANT_TRUE); rowset->MoveNext()) numbers.push_back(number(rowset));
    return numbers;
  }

  const TemporaryDirectory directory;
};
using Numbers = std::vector<std::int32_t>;

// For each value type its least and its greatest value, or other odd ones, and a null.
MemoryRows::Data everyValueType() {
  // The zeros at both ends would be lost if the bytes were handled as a text that ends at zero.
  const std::uint8_t bytes[] = {0, 0xFF, u'<', 0};
  // Goes through text because several of these values, such as the largest 64-bit numbers, have
  // more digits than a double can hold.
  const auto converted = [](VARTYPE type, const char16_t* text) {
    Variant value(text);
    EXPECT_EQ(VariantChangeType(&value, &value, 0, type), S_OK);
    return value;
  };
  std::u16string longText(100'000, u'x');
  // Puts the characters 1 to 1999 into the text, ten places apart, so control characters are among
  // them: 1 goes to index 10 and 1999 to 19,990.
  for (char16_t i = 1; i < 2000; ++i) longText[i * 10] = i;
  longText += u"|";

  const struct {
    QEValueTypeEnum type;
    Variant least;
    Variant greatest;
  } columns[] = {
      {QEInt8sValue, converted(VT_I1, u"-128"), converted(VT_I1, u"127")},
      {QEInt8uValue, converted(VT_UI1, u"0"), converted(VT_UI1, u"255")},
      {QEInt16sValue, converted(VT_I2, u"-32768"), converted(VT_I2, u"32767")},
      {QEInt16uValue, converted(VT_UI2, u"0"), converted(VT_UI2, u"65535")},
      {QEInt32sValue, Variant(INT32_MIN), Variant(INT32_MAX)},
      {QEInt32uValue, Variant(0u), Variant(UINT32_MAX)},
      {QENumberValue, Variant(-1.7976931348623157e308), Variant(0.1)},
      {QECurrencyValue, converted(VT_CY, u"-922337203685477.5808"), converted(VT_CY, u"0.0001")},
      {QEBooleanValue, Variant(false), Variant(true)},
      {QEDateValue, Variant::fromDate(-600'000), Variant::fromDate(2'958'465)},
      {QETimeValue, Variant::fromDate(0), Variant::fromDate(0.75)},
      {QEStringValue, Variant(u""), Variant(u" a]]>b & <c> \"d\"\r\n\U0001F600\u0219|")},
      {QEMemoValue, Variant(u"\t|"), Variant(longText)},
      {QEBlobValue, BytesToVariant({}), BytesToVariant(bytes)},
      {QEDatetimeValue, Variant::fromDate(-0.5), Variant::fromDate(45'000.25)},
      {QEDecimalValue, converted(VT_DECIMAL, u"-79228162514264337593543950335"), converted(VT_DECIMAL, u"0.00000001")},
      {QEInt64sValue, converted(VT_DECIMAL, u"-9223372036854775808"), converted(VT_DECIMAL, u"9223372036854775807")},
      {QEInt64uValue, converted(VT_DECIMAL, u"0"), converted(VT_DECIMAL, u"18446744073709551615")},
  };
  MemoryRows::Data data{.fields = {}, .rows = std::vector<std::vector<Variant>>(3)};
  for (const auto& column : columns) {
    // The columns share one name, so a reader cannot tell them apart by it. Size, attributes and
    // precision differ from each other, so a mix-up would show. The size does not limit the
    // values: the memo is far longer than 7.
    data.fields.push_back({.name = u"Order Date",
                           .description = u"<&>",
                           .type = column.type,
                           .size = 7,
                           .attributes = 5,
                           .precision = 3});
    data.rows[0].push_back(column.least);
    data.rows[1].push_back(Variant());
    data.rows[2].push_back(column.greatest);
  }
  return data;
}

std::u16string describeValue(const VARIANT& value) {
  // The type goes in front, so that equal numbers of different types differ: 5 reads "3 5" as
  // VT_I4 and "2 5" as VT_I2.
  return toText(std::int64_t{value.vt}) + u" " +
         (VariantIsByteArray(value) ? ByteArrayToHexString(value) : VariantToString(value));
}
// Lists the name, then a line for each column, then one for each row from the current one on. The
// rowset is at its end afterwards and has to be moved back before it is used again.
std::vector<Texts> everything(IQERowset* rowset) {
  std::vector<Texts> all = {{ask(rowset, &IQERowset::get_Name)}};
  const auto columns = itemsOf<IQERowsetColumn>(ask(rowset, &IQERowset::get_Columns).get());
  for (const auto& column : columns) {
    const FieldDescription field = describe(ask(column.get(), &IQERowsetColumn::get_Field).get());
    all.push_back({field.name, field.description});
    for (const std::int32_t part :
         {static_cast<std::int32_t>(field.type), field.size, field.attributes, field.precision})
      all.back().push_back(toText(std::int64_t{part}));
  }
  for (; !ask(rowset, &IQERowset::get_EOF, VARIANT_TRUE); rowset->MoveNext()) {
    all.emplace_back();
    for (const auto& column : columns)
      all.back().push_back(describeValue(ask(column.get(), &IQERowsetColumn::get_Value)));
  }
  return all;
}

TEST_F(SavedRowsTest, EveryValueTypeComesBackFromEveryFormAndPlace) {
  auto data = everyValueType();
  const auto rowset = opened(data);
  const std::vector<Texts> expected = everything(rowset.get());
  // One line for the name, 18 for the columns and 3 for the rows.
  ASSERT_EQ(expected.size(), 1 + 18 + 3);
  for (const QESaveFormatEnum format : {QESaveFormat_Default, QESaveFormat_Tslv, QESaveFormat_CompressData,
                                        QESaveFormat_EncryptData, QESaveFormat_Base64Encode, everyLayer, xmlFormat}) {
    SCOPED_TRACE(format);
    const auto stream = make<ByteStream>();
    stream->bytes = "before";
    // The stream already holds six bytes and stands behind them. Loading has to find the saved
    // rowset behind those bytes without the test setting the position.
    stream->position = 6;
    const Variant places[] = {fileName(), Variant(static_cast<IUnknown*>(stream.get()))};
    for (const Variant& place : places) {
      // The comparison or save before this has left the rowset behind its last row, from where
      // nothing would be saved.
      ASSERT_EQ(rowset->MoveFirst(), S_OK);
      ASSERT_EQ(save(rowset, place, format), S_OK);
      const auto loaded = load(place, format);
      ASSERT_TRUE(loaded);
      EXPECT_EQ(everything(loaded.get()), expected);
      EXPECT_EQ(loaded->MoveFirst(), S_OK);
      EXPECT_EQ(everything(loaded.get()), expected);
    }
    ASSERT_EQ(rowset->MoveFirst(), S_OK);
    const Variant memory = saveToMemory(rowset, format);
    ASSERT_EQ(memory.vt, format == xmlFormat ? VT_BSTR : VT_ARRAY | VT_UI1);
    if (format == xmlFormat) {  // a host may keep the text as it likes
      const std::u16string_view text = view(memory.bstrVal);
      // Copies the UTF-16 units as bytes, two for each, so the XML is also read from a stream in
      // that encoding.
      stream->bytes.assign(reinterpret_cast<const char*>(text.data()), text.size() * 2);
      stream->position = 0;
    }
    const auto loaded = load(format == xmlFormat ? places[1] : memory, format);
    EXPECT_EQ(everything(loaded.get()), expected);
  }
}

TEST_F(SavedRowsTest, RowsAreSavedFromTheCurrentOneOn) {
  auto data = numbers({1, 2, 3, 4, 5});
  const auto rowset = opened(data);
  rowset->MoveNext();
  rowset->MoveNext();
  // Two moves lead to row 3. With a limit of 2 the save takes 3 and 4 and leaves the rowset on 5,
  // where the next save begins; the one after that succeeds without rows.
  EXPECT_EQ(save(rowset, fileName(), {}, 2), S_OK);
  EXPECT_EQ(remainingNumbers(load(fileName()).get()), (Numbers{3, 4}));
  EXPECT_EQ(number(rowset.get()), 5);
  EXPECT_EQ(save(rowset, fileName(), {}), S_OK);
  EXPECT_EQ(remainingNumbers(load(fileName()).get()), Numbers{5});
  EXPECT_EQ(save(rowset, fileName(), {}), S_OK);  // from behind the last row
  EXPECT_EQ(remainingNumbers(load(fileName()).get()), Numbers{});
  rowset->MoveFirst();
  // Before the first row is a place to start from too: the save takes all five rows.
  rowset->MovePrevious();
  EXPECT_EQ(save(rowset, fileName(), {}), S_OK);
  EXPECT_EQ(remainingNumbers(load(fileName()).get()), (Numbers{1, 2, 3, 4, 5}));
}

TEST_F(SavedRowsTest, ALoadedRowsetGoesForwardAndStartsAgain) {
  auto data = numbers({1, 2, 3});
  const auto stream = make<ByteStream>();
  const Variant places[] = {fileName(), Variant(static_cast<IUnknown*>(stream.get())), saveToMemory(opened(data))};
  for (const Variant& place : places) {
    if (place.vt != (VT_ARRAY | VT_UI1)) {
      ASSERT_EQ(save(opened(data), place), S_OK);
    }
    const auto loaded = load(place);
    // Goes 0 to 3 steps before starting again. The third step runs off the end of the three rows
    // and still answers S_OK, where the in-memory source answers S_FALSE.
    for (const int reads : {0, 1, 2, 3}) {
      EXPECT_EQ(number(loaded.get()), 1);
      for (int i = 0; i < reads; ++i) EXPECT_EQ(loaded->MoveNext(), S_OK);
      EXPECT_EQ(loaded->MoveFirst(), S_OK);
      EXPECT_EQ(remainingNumbers(loaded.get()), (Numbers{1, 2, 3}));
      EXPECT_EQ(loaded->MoveNext(), QE_E_PAST_END);
      // The next round expects row 1, so the rowset has to be brought back from behind its end.
      EXPECT_EQ(loaded->MoveFirst(), S_OK);
    }
    EXPECT_EQ(loaded->MovePrevious(), QE_E_FORWARD_ONLY);
    EXPECT_EQ(loaded->MoveLast(), QE_E_FORWARD_ONLY);
    Variant bookmark;
    EXPECT_EQ(loaded->get_Bookmark(&bookmark), E_NOTIMPL);
    EXPECT_EQ(loaded->Close(), S_OK);
    EXPECT_EQ(loaded->MoveNext(), E_FAIL);
    // Closing does not forget the place: MoveFirst opens it again and the rows come from the
    // start, while MoveNext needs an open rowset.
    EXPECT_EQ(loaded->MoveFirst(), S_OK);
    EXPECT_EQ(remainingNumbers(loaded.get()), (Numbers{1, 2, 3}));
  }
}

TEST_F(SavedRowsTest, AStreamThatCannotGoBackIsReadOnce) {
  auto data = numbers({1, 2, 3});
  const auto stream = make<ByteStream>();
  const Variant place(static_cast<IUnknown*>(stream.get()));
  ASSERT_EQ(save(opened(data), place), S_OK);
  stream->canSeek = false;
  const auto loaded = load(place);
  EXPECT_EQ(loaded->MoveFirst(), S_OK);
  EXPECT_EQ(loaded->MoveNext(), S_OK);
  // The same call succeeded while the first row was still current. One step later the stream would
  // have to go back, and the refusal leaves the rowset on row 2.
  EXPECT_EQ(loaded->MoveFirst(), QE_E_FORWARD_ONLY);
  EXPECT_EQ(remainingNumbers(loaded.get()), (Numbers{2, 3}));
  EXPECT_EQ(loaded->MoveFirst(), QE_E_FORWARD_ONLY);
  EXPECT_TRUE(ask(loaded.get(), &IQERowset::get_EOF));
}

TEST_F(SavedRowsTest, AFileThatIsGoneFailsUntilItIsBack) {
  auto data = numbers({1, 2, 3});
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  const auto loaded = load(fileName());
  EXPECT_EQ(loaded->MoveFirst(), S_OK);
  EXPECT_EQ(loaded->MoveNext(), S_OK);
  std::filesystem::remove(toUtf8(view(fileName().bstrVal)));
  EXPECT_TRUE(FAILED(loaded->MoveFirst()));
  // After the failed start there is no row to go on from, so the next move fails too. A later
  // MoveFirst tries the file name again and succeeds once the file is back.
  EXPECT_TRUE(FAILED(loaded->MoveNext()));
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  EXPECT_EQ(loaded->MoveFirst(), S_OK);
  EXPECT_EQ(remainingNumbers(loaded.get()), (Numbers{1, 2, 3}));
}

TEST_F(SavedRowsTest, ARowsetWithoutRowsKeepsItsColumns) {
  auto none = numbers({});
  auto unsaved = numbers({1, 2});
  for (const QESaveFormatEnum format : {QESaveFormat_Default, everyLayer, xmlFormat})
    for (const bool hasNone : {true, false}) {
      SCOPED_TRACE(format);
      const auto rowset = opened(hasNone ? none : unsaved);
      // Two ways to a place without rows: a source that has none, and one with two rows of which
      // only the schema is saved.
      const auto parts = hasNone ? QEEncapsulateRowset_Default : QEEncapsulateRowset_IncludeSchema;
      ASSERT_EQ(save(rowset, fileName(), format, 0, parts), S_OK);
      const auto loaded = load(fileName(), format);
      ASSERT_TRUE(loaded);
      EXPECT_EQ(columnNames(loaded.get()), Texts{u"N"});
      EXPECT_TRUE(ask(loaded.get(), &IQERowset::get_BOF));
      EXPECT_TRUE(ask(loaded.get(), &IQERowset::get_EOF));
      // Starting a loaded rowset without rows is no error, unlike with the in-memory source, which
      // answers QE_E_ROWSET_EMPTY.
      EXPECT_EQ(loaded->MoveFirst(), S_OK);
      EXPECT_TRUE(ask(loaded.get(), &IQERowset::get_EOF));
    }
}

TEST_F(SavedRowsTest, WhatCannotBeReadIsNotSavedAsNothing) {
  auto data = numbers({1, 2});
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  // The first row can still be read and the second cannot, so the save fails partway.
  data.rows[1].clear();
  const auto rowset = opened(data);
  for (const QESaveFormatEnum format : {QESaveFormat_Default, xmlFormat}) {
    rowset->MoveFirst();
    EXPECT_TRUE(FAILED(save(rowset, fileName(), format)));
    // Read in the default format in both rounds, as the file is still the one saved before the
    // loop.
    EXPECT_EQ(remainingNumbers(load(fileName()).get()), (Numbers{1, 2})) << "the old file stays";
  }
}

TEST_F(SavedRowsTest, DamagedDataIsAnErrorWhereItIsMet) {
  MemoryRows::Data data = numbers({});
  data.fields.push_back({.name = u"T", .type = QEStringValue});
  for (int i = 0; i < 50; ++i) data.rows.push_back({Variant(i), Variant(u"a text")});
  const auto rowset = opened(data);
  for (const QESaveFormatEnum format : {QESaveFormat_Default, QESaveFormat_CompressData, everyLayer, xmlFormat}) {
    SCOPED_TRACE(format);
    const auto stream = make<ByteStream>();
    const Variant place(static_cast<IUnknown*>(stream.get()));
    rowset->MoveFirst();
    ASSERT_EQ(save(rowset, place, format), S_OK);
    const std::string whole = stream->bytes;
    const auto failure = [] {
      ComPtr<IErrorInfo> error;
      EXPECT_EQ(GetErrorInfo(0, error.put()), S_OK) << "it has a text";
      return -1;
    };
    const auto readRows = [&](const std::string& bytes) {  // -1 for one that fails
      stream->bytes = bytes;
      stream->position = 0;
      ComPtr<IQERowset> loaded;
      // Clears what earlier calls left, so that a text found in failure() comes from this reading.
      SetErrorInfo(0, nullptr);
      if (FAILED(load(place, loaded, format))) return failure();
      int rows = 0;
      for (; !ask(loaded.get(), &IQERowset::get_EOF, VARIANT_TRUE); ++rows)
        if (FAILED(loaded->MoveNext())) {
          failure();
          // Damage is not stepped over: once a move has failed, the next one fails as well.
          EXPECT_TRUE(FAILED(loaded->MoveNext()));
          return -1;
        }
      return rows;
    };
    // The whole stream gives its 50 rows. The loop below cuts it at about 300 lengths and then,
    // within the last 100 bytes, at each length that lacks at least five. With 3000 bytes it goes
    // in steps of 11 until past 2900, then by one up to 2995.
    EXPECT_EQ(readRows(whole), 50);
    // The last bytes may be no more than an end of a line.
    for (std::size_t size = 0; size + 4 < whole.size(); size += size + 100 > whole.size() ? 1 : 1 + whole.size() / 300)
      EXPECT_EQ(readRows(whole.substr(0, size)), -1) << size;
    std::string damaged = whole;
    for (std::size_t i = 0; i < whole.size(); i += 1 + whole.size() / 1000)
      for (const char change : {'\x01', '\x40', '\xFF'}) {
        damaged[i] = static_cast<char>(whole[i] ^ change);
        // The count is not compared, as a changed byte may still give a readable value. What is
        // checked is that reading comes to an end and that a failure has a text.
        readRows(damaged);
        // Puts the byte back, so that one byte at a time is wrong.
        damaged[i] = whole[i];
      }
  }
}

TEST_F(SavedRowsTest, OnlyWhatIsNeededIsRead) {
  MemoryRows::Data data = numbers({});
  for (int i = 0; i < 10'000; ++i) data.rows.push_back({Variant(i)});
  for (const QESaveFormatEnum format : {QESaveFormat_Default, xmlFormat}) {
    const auto stream = make<ByteStream>();
    const Variant place(static_cast<IUnknown*>(stream.get()));
    ASSERT_EQ(save(opened(data), place, format), S_OK);
    stream->position = 0;
    const auto loaded = load(place, format);
    EXPECT_EQ(number(loaded.get()), 0);
    // Having the first row must not have taken the reader through the whole stream. The next line
    // makes sure that the stream is longer than this bound, without which the check would say
    // nothing.
    EXPECT_LE(stream->position, 200'000u);
    EXPECT_GT(stream->bytes.size(), 200'000u);
    EXPECT_EQ(remainingNumbers(loaded.get()).size(), 10'000u);
  }
}

// Runs onValue when a column asks its sinks for a value, and leaves the value alone. onValue has
// to be set before a value is read, since calling an empty std::function throws.
class ValueSink final : public ComObject<_IQERowsetColumnEvents> {
 public:
  HRESULT FetchValue(IQEField*, VARIANT*) override {
    onValue();
    return S_OK;
  }
  std::function<void()> onValue;
};

// Sinks hear of every row and of every value.
TEST_F(SavedRowsTest, SinksCannotTakeRowsAway) {
  auto data = numbers({1, 2, 3, 4});
  const auto save = [&](QESaveFormatEnum format, int parts) {
    // Captures by copy, because format and parts are gone when the returned function is called.
    return [=](const ComPtr<CQERowset>& rowset) {
      Variant saved;
      EXPECT_EQ(rowset->Encapsulate({}, format, 0, static_cast<QEEncapsulateRowsetOptionEnum>(parts), &saved), S_OK);
      return describeValue(saved);
    };
  };
  const std::function<std::u16string(const ComPtr<CQERowset>&)> uses[] = {
      save({}, 0), save(xmlFormat, 0), save(xmlFormat, QEEncapsulateRowset_DynamicXmlSchema),
      [&](const ComPtr<CQERowset>& rowset) {  // as queries on its table read it
        const auto copy = make<CQERowset>(session->sessionLink(), RowsetDescription{},
                                          std::make_unique<RowsetRows>(rowset, std::vector{field(rowset.get())}));
        copy->MoveFirst();
        // One dot for each row makes the result a text like those of the saves, "...." for four
        // rows; the values are not compared here.
        return std::u16string(remainingNumbers(copy.get()).size(), u'.');
      }};
  // Five calls are refused while rows are being taken. Invalidate is accepted, and even then the
  // result has to be complete.
  const struct {
    HRESULT (*call)(CQERowset&);
    HRESULT result;
  } interferences[] = {
      {[](CQERowset& rowset) { return rowset.MoveNext(); }, QE_E_BUSY},
      {[](CQERowset& rowset) { return rowset.MoveFirst(); }, QE_E_BUSY},
      {[](CQERowset& rowset) { return rowset.Close(); }, QE_E_BUSY},
      {[](CQERowset& rowset) { return rowset.put_ParentRowsetLinks(nullptr); }, QE_E_BUSY},
      {[](CQERowset& rowset) { return rowset.get_Xml({}, 0, Bstr().put()); }, QE_E_BUSY},
      {[](CQERowset& rowset) { return rowset.Invalidate(); }, S_OK},
  };
  for (const auto& use : uses) {
    const std::u16string expected = use(opened(data));
    for (const auto& interference : interferences) {
      SCOPED_TRACE(testing::Message() << &use - uses << ' ' << &interference - interferences);
      // A new rowset for each of the 24 pairs of use and interference, so that one pair cannot
      // affect the next.
      const auto rowset = opened(data);
      const auto interfere = [&] { EXPECT_EQ(interference.call(*rowset.get()), interference.result); };
      const auto moves = listenTo(rowset.get());
      const auto values = make<ValueSink>();
      advise<_IQERowsetColumnEvents>(column(rowset.get(), 0).get(), values.get());
      moves->onEvent = [&](const std::string&) { interfere(); };
      values->onValue = interfere;
      EXPECT_EQ(use(rowset), expected);
      moves->onEvent = nullptr;
      // An empty function that can be called, not nullptr, because the sink stays connected and
      // calls it again while the numbers are read below.
      values->onValue = [] {};
      EXPECT_EQ(rowset->MoveFirst(), S_OK);
      EXPECT_EQ(remainingNumbers(rowset.get()), (Numbers{1, 2, 3, 4}));
    }
  }
}

TEST_F(SavedRowsTest, SaysWhatIsMissing) {
  auto data = numbers({1});
  const auto rowset = opened(data);
  ComPtr<IQERowset> loaded;
  EXPECT_EQ(rowset->Encapsulate({}, {}, 0, {}, nullptr), QE_E_NO_DESTINATION);
  EXPECT_EQ(load(Variant(), loaded), QE_E_NO_SOURCE);
  EXPECT_EQ(load(fileName("none"), loaded), QE_E_FILE_CREATE);
  EXPECT_EQ(session->LoadRowset({}, {}, nullptr), E_POINTER);
  const auto full = make<ByteStream>();
  // The stream takes no bytes, so the first write fails; its code is passed on, with a text that
  // speaks of the stream.
  full->capacity = 0;
  EXPECT_EQ(save(rowset, Variant(static_cast<IUnknown*>(full.get()))), E_OUTOFMEMORY);
  EXPECT_EQ(errorText(), loadMessage(message::streamNotWritten));

  // Rows saved without their schema can be written but not loaded, as nothing tells their columns.
  ASSERT_EQ(save(rowset, fileName(), {}, 0, QEEncapsulateRowset_IncludeData), S_OK);
  EXPECT_EQ(load(fileName(), loaded), E_FAIL);
  rowset->Close();
  EXPECT_EQ(save(rowset, fileName()), E_FAIL);
}

TEST_F(SavedRowsTest, AFileThatBecameAnotherRowsetIsNotReadAsTheOldOne) {
  auto data = numbers({1, 2});
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  const auto loaded = load(fileName());
  data.fields[0].name = u"Other";
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  // The rows already begun go on as they were saved. Only MoveFirst reads the place anew, finds a
  // column with another name and fails instead of showing new rows under old columns.
  EXPECT_EQ(loaded->MoveNext(), S_OK);
  EXPECT_EQ(number(loaded.get()), 2);
  EXPECT_EQ(loaded->MoveFirst(), E_FAIL);
}

TEST_F(SavedRowsTest, ALoadedRowsetCanBeSavedAgainAndNamed) {
  auto data = numbers({1, 2, 3});
  ASSERT_EQ(save(opened(data), fileName()), S_OK);
  const auto loaded = load(fileName());
  // Builds a new table each time, so the name is the one the rowset has at that moment.
  const auto table = [&] {
    ComPtr<IQETable> made;
    EXPECT_EQ(loaded->BuildTableForRowset(made.put()), S_OK);
    return ask(made.get(), &IQETable::get_Name);
  };
  EXPECT_EQ(table(), u"Rows");
  EXPECT_EQ(loaded->put_Name(Bstr(u"New").get()), S_OK);
  EXPECT_EQ(table(), u"New");
  // Writes to the file that the rowset is itself being read from; the rows have to arrive complete
  // all the same. Nothing has moved it since loading, so they start at 1.
  ASSERT_EQ(loaded->Encapsulate(fileName(), everyLayer, 0, {}, nullptr), S_OK);
  // No format is given, although the file is compressed, encrypted and in Base64: loading finds
  // the layers from the data.
  const auto again = load(fileName());
  EXPECT_EQ(ask(again.get(), &IQERowset::get_Name), u"New");
  EXPECT_EQ(remainingNumbers(again.get()), (Numbers{1, 2, 3}));
}

}  // namespace
}  // namespace tv
