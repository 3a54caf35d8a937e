#pragma once

#include <tvplatform/values.h>
#include <tvqe/rowset.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>
#include <variant>
#include <vector>

#include "rowset/surface/cqe_client_binding_info.h"
#include "session/tables/field_description.h"

namespace tv {

enum class RowMove { First, Next, Previous, Last };

enum class Landing {
  Row,
  SameRow,      // the wanted row was the current one already
  NoRow,        // there is none further in this direction
  Pending,      // the source is opening; the first row is still to come
  ColumnsOnly,  // it was opened for these; the next move is to the first row
};

// What the columns of a rowset stand for: fields that exist elsewhere, which the source keeps alive, or new
// ones that belong to the rowset's own table.
using ColumnFields = std::variant<std::vector<ComPtr<IQEField>>, std::vector<FieldDescription>>;

// Conditions that the rowset tests for each row, because the source doesn't.
struct RowConditions {
  ComPtr<IQERangeInfoNode> criteria;           // null: every row belongs to the rowset
  ComPtr<IQEParameterValues> parameterValues;  // of the parameters among the criteria
};

// Which rows belong to the current row of the parent rowset.
struct ParentLink {
  bool hasParent = false;
  ComPtr<IQERangeInfoNode> criteria = {};  // null: all rows, or the rowset tests the links itself
  std::uint32_t maximumRows = 0;           // more aren't read; 0: no limit
};

// Which rows a source gives while it is restricted to those of the parent's current row.
enum class Restriction {
  None,   // any: the rowset tests each
  Rough,  // those that the source takes for its rows: the rowset tests them, too
  Exact,  // the same, and the source knows best
};

// The value that a column must have in the rows that belong to the parent's current row.
struct KeyValue {
  std::size_t column;
  const VARIANT* value;  // not null
};

// The parent's rows and their key columns, for reading the next keys ahead; null when they aren't at hand.
struct NextKeys {
  class RowSource* rows = nullptr;
  std::span<const std::size_t> columns = {};
};

struct RowsAhead {
  std::size_t count = 0;
  bool isCut = false;  // more rows follow, but would take too much time or memory
};

enum class RowsByKey {
  Unknown,  // the source is to be restricted by criteria
  Found,    // the source has just the key's rows ready
  Similar,  // it has them ready among rows with similar keys, which the rowset leaves out
};

// What a source tells while a call to it runs. The listener may call the source back: for values during willClose,
// for its state at any time.
class RowSourceListener {
 public:
  virtual void openComplete(QEEventStatusEnum status) = 0;
  virtual void willClose() = 0;
  virtual void closed(QEEventStatusEnum status) = 0;
  virtual std::u16string_view rowsetName() const = 0;

 protected:
  ~RowSourceListener() = default;
};

// Where the rows of a rowset come from: a driver, a collection, an archive, other rowsets. It has a current row and
// reads values of it when asked. Everything that all rowsets share is CQERowset's: events, children, null records,
// columns with their values, the checks before a move and the rows that don't belong to the parent's.
//
// A failure is thrown, reported already or as a QEException that says how. Only one call runs at a time.
class RowSource {
 public:
  virtual ~RowSource() = default;

  virtual void listen(RowSourceListener&) {}

  // ---- State ----

  // An asynchronous open goes on here. When it fails, that is thrown, and the next answer is QERowsetClosed.
  virtual QERowsetStateEnum state() = 0;
  virtual void close() = 0;                // nothing when it is closed
  virtual bool cancel() { return false; }  // false: this kind of source can't

  // ---- Columns ----

  // Empty while the columns aren't known, as for a command that hasn't run.
  virtual ColumnFields columnFields() = 0;
  // Has the source write values into the host's memory from the next move on.
  virtual void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>>) {}
  virtual bool usesClientBuffer(std::size_t) const { return false; }

  // ---- Rows ----

  // Whether it can go back, to the last row and to bookmarks.
  virtual bool canScroll() const { return false; }
  // Whether hosts are told by S_FALSE, or an error, that there is no row; otherwise only by EOF.
  virtual bool reportsNoRow() const { return true; }

  // Asks for the rows of the parent's current row, from the next move to the first or last row on.
  virtual Restriction restrictTo(const ParentLink&) { return Restriction::None; }
  // Whether findRows can take the place of restrictTo where the links ask for equal values.
  virtual bool findsRowsByKey() const { return false; }
  // Whether the source takes texts for equal only if they have the same letters, and each of its columns ignores the
  // case either of all letters from A to Z or of none.
  virtual bool comparesTextsByLetter() { return false; }
  virtual RowsByKey findRows(std::span<const KeyValue>, const NextKeys&) { return RowsByKey::Unknown; }
  // Drops the rows that the source has kept, which may be out of date.
  virtual void forgetRows() {}
  // The current row is forgotten. The next move is to the first or last row.
  virtual void invalidate() {}
  // A rowset that isn't open yet, or not any more, opens with a move to the first row. From behind the last row
  // Previous goes to the last one, and from before the first Next to the first.
  virtual Landing move(RowMove move) = 0;
  // Whether it is known that no row follows the current one.
  virtual bool isOnLastRow() const { return false; }
  virtual RowConditions conditions() { return {}; }

  // The value in the current row, as the source has it; an empty one is null.
  virtual void read(std::size_t column, Variant& value) = 0;
  // The value where the source keeps it until the next call that moves. Null: it has to be read.
  virtual const Variant* keptValue(std::size_t) { return nullptr; }
  // The values of all columns, if the source keeps them side by side until the next call that moves.
  virtual const Variant* keptRow() { return nullptr; }

  // For work on many rows: appends the values of the given columns, row after row, and gives the number of rows. Rows
  // that the rowset would leave out are among them.
  // Starts behind the current row and leaves the last one current; fewer rows than the maximum are the end.
  virtual std::size_t readRows(std::span<const std::size_t> columns, std::size_t maximum, std::vector<Variant>& values);

  // A preview: appends the values of the given columns in rows that are likely to follow. The current row stays. Fewer
  // rows than the maximum mean that the end is near, unless they are cut. `time` is how long rows that aren't at hand
  // may take.
  virtual RowsAhead readAhead(std::span<const std::size_t>, std::size_t, std::chrono::duration<double> /*time*/,
                              std::vector<Variant>&) {
    return {};
  }

  // A bookmark is a number that is good until the source closes. Both throw for one that isn't.
  virtual std::int32_t bookmark();
  virtual Landing moveToBookmark(std::int32_t bookmark);

  virtual std::int32_t rowCount() { return 0; }  // 0: not known
  // Null when there are none.
  virtual ComPtr<IQEParameterValues> parameterOutputValues() { return nullptr; }
};

}  // namespace tv
