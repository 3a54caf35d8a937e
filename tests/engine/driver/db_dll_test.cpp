#include "driver/db_dll.h"

#include "driver_test.h"

namespace tv {
namespace {

TEST_F(DriverTest, ReadsThroughADriver) {
  const ScriptedDriver driver;
  driver->tables = {numbers(3)};
  {
    const auto dbDll = use(driver);
    const DbHandle connection = logon(*dbDll);
    const DbHandle rowset = execute(*dbDll, connection, u"Numbers");
    std::vector<Owned<DbFieldInfo>> fields;
    ASSERT_EQ(dbDll->DbFetchRowsetFields(rowset, fields), DbErr_NoError);
    ASSERT_EQ(fields.size(), 1);
    EXPECT_EQ(textOf(fields[0]->name), u"Number");
    DbBindInfo field;
    field.fieldOrdinal = 1;
    DbHandle binding = 0;
    bool usesClientBuffer = true;
    ASSERT_EQ(dbDll->DbBindToField(rowset, field, usesClientBuffer, binding), DbErr_NoError);
    EXPECT_FALSE(usesClientBuffer);
    for (std::int32_t i = 0; i < 3; ++i) {
      ASSERT_EQ(dbDll->DbReadRecord(rowset, i == 0 ? DbRead_First : DbRead_Next, 0, i == 0), DbErr_NoError);
      Variant value;
      ASSERT_EQ(dbDll->DbReadVariantColumnValue(rowset, binding, QEInt32sValue, 0, value), DbErr_NoError);
      EXPECT_EQ(value.lVal, i);
    }
    EXPECT_EQ(dbDll->DbReadRecord(rowset, DbRead_Next, 0, false), DbErr_NoMoreRecords);
    EXPECT_EQ(dbDll->DbCloseRowset(rowset), DbErr_NoError);
    EXPECT_EQ(dbDll->DbLogoffServer(connection), DbErr_NoError);
  }
  EXPECT_EQ(driver.handedOutResults(), 0);
}

}  // namespace
}  // namespace tv
