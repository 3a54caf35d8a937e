/*
 * Compiles trees of conditions and runs them against rows held in memory. The fixture resolves
 * three fields to columns and other fields to the value 5; its test methods compile, match one row
 * and turn a ResultError into its code, so that tables of cases can list answers and failures side
 * by side. Many cases turn on a third outcome besides yes and no: where a null field leaves the
 * answer open, neither the condition nor its negation passes.
 */
#include "criteria/compiled_criteria.h"

#include "engine/criteria/criteria_fixture.h"

namespace tv {
namespace {

// A column beyond the contents makes at() throw std::out_of_range, which test() doesn't catch. A
// row may therefore be shorter than three values only if the criteria don't read the rest.
struct Row final : RowValues {
  explicit Row(std::vector<Variant> contents) : contents(std::move(contents)) {}
  const VARIANT& value(std::size_t column) override { return contents.at(column); }
  std::vector<Variant> contents;
};

Variant null() {
  Variant value;
  value.vt = VT_NULL;
  return value;
}
// Only the type is set here, no string. As a criterion of QESelectIfLike this is an invalid
// argument; as the value of a row it merely doesn't match.
Variant noText() {
  Variant value;
  value.vt = VT_BSTR;
  return value;
}

Variant bytes(std::initializer_list<std::uint8_t> values) { return BytesToVariant({values.begin(), values.size()}); }

struct CompiledCriteriaTest : CriteriaTest {
  // Columns: the number, the text, another number. Anything else is a parameter of the value 5.
  CompiledCriteria compile(const ComPtr<IQERangeInfoNode>& criteria, bool isCaseSensitive = false) {
    // Fields are recognised by their address, not their name, and the order of this array must be
    // the order of the values in a row.
    const auto resolve = [&](IQEField* field) -> FieldSource {
      const IQEField* columns[] = {id.get(), name.get(), other.get()};
      const auto column = std::ranges::find(columns, field);
      if (column == std::end(columns)) return Variant(5);
      // The cast makes this a column index, as opposed to the Variant above, which stands for a
      // fixed value.
      return static_cast<std::size_t>(column - columns);
    };
    return CompiledCriteria(criteria.get(), resolve, isCaseSensitive);
  }
  // 1, 0 or the code of a failure.
  HRESULT test(const ComPtr<IQERangeInfoNode>& criteria, std::vector<Variant> contents, bool isCaseSensitive = false) {
    Row row(std::move(contents));
    try {
      // Compiling happens inside the try as well, so a criterion may be refused at either stage
      // and still give its code.
      return compile(criteria, isCaseSensitive).matches(row);
    } catch (const ResultError& error) {
      return error.result();
    }
  }
  // The value chooses the field: texts go to name, everything else to id. It is placed in both of
  // their columns, so the row fits either choice, and the third column holds 5.
  HRESULT test(const Variant& value, std::int32_t rangeOperator, const Variant& criterion,
               bool isCaseSensitive = false) {
    const auto& field = value.vt == VT_BSTR ? name : id;
    const auto node = condition(field, static_cast<QERangeOperatorEnum>(rangeOperator), Variant());
    // Past the conversion to the field's type.
    const auto untyped = this->field(u"", QEUnknownValue);
    // The criterion must be put while the untyped field is set, so that 5.5 or a text reaches the
    // comparison with a number field unchanged. The real field has to come back afterwards, since
    // compile() finds the column by it.
    node->put_Field(untyped.get());
    node->put_Value(criterion);
    node->put_Field(field.get());
    return test(node, {value, value, Variant(5)}, isCaseSensitive);
  }

