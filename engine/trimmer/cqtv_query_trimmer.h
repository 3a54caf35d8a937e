/*
 * Keeps the report objects that a host hands in and trims the joins among them. The host sets the
 * required fields and the joins, calls Trim, and then gets the joins again, since the result
 * replaces what was put in.
 */
#pragma once

#include <tvqe/query_trimmer.h>

#include "core/object_base.h"

namespace tv {

// Has no session: it only works with the report's own objects.
class CQTVQueryTrimmer : public ComObject<Dispatch<IQTVQueryTrimmer>, ErrorInfoFor<IQTVQueryTrimmer>>, public QEBase {
 public:
  CQTVQueryTrimmer() : QEBase(SessionLink()) {}

  HRESULT get_RequiredFields(IReportFields** fields) override { return getter(fields, requiredFields_); }
  HRESULT put_RequiredFields(IReportFields* fields) override { return setter(requiredFields_, fields); }
  HRESULT get_TableJoins(IReportTableJoins** joins) override { return getter(joins, tableJoins_); }
  HRESULT put_TableJoins(IReportTableJoins* joins) override { return setter(tableJoins_, joins); }
  HRESULT get_RecordFilters(IReportRecordFilters** filters) override { return getter(filters, recordFilters_); }
  HRESULT put_RecordFilters(IReportRecordFilters* filters) override { return setter(recordFilters_, filters); }
  // Succeeds without a change while the fields or the joins are unset; an empty list of fields is
  // an error.
  HRESULT Trim() override;

 private:
  ComPtr<IReportFields> requiredFields_;
  ComPtr<IReportTableJoins> tableJoins_;
  ComPtr<IReportRecordFilters> recordFilters_;
};

}  // namespace tv
