#pragma once

#include <memory>

#include "rowset/joining/fetched_rows.h"
#include "rowset/joining/join_pace.h"
#include "rowset/joining/key_columns.h"
#include "rowset/joining/key_look_ups.h"
#include "rowset/surface/row_source.h"

namespace tv {

struct KeyedRowsLimits {
  std::size_t bytes = std::size_t{128} << 20;  // in memory; what is more lies in temporary files
  double patience = 1;                         // see JoinPace
};

// The rows of a child rowset, found by the key in each row of its parent. There are two ways to them: asking the source
// for the keys of many rows at once (KeyLookUps), and fetching all rows (FetchedRows). JoinPace chooses between the
// two. Either way, two keys are equal only when the source says so.
//
// This is for rowsets that hosts don't reach: it goes forward only, and doesn't tell of an opening for each look-up.
class KeyedRows final : public RowSource {
 public:
  // Both sources have the same rows: the first is asked for keys, the second for all rows. A procedure or a command,
  // which tests no keys, is the only source, and runs once.
  KeyedRows(SessionLink session, std::unique_ptr<RowSource> source, std::unique_ptr<RowSource> allRows = nullptr,
            KeyedRowsLimits limits = {});

  void listen(RowSourceListener& listener) override { source_->listen(listener); }
  QERowsetStateEnum state() override { return source_->state(); }
  void close() override;
  bool cancel() override;

  ColumnFields columnFields() override { return source_->columnFields(); }
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override { return source_->usesClientBuffer(column); }

  bool findsRowsByKey() const override { return !usesBuffers_; }
  RowsByKey findRows(std::span<const KeyValue> key, const NextKeys& next) override;
  Restriction restrictTo(const ParentLink& link) override { return source_->restrictTo(link); }
  void forgetRows() override;
  void invalidate() override;
  Landing move(RowMove move) override;
  bool isOnLastRow() const override { return foundIn_ && position_ + 1 == found_.size(); }
  RowConditions conditions() override { return source_->conditions(); }
  void read(std::size_t column, Variant& value) override;
  const Variant* keptValue(std::size_t column) override;
  RowsAhead readAhead(std::span<const std::size_t> columns, std::size_t maximum, std::chrono::duration<double> time,
                      std::vector<Variant>& values) override;
  // Tables have none, and their first source may never have opened.
  ComPtr<IQEParameterValues> parameterOutputValues() override {
    return allRows_ ? nullptr : source_->parameterOutputValues();
  }

 private:
  RowsByKey findWanted();
  bool fetchAll();

  const std::unique_ptr<RowSource> source_, allRows_;
  KeyColumns columns_;
  JoinPace pace_;
  FetchedRows fetched_;
  KeyLookUps lookUps_;
  bool usesBuffers_ = false;

  // What the parent wants, and will want next.
  WantedKey wanted_;
  NextKeys next_;

  // The rows that were found for it.
  StoredRows* foundIn_ = nullptr;  // null: none were, and moves go to the source
  KeyIndex::Places found_;
  std::size_t position_ = 0;
  std::vector<Variant> row_;
};

}  // namespace tv
