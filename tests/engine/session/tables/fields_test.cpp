/*
 * Checks fields in three roles: as objects that take over a newer description, as members of a
 * collection, and as records or values handed to a driver. Fields are built straight from
 * descriptions and belong to one Orders table, so no column has to be fetched. For a driver, a
 * field is looked up through a map from table objects to driver records, and it can be used only
 * if that map has a record for its table.
 */
#include "driverkit/values.h"
#include "engine/session/tables/tables_fixture.h"
#include "session/tables/cqe_database_field.h"
#include "session/tables/cqe_fields.h"
#include "session/tables/field_references.h"

namespace tv {
namespace {

struct Fields : TablesTest {
  // Makes a separate object on each call, even for equal descriptions, so that identity can be
  // told from equality.
  ComPtr<CQEDatabaseField> field(FieldDescription description) {
    return make<CQEDatabaseField>(session->sessionLink(), *orders, std::move(description));
  }
  // The first object is updated twice to show that nothing is left to change the second time. The
  // result then comes from a fresh object, since the first has lost its old state.
  QEChangeTypeEnum update(const FieldDescription& before, const FieldDescription& after) {
    const auto updated = field(before);
    QEChangeTypeEnum change{};
    EXPECT_EQ(updated->Update(field(after).get(), &change), S_OK);
    EXPECT_EQ(updated->Update(field(after).get(), &change), S_OK);
    EXPECT_EQ(change, QEChange_None);  // it has taken everything over
    field(before)->Update(field(after).get(), &change);
    return change;
  }
  // Turns the exception into its result code, so that a test can compare failures like those of
  // interface calls.
  HRESULT resultOf(IQEField* field, const TableRecords& tables) {
    try {
      MakeDbFieldInfo(field, tables);
      return S_OK;
    } catch (const QEException& exception) {
      return exception.result();
    }
  }

