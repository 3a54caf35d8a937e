/*
 * Takes a report's joins and leaves those that its required fields call for, found by ReportGraph;
 * the host reads the result from the same property.
 */
#include "trimmer/cqtv_query_trimmer.h"

#include "core/messages.h"
#include "core/report_objects.h"
#include "trimmer/report_graph.h"

namespace tv {

HRESULT CQTVQueryTrimmer::Trim() {
  if (!tableJoins_ || !requiredFields_) return S_OK;
  return method([&] {
    std::int32_t fieldCount = 0;
    ThrowIfFailed(requiredFields_->get_Count(&fieldCount));
    if (fieldCount == 0) return report(E_FAIL, message::queryWithoutFields);
    ReportGraph graph(*requiredFields_, *tableJoins_);
    // Untrimmed joins are correct, too.
    method([&] {
      graph.addLinks();
      const auto joins = createReportObject<IReportTableJoins>();
      for (const auto& join : graph.neededJoins()) ThrowIfFailed(joins->Add(join.get()));
      // Set only once the new collection is complete: a throw before this keeps the old joins.
      tableJoins_ = joins;
      return S_OK;
    });
    return S_OK;
  });
}

}  // namespace tv
