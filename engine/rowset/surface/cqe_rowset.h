#pragma once

#include <tvplatform/event_source.h>
#include <tvqe/rowset.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/object_base.h"
#include "core/running_call.h"
#include "core/scoped_value.h"
#include "criteria/compiled_criteria.h"
#include "rowset/surface/parent_links.h"
#include "rowset/surface/row_source.h"

namespace tv {

class CQERowsetColumn;
class CQERowsetColumns;
class CQERowsets;
class CQETable;
struct SaveTarget;

struct RowsetDescription {
  std::u16string name = {};
  ComPtr<IQEConnection> connection = {};  // of the rowset's own table; null for rows from elsewhere
  std::u16string commandText = {};
  bool isCaseSensitive = false;  // for the conditions that the rowset tests itself
  bool tellsOfMoves = true;
};

// The rowset that hosts see, whatever its rows come from. Its columns and its table are its children in the object
// tree.
class CQERowset : public EngineTreeObject<IQERowset, IQERowsetHierarchy, EventSource<_IQERowsetEvents>>,
                  private RowSourceListener,
                  private RowValues {
 public:
  CQERowset(SessionLink session, RowsetDescription description, std::unique_ptr<RowSource> source);
  ~CQERowset() override;

  // ---- Moves ----
  HRESULT MoveFirst() override;
  HRESULT MoveNext() override;
  HRESULT MovePrevious() override;
  HRESULT MoveLast() override;
  HRESULT get_Bookmark(VARIANT* bookmark) override;
  HRESULT put_Bookmark(VARIANT bookmark) override;
  HRESULT get_BOF(VARIANT_BOOL* isBefore) override;
  HRESULT get_EOF(VARIANT_BOOL* isBehind) override;
  HRESULT get_RowCount(std::int32_t* count) override;

  // ---- State ----
  HRESULT get_State(QERowsetStateEnum* state) override;
  HRESULT Cancel() override;
  HRESULT Close() override;

  // ---- What it is ----
  HRESULT get_Name(BSTR* name) override { return getter(name, description_.name); }
  HRESULT put_Name(BSTR name) override;
  HRESULT get_Columns(IQERowsetColumns** columns) override;
  HRESULT get_ParameterOutputValues(IQEParameterValues** values) override;
  HRESULT BuildTableForRowset(IQETable** table) override;
  HRESULT SetupClientBindingInfo(VARIANT bindings) override;

  // ---- Parent and children ----
  HRESULT get_ParentRowset(IQERowset** rowset) override;
  HRESULT put_ParentRowset(IQERowset* parent) override;
  HRESULT get_ChildRowsets(IQERowsets** rowsets) override;
  HRESULT get_ParentRowsetLinks(IQELinkNode** links) override;
  HRESULT put_ParentRowsetLinks(IQELinkNode* links) override;
  HRESULT AttachChildRowset(IQERowset* rowset, IQELinkNode* links) override;
  HRESULT get_ChildLookupOrder(QEChildLookupOrderEnum* order) override;
  HRESULT put_ChildLookupOrder(QEChildLookupOrderEnum order) override;
  HRESULT get_DoOuterJoinWithParent(VARIANT_BOOL* doOuterJoin) override;
  HRESULT put_DoOuterJoinWithParent(VARIANT_BOOL doOuterJoin) override;
  HRESULT Invalidate() override;
  HRESULT UseNullRecord() override;

  // ---- Output ----
  HRESULT get_Xml(QERowsetXmlOptionEnum options, std::int32_t maximumRows, BSTR* xml) override;
  HRESULT WriteXml(BSTR fileName, VARIANT_BOOL overwriteExistingFile, QERowsetXmlOptionEnum options,
                   std::int32_t maximumRows) override;
  HRESULT Encapsulate(VARIANT destination, QESaveFormatEnum format, std::int32_t maximumRows,
                      QEEncapsulateRowsetOptionEnum parts, VARIANT* data) override;

  // ---- For the engine itself ----

  // As a host's move, except that a missing row is no error for which an error object is made: S_FALSE,
  // QE_E_ROWSET_EMPTY or QE_E_NULL_LOOKUP_VALUE. Other failures are thrown.
  HRESULT move(QEMoveTypeEnum type);
  // Moves a rowset of a joined tree, which no host reaches. False when there is no such row.
  bool advance(QEMoveTypeEnum type);
  // Fires no events. A rowset that is made with its rows at hand starts this way.
  void goToFirstRow();
  QERowsetStateEnum state();
  // It was never moved, or has been invalidated since.
  bool isFresh() const {
    return position_ == Position::None && !useNullRecord_ && !isEmpty_ && !isPending_ && !knowsParentRow_;
  }
  // Whether a move has succeeded since it was made or invalidated.
  bool hasPosition() const { return position_ != Position::None; }
  // Also true on the null record, unlike hasRow().
  bool isOnRow() const { return position_ == Position::Row; }
  // The source hasn't opened yet; the first row comes when it has.
  bool isPending() const { return isPending_; }
  bool isOnLastRow() const { return hasRow() && source_->isOnLastRow(); }

  // Puts another source in the place of the rowset's own one, which `wrap` gets.
  template <class Wrap>
  void wrapSource(Wrap&& wrap) {
    source_ = wrap(std::move(source_));
    source_->listen(*this);
  }

  ComPtr<CQERowsetColumns> columns();
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers);
  void forgetRows() {
    forgetKeptValues();
    hasOwnTest_ = false;
    source_->forgetRows();
  }
  // In a joined tree: joined rows in which this rowset shows nulls are left out.
  void requireRow() { requiresRow_ = true; }
  bool requiresRow() const { return requiresRow_; }
  // Has the rowset test conditions of which its source knows nothing. Each call replaces those of the one before.
  void select(const RowConditions& conditions, bool isCaseSensitive);

