#pragma once

#include <tvplatform/values.h>
#include <tvqe/criteria.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <variant>

#include "core/errors.h"

namespace tv {

// Where a field has its value: in a column of the rows, or the value of a parameter.
using FieldSource = std::variant<std::size_t, Variant>;
using FieldResolver = std::function<FieldSource(IQEField*)>;  // throws for a field that the rows don't have

// The row to be tested. A column is only asked for when its value matters.
class RowValues {
 public:
  // Stays as it is until the test ends.
  virtual const VARIANT& value(std::size_t column) = 0;

 protected:
  ~RowValues() = default;
};

// Criteria made ready to be tested against many rows: hosts' objects are asked here once, not for each row.
//
// Later changes of the nodes don't reach what was compiled. So a rowset compiles whenever it gets criteria, which
// for a child is when its parent's row changes, and, for criteria that hosts can reach, with each move to its first
// or last row. All rows of one walk then meet the same conditions.
class CompiledCriteria {
 public:
  // Null criteria let every row pass. Throws QEException and ResultError, also for a node that states nothing.
  CompiledCriteria(IQERangeInfoNode* criteria, const FieldResolver& resolve, bool isCaseSensitive);
  CompiledCriteria(CompiledCriteria&&) noexcept;
  CompiledCriteria& operator=(CompiledCriteria&&) noexcept;
  ~CompiledCriteria();

  // A null value passes only a test for null. Beside a field without a value neither a condition holds nor its
  // negation. Throws ResultError when a value can't be tested, such as a number
  // against a pattern. One thread at a time.
  bool matches(RowValues& row);

 private:
  struct Node;
  struct Test;
  class Compiler;

  std::unique_ptr<Node> root_;
  std::u16string keys_[2];  // of the texts that are being compared
  bool isCaseSensitive_;
};

}  // namespace tv
