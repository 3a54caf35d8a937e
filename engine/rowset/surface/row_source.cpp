/*
 * Supplies the defaults for sources without a faster bulk read or without bookmarks.
 */
#include "rowset/surface/row_source.h"

#include "core/errors.h"
#include "rowset/surface/cqe_rowset.h"

namespace tv {

std::size_t RowSource::readRows(std::span<const std::size_t> columns, std::size_t maximum,
                                std::vector<Variant>& values) {
  std::size_t count = 0;
  // The count is tested before the move, so a full batch leaves its last row current and the next
  // call starts right behind it.
  for (; count < maximum && move(RowMove::Next) == Landing::Row; ++count)
    for (const std::size_t column : columns) read(column, values.emplace_back());
  return count;
}

std::int32_t RowSource::bookmark() { throw QEException(E_NOTIMPL); }
Landing RowSource::moveToBookmark(std::int32_t) { throw QEException(E_NOTIMPL); }

}  // namespace tv
