#pragma once

#include <tvplatform/dispatch.h>
#include <tvqe/report_engine.h>

// Leaves a report only those of its joins that bring together the tables of the fields that it needs. Create
// "QueryEngine.QTVQueryTrimmer", put RequiredFields and TableJoins, call Trim and get TableJoins. No session is needed.
//
// Fields and joins are the host's own objects, with the interfaces of report_engine.h. A required field names its table
// as an IReportDatabaseField, or its tables as an IFormulaDependencies (repository.h). The trimmer makes its result of
// the host's classes, too: IReportTableJoins, IReportTableJoin, IReportFieldLinks and IReportFieldLink must be
// registered under their `classId` (CoRegisterClassObject in tvplatform/classes.h).
struct IQTVQueryTrimmer : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("F6CD39E3-0589-4B9D-B87E-2F88FE9863BB");

  virtual HRESULT get_RequiredFields(IReportFields** fields) = 0;
  virtual HRESULT put_RequiredFields(IReportFields* fields) = 0;
  // After Trim this is a new collection. The one that the host put doesn't change.
  virtual HRESULT get_TableJoins(IReportTableJoins** joins) = 0;
  virtual HRESULT put_TableJoins(IReportTableJoins* joins) = 0;
  // Only kept for the host: Trim doesn't look at them.
  virtual HRESULT get_RecordFilters(IReportRecordFilters** filters) = 0;
  virtual HRESULT put_RecordFilters(IReportRecordFilters* filters) = 0;
  // Where the joins can't be trimmed they all stay, and the thread's error information tells why; the result is S_OK.
  // Without RequiredFields or TableJoins it does nothing; an empty list of fields gives E_FAIL.
  virtual HRESULT Trim() = 0;

  using Members = tv::Members<&IQTVQueryTrimmer::get_RequiredFields, &IQTVQueryTrimmer::put_RequiredFields,
                              &IQTVQueryTrimmer::get_TableJoins, &IQTVQueryTrimmer::put_TableJoins,
                              &IQTVQueryTrimmer::get_RecordFilters, &IQTVQueryTrimmer::put_RecordFilters, 10,
                              &IQTVQueryTrimmer::Trim>;
};
