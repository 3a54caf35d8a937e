/*
 * Checks fields that are computed from an expression: when the driver is asked for their type, how
 * they are named, and what works without a server or without driver support. A field is created
 * through the connection and parsed on demand, either by Parse or by asking for a type that is not
 * known yet. Creating replaces the field held by the fixture, so a test that needs the previous
 * one alive has to keep its own reference.
 */
#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

// The driver has to report support before the connection opens again, or creating a field would
// end in E_NOTIMPL. Exports named here are left out of the driver.
struct ExpressionField : TablesTest {
  explicit ExpressionField(const std::vector<std::string>& missingExports = {}) : TablesTest(missingExports) {
    driver->info[DbInfo_ExpressionsSupported] = 1;
    reopen();
  }
  // A null name is passed on as an empty one, which asks for a default name. Unknown type and size
  // 0 leave both to the driver.
  HRESULT create(const char16_t* name = nullptr, QEValueTypeEnum type = QEUnknownValue, std::int32_t size = 0) {
    return connection->CreateExpressionField(Bstr(u"a + b").get(), Bstr(name ? name : u"").get(), type, size, 0, 0,
                                             field.put());
  }
  std::u16string createdName(const char16_t* name = nullptr) {
    EXPECT_EQ(create(name), S_OK);
    return ask(field.get(), &IQEField::get_Name);
  }

  ComPtr<IQEExpressionField> field;
};

TEST_F(ExpressionField, ServerIsAskedOnceForTheType) {
  std::vector<std::u16string> tables;
  // Records what the driver is given. Since the tables are added after creation, their names can
  // only show up here if parsing waits until the type is asked for.
  driver->onExpression = [&](const DbFieldInfo& expression, std::span<DbTableInfo* const> used) {
    EXPECT_EQ(expression.fieldKind, DbFieldKind_Expression);
    EXPECT_EQ(textOf(expression.expressionText), u"a + b");
    for (const DbTableInfo* table : used) tables.emplace_back(textOf(table->name));
  };
  ASSERT_EQ(create(), S_OK);
  EXPECT_EQ(ask(field.get(), &IQEExpressionField::get_IsParsed), VARIANT_FALSE);
  const auto used = ask(field.get(), &IQEExpressionField::get_Tables);
  const auto orders = makeTable(u"Orders");
  EXPECT_EQ(used->Add(orders.get()), S_OK);
  EXPECT_EQ(used->Add(orders.get()), S_OK);

  EXPECT_EQ(ask(field.get(), &IQEField::get_DataType), QENumberValue);
  EXPECT_EQ(ask(field.get(), &IQEField::get_FieldSize), 0);
  EXPECT_EQ(driver->countCalls("DbParseExpressionOnServer"), 1);
  // A table that was added twice also reaches the driver twice; the list does not merge them.
  EXPECT_EQ(tables, (Names{u"Orders", u"Orders"}));
}

TEST_F(ExpressionField, KnownTypeIsNotAskedForAndFailureForgetsIt) {
  driver->failures.insert({"DbParseExpressionOnServer", DriverError(DbErr_InvalidArgument, u"No such column: b.")});
  // The failure is already set up, but with type and size given the driver is not asked, so
  // creating the field and reading its type succeed.
  ASSERT_EQ(create(u"Total", QEInt32sValue, 4), S_OK);
  EXPECT_EQ(ask(field.get(), &IQEField::get_DataType), QEInt32sValue);
  EXPECT_EQ(driver->countCalls("DbParseExpressionOnServer"), 0);

  // An explicit Parse does go to the driver. Its failure also discards the type given at creation,
  // so the field goes from Int32s to unknown, while the name stays.
  EXPECT_EQ(field->Parse(), E_INVALIDARG);
  EXPECT_EQ(errorText(), u"No such column: b.");
  EXPECT_EQ(ask(field.get(), &IQEExpressionField::get_IsParsed), VARIANT_FALSE);
  EXPECT_EQ(ask(field.get(), &IQEField::get_DataType), QEUnknownValue);
  EXPECT_EQ(ask(field.get(), &IQEField::get_Name), u"Total");
}

struct ExpressionFieldWithoutParser : ExpressionField {
  ExpressionFieldWithoutParser() : ExpressionField({"DbParseExpressionOnServer"}) {}
};

TEST_F(ExpressionFieldWithoutParser, TypeStaysUnknown) {
  ASSERT_EQ(create(), S_OK);
  // Starts with another type, so that unknown must have been written by the call. Parse reports
  // the missing export, but reading the type is no error.
  QEValueTypeEnum type = QEStringValue;
  EXPECT_EQ(field->Parse(), E_NOTIMPL);
  EXPECT_EQ(field->get_DataType(&type), S_OK);
  EXPECT_EQ(type, QEUnknownValue);
}

// The counter moves on even when a field is gone, so the second is Expression2. The host's
// EXPRESSION3 blocks the next number because case is ignored, which leads to Expression4.
TEST_F(ExpressionField, DefaultNamesAreCountedAndNeverTakenTwice) {
  EXPECT_EQ(createdName(), u"Expression1");
  EXPECT_EQ(createdName(), u"Expression2");  // the first one is gone
  const auto kept = field;
  EXPECT_EQ(createdName(u"EXPRESSION3"), u"EXPRESSION3");
  const auto other = field;
  EXPECT_EQ(createdName(), u"Expression4");

  // Releases Expression4. It then disappears from the collection, which shows that the collection
  // does not keep fields alive; the other two are there because the test holds them.
  field.reset();
  const auto fields = ask(connection.get(), &IQEConnection::get_ExpressionFields);
  EXPECT_EQ(names(fields), (Names{u"Expression2", u"EXPRESSION3"}));
  EXPECT_EQ(fields->Add(kept.get()), QE_E_READ_ONLY);
}

// Type and size together make the driver unnecessary. If either is missing it would have to be
// asked, and that fails on a closed connection.
TEST_F(ExpressionField, ClosedConnectionNeedsTheType) {
  connection->Close();
  EXPECT_EQ(create(u"x", QEStringValue, 20), S_OK);
  EXPECT_EQ(create(u"x", QEStringValue, 0), QE_E_CONNECTION_CLOSED);
  EXPECT_EQ(create(u"x", QEUnknownValue, 20), QE_E_CONNECTION_CLOSED);
}

TEST_F(ExpressionField, DriverMayNotKnowExpressions) {
  driver->info[DbInfo_ExpressionsSupported] = 0;
  reopen();
  EXPECT_EQ(create(), E_NOTIMPL);
  EXPECT_EQ(errorText(), u"Expression Fields are not supported by this connection.");
  // Null text is refused before support is looked at, hence a different error from the one above.
  EXPECT_EQ(connection->CreateExpressionField(nullptr, nullptr, QEStringValue, 20, 0, 0, field.put()), E_INVALIDARG);
}

// The field must keep the connection alive, because parsing later still needs the driver.
TEST_F(ExpressionField, KeepsItsConnection) {
  ASSERT_EQ(create(), S_OK);
  connection.reset();
  EXPECT_EQ(field->Parse(), S_OK);
}

}  // namespace
}  // namespace tv
