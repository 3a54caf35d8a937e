#pragma once

#include <tvqe/fields.h>
#include <tvqe/parameters.h>

enum QETableTypeEnum : std::int32_t {
  QETableType_Unknown = 0,
  QETableType_BaseTable = 1,
  QETableType_View = 2,
  QETableType_SystemTable = 3,
  QETableType_Synonym = 4,
  QETableType_StoredProc = 5,
  QETableType_Alias = 6,
  QETableType_RowsetTable = 7,  // stands for the rows of a command
};

enum QEResyncOptionEnum : std::int32_t {
  QEResyncOptions_Default = 0,
  QEResyncOptions_SkipFields = 1,
  QEResyncOptions_SkipParameters = 2,
  QEResyncOptions_SkipIndexes = 4,
};

enum QEJoinTypeEnum : std::int32_t {
  QEUnknownJoin = 0,
  QEInnerJoin = 1,
  QELeftOuterJoin = 2,
  QERightOuterJoin = 4,
  QEFullOuterJoin = 8,
  QEUnionJoin = 16,
  QECrossJoin = 32,
  QEParallelJoin = 64,
  QESeriesJoin = 128,
  QEProductJoin = 256,
  QETableRelationJoin = 512,
};

enum QELinkOperatorEnum : std::int32_t {
  QEAndLink = 1,
  QEOrLink = 2,
  QEEqualLink = 4,
  QENotEqualLink = 8,
  QELessThanLink = 16,
  QELessThanOrEqualLink = 32,
  QEGreaterThanLink = 64,
  QEGreaterThanOrEqualLink = 128,
  QEPlusLink = 256,
  QEMinusLink = 512,
  QEMultiplyLink = 1024,
  QEDivideLink = 2048,
  QEUnknownLink = 4096,
};

struct IQEIndex : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D380E-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_table(IQETable** table) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Fields(IQEFields** fields) = 0;
  virtual HRESULT get_IsPrimaryKey(VARIANT_BOOL* isPrimaryKey) = 0;
  virtual HRESULT get_HasUniqueValues(VARIANT_BOOL* isUnique) = 0;
  virtual HRESULT Update(IQEIndex* index, VARIANT_BOOL* isChanged) = 0;

  using Members = tv::Members<&IQEIndex::get_table, &IQEIndex::get_Name, &IQEIndex::get_Fields,
                              &IQEIndex::get_IsPrimaryKey, &IQEIndex::get_HasUniqueValues, &IQEIndex::Update>;
};

struct IQEIndexes : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D380D-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEIndex** item) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQEIndexes::get__NewEnum, &IQEIndexes::get_Item, &IQEIndexes::get_Count,
                              &IQEIndexes::BuildSchemaRowset>;
};

// Field i of the foreign key refers to field i of the primary key.
struct IQEForeignKeyInfo : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3810-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_PrimaryKeyName(BSTR* name) = 0;
  virtual HRESULT get_ForeignKeyName(BSTR* name) = 0;
  virtual HRESULT get_PrimaryKeyTable(IQETable** table) = 0;
  virtual HRESULT get_ForeignKeyTable(IQETable** table) = 0;
  virtual HRESULT get_PrimaryKeyFields(IQEFields** fields) = 0;
  virtual HRESULT get_ForeignKeyFields(IQEFields** fields) = 0;
  virtual HRESULT get_JoinType(QEJoinTypeEnum* type) = 0;
  virtual HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) = 0;

  using Members = tv::Members<&IQEForeignKeyInfo::get_PrimaryKeyName, &IQEForeignKeyInfo::get_ForeignKeyName,
                              &IQEForeignKeyInfo::get_PrimaryKeyTable, &IQEForeignKeyInfo::get_ForeignKeyTable,
                              &IQEForeignKeyInfo::get_PrimaryKeyFields, &IQEForeignKeyInfo::get_ForeignKeyFields,
                              &IQEForeignKeyInfo::get_JoinType, &IQEForeignKeyInfo::get_LinkOperator>;
};

struct IQEForeignKeyInfoItems : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D380F-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQEForeignKeyInfo** item) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQEForeignKeyInfoItems::get__NewEnum, &IQEForeignKeyInfoItems::get_Item,
                              &IQEForeignKeyInfoItems::get_Count, &IQEForeignKeyInfoItems::BuildSchemaRowset>;
};

