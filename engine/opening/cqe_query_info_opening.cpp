/*
 * Opens the rowset of a query and lists the command texts that the query runs. Both first ask the
 * query's own connections, whose source may answer for the whole query; only then are parts_
 * planned into a tree of nodes. Opening turns that tree into rowsets, flattens and arranges them,
 * and moves to the first row. Listing commands walks the tree and collects one text per node.
 */
#include "core/messages.h"
#include "core/variants.h"
#include "opening/open_rowsets.h"
#include "query/cqe_query_info.h"
#include "query/prepare_query.h"

namespace tv {
namespace {

std::u16string commandOf(const QueryNode& node, bool isRoot, bool forDisplay, const SessionRef& session) {
  if (node.rowsetTable) return ask(node.rowsetTable.get(), &IQETable::get_RowsetCommandText);
  const auto connection = connectionOf(node, session);
  if (!connection->dbDll()) throw QEException(E_UNEXPECTED, message::noDatabaseDll);
  PreparedQuery query = PrepareQuery(node.query->parts(), session);
  if (query.criteria) query.select(query.criteria.get(), session);
  std::u16string text;
  Owned<DbErrorInfo> error;
  const DbErr status = connection->dbDll()->DbBuildCommand(connection->logonHandle(), query.definition.get(),
                                                           &query.options->read(isRoot), forDisplay, text, &error);
  // A driver that can't build texts is no failure: the node then keeps whatever is in `text`, so
  // the list still has an entry for it.
  if (status != DbErr_NoError && status != DbErr_NotImplemented)
    throw QEException(ReportDriverError(session, status, error));
  return text;
}

void appendCommands(std::vector<std::u16string>& commands, const QueryNode& node, bool isRoot, bool forDisplay,
                    const SessionRef& session) {
  // Parents come before their children, depth first: a root with children A and B, where A has a
  // child A1, gives root, A, A1, B.
  commands.push_back(commandOf(node, isRoot, forDisplay, session));
  for (const auto& child : node.children) appendCommands(commands, *child, false, forDisplay, session);
}

}  // namespace

HRESULT CQEQueryInfo::OpenRowset(QEOpenRowsetOptionEnum options, IQERowset** rowset) {
  return answer(rowset, [&] { return atFirstRow(open(Variant(), options)); });
}

HRESULT CQEQueryInfo::OpenRowsetWithBindingInfo(VARIANT bindings, QEOpenRowsetOptionEnum options, IQERowset** rowset) {
  return answer(rowset, [&] {
    auto opened = open(bindings, options);
    ThrowIfFailed(opened->SetupClientBindingInfo(bindings));
    return atFirstRow(std::move(opened));
  });
}

ComPtr<IQERowset> CQEQueryInfo::open(const VARIANT& bindings, QEOpenRowsetOptionEnum options) {
  // The first source that returns a rowset wins, and planning, flattening and arranging are
  // skipped.
  for (const auto& connection : findOwnConnections())
    if (auto rowset = connection->source().openQuery(*this, options)) return rowset;
  const auto has = [&](QEOpenRowsetOptionEnum option) { return (options & option) != 0; };
  // Kept in parts_, so it also holds for a later BuildCommands on this object.
  parts_.caseSensitiveStringData = has(QEOpenRowset_CaseSensitiveStringData);
  const QueryPlan plan = PlanQuery(parts_, session(),
                                   {.joinsRows = has(QEOpenRowset_CreateComposite),
                                    .isAsynchronous = has(QEOpenRowset_Asynchronous),
                                    .scrollableCursorRequired = has(QEOpenRowset_ScrollableCursorRequired),
                                    .bookmarksRequired = has(QEOpenRowset_BookmarksRequired),
                                    .caseSensitiveStringData = parts_.caseSensitiveStringData});
  if (!plan.root) throw QEException(QE_E_QUERY, message::queryWithoutFields);
  auto rowset = openNode(*plan.root, bindings, session(), has(QEOpenRowset_CreateComposite));
  // Joining must come before arranging: a sort or a limit on rows is meant for the joined rows,
  // not for those of one node.
  rowset = flattened(std::move(rowset), options, sessionLink(), plan.recordSelection, parts_.parameterInputValues);
  return arranged(std::move(rowset), plan.arrangement, parts_.caseSensitiveStringData, sessionLink());
}

HRESULT CQEQueryInfo::BuildCommands(VARIANT_BOOL forDisplay, VARIANT* commands) {
  // Emptied right after this check, so that a caller gets an empty VARIANT when something fails
  // later.
  if (!commands) return report(E_POINTER);
  *commands = {};
  return method([&] {
    for (const auto& connection : findOwnConnections())
      if (const auto translation = connection->source().translationOf(*this))
        return translation->BuildCommands(forDisplay, commands);
    const QueryPlan plan = PlanQuery(parts_, session(), {});
    if (!plan.root) return report(E_FAIL);
    std::vector<std::u16string> texts;
    // One node gives a plain string, three nodes give an array of three strings.
    appendCommands(texts, *plan.root, true, forDisplay != VARIANT_FALSE, session());
    *commands = (texts.size() == 1 ? Variant(texts[0]) : Variant(StringVectorToSafeArray(texts), VT_BSTR)).detach();
    return S_OK;
  });
}

}  // namespace tv
