// What hosts get to see of a source's rows.

#include <tvplatform/text.h>

#include "core/collection.h"
#include "core/getters.h"
#include "core/value_types.h"
#include "drivers/source_under_test.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

class HostRowset : public SourceUnderTest {
 protected:
  HostRowset() {
    session_->CreateConnection(hostConnection_.put());
    hostConnection_->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
    ask(hostConnection_.get(), &IQEConnection::get_LogonProperties)
        ->FromString(Bstr(u"Connection String=" + connectionString()).get());
    EXPECT_EQ(hostConnection_->Open(QEOpenConnection_Default), S_OK);
  }

  ComPtr<IQERowset> openRowset(const std::u16string& command) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(hostConnection_->OpenRowset(Variant(command), QEOpenRowset_CommandTextType, Variant(), rowset.put()),
              S_OK);
    return rowset;
  }
  static std::vector<ComPtr<IQERowsetColumn>> columnsOf(const ComPtr<IQERowset>& rowset) {
    return itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
  }
  static Variant value(const ComPtr<IQERowset>& rowset, std::size_t column = 0) {
    return ask(columnsOf(rowset).at(column).get(), &IQERowsetColumn::get_Value);
  }

  const ComPtr<CQESession> session_ = make<CQESession>();
  ComPtr<IQEConnection> hostConnection_;
};

TEST_F(HostRowset, HasValuesOfItsFieldsTypesAndNulls) {
  makeTable(u"host_values",
            u"a INTEGER, b DOUBLE PRECISION, c DECIMAL(10, 2), d VARCHAR(20), e DATE, f TIMESTAMP NULL, "
            u"g TEXT, h " +
                blobType());
  run(u"INSERT INTO host_values VALUES (1, 0.5, 12.25, 'Ada  ', '2026-12-31', '2026-12-31 23:59:58', 'long', " +
      blob(u"00ff") + u")");
  run(u"INSERT INTO host_values VALUES (NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL)");
  const auto rowset = openRowset(u"SELECT * FROM host_values");
  const auto columns = columnsOf(rowset);
  ASSERT_EQ(columns.size(), 8u);
  std::vector<std::string> texts;
  for (const auto& column : columns) {
    const Variant value = ask(column.get(), &IQERowsetColumn::get_Value);
    const auto type =
        ask(ask(column.get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_DataType, QEUnknownValue);
    EXPECT_EQ(value.vt, type == QEBlobValue ? VT_ARRAY | VT_UI1 : ValueTypeToVarType(type));
    EXPECT_FALSE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
    const std::string shown = show(value);
    texts.push_back(shown.substr(shown.find(':') + 1));
  }
  texts.resize(4);
  EXPECT_EQ(texts, (std::vector<std::string>{"1", "0.5", "12.25", "Ada"}));
  EXPECT_EQ(rowset->MoveNext(), S_OK);
  for (const auto& column : columns) {
    EXPECT_EQ(ask(column.get(), &IQERowsetColumn::get_Value).vt, VT_EMPTY);
    EXPECT_TRUE(ask(column.get(), &IQERowsetColumn::get_IsCurrentValueNull));
  }
  EXPECT_EQ(rowset->MoveNext(), S_FALSE);
}

TEST_F(HostRowset, HasLongValuesWhole) {
  const std::u16string text(100'000, u'\u00e9');
  std::u16string bytes;
  for (int i = 0; i < 50'000; ++i) bytes += u"00fe";
  makeTable(u"host_long",
            u"id INTEGER, t " + std::u16string(isMariaDb() ? u"LONGTEXT" : u"TEXT") + u", b " + blobType());
  for (const char16_t* id : {u"1", u"2"})
    run(u"INSERT INTO host_long VALUES (" + std::u16string(id) + u", '" + text + u"', " + blob(bytes) + u")");
  const auto rowset = openRowset(u"SELECT * FROM host_long ORDER BY id");
  for (int i = 0; i < 2; ++i) {
    const Variant blobValue = value(rowset, 2);  // before the text
    EXPECT_EQ(value(rowset, 1).bstrVal, text);
    std::int32_t last = 0;
    SafeArrayGetUBound(blobValue.parray, 1, &last);
    EXPECT_EQ(last, 99'999);
    EXPECT_EQ(rowset->MoveNext(), i == 0 ? S_OK : S_FALSE);
  }
}

TEST_F(HostRowset, TellsWhenItsServerIsGone) {
  if (!isPostgres()) GTEST_SKIP() << "needs a server that ends connections";
  const std::u16string process = value(openRowset(u"SELECT pg_backend_pid() || ''")).bstrVal;
  const std::u16string numbers = u"SELECT n FROM generate_series(1, 1000000) n";
  const auto rowset = openRowset(numbers);
  for (int row = 1; row < 500'000; ++row) ASSERT_EQ(rowset->MoveNext(), S_OK);
  EXPECT_EQ(value(rowset).lVal, 500'000);
  run(u"SELECT pg_terminate_backend(" + process + u")");

  HRESULT result = S_OK;
  for (int row = 0; result == S_OK && row < 500'000; ++row) result = rowset->MoveNext();
  EXPECT_TRUE(FAILED(result));
  rowset->Close();
  hostConnection_->Close();
  EXPECT_EQ(hostConnection_->Open(QEOpenConnection_Default), S_OK);
  EXPECT_EQ(rowset->MoveFirst(), S_OK);
  EXPECT_EQ(value(rowset).lVal, 1);
}

}  // namespace
}  // namespace tv
