#include "rowset/joining/joined_rows.h"

#include <algorithm>

#include "core/getters.h"
#include "core/messages.h"
#include "rowset/joining/row_blocks.h"
#include "rowset/surface/cqe_client_binding_info.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {

// A rowset of the tree, and where its children stand for its current row.
struct JoinedRows::Node {
  ComPtr<CQERowset> rowset;
  bool isOuterJoined = true;
  QEChildLookupOrderEnum lookupOrder = QEChildLookup_AllCombinations;
  std::vector<std::unique_ptr<Node>> unlinked;  // children whose every row goes with every row of this one
  std::vector<std::unique_ptr<Node>> linked;

  std::size_t active = 0;     // the linked child that shows its rows, for QEChildLookup_OneAtATime
  bool wereAdvanced = false;  // whether children that go side by side have left their first rows
  bool repeats = false;       // stays on its only row for all of its parent's
  bool isTorn = false;        // a failure may have left children on rows that don't go together

  bool hasChildren() const { return !unlinked.empty() || !linked.empty(); }
  bool hasSeveralChildren() const { return unlinked.size() + linked.size() > 1; }
};

JoinedRows::JoinedRows(ComPtr<CQERowset> root, RowConditions conditions)
    : conditions_(std::move(conditions)), root_(makeNode(std::move(root))) {}

JoinedRows::~JoinedRows() = default;

std::unique_ptr<JoinedRows::Node> JoinedRows::makeNode(ComPtr<CQERowset> rowset) {
  auto node = std::make_unique<Node>();
  node->rowset = rowset;
  node->isOuterJoined =
      ask(rowset.get(), &IQERowsetHierarchy::get_DoOuterJoinWithParent, VARIANT_TRUE) != VARIANT_FALSE;
  node->lookupOrder = ask(rowset.get(), &IQERowsetHierarchy::get_ChildLookupOrder, QEChildLookup_AllCombinations);
  if (rowset->requiresRow()) requiredRowsets_.push_back(rowset.get());
  rowsets_.push_back(std::move(rowset));
  for (const auto& item : itemsOf<IQERowset>(ask(node->rowset.get(), &IQERowset::get_ChildRowsets).get())) {
    auto child = engineObject<CQERowset>(item.get());
    if (!child) throw QEException(E_UNEXPECTED);
    const bool isLinked = ask(child.get(), &IQERowsetHierarchy::get_ParentRowsetLinks) != nullptr;
    (isLinked ? node->linked : node->unlinked).push_back(makeNode(std::move(child)));
  }
  // The order of look-ups makes no difference for a single child.
  if (node->linked.size() == 1) node->lookupOrder = QEChildLookup_AllCombinations;
  return node;
}

// ---- Columns ----

void JoinedRows::findColumns() {
  if (!columns_.empty()) return;
  for (const auto& rowset : rowsets_) {
    const auto columns = rowset->columns();
    for (std::size_t i = 0; i < columns->size(); ++i) columns_.push_back(&columns->column(i));
  }
}

ColumnFields JoinedRows::columnFields() {
  findColumns();
  std::vector<ComPtr<IQEField>> fields;
  for (const CQERowsetColumn* column : columns_) fields.emplace_back(&column->field());
  return fields;
}

const Variant* JoinedRows::keptValue(std::size_t column) {
  if (!isOnRow_) {
    static const Variant nothing;
    return &nothing;
  }
  if (const Variant* const value = columns_[column]->valueAtHand()) return value;
  const RunningCall reading(this);
  return &columns_[column]->valueForHosts();
}

void JoinedRows::useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) {
  clientBuffers_ = std::move(buffers);
  // The rowsets get the new buffers with the next move to the first row, but the host may free the earlier ones now.
  for (const auto& rowset : rowsets_) rowset->useClientBuffers({});
}

bool JoinedRows::usesClientBuffer(std::size_t column) const {
  return ask(columns_[column], &IQERowsetColumn::get_UsingClientBindingInfo, VARIANT_FALSE) != VARIANT_FALSE;
}

