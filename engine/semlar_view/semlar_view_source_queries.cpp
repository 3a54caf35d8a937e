#include <algorithm>

#include "core/connection_properties.h"
#include "core/messages.h"
#include "core/running_call.h"
#include "opening/open_rowsets.h"
#include "planner/query_plan.h"
#include "query/query_walks.h"
#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_capabilities.h"
#include "semlar_view/view_rows.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

constexpr std::int32_t rightToSeeCommands = 1;

const QueryParts& partsOf(IQEQueryInfo& query) {
  auto* const own = engineObjectPointer<CQEQueryInfo>(&query);
  if (!own) throw QEException(E_INVALIDARG);
  return own->parts();
}

void addUsage(const QueryNode& node, bool isRoot, UniqueObjects<IQEConnection>& connections, ViewUsage& usage) {
  connections.add(node.connection);
  if (node.query) {
    const QueryParts& parts = node.query->parts();
    for (const auto& table : CollectQueryTables(parts, true)) usage.tables.push_back(table);
    usage.sortsBelowTheRoot |= !isRoot && parts.sortFields->size() > 0;
    usage.readsUnfinishedRows |= parts.type != QueryType_Tables || parts.evaluateCriteriaInEngine;
  }
  for (const auto& child : node.children) addUsage(*child, false, connections, usage);
}

// How the query would run.
ViewUsage usageOf(SemlarViewSource& view, IQEQueryInfo& query) {
  const ViewQuery translated = translateQuery(view, partsOf(query), ViewQueryUse::Capabilities);
  // Whether it can be grouped is what is being asked.
  const QueryPlan plan = PlanQuery(translated.query->parts(), view.connection().session(), {.refusesGroups = false});
  if (!plan.root) throw QEException(view.connection().report(E_FAIL));
  ViewUsage usage{.summarizesComputedFields = translated.summarizesComputedFields,
                  .sortsByComputedFields = translated.sortsByComputedFields,
                  .groupsByComputedFields = translated.groupsByComputedFields};
  UniqueObjects<IQEConnection> connections;
  addUsage(*plan.root, true, connections, usage);
  usage.connections = connections.objects();
  return usage;
}

}  // namespace

ViewQuery SemlarViewSource::translate(IQEQueryInfo& query, bool isCaseSensitive) {
  prepare();
  const RunningCall call(&connection_);  // the data connections' sinks run code of the host, too
  dataConnections_.openAll();
  ViewQuery translated = translateQuery(*this, partsOf(query), ViewQueryUse::Rows, isCaseSensitive);
  if (!translated.unsuitedParameters.empty()) {
    const std::vector<ComPtr<IQETable>> tables = usageOf(*this, query).tables;
    for (const auto& [parameter, result] : translated.unsuitedParameters)
      if (std::ranges::find(tables, ask(parameter.get(), &IQEParameter::get_table)) != tables.end())
        throw QEException(result, message::unsuitedParameter, ask(parameter.get(), &IQEParameter::get_Name));
  }
  // Several sources can't group together. Hosts are told so and do it themselves, unless they want summaries.
  const auto& groups = translated.query->parts().groupFields;
  if (groups->size() > 0 && !translated.hasSummaries) {
    const auto grouping =
        findItem<IQEProperty>(propertiesFor(query).get(), Variant(loadMessage(capability::canPushDownGrouping)));
    if (ask(grouping.get(), &IQEProperty::get_Value).boolVal == VARIANT_FALSE) groups->removeAllObjects();
  }
  return translated;
}

ComPtr<IQERowset> SemlarViewSource::openQuery(IQEQueryInfo& query, QEOpenRowsetOptionEnum options) {
  const bool isCaseSensitive = (options & QEOpenRowset_CaseSensitiveStringData) != 0;
  ViewQuery translated = translate(query, isCaseSensitive);
  const auto showAs = [&](const ComPtr<IQERowset>& rows, std::vector<ViewColumn> columns,
                          ComPtr<IQERangeInfoNode> selection) {
    auto own = engineObject<CQERowset>(rows.get());
    if (!own) throw QEException(connection_.report(E_POINTER));
    return make<CQERowset>(connection_.sessionLink(),
                           RowsetDescription{.isCaseSensitive = isCaseSensitive, .tellsOfMoves = false},
                           std::make_unique<ViewRows>(*this, std::move(own), std::move(columns), std::move(selection)));
  };

  const auto flat = static_cast<QEOpenRowsetOptionEnum>(options | QEOpenRowset_CreateComposite);
  const auto rows = translated.query->open(Variant(), flat);
  if (!translated.selection && !translated.arrangement.isNeeded())
    return showAs(rows, std::move(translated.columns), nullptr);
  std::vector<ViewColumn> required;
  for (std::size_t i = 0; i < translated.requiredCount; ++i)
    required.push_back({translated.columns[i].field, {translated.columns[i].field}});
  ComPtr<IQERowset> own = showAs(rows, std::move(translated.columns), translated.selection);
  own = arranged(std::move(own), translated.arrangement, isCaseSensitive, connection_.sessionLink());
  return showAs(own, std::move(required), nullptr);
}

void SemlarViewSource::checkPlanned() { throw QEException(QE_E_SV_PROCESS_FAILED, message::semlarViewNotProcessed); }

ComPtr<IQEQueryInfo> SemlarViewSource::translationOf(IQEQueryInfo& query) {
  prepare();
  VARIANT_BOOL isGranted = VARIANT_FALSE;
  const auto rights = tv::query<IRepositoryRights>(getTableModel());
  const auto userId = dataConnections_.currentUser(calls());
  if (!rights || !userId || FAILED(rights->HasRight(rightToSeeCommands, *userId, &isGranted)) || !isGranted)
    throw QEException(QE_E_NO_VIEW_RIGHT);
  return translate(query).query;
}

ComPtr<IQEProperties> SemlarViewSource::propertiesFor(IQEQueryInfo& query) {
  prepare();
  dataConnections_.openAll();
  const auto properties = make<CQEProperties>(connection_.sessionLink());
  addViewCapabilities(*properties, usageOf(*this, query));
  return properties;
}

ComPtr<IQEConnections> SemlarViewSource::connectionsUsed(IQEQueryInfo* query) {
  if (!query) throw QEException(connection_.report(E_POINTER));
  prepare();
  const auto connections = make<CQEConnections>(connection_.sessionLink());
  for (const auto& connection : usageOf(*this, *query).connections) connections->addObject(connection.get());
  return connections;
}

}  // namespace tv
