#pragma once

#include <chrono>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "rowset/row_source.h"

namespace tv {

// How many rows may be kept, and when fetching them is tried.
struct KeyedRowsLimits {
  std::size_t bytes = std::size_t{128} << 20;
  std::uint32_t lookUps = 3;      // before the first attempt
  std::uint32_t rows = 1u << 17;  // that the first attempt reads at most; each further one four times as many
};

// The rows of a child rowset, some of which are looked up for each row of its parent. After a few look-ups all of
// them are fetched, and found by their key from then on. When there are too many, the look-ups go on.
//
// Two values are equal when the source says so, and the rowset itself, which tests the rows that it gets. What isn't
// even equal for the rowset is told apart here; rows with exactly the value that is looked up are taken. For
// everything between, the source is asked, once for each value.
//
// This is for sources that give the same rows whenever they are asked, in rowsets that hosts don't reach: it goes
// forward only, and doesn't tell of an opening for each look-up.
class KeyedRows final : public RowSource {
 public:
  explicit KeyedRows(std::unique_ptr<RowSource> source, KeyedRowsLimits limits = {});

  void listen(RowSourceListener& listener) override { source_->listen(listener); }
  QERowsetStateEnum state() override { return source_->state(); }
  void close() override;
  bool cancel() override { return source_->cancel(); }

  ColumnFields columnFields() override { return source_->columnFields(); }
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override { return source_->usesClientBuffer(column); }

  bool findsRowsByKey() const override { return !usesBuffers_; }
  bool findRows(std::span<const KeyValue> key, std::size_t more) override;
  bool restrictTo(const ParentLink& link) override;
  void forgetRows() override;
  void invalidate() override;
  Landing move(RowMove move) override;
  bool isOnLastRow() const override { return isFound_ && row_ != none && sameKey(next_[row_]) == none; }
  RowConditions conditions() override { return source_->conditions(); }
  void read(std::size_t column, Variant& value) override;
  const Variant* keptValue(std::size_t column) override;
  ComPtr<IQEParameterValues> parameterOutputValues() override { return source_->parameterOutputValues(); }

 private:
  using RowNumber = std::uint32_t;
  static constexpr RowNumber none = std::numeric_limits<RowNumber>::max();
  static constexpr RowNumber withoutKey = none - 1;  // in place of the next row, until the lists are made

  struct KeyColumn {
    std::size_t column;
    QEValueTypeEnum type;
  };

  bool knowsKey(std::span<const KeyValue> key);
  bool fetchAll();
  bool append(std::size_t maximum, bool withKeys);
  void truncate(RowNumber count);
  bool addKeys();
  void buildIndex();
  std::optional<std::uint64_t> hashOf(RowNumber row);
  std::optional<std::uint64_t> hashOf(std::span<const KeyValue> key);
  bool hasKey(RowNumber row, std::span<const KeyValue> key) const;
  RowNumber sameKey(RowNumber row) const;
  // Keys may differ in their upper bits only.
  RowNumber& listOf(std::uint64_t hash) {
    return lists_[(hash ^ (hash >> 8) ^ (hash >> 20) ^ (hash >> 40)) & (lists_.size() - 1)];
  }
  void keepAnswer();
  bool isFull() const { return values_.size() * sizeof(Variant) + contentBytes_ > limits_.bytes; }

  const Variant& value(RowNumber row, std::size_t column) const { return values_[row * columns_.size() + column]; }
  RowNumber rowCount() const { return static_cast<RowNumber>(next_.size()); }

  const std::unique_ptr<RowSource> source_;
  const KeyedRowsLimits limits_;
  bool usesBuffers_ = false;
  std::vector<std::size_t> columns_;  // all of them
  std::vector<VARTYPE> types_;        // of their values as hosts get them
  std::vector<KeyColumn> keyColumns_;
  bool isKeySupported_ = true;

  // Another attempt reads four times as many rows: it is worth it once the look-ups took as long as that may take.
  using Duration = std::chrono::steady_clock::duration;
  bool isWorthFetching(std::size_t more) const {
    return lookUps_ + more > limits_.lookUps && lookUpTime_ >= 4 * attemptTime_;
  }

  std::uint32_t lookUps_ = 0;
  std::uint32_t rowsOfAttempt_;
  Duration lookUpTime_{};
  Duration attemptTime_{};

  // The fetched rows, in lists of those whose hashes have much in common.
  bool isComplete_ = false;
  std::vector<Variant> values_;   // row after row
  std::size_t contentBytes_ = 0;  // of texts and answers
  std::vector<std::uint64_t> hashes_;
  std::vector<RowNumber> next_;
  std::vector<RowNumber> lists_;
  std::u16string textKey_;

  // What the source said of values that only it can compare. These rows stand behind the others, in further lists.
  std::unordered_map<std::u16string, RowNumber> answers_;
  bool sourceTests_ = false;
  std::u16string asked_;  // whose answer is to be kept; empty for none

  // The rows that were found, unless it is the source itself that gives them.
  bool isFound_ = false;
  std::uint64_t hash_ = 0;
  RowNumber start_ = none;
  RowNumber row_ = none;
};

}  // namespace tv
