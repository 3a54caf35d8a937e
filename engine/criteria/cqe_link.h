/*
 * Holds one join between two fields as plain state: the fields, the operator that compares them,
 * the join type and whether the join is enforced. The properties hand their member to shared
 * getter and setter helpers, and none of them looks at another, so a host can put them in any
 * order. Until a host changes it, a new link is an inner join on equality that is not enforced.
 */
#pragma once

#include <tvqe/joins.h>

#include "core/collection.h"
#include "core/persistent.h"

namespace tv {

class CQELink final : public EngineObject<IQELink, Persistent> {
 public:
  explicit CQELink(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_FromField(IQEField** field) override { return objectGetter(field, fromField_); }
  HRESULT put_FromField(IQEField* field) override { return setter(fromField_, field); }
  HRESULT get_ToField(IQEField** field) override { return objectGetter(field, toField_); }
  HRESULT put_ToField(IQEField* field) override { return setter(toField_, field); }
  HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) override { return getter(linkOperator, operator_); }
  HRESULT put_LinkOperator(QELinkOperatorEnum linkOperator) override { return setter(operator_, linkOperator); }
  HRESULT get_JoinType(QEJoinTypeEnum* type) override { return getter(type, joinType_); }
  HRESULT put_JoinType(QEJoinTypeEnum type) override { return setter(joinType_, type); }
  HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* enforced) override { return getter(enforced, enforced_); }
  HRESULT put_EnforceJoin(QETableJoinEnforcedEnum enforced) override { return setter(enforced_, enforced); }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  // Both are null in a new link. The link keeps a reference to a field for as long as it holds it.
  ComPtr<IQEField> fromField_;
  ComPtr<IQEField> toField_;
  QELinkOperatorEnum operator_ = QEEqualLink;
  QEJoinTypeEnum joinType_ = QEInnerJoin;
  QETableJoinEnforcedEnum enforced_ = QETableJoinEnforcedNotEnforced;
};

using CQELinks = QEObjectCollection<IQELinks, IQELink>;

}  // namespace tv
