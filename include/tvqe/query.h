#pragma once

#include <tvqe/criteria.h>
#include <tvqe/joins.h>
#include <tvqe/parameters.h>

struct IQERowset;

// Bits that say how a query or a command is opened.
enum QEOpenRowsetOptionEnum : std::int32_t {
  QEOpenRowset_Default = 0,
  QEOpenRowset_Asynchronous = 1,
  QEOpenRowset_CreateHierarchical = 2,
  QEOpenRowset_CreateComposite = 4,  // one flat rowset in place of a tree of them
  // The three types tell IQEConnection::OpenRowset what it is given; without one it finds that out.
  QEOpenRowset_QueryInfoType = 8,  // refused there: a query is opened by its own OpenRowset
  QEOpenRowset_CommandTextType = 16,
  QEOpenRowset_AttachToRowsetType = 32,
  // To go back. Joins of several connections only go forward. So does a query on a command or a procedure if it sorts,
  // limits its rows or leaves out doubles.
  QEOpenRowset_ScrollableCursorRequired = 64,
  QEOpenRowset_BookmarksRequired = 128,
  QEOpenRowset_CaseSensitiveStringData = 256,
  QEOpenRowset_ForSchemaOnly = 512,  // a command's columns, without its rows; the next move reads those
};

struct IQESortField : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("9E69AB40-3A10-11D4-BF2A-00609708411E");

  virtual HRESULT get_Field(IQEField** field) = 0;
  virtual HRESULT put_Field(IQEField* field) = 0;
  virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;
  virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;

  using Members = tv::Members<&IQESortField::get_Field, &IQESortField::put_Field, &IQESortField::get_Ascending,
                              &IQESortField::put_Ascending>;
};

// Rows are sorted by the first of these, then by the second. They are reached by position from 0, by the name of their
// field, or by the object.
struct IQESortFields : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D380A-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQESortField** sortField) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQEField* field, VARIANT_BOOL ascending) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;  // the index may also be a field
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;
  virtual HRESULT GetSortInfo(VARIANT index, IQEField** field, VARIANT_BOOL* ascending) = 0;

  using Members = tv::Members<&IQESortFields::get__NewEnum, &IQESortFields::get_Item, &IQESortFields::get_Count,
                              &IQESortFields::Add, &IQESortFields::Remove, &IQESortFields::BuildSchemaRowset,
                              &IQESortFields::GetSortInfo>;
};

// Keeps the groups with the largest or the smallest summaries. Rows of procedures, of commands and of sources that
// can't group aren't cut.
struct IQETopNInfo : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E52-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_GroupField(IQEField** field) = 0;
  virtual HRESULT put_GroupField(IQEField* field) = 0;
  virtual HRESULT get_SummaryField(IQESummaryField** field) = 0;
  virtual HRESULT put_SummaryField(IQESummaryField* field) = 0;
  virtual HRESULT get_DoTopN(VARIANT_BOOL* doTopN) = 0;  // false: the bottom N
  virtual HRESULT put_DoTopN(VARIANT_BOOL doTopN) = 0;
  virtual HRESULT get_NumberToDo(std::int32_t* number) = 0;
  virtual HRESULT put_NumberToDo(std::int32_t number) = 0;
  virtual HRESULT get_IncludeTies(VARIANT_BOOL* includeTies) = 0;
  virtual HRESULT put_IncludeTies(VARIANT_BOOL includeTies) = 0;
  // True: all groups come, and nothing tells which are the N.
  virtual HRESULT get_IncludeOthers(VARIANT_BOOL* includeOthers) = 0;
  virtual HRESULT put_IncludeOthers(VARIANT_BOOL includeOthers) = 0;

  using Members =
      tv::Members<&IQETopNInfo::get_GroupField, &IQETopNInfo::put_GroupField, &IQETopNInfo::get_SummaryField,
                  &IQETopNInfo::put_SummaryField, &IQETopNInfo::get_DoTopN, &IQETopNInfo::put_DoTopN,
                  &IQETopNInfo::get_NumberToDo, &IQETopNInfo::put_NumberToDo, &IQETopNInfo::get_IncludeTies,
                  &IQETopNInfo::put_IncludeTies, &IQETopNInfo::get_IncludeOthers, &IQETopNInfo::put_IncludeOthers>;
};

struct IQETopNInfos : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E53-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQETopNInfo** info) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQETopNInfo* info) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQETopNInfos::get__NewEnum, &IQETopNInfos::get_Item, &IQETopNInfos::get_Count,
                              &IQETopNInfos::Add, &IQETopNInfos::Remove, &IQETopNInfos::BuildSchemaRowset>;
};