// A table, view, procedure or command of a connection.
struct IQETable : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37F9-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Connection(IQEConnection** connection) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_QualifiedName(BSTR* name) = 0;
  virtual HRESULT get_NQualifiers(std::int32_t* count) = 0;
  virtual HRESULT get_NthQualifier(std::int32_t index, BSTR* qualifier) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_Alias(BSTR* alias) = 0;
  virtual HRESULT put_Alias(BSTR alias) = 0;
  virtual HRESULT get_Type(QETableTypeEnum* type) = 0;
  // Fields, parameters and indexes are fetched when they are first asked for.
  virtual HRESULT get_Fields(IQEFields** fields) = 0;
  virtual HRESULT get_Parameters(IQEParameters** parameters) = 0;
  virtual HRESULT get_Indexes(IQEIndexes** indexes) = 0;
  // Makes the table, its fields, parameters and indexes what the source has now, and tells what changed of each.
  virtual HRESULT Resync(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges,
                         QEChangeTypeEnum* fieldChanges, QEChangeTypeEnum* parameterChanges,
                         QEChangeTypeEnum* indexChanges) = 0;
  virtual HRESULT get_IsFlat(VARIANT_BOOL* isFlat) = 0;
  virtual HRESULT get_IsLinkable(VARIANT_BOOL* isLinkable) = 0;  // false: the engine joins it, not its source
  virtual HRESULT get_Rowset(VARIANT parameterValues, IQERowset** rowset) = 0;  // of a command's table only
  // With an alias of its own, a copy lets a query use the table twice.
  virtual HRESULT MakeCopy(IQETable** table) = 0;
  virtual HRESULT MakeField(BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum kind, std::int32_t size,
                            std::int32_t attributes, IQEField** field) = 0;
  // Also for a parameter that a condition compares with.
  virtual HRESULT MakeParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction, QEValueTypeEnum type,
                                std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                                VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                IQEParameter** parameter) = 0;
  virtual HRESULT get_RowsetCommandText(BSTR* text) = 0;
  virtual HRESULT put_RowsetCommandText(BSTR text) = 0;  // call Resync after it: the table has no fields before
  virtual HRESULT get_ExternalIndexes(BSTR* files) = 0;
  virtual HRESULT put_ExternalIndexes(BSTR files) = 0;
  virtual HRESULT get_MaintainPre9Behaviour(VARIANT_BOOL* option) = 0;
  virtual HRESULT put_MaintainPre9Behaviour(VARIANT_BOOL option) = 0;
  virtual HRESULT ResyncParameters(QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* parameterChanges) = 0;
  // By this name the source knows the table, in place of QualifiedName; null for none. Saved with the table.
  virtual HRESULT get_OverriddenQualifiedTableName(BSTR* name) = 0;
  virtual HRESULT put_OverriddenQualifiedTableName(BSTR name) = 0;
  virtual HRESULT MakeFieldWithId(BSTR id, BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum kind,
                                  std::int32_t size, std::int32_t attributes, IQEField** field) = 0;
  virtual HRESULT get_TableId(BSTR* id) = 0;
  virtual HRESULT get_FileName(BSTR* name) = 0;
  virtual HRESULT put_FileName(BSTR name) = 0;
  virtual HRESULT get_BinaryData(VARIANT* data) = 0;
  virtual HRESULT put_BinaryData(VARIANT data) = 0;
  virtual HRESULT get_CurrentFields(IQEFields** fields) = 0;  // those known so far; never asks the source
  virtual HRESULT ResyncEx(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges,
                           QEChangeTypeEnum* fieldChanges, QEChangeTypeEnum* parameterChanges,
                           QEChangeTypeEnum* indexChanges, QEResyncOptionEnum options) = 0;
  virtual HRESULT get_RowsetWithBindingInfo(VARIANT bindings, VARIANT parameterValues, IQERowset** rowset) = 0;
  // The table keeps its qualified name, which may lead to the former database (see IQESessionLoader).
  virtual HRESULT ChangeConnection(IQEConnection* connection) = 0;
  virtual HRESULT get_ChildTables(IQETables** tables) = 0;
  virtual HRESULT get_Properties(IQEProperties** properties) = 0;
  virtual HRESULT UpdateFields(IQEFields* fields, QEChangeTypeEnum* fieldChanges) = 0;

  using Members = tv::Members<
      &IQETable::get_Connection, &IQETable::get_Name, &IQETable::get_QualifiedName, &IQETable::get_NQualifiers,
      &IQETable::get_NthQualifier, &IQETable::get_Description, &IQETable::get_Alias, &IQETable::put_Alias,
      &IQETable::get_Type, &IQETable::get_Fields, &IQETable::get_Parameters, &IQETable::get_Indexes, &IQETable::Resync,
      &IQETable::get_IsFlat, &IQETable::get_IsLinkable, tv::optional(1), &IQETable::get_Rowset, &IQETable::MakeCopy,
      &IQETable::MakeField, &IQETable::MakeParameter, &IQETable::get_RowsetCommandText,
      &IQETable::put_RowsetCommandText, &IQETable::get_ExternalIndexes, &IQETable::put_ExternalIndexes,
      &IQETable::get_MaintainPre9Behaviour, &IQETable::put_MaintainPre9Behaviour, &IQETable::ResyncParameters,
      &IQETable::get_OverriddenQualifiedTableName, &IQETable::put_OverriddenQualifiedTableName,
      &IQETable::MakeFieldWithId, &IQETable::get_TableId, &IQETable::get_FileName, &IQETable::put_FileName,
      &IQETable::get_BinaryData, &IQETable::put_BinaryData, &IQETable::get_CurrentFields, tv::optional(1),
      &IQETable::ResyncEx, &IQETable::get_RowsetWithBindingInfo, &IQETable::ChangeConnection,
      &IQETable::get_ChildTables, &IQETable::get_Properties, &IQETable::UpdateFields>;
};

// Tables are found by their qualified names, and the source is asked for one that isn't known yet. It also says which
// table a plain name means, which then holds until Refresh or the next opening. A connection's list is read-only: Add
// and Remove fail. Refresh forgets its tables, so that they are fetched again: call it when the connection was opened
// on another database, or when a plain name may mean another table by now, as after a change of the search path.
struct IQETables : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37F8-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQETable** table) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQETable* table) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT Refresh() = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQETables::get__NewEnum, &IQETables::get_Item, &IQETables::get_Count, &IQETables::Add,
                              &IQETables::Remove, &IQETables::Refresh, &IQETables::BuildSchemaRowset>;
};
