#include "semlar_view/view_fields.h"

#include "core/report_objects.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

ComPtr<IQEDatabaseField> columnOf(const CQESession& session, IQEField* field) {
  QEFieldKindEnum kind = QEFieldKind_Unknown;
  ThrowIfFailed(field->get_FieldKind(&kind));
  if (kind != QEFieldKind_SummaryField) return query<IQEDatabaseField>(field);
  const auto summary = query<IQESummaryField>(field);
  if (!summary) throw QEException(session.report(E_FAIL));
  ComPtr<IQEField> summarized;
  ThrowIfFailed(summary->get_SummarizedField(summarized.put()));
  return query<IQEDatabaseField>(summarized);
}

}  // namespace

ViewField findViewField(const CQESession& session, IQEField* field) {
  const auto column = columnOf(session, field);
  if (!column) return {};
  Bstr id;
  ThrowIfFailed(column->get_Id(id.put()));
  if (id.view().empty()) return {};

  const auto table = ask(column.get(), &IQEDatabaseField::get_table);
  CQEConnection* const connection = session.findConnectionObject(ask(table.get(), &IQETable::get_Connection).get());
  if (!connection) throw QEException(session.report(E_FAIL));
  ViewField found{.view = SemlarViewSource::of(connection)};
  if (!found.view || !found.view->view()) return found;

  ComPtr<IUnknown> object;
  const auto metaData = found.view->getViewMetaData();
  found.view->calls().check(metaData->FindObject(RepositoryObjectKind_Field, 0, id.get(), object.put()));
  found.definition = query<IFieldDefinition>(object);
  return found;
}

ComPtr<IReportFields> definitionsOf(const CQESession& session, const std::vector<ComPtr<IQEField>>& fields) {
  auto definitions = createReportObject<IReportFields>();
  for (const auto& field : fields)
    if (const auto found = findViewField(session, field.get()); found.definition)
      ThrowIfFailed(definitions->Add(found.definition.get()));
  return definitions;
}

}  // namespace tv
