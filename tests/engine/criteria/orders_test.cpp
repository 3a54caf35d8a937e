/*
 * Checks the list of sort fields and the top-N object through their COM interfaces, using one
 * table with two Int32 fields. The fixture supplies the table, its fields and an empty sort list,
 * and each test changes that state step by step, so its expectations depend on the calls above
 * them. The last test also converts a top-N object to the driver's record, which needs a list
 * pairing each table with its driver record.
 */
#include "criteria/cqe_sort_fields.h"
#include "engine/session/tables/tables_fixture.h"
#include "query/cqe_top_n_info.h"

namespace tv {
namespace {

struct Orders : TablesTest {
  ComPtr<IQEField> field(const char16_t* name) {
    ComPtr<IQEField> field;
    table->MakeField(Bstr(name).get(), nullptr, QEInt32sValue, QEFieldKind_Database, 4, 0, field.put());
    return field;
  }
  std::vector<bool> directions() {
    std::vector<bool> directions;
    for (std::int32_t i = 0; i < ask(sorts.get(), &IQESortFields::get_Count); ++i) {
      ComPtr<IQEField> field;
      VARIANT_BOOL isAscending = VARIANT_FALSE;
      EXPECT_EQ(sorts->GetSortInfo(Variant(i), field.put(), &isAscending), S_OK);
      directions.push_back(isAscending == VARIANT_TRUE);
    }
    return directions;
  }

  // Members are initialised in this order, and field() calls into table, so table has to stay
  // above the two fields.
  ComPtr<IQETable> table = makeTable(u"Orders");
  ComPtr<IQEField> placed = field(u"Placed");
  ComPtr<IQEField> total = field(u"Total");
  ComPtr<IQESortFields> sorts = make<CQESortFields>(session->sessionLink());
};

TEST_F(Orders, OneFieldMaySortSeveralTimes) {
  for (const VARIANT_BOOL isAscending : {VARIANT_TRUE, VARIANT_FALSE, VARIANT_TRUE, VARIANT_FALSE})
    EXPECT_EQ(sorts->Add(placed.get(), isAscending), S_OK);
  EXPECT_EQ(sorts->Add(total.get(), VARIANT_TRUE), S_OK);
  // Lookup by name ignores case and outer blanks, and gives the first of several entries.
  EXPECT_EQ(item<IQESortField>(sorts, Variant(u" PLACED ")), item<IQESortField>(sorts, Variant(0)));

  // Only the first match goes: true, false, true, false, true becomes false, true, false, true.
  EXPECT_EQ(sorts->Remove(Variant(u"placed")), S_OK);
  EXPECT_EQ(directions(), (std::vector{false, true, false, true}));
  EXPECT_EQ(item<IQESortField>(sorts, Variant(u"placed")), item<IQESortField>(sorts, Variant(0)));
  // A sort field object names one exact entry, here index 1, even though earlier entries sort by
  // the same field.
  EXPECT_EQ(sorts->Remove(Variant(item<IQESortField>(sorts, Variant(1)).get())), S_OK);
  EXPECT_EQ(directions(), (std::vector{false, false, true}));
  EXPECT_EQ(sorts->Remove(Variant(placed.get())), S_OK);
  EXPECT_EQ(directions(), (std::vector{false, true}));
  EXPECT_EQ(sorts->Remove(Variant(u"Placed")), S_OK);
  EXPECT_EQ(sorts->Remove(Variant(u"Placed")), DISP_E_BADINDEX);
  EXPECT_EQ(sorts->Remove(Variant(placed.get())), DISP_E_BADINDEX);
  EXPECT_EQ(sorts->Remove(Variant(table.get())), E_INVALIDARG);
  EXPECT_EQ(sorts->Add(nullptr, VARIANT_TRUE), E_POINTER);
}

TEST_F(Orders, TopNTakesOnlyTheTrueValueForTrue) {
  ComPtr<IQETopNInfo> info;
  ASSERT_EQ(session->CreateTopNInfo(info.put()), S_OK);
  EXPECT_EQ(ask(info.get(), &IQETopNInfo::get_DoTopN), VARIANT_TRUE);
  // VARIANT_TRUE is -1, so 1 counts as false. The property starts as true, which proves that the
  // call stored something.
  info->put_DoTopN(1);
  info->put_IncludeTies(VARIANT_TRUE);
  EXPECT_EQ(ask(info.get(), &IQETopNInfo::get_DoTopN), VARIANT_FALSE);
  EXPECT_EQ(ask(info.get(), &IQETopNInfo::get_IncludeTies), VARIANT_TRUE);
}

TEST_F(Orders, TopNReachesTheDriver) {
  ComPtr<IQETopNInfo> info;
  session->CreateTopNInfo(info.put());
  Owned<DbTableInfo> tableRecord;
  const TableRecords records{{table.get(), tableRecord.get()}};
  // No group field is set yet, and a record can't be built without one.
  EXPECT_THROW(BuildDbTopNInfo(info.get(), records), QEException);

  info->put_GroupField(placed.get());
  info->put_NumberToDo(-5);
  Owned<DbTopNInfo> record = BuildDbTopNInfo(info.get(), records);
  EXPECT_EQ(textOf(record->groupField->name), u"Placed");
  EXPECT_EQ(record->groupField->table, tableRecord.get());
  EXPECT_FALSE(record->summaryField);
  EXPECT_EQ(record->doTopN, 1);
  EXPECT_EQ(record->numberToDo, -5);

  ComPtr<IQESummaryField> sum;
  session->CreateSummaryField(sum.put());
  sum->put_SummarizedField(total.get());
  info->put_SummaryField(sum.get());
  record = BuildDbTopNInfo(info.get(), records);
  EXPECT_EQ(textOf(record->summaryField->name), u"Total");
  // Nothing set an operation, so this is the default of a new summary field.
  EXPECT_EQ(record->summaryField->summaryOperation, static_cast<std::uint32_t>(QESummaryOp_Sum));
}

}  // namespace
}  // namespace tv
