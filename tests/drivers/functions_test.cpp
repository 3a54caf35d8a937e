// Functions of a source that give a single value.

#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

class DriverFunctions : public SourceUnderTest {
 protected:
  ~DriverFunctions() override {
    if (!isSqlite()) run(u"DROP FUNCTION doubled");
  }
  // By the number of their parameters, sources differ in how they let them be called.
  void makeFunction() {
    run(std::u16string(u"CREATE FUNCTION doubled(n INTEGER) RETURNS INTEGER ") +
        (isMariaDb() ? u"DETERMINISTIC RETURN 2 * n" : u"LANGUAGE SQL AS 'SELECT 2 * n'"));
  }
};

TEST_F(DriverFunctions, GiveTheirValue) {
  if (isSqlite()) return;  // it has none of its own
  makeFunction();
  for (const bool wantsResult : {true, false}) {
    QueryDefinition query;
    query.addTable(u"doubled")->tableType = 5;
    if (wantsResult) query.addParameter(u"", 4, {});
    query.addParameter(u"n", 1, number(21));
    for (std::uint32_t i = 0; i < query->parameterCount; ++i) query->parameters[i]->valueType = QEInt32sValue;
    DbValue* output[2] = {};
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(connection_, 4, &*query, nullptr, u"", {}, rowset, output, &error_));
    const std::vector<Row> rows = readAll(rowset);
    if (wantsResult) {
      ASSERT_TRUE(output[0]);
      EXPECT_EQ(*static_cast<std::int32_t*>(output[0]->data), 42);
      Owned<DbValue>::destroy(output[0]);
    } else {  // it comes as a row
      ASSERT_EQ(rows.size(), 1u);
      EXPECT_EQ(show(rows[0][0]), "3:42");
    }
  }
}

}  // namespace
}  // namespace tv