  // What columns need to read and keep their values.
  std::uint64_t currentRow() const { return row_; }  // changes whenever the columns' values get old
  bool hasRow() const { return position_ == Position::Row && !useNullRecord_; }
  bool usesClientBuffer(std::size_t column) const { return source_->usesClientBuffer(column); }
  // Moves to the first row when a column is read before any move. False when it didn't move.
  bool goToRowFor(std::size_t column) {
    if (position_ != Position::None || usesClientBuffer(column)) return false;
    ThrowIfFailed(MoveFirst());
    return true;
  }
  // The column's value where the source keeps it; null when it has to be read.
  const Variant* keptValue(std::size_t column) {
    const Variant* const kept = hasRow() ? source_->keptValue(column) : nullptr;
    hasKeptValues_ = hasKeptValues_ || kept;
    return kept;
  }
  // The values of all columns, if the source keeps them side by side.
  const Variant* keptRow() const { return keptRow_; }
  // Where the value is kept, or `value` when it had to be read to there.
  const Variant* readValue(std::size_t column, Variant& value);

 private:
  friend class RowsetWalk;

  enum class Position { None, BeforeFirst, Row, BehindLast, Closed };

  void cleanUp() override;

  void openComplete(QEEventStatusEnum status) override { tell(&_IQERowsetEvents::OpenComplete, this, status); }
  void willClose() override {
    tell(&_IQERowsetEvents::WillClose, this);
    forgetKeptValues();  // sinks may have read values just now
  }
  void closed(QEEventStatusEnum status) override {
    state_ = QERowsetClosed;
    closeRow();
    tell(&_IQERowsetEvents::Closed, this, status);
  }
  std::u16string_view rowsetName() const override { return description_.name; }

  // A source may wait for its driver while the host goes on working. What the host then asks of this rowset must not
  // reach the source in the middle of its work. The source may be called again only while it tells of an event.
  template <class Call>
  auto callSource(Call&& call) {
    refuseWhileSourceWorks();
    const RunningCall running(source_.get());
    const ScopedValue working(isSourceTelling_, false);
    return call();
  }
  void refuseWhileSourceWorks() const {
    if (!isSourceTelling_) RunningCall::refuseWithin(source_.get());
  }
  template <class... Parameters>
  void tell(HRESULT (_IQERowsetEvents::*event)(Parameters...), std::type_identity_t<Parameters>... arguments) {
    const ScopedValue telling(isSourceTelling_, true);
    fire(event, arguments...);
  }
  // To be called before the source may free the values that it keeps, so that no column refers to them any longer.
  void forgetKeptValues() {
    row_ += hasKeptValues_;
    keptRow_ = nullptr;
  }
  // The source has nothing to read any more.
  void closeRow() {
    if (hasRow()) position_ = Position::Closed;
  }
  bool isBusy() const { return RunningCall::isWithin(this, source_.get()); }
  // Refuses a call that would take away the row on which a running call works.
  void requireIdle() {
    RunningCall::refuseWithin(this, source_.get());
    followInvalidation();
  }
  void followInvalidation() {
    if (isOutdated_) {
      isOutdated_ = false;
      Invalidate();
    }
  }
  bool isOpen() { return isOnOpenRow() || isOpenNow(); }
  // Needs no call of the source, which would have told that it closed.
  bool isOnOpenRow() const { return state_ == QERowsetOpen && position_ == Position::Row; }
  bool isOpenNow();
  void requireOpen() {
    if (!isOpen()) failAsClosed();
  }
  [[noreturn]] static void failAsClosed();
  bool isAt(Position end) const { return isEmpty_ || position_ == end; }  // of an open rowset
  bool isAtOrClosed(Position end) {
    if (useNullRecord_) return isAt(end) || !isOpen();
    // Without a parent's value to look for, a source needn't have been opened.
    if (!isEmpty_ || knowsParentRow_) requireOpen();
    return isAt(end);
  }

  void save(const SaveTarget& target, QESaveFormatEnum format, QEEncapsulateRowsetOptionEnum parts,
            std::int32_t maximumRows);