  ComPtr<IQEField> other = field(u"Other", QEInt32sValue);
};

TEST_F(CompiledCriteriaTest, OperatorsGiveTheirAnswers) {
  // The first answer is for the operator itself, the second for the operator numbered one higher.
  struct Case {
    Variant value;
    QERangeOperatorEnum rangeOperator;
    Variant criterion;
    HRESULT expected;
    HRESULT expectedOfNegation;
  };
  const Variant numbers = list({Variant(1), Variant(5), Variant(9)});
  // The question mark in the first text is a wildcard for QESelectIfLike but an ordinary character
  // for QESelectIfEqual, so Smith is found in this list by the former only.
  const Variant texts = list({Variant(u"sm?th"), Variant(u"K\u00c4SE"), Variant(u"jones")});
  const Variant fiveToTen = range(Variant(5), Variant(10));
  const HRESULT invalid = E_INVALIDARG;
  // A text that can't be a number sorts behind numbers, so "five" is greater than 5. Lists match
  // if one element does and allow only equality or likeness: 5 is found in the bytes 4 and 5,
  // while a byte array as the value is compared as a whole. Ranges include their ends unless told
  // otherwise, an empty or null end is open, and one from 10 to 5 holds nothing. Patterns must
  // cover the entire text, a backslash makes the wildcard after it literal, and the percent sign
  // has no special meaning.
  const Case cases[] = {
      {Variant(5), QESelectIfEqual, Variant(5), 1, 0},
      {Variant(5), QESelectIfLessThan, Variant(5), 0, 1},
      {Variant(5), QESelectIfLessThan, Variant(5.5), 1, 0},
      {Variant(5), QESelectIfGreaterThan, Variant(4), 1, 0},
      {Variant(0.1 + 0.2), QESelectIfEqual, Variant(0.3), 1, 0},
      {Variant(5), QESelectIfIsNull, Variant(), 0, 1},
      {Variant(true), QESelectIfEqual, Variant(true), 1, 0},
      {Variant(true), QESelectIfGreaterThan, Variant(false), 1, 0},
      {Variant(false), QESelectIfLessThan, Variant(true), 1, 0},
      {Variant(u"five"), QESelectIfEqual, Variant(5), 0, 1},
      {Variant(u"five"), QESelectIfGreaterThan, Variant(5), 1, 0},
      {Variant(5), QESelectIfLessThan, Variant(u"five"), 1, 0},
      // A null criterion is neither equal to anything nor before or behind it.
      {Variant(5), QESelectIfEqual, null(), 0, 1},
      {Variant(5), QESelectIfGreaterThan, null(), 0, 1},
      {Variant(5), QESelectIfGreaterThan, Variant(), 0, 1},

      {Variant(5), QESelectIfEqual, numbers, 1, 0},
      {Variant(6), QESelectIfEqual, numbers, 0, 1},
      {Variant(5.0), QESelectIfEqual, numbers, 1, 0},
      {Variant(DECIMAL{0, 0, 0, 0, 9}), QESelectIfEqual, numbers, 1, 0},
      {Variant(5), QESelectIfEqual, list({Variant(u"5"), Variant(7)}), 1, 0},
      {Variant(5), QESelectIfEqual, list({null(), fiveToTen}), 1, 0},
      {Variant(0.1 + 0.2), QESelectIfEqual, list({Variant(0.5), Variant(0.2), Variant(0.3)}), 1, 0},
      {Variant(0.31), QESelectIfEqual, list({Variant(0.5), Variant(0.2), Variant(0.3)}), 0, 1},
      {Variant(5), QESelectIfEqual, list({}), 0, 1},
      {Variant(5), QESelectIfGreaterThan, numbers, invalid, invalid},
      {Variant(5), QESelectIfEqual, bytes({4, 5}), 1, 0},
      {bytes({4, 5}), QESelectIfEqual, bytes({4, 5}), 1, 0},
      {bytes({4, 5}), QESelectIfEqual, bytes({5, 4}), 0, 1},
      {bytes({4, 5}), QESelectIfLessThan, bytes({4, 5, 0}), 1, 0},
      {bytes({4, 5}), QESelectIfEqual, list({bytes({1}), bytes({4, 5})}), 1, 0},

      {Variant(5), QESelectIfEqual, fiveToTen, 1, 0},
      {Variant(10), QESelectIfEqual, fiveToTen, 1, 0},
      {Variant(11), QESelectIfEqual, fiveToTen, 0, 1},
      {Variant(5), QESelectIfEqual, range(Variant(5), Variant(10), false), 0, 1},
      {Variant(10), QESelectIfEqual, range(Variant(5), Variant(10), true, false), 0, 1},
      {Variant(1000), QESelectIfEqual, range(Variant(5), Variant()), 1, 0},
      {Variant(5), QESelectIfEqual, range(Variant(), null()), 1, 0},
      {Variant(7), QESelectIfEqual, range(Variant(10), Variant(5)), 0, 1},
      {Variant(5), QESelectIfLessThan, fiveToTen, invalid, invalid},
      {Variant(5), QESelectIfEqual, Variant(static_cast<IQESession*>(session.get())), invalid, invalid},

      {Variant(u"SMITH"), QESelectIfLike, Variant(u"sm?th"), 1, 0},
      {Variant(u"Smithers"), QESelectIfLike, Variant(u"Smith"), 0, 1},
      {Variant(u"Smithers"), QESelectIfLike, Variant(u"smith*"), 1, 0},
      {Variant(u"a*b"), QESelectIfLike, Variant(u"a\\*b"), 1, 0},
      {Variant(u"axb"), QESelectIfLike, Variant(u"a\\*b"), 0, 1},
      {Variant(u"50%"), QESelectIfLike, Variant(u"50%"), 1, 0},
      {Variant(u"Smith"), QESelectIfLike, texts, 1, 0},
      {Variant(u"Smith"), QESelectIfEqual, texts, 0, 1},
      {Variant(u"Jones"), QESelectIfEqual, texts, 1, 0},
      {Variant(u"Ka\u0308se"), QESelectIfEqual, texts, 1, 0},  // the same character in two ways
      {Variant(5), QESelectIfLike, Variant(u"5"), invalid, invalid},
      {Variant(u"5"), QESelectIfLike, Variant(5), invalid, invalid},
      {Variant(u"5"), QESelectIfLike, noText(), invalid, invalid},
      {noText(), QESelectIfLike, Variant(u"*"), 0, 1},
      {Variant(u"abc"), QESelectIfStartWith, Variant(u""), 1, 0},
      {Variant(u"abc"), QESelectIfStartWith, Variant(u"abcd"), 0, 1},
      {Variant(u"ABC"), QESelectIfStartWith, Variant(u"ab"), 1, 0},
      {Variant(u"B"), QESelectIfEqual, range(Variant(u"a"), Variant(u"c")), 1, 0},
      {Variant(u"D"), QESelectIfEqual, range(Variant(u"a"), Variant(u"c")), 0, 1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    EXPECT_EQ(test(c.value, c.rangeOperator, c.criterion), c.expected);
    // This relies on each operator of the table being directly followed by its negation in the
    // enum. Invalid combinations stay invalid when negated.
    EXPECT_EQ(test(c.value, c.rangeOperator + 1, c.criterion), c.expectedOfNegation);
  }
  EXPECT_EQ(test(Variant(u"smith"), QESelectIfLike, Variant(u"Smith"), true), 0);
  EXPECT_EQ(test(Variant(u"smith"), QESelectIfEqual, Variant(u"Smith"), true), 0);
  // With a value that isn't null the number 13 is an error, whereas the next test expects a null
  // value to answer 0 to it.
  EXPECT_EQ(test(Variant(5), 13, Variant(5)), E_UNEXPECTED);
}

TEST_F(CompiledCriteriaTest, NullPassesOnlyTheTestForNull) {
  // The loop runs over the negations too, so a null isn't even unequal to 5. It also covers
  // QESelectIfLike with a number, which is an error for a text but simply 0 for a null.
  for (std::int32_t rangeOperator = 0; rangeOperator <= 13; ++rangeOperator)
    for (const Variant& nothing : {null(), Variant()})
      EXPECT_EQ(test(nothing, rangeOperator, Variant(5)), rangeOperator == QESelectIfIsNull) << rangeOperator;
}

TEST_F(CompiledCriteriaTest, NothingIsSaidOfNullFields) {
  // The third column is null here, so each comparison and its negation must both give 0.
  for (std::int32_t rangeOperator = QESelectIfEqual; rangeOperator <= QESelectIfNotGreaterThan; ++rangeOperator) {
    const auto comparison = condition(id, static_cast<QERangeOperatorEnum>(rangeOperator), Variant(other.get()));
    EXPECT_EQ(test(comparison, {Variant(3), Variant(), null()}), 0) << rangeOperator;
  }
  // Within a list and at the end of a range, too, unless the rest decides.
  struct Case {
    Variant criterion;
    HRESULT expected;
    HRESULT expectedOfNegation;
  };
  const Variant column(other.get());
  // The row's number is 3 and the column is null. In the list of 1 and the column, 1 doesn't match
  // and the column leaves the answer open, so both results are 0. A 3 in the list settles it
  // wherever it stands. A range from the column to 2 is settled as well, because 3 is above 2
  // whatever the start may be, and so the negation passes. With an open end instead of the 2,
  // nothing settles it.
  const Case cases[] = {
      {list({Variant(1), column}), 0, 0},
      {list({Variant(3), column}), 1, 0},
      {list({column, Variant(3)}), 1, 0},
      {list({Variant(1), range(column, Variant(5))}), 0, 0},
      {list({Variant(1), range(column, Variant(2))}), 0, 1},
      {list({Variant(1), list({column})}), 0, 0},
      {range(Variant(1), column), 0, 0},
      {range(Variant(4), column), 0, 1},
      {range(column, Variant(2)), 0, 1},
      {range(column, Variant()), 0, 0},
      {range(column, column), 0, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    const std::vector<Variant> row{Variant(3), Variant(), null()};
    EXPECT_EQ(test(condition(id, QESelectIfEqual, c.criterion), row), c.expected);
    EXPECT_EQ(test(condition(id, QESelectIfNotEqual, c.criterion), row), c.expectedOfNegation);
  }
  // The text "a" doesn't match b*, but the null column keeps the list from giving a definite
  // answer.
  EXPECT_EQ(test(condition(name, QESelectIfLike, list({Variant(u"b*"), column})), {Variant(), Variant(u"a"), null()}),
            0);
}

TEST_F(CompiledCriteriaTest, TimesAreComparedWithoutTheirDays) {
  // Both dates have the fraction .25, which is 6:00, on different days.
  const auto time = condition(field(u"Time", QETimeValue), QESelectIfEqual, Variant::fromDate(36526.25));
  const auto resolve = [](IQEField*) -> FieldSource { return std::size_t{0}; };
  Row row({Variant::fromDate(40000.25)});
  EXPECT_TRUE(CompiledCriteria(time.get(), resolve, false).matches(row));
  // The criteria are compiled again to take in the new value. By time of day 6:00 precedes noon,
  // while as plain numbers 1.5 precedes 36526.25, so the two orders disagree for this list.
  time->put_Value(list({Variant::fromDate(1.5), Variant::fromDate(36526.25)}));
  EXPECT_TRUE(CompiledCriteria(time.get(), resolve, false).matches(row));
}

TEST_F(CompiledCriteriaTest, ListsOfAnyLengthAreSearched) {
  for (std::int32_t length = 1; length <= 9; ++length) {
    SafeArray evenNumbers(VT_I4, length);
    // Fills the list from high to low, so it doesn't start out sorted: a length of 3 gives 4, 2,
    // 0.
    for (std::int32_t i = 0; i < length; ++i) ArrayAccess<std::int32_t>(evenNumbers.get())[i] = 2 * (length - 1 - i);
    const auto criteria = condition(id, QESelectIfEqual, Variant(std::move(evenNumbers), VT_I4));
    // Probes every element, every gap and one number beyond each end. For a length of 3 these are
    // -1 to 6, of which 0, 2 and 4 must be found.
    for (std::int32_t number = -1; number <= 2 * length; ++number)
      EXPECT_EQ(test(criteria, {Variant(number)}), number >= 0 && number % 2 == 0 && number < 2 * length)
          << number << " of " << length;
  }
}

TEST_F(CompiledCriteriaTest, FieldsStandForTheirValues) {
  const auto passes = [&](const Variant& criterion, std::int32_t number, const Variant& otherNumber) {
    return test(condition(id, QESelectIfEqual, criterion), {Variant(number), Variant(), otherNumber});
  };
  const Variant column(other.get());
  // This field is none of the three columns, so compile() resolves it to 5.
  const Variant parameter(field(u"Parameter", QEInt32sValue).get());
  EXPECT_EQ(passes(column, 3, Variant(3)), 1);
  EXPECT_EQ(passes(column, 3, Variant()), 0);
  EXPECT_EQ(passes(parameter, 5, Variant()), 1);
  EXPECT_EQ(passes(list({Variant(1), column, parameter}), 3, Variant(3)), 1);
  EXPECT_EQ(passes(list({Variant(1), column, parameter}), 5, Variant(3)), 1);
  // With 3 in the other column the range runs from 3 to 5, which lets 4 in and keeps 6 and 2 out.
  EXPECT_EQ(passes(range(column, parameter), 4, Variant(3)), 1);
  EXPECT_EQ(passes(range(column, parameter), 6, Variant(3)), 0);
  EXPECT_EQ(passes(range(column, parameter), 2, Variant(3)), 0);
}

TEST_F(CompiledCriteriaTest, NodesJoinTheirConditions) {
  const auto yes = condition(id, QESelectIfEqual, Variant(1));
  const auto no = condition(id, QESelectIfEqual, Variant(2));
  // The row holds the number 1, and QESelectIfLike on a number fails with E_INVALIDARG as soon as
  // it is evaluated.
  const auto failure = condition(id, QESelectIfLike, Variant(1));
  const auto passes = [&](const ComPtr<IQERangeInfoNode>& criteria) { return test(criteria, {Variant(1)}); };
  EXPECT_EQ(passes(nullptr), 1);
  // Without children, And has nothing that fails and Or has nothing that passes.
  EXPECT_EQ(passes(join(QERange_AndNode, {})), 1);
  EXPECT_EQ(passes(join(QERange_OrNode, {})), 0);
  // The children are tried in order and the first decisive one ends the search: Or stops at yes
  // and And stops at no, both before reaching the failure. Only in the last case, where no leaves
  // Or undecided, does the error come out.
  EXPECT_EQ(passes(join(QERange_AndNode, {yes, join(QERange_OrNode, {no, yes, failure})})), 1);
  EXPECT_EQ(passes(join(QERange_AndNode, {yes, no, failure})), 0);
  EXPECT_EQ(passes(join(QERange_OrNode, {no, failure})), E_INVALIDARG);

  // Neither a node of unspecified type nor one left as it was created has a say: they don't make
  // Or pass or And fail.
  const auto unspecified = node();
  unspecified->put_NodeType(QERange_UnspecifiedNode);
  EXPECT_EQ(passes(join(QERange_OrNode, {no, unspecified, node()})), 0);
  EXPECT_EQ(passes(join(QERange_AndNode, {yes, unspecified, node()})), 1);
}

}  // namespace
}  // namespace tv