  ComPtr<IQETable> orders = makeTable(u"Orders");
};

TEST_F(Fields, UpdateTellsHowMuchHasChanged) {
  const FieldDescription text{.id = u"7", .name = u"City", .type = QEStringValue, .size = 20};
  const FieldDescription number{.name = u"Total", .type = QEInt32sValue, .size = 4};
  // Takes the field by value, so each case differs from the base in one property and the base
  // stays as it was.
  const auto with = [](FieldDescription field, auto change) {
    change(field);
    return field;
  };
  EXPECT_EQ(update(text, text), QEChange_None);
  // Another letter case is a minor change, while another name, id or type is a full one.
  EXPECT_EQ(update(text, with(text, [](auto& f) { f.name = u"CITY"; })), QEChanged_MinimallyModified);
  EXPECT_EQ(update(number, with(number, [](auto& f) { f.name = u"Sum"; })), QEChange_Modified);
  EXPECT_EQ(update(text, with(text, [](auto& f) { f.id = u"8"; })), QEChange_Modified);
  EXPECT_EQ(update(text, with(text, [](auto& f) { f.type = QEBlobValue; })), QEChange_Modified);
  // Size matters by type: text that goes from 20 to 30 is modified, a number that goes from 4 to 8
  // only minimally.
  EXPECT_EQ(update(text, with(text, [](auto& f) { f.size = 30; })), QEChange_Modified);
  EXPECT_EQ(update(number, with(number, [](auto& f) { f.size = 8; })), QEChanged_MinimallyModified);
  EXPECT_EQ(update(text, with(text, [](auto& f) { f.precision = 2; })), QEChanged_MinimallyModified);
}

// Update takes over what the database says, but a host's choice has to survive it, even when the
// name changes.
TEST_F(Fields, UpdateLeavesWhatTheHostDecided) {
  const auto kept = field({.name = u"City"});
  QEChangeTypeEnum change{};
  kept->put_CanBeProcessedOnServer(VARIANT_FALSE);
  kept->Update(field({.name = u"Town"}).get(), &change);
  EXPECT_EQ(ask(kept.get(), &IQEField::get_CanBeProcessedOnServer), VARIANT_FALSE);
  kept->put_CanBeProcessedOnServer(VARIANT_TRUE);
  EXPECT_EQ(ask(kept.get(), &IQEField::get_CanBeProcessedOnServer), VARIANT_TRUE);
  // VARIANT_TRUE is -1. A plain 1 is not taken for it and reads back as false, even though the
  // flag was true before.
  kept->put_CanBeProcessedOnServer(1);
  EXPECT_EQ(ask(kept.get(), &IQEField::get_CanBeProcessedOnServer), VARIANT_FALSE);
}

TEST_F(Fields, FullNameHasTheAliasOfTheTable) {
  const auto city = field({.name = u"City"});
  // The table has no alias yet, so the name stands alone. The full name is put together when asked
  // for, which is why the same field shows the alias afterwards.
  EXPECT_EQ(ask(city.get(), &IQEField::get_FullName), u"City");
  EXPECT_EQ(orders->put_Alias(Bstr(u"o").get()), S_OK);
  EXPECT_EQ(ask(city.get(), &IQEField::get_FullName), u"o.City");
}

// Two names that differ only in case are allowed by the setting. A name finds the first of them,
// so the second has to be reached by position or as an object.
TEST_F(Fields, AreFoundByNamePositionAndIdentity) {
  const auto list = make<CQEFields>(session->sessionLink(), CollectionSettings{.allowDuplicateNames = true});
  const auto first = field({.name = u"OrderId"});
  const auto second = field({.name = u"ORDERID"});
  const auto nameless = field({});
  for (const auto& item : {first, second, nameless}) EXPECT_EQ(list->Add(item.get()), S_OK);
  const auto find = [&](const Variant& index) { return item<IQEField>(list, index); };
  EXPECT_EQ(find(Variant(u" orderid ")), first);
  EXPECT_EQ(find(Variant(1)), second);
  EXPECT_EQ(find(Variant(query<IUnknown>(nameless).get())), nameless);
  EXPECT_EQ(find(Variant(u"")), nullptr);

  // The name goes with the one that had it.
  EXPECT_EQ(list->Remove(Variant(u"OrderId")), S_OK);
  ComPtr<IQEField> found;
  // ORDERID is still in the list but does not inherit the name lookup of the removed field. Two
  // fields remain, so position 2 is past the end; 1.0 is refused for its type although it is a
  // whole number.
  EXPECT_EQ(list->get_Item(Variant(u"OrderId"), found.put()), DISP_E_BADINDEX);
  EXPECT_EQ(list->get_Item(Variant(2), found.put()), DISP_E_BADINDEX);
  EXPECT_EQ(list->get_Item(Variant(-1), found.put()), DISP_E_BADINDEX);
  EXPECT_EQ(list->get_Item(Variant(1.0), found.put()), E_INVALIDARG);
}

// ---- What drivers get to see ----

TEST_F(Fields, RecordOfAColumnPointsToItsTable) {
  DbTableInfo record;
  // The record in the result is the very one given here, not a copy, so it has to live as long as
  // the result is used.
  const TableRecords tables{{orders.get(), &record}};
  const auto city = field({.name = u"City", .type = QEStringValue, .size = 20, .attributes = 2});
  const auto info = MakeDbFieldInfo(city.get(), tables);
  EXPECT_EQ(info->table, &record);
  EXPECT_EQ(info->fieldKind, DbFieldKind_Database);
  EXPECT_EQ(textOf(info->name), u"City");
  EXPECT_EQ(info->expressionText, nullptr);
  EXPECT_EQ(info->valueType, QEStringValue);
  EXPECT_EQ(info->fieldSize, 20u);
  EXPECT_EQ(info->attributes, 2u);
  // Without a record for its table a column can't be placed in the query, which is reported as a
  // join error.
  EXPECT_EQ(resultOf(city.get(), {}), QE_E_JOIN);
}

TEST_F(Fields, RecordOfASummaryIsThatOfItsFieldWithTheOperation) {
  driver->info[DbInfo_ExpressionsSupported] = 1;
  reopen();
  ComPtr<IQEExpressionField> expression;
  ComPtr<IQESummaryField> summary;
  session->CreateSummaryField(summary.put());
  // A summary has no record of its own to offer, so it fails as long as no field is set.
  EXPECT_EQ(resultOf(summary.get(), {}), E_FAIL);

  ASSERT_EQ(connection->CreateExpressionField(Bstr(u"a + b").get(), nullptr, QENumberValue, 8, 0, 0, expression.put()),
            S_OK);
  summary->put_SummarizedField(expression.get());
  summary->put_SummaryOperation(QESummaryOp_Max);
  // An expression that uses no table gets a null table and no join error.
  EXPECT_EQ(MakeDbFieldInfo(summary.get(), {})->table, nullptr);

  const auto customers = makeTable(u"Customers");
  const auto used = ask(expression.get(), &IQEExpressionField::get_Tables);
  EXPECT_EQ(used->Add(customers.get()), S_OK);
  EXPECT_EQ(used->Add(orders.get()), S_OK);
  DbTableInfo record;
  // Orders is used too but has no record here, and the one for Customers is enough. Text and kind
  // come from the expression; the summary adds just its operation.
  const auto info = MakeDbFieldInfo(summary.get(), {{customers.get(), &record}});
  EXPECT_EQ(info->table, &record);
  EXPECT_EQ(info->fieldKind, DbFieldKind_Expression);
  EXPECT_EQ(textOf(info->expressionText), u"a + b");
  EXPECT_EQ(info->summaryOperation, static_cast<std::uint32_t>(QESummaryOp_Max));
  EXPECT_EQ(resultOf(summary.get(), {}), QE_E_JOIN);
}

TEST_F(Fields, StandForTheirValuesInAQuery) {
  Owned<DbTableInfo> record;
  setText(record->name, u"Orders");
  const TableRecords tables{{orders.get(), record.get()}};
  const FieldReferences references(tables);
  // The local name hides the member, hence the explicit this in its own initializer.
  const SessionRef session = this->session->session();
  const ComPtr<IQEField> city(field({.name = u"City"}));

  // With the references at hand the field becomes a field value, which reads back as record name
  // and column: Orders.City. Without them, as in the last check, the same variant is just an
  // interface pointer.
  const auto value = RangeValueToDriverValues(Variant(city.get()), session, &references);
  EXPECT_EQ(value->valueKind, DbValueKind_Field);
  EXPECT_EQ(VariantGetString(DriverValueToVariant(*value, session)), u"Orders.City");
  EXPECT_EQ(RangeValueToDriverValues(Variant(city.get()), session)->valueType, QEInterfacePtrValue);
}

}  // namespace
}  // namespace tv
