// Columns whose type has changed since the engine described them, as happens to saved reports.

#include <tvplatform/text.h>

#include <array>
#include <cmath>

#include "core/collection.h"
#include "core/variants.h"
#include "drivers/host_connection.h"
#include "host_buffers.h"

namespace tv {
namespace {

struct Change {
  std::u16string formerType;
  std::u16string type;
  std::vector<std::u16string> values;  // ascending; the former type holds the first one, and not the second
};

void PrintTo(const Change& change, std::ostream* out) { *out << toUtf8(change.formerType + u" to " + change.type); }

class ChangedColumns : public HostConnection, public testing::WithParamInterface<Change> {
 protected:
  using Texts = std::vector<std::u16string>;

  // Of a table whose rows have the values, and their places from 1 as `id`.
  struct Fields {
    ComPtr<IQEField> id;
    ComPtr<IQEField> changed;
  };
  Fields changedTable(const ComPtr<IQEConnection>& connection, const std::u16string& name) {
    makeTable(name, u"id INTEGER, changed " + GetParam().formerType);
    ComPtr<IQETable> table;
    ask(connection.get(), &IQEConnection::get_Tables)->get_Item(Variant(name), table.put());
    const auto fields = itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
    run(u"DROP TABLE " + name);
    run(u"CREATE TABLE " + name + u" (id INTEGER, changed " + GetParam().type + u")");
    std::int64_t id = 0;
    for (const std::u16string& value : GetParam().values)
      run(u"INSERT INTO " + name + u" VALUES (" + toText(++id) + u", '" + value + u"')");
    return {fields.at(0), fields.at(1)};
  }

  void require(const ComPtr<IQEField>& field) {
    ask(query_.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
  }
  void sortBy(const ComPtr<IQEField>& field, VARIANT_BOOL ascending = VARIANT_TRUE) {
    ask(query_.get(), &IQEQueryInfo::get_SortFields)->Add(field.get(), ascending);
  }
  ComPtr<IQERowset> openQuery(const Variant& buffers = {}) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query_->OpenRowsetWithBindingInfo(buffers, QEOpenRowset_CreateComposite, rowset.put()), S_OK);
    return rowset;
  }

  // As the values of a change are written.
  static std::u16string written(const VARIANT& value) {
    if (value.vt == VT_DECIMAL && getDecimal(value).scale) return toText(VariantGetDouble(value));
    if (value.vt != VT_DATE) return VariantToString(value);
    return u"2026-01-" + toText(static_cast<std::int64_t>(value.date) - 46022) + u" " +
           (value.date == std::trunc(value.date) ? u"00" : toText(std::fmod(value.date, 1) * 24)) + u":00:00";
  }
  static Texts valuesOf(const ComPtr<IQERowset>& rowset, std::u16string_view name = u"changed") {
    Texts texts;
    if (!rowset) return texts;
    ComPtr<IQERowsetColumn> column;  // the last one of that name, which is the right table's in a join
    for (const auto& each : itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get()))
      if (ask(ask(each.get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_Name) == name) column = each;
    for (HRESULT moved = S_OK; moved == S_OK && !ask(rowset.get(), &IQERowset::get_EOF); moved = rowset->MoveNext())
      texts.push_back(written(ask(column.get(), &IQERowsetColumn::get_Value)));
    return texts;
  }