ComPtr<IQEParameterValues> JoinedRows::parameterOutputValues() {
  if (parameterOutputValues_) return parameterOutputValues_;
  const auto values = make<CQEParameterValues>(rowsets_[0]->sessionLink());
  for (const auto& rowset : rowsets_) {
    ComPtr<IQEParameterValues> own;
    ThrowIfFailed(rowset->get_ParameterOutputValues(own.put()));
    for (const auto& value : itemsOf<IQEParameterValue>(own.get()))
      if (const auto parameter = ask(value.get(), &IQEParameterValue::get_Parameter))
        ThrowIfFailed(values->Add(parameter.get(), ask(value.get(), &IQEParameterValue::get_Value)));
  }
  return parameterOutputValues_ = values;
}

// ---- Rows: each of these answers whether there is one ----

Landing JoinedRows::move(RowMove move) {
  isOnRow_ = false;
  if (!rowsets_[0]->hasPosition()) move = RowMove::First;  // again, where that has failed
  if (move == RowMove::First) {
    for (const auto& rowset : rowsets_) {
      rowset->forgetRows();
      rowset->useClientBuffers(clientBuffers_);
    }
  }
  isOnRow_ = move == RowMove::First ? moveToFirst(*root_) : moveToNext(*root_, true);
  while (isOnRow_ && !std::ranges::all_of(requiredRowsets_, &CQERowset::hasRow)) isOnRow_ = moveToNext(*root_, true);
  isPending_ = !isOnRow_ && move == RowMove::First && rowsets_[0]->isPending();
  if (isPending_) return Landing::Pending;
  if (isOnRow_) return Landing::Row;
  for (const auto& rowset : rowsets_) rowset->forgetRows();  // at the end, so that they take no room and lock nothing
  return Landing::NoRow;
}

bool JoinedRows::moveToFirst(Node& node) {
  // What has opened meanwhile isn't opened again.
  if (!std::exchange(isPending_, false) && !node.rowset->isFresh()) ThrowIfFailed(node.rowset->Invalidate());
  if (node.rowset->advance(QEMoveFirst))
    return moveChildren(node, &JoinedRows::findChildRows) || moveToNext(node, false);
  // Only the root's rows may come later.
  if (node.rowset->isPending() && &node != root_.get()) throw QEException(E_FAIL, message::rowsAreLate);
  return false;  // no row at all, or none for this row of its parent
}

bool JoinedRows::moveToNext(Node& node, bool childrenFirst) {
  if (!node.rowset->isOnRow()) return false;
  if (childrenFirst && node.hasChildren() && !node.isTorn && moveChildren(node, &JoinedRows::findNextChildRows))
    return true;
  do {
    if (node.rowset->isOnLastRow() || !node.rowset->advance(QEMoveNext)) return false;
  } while (!moveChildren(node, &JoinedRows::findChildRows));
  return true;
}

// Calls `find`, and leaves the parent marked as torn if that throws.
bool JoinedRows::moveChildren(Node& parent, bool (JoinedRows::*find)(Node&)) {
  parent.isTorn = parent.hasSeveralChildren();
  const bool isFound = (this->*find)(parent);
  parent.isTorn = false;
  return isFound;
}

// False when the child has no row and its parent's row can't do without. Otherwise it has one, or nulls in its place.
bool JoinedRows::moveOrUseNulls(Node& child) {
  if (moveToFirst(child)) return true;
  if (child.isOuterJoined) ThrowIfFailed(child.rowset->UseNullRecord());
  return child.isOuterJoined;
}

// Moves the children to their first rows for a new row of the parent.
bool JoinedRows::findChildRows(Node& parent) {
  parent.active = parent.linked.size();
  parent.wereAdvanced = false;
  const auto find = [this](const std::unique_ptr<Node>& child) { return moveOrUseNulls(*child); };
  if (!std::ranges::all_of(parent.unlinked, find)) return false;
  if (parent.linked.empty()) return true;
  switch (parent.lookupOrder) {
    case QEChildLookup_AllCombinations:
      return std::ranges::all_of(parent.linked, find);
    case QEChildLookup_AllAtOnce:
    case QEChildLookup_AllAtOnce_BackwardCompatible:
      return startLinked(parent);
    case QEChildLookup_OneAtATime:
      for (const auto& child : parent.linked) ThrowIfFailed(child->rowset->UseNullRecord());
      return startOneAtATime(parent, 0) ||
             std::ranges::any_of(parent.linked, [](const auto& child) { return child->isOuterJoined; });
  }
  throw QEException(E_UNEXPECTED);
}

