#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/errors.h"
#include "core/messages.h"
#include "rowset/surface/row_source.h"

namespace tv {

// Reads the rows of a source from the first one on, some hundred at a time.
class RowBlocks {
 public:
  RowBlocks(RowSource& source, std::span<const std::size_t> columns) : source_(source), columns_(columns) {}

  // Has the source run its query. False when there is no row.
  bool start() {
    const Landing landing = source_.move(RowMove::First);
    if (landing == Landing::Pending) throw QEException(E_FAIL, message::rowsAreLate);
    if (landing == Landing::NoRow) return false;
    for (const std::size_t column : columns_) source_.read(column, block_.emplace_back());
    return true;
  }

  // Calls `visit` with the values of each row of the next block. False when that was the last block.
  template <class Visit>
  bool readBlock(Visit&& visit) {
    const bool isFull = source_.readRows(columns_, rowsOfBlock, block_) == rowsOfBlock;
    for (std::span<const Variant> rest = block_; !rest.empty(); rest = rest.subspan(columns_.size()))
      visit(rest.first(columns_.size()));
    block_.clear();
    return isFull;
  }

  template <class Visit>
  void readAll(Visit&& visit) {
    for (bool hasMore = start(); hasMore;) hasMore = readBlock(visit);
  }

 private:
  static constexpr std::size_t rowsOfBlock = 256;

  RowSource& source_;
  const std::span<const std::size_t> columns_;
  std::vector<Variant> block_;
};

}  // namespace tv
