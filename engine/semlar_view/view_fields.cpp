/*
 * Finds the view behind a query's field and the definition that the view's metadata has for it. A
 * field is first reduced to a table column, then followed through its table to the connection,
 * which may or may not be a view. The results lead back to the repository by the column's id.
 */
#include "semlar_view/view_fields.h"

#include "core/report_objects.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

// Null for a field that is neither a database field nor a summary of one. A field that calls
// itself a summary but lacks that interface is an error.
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

SemlarViewSource* viewOf(const CQESession& session, IQEField* field) {
  const auto table = ask(columnOf(session, field).get(), &IQEDatabaseField::get_table);
  return SemlarViewSource::of(ask(table.get(), &IQETable::get_Connection).get());
}

ViewField findViewField(const CQESession& session, IQEField* field) {
  const auto column = columnOf(session, field);
  if (!column) return {};
  Bstr id;
  ThrowIfFailed(column->get_Id(id.put()));
  // Without an id the repository couldn't look the field up, so it counts as belonging to no view.
  if (id.view().empty()) return {};

  const auto table = ask(column.get(), &IQEDatabaseField::get_table);
  CQEConnection* const connection = session.findConnectionObject(ask(table.get(), &IQETable::get_Connection).get());
  // A column whose connection the session doesn't know is a failure, while a known connection that
  // is no view gives an empty result below.
  if (!connection) throw QEException(session.report(E_FAIL));
  SemlarViewSource* const view = SemlarViewSource::of(connection);
  return view && view->view() ? ViewField{view, id.str()} : ViewField();
}

ComPtr<IFieldDefinition> ViewField::definition() const {
  if (!view) return nullptr;
  ComPtr<IUnknown> object;
  const auto metaData = view->getViewMetaData();
  view->calls().check(metaData->FindObject(RepositoryObjectKind_Field, 0, Bstr(id).get(), object.put()));
  // Null too when the object found is no field definition.
  return query<IFieldDefinition>(object);
}

// Fields without a definition are skipped, so the result can be shorter than the list given and
// positions in the two needn't match.
ComPtr<IReportFields> definitionsOf(const CQESession& session, const std::vector<ComPtr<IQEField>>& fields) {
  auto definitions = createReportObject<IReportFields>();
  for (const auto& field : fields)
    if (const auto definition = findViewField(session, field.get()).definition())
      ThrowIfFailed(definitions->Add(definition.get()));
  return definitions;
}

}  // namespace tv
