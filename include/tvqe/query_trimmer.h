#pragma once

#include <tvplatform/dispatch.h>
#include <tvqe/report_engine.h>

// Leaves a report only those of its joins that bring together the tables of the fields that it needs. Made as
// "QueryEngine.QTVQueryTrimmer".
struct IQTVQueryTrimmer : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("F6CD39E3-0589-4B9D-B87E-2F88FE9863BB");

  virtual HRESULT get_RequiredFields(IReportFields** fields) = 0;
  virtual HRESULT put_RequiredFields(IReportFields* fields) = 0;
  // Trim puts a new collection here. What the host gave doesn't change.
  virtual HRESULT get_TableJoins(IReportTableJoins** joins) = 0;
  virtual HRESULT put_TableJoins(IReportTableJoins* joins) = 0;
  virtual HRESULT get_RecordFilters(IReportRecordFilters** filters) = 0;
  virtual HRESULT put_RecordFilters(IReportRecordFilters* filters) = 0;
  // Joins that it can't trim all stay, and the thread's error information tells why. That is no failure.
  virtual HRESULT Trim() = 0;

  using Members = tv::Members<&IQTVQueryTrimmer::get_RequiredFields, &IQTVQueryTrimmer::put_RequiredFields,
                              &IQTVQueryTrimmer::get_TableJoins, &IQTVQueryTrimmer::put_TableJoins,
                              &IQTVQueryTrimmer::get_RecordFilters, &IQTVQueryTrimmer::put_RecordFilters, 10,
                              &IQTVQueryTrimmer::Trim>;
};
