#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>
#include <tvqe/report_engine.h>

// What the engine asks of the repository that keeps Semlar Views, and of the server that holds the logon to it.
// The engine has no repository of its own: the host, or a component that it installs, implements these interfaces.
//
// To open a view (IQESession::CreateSemlarViewConnection), the host
// - registers an IMetaDataService under its `classId` (CoRegisterClassObject in tvplatform/classes.h). It stands at the
//   end of this file, and leads to all the rest;
// - registers the classes of which the engine makes objects: IReportFields (report_engine.h), for parameters
//   IParameterValueCollection and IDiscreteParameterValue, and for the formula evaluator IReportValues;
// - gives the session a logon (enterprise_session.h). After another one, the view is loaded again for that user.
//
// Interfaces without an `iid` only come from other interfaces' methods: QueryInterface isn't asked for them. Where an
// interface has a `classId`, the engine itself creates objects of that class. Collections count from 0.

struct IFieldDefinition;
struct IFormulaFieldDefinition;
struct IRowFilter;
struct IViewTableModel;

template <class Item = IUnknown>
struct IRepositoryCollection : IUnknown {
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Item(std::int32_t position, Item** item) = 0;
};

// Named settings of a repository object.
struct IDefinitionProperties : IUnknown {
  virtual HRESULT GetValue(BSTR name, BSTR* value) = 0;
  virtual HRESULT GetInteger(BSTR name, std::int32_t* value) = 0;
  virtual HRESULT GetBoolean(BSTR name, VARIANT_BOOL* value) = 0;
};

// What every object that the repository keeps tells of itself.
struct IRepositoryObject : IUnknown {
  static constexpr GUID iid = tv::guid("3E1E163E-C798-11D2-902A-00A0C9DAC8C2");

  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT get_Key(BSTR* key) = 0;
  virtual HRESULT get_CUID(BSTR* cuid) = 0;
  virtual HRESULT get_ParentCUID(BSTR* cuid) = 0;
};

// ---- Logon ----

struct ITokenSource : IUnknown {
  virtual HRESULT GetToken(BSTR* token) = 0;
};

struct IEnterpriseUser : IUnknown {
  virtual HRESULT get_Id(std::int32_t* id) = 0;
};

// A logon to the repository's server.
struct IEnterpriseSession : IUnknown {
  static constexpr GUID iid = tv::guid("6A8F19D3-01C2-11D3-B333-00A0C9B04E87");

  virtual HRESULT GetTokenSource(ITokenSource** source) = 0;
  virtual HRESULT get_User(IEnterpriseUser** user) = 0;
};

struct IServerSessionManager : IUnknown {
  static constexpr GUID iid = tv::guid("6A8F19D1-01C2-11D3-B333-00A0C9B04E87");
  static constexpr GUID classId = tv::guid("1CD19B37-4AEB-4EB0-B4DE-3CB9FA31D6CC");

  virtual HRESULT Logon(BSTR userName, BSTR password, BSTR serverName, BSTR authenticationType, IUnknown** session) = 0;
  virtual HRESULT LogonWithToken(BSTR token, IUnknown** session) = 0;
};

// The logon that the client's own tools have made.
struct IClientLogon : IUnknown {
  static constexpr GUID iid = tv::guid("D38C1506-419D-11D4-9E0C-00902741EE80");
  static constexpr GUID classId = tv::guid("3FF9D427-2052-419D-A4B9-237EFDB8D57F");

  virtual HRESULT GetStatus(std::int32_t option, std::int32_t* status) = 0;  // 2: there is no session to have
  virtual HRESULT GetSession(IUnknown** session) = 0;
};

// ---- Parameters ----

struct IParameterValue : IUnknown {
  virtual HRESULT get_Value(VARIANT* value) = 0;
};

struct IDiscreteParameterValue : IParameterValue {
  static constexpr GUID iid = tv::guid("83B3E945-3ABB-4C4A-B126-2C02395C5075");
  static constexpr GUID classId = tv::guid("423CD3AA-BCBD-4548-B2ED-6FE7314E6371");

  virtual HRESULT put_Value(VARIANT value) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
};

// Two more kinds of default values, without descriptions.
struct IStaticParameterValue : IParameterValue {
  static constexpr GUID iid = tv::guid("A6C64B39-B014-443B-B81B-B3311FC5260B");
};
struct IPlainParameterValue : IParameterValue {
  static constexpr GUID iid = tv::guid("52B5179A-70AD-4009-AB92-891C67D302E3");
};

enum RepositoryRangeBound : std::int32_t { RepositoryRangeBound_Exclusive = 1, RepositoryRangeBound_Inclusive = 2 };

