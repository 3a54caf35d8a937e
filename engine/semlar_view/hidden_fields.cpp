/*
 * Finds the fields that the repository's row filters need but a query doesn't deliver, and offers
 * them as fields of a hidden table. get_HiddenFields gets from the first required field to its
 * connection and view, collects the fields in use and hands both lists to findHiddenFields. That
 * loads the view, asks for the filters that apply to the used fields, and drops what is delivered
 * or already added. The descriptions are also left with the view, which answers from them when the
 * hidden table's fields are asked for.
 */
#include "semlar_view/hidden_fields.h"

#include <unordered_set>

#include "core/report_objects.h"
#include "query/cqe_query_info.h"
#include "query/query_walks.h"
#include "semlar_view/field_definitions.h"
#include "semlar_view/view_fields.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

// In the order of the filters, of which several may need one field.
std::vector<ComPtr<IFieldDefinition>> filterFields(SemlarViewSource& view, const ComPtr<IReportFields>& used) {
  const RepositoryCalls calls = view.calls();
  ComPtr<IRowFilterSet> filters;
  calls.check(view.getViewMetaData()->GetRowFilters(currentRepositoryUser, used.get(), filters.put()));
  // No filter set means that nothing further is needed; it isn't an error.
  if (!filters) return {};

  const auto metaData = view.getTableModelMetaData(view.view().get());
  std::vector<ComPtr<IFieldDefinition>> all;
  for (const auto& item : calls.items(calls.get(filters, &IRowFilterSet::get_Filters))) {
    const auto filter = query<IRowFilter>(item);
    if (!filter) continue;
    ComPtr<IRepositoryCollection<IFieldDefinition>> fields;
    calls.check(metaData->GetFilterFields(filter.get(), 0, fields.put()));
    for (auto& field : calls.items(fields)) all.push_back(std::move(field));
  }
  return all;
}

}  // namespace

ComPtr<IQEFields> findHiddenFields(SemlarViewSource& view, const FieldUse& use) {
  // Has to come before the scope and the filters: openView refuses to load within running calls,
  // and filterFields relies on the view that it finds.
  view.openView();
  const RepositoryScope scope = view.scope();
  const auto needed = filterFields(view, definitionsOf(view.session(), use.used));

  std::unordered_set<std::u16string> deliveredIds;
  for (const auto& field : use.delivered) deliveredIds.insert(read(*field, &IQEField::get_Id));

  // Fields are told apart by their CUID here, so two with the same name may stand side by side.
  const auto hidden = make<CQEFields>(view.connection().sessionLink(), CollectionSettings{.allowDuplicateNames = true});
  const auto table = view.makeHiddenTable();
  MetaDataFields fields(view.calls(), table);
  std::vector<FieldDescription> descriptions;
  for (const auto& definition : needed) {
    // A definition that is no repository object makes get throw E_POINTER. Without an id it
    // couldn't be compared with the delivered fields.
    const auto id = view.calls().get(query<IRepositoryObject>(definition), &IRepositoryObject::get_CUID);
    if (deliveredIds.contains(id)) continue;
    if (!use.includesReferences && query<IFieldReference>(definition)) continue;
    const auto added = fields.add(definition);
    if (!added.field) throw QEException(view.connection().report(E_FAIL));
    // Where the filters need A, B and again A, the second A comes back with isNew false, and the
    // result holds A and B once each.
    if (!added.isNew) continue;
    hidden->addObject(added.field.get());
    descriptions.push_back(added.field->description());
  }
  // Called even when the list is empty, so the view is told of that result too.
  view.setHiddenFields(std::move(descriptions));
  return hidden->size() > 0 ? hidden : nullptr;
}

HRESULT CQEQueryInfo::get_HiddenFields(IQEFields** fields) {
  return answer(fields, [&]() -> ComPtr<IQEFields> {
    // The first field says which connection the query is on.
    FieldUse use{.delivered = itemsOf<IQEField>(parts_.requiredFields.get()), .includesReferences = false};
    // Guards the call of front() below: a query without required fields can't be traced to a
    // connection.
    if (use.delivered.empty()) throw QEException(DISP_E_BADINDEX);
    const auto column = query<IQEDatabaseField>(use.delivered.front());
    const auto table = ask(column.get(), &IQEDatabaseField::get_table);
    const auto connection = ask(table.get(), &IQETable::get_Connection);
    if (!connection) throw QEException(report(E_FAIL));
    SemlarViewSource* const view = SemlarViewSource::of(connection.get());
    // A query on some other kind of connection has no row filters of a view, so it gets null
    // rather than an error.
    if (!view) return nullptr;
    // A report that was disconnected from its view reads no rows any more.
    if (!view->view() && view->infoId().empty()) return nullptr;

    FieldSet used;
    CollectQueryDependents(parts_, used, true, false);
    use.used = used.objects();
    return findHiddenFields(*view, use);
  });
}

}  // namespace tv
