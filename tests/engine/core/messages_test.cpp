/*
 * Tests the lookup of message texts by id. Placeholders such as %1 come back unfilled, and asking
 * for fr-CA still gives the English text.
 */
#include "core/messages.h"

#include <gtest/gtest.h>

namespace tv {
namespace {

TEST(Messages, GivesTheTextOfAnId) {
  EXPECT_EQ(loadMessage(100), u"queryengine");
  EXPECT_EQ(loadMessage(message::alreadyInCollection),
            u"This object or one with the name '%1' already exists in the collection.");
  EXPECT_EQ(loadMessage(message::rowsetIsClosed, u"fr-CA"), u"This operation is not valid for a closed rowset.");
  EXPECT_EQ(loadMessage(1021),
            u"Failed to create COM object \"MetaDataService\". Please make sure Semlar Views are properly installed.");
  EXPECT_EQ(loadMessage(1023), u"Failed to process Semlar View");
}

TEST(Messages, GivesNothingForAnIdWithoutText) {
  // Gaps between ids and ids beyond either end give an empty text rather than a failure.
  for (const std::uint32_t id : {0u, 99u, 247u, 999u, 1024u}) EXPECT_EQ(loadMessage(id), u"") << id;
}

}  // namespace
}  // namespace tv
