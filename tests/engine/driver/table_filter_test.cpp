/*
 * Checks which tables pass a set of fetch options, judged by type, name pattern and owner pattern,
 * both patterns ignoring case.
 */
#include "driver/table_filter.h"

#include <gtest/gtest.h>

namespace tv {
namespace {

TEST(TableFilter, LooksAtTypeNameAndOwner) {
  char16_t tables[] = u"ord%";
  char16_t owners[] = u"db_";
  DbFetchTableOptions options;
  // Types count from 1, so index 1 switches off type 2, while 0 and 7 lie outside the range.
  options.includeType[1] = 0;
  options.tableNamePattern = tables;
  options.ownerNamePattern = owners;

  EXPECT_TRUE(TableMatchesFetchOptions(&options, 1, u"Orders", u"DBO"));
  EXPECT_TRUE(TableMatchesFetchOptions(&options, 6, u"Orders", nullptr));
  EXPECT_FALSE(TableMatchesFetchOptions(&options, 1, u"Customers", u"dbo"));
  EXPECT_FALSE(TableMatchesFetchOptions(&options, 1, u"Orders", u"admin"));
  for (const std::uint32_t type : {0u, 2u, 7u})
    EXPECT_FALSE(TableMatchesFetchOptions(&options, type, u"Orders", u"dbo"));
  // A missing name fails the pattern, whereas the missing owner above passes.
  EXPECT_FALSE(TableMatchesFetchOptions(&options, 1, nullptr, u"dbo"));
  EXPECT_TRUE(TableMatchesFetchOptions(nullptr, 7, u"Orders", nullptr));
}

}  // namespace
}  // namespace tv
