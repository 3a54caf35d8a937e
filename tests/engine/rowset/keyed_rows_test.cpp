/*
 * Checks that KeyedRows finds the same rows of a child for each key of a parent as the source
 * itself would, and that it does so in few walks through the source. Each test opens data for both
 * sides, sets how the child's source compares, moves or fails, attaches the child through
 * KeyedRows, and lets found() walk the parent and collect the numbers of the matching rows. The
 * limits steer KeyedRows to looking keys up or to fetching all rows, and to memory or a file. The
 * sources write into childData, where the tests read the counts of walks and moves.
 */
#include "rowset/joining/keyed_rows.h"

#include <tvplatform/text.h>

#include <limits>
#include <numeric>
#include <random>

#include "criteria/cqe_link_node.h"
#include "engine/core/test_logger.h"
#include "engine/rowset/rowset_fixture.h"
#include "no_room.h"

namespace tv {
namespace {

using Values = std::vector<std::int32_t>;

// With no patience KeyedRows stays with looking keys up, with endless patience it fetches all
// rows. Tests that use both cover each way on its own, whatever the sizes of the data would
// suggest.
constexpr double onlyLookUps = 0;
constexpr double onlyFetching = std::numeric_limits<double>::infinity();

// The value is divided by ten to the power of the scale: decimal(500, 2) is 5.00 and equals
// decimal(5), though their parts differ.
Variant decimal(std::uint64_t value, std::uint8_t scale = 0) {
  DECIMAL decimal{};
  decimal.Lo64 = value;
  decimal.scale = scale;
  return Variant(decimal);
}

// A parent with one key in each row, and a child whose rows have a number and a key.
struct KeyedRowsTest : RowsetTest {
  // The numbers start at 1 and follow the order of the rows, so a {3} in an expected result means
  // the third of the values given here.
  static MemoryRows::Data keys(QEValueTypeEnum type, std::vector<Variant> values) {
    MemoryRows::Data data{.fields = {{.name = u"Number", .type = QEInt32sValue}, {.name = u"Key", .type = type}},
                          .rows = {}};
    for (Variant& value : values)
      data.rows.push_back({Variant(static_cast<std::int32_t>(data.rows.size() + 1)), std::move(value)});
    return data;
  }

  void open(QEValueTypeEnum type, std::vector<Variant> wanted, std::vector<Variant> rows) {
    open(keys(type, std::move(wanted)), keys(type, std::move(rows)));
  }
  void open(MemoryRows::Data wanted, MemoryRows::Data rows) {
    // The rowsets read parentData and childData, so they must go before the data is replaced.
    parent = child = nullptr;
    parentData = std::move(wanted);
    childData = std::move(rows);
    childTable = engineObject<CQETable>(makeTable(u"Child").get());
    // Appends a field of the table for each column, so data that was opened before must come with
    // an empty queryFields. Since childData is replaced above, its settings, such as
    // isCaseSensitive, have to be set after open() and before the child is attached.
    for (const FieldDescription& field : childData.fields)
      childData.queryFields.emplace_back(childTable->addField(field).get());
    parent = rowsetOf(parentData);
  }
  void attach(std::unique_ptr<RowSource> source) {
    child = make<CQERowset>(session->sessionLink(), RowsetDescription{.name = u"Child", .connection = connection},
                            std::move(source));
    ComPtr<IQELinkNode> links;
    // Column 0 is the row's number and no key, so the links start at 1 and join columns of the
    // same position. A second key column is joined to the first by an AND node, as a row must
    // match in both.
    for (int i = 1; i < static_cast<int>(childData.fields.size()); ++i) {
      const auto key = link(ask(column(parent.get(), i).get(), &IQERowsetColumn::get_Field), QEEqualLink,
                            ask(column(child.get(), i).get(), &IQERowsetColumn::get_Field));
      if (!links) {
        links = key;
        continue;
      }
      const auto both = make<CQELinkNode>(session->sessionLink());
      both->put_LinkOperator(QEAndLink);
      both->put_FromSubTree(links.get());
      both->put_ToSubTree(key.get());
      links = both;
    }
    ASSERT_EQ(parent->AttachChildRowset(child.get(), links.get()), S_OK);
  }
  // Both sources read the same childData, so its counts of walks and moves hold what either of
  // them does.
  void attachKeyedRows(KeyedRowsLimits limits) {
    attach(std::make_unique<KeyedRows>(session->sessionLink(), std::make_unique<MemoryRows>(childData),
                                       std::make_unique<MemoryRows>(childData), limits));
  }
  // As the rows of a procedure or a command, whose keys the rowset tests.
  void attachOnlySource(KeyedRowsLimits limits = {}) {
    attach(
        std::make_unique<KeyedRows>(session->sessionLink(), std::make_unique<MemoryRows>(childData), nullptr, limits));
  }

