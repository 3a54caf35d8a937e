/*
 * Checks how a summary field derives its name, description, type, size and attributes from its
 * operation and the field it summarizes. The fixture makes the summary field and a date field but
 * doesn't connect them; a test that needs the connection calls put_SummarizedField first.
 */
#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

struct SummaryField : TablesTest {
  SummaryField() {
    session->CreateSummaryField(summary.put());
    // Size 3 and attributes 2 differ from the 4, 8 and 0 that some operations bring themselves, so
    // inherited values can be told from fixed ones.
    makeTable(u"Orders")->MakeField(Bstr(u"Placed").get(), nullptr, QEDateValue, QEFieldKind_Database, 3, 2,
                                    placed.put());
  }
  std::u16string text(HRESULT (IQEField::*getter)(BSTR*)) { return ask(summary.get(), getter); }

  ComPtr<IQESummaryField> summary;
  ComPtr<IQEField> placed;
};

TEST_F(SummaryField, NewOneIsASumOfNothing) {
  ComPtr<IQEField> field;
  EXPECT_EQ(summary->get_SummarizedField(field.put()), E_FAIL);
  EXPECT_EQ(text(&IQEField::get_Name), u"SUM()");
  EXPECT_EQ(text(&IQEField::get_FullName), u"");
  EXPECT_EQ(ask(summary.get(), &IQEField::get_DataType), QENumberValue);
  EXPECT_EQ(ask(summary.get(), &IQEField::get_FieldSize), 0);
}

TEST_F(SummaryField, OperationDecidesTheForm) {
  struct Case {
    std::int32_t operation;
    const char16_t* name;
    const char16_t* description;
    QEValueTypeEnum type;
    std::int32_t size;
    std::int32_t attributes;
  };
  summary->put_SummarizedField(placed.get());
  // Sum keeps size 3 and attributes 2 but answers as a number; Min keeps the date type too. Count
  // and the variance have a size of their own and no attributes. The unknown 42 is accepted with
  // empty answers, while None is refused below.
  for (const Case& expected : {
           Case{QESummaryOp_Sum, u"SUM(Placed)", u"Sum of Placed", QENumberValue, 3, 2},
           Case{QESummaryOp_Min, u"MIN(Placed)", u"Minimum of Placed", QEDateValue, 3, 2},
           Case{QESummaryOp_Count, u"COUNT(Placed)", u"Count of Placed", QEInt32uValue, 4, 0},
           Case{QESummaryOp_PopVariance, u"POPULATION VARIANCE(Placed)", u"Population Variance of Placed",
                QENumberValue, 8, 0},
           Case{42, u"", u"", QEUnknownValue, 0, 0},
       }) {
    EXPECT_EQ(summary->put_SummaryOperation(static_cast<QESummaryOpTypeEnum>(expected.operation)), S_OK);
    EXPECT_EQ(text(&IQEField::get_Name), expected.name);
    EXPECT_EQ(text(&IQEField::get_FullName), expected.description);
    EXPECT_EQ(ask(summary.get(), &IQEField::get_DataType), expected.type) << expected.operation;
    EXPECT_EQ(ask(summary.get(), &IQEField::get_FieldSize), expected.size) << expected.operation;
    EXPECT_EQ(ask(summary.get(), &IQEField::get_Attributes), expected.attributes) << expected.operation;
  }
  EXPECT_EQ(summary->put_SummaryOperation(QESummaryOp_None), E_INVALIDARG);
}

TEST_F(SummaryField, NeverSummarizesItself) {
  ComPtr<IQESummaryField> outer;
  session->CreateSummaryField(outer.put());
  EXPECT_EQ(outer->put_SummarizedField(summary.get()), S_OK);
  // outer already summarizes summary, so this would close a circle of two; comparing just the two
  // objects wouldn't find it.
  EXPECT_EQ(summary->put_SummarizedField(outer.get()), E_INVALIDARG);
  EXPECT_EQ(summary->put_SummarizedField(summary.get()), E_INVALIDARG);
}

}  // namespace
}  // namespace tv
