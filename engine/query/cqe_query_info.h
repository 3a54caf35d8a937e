#pragma once

#include <tvqe/query.h>

#include <vector>

#include "core/object_base.h"
#include "core/persistent.h"
#include "query/query_parts.h"

namespace tv {

class CQEConnection;

// The description of one query. The rowsets that run it are its children in the object tree.
class CQEQueryInfo final : public EngineTreeObject<IQEQueryInfo, Persistent> {
 public:
  explicit CQEQueryInfo(SessionLink session) : EngineTreeObject(std::move(session)), parts_(sessionLink()) {}

  HRESULT get_RequiredFields(IQEFields** fields) override { return getter(fields, parts_.requiredFields); }
  HRESULT get_SortFields(IQESortFields** fields) override { return getter(fields, parts_.sortFields); }
  HRESULT get_GroupFields(IQEFields** fields) override { return getter(fields, parts_.groupFields); }
  HRESULT get_DetailFields(IQEFields** fields) override { return getter(fields, parts_.detailFields); }
  HRESULT get_ParameterInputValues(IQEParameterValues** values) override {
    return getter(values, parts_.parameterInputValues);
  }
  HRESULT get_RangeInfo(IQERangeInfoNode** criteria) override { return objectGetter(criteria, parts_.rangeInfo); }
  HRESULT put_RangeInfo(IQERangeInfoNode* criteria) override { return setter(parts_.rangeInfo, criteria); }
  HRESULT get_GroupRangeInfo(IQERangeInfoNode** criteria) override {
    return objectGetter(criteria, parts_.groupRangeInfo);
  }
  HRESULT put_GroupRangeInfo(IQERangeInfoNode* criteria) override { return setter(parts_.groupRangeInfo, criteria); }
  HRESULT get_JoinInfo(IQEJoinNode** join) override { return objectGetter(join, parts_.joinInfo); }
  HRESULT put_JoinInfo(IQEJoinNode* join) override { return setter(parts_.joinInfo, join); }
  HRESULT get_Links(IQELinks** links) override { return getter(links, parts_.links); }
  HRESULT get_TopNInfos(IQETopNInfos** infos) override { return getter(infos, parts_.topNInfos); }
  HRESULT get_SelectDistinctRecords(VARIANT_BOOL* distinct) override {
    return getter(distinct, parts_.selectDistinctRecords);
  }
  HRESULT put_SelectDistinctRecords(VARIANT_BOOL distinct) override {
    return setter(parts_.selectDistinctRecords, distinct != VARIANT_FALSE);
  }
  HRESULT get_QueryOptions(IQEQueryOptions** options) override;

  // ---- The connection that it reads from: that of the first required field of a table ----
  HRESULT get_Properties(IQEProperties** properties) override;
  HRESULT get_ChildConnections(IQEConnection* parent, IQEConnections** connections) override;
  HRESULT Open(IQEConnection* parent, QEOpenConnectionOptionEnum options) override;

  // ---- Running it ----
  HRESULT OpenRowset(QEOpenRowsetOptionEnum options, IQERowset** rowset) override;
  HRESULT OpenRowsetWithBindingInfo(VARIANT bindings, QEOpenRowsetOptionEnum options, IQERowset** rowset) override;
  HRESULT BuildCommands(VARIANT_BOOL forDisplay, VARIANT* commands) override;

  // Defined in semlar_view/.
  HRESULT get_HiddenFields(IQEFields** fields) override;

  QueryParts& parts() { return parts_; }
  // The rows, of which nothing is read yet.
  ComPtr<IQERowset> open(const VARIANT& bindings, QEOpenRowsetOptionEnum options);

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  // Those of the required fields of tables, in their order.
  std::vector<ComPtr<IQEConnection>> findConnections() const;
  std::vector<ComPtr<CQEConnection>> findOwnConnections() const;  // those among them that the engine has made
  ComPtr<IQEConnection> findConnection() const;  // the first of them
  IQEConnections* connectionsUsed(IQEConnection* parent);

  QueryParts parts_;
  // As first asked for; they don't follow the query.
  ComPtr<IQEProperties> properties_;
  ComPtr<IQEConnections> connectionsUsed_;
  std::uint32_t connectionsUsedNumber_ = 0;  // of their parent's children
};

}  // namespace tv
