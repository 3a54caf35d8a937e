#pragma once

#include <tvqe/fields.h>
#include <tvqe/repository.h>

#include "semlar_view/semlar_view_source.h"

namespace tv {

// A field of a query as its view knows it.
struct ViewField {
  SemlarViewSource* view = nullptr;  // null for a field of another kind of connection
  std::u16string id{};

  // Null when the view doesn't define the field.
  ComPtr<IFieldDefinition> definition() const;
};

// The view that has the field's table, whether or not it defines the field; null for none.
SemlarViewSource* viewOf(const CQESession& session, IQEField* field);

// A summary stands for the field that it summarizes. What is no column of a table belongs to no view.
ViewField findViewField(const CQESession& session, IQEField* field);

// Those that the view defines, as the repository takes them.
ComPtr<IReportFields> definitionsOf(const CQESession& session, const std::vector<ComPtr<IQEField>>& fields);

}  // namespace tv