struct IParameterValueCollection : IRepositoryCollection<> {
  static constexpr GUID iid = tv::guid("C64E46EC-405D-11D3-9169-00902741EE7C");
  static constexpr GUID classId = tv::guid("1FBEF82F-91E3-4FF5-8285-22DC88C5109A");

  virtual HRESULT Add(VARIANT value) = 0;  // a value object
  virtual HRESULT AddRange(VARIANT start, RepositoryRangeBound startBound, VARIANT end,
                           RepositoryRangeBound endBound) = 0;
  virtual HRESULT RemoveAll() = 0;
};

// ---- Fields ----

enum FieldDefinitionKind : std::int32_t { FieldDefinitionKind_Database = 1, FieldDefinitionKind_Formula = 2 };

struct IFieldDefinition : IUnknown {
  static constexpr GUID iid = tv::guid("86ACA0B9-3E06-11D3-9169-00902741EE7C");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT GetFilterName(std::int32_t option, BSTR* name) = 0;  // the field's name in row filters
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;
  virtual HRESULT get_ValueType(std::int32_t* type) = 0;  // a QEValueTypeEnum, or a code that stands for a text
  virtual HRESULT get_Size(std::int32_t* size) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_Properties(IDefinitionProperties** properties) = 0;
};

// A view's field stands for one of its tables' fields, or for a formula.
struct IFieldReference : IUnknown {
  static constexpr GUID iid = tv::guid("79AECE88-77C8-496F-8989-1FEBBB35E49A");

  virtual HRESULT get_ReferencedField(IFieldDefinition** field) = 0;
};

// A column of the table that the field's IRepositoryObject::get_ParentCUID names. It needs a CUID of its own.
struct IDatabaseFieldDefinition : IFieldDefinition {
  using Parent = IFieldDefinition;
  static constexpr GUID iid = tv::guid("F9D46A4C-8B4D-4D65-8CBB-3E589158D980");
};

inline constexpr std::int32_t evaluatedByDatabase = -1;  // any other scope is for the formula evaluator

struct IFormulaFieldDefinition : IFieldDefinition {
  using Parent = IFieldDefinition;
  static constexpr GUID iid = tv::guid("993244FA-F292-42D9-8C9A-38F5F8B0A79A");

  virtual HRESULT get_EvaluationScope(std::int32_t* scope) = 0;
  virtual HRESULT get_Text(BSTR* text) = 0;
};

struct IRepositoryTable;

struct IFormulaDependencies : IUnknown {
  static constexpr GUID iid = tv::guid("739F1CE0-DE91-4A24-ADE7-5A198313CC64");

  virtual HRESULT get_UsedObjects(IRepositoryCollection<IRepositoryTable>** tables) = 0;
};

enum ParameterValueKind : std::int32_t {
  ParameterValueKind_Ranges = 0,
  ParameterValueKind_Discrete = 1,
  ParameterValueKind_Both = 2
};

struct IParameterFieldDefinition : IFieldDefinition {
  using Parent = IFieldDefinition;
  static constexpr GUID iid = tv::guid("86ACA0C0-3E06-11D3-9169-00902741EE7C");

  virtual HRESULT get_IsNullable(VARIANT_BOOL* isNullable) = 0;
  virtual HRESULT get_AllowsMultipleValues(VARIANT_BOOL* allows) = 0;
  virtual HRESULT get_ValueKind(std::int32_t* kind) = 0;
  virtual HRESULT get_DefaultValues(IParameterValueCollection** values) = 0;
  virtual HRESULT get_CurrentValues(IParameterValueCollection** values) = 0;
  virtual HRESULT put_CurrentValues(IParameterValueCollection* values) = 0;
  virtual HRESULT get_PromptingKind(std::int32_t* kind) = 0;
  virtual HRESULT get_MinimumValue(IParameterValue** value) = 0;  // this and the maximum: null for none
  virtual HRESULT get_MaximumValue(IParameterValue** value) = 0;
  virtual HRESULT get_AllowsCustomValues(VARIANT_BOOL* allows) = 0;
  virtual HRESULT get_EditMask(BSTR* mask) = 0;
  virtual HRESULT get_DefaultValueSortOrder(std::int32_t* order) = 0;
  virtual HRESULT get_DefaultValueSortMethod(std::int32_t* method) = 0;
  virtual HRESULT get_DefaultValueDisplayType(std::int32_t* type) = 0;
};

// ---- Data connections and their tables ----

// A description of the connection, as reports have it, with settings of the repository's own.
struct IRepositoryDataConnection : IQTVConnectionInfo {
  virtual HRESULT get_Properties(IDefinitionProperties** properties) = 0;
};