// SQL behind the words FROM, WHERE and ORDER BY: around what the engine writes there, or in place of it. Bring your own
// AND or comma.
struct IQEQueryModifications : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E54-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_FromPrefix(BSTR* text) = 0;
  virtual HRESULT put_FromPrefix(BSTR text) = 0;
  virtual HRESULT get_FromSuffix(BSTR* text) = 0;
  virtual HRESULT put_FromSuffix(BSTR text) = 0;
  virtual HRESULT get_OverrideFrom(VARIANT_BOOL* isOverridden) = 0;
  virtual HRESULT put_OverrideFrom(VARIANT_BOOL isOverridden) = 0;
  virtual HRESULT get_WherePrefix(BSTR* text) = 0;
  virtual HRESULT put_WherePrefix(BSTR text) = 0;
  virtual HRESULT get_WhereSuffix(BSTR* text) = 0;
  virtual HRESULT put_WhereSuffix(BSTR text) = 0;
  virtual HRESULT get_OverrideWhere(VARIANT_BOOL* isOverridden) = 0;
  virtual HRESULT put_OverrideWhere(VARIANT_BOOL isOverridden) = 0;
  virtual HRESULT get_OrderByPrefix(BSTR* text) = 0;
  virtual HRESULT put_OrderByPrefix(BSTR text) = 0;
  virtual HRESULT get_OrderBySuffix(BSTR* text) = 0;
  virtual HRESULT put_OrderBySuffix(BSTR text) = 0;
  virtual HRESULT get_OverrideOrderBy(VARIANT_BOOL* isOverridden) = 0;
  virtual HRESULT put_OverrideOrderBy(VARIANT_BOOL isOverridden) = 0;

  using Members = tv::Members<&IQEQueryModifications::get_FromPrefix, &IQEQueryModifications::put_FromPrefix,
                              &IQEQueryModifications::get_FromSuffix, &IQEQueryModifications::put_FromSuffix,
                              &IQEQueryModifications::get_OverrideFrom, &IQEQueryModifications::put_OverrideFrom,
                              &IQEQueryModifications::get_WherePrefix, &IQEQueryModifications::put_WherePrefix,
                              &IQEQueryModifications::get_WhereSuffix, &IQEQueryModifications::put_WhereSuffix,
                              &IQEQueryModifications::get_OverrideWhere, &IQEQueryModifications::put_OverrideWhere,
                              &IQEQueryModifications::get_OrderByPrefix, &IQEQueryModifications::put_OrderByPrefix,
                              &IQEQueryModifications::get_OrderBySuffix, &IQEQueryModifications::put_OrderBySuffix,
                              &IQEQueryModifications::get_OverrideOrderBy, &IQEQueryModifications::put_OverrideOrderBy>;
};

struct IQEQueryOptions : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E55-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_CaseSensitive(VARIANT_BOOL* isCaseSensitive) = 0;
  virtual HRESULT put_CaseSensitive(VARIANT_BOOL isCaseSensitive) = 0;
  virtual HRESULT get_SQLModifications(IQEQueryModifications** modifications) = 0;
  virtual HRESULT get_UseIndexForSpeed(VARIANT_BOOL* useIndex) = 0;
  virtual HRESULT put_UseIndexForSpeed(VARIANT_BOOL useIndex) = 0;
  virtual HRESULT get_MaxRecordsToRead(std::uint32_t* count) = 0;  // 0: all
  virtual HRESULT put_MaxRecordsToRead(std::uint32_t count) = 0;
  virtual HRESULT get_UseRobustPlan(VARIANT_BOOL* useRobustPlan) = 0;
  virtual HRESULT put_UseRobustPlan(VARIANT_BOOL useRobustPlan) = 0;
  virtual HRESULT get_MaintainPre9Behaviour(VARIANT_BOOL* maintain) = 0;
  virtual HRESULT put_MaintainPre9Behaviour(VARIANT_BOOL maintain) = 0;
  virtual HRESULT get_LinkOrderingEnforced(VARIANT_BOOL* isEnforced) = 0;
  virtual HRESULT put_LinkOrderingEnforced(VARIANT_BOOL isEnforced) = 0;

  using Members = tv::Members<&IQEQueryOptions::get_CaseSensitive, &IQEQueryOptions::put_CaseSensitive,
                              &IQEQueryOptions::get_SQLModifications, &IQEQueryOptions::get_UseIndexForSpeed,
                              &IQEQueryOptions::put_UseIndexForSpeed, &IQEQueryOptions::get_MaxRecordsToRead,
                              &IQEQueryOptions::put_MaxRecordsToRead, &IQEQueryOptions::get_UseRobustPlan,
                              &IQEQueryOptions::put_UseRobustPlan, &IQEQueryOptions::get_MaintainPre9Behaviour,
                              &IQEQueryOptions::put_MaintainPre9Behaviour, &IQEQueryOptions::get_LinkOrderingEnforced,
                              &IQEQueryOptions::put_LinkOrderingEnforced>;
};