  // The numbers of the child's rows for each of the parent's.
  std::vector<Values> found() {
    std::vector<Values> rows;
    // Any result but S_OK ends a list, be it an end or a failure. Tests that must tell these apart
    // call MoveFirst of the child themselves. The inner loop may reuse moved, because the outer
    // one sets it again before testing it.
    for (HRESULT moved = parent->MoveFirst(); moved == S_OK; moved = parent->MoveNext()) {
      rows.emplace_back();
      for (moved = child->MoveFirst(); moved == S_OK; moved = child->MoveNext())
        rows.back().push_back(number(child.get()));
    }
    return rows;
  }

  MemoryRows::Data parentData{}, childData{};
  ComPtr<CQETable> childTable;
  ComPtr<CQERowset> parent, child;
};

// Nothing here states which values are equal. The child is first read directly from MemoryRows,
// and what that finds is what KeyedRows must find in each of its ways, for each setting of the
// case.
TEST_F(KeyedRowsTest, FindsWhatItsSourceTakesForEqual) {
  const Variant null, day = Variant::fromDate(46053), noon = Variant::fromDate(46053.5);
  // Many values are close but not equal. The number 5.0000000000000009 is a neighbour of 5.0, and
  // 0.1 * 3 differs from 0.3 in its last bit. The decimal 5.00000000000000001 and 2 to the power
  // of 60 plus 1 become 5 and 2 to the power of 60 when they pass through a double, so comparing
  // them as doubles would find wrong rows.
  const struct {
    QEValueTypeEnum type;
    std::vector<Variant> wanted, rows;
    // Texts wanted from a column of numbers, or the other way round, need a conversion: " 2",
    // "2.0" and "1.5" test how a text is read, "1" and "1.0" how a number can be written.
    QEValueTypeEnum wantedType = QEUnknownValue;  // where it is another one
  } cases[] = {
      {QEInt32sValue,
       {Variant(1), Variant(2), null, Variant(4), Variant(1)},
       {Variant(2), Variant(1), null, Variant(2)}},
      {QEStringValue,
       {Variant(u"a"), Variant(u"A"), Variant(u"b"), Variant(u"O"), Variant(u""), Variant(u"c"), Variant(u"\u00F6")},
       {Variant(u"A"), Variant(u"a"), Variant(u"B"), Variant(u"b"), Variant(u""), null, Variant(u"\u00D6")}},
      {QENumberValue,
       {Variant(5.0), Variant(0.3), Variant(1e300), Variant(-5.0)},
       {Variant(5.0), Variant(5.0000000000000009), Variant(0.1 * 3), Variant(1e300), Variant(-5.0)}},
      {QEDecimalValue,
       {decimal(5), decimal(500, 2), decimal(51, 1)},
       {decimal(50, 1), decimal(5), decimal(51, 1), decimal(500000000000000001, 17)}},
      {QEInt64sValue,
       {decimal(std::uint64_t{1} << 60), decimal((std::uint64_t{1} << 60) + 1)},
       {decimal(std::uint64_t{1} << 60), decimal((std::uint64_t{1} << 60) + 2)}},
      {QEDateValue, {day, noon, null}, {day, day, null}},
      {QEDatetimeValue, {day, noon, null}, {noon, day, noon}},
      {QETimeValue, {Variant::fromDate(0.5), noon, day}, {noon, Variant::fromDate(0.5), Variant::fromDate(0.25)}},
      {QEBooleanValue, {Variant(true), Variant(false)}, {Variant(true), Variant(false), Variant(true)}},
      {QEInt32sValue,
       {Variant(u"1"), Variant(u" 2"), Variant(u"1.5"), Variant(u"2.0"), Variant(u"two"), Variant(u""), null},
       {Variant(2), Variant(1), null, Variant(0)},
       QEStringValue},
      {QEStringValue,
       {Variant(1.0), Variant(2.5), Variant(0.0), Variant(-3.0)},
       {Variant(u"1"), Variant(u"2.50"), Variant(u"2.5"), Variant(u"1.0"), Variant(u""), Variant(u"-3")},
       QENumberValue},
      {QEDecimalValue, {Variant(0.3), Variant(2.0)}, {decimal(30, 2), decimal(2), decimal(3, 1)}, QENumberValue},
      {QEDateValue, {Variant(u"2026/01/31 00:00:00.00"), Variant(u"soon")}, {day, noon, day}, QEStringValue},
      {QEStringValue,
       {day, noon, null, Variant::fromDate(0.5)},
       {Variant(VariantToString(day)), Variant(u"soon"), Variant(VariantToString(day) + u" 00:00:00"),
        Variant(VariantToString(noon)), Variant(VariantToString(day) + u" 00:00:00 "), Variant(u"12:00:00")},
       QEDatetimeValue},
  };
  for (const auto& test : cases) {
    // Hides the method of the same name, which is why the call inside names its class. The values
    // are copied, as every way needs fresh data.
    const auto open = [&] {
      const QEValueTypeEnum wantedType = test.wantedType == QEUnknownValue ? test.type : test.wantedType;
      KeyedRowsTest::open(keys(wantedType, test.wanted), keys(test.type, test.rows));
    };
    for (const std::optional<bool> isCaseSensitive :
         {std::optional<bool>(), std::optional(true), std::optional(false)}) {
      open();
      childData.isCaseSensitive = isCaseSensitive;
      attach(std::make_unique<MemoryRows>(childData));
      const std::vector<Values> expected = found();
      // Each first key is chosen to have a row. Without this check, a source that found nothing at
      // all would agree with a KeyedRows that found nothing either.
      EXPECT_FALSE(expected[0].empty()) << "type " << test.type;
      // The last ones have no room in memory for more than a row.
      for (const KeyedRowsLimits limits : {KeyedRowsLimits{.patience = onlyLookUps},
                                           {.patience = onlyFetching},
                                           {.bytes = 1, .patience = onlyLookUps},
                                           {.bytes = 1, .patience = onlyFetching}}) {
        open();
        childData.isCaseSensitive = isCaseSensitive;
        attachKeyedRows(limits);
        EXPECT_EQ(found(), expected) << "type " << test.type << " with " << limits.bytes << " bytes, patience "
                                     << limits.patience;
        // The second walk meets what the first one kept, in memory or in a file, and must give the
        // same rows from it.
        EXPECT_EQ(found(), expected) << "again";
      }
      // Asks whether the optional holds a value, not whether it is true, so just the unset case
      // goes on to the only source.
      if (isCaseSensitive) continue;
      open();
      attachOnlySource({.bytes = 1});
      EXPECT_EQ(found(), expected) << "type " << test.type << " of the only source";
    }
  }
}

// Looked up at once, keys let rows pass that have the parts of different ones.
TEST_F(KeyedRowsTest, RowBelongsToTheKeyThatHasAllItsParts) {
  // Starts from data without rows, which has the fields for the number and the first key, and adds
  // the second key to it.
  const auto pairs = [](std::initializer_list<std::pair<const char16_t*, const char16_t*>> values) {
    MemoryRows::Data data = keys(QEStringValue, {});
    data.fields.push_back({.name = u"Second", .type = QEStringValue});
    for (const auto& [first, second] : values)
      data.rows.push_back({Variant(static_cast<std::int32_t>(data.rows.size() + 1)), Variant(first), Variant(second)});
    return data;
  };
  open(pairs({{u"q", u"q"}, {u"b", u"y"}, {u"c", u"x"}, {u"\u1E03", u"x"}, {u"D", u"d"}}),
       pairs({{u"b", u"x"}, {u"d", u"D"}, {u"C", u"x"}}));
  childData.isCaseSensitive = false;
  attachKeyedRows({.patience = onlyLookUps});
  // Row 1 is "b" and "x". It passes a look-up of all first and second parts, because "b" is wanted
  // with "y" and "x" is wanted with "c", but it belongs to neither key. Row 3 matches "c" and "x",
  // and row 2 matches "D" and "d", both without regard to case.
  EXPECT_EQ(found(), (std::vector<Values>{{}, {}, {3}, {}, {2}}));
  EXPECT_EQ(childData.walks, 3);  // one for the key that could also be that of "b" and "x"
}

// Some of which are equal for one source or the other, in one or two columns.
TEST_F(KeyedRowsTest, FindsTheRowsOfRandomKeysAsItsSourceDoes) {
  // The fixed seed gives the same keys in each run of the program, so the number of a failing run
  // is enough to find it again.
  std::mt19937 random{3};
  const auto number = [&](int last) { return std::uniform_int_distribution(0, last)(random); };
  for (int run = 0; run < 80; ++run) {
    const bool areAlike = number(3) == 0;
    const auto text = [&] {
      // Both alphabets have eight letters, which the index of 0 to 7 relies on. The first gives
      // texts that differ in little but the count of their hyphens, the second differs in case and
      // accents.
      const std::u16string_view letters = areAlike ? u"aA------" : u"aAbB\u00E4\u00C4eE";
      std::u16string text;
      for (int i = number(areAlike ? 7 : 3); i > 0; --i) text += letters[static_cast<std::size_t>(number(7))];
      // The range includes its end, so one text in 21 is a null.
      return number(20) == 0 ? Variant() : Variant(text);
    };
    const int columns = 1 + number(1);
    const auto rows = [&] {
      MemoryRows::Data data = keys(QEStringValue, {});
      if (columns > 1) data.fields.push_back({.name = u"Second", .type = QEStringValue});
      // Counts down to 0 inclusive, so there is at least one row and at most 201.
      for (int i = number(200); i >= 0; --i) {
        data.rows.push_back({Variant(static_cast<std::int32_t>(data.rows.size() + 1)), text()});
        if (columns > 1) data.rows.back().push_back(text());
      }
      return data;
    };
    const MemoryRows::Data parents = rows(), children = rows();
    const bool isCaseSensitive = number(1) == 0, comparesByLetter = number(1) == 0;
    const Restriction restriction = number(1) == 0 ? Restriction::Exact : Restriction::Rough;
    std::vector<Values> expected;
    // The -1 marks the run that reads MemoryRows directly. It must come first, because the other
    // two are compared with what it finds.
    for (const double patience : {-1.0, onlyLookUps, onlyFetching}) {
      open(parents, children);
      childData.isCaseSensitive = isCaseSensitive;
      childData.comparesTextsByLetter = comparesByLetter;
      childData.restriction = restriction;
      if (patience < 0) attach(std::make_unique<MemoryRows>(childData));
      else attachKeyedRows({.bytes = number(1) == 0 ? 1u : 1u << 20, .patience = patience});
      if (patience < 0) expected = found();
      else ASSERT_EQ(found(), expected) << "run " << run << ", patience " << patience;
    }
  }
}

// Gives the parent 2,000 keys and the child the same ones in reverse, so each key has exactly one
// row. Key 0 is in row 2000 and key 1999 in row 1, hence the expected number of count - i. The
// prefixes let the two sides differ in case or accents.
struct ManyKeys : KeyedRowsTest {
  void open(const char16_t* prefix, const char16_t* childPrefix, QEValueTypeEnum type = QEStringValue) {
    expected.clear();
    std::vector<Variant> wanted, rows;
    for (int i = 0; i < count; ++i) {
      const std::u16string number = toText(std::int64_t{i});
      wanted.emplace_back(prefix + number);
      rows.emplace_back(childPrefix + toText(std::int64_t{count - 1 - i}));
      expected.push_back({count - i});
    }
    KeyedRowsTest::open(type, std::move(wanted), std::move(rows));
    // Must follow the call above, which replaces childData and this setting with it.
    childData.isCaseSensitive = false;
  }

