/*
 * Turns a tree of range nodes and a tree of link nodes into SQL condition texts, with one public
 * method for each. The writer holds references to the dialect and the expression writer, so both
 * must outlive it.
 */
#pragma once

#include "odbc/sql/comparison_writer.h"

namespace tv::odbc {

// Criteria and links. A condition that always holds is an empty text.
class ConditionWriter {
 public:
  // The comparison writer gets the same expression writer, so aliases and recorded values have one
  // owner for both.
  ConditionWriter(const Dialect& dialect, ExpressionWriter& expressions, bool forDisplay)
      : dialect_(dialect),
        forDisplay_(forDisplay),
        expressions_(expressions),
        comparisons_(dialect, expressions, forDisplay) {}

  std::u16string criteria(const DbRangeInfoNode& node);
  std::u16string links(const DbLinkTreeNode& node);

 private:
  // The list comes by a reference that can be changed, so a caller can't count on finding it as
  // before.
  std::vector<std::u16string> takeEqualities(std::vector<const DbRangeInfoNode*>& nodes, bool isOr);
  std::u16string condition(const DbRangeCondition& condition);
  std::u16string test(const FieldTest& test, const DbValue& value);
  std::u16string testList(const FieldTest& test, const DbValueList& list);
  std::u16string testRange(const FieldTest& test, const DbRangeValue& range);
  std::u16string patternOperand(const FieldTest& test) const;
  std::u16string testPattern(const FieldTest& test, const DbValue& value);
  std::u16string link(const DbLinkTreeNode& node);
  std::u16string linkOperand(const DbLinkTreeNode* node);

  const Dialect& dialect_;
  const bool forDisplay_;
  ExpressionWriter& expressions_;
  ComparisonWriter comparisons_;
};

}  // namespace tv::odbc