// The children go side by side; one that has no rows shows nulls.
bool JoinedRows::startLinked(Node& parent) {
  bool isFound = false;
  for (const auto& child : parent.linked) {
    child->repeats = false;
    const bool hasRow = moveToFirst(*child);
    if (!hasRow) ThrowIfFailed(child->rowset->UseNullRecord());
    isFound = isFound || hasRow || child->isOuterJoined;
  }
  return isFound;
}

// Beginning at `from`, the first child that has rows shows them, while the others show nulls.
bool JoinedRows::startOneAtATime(Node& parent, std::size_t from) {
  for (parent.active = from; parent.active < parent.linked.size(); ++parent.active) {
    Node& child = *parent.linked[parent.active];
    if (moveToFirst(child)) return true;
    ThrowIfFailed(child.rowset->UseNullRecord());
  }
  return false;
}

// The next rows of the children for the same row of the parent.
bool JoinedRows::findNextChildRows(Node& parent) {
  if (turnUnlinked(parent)) return true;
  if (parent.linked.empty()) return false;
  switch (parent.lookupOrder) {
    case QEChildLookup_AllCombinations:
      return turnCombinations(parent);
    case QEChildLookup_AllAtOnce:
    case QEChildLookup_AllAtOnce_BackwardCompatible:
      return turnSideBySide(parent);
    case QEChildLookup_OneAtATime: {
      if (parent.active >= parent.linked.size()) return false;
      Node& active = *parent.linked[parent.active];
      if (moveToNext(active, true)) return true;
      ThrowIfFailed(active.rowset->UseNullRecord());
      return startOneAtATime(parent, parent.active + 1);
    }
  }
  throw QEException(E_UNEXPECTED);
}

// turnUnlinked and turnCombinations move the children like the wheels of a counter, the first child fastest.
bool JoinedRows::turnUnlinked(Node& parent) {
  for (const auto& child : parent.unlinked) {
    if (moveToNext(*child, true)) return true;
    if (child != parent.unlinked.back() || !parent.linked.empty()) moveOrUseNulls(*child);
  }
  return false;
}

bool JoinedRows::turnCombinations(Node& parent) {
  for (std::size_t i = 0; i < parent.linked.size(); ++i) {
    if (!moveToNext(*parent.linked[i], true)) continue;
    for (std::size_t exhausted = 0; exhausted < i; ++exhausted) moveOrUseNulls(*parent.linked[exhausted]);
    return true;
  }
  return false;
}

bool JoinedRows::turnSideBySide(Node& parent) {
  bool isAdvanced = false;
  for (const auto& child : parent.linked) {
    if (child->repeats || !child->rowset->isOnRow()) continue;
    if (moveToNext(*child, true)) {
      isAdvanced = true;
      continue;
    }
    // Older reports expect a single row to stand beside all rows of the others.
    const bool mayRepeat = parent.lookupOrder == QEChildLookup_AllAtOnce_BackwardCompatible && !parent.wereAdvanced;
    child->repeats = mayRepeat && moveToFirst(*child);
    if (!child->repeats) ThrowIfFailed(child->rowset->UseNullRecord());
  }
  parent.wereAdvanced = parent.wereAdvanced || isAdvanced;
  return isAdvanced;
}

ComPtr<IQERowset> makeJoinedRowset(ComPtr<IQERowset> root, const SessionLink& session, bool isCaseSensitive,
                                   RowConditions conditions) {
  auto own = engineObject<CQERowset>(root.get());
  if (!own) throw QEException(E_UNEXPECTED);
  std::u16string name = ask(own.get(), &IQERowset::get_Name);
  return make<CQERowset>(session, RowsetDescription{.name = std::move(name), .isCaseSensitive = isCaseSensitive},
                         std::make_unique<JoinedRows>(std::move(own), std::move(conditions)));
}

}  // namespace tv