  static constexpr int count = 2'000;
  std::vector<Values> expected;
};

TEST_F(ManyKeys, AreLookedUpAtOnce) {
  open(u"Key ", u"key ");
  attachKeyedRows({.patience = onlyLookUps});
  EXPECT_EQ(found(), expected);
  // With 2,000 keys, 20 walks mean that a walk looks up a hundred keys on average. One query for
  // each key would go far beyond that.
  EXPECT_LE(childData.walks, 20);
}

// The kind is that of the wanted keys. Wanted texts meet a column of numbers, while wanted numbers
// and dates meet a column of texts.
TEST_F(ManyKeys, OfAnotherKindAreLookedUpAtOnceOrFound) {
  enum Wanted { texts, numbers, dates };
  for (const Wanted kind : {texts, numbers, dates}) {
    for (const double patience : {onlyLookUps, onlyFetching}) {
      open(u"", u"");
      MemoryRows::Data wanted = parentData, rows = childData;
      // Picks the side that gets the other type: the child for wanted texts, else the parent. Its
      // keys begin as plain numbers in texts, since both prefixes are empty.
      MemoryRows::Data& others = kind == texts ? rows : wanted;
      others.fields[1].type = kind == dates ? QEDateValue : QEInt32sValue;
      const auto dateOf = [](const Variant& text) { return Variant::fromDate(40'000 + VariantGetInt32(text)); };
      for (auto& row : others.rows) row[1] = kind == dates ? dateOf(row[1]) : Variant(VariantGetInt32(row[1]));
      // The condition on the kind is part of the loop, so it runs for dates alone. Every second
      // text gets a time of midnight, because the same date can be written with or without it and
      // both must be found.
      for (std::size_t i = 0; kind == dates && i < rows.rows.size(); ++i)
        rows.rows[i][1] = Variant(VariantToString(dateOf(rows.rows[i][1])) + (i % 2 ? u" 00:00:00" : u""));
      // These fields came with the copy of childData and belong to the table of the first open().
      // The next open() appends its own, which would otherwise stand behind them.
      rows.queryFields.clear();
      KeyedRowsTest::open(std::move(wanted), std::move(rows));
      childData.isCaseSensitive = false;
      attachKeyedRows({.patience = patience});
      EXPECT_EQ(found(), expected);
      EXPECT_LE(childData.walks, 20);
    }
  }
}

TEST_F(ManyKeys, AreLookedUpOneByOneWhereTheSourceTakesNoLists) {
  open(u"Key ", u"key ");
  childData.whileMoving = [&](RowSourceListener*) {
    const auto criteria = childData.parent.criteria;
    // There are no criteria when all rows are asked for. An array as their value means that
    // several keys are looked up at once, which this source refuses, so KeyedRows has to fall back
    // to single keys.
    if (criteria && VariantIsArray(ask(criteria.get(), &IQERangeInfoNode::get_Value))) throw QEException(E_FAIL);
  };
  attachKeyedRows({.patience = onlyLookUps});
  EXPECT_EQ(found(), expected);
}

TEST_F(ManyKeys, AreFoundAmongAllRowsWithoutTheSource) {
  for (const QEValueTypeEnum type : {QEStringValue, QEMemoValue}) {
    open(u"Key ", u"Key ", type);
    attachKeyedRows({.bytes = 1'000, .patience = onlyFetching});  // most rows lie in a file
    EXPECT_EQ(found(), expected);
    // Both sides write their keys alike, and one walk through all rows must be enough, even though
    // most of them don't stay in memory.
    EXPECT_EQ(childData.walks, 1);
  }
}

TEST_F(ManyKeys, AreFoundInRowsThatCameOnce) {
  open(u"Key ", u"key ");
  // Undoes what open() has set, so that the source doesn't say how it compares. The keys differ in
  // case and still have to be found, here by the rowset's own test.
  childData.isCaseSensitive.reset();
  attachOnlySource();
  EXPECT_EQ(found(), expected);
  EXPECT_EQ(childData.walks, 1);
}

// A procedure that fails may have changed something.
TEST_F(KeyedRowsTest, OnlySourceThatFailsIsNotAskedAgainForTheSameRow) {
  for (const int failing : {1, 2}) {  // at its start, or between its rows
    open(QEInt32sValue, {Variant(1), Variant(2)}, {Variant(2), Variant(1)});
    childData.whileMoving = [&](RowSourceListener*) {
      if (childData.moves == failing) throw QEException(E_FAIL);
    };
    attachOnlySource();
    parent->MoveFirst();
    // A failure at the first move goes to the caller, with no walk counted. One at the second move
    // is followed by another walk that gives the row, hence the two walks and S_OK.
    EXPECT_EQ(child->MoveFirst(), failing == 1 ? E_FAIL : S_OK);
    EXPECT_EQ(childData.walks, failing == 1 ? 0 : 2);
    EXPECT_TRUE(childData.isOpen);
    // The count of moves has passed the failing one by now, so the hook doesn't throw again and
    // both keys find their rows.
    EXPECT_EQ(found(), (std::vector<Values>{{2}, {1}}));
  }
}

// Numbers with the same hash, and times of one second.
TEST_F(KeyedRowsTest, NumbersAndTimesAreFoundWithoutTheSource) {
  // The later time is a thousandth of a second after noon, as a day has 86,400 seconds. Comparing
  // whole seconds would take both for the same.
  const Variant noon = Variant::fromDate(46053.5), later = Variant::fromDate(46053.5 + 0.001 / 86'400);
  for (const auto& [type, one, other] :
       {std::tuple(QENumberValue, Variant(1.0), Variant(4294967296.0)), {QEDatetimeValue, noon, later}}) {
    open(type, {one, other}, {other, one, other});
    childData.isCaseSensitive = true;
    attachKeyedRows({.patience = onlyFetching});
    // The values must be compared themselves, not just their hashes: the first has row 2 alone,
    // the other the rows 1 and 3.
    EXPECT_EQ(found(), (std::vector<Values>{{2}, {1, 3}}));
    EXPECT_EQ(childData.walks, 1);
  }
}

TEST_F(ManyKeys, AreFoundByLetterOnceTheSourceHasShownWhatItTakesForEqual) {
  for (const bool isCaseSensitive : {false, true}) {
    open(u"N\u00E4me ", u"N\u00E4ME ");
    childData.isCaseSensitive = isCaseSensitive;
    childData.comparesTextsByLetter = true;
    // Empties each list but keeps their count. "Näme" and "NäME" are different keys for a source
    // that heeds case, so none of the 2,000 has a row.
    if (isCaseSensitive) std::ranges::for_each(expected, &Values::clear);
    attachKeyedRows({.patience = onlyFetching});
    EXPECT_EQ(found(), expected);
    // One walk fetches all rows, and one more has to settle for all keys together how the source
    // compares. Asking for each doubtful key would take thousands.
    EXPECT_EQ(childData.walks, 2);
  }
}

// Of which some source could take many for the same one.
TEST_F(ManyKeys, AreAskedForAtOnceWhenAllRowsAreKnown) {
  open(u"N\u00E4me ", u"n\u00E4me ");
  for (std::size_t i = 0; i < parentData.rows.size(); i += 2) {
    const std::u16string vowels[] = {u"a", u"e", u"i", u"o"};
    // Replaces every second key by one without a row. The vowel changes with each of them and the
    // number with each fourth: the rows 0, 2, 4 and 6 get Name0, Neme0, Nime0 and Nome0, and row 8
    // gets Name1. The keys between them keep their "ä" and their rows.
    parentData.rows[i][1] = Variant(u"N" + vowels[i / 2 % 4] + u"me" + toText(static_cast<std::int64_t>(i / 8)));
    expected[i].clear();
  }
  attachKeyedRows({.patience = onlyFetching});
  EXPECT_EQ(found(), expected);
  EXPECT_LE(childData.walks, 20);
}

TEST_F(ManyKeys, AreAskedForByHalvesWhereOnlyPunctuationTellsThemApart) {
  open(u"a", u"A");
  // Writes the number in binary with the lowest digit first, a hyphen for 0 and a full stop for 1.
  // So 6 becomes "a-.." and 0 is the letter alone. The last sign is a full stop for every number
  // above 0, so no two numbers give the same text.
  const auto signsFor = [](char16_t letter, std::size_t number) {
    std::u16string text(1, letter);
    for (; number > 0; number /= 2) text += number % 2 == 0 ? u'-' : u'.';
    return Variant(text);
  };
  for (std::size_t i = 0; i < count; ++i) {
    parentData.rows[i][1] = signsFor(u'a', i);
    // Keeps the reversed order of open(), so the expected numbers stay valid.
    childData.rows[i][1] = signsFor(u'A', count - 1 - i);
  }
  attachKeyedRows({.patience = onlyFetching});
  EXPECT_EQ(found(), expected);
  // Halving 2,000 keys leads to single ones after eleven steps, so the bound leaves room for
  // halving them together but not for asking for each one.
  EXPECT_LE(childData.walks, 30);
}

TEST_F(KeyedRowsTest, AllRowsAreTakenOnlyWhenNoneCanBeMissing) {
  open(QEInt32sValue, {Variant(1)}, {Variant(1), Variant(2)});
  MemoryRows source(childData);
  // Column 1 is the key, and the value is held by its address, so parentData must stay unchanged
  // while the key is used.
  const KeyValue key[] = {{1, &parentData.rows[0][1]}};
  KeyColumns columns;
  ASSERT_TRUE(columns.accept(key, source));
  FetchedRows rows(session->sessionLink(), source, false, columns, 1 << 20);
  const auto whenFetched = [&](std::uint32_t maximum, bool goesOn) {
    // Each try starts from nothing. The function passed along is asked whether to go on, and a
    // false stops the fetching early.
    rows.forget();
    rows.fetch(maximum, [&] { return goesOn; });
    EXPECT_EQ(childData.parent.maximumRows, maximum);
    return rows.isComplete();
  };
  // The child has two rows. A maximum of 0 is no limit, so all of them come. Two rows under a
  // maximum of 2 prove nothing, as a third could have been cut off. Under a maximum of 3 fewer
  // came than were allowed, so none can be missing.
  EXPECT_TRUE(whenFetched(0, true));
  EXPECT_FALSE(whenFetched(0, false));
  EXPECT_FALSE(whenFetched(2, true));
  EXPECT_TRUE(whenFetched(3, true));
}

// As some do with texts that their column can't hold.
TEST_F(KeyedRowsTest, ValueThatTheSourceDoesNotCompareHasNoRows) {
  for (const char16_t* refused : {u"?", u"b?"}) {  // some source may take the latter for "b"
    for (const double patience : {onlyLookUps, onlyFetching}) {
      open(QEStringValue, {Variant(u"a"), Variant(refused), Variant(u"b")}, {Variant(u"b"), Variant(u"a")});
      childData.isCaseSensitive = true;
      childData.whileMoving = [&](RowSourceListener*) {
        const auto criteria = childData.parent.criteria;
        if (!criteria) return;
        const Variant value = ask(criteria.get(), &IQERangeInfoNode::get_Value);
        // The array must be tested first, since a list has no text in bstrVal. Lists fail as well,
        // so each key ends up being asked for on its own.
        if (VariantIsArray(value) || view(value.bstrVal) == refused) throw QEException(E_FAIL);
      };
      attachKeyedRows({.patience = patience});
      EXPECT_EQ(found(), (std::vector<Values>{{2}, {}, {1}}));
      parent->MoveFirst();
      parent->MoveNext();
      // The refused value counts as one without rows, so the caller sees an empty rowset and not
      // the error of the source.
      EXPECT_EQ(child->MoveFirst(), QE_E_ROWSET_EMPTY);
    }
  }
}

// Here the refused value is in the child's second row. The rows fetched without criteria show it,
// so reporting no rows would hide one. The error must reach the caller instead.
TEST_F(KeyedRowsTest, ValueThatFailsThoughItIsThereIsNotMissing) {
  open(QEStringValue, {Variant(u"b?")}, {Variant(u"b"), Variant(u"b?")});
  childData.isCaseSensitive = true;
  childData.whileMoving = [&](RowSourceListener*) {
    const auto criteria = childData.parent.criteria;
    if (criteria && view(ask(criteria.get(), &IQERangeInfoNode::get_Value).bstrVal) == u"b?") throw QEException(E_FAIL);
  };
  attachKeyedRows({.patience = onlyFetching});
  parent->MoveFirst();
  EXPECT_EQ(child->MoveFirst(), E_FAIL);
}

// Which spoils the lists that it is in.
TEST_F(ManyKeys, AreAskedForAtOnceAfterOneThatTheSourceDoesNotCompare) {
  open(u"Key ", u"key ");
  constexpr std::size_t refused = 100;
  parentData.rows[refused][1] = Variant(u"?");
  expected[refused].clear();
  bool wasRefused = false;
  childData.whileMoving = [&](RowSourceListener*) {
    const auto criteria = childData.parent.criteria;
    if (!criteria) return;
    const Variant value = ask(criteria.get(), &IQERangeInfoNode::get_Value);
    const bool isRefused = !VariantIsArray(value) && view(value.bstrVal) == u"?";
    wasRefused = wasRefused || isRefused;
    // Every list fails until the refused key has been asked for alone, as if it spoiled the lists
    // up to then. After that lists work again.
    if (isRefused || (VariantIsArray(value) && !wasRefused)) throw QEException(E_FAIL);
  };
  attachKeyedRows({.patience = onlyLookUps});
  EXPECT_EQ(found(), expected);
  // Much less than one walk for each of the 2,000 keys. The bound allows for about a hundred
  // single ones up to the refused key, but the 1,899 after it must go in lists again.
  EXPECT_LE(childData.walks, 120);
}

TEST_F(KeyedRowsTest, FailureWhileAllIsFetchedLeavesTheLookUps) {
  open(QEInt32sValue, {Variant(1), Variant(2)}, {Variant(1), Variant(2)});
  childData.isCaseSensitive = true;
  childData.whileMoving = [&](RowSourceListener*) {
    // Breaks off the fetching of all rows once, after the first. The rows fetched until then are
    // incomplete, so both keys must be found by look-ups, in spite of the endless patience.
    if (childData.moves == 2) throw QEException(E_FAIL);
  };
  attachKeyedRows({.patience = onlyFetching});
  EXPECT_EQ(found(), (std::vector<Values>{{1}, {2}}));
}

// The row of the first key is kept in memory, until the many rows of the second one are to go to a file with it.
TEST_F(KeyedRowsTest, RowsAreRightWhenTheTemporaryFolderIsFull) {
  const Variant first(1), second(2);
  std::vector<Variant> rows(101, second);
  rows[0] = first;
  Values many(100);
  // The rows 2 to 101 belong to the second key, row 1 to the first.
  std::iota(many.begin(), many.end(), 2);
  open(QEInt32sValue, {first, second, first, second, first}, std::move(rows));
  childData.isCaseSensitive = true;
  attachKeyedRows({.bytes = 4'000, .patience = onlyLookUps});
  const auto foundWithoutRoom = [&] {
    // Lasts until found() has returned its rows, so every attempt to write a file falls within it.
    // The keys alternate, so both are needed again after the first such attempt.
    const NoRoom noRoom;
    return found();
  };
  EXPECT_EQ(foundWithoutRoom(), (std::vector<Values>{{1}, many, {1}, many, {1}}));
}

// The fixture is made by hand: its session must be the first of the process, which loads the logger.
TEST(KeyedRows, LogsWhyItGivesUpAWay) {
  struct Join final : ManyKeys {
    // The base class leaves this method pure virtual, and without it Join couldn't be created
    // outside the macros of the test library.
    void TestBody() override {}

    std::u16string firstLogLine(LoggerScript& logger, KeyedRowsLimits limits, bool listsFail) {
      open(u"Key ", u"key ");
      // The parent reads its data by reference, so it can still be cut to 50 keys here. The
      // expected rows are cut with it, while the child keeps its 2,000.
      parentData.rows.resize(50);
      expected.resize(50);
      childData.whileMoving = [&](RowSourceListener*) {
        const auto criteria = childData.parent.criteria;
        if (listsFail && criteria && VariantIsArray(ask(criteria.get(), &IQERangeInfoNode::get_Value)))
          throw QEException(RaiseErrorObject(session->sessionLink().lock(), E_FAIL, u"Too many values."));
      };
      attachKeyedRows(limits);
      // Drops what opening and attaching may have logged, so just the lines of the walk are
      // searched.
      logger.lines.clear();
      // Giving up a way must not change the result, so the rows are checked along with the log.
      EXPECT_EQ(found(), expected);
      const auto line =
          std::ranges::find_if(logger.lines, [](const auto& text) { return text.starts_with(u"A join"); });
      return line == logger.lines.end() ? u"" : *line;
    }
  };
  inFreshProcess([] {
    // The logger has to be there before Join creates its session.
    LoggerScript& logger = installLogger();
    logger.level = 1;
    Join join;
    // With room for all rows nothing is given up, and there must be no such line.
    EXPECT_EQ(join.firstLogLine(logger, {.patience = onlyFetching}, false), u"");
    // The line carries the cause as the source raised it: 0x80004005 is E_FAIL, followed by the
    // text given to RaiseErrorObject.
    EXPECT_EQ(join.firstLogLine(logger, {.patience = onlyLookUps}, true),
              u"A join can't look up so many keys at once. It asks for fewer. The cause: 0x80004005 Too many values.");

    setenv("TMPDIR", "/proc", 1);  // where no file can be made
    // The wanted rows have room in memory, all rows haven't.
    const std::u16string line = join.firstLogLine(logger, {.bytes = 20'000, .patience = onlyFetching}, false);
    // Just the beginning and the folder are compared, as the rest of the text depends on the
    // system's own message.
    EXPECT_TRUE(line.starts_with(u"A join can't fetch all rows")) << toUtf8(line);
    EXPECT_NE(line.find(u"/proc"), line.npos) << toUtf8(line);
  });
}

}  // namespace
}  // namespace tv
