// What databases hold goes into files and comes back without them.

#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include "core/collection.h"
#include "drivers/host_connection.h"
#include "host_buffers.h"

namespace tv {
namespace {

// Reads rowsets from a database into plain texts, saves them in several formats, closes the source
// and compares what a new session loads. The tests differ in how the rowset comes about: from one
// command, with some columns bound to the host's buffers, or joined from two connections. All of
// them fill their tables through makeRows(), whose values are chosen to be hard to carry through a
// file.
class SavedRowsOfSources : public HostConnection {
 protected:
  using Texts = std::vector<std::string>;

  // A binary value adds two texts, its variant type and its bytes, so a change of type alone is
  // noticed too.
  static Texts describe(const VARIANT& value) {
    if (!VariantIsByteArray(value)) return {show(value)};
    const auto bytes = VariantToBytes(value);
    return {std::to_string(value.vt), std::string(bytes.begin(), bytes.end())};
  }
  // Names and types of the columns, then the values of all rows.
  static std::vector<Texts> everything(IQERowset* rowset) {
    // The first entry is for the names and types of the columns, so three rows of data make four
    // entries.
    std::vector<Texts> all(1);
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset, &IQERowset::get_Columns).get());
    for (const auto& column : columns) {
      const auto field = ask(column.get(), &IQERowsetColumn::get_Field);
      all[0].push_back(toUtf8(ask(field.get(), &IQEField::get_Name)));
      all[0].push_back(std::to_string(ask(field.get(), &IQEField::get_DataType, QEUnknownValue)));
    }
    // Reads from the current position and leaves the rowset at its end. Whoever reads or saves it
    // next has to call MoveFirst().
    for (; !ask(rowset, &IQERowset::get_EOF, VARIANT_TRUE); rowset->MoveNext()) {
      Texts& row = all.emplace_back();
      for (const auto& column : columns) {
        Variant value;
        EXPECT_EQ(column->get_Value(&value), S_OK);
        for (std::string& text : describe(value)) row.push_back(std::move(text));
      }
    }
    return all;
  }

  void expectSameWhenLoaded(const ComPtr<IQERowset>& rowset) {
    ASSERT_TRUE(rowset);
    constexpr QESaveFormatEnum formats[] = {
        QESaveFormat_Default, QESaveFormat_Xml,
        static_cast<QESaveFormatEnum>(QESaveFormat_CompressData | QESaveFormat_EncryptData |
                                      QESaveFormat_Base64Encode)};
    // The number of the format is the file's name, so each format has a file of its own and all
    // can be written before the first is read.
    const auto fileOf = [&](QESaveFormatEnum format) {
      return Variant((directory_.path() / std::to_string(format)).u16string());
    };
    const std::vector<Texts> expected = everything(rowset.get());
    // More than two entries means at least two rows of data. Without this, two empty results would
    // count as equal.
    EXPECT_GT(expected.size(), 2u);
    for (const auto format : formats) {
      ASSERT_EQ(rowset->MoveFirst(), S_OK);
      ASSERT_EQ(rowset->Encapsulate(fileOf(format), format, 0, QEEncapsulateRowset_Default, nullptr), S_OK);
    }
    // With the rowset and its connection closed, and a new session for each load, the rows can
    // come only from the file.
    rowset->Close();
    hostConnection_->Close();
    for (const auto format : formats) {
      SCOPED_TRACE(format);
      ComPtr<IQERowset> loaded;
      ASSERT_EQ(make<CQESession>()->LoadRowset(fileOf(format), format, loaded.put()), S_OK);
      // Compared as a truth value, because on a difference EXPECT_EQ would print both sides, with
      // their megabytes of text.
      EXPECT_TRUE(everything(loaded.get()) == expected);
      // The second reading shows that a loaded rowset can be rewound like one from a database.
      EXPECT_EQ(loaded->MoveFirst(), S_OK);
      EXPECT_TRUE(everything(loaded.get()) == expected);
    }
  }

