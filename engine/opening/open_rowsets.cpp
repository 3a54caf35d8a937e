/*
 * Turns the nodes of a query plan into rowsets. openNode opens the rows of one node, from its
 * table's command or through the driver of its connection, then does the same for the nodes below
 * and attaches them as children. The caller may then pass the root through flattened, which joins
 * the tree into one rowset, and arranged, which puts a sorting or limiting layer on top.
 * atFirstRow comes last, as it is the step that asks for a row.
 */
#include "opening/open_rowsets.h"

#include "core/getters.h"
#include "core/record_formula.h"
#include "query/prepare_query.h"
#include "rowset/driver/driver_rows.h"
#include "rowset/joining/joined_rows.h"
#include "rowset/joining/keyed_rows.h"
#include "rowset/keeping/arranged_rows.h"
#include "rowset/keeping/rowset_rows.h"
#include "rowset/surface/cqe_rowset.h"
#include "rowset/surface/cqe_rowset_columns.h"
#include "session/tables/cqe_table.h"

namespace tv {
namespace {

// Whether the field's value in a record is the same whichever other records are read, and whenever.
bool belongsToRecord(IQEField* field) {
  // Fields of the database qualify, expressions only if their text is a record formula, and all
  // other kinds don't.
  const QEFieldKindEnum kind = ask(field, &IQEField::get_FieldKind, QEFieldKind_Unknown);
  if (kind != QEFieldKind_Expression) return kind == QEFieldKind_Database;
  return IsRecordFormula(ask(query<IQEExpressionField>(field).get(), &IQEExpressionField::get_ExpressionText));
}

// Whether all rows of a query, fetched at once, hold those of each look-up among them.
bool isPlain(const QueryParts& query) {
  for (std::size_t i = 0; i < query.requiredFields->size(); ++i)
    if (!belongsToRecord(query.requiredFields->item(i))) return false;
  const bool readsTables = query.type == QueryType_Tables || query.type == QueryType_UnlinkableTable;
  // A limit counts over the whole query: with one of 100 records, fetching all at once could miss
  // rows that a look-up of a single key would find. Groups and top-N selections likewise depend on
  // which records are read together. A maximum of 0 is no limit.
  return readsTables && query.groupFields->size() == 0 && query.topNInfos->size() == 0 && !query.groupRangeInfo &&
         (query.options->readsAllRecords ||
          ask(query.options->hostOptions.get(), &IQEQueryOptions::get_MaxRecordsToRead) == 0);
}

// Another query may read the same table, so that its own rowset isn't the one to be filtered or to get children.
ComPtr<IQERowset> openTableRows(const QueryNode& node, const VARIANT& bindings, bool areLookedUp) {
  const QueryParts& query = node.query->parts();
  const Variant values = ParameterValuesToVariant(query.parameterInputValues.get());
  const auto table = engineObject<CQETable>(node.rowsetTable.get());
  const auto options = static_cast<QEOpenRowsetOptionEnum>(
      (query.options->scrollableCursorRequired ? QEOpenRowset_ScrollableCursorRequired : QEOpenRowset_Default) |
      (query.options->bookmarksRequired ? QEOpenRowset_BookmarksRequired : QEOpenRowset_Default));
  // Running the table's command gives a rowset of this query's own. Only if that yields none is
  // the table's shared rowset used.
  auto rowset = engineObject<CQERowset>((table ? table->runCommand(bindings, values, options) : nullptr).get());
  if (!rowset) {
    ComPtr<IQERowset> shared;
    ThrowIfFailed(node.rowsetTable->get_RowsetWithBindingInfo(bindings, values, shared.put()));
    auto own = engineObject<CQERowset>(shared.get());
    // A rowset of another implementation can't be wrapped, so it is returned as it came, without
    // the steps below.
    if (!own) return shared;
    auto fields = itemsOf<IQEField>(ask(node.rowsetTable.get(), &IQETable::get_Fields).get());
    // Taken before `own` is moved into the new rowset's rows.
    const SessionLink session = own->sessionLink();
    rowset = make<CQERowset>(session,
                             RowsetDescription{.name = ask(node.rowsetTable.get(), &IQETable::get_Name),
                                               .connection = node.connection},
                             std::make_unique<RowsetRows>(std::move(own), std::move(fields)));
  }
  // The command may have lost some since the query was made.
  for (std::size_t i = 0; i < query.requiredFields->size(); ++i) {
    // Looked up only to fail here, while opening, if a required field has no column.
    ComPtr<IQERowsetColumn> column;
    ThrowIfFailed(rowset->columns()->get_Item(Variant(query.requiredFields->item(i)), column.put()));
  }
  if (areLookedUp)
    rowset->wrapSource([&](std::unique_ptr<RowSource> rows) {
      return std::make_unique<KeyedRows>(rowset->sessionLink(), std::move(rows));
    });
  // The command got bindings and parameter values but not the query's range, so the rowset has to
  // select the records itself.
  rowset->select({query.rangeInfo, ComPtr<IQEParameterValues>(query.parameterInputValues.get())},
                 query.caseSensitiveStringData);
  return rowset;
}

ComPtr<IQERowset> openRows(const QueryNode& node, const VARIANT& bindings, const SessionRef& session, bool joinsRows,
                           bool isChild) {
  // The root is read through, not looked up, and without joining the children are ordinary rowsets
  // that hosts may use.
  const bool areLookedUp = joinsRows && isChild;
  if (node.rowsetTable) return openTableRows(node, bindings, areLookedUp);
  const auto connection = connectionOf(node, session);
  // A function because a plain query needs two independent sources, each with its own prepared
  // query.
  const auto open = [&] {
    auto rows = std::make_unique<DriverRows>(connection, PrepareQuery(node.query->parts(), session));
    // A root without children stays as it is even when joining was asked for: nothing gets joined,
    // so hosts see this very rowset.
    if (joinsRows && (isChild || !node.children.empty())) rows->goForwardOnly();
    return rows;
  };
  std::unique_ptr<RowSource> rows = open();
  // A plain query gets a second source, since all its rows fetched at once can serve any look-up.
  // A stored procedure gets keyed rows over one source. Other looked-up queries, such as grouped
  // ones, keep the driver's rows unwrapped.
  if (areLookedUp && isPlain(node.query->parts()))
    rows = std::make_unique<KeyedRows>(connection->sessionLink(), std::move(rows), open());
  else if (areLookedUp && node.query->parts().type == QueryType_StoredProcedure)
    rows = std::make_unique<KeyedRows>(connection->sessionLink(), std::move(rows));
  const auto rowset = make<CQERowset>(
      connection->sessionLink(),
      RowsetDescription{.connection = node.connection, .isCaseSensitive = node.query->parts().caseSensitiveStringData},
      std::move(rows));
  node.query->addChild(rowset.get());  // lives for as long as its rowset
  return rowset;
}

}  // namespace

ComPtr<CQEConnection> connectionOf(const QueryNode& node, const SessionRef& session) {
  auto connection = engineObject<CQEConnection>(node.connection.get());
  // Covers a connection that isn't the engine's own as well as a node without a query, so callers
  // may use both results unchecked.
  if (!connection || !node.query) throw QEException(ReportError(session, E_UNEXPECTED));
  connection->source().checkPlanned();
  return connection;
}

ComPtr<IQERowset> openNode(const QueryNode& node, const VARIANT& bindings, const SessionRef& session, bool joinsRows,
                           bool isChild) {
  auto rowset = openRows(node, bindings, session, joinsRows, isChild);
  const auto hierarchy = query<IQERowsetHierarchy>(rowset);
  // May be null for a rowset of another implementation. That is accepted for a node without
  // children and an error for one with them.
  if (hierarchy) {
    hierarchy->put_ChildLookupOrder(node.childLookupOrder);
    if (const auto own = engineObject<CQERowset>(rowset.get()); own && node.mustHaveRow) own->requireRow();
    hierarchy->put_DoOuterJoinWithParent(node.doOuterJoinWithParent ? VARIANT_TRUE : VARIANT_FALSE);
  }
  for (const auto& child : node.children) {
    // Returns with its own children attached, so the tree is built from the leaves up.
    const auto childRowset = openNode(*child, bindings, session, joinsRows, true);
    if (!hierarchy) throw QEException(ReportError(session, E_POINTER));
    // The links are kept in the child's node, as each child has one parent but a parent may have
    // several children.
    ThrowIfFailed(hierarchy->AttachChildRowset(childRowset.get(), child->parentLinks.get()));
  }
  return rowset;
}

ComPtr<IQERowset> flattened(ComPtr<IQERowset> rowset, QEOpenRowsetOptionEnum options, const SessionLink& session,
                            const ComPtr<IQERangeInfoNode>& recordSelection,
                            const ComPtr<IQEParameterValues>& parameterValues) {
  const auto children = ask(rowset.get(), &IQERowset::get_ChildRowsets);
  // Without children there is nothing to join, and the rowset goes back unchanged.
  if (!(options & QEOpenRowset_CreateComposite) || ask(children.get(), &IQERowsets::get_Count) == 0) return rowset;
  return makeJoinedRowset(std::move(rowset), session, (options & QEOpenRowset_CaseSensitiveStringData) != 0,
                          {recordSelection, parameterValues});
}

ComPtr<IQERowset> arranged(ComPtr<IQERowset> rowset, const RowArrangement& arrangement, bool isCaseSensitive,
                           const SessionLink& session) {
  auto own = engineObject<CQERowset>(rowset.get());
  // Also returned unchanged if it isn't the engine's own, as ArrangedRows reads from a CQERowset.
  if (!own || !arrangement.isNeeded()) return rowset;
  // The new rowset takes the place of the old one, so it carries on its name.
  std::u16string name = ask(rowset.get(), &IQERowset::get_Name);
  return make<CQERowset>(session, RowsetDescription{.name = std::move(name), .isCaseSensitive = isCaseSensitive},
                         std::make_unique<ArrangedRows>(std::move(own), arrangement, isCaseSensitive));
}

ComPtr<IQERowset> atFirstRow(ComPtr<IQERowset> rowset) {
  // The engine's own move makes no error object for a rowset that is merely empty.
  const auto own = engineObject<CQERowset>(rowset.get());
  const HRESULT result = own ? own->move(QEMoveFirst) : rowset->MoveFirst();
  // An empty rowset, or a null as the value to look up, just means that there is no first row.
  // Other failures throw.
  if (result != QE_E_ROWSET_EMPTY && result != QE_E_NULL_LOOKUP_VALUE) ThrowIfFailed(result);
  return rowset;
}

}  // namespace tv
