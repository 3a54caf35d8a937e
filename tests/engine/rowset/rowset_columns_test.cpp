/*
 * Checks how the columns of a rowset hand out values, how they are found, and what they share with
 * their rowset. The rows come from memory and count their reads, which shows when a value is taken
 * from the source and when from what the rowset has kept. A column has no row of its own: it shows
 * the current row of its rowset, so the tests move the rowset and ask the column. Other tests
 * follow a column to its field, its table and the buffers that the host binds.
 */
#include "engine/rowset/rowset_fixture.h"

namespace tv {
namespace {

class ValueSink final : public ComObject<_IQERowsetColumnEvents> {
 public:
  HRESULT FetchValue(IQEField*, VARIANT* value) override {
    ++calls;
    // Detached, so the caller owns the new value and has to clear it.
    if (change) *value = Variant(*change).detach();
    return S_OK;
  }
  int calls = 0;
  std::optional<std::int32_t> change;
};

struct RowsetColumns : RowsetTest {
  Variant value(IQERowset* rowset) { return ask(column(rowset, 0).get(), &IQERowsetColumn::get_Value); }
};

TEST_F(RowsetColumns, ValueIsReadOnceForEachRow) {
  auto data = numbers({1, 2});
  const auto rowset = rowsetOf(data);
  const auto sink = make<ValueSink>();
  advise<_IQERowsetColumnEvents>(column(rowset.get(), 0).get(), sink.get());
  // The first read moves to the first row.
  EXPECT_EQ(number(rowset.get()), 1);
  // The changed value goes to the one who asks and isn't kept: the next question without a change
  // gets 1 again, and no second read is needed for it. The sink is called for each of the three
  // questions, the source just once.
  sink->change = 100;  // for the caller alone
  EXPECT_EQ(number(rowset.get()), 100);
  sink->change.reset();
  EXPECT_EQ(number(rowset.get()), 1);
  EXPECT_EQ(data.reads, 1);
  EXPECT_EQ(sink->calls, 3);
  rowset->MoveNext();
  EXPECT_EQ(number(rowset.get()), 2);
  EXPECT_EQ(data.reads, 2);
  rowset->MoveNext();
  EXPECT_EQ(number(rowset.get()), -1);
  // From behind the end, these three go to row 2, to row 1 and before the first row. Nobody asks
  // for a value on the way, so the count of reads stays at 2.
  rowset->MovePrevious();
  rowset->MovePrevious();
  rowset->MovePrevious();
  EXPECT_EQ(number(rowset.get()), -1);
  EXPECT_EQ(data.reads, 2);
}

TEST_F(RowsetColumns, SinkOfTheFirstMoveMayReadTheValueThatCausedIt) {
  auto data = numbers({7});
  const auto rowset = rowsetOf(data);
  const auto sink = listenTo(rowset.get());
  // Asking for the value moves to the first row, and that move raises the event in which the value
  // is asked for again. The inner question must find the row in place, and the outer one must use
  // the value that was read by then.
  sink->onEvent = [&](const std::string& event) {
    if (event == "MoveComplete") {
      EXPECT_EQ(number(rowset.get()), 7);
    }
  };
  EXPECT_EQ(number(rowset.get()), 7);
  EXPECT_EQ(data.reads, 1);
}

TEST_F(RowsetColumns, NullIsToldOncePerRow) {
  auto data = numbers({1, 2});
  // The rows are now 1, null and 2.
  data.rows.insert(data.rows.begin() + 1, {Variant()});
  const auto rowset = rowsetOf(data);
  const auto numbers = column(rowset.get(), 0);
  std::vector<bool> nulls;
  for (HRESULT moved = rowset->MoveFirst(); moved == S_OK; moved = rowset->MoveNext()) {
    // Reads the value before the question for null, so that this question is answered for a row
    // whose value is known.
    value(rowset.get());
    nulls.push_back(ask(numbers.get(), &IQERowsetColumn::get_IsCurrentValueNull) != VARIANT_FALSE);
  }
  EXPECT_EQ(nulls, (std::vector{false, true, false}));
  // Behind the last row there is no value, which counts as null too.
  EXPECT_TRUE(ask(numbers.get(), &IQERowsetColumn::get_IsCurrentValueNull));
  rowset->MoveFirst();
  // Here nothing has read the value since the move. The answer must come from the new row and not
  // from the state behind the end.
  EXPECT_FALSE(ask(numbers.get(), &IQERowsetColumn::get_IsCurrentValueNull));
}

TEST_F(RowsetColumns, AveragesOfWholeNumbersKeepTheirFraction) {
  auto data = numbers({1});
  // This rowset serves only to get a field of whole numbers, which the average is then made of.
  const auto whole = ask(column(rowsetOf(data).get(), 0).get(), &IQERowsetColumn::get_Field);
  ComPtr<IQESummaryField> average;
  session->CreateSummaryField(average.put());
  average->put_SummarizedField(whole.get());
  average->put_SummaryOperation(QESummaryOp_Average);
  // Takes the place of the field descriptions, so the next rowset has the average as its only
  // column. If its values took the type of the summarized field, 2.5 would lose its half.
  data.queryFields = {average};
  data.rows = {{Variant(2.5)}};
  EXPECT_EQ(VariantGetDouble(value(rowsetOf(data).get())), 2.5);
}

TEST_F(RowsetColumns, ValuesGetTheTypeOfTheirField) {
  // Widening the float 0.1 gives about 0.10000000149 as a double, so its case expects a conversion
  // that keeps the short decimal form.
  const auto single = [](float number) {
    VARIANT value{};
    value.vt = VT_R4;
    value.fltVal = number;
    return Variant(value);
  };
  const Variant bytes = BytesToVariant(std::array<std::uint8_t, 3>{0x01, 0xab, 0x10});
  const struct {
    QEValueTypeEnum type;
    Variant source;
    Variant expected;
  } cases[] = {
      {QEStringValue, Variant(u"  left \t "), Variant(u"  left")},
      {QEStringValue, Variant(u"   "), Variant(u"")},
      {QEStringValue, Variant(12), Variant(u"12")},
      {QEStringValue, bytes, Variant(u"01AB10")},
      {QENumberValue, single(0.1F), Variant(0.1)},
      {QENumberValue, Variant(u"2.5"), Variant(2.5)},
      {QENumberValue, Variant(u"many"), Variant(u"many")},  // it stays what it is
      {QENumberValue, bytes, Variant()},
      {QEBlobValue, bytes, bytes},
      {QEDateValue, Variant(DECIMAL{}), Variant(DECIMAL{})},
      {QEUnknownValue, Variant(3), Variant(3)},
  };
  // In the text cases, blanks and tabs go from the end but stay at the start, and bytes become
  // hexadecimal digits. What can't be turned into a number keeps its value if it is text, and
  // becomes empty if it is bytes.
  for (const auto& test : cases) {
    MemoryRows::Data data{.fields = {{.name = u"F", .type = test.type}}, .rows = {{test.source}}};
    const auto rowset = rowsetOf(data);
    const Variant read = value(rowset.get());
    // The type is compared apart from the text, because the number 12 and the text "12" would read
    // the same.
    EXPECT_EQ(read.vt, test.expected.vt) << VariantGetType(test.source) << " as " << test.type;
    EXPECT_EQ(VariantToString(read), VariantToString(test.expected));
  }
}

TEST_F(RowsetColumns, AreFoundByPositionNameAndField) {
  MemoryRows::Data data{.fields = {{.name = u"Id"}, {.name = u"Name"}, {.name = u" ID "}}, .rows = {}};
  const auto rowset = rowsetOf(data, u"Orders");
  const auto columns = ask(rowset.get(), &IQERowset::get_Columns);
  const auto find = [&](const Variant& index) { return item<IQERowsetColumn>(columns, index); };
  EXPECT_EQ(ask(columns.get(), &IQERowsetColumns::get_Count), 3);
  // Names are compared without regard to case and to blanks around them, with or without the name
  // of the rowset before them.
  EXPECT_EQ(find(Variant(u" orders.NAME ")), find(Variant(1)));
  EXPECT_EQ(find(Variant(u"name")), find(Variant(1)));
  // Of two with one name the full one finds the first, the plain one the last.
  EXPECT_EQ(find(Variant(u"Orders.Id")), find(Variant(0)));
  EXPECT_EQ(find(Variant(u"id")), find(Variant(2)));
  const auto field = ask(find(Variant(1)).get(), &IQERowsetColumn::get_Field);
  EXPECT_EQ(find(Variant(field.get())), find(Variant(1)));
  // A column may itself be the index and finds itself.
  EXPECT_EQ(find(Variant(find(Variant(2)).get())), find(Variant(2)));

  const auto failure = [&](const Variant& index) {
    // The error object belongs to the thread. One left from an earlier call would otherwise be
    // taken for one of this call.
    SetErrorInfo(0, nullptr);
    ComPtr<IQERowsetColumn> column;
    const HRESULT result = columns->get_Item(index, column.put());
    ComPtr<IErrorInfo> error;
    GetErrorInfo(0, error.put());
    return std::pair(result, error != nullptr);
  };
  // A position out of range gives just the code, while a name that isn't found gives an error
  // object as well. The last case is an object that is neither a field nor a column.
  EXPECT_EQ(failure(Variant(3)), std::pair(DISP_E_BADINDEX, false));
  EXPECT_EQ(failure(Variant(-1)), std::pair(DISP_E_BADINDEX, false));
  EXPECT_EQ(failure(Variant(1.5)), std::pair(E_INVALIDARG, false));
  EXPECT_EQ(failure(Variant(u"Other")), std::pair(DISP_E_BADINDEX, true));
  EXPECT_EQ(failure(Variant(u"")), std::pair(DISP_E_BADINDEX, true));
  EXPECT_EQ(failure(Variant(rowset->unknown())), std::pair(E_INVALIDARG, true));
}

TEST_F(RowsetColumns, StandInATableOfTheRowset) {
  auto data = numbers({1});
  const auto rowset = rowsetOf(data, u"");
  ComPtr<IQETable> table;
  ASSERT_EQ(rowset->BuildTableForRowset(table.put()), S_OK);
  EXPECT_EQ(ask(table.get(), &IQETable::get_Name), u"Table1");
  EXPECT_EQ(ask(table.get(), &IQETable::get_Type), QETableType_RowsetTable);
  EXPECT_EQ(names(ask(table.get(), &IQETable::get_Fields)), Names{u"N"});
  // The table was built before the rowset got this name. Both the table and the full name of the
  // field must show the new one, so neither may keep a copy of the old.
  rowset->put_Name(Bstr(u"Numbers").get());
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_Name), u"Numbers");
  EXPECT_EQ(ask(table.get(), &IQETable::get_QualifiedName), u"Numbers");
  EXPECT_EQ(ask(ask(column(rowset.get(), 0).get(), &IQERowsetColumn::get_Field).get(), &IQEField::get_FullName),
            u"Numbers.N");
}