  void makeRows(const std::u16string& table) {
    makeTable(table,
              u"id INTEGER, small SMALLINT, large BIGINT, f DOUBLE PRECISION, money DECIMAL(18,4), t VARCHAR(20), "
              u"\u00e9t\u00e9 DATE, clock TIME, stamp " +
                  std::u16string(isMariaDb() ? u"DATETIME(3)" : u"TIMESTAMP") + u", yes BOOLEAN, memo " +
                  (isMariaDb() ? u"LONGTEXT" : u"TEXT") + u", content " + blobType());
    std::u16string bytes;
    // Eight hex digits are four bytes, so this makes 2,000,000 bytes, among them zeros, line feeds
    // and "<".
    for (int i = 0; i < 500'000; ++i) bytes += u"00fe0a3c";
    // The first row has large values and the text that XML finds hardest: "]]>" ends a CDATA
    // section, "&amp;" must not be unescaped once too often, and a bare carriage return is lost in
    // parsing. The second row is null but for its id, and the third has empty texts and the other
    // ends of the ranges.
    run(u"INSERT INTO " + table +
        u" VALUES (1, -32768, 9223372036854775807, 0.1, 1234567890.5, ' It''s <\u00e9> ', '1850-02-03', '23:59:59', "
        u"'2026-12-31 23:59:59.123', true, '" +
        std::u16string(100'000, u'\u20AC') + u"]]>&amp;\r\n\U0001F600 ', " + blob(bytes) +
        u"), (2, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL), (3, 32767, -9223372036854775807, "
        u"-1e300, -0.0001, '', '9999-12-31', '00:00:00', '1990-01-01 00:00:00', false, '', " +
        blob(u"20") + u")");
  }
};

TEST_F(SavedRowsOfSources, HaveEveryType) {
  makeRows(u"saved_types");
  ComPtr<IQERowset> rowset;
  hostConnection_->OpenRowset(Variant(u"SELECT * FROM saved_types ORDER BY id"), QEOpenRowset_CommandTextType,
                              Variant(), rowset.put());
  expectSameWhenLoaded(rowset);
}

TEST_F(SavedRowsOfSources, MayBeInHostsBuffers) {
  makeRows(u"saved_buffers");
  // There is one buffer for each field in the list below, so a further field needs a further
  // buffer. They are declared before the rowset and thus outlive it.
  std::array<std::byte, 64> buffers[5];
  std::vector<HostBuffer> bound;
  for (const char16_t* field : {u"id", u"t", u"f", u"stamp", u"money"})
    bound.push_back({field, buffers[bound.size()].data(), 64});
  ComPtr<IQERowset> rowset;
  hostConnection_->OpenRowsetWithBindingInfo(bindingsOf(*session_, bound), nullptr,
                                             Variant(u"SELECT * FROM saved_buffers ORDER BY id"),
                                             QEOpenRowset_CommandTextType, Variant(), rowset.put());
  expectSameWhenLoaded(rowset);
}

TEST_F(SavedRowsOfSources, MayComeFromTwoOfThem) {
  std::u16string other = connectionString();
  makeRows(u"saved_left");
  if (isSqlite()) {
    const std::u16string file = (directory_.path() / "other.db").u16string();
    other = u"DRIVER=SQLite3;Database=" + file;
    // Attaching the second file lets the open connection fill it. The other connection then opens
    // that file as a database of its own.
    run(u"ATTACH '" + file + u"' AS other");
    makeRows(u"other.saved_right");
  } else {
    makeRows(u"saved_right");
  }
  ComPtr<IQEConnection> otherConnection;
  session_->CreateConnection(otherConnection.put());
  otherConnection->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
  otherConnection->put_ConnectionString(Bstr(other).get());
  ASSERT_EQ(otherConnection->Open(QEOpenConnection_Default), S_OK);

  const std::pair<IQEConnection*, const char16_t*> sides[] = {{hostConnection_.get(), u"saved_left"},
                                                              {otherConnection.get(), u"saved_right"}};
  ComPtr<IQEQueryInfo> query;
  session_->CreateQueryInfo(query.put());
  std::vector<ComPtr<IQEField>> keys;
  for (const auto& [connection, name] : sides) {
    ComPtr<IQETable> table;
    ASSERT_EQ(ask(connection, &IQEConnection::get_Tables)->get_Item(Variant(name), table.put()), S_OK);
    const auto fields = itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
    for (const auto& field : fields) ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    // The first column is the id, so the link pairs each row with its twin. That gives three rows
    // with twice the twelve columns, and every name occurs two times.
    keys.push_back(fields.at(0));
  }
  link(query, keys[0], keys[1]);
  ComPtr<IQERowset> rowset;
  EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), S_OK);
  expectSameWhenLoaded(rowset);
}

}  // namespace
}  // namespace tv
