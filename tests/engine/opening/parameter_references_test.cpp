/*
 * Checks where findParameterReferences() sees the one reference of each command to stand, for a
 * source that takes backslashes as escapes.
 */
#include "opening/parameter_references.h"

#include <gtest/gtest.h>

namespace tv {
namespace {

using Place = ParameterReference::Place;

TEST(ParameterReferences, StandWhereASourceWithBackslashEscapesSeesThem) {
  // In the first command the escaped quote doesn't end the string, so {?p} is in code. In the
  // second the backslash is itself escaped, so the quote after it does end it.
  const struct {
    const char16_t* command;
    Place place;
    bool isPlainText = false;
  } cases[] = {
      {u"'it\\'s' {?p}", Place::Code},
      {u"'\\\\' {?p}", Place::Code},
      {u"'\\\\{?p}'", Place::Quoted, true},
      {u"'\\{?p}'", Place::Unclear},
      {u"\"\\\"{?p}\"", Place::Unclear},
      {u"`\\`{?p}", Place::Unclear},
      {u"# don't\n'{?p}'", Place::Quoted, true},
      {u"1--'{?p}'", Place::Quoted, true},
      {u"-- '{?p}'", Place::Aside},
      {u"/*! ' */ {?p}", Place::Unclear},
  };
  for (const auto& [command, place, isPlainText] : cases) {
    const auto references = findParameterReferences(command, true);
    ASSERT_EQ(references.size(), 1u);
    EXPECT_EQ(references[0].name(), u"p");
    EXPECT_EQ(references[0].place, place) << testing::PrintToString(std::u16string(command));
    EXPECT_EQ(references[0].isPlainText, isPlainText);
  }
}

}  // namespace
}  // namespace tv
