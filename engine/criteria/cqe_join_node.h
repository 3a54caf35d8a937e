/*
 * Keeps one node of a join tree: the join's type, its links and, for each of its two sides, a
 * table and a subtree. Trees arise when a node is set as the subtree of another. Setting one part
 * leaves the others as they are, so a side's table stays when its subtree is set. Parts are read
 * through partGetter, while the two enumerations always have a value and use the plain getter.
 */
#pragma once

#include <tvqe/joins.h>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

class CQEJoinNode final : public EngineObject<IQEJoinNode>, public SavedPart {
 public:
  explicit CQEJoinNode(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_JoinType(QEJoinTypeEnum* type) override { return getter(type, joinType_); }
  HRESULT put_JoinType(QEJoinTypeEnum type) override { return setter(joinType_, type); }
  HRESULT get_FromTable(IQETable** table) override { return partGetter(table, fromTable_); }
  HRESULT put_FromTable(IQETable* table) override { return setter(fromTable_, table); }
  HRESULT get_ToTable(IQETable** table) override { return partGetter(table, toTable_); }
  HRESULT put_ToTable(IQETable* table) override { return setter(toTable_, table); }
  HRESULT get_FromSubTree(IQEJoinNode** join) override { return partGetter(join, fromSubTree_); }
  HRESULT put_FromSubTree(IQEJoinNode* join) override { return setter(fromSubTree_, join); }
  HRESULT get_ToSubTree(IQEJoinNode** join) override { return partGetter(join, toSubTree_); }
  HRESULT put_ToSubTree(IQEJoinNode* join) override { return setter(toSubTree_, join); }
  HRESULT get_Links(IQELinkNode** links) override { return partGetter(links, links_); }
  HRESULT put_Links(IQELinkNode* links) override { return setter(links_, links); }
  HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* enforced) override { return getter(enforced, enforced_); }
  HRESULT put_EnforceJoin(QETableJoinEnforcedEnum enforced) override { return setter(enforced_, enforced); }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  // Whoever walks a join tree asks for every part, so a missing one is a failure without an error object.
  template <class Interface>
  HRESULT partGetter(Interface** out, const ComPtr<Interface>& part) const {
    // A failure of getter is passed on unchanged. Only its success with an empty part becomes
    // E_FAIL, so callers can't take S_OK with a null pointer for an answer.
    const HRESULT result = getter(out, part);
    return result == S_OK && !part ? E_FAIL : result;
  }

  QEJoinTypeEnum joinType_ = QEUnknownJoin;
  QETableJoinEnforcedEnum enforced_ = QETableJoinEnforcedNotEnforced;
  // These references keep the parts alive as long as the node holds them. Until a part is set,
  // reading it gives E_FAIL.
  ComPtr<IQETable> fromTable_;
  ComPtr<IQETable> toTable_;
  ComPtr<IQEJoinNode> fromSubTree_;
  ComPtr<IQEJoinNode> toSubTree_;
  ComPtr<IQELinkNode> links_;
};

}  // namespace tv