// A data connection answers this, too, when parameters decide which data source it leads to.
struct IDynamicDataConnection : IUnknown {
  static constexpr GUID iid = tv::guid("3913F43E-431A-4C9B-BBAC-A6B7212EB485");

  virtual HRESULT get_ParameterFields(IRepositoryCollection<>** fields) = 0;
};

inline constexpr std::int32_t repositoryRightToOpen = 2;

struct IRepositoryRights : IUnknown {
  static constexpr GUID iid = tv::guid("2678094F-E5B3-491A-8557-D0264EBB7865");

  virtual HRESULT HasRight(std::int32_t right, std::int32_t userId, VARIANT_BOOL* isGranted) = 0;
  // Whether the current user may use the data connection with the values that its parameters have now.
  virtual HRESULT CheckAccess(BSTR* text) = 0;
};

struct IRepositoryTable : IUnknown {
  static constexpr GUID iid = tv::guid("FD51A71F-3F89-11D3-A682-000000000000");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_QualifiedName(BSTR* name) = 0;
  virtual HRESULT get_Alias(BSTR* alias) = 0;
  virtual HRESULT get_Fields(IRepositoryCollection<IFieldDefinition>** fields) = 0;
  virtual HRESULT get_DataConnection(IRepositoryDataConnection** connection) = 0;
  virtual HRESULT get_Properties(IDefinitionProperties** properties) = 0;
};

// Kinds of tables that have names of their own. Those of kind B and C can't be linked on the server.
struct IRepositoryTableKindA : IUnknown {
  static constexpr GUID iid = tv::guid("DA7F45EA-D794-4FDC-98BA-024184209B12");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Properties(IDefinitionProperties** properties) = 0;
};
struct IRepositoryTableKindB : IUnknown {
  static constexpr GUID iid = tv::guid("45F521FB-506E-42D4-8A5A-701205E018CE");

  virtual HRESULT get_Name(BSTR* name) = 0;
};
struct IRepositoryTableKindC : IUnknown {
  static constexpr GUID iid = tv::guid("11B0F953-BE33-4056-B60C-12DCEA2DAEF9");

  virtual HRESULT get_Name(BSTR* name) = 0;
};

struct IDataProcedure : IUnknown {
  static constexpr GUID iid = tv::guid("FD51A721-3F89-11D3-A682-000000000000");

  virtual HRESULT get_Parameters(IRepositoryCollection<>** parameters) = 0;
};

struct ICommandTable : IUnknown {
  static constexpr GUID iid = tv::guid("EC2F9A25-E94D-40C0-BF21-3C9D748CC983");

  virtual HRESULT get_CommandText(BSTR* text) = 0;
};

struct ITableModelFieldLink : IUnknown {
  virtual HRESULT get_FromField(IFieldDefinition** field) = 0;
  virtual HRESULT get_ToField(IFieldDefinition** field) = 0;
  virtual HRESULT get_LinkOperator(std::int32_t* linkOperator) = 0;  // a QELinkOperatorEnum
};

struct ITableModelJoin : IUnknown {
  virtual HRESULT get_JoinType(std::int32_t* type) = 0;            // a QEJoinTypeEnum
  virtual HRESULT get_Enforcement(std::int32_t* enforcement) = 0;  // a QETableJoinEnforcedEnum
  virtual HRESULT get_FieldLinks(IRepositoryCollection<ITableModelFieldLink>** links) = 0;
};

// The tables behind a view and how they are joined.
struct IViewTableModel : IUnknown {
  virtual HRESULT get_Tables(IRepositoryCollection<IRepositoryTable>** tables) = 0;
  virtual HRESULT get_TableJoins(IRepositoryCollection<ITableModelJoin>** joins) = 0;
};

// ---- Views ----

// What hosts see as a table of the view.
struct IViewElement : IUnknown {
  static constexpr GUID iid = tv::guid("593F3ED9-4232-40E8-961D-8634005C9461");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_Fields(IRepositoryCollection<IFieldDefinition>** fields) = 0;
  virtual HRESULT get_TableModel(IViewTableModel** model) = 0;
};

struct IRepositoryView : IUnknown {
  static constexpr GUID iid = tv::guid("4AA9C696-3680-48C3-9C51-C12E7C1DE5E1");

  virtual HRESULT get_TimeStamp(DATE* time) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_RestrictSecurityType(std::int32_t* type) = 0;
  virtual HRESULT get_Elements(IRepositoryCollection<IViewElement>** elements) = 0;
};