  const ComPtr<IQEQueryInfo> query_ = ask(session_.get(), &IQESession::CreateQueryInfo);
};

TEST_P(ChangedColumns, GiveTheirTrueValuesAlsoWhenSaved) {
  const Fields fields = changedTable(hostConnection_, u"changed_rows");
  require(fields.changed);
  sortBy(fields.id);
  EXPECT_EQ(valuesOf(openQuery()), GetParam().values);

  const Variant file((directory_.path() / "rows").u16string());
  ASSERT_EQ(openQuery()->Encapsulate(file, QESaveFormat_Default, 0, QEEncapsulateRowset_Default, nullptr), S_OK);
  ComPtr<IQERowset> loaded;
  ASSERT_EQ(session_->LoadRowset(file, QESaveFormat_Default, loaded.put()), S_OK);
  EXPECT_EQ(valuesOf(loaded), GetParam().values);
}

TEST_P(ChangedColumns, FailByNameWhereTheHostsBufferCantHoldTheValue) {
  if (isSqlite() && GetParam().type == u"BIGINT") GTEST_SKIP() << "SQLite's INTEGER has 64 bits already";
  const Fields fields = changedTable(hostConnection_, u"changed_rows");
  require(fields.changed);
  sortBy(fields.id);
  std::array<std::byte, 16> memory{};
  const HostBuffer buffer{u"changed_rows.changed", memory.data(), memory.size()};
  const auto rowset = openQuery(bindingsOf(*session_, {&buffer, 1}));
  ASSERT_TRUE(rowset);
  EXPECT_NE(memory, decltype(memory){});
  ASSERT_TRUE(FAILED(rowset->MoveNext()));
  ComPtr<IErrorInfo> error;
  ASSERT_EQ(GetErrorInfo(0, error.put()), S_OK);
  EXPECT_NE(ask(error.get(), &IErrorInfo::GetDescription).find(u"The field changed "), std::u16string::npos);
}

TEST_P(ChangedColumns, AreSortedByTheEngineAsTheyAre) {
  const Fields left = changedTable(hostConnection_, u"changed_left");
  const Fields right = changedTable(connect(), u"changed_right");
  link(query_, left.id, right.id);
  require(right.changed);
  sortBy(right.changed, VARIANT_FALSE);
  EXPECT_EQ(valuesOf(openQuery()), Texts(GetParam().values.rbegin(), GetParam().values.rend()));
}

TEST_P(ChangedColumns, JoinTwoConnectionsByTheirTrueValues) {
  const bool areTexts = GetParam().type.starts_with(u"VARCHAR");
  if (areTexts && isSqlite()) GTEST_SKIP() << "any column of SQLite may hold texts; among numbers they are no keys";
  const Fields left = changedTable(hostConnection_, u"changed_left");
  const Fields right = changedTable(connect(), u"changed_right");
  link(query_, left.changed, right.changed);
  require(right.id);
  sortBy(left.id);
  if (!areTexts) {
    EXPECT_EQ(valuesOf(openQuery(), u"id"), (Texts{u"1", u"2", u"3", u"4"}));
    return;
  }
  ASSERT_TRUE(FAILED(query_->OpenRowset(QEOpenRowset_CreateComposite, ComPtr<IQERowset>().put())));
  std::u16string texts;
  for (const auto& error : itemsOf<IQEError>(ask(session_.get(), &IQESession::get_Errors).get()))
    texts += ask(error.get(), &IQEError::get_ErrorMessage);
  EXPECT_NE(texts.find(isPostgres() ? u"character varying" : u"The field changed "), texts.npos) << toUtf8(texts);
}

// MariaDB takes any text that is no number for 0.
TEST_P(ChangedColumns, AreNoMatchForANumberThatTheyDontHold) {
  if (GetParam().formerType != u"INTEGER") GTEST_SKIP() << "no field of numbers";
  const Fields left = changedTable(hostConnection_, u"changed_left");
  const Fields right = changedTable(connect(), u"changed_right");
  run(u"UPDATE changed_left SET id = 0");
  link(query_, left.id, right.changed);
  require(left.id);
  require(right.id);
  ComPtr<IQERowset> rowset;
  if (SUCCEEDED(query_->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()))) {
    EXPECT_EQ(valuesOf(rowset), Texts());
    return;
  }
  ASSERT_TRUE(GetParam().type.starts_with(u"VARCHAR"));
  if (isPostgres()) return;  // refuses the comparison in its own words
  ComPtr<IErrorInfo> error;
  ASSERT_EQ(GetErrorInfo(0, error.put()), S_OK);
  EXPECT_NE(ask(error.get(), &IErrorInfo::GetDescription).find(u"The field changed "), std::u16string::npos);
}

INSTANTIATE_TEST_SUITE_P(
    Types, ChangedColumns,
    testing::Values(Change{u"INTEGER", u"BIGINT", {u"705032704", u"5000000000", u"5000000001", u"9007199254740993"}},
                    Change{u"INTEGER", u"DECIMAL(10, 2)", {u"2", u"2.25", u"2.75", u"3"}},
                    Change{u"INTEGER", u"DOUBLE PRECISION", {u"2", u"2.25", u"2.75", u"3"}},
                    Change{u"INTEGER", u"VARCHAR(10)", {u"7", u"few", u"many", u"most"}},
                    Change{u"DATE",
                           u"TIMESTAMP NULL",
                           {u"2026-01-15 00:00:00", u"2026-01-15 12:00:00", u"2026-01-15 18:00:00",
                            u"2026-01-16 00:00:00"}}));

}  // namespace
}  // namespace tv
