#pragma once

#include <tvqe/connection.h>

struct IQETable;

enum QEFieldKindEnum : std::int32_t {
  QEFieldKind_Unknown = 0,
  QEFieldKind_Database = 1,
  QEFieldKind_Expression = 2,
  QEFieldKind_SummaryField = 3,
  QEFieldKind_Parameter = 4,
};

enum QEFieldAttributeEnum : std::int32_t {
  QEFieldAttribute_Binary = 1,
  QEFieldAttribute_Unicode = 2,
};

enum QESummaryOpTypeEnum : std::int32_t {
  QESummaryOp_None = 0,
  QESummaryOp_Sum = 1,
  QESummaryOp_Average = 2,
  QESummaryOp_Max = 3,
  QESummaryOp_Min = 4,
  QESummaryOp_Count = 5,
  QESummaryOp_DistinctCount = 6,
  QESummaryOp_StandardDev = 7,
  QESummaryOp_PopStandardDev = 8,
  QESummaryOp_Variance = 9,
  QESummaryOp_PopVariance = 10,
};

// Whatever a query can ask for: a column, an expression, a summary or a parameter.
struct IQEField : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37FD-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_IsConstant(VARIANT_BOOL* isConstant) = 0;
  virtual HRESULT get_DataType(QEValueTypeEnum* type) = 0;
  virtual HRESULT get_FieldSize(std::int32_t* size) = 0;
  virtual HRESULT get_FieldKind(QEFieldKindEnum* kind) = 0;
  virtual HRESULT get_FullName(BSTR* name) = 0;  // with the table's alias
  virtual HRESULT get_Attributes(std::int32_t* attributes) = 0;
  virtual HRESULT get_Precision(std::int32_t* precision) = 0;
  virtual HRESULT get_Id(BSTR* id) = 0;
  virtual HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) = 0;
  virtual HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL canBeProcessed) = 0;
  virtual HRESULT reserved5() { return S_OK; }
  virtual HRESULT reserved4() { return S_OK; }
  virtual HRESULT reserved3() { return S_OK; }
  virtual HRESULT reserved2() { return S_OK; }
  virtual HRESULT reserved1() { return S_OK; }

  using Members =
      tv::Members<&IQEField::get_Name, &IQEField::get_Description, &IQEField::get_IsConstant, &IQEField::get_DataType,
                  &IQEField::get_FieldSize, &IQEField::get_FieldKind, &IQEField::get_FullName,
                  &IQEField::get_Attributes, &IQEField::get_Precision, &IQEField::get_Id,
                  &IQEField::get_CanBeProcessedOnServer, &IQEField::put_CanBeProcessedOnServer>;
};

struct IQEDatabaseField : IQEField {
  using Parent = IQEField;
  static constexpr GUID iid = tv::guid("210D37FF-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_table(IQETable** table) = 0;
  // Takes over the description of `field`, a newer one of the same column.
  virtual HRESULT Update(IQEDatabaseField* field, QEChangeTypeEnum* change) = 0;

  using Members = tv::Members<101, &IQEDatabaseField::get_table, &IQEDatabaseField::Update>;
};

// A formula in the language of the connection's server.
struct IQEExpressionField : IQEField {
  using Parent = IQEField;
  static constexpr GUID iid = tv::guid("210D3801-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Connection(IQEConnection** connection) = 0;
  virtual HRESULT get_Tables(IQETables** tables) = 0;  // the host adds the tables that the formula uses
  virtual HRESULT get_ExpressionText(BSTR* text) = 0;
  virtual HRESULT get_IsParsed(VARIANT_BOOL* isParsed) = 0;
  virtual HRESULT Parse() = 0;  // asks the server for the type

  using Members = tv::Members<101, &IQEExpressionField::get_Connection, &IQEExpressionField::get_Tables,
                              &IQEExpressionField::get_ExpressionText, &IQEExpressionField::get_IsParsed,
                              &IQEExpressionField::Parse>;
};

// A sum, count or the like of a field, for each group of a query. IQESession::CreateSummaryField makes one.
struct IQESummaryField : IQEField {
  using Parent = IQEField;
  static constexpr GUID iid = tv::guid("210D3803-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_SummaryOperation(QESummaryOpTypeEnum* operation) = 0;
  virtual HRESULT put_SummaryOperation(QESummaryOpTypeEnum operation) = 0;
  virtual HRESULT get_SummarizedField(IQEField** field) = 0;
  virtual HRESULT put_SummarizedField(IQEField* field) = 0;

  using Members = tv::Members<101, &IQESummaryField::get_SummaryOperation, &IQESummaryField::put_SummaryOperation,
                              &IQESummaryField::get_SummarizedField, &IQESummaryField::put_SummarizedField>;
};

struct IQEFields : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D37FC-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEField** field) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQEField* field) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQEFields::get__NewEnum, &IQEFields::get_Item, &IQEFields::get_Count, &IQEFields::Add,
                              &IQEFields::Remove, &IQEFields::BuildSchemaRowset>;
};

// What a type of the data source is to the engine.
struct IQETypeMappingItem : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86078-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_NativeTypeName(BSTR* name) = 0;
  virtual HRESULT get_MappedType(QEValueTypeEnum* type) = 0;

  using Members = tv::Members<&IQETypeMappingItem::get_NativeTypeName, &IQETypeMappingItem::get_MappedType>;
};

struct IQETypeMappingItems : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86076-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQETypeMappingItem** item) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;

  using Members =
      tv::Members<&IQETypeMappingItems::get__NewEnum, &IQETypeMappingItems::get_Item, &IQETypeMappingItems::get_Count>;
};
