#include "opening/open_rowsets.h"

#include "core/getters.h"
#include "query/prepare_query.h"
#include "rowset/cqe_rowset.h"
#include "rowset/driver_rows.h"
#include "rowset/joined_rows.h"

namespace tv {
namespace {

ComPtr<IQERowset> openRows(const QueryNode& node, const VARIANT& bindings, const SessionRef& session) {
  if (node.rowsetTable) {
    ComPtr<IQERowset> rowset;
    const Variant values = ParameterValuesToVariant(node.query->parts().parameterInputValues.get());
    ThrowIfFailed(node.rowsetTable->get_RowsetWithBindingInfo(bindings, values, rowset.put()));
    return rowset;
  }
  const auto connection = engineObject<CQEConnection>(node.connection.get());
  if (!connection || !node.query) throw QEException(ReportError(session, E_UNEXPECTED));
  const auto rowset = make<CQERowset>(
      connection->sessionLink(),
      RowsetDescription{.connection = node.connection, .isCaseSensitive = node.query->parts().caseSensitiveStringData},
      std::make_unique<DriverRows>(connection, PrepareQuery(node.query->parts(), session)));
  node.query->addChild(rowset.get());  // lives for as long as its rowset
  return rowset;
}

}  // namespace

ComPtr<IQERowset> openNode(const QueryNode& node, const VARIANT& bindings, const SessionRef& session) {
  auto rowset = openRows(node, bindings, session);
  const auto hierarchy = query<IQERowsetHierarchy>(rowset);
  if (hierarchy) {
    hierarchy->put_ChildLookupOrder(node.childLookupOrder);
    hierarchy->put_DoOuterJoinWithParent(node.doOuterJoinWithParent ? VARIANT_TRUE : VARIANT_FALSE);
  }
  for (const auto& child : node.children) {
    const auto childRowset = openNode(*child, bindings, session);
    if (!hierarchy) throw QEException(ReportError(session, E_POINTER));
    ThrowIfFailed(hierarchy->AttachChildRowset(childRowset.get(), child->parentLinks.get()));
  }
  return rowset;
}

ComPtr<IQERowset> flattened(ComPtr<IQERowset> rowset, QEOpenRowsetOptionEnum options, const SessionLink& session,
                            const ComPtr<IQERangeInfoNode>& recordSelection,
                            const ComPtr<IQEParameterValues>& parameterValues) {
  const auto children = ask(rowset.get(), &IQERowset::get_ChildRowsets);
  if (!(options & QEOpenRowset_CreateComposite) || ask(children.get(), &IQERowsets::get_Count) == 0) return rowset;
  return makeJoinedRowset(std::move(rowset), session, (options & QEOpenRowset_CaseSensitiveStringData) != 0,
                          {recordSelection, parameterValues});
}

ComPtr<IQERowset> atFirstRow(ComPtr<IQERowset> rowset) {
  const HRESULT result = rowset->MoveFirst();
  if (result != QE_E_ROWSET_EMPTY && result != QE_E_NULL_LOOKUP_VALUE) ThrowIfFailed(result);
  return rowset;
}

}  // namespace tv
