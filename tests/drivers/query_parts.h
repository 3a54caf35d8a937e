/*
 * Gives tests short words for the records of a driver query. The enums hold the numbers that go
 * into those records unchanged, the free functions build single nodes, and QueryDefinition gathers
 * them and owns the result. A test adds its tables first, makes fields from the pointers it gets,
 * then selects, sorts and filters, and passes the address of the definition to the driver.
 */
#pragma once

#include <tvqe/driver_query.h>

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "driverkit/join_tree.h"
#include "driverkit/records.h"

// Query definitions in a few words.
namespace tv {

enum Join : std::uint32_t { inner = 1, left = 2, right = 4, full = 8, cross = 32 };
// andAll and orAny join other links, while equalTo and its like compare two operands.
enum Link : std::uint32_t {
  andAll = 1,
  orAny = 2,
  equalTo = 4,
  notEqualTo = 8,
  lessThan = 16,
  plus = 256,
  unknown = 4096
};
// Counted from 1, each test followed by its negation: equal is 1, notEqual 2, and so on to notNull
// with 12. The numbers go into the conditions as they are, so a name put in between would shift
// those after it.
enum Is : std::uint32_t {
  equal = 1,
  notEqual,
  less,
  notLess,
  greater,
  notGreater,
  like,
  notLike,
  startsWith,
  notStartsWith,
  null,
  notNull,
};
// Counted from 0, so none is the value of a field that isn't summarized.
enum Summary : std::uint32_t { none, sum, average, maximum, minimum, count, distinctCount, deviation };

Owned<DbValue> number(std::int32_t number);
Owned<DbValue> text(std::u16string_view text);
// A date as the engine gives it, with a time.
Owned<DbValue> date(std::int32_t year, std::int32_t month, std::int32_t day, std::int32_t seconds = 0);
Owned<DbValue> list(std::vector<Owned<DbValue>> items);
Owned<DbValue> range(const Owned<DbValue>& start, bool startInclusive, const Owned<DbValue>& end, bool endInclusive);
Owned<DbValue> valueOf(const Owned<DbFieldInfo>& field);

Owned<DbFieldInfo> field(DbTableInfo* table, std::u16string_view name, std::uint32_t type = QEInt32sValue,
                         Summary summary = none);
Owned<DbFieldInfo> expression(std::u16string_view name, std::u16string_view text);

using Criteria = Owned<DbRangeInfoNode>;
// Without a value, the condition gets a fresh record and not a null pointer.
Criteria criterion(const Owned<DbFieldInfo>& field, Is test, Owned<DbValue> value = {});
Criteria combine(DbRangeNodeType type, std::vector<Criteria> children);

LinkTree operand(Owned<DbValue> value);
LinkTree link(Link type, LinkTree from, LinkTree to);
JoinTree leaf(DbTableInfo* table);
JoinTree join(Join type, JoinTree first, JoinTree second, LinkTree links = nullptr);

// Fields, sorts, groups, top groups and parameters add up in the order of the calls; join, where
// and having hold one tree each.
class QueryDefinition {
 public:
  // Without an alias, the table goes by its name.
  DbTableInfo* addTable(std::u16string_view name, std::u16string_view alias = {});
  void select(const Owned<DbFieldInfo>& field);
  void sortBy(const Owned<DbFieldInfo>& field, bool ascending = true);
  void groupBy(const Owned<DbFieldInfo>& field);
  void keepTop(const Owned<DbFieldInfo>& group, const Owned<DbFieldInfo>& summary, std::int32_t number,
               bool fromTop = true, bool withTies = false);
  void addParameter(std::u16string_view name, std::uint32_t direction, Owned<DbValue> value);
  void join(JoinTree tree) { definition_->joinTree = tree.release(); }
  void where(Criteria criteria) { definition_->recordSelection = criteria.release(); }
  void having(Criteria criteria) { definition_->groupSelection = criteria.release(); }
  void distinct() { definition_->selectDistinct = 1; }

  // Read access for the driver, which takes the address of the definition as &*query.
  const DbQueryDefinition& operator*() const { return *definition_; }
  const DbQueryDefinition* operator->() const { return definition_.get(); }

 private:
  Owned<DbQueryDefinition> definition_;
};

}  // namespace tv