  HRESULT moveForHost(QEMoveTypeEnum type);
  HRESULT moveIdle(QEMoveTypeEnum type);
  template <class Move>
  HRESULT withMoveEvents(QEMoveTypeEnum type, Move&& move);
  HRESULT moveOnNullRecord(QEMoveTypeEnum type);
  HRESULT step(QEMoveTypeEnum type);
  Landing go(RowMove move);
  // The usual case of MoveNext: there is no sink or child to tell, and no test that could reject the source's next row.
  bool isNextRowUpToSource() const {
    return isOnOpenRow() && knowsParentRow_ && !isTested() && !isOutdated_ && !mayHaveSinks() &&
           childHierarchies_.empty() && !RunningCall::isAny();
  }
  // Columns read again, and children start over.
  void leaveRow() {
    ++row_;
    keptRow_ = nullptr;
    for (const auto& child : childHierarchies_) child->Invalidate();
  }

  const ComPtr<CQERowsets>& children();
  void removeChildRowset(CQERowset& child);
  ComPtr<CQERowset> parentRowset() const;
  std::vector<ComPtr<IQEField>> makeFields();
  void makeTable(const std::vector<FieldDescription>& fields);

  RowsetDescription description_;
  std::unique_ptr<RowSource> source_;
  CQETable* table_ = nullptr;  // these two are made when first asked for, as children in the object tree
  CQERowsetColumns* columns_ = nullptr;
  bool hasOwnFields_ = false;  // the columns' fields belong to table_

  Position position_ = Position::None;
  std::uint64_t row_ = 1;
  bool hasKeptValues_ = false;        // columns refer to values that the source keeps
  const Variant* keptRow_ = nullptr;  // only while there is a row
  bool isEmpty_ = false;              // known to have no row
  bool useNullRecord_ = false;        // one row of nulls stands for all
  bool isPending_ = false;
  bool isSourceTelling_ = false;              // an event of the source is being fired
  bool isOutdated_ = false;                   // invalidated while it moved
  QERowsetStateEnum state_ = QERowsetClosed;  // as the source said last

  // ---- Parent and children ----

  // Children refer to this weakly, since they may outlive their parent. Made for the first of them.
  std::shared_ptr<CQERowset*> self_;
  std::weak_ptr<CQERowset*> parent_;
  // Only rowsets whose parent this one is. put_ParentRowset refuses a circle of parents, so children can't make one.
  ComPtr<CQERowsets> children_;
  std::vector<ComPtr<IQERowsetHierarchy>> childHierarchies_;  // the same children, by their other interface
  QEChildLookupOrderEnum childLookupOrder_ = QEChildLookup_AllCombinations;
  bool doOuterJoinWithParent_ = true;
  bool requiresRow_ = false;
  std::optional<ParentLinks> parentLinks_;

  // ---- Which rows belong to the rowset ----

  static CQERowsetColumn* findColumn(CQERowset* rowset, IUnknown* field);
  // The fields that links may name, with their values as hosts get them, or as a source wants them.
  ParentLinks::Fields linkedFields(bool forSource);
  // Restricts the rows to those of the parent's current row. False when there can be none.
  bool followParent();
  bool standWithoutRow();
  void findKeyLinks();
  std::optional<RowsByKey> lookUpByKey();  // none when no row can have the key
  CompiledCriteria compile(IQERangeInfoNode* criteria, IQEParameterValues* parameterValues);
  // Whether rows of the source may not belong to the rowset.
  bool isTested() const {
    return !hasOwnTest_ || ownTest_ || parentTest_ || selection_ || (isFoundByKey_ && !orderTests_.empty());
  }
  bool isMember();  // the source's current row
  const VARIANT& value(std::size_t column) override;

  // A link that asks for a column of this rowset to equal one of an ancestor.
  struct KeyLink {
    std::size_t own;
    CQERowsetColumn* outer;
  };
  // A link beside the key, such as "less than", between numbers or dates: all sources order these alike.
  struct OrderTest {
    QELinkOperatorEnum linkOperator;
    CQERowsetColumn* from;
    CQERowsetColumn* to;

    bool isPossible() const;
    bool passes() const;
  };
  std::optional<std::vector<KeyLink>> keyLinks_;
  std::vector<OrderTest> orderTests_;
  bool isFoundByKey_ = false;
  bool knowsKeyLinks_ = false;
  std::vector<KeyValue> key_;
  std::vector<std::size_t> outerColumns_;  // the parent's columns of the key; empty unless it has them all

  bool knowsParentRow_ = false;  // followParent() is done for the parent's current row; never with a null record
  std::optional<CompiledCriteria> parentTest_;  // the links, where the source doesn't test them
  bool hasOwnTest_ = false;                    // ownTest_ is up to date; it is made anew for each walk through the rows
  std::optional<CompiledCriteria> ownTest_;    // the source's conditions()
  std::optional<CompiledCriteria> selection_;  // see select()
};

}  // namespace tv
