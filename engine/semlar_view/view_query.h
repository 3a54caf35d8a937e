#pragma once

#include "query/cqe_query_info.h"
#include "rowset/keeping/row_arrangement.h"
#include "semlar_view/semlar_view_source.h"

namespace tv {

// A column of a view's rows and where its values come from.
struct ViewColumn {
  ComPtr<IQEField> field;                     // as the host knows it
  std::vector<ComPtr<IQEField>> inputs;       // fields of the rows below
  ComPtr<IFormulaFieldDefinition> formula{};  // computed of them; without one the only input has the value
};

// A query on a view as one on its data connections.
struct ViewQuery {
  ComPtr<CQEQueryInfo> query;
  std::vector<ViewColumn> columns{};     // the required fields first
  std::size_t requiredCount = 0;         // behind them are those that only the selection needs
  ComPtr<IQERangeInfoNode> selection{};  // the conditions on computed fields, for the view's own rows
  RowArrangement arrangement{};          // of those that meet it, where computed fields have a part in it

  // Those of the view's procedures and commands that the host's value doesn't suit, each with the failure. The query
  // needn't read their tables.
  std::vector<std::pair<ComPtr<IQEParameter>, HRESULT>> unsuitedParameters{};

  bool hasSummaries = false;

  // What no source can do, since it is done with computed fields.
  bool summarizesComputedFields = false;
  bool sortsByComputedFields = false;
  bool groupsByComputedFields = false;
};

enum class ViewQueryUse {
  Rows,         // what can't run is a failure
  Capabilities  // what can't run is told
};

// The query begins with a field of a view. For rows, the result has no field of a view left: it is an ordinary query.
// Every data connection that a formula of a database needs is opened. Throws QEException.
ViewQuery translateQuery(SemlarViewSource& view, const QueryParts& query, ViewQueryUse use,
                         bool isCaseSensitive = false);

}  // namespace tv
