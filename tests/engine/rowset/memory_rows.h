/*
 * Serves a rowset from rows in memory and counts what is asked of it, so that a test can check the
 * number of calls as well as the values. The settings and the counters stand in one struct that
 * belongs to the test: the rows only refer to it, so it must outlive them, and what the test
 * changes there is seen by later calls. A move sets the position, from which reads, bookmarks and
 * reading ahead start. While rows are pending, a move only begins the opening, and the questions
 * for the state bring it to its end.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

#include "core/errors.h"
#include "rowset/surface/cqe_rowset.h"

namespace tv {

// Rows that a test gives, and what the rowset did with them.
class MemoryRows final : public RowSource, private RowValues {
 public:
  struct Data {
    std::vector<FieldDescription> fields;
    std::vector<std::vector<Variant>> rows;
    std::vector<ComPtr<IQEField>> queryFields{};  // in place of the others
    bool canScroll = true;
    RowConditions conditions{};
    std::optional<bool> isCaseSensitive{};         // how it tests links itself, if it does
    Restriction restriction = Restriction::Exact;  // while it does
    bool comparesTextsByLetter = false;
    int pendingStates = 0;                                  // so many questions are answered by Opening
    std::optional<QEException> openFailure{};               // after them
    std::function<void(RowSourceListener*)> whileMoving{};  // as a driver that lets the host go on

    int reads = 0;  // of values
    int moves = 0;
    int walks = 0;  // from the first row on
    ParentLink parent{};
    std::vector<ComPtr<CQEClientBindingInfo>> buffers{};
    bool isOpen = true;
  };

  explicit MemoryRows(Data& data) : data_(data) {}

  void listen(RowSourceListener& listener) override { listener_ = &listener; }

  QERowsetStateEnum state() override {
    if (!isOpening_) return data_.isOpen ? QERowsetOpen : QERowsetClosed;
    // With pendingStates at 2, two questions are answered by Opening, and the third gets Open or
    // the failure.
    if (data_.pendingStates-- > 0) return QERowsetOpening;
    // Reset before the throw, so that the failure is told once and later questions are answered
    // from isOpen.
    isOpening_ = false;
    if (data_.openFailure) throw *data_.openFailure;
    data_.isOpen = true;
    return QERowsetOpen;
  }
  void close() override { data_.isOpen = false; }

  ColumnFields columnFields() override {
    return data_.queryFields.empty() ? ColumnFields(data_.fields) : data_.queryFields;
  }
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override {
    data_.buffers = std::move(buffers);
  }

  bool canScroll() const override { return data_.canScroll; }
  bool comparesTextsByLetter() override { return data_.comparesTextsByLetter; }
  Restriction restrictTo(const ParentLink& parent) override {
    data_.parent = parent;
    test_.reset();
    if (!data_.isCaseSensitive || !parent.criteria) return Restriction::None;
    const auto resolve = [&](IQEField* field) -> FieldSource {
      return static_cast<std::size_t>(std::ranges::find(data_.queryFields, ComPtr<IQEField>(field)) -
                                      data_.queryFields.begin());
    };
    test_.emplace(parent.criteria.get(), resolve, *data_.isCaseSensitive);
    return data_.restriction;
  }
  RowConditions conditions() override { return data_.conditions; }

  Landing move(RowMove move) override {
    ++data_.moves;
    if (data_.whileMoving) data_.whileMoving(listener_);
    // Leaves before the position changes, so the same move has to be made again once the rows are
    // open.
    if (data_.pendingStates > 0) {
      isOpening_ = true;
      return Landing::Pending;
    }
    data_.walks += move == RowMove::First;
    // The position runs from 0, before the first row, to last() + 1, behind the last one. First
    // starts at 0 and steps to 1; Last starts behind the end and steps back. Without rows they end
    // at 1 and 0, and neither counts as a row.
    if (move == RowMove::First) position_ = 0;
    else if (move == RowMove::Last) position_ = last() + 1;
    if (move == RowMove::First || move == RowMove::Next) position_ = std::min(position_ + 1, last() + 1);
    else position_ = std::max(position_ - 1, 0);
    while (test_ && position_ > 0 && position_ <= last() && !test_->matches(*this)) ++position_;  // forward only
    return position_ > 0 && position_ <= last() ? Landing::Row : Landing::NoRow;
  }
  void read(std::size_t column, Variant& value) override {
    ++data_.reads;
    // Without a current row the index is out of range, and at() throws.
    value = data_.rows.at(position_ - 1).at(column);
  }

  RowsAhead readAhead(std::span<const std::size_t> columns, std::size_t maximum, std::chrono::duration<double>,
                      std::vector<Variant>& values) override {
    // Of 5 rows with the position at 2, at most 3 are left. As positions count from 1,
    // rows[position_] is already the next row. The position itself stays.
    const std::size_t count = std::min(maximum, static_cast<std::size_t>(last() - std::min(position_, last())));
    for (std::size_t i = 0; i < count; ++i)
      for (const std::size_t column : columns) values.push_back(data_.rows[position_ + i][column]);
    return {count};
  }

  std::int32_t bookmark() override { return position_; }
  Landing moveToBookmark(std::int32_t bookmark) override {
    if (bookmark < 1 || bookmark > last()) throw QEException(E_INVALIDARG);
    // The exchange returns the old position, which tells a real move from one to the same row.
    return std::exchange(position_, bookmark) == bookmark ? Landing::SameRow : Landing::Row;
  }

 private:
  // For the test of the links, which thus doesn't count as a read.
  const VARIANT& value(std::size_t column) override { return data_.rows[position_ - 1][column]; }
  int last() const { return static_cast<int>(data_.rows.size()); }

  Data& data_;
  RowSourceListener* listener_ = nullptr;
  int position_ = 0;  // counted from 1
  bool isOpening_ = false;
  std::optional<CompiledCriteria> test_;
};

}  // namespace tv
