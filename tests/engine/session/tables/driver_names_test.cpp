/*
 * Checks how driver records without a name, or with one already used, get names. The functions
 * change the records in place, and generated names follow from a record's position in the list.
 */
#include "session/tables/driver_names.h"

#include <gtest/gtest.h>

namespace tv {
namespace {

template <class Record>
std::vector<Owned<Record>> records(const std::vector<std::u16string>& names) {
  std::vector<Owned<Record>> list(names.size());
  for (std::size_t i = 0; i < names.size(); ++i) setText(list[i]->name, names[i]);
  return list;
}
template <class Record>
std::vector<std::u16string> names(const std::vector<Owned<Record>>& records) {
  std::vector<std::u16string> names;
  for (const auto& record : records) names.emplace_back(textOf(record->name));
  return names;
}

using Names = std::vector<std::u16string>;

TEST(DriverNames, NamelessAndRepeatedFieldsGetNamesOfTheirOwn) {
  // Positions 0 and 2 become Expr1000 and Expr1002, so the number is 1000 plus the position. The
  // later two A get (1) and (2), while a stays because case counts.
  auto fields = records<DbFieldInfo>({u"", u"A", u"", u"A", u"A", u"a"});
  NameUnnamedDriverFields(fields);
  MakeDriverFieldNamesUnique(fields);
  EXPECT_EQ(names(fields), (Names{u"Expr1000", u"A", u"Expr1002", u"A(1)", u"A(2)", u"a"}));
}

TEST(DriverNames, NewNameTakesPartInWhatFollows) {
  // The second A becomes A(1), which then clashes with the third name and turns that into A(1)(1).
  auto fields = records<DbFieldInfo>({u"A", u"A", u"A(1)"});
  MakeDriverFieldNamesUnique(fields);
  EXPECT_EQ(names(fields), (Names{u"A", u"A(1)", u"A(1)(1)"}));
}

TEST(DriverNames, NineAreRenamedAtATime) {
  // Positions 1 to 9 become A(1) to A(9), and position 10 keeps A. Callers can still meet a
  // repeated name in long lists.
  auto fields = records<DbFieldInfo>(Names(11, u"A"));
  MakeDriverFieldNamesUnique(fields);
  EXPECT_EQ(names(fields)[9], u"A(9)");
  EXPECT_EQ(names(fields)[10], u"A");
}

TEST(DriverNames, ParametersAreNumberedFromOne) {
  // Named parameters count too: the third one is Param3, not Param2.
  auto parameters = records<DbParameterInfo>({u"", u"Year", u""});
  NameUnnamedDriverParameters(parameters);
  EXPECT_EQ(names(parameters), (Names{u"Param1", u"Year", u"Param3"}));
}

}  // namespace
}  // namespace tv