// A column keeps its rowset, and with it all that it reads from.
TEST_F(RowsetColumns, OutliveTheReferenceToTheirRowset) {
  auto data = numbers({5});
  auto rowset = rowsetOf(data);
  rowset->MoveFirst();
  const auto columns = ask(rowset.get(), &IQERowset::get_Columns);
  // From here on only the collection of the columns holds the rowset. Were it to let go, the
  // source would be closed and the checks below would have nothing to read.
  rowset.reset();
  EXPECT_TRUE(data.isOpen);
  auto column = item<IQERowsetColumn>(columns, Variant(0));
  EXPECT_EQ(VariantGetInt32(ask(column.get(), &IQERowsetColumn::get_Value)), 5);
  EXPECT_EQ(ask(ask(column.get(), &IQERowsetColumn::get_Rowset).get(), &IQERowset::get_Name), u"Rows");
}

TEST_F(RowsetColumns, SourceGetsTheBuffersOfTheHost) {
  auto data = numbers({1});
  const auto rowset = rowsetOf(data);
  ComPtr<IQEClientBindingInfo> binding;
  ASSERT_EQ(session->CreateClientBindingInfo(0x1000, -1, Bstr(u"Rows.N").get(), binding.put()), S_OK);
  EXPECT_EQ(ask(binding.get(), &IQEClientBindingInfo::get_BufType), QEUnknownValue);
  EXPECT_EQ(ask(binding.get(), &IQEClientBindingInfo::get_BufSize), -1);

  SafeArray list(VT_VARIANT, 3);
  {
    const ArrayAccess<VARIANT> elements(list.get());
    // Of the three elements one is a text, one a binding, and the third is left empty. Only the
    // binding may reach the source. The array takes over what is detached here.
    elements[0] = Variant(u"no binding").detach();
    elements[1] = Variant(binding.get()).detach();
  }
  EXPECT_EQ(rowset->SetupClientBindingInfo(Variant(std::move(list), VT_VARIANT)), S_OK);
  ASSERT_EQ(data.buffers.size(), 1U);
  EXPECT_EQ(data.buffers[0]->buffer().fieldName, u"Rows.N");
  // An empty value takes the buffers away again.
  EXPECT_EQ(rowset->SetupClientBindingInfo(Variant()), S_OK);
  EXPECT_TRUE(data.buffers.empty());
}

}  // namespace
}  // namespace tv