// Describes one query, over tables of one connection or of several: add its columns to RequiredFields and the links
// between their tables to Links, then call OpenRowset. Mind two limits:
// - Groups, and summaries in a flat rowset, are made by the source in one command. They need all tables on one
//   connection, and linked; else OpenRowset fails with QE_E_GROUPING. It does so, too, for a command's rows, and where
//   the driver can't make them.
// - Over several connections the order of the links matters: each should begin at a table that is linked already. The
//   order A-B, B-C, C-D works where A-B, C-D, B-C can fail with QE_E_JOIN.
struct IQEQueryInfo : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E56-8D0F-4E0B-9A57-6B4E1D2C7F10");

  // Hosts fill these lists in place.
  virtual HRESULT get_RequiredFields(IQEFields** fields) = 0;
  virtual HRESULT get_SortFields(IQESortFields** fields) = 0;
  // With these, rows that are equal in all required fields become one. A report that shows details leaves them out and
  // sorts by its groups.
  virtual HRESULT get_GroupFields(IQEFields** fields) = 0;
  virtual HRESULT get_ParameterInputValues(IQEParameterValues** values) = 0;
  // The condition on rows, and that on groups. get_RangeInfo gives E_FAIL when none was set.
  virtual HRESULT get_RangeInfo(IQERangeInfoNode** criteria) = 0;
  virtual HRESULT put_RangeInfo(IQERangeInfoNode* criteria) = 0;
  virtual HRESULT get_GroupRangeInfo(IQERangeInfoNode** criteria) = 0;
  virtual HRESULT put_GroupRangeInfo(IQERangeInfoNode* criteria) = 0;
  // JoinInfo is for the queries that the engine itself makes. Hosts join tables by Links.
  virtual HRESULT get_JoinInfo(IQEJoinNode** join) = 0;
  virtual HRESULT put_JoinInfo(IQEJoinNode* join) = 0;
  virtual HRESULT get_Links(IQELinks** links) = 0;
  // In a flat rowset of several connections, texts that differ in letter case are distinct. Else the source decides.
  virtual HRESULT get_SelectDistinctRecords(VARIANT_BOOL* selectDistinct) = 0;
  virtual HRESULT put_SelectDistinctRecords(VARIANT_BOOL selectDistinct) = 0;
  // Over several connections, QEOpenRowset_CreateComposite gives one flat list of the joined rows. Without it the
  // rowset has the rows of one sub-query only, and the others are its child rowsets; conditions with fields of several
  // connections are left out then.
  virtual HRESULT OpenRowset(QEOpenRowsetOptionEnum options, IQERowset** rowset) = 0;
  // The commands that the sources would get: one text, or an array with a text for each sub-query.
  virtual HRESULT BuildCommands(VARIANT_BOOL forDisplay, VARIANT* commands) = 0;
  // The fields that a report shows when its user looks into a group. Sources aren't asked for them.
  virtual HRESULT get_DetailFields(IQEFields** fields) = 0;
  virtual HRESULT get_QueryOptions(IQEQueryOptions** options) = 0;
  // For a query on a Semlar View: the fields that the repository's row filters need beside the required ones; else
  // null. The engine doesn't apply these filters: the host must.
  virtual HRESULT get_HiddenFields(IQEFields** fields) = 0;
  virtual HRESULT OpenRowsetWithBindingInfo(VARIANT bindings, QEOpenRowsetOptionEnum options, IQERowset** rowset) = 0;
  // Over several connections, a Top-N counts only for fields of the sub-query that is read first, before its rows are
  // joined. One on other fields is ignored. So are all in a query on a Semlar View: its host cuts the groups itself.
  virtual HRESULT get_TopNInfos(IQETopNInfos** infos) = 0;
  virtual HRESULT get_Properties(IQEProperties** properties) = 0;  // what the source can do for this query
  // For a query on the Semlar View `parent`: those of the view's data connections that the query uses. The method Open
  // opens these.
  virtual HRESULT get_ChildConnections(IQEConnection* parent, IQEConnections** connections) = 0;
  virtual HRESULT Open(IQEConnection* parent, QEOpenConnectionOptionEnum options) = 0;

  using Members =
      tv::Members<&IQEQueryInfo::get_RequiredFields, &IQEQueryInfo::get_SortFields, &IQEQueryInfo::get_GroupFields,
                  &IQEQueryInfo::get_ParameterInputValues, &IQEQueryInfo::get_RangeInfo, &IQEQueryInfo::put_RangeInfo,
                  &IQEQueryInfo::get_GroupRangeInfo, &IQEQueryInfo::put_GroupRangeInfo, &IQEQueryInfo::get_JoinInfo,
                  &IQEQueryInfo::put_JoinInfo, &IQEQueryInfo::get_Links, &IQEQueryInfo::get_SelectDistinctRecords,
                  &IQEQueryInfo::put_SelectDistinctRecords, tv::optional(1), &IQEQueryInfo::OpenRowset, tv::optional(1),
                  &IQEQueryInfo::BuildCommands, &IQEQueryInfo::get_DetailFields, &IQEQueryInfo::get_QueryOptions,
                  &IQEQueryInfo::get_HiddenFields, &IQEQueryInfo::OpenRowsetWithBindingInfo,
                  &IQEQueryInfo::get_TopNInfos, &IQEQueryInfo::get_Properties, &IQEQueryInfo::get_ChildConnections,
                  &IQEQueryInfo::Open>;
};
