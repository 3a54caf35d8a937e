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
  bool isCaseSensitive = false;  // where the rowset itself compares texts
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
  // For the rowset of a tree that only the engine moves: whether there is such a row.
  bool advance(QEMoveTypeEnum type);
  // Without events. A rowset that is made with its rows at hand starts this way.
  void goToFirstRow();
  QERowsetStateEnum state();
  // It was never moved, or has been invalidated since.
  bool isFresh() const {
    return position_ == Position::None && !useNullRecord_ && !isEmpty_ && !isPending_ && !knowsParentRow_;
  }
  // A row of nulls, too.
  bool isOnRow() const { return position_ == Position::Row; }
  // The source hasn't opened yet; the first row comes when it has.
  bool isPending() const { return isPending_; }
  bool isOnLastRow() const { return hasRow() && source_->isOnLastRow(); }

  ComPtr<CQERowsetColumns> columns();
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers);
  void forgetRows() {
    forgetKeptValues();
    hasOwnTest_ = false;
    source_->forgetRows();
  }
  // Of a tree whose rows are joined: those without a row of this rowset are left out.
  void requireRow() { requiresRow_ = true; }
  bool requiresRow() const { return requiresRow_; }
  // Leaves out rows that the source was never told to leave out. Other conditions take the place of earlier ones.
  void select(const RowConditions& conditions, bool isCaseSensitive);

  // What columns need to read and keep their values.
  std::uint64_t currentRow() const { return row_; }  // another number for each row
  bool hasRow() const { return position_ == Position::Row && !useNullRecord_; }
  bool usesClientBuffer(std::size_t column) const { return source_->usesClientBuffer(column); }
  // To the first one, if the rowset was never moved; false when it was.
  bool goToRowFor(std::size_t column) {
    if (position_ != Position::None || usesClientBuffer(column)) return false;
    ThrowIfFailed(MoveFirst());
    return true;
  }
  // Where the source keeps it; null when it is to be read.
  const Variant* keptValue(std::size_t column) {
    const Variant* const kept = hasRow() ? source_->keptValue(column) : nullptr;
    hasKeptValues_ = hasKeptValues_ || kept;
    return kept;
  }
  // All of them, if the source keeps them side by side.
  const Variant* keptRow() const { return keptRow_; }
  // Where the value is kept, or `value` when it had to be read to there.
  const Variant* readValue(std::size_t column, Variant& value);

 private:
  friend class RowsetWalk;

  enum class Position { None, BeforeFirst, Row, BehindLast };

  void cleanUp() override;

  void openComplete(QEEventStatusEnum status) override { tell(&_IQERowsetEvents::OpenComplete, this, status); }
  void willClose() override {
    tell(&_IQERowsetEvents::WillClose, this);
    forgetKeptValues();  // that sinks have read
  }
  void closed(QEEventStatusEnum status) override {
    state_ = QERowsetClosed;
    tell(&_IQERowsetEvents::Closed, this, status);
  }
  std::u16string_view rowsetName() const override { return description_.name; }

  // A source may wait for its driver while the host goes on working. What the host then asks of this rowset must not
  // reach the source in the middle of its work. Only while it tells of an event may it be asked.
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
  // Before the source may free them. The host may go on reading meanwhile.
  void forgetKeptValues() {
    row_ += hasKeptValues_;
    keptRow_ = nullptr;
  }
  bool isBusy() const { return RunningCall::isWithin(this, source_.get()); }
  // For calls that would take the row away that a running one works on.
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
  bool isOnOpenRow() const { return state_ == QERowsetOpen && position_ == Position::Row; }  // it would have told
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
  // As in most moves: nobody is to be told, and nothing else has a say in which row it is.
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
  const std::unique_ptr<RowSource> source_;
  CQETable* table_ = nullptr;  // these two are made when first asked for, as children in the object tree
  CQERowsetColumns* columns_ = nullptr;
  bool hasOwnFields_ = false;  // those of its table

  Position position_ = Position::None;
  std::uint64_t row_ = 1;
  bool hasKeptValues_ = false;        // columns refer to values that the source keeps
  const Variant* keptRow_ = nullptr;  // only while there is a row
  bool isEmpty_ = false;              // known to have no row
  bool useNullRecord_ = false;        // one row of nulls stands for all
  bool isPending_ = false;
  bool isSourceTelling_ = false;
  bool isOutdated_ = false;                   // invalidated while it moved
  QERowsetStateEnum state_ = QERowsetClosed;  // as the source said last

  // ---- Parent and children ----

  // Known by those that refer to this rowset as their parent, which it may not outlive. Made for the first of them.
  std::shared_ptr<CQERowset*> self_;
  std::weak_ptr<CQERowset*> parent_;
  // Only rowsets whose parent this is: so where parents make no circle, children make none.
  ComPtr<CQERowsets> children_;
  std::vector<ComPtr<IQERowsetHierarchy>> childHierarchies_;  // of the same
  QEChildLookupOrderEnum childLookupOrder_ = QEChildLookup_AllCombinations;
  bool doOuterJoinWithParent_ = true;
  bool requiresRow_ = false;
  std::optional<ParentLinks> parentLinks_;

  // ---- Which rows belong to the rowset ----

  static CQERowsetColumn* findColumn(CQERowset* rowset, IUnknown* field);
  // Their values are those that hosts get, or those for a source.
  ParentLinks::Fields linkedFields(bool forSource);
  // False when there can be no rows for the parent's current one.
  bool followParent();
  bool standWithoutRow();
  void findKeyColumns();
  std::optional<RowsByKey> lookUpByKey();  // none when no row can have the key
  CompiledCriteria compile(IQERangeInfoNode* criteria, IQEParameterValues* parameterValues);
  // Whether rows of the source may not belong to the rowset.
  bool isTested() const {
    return !hasOwnTest_ || ownTest_ || parentTest_ || selection_ || (isFoundByKey_ && !orderTests_.empty());
  }
  bool isMember();  // the source's current row
  const VARIANT& value(std::size_t column) override;

  // Columns that have the same values for a row of the parent, when that is all that links ask for.
  struct KeyColumn {
    std::size_t own;
    CQERowsetColumn* outer;
  };
  // A further comparison that links ask for, of columns that have an order for everyone.
  struct OrderTest {
    QELinkOperatorEnum linkOperator;
    CQERowsetColumn* from;
    CQERowsetColumn* to;

    bool isPossible() const;
    bool passes() const;
  };
  std::optional<std::vector<KeyColumn>> keyColumns_;
  std::vector<OrderTest> orderTests_;
  bool isFoundByKey_ = false;
  bool knowsKeyColumns_ = false;
  std::vector<KeyValue> key_;
  std::vector<std::size_t> outerColumns_;  // of the parent, if the whole key comes from there

  bool knowsParentRow_ = false;  // whose conditions the source has, too; never with a null record
  std::optional<CompiledCriteria> parentTest_;
  bool hasOwnTest_ = false;  // made anew for each walk through the rows
  std::optional<CompiledCriteria> ownTest_;
  std::optional<CompiledCriteria> selection_;
};

}  // namespace tv
