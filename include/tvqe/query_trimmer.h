#pragma once

#include <tvplatform/dispatch.h>
#include <tvqe/report_engine.h>

// Leaves a report only those of its joins that bring together the tables of the fields that it needs. The report's rows
// stay the same. Create "QueryEngine.QTVQueryTrimmer", put RequiredFields and TableJoins, call Trim and get TableJoins.
// No session is needed.
//
// Fields and joins are the host's own objects, with the interfaces of report_engine.h. A required field names its table
// as an IReportDatabaseField, or its tables as an IFormulaDependencies (repository.h). The joins that are left come in
// a new collection, whose class the host registers as IReportTableJoins::classId (CoRegisterClassObject in
// tvplatform/classes.h).
//
// The host's query is expected to have each link as the report has it: from its from field to its to field, with the
// type and the enforcement of its join.
struct IQTVQueryTrimmer : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("F6CD39E3-0589-4B9D-B87E-2F88FE9863BB");

  virtual HRESULT get_RequiredFields(IReportFields** fields) = 0;
  virtual HRESULT put_RequiredFields(IReportFields* fields) = 0;
  // After Trim this is a new collection of the report's own join objects, in the report's order. Neither they nor the
  // collection that the host put are changed.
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