// A condition on rows that the repository keeps for some users. The engine doesn't apply it: the host must, with the
// fields of IQEQueryInfo::get_HiddenFields.
struct IRowFilter : IUnknown {
  static constexpr GUID iid = tv::guid("5D0CBFB8-35D1-4131-B917-97C45CB45CB8");
};

struct IRowFilterSet : IUnknown {
  virtual HRESULT get_Filters(IRepositoryCollection<>** filters) = 0;
};

enum RepositoryObjectKind : std::int32_t {
  RepositoryObjectKind_Element = 1,  // FindObject takes an element's key, but a table's or field's CUID
  RepositoryObjectKind_Table = 65,
  RepositoryObjectKind_Field = 178
};

inline constexpr std::int32_t currentRepositoryUser = -1;

// Finds the objects of one view, and the parameters and row filters that apply to a user.
struct IViewMetaData : IUnknown {
  // S_OK and null for a field that is gone, or that the user doesn't see.
  virtual HRESULT FindObject(std::int32_t kind, std::int32_t option, BSTR id, IUnknown** object) = 0;
  // The parameters that `usedFields` need, or all of the view when that is null. `*fields` is null when there are none.
  virtual HRESULT GetParameterFields(std::int32_t userId, std::int32_t option, IReportFields* usedFields,
                                     IRepositoryCollection<>** fields) = 0;
  // Null when no filter applies to rows of these fields.
  virtual HRESULT GetRowFilters(std::int32_t userId, IReportFields* usedFields, IRowFilterSet** filters) = 0;
};

struct ITableModelMetaData : IUnknown {
  virtual HRESULT GetUsedFields(IFormulaFieldDefinition* formula, VARIANT_BOOL isDeep,
                                IRepositoryCollection<IFieldDefinition>** fields) = 0;
  // Columns and formulas of the tables below the view, not the view's own fields: IQEQueryInfo::get_HiddenFields leaves
  // out those that answer IFieldReference, and the host couldn't apply the filter.
  virtual HRESULT GetFilterFields(IRowFilter* filter, std::int32_t option,
                                  IRepositoryCollection<IFieldDefinition>** fields) = 0;
};

// ---- Formulas ----

struct IReportValues : IUnknown {
  static constexpr GUID iid = tv::guid("FD51A750-3F89-11D3-A682-000000000000");
  static constexpr GUID classId = tv::guid("329C26F7-B81E-45A5-9C52-CA6740D52992");

  virtual HRESULT AddValue(VARIANT value) = 0;
  virtual HRESULT Clear() = 0;
};

inline constexpr std::int32_t prepareWholeFormula = 65535;

// Computes what no database does. The values are those of the fields that the formula uses, in their order.
struct IFormulaEvaluator : IUnknown {
  virtual HRESULT PrepareFormula(IFormulaFieldDefinition* formula, std::int32_t option, std::int32_t* handle) = 0;
  virtual HRESULT EvaluateFormula(IFormulaFieldDefinition* formula, std::int32_t handle, IReportValues* values,
                                  VARIANT* value) = 0;
};

// ---- The way in ----

struct IMetaDataSession : IUnknown {
  static constexpr GUID iid = tv::guid("FAAA84D7-AEDB-4578-A87F-C6E5534266DF");

  // The engine asks for kind 1 only, an IRepositoryView, by the id that CreateSemlarViewConnection was given.
  virtual HRESULT LoadObject(std::int32_t kind, BSTR id, std::int32_t option, IUnknown** object) = 0;
  virtual HRESULT GetViewMetaData(IRepositoryView* view, IViewMetaData** metaData) = 0;
  // `object` is a view or a table model.
  virtual HRESULT GetTableModelMetaData(IUnknown* object, ITableModelMetaData** metaData) = 0;
  virtual HRESULT CreateFormulaEvaluator(IViewTableModel* context, IFormulaEvaluator** evaluator) = 0;
};

struct IMetaDataService : IUnknown {
  static constexpr GUID iid = tv::guid("611A4252-70C5-4AC6-9A71-7B702704B8CA");
  static constexpr GUID classId = tv::guid("3C16EA18-4B1B-4173-9997-8EE15F12414A");

  virtual HRESULT CreateMetaDataSession(IEnterpriseSession* session, IUnknown** metaDataSession) = 0;
};

// A metadata service may answer this one: it then hears in which language a thread is going to call, and when that is
// over. Calls may nest.
struct IRepositoryThreads : IUnknown {
  static constexpr GUID iid = tv::guid("0E1A3B0C-6C55-4E1B-9E0E-6B7C9F0D5A21");

  virtual HRESULT ThreadInitialize(std::uint32_t locale, std::uint32_t* cookie) = 0;
  virtual HRESULT ThreadUninitialize(std::uint32_t cookie) = 0;
};
