#pragma once

#include <memory>
#include <vector>

#include "rowset/surface/cqe_rowset.h"

namespace tv {

// The rows of a tree of rowsets as one flat list: each row of a parent with those that its children have for it.
class JoinedRows final : public RowSource {
 public:
  // The conditions are those that no single rowset of the tree can test. Each joined row must meet them.
  JoinedRows(ComPtr<CQERowset> root, RowConditions conditions);
  ~JoinedRows() override;

  QERowsetStateEnum state() override { return rowsets_[0]->state(); }
  void close() override {
    isOnRow_ = false;
    if (state() != QERowsetClosed) ThrowIfFailed(rowsets_[0]->Close());
  }
  bool cancel() override { return true; }  // there is nothing of its own to cancel

  ColumnFields columnFields() override;
  void useClientBuffers(std::vector<ComPtr<CQEClientBindingInfo>> buffers) override;
  bool usesClientBuffer(std::size_t column) const override;

  Landing move(RowMove move) override;
  RowConditions conditions() override { return conditions_; }
  void read(std::size_t column, Variant& value) override { value = *keptValue(column); }
  const Variant* keptValue(std::size_t column) override;
  ComPtr<IQEParameterValues> parameterOutputValues() override;

 private:
  struct Node;

  std::unique_ptr<Node> makeNode(ComPtr<CQERowset> rowset);
  void findColumns();

  bool moveToFirst(Node& node);
  bool moveToNext(Node& node, bool childrenFirst);
  bool moveChildren(Node& parent, bool (JoinedRows::*find)(Node&));
  bool findChildRows(Node& parent);
  bool findNextChildRows(Node& parent);
  bool startLinked(Node& parent);
  bool startOneAtATime(Node& parent, std::size_t from);
  bool turnUnlinked(Node& parent);
  bool turnCombinations(Node& parent);
  bool turnSideBySide(Node& parent);
  bool moveOrUseNulls(Node& child);

  const RowConditions conditions_;
  std::vector<ComPtr<CQERowset>> rowsets_;         // the root first, then each child with those below it
  std::vector<const CQERowset*> requiredRowsets_;  // a joined row is left out when one of these shows nulls
  const std::unique_ptr<Node> root_;
  std::vector<CQERowsetColumn*> columns_;
  std::vector<ComPtr<CQEClientBindingInfo>> clientBuffers_;
  ComPtr<IQEParameterValues> parameterOutputValues_;
  bool isPending_ = false;  // the root is still opening
  bool isOnRow_ = false;    // else columns aren't read: a rowset without a row would move to one
};

ComPtr<IQERowset> makeJoinedRowset(ComPtr<IQERowset> root, const SessionLink& session, bool isCaseSensitive,
                                   RowConditions conditions);

}  // namespace tv
