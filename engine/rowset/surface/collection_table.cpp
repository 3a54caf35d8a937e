#include "rowset/surface/collection_table.h"

#include <tvqe/explorer.h>
#include <tvqe/query.h>
#include <tvqe/rowset.h>
#include <tvqe/server_functions.h>

#include <algorithm>

#include "core/cqe_properties.h"
#include "core/getters.h"

namespace tv {
namespace {

using Column = CollectionTable::Column;

constexpr QEValueTypeEnum text = QEStringValue;
constexpr QEValueTypeEnum number = QEInt32sValue;
constexpr QEValueTypeEnum ordinal = QEInt32uValue;
constexpr QEValueTypeEnum flag = QEBooleanValue;

Variant toCell(Bstr& value) { return Variant(std::move(value)); }
Variant toCell(Variant& value) { return std::move(value); }
Variant toCell(VARIANT_BOOL value) { return Variant(value != VARIANT_FALSE); }
template <class Number>
Variant toCell(Number value) {
  return Variant(static_cast<std::int32_t>(value));
}

BSTR* outOf(Bstr& value) { return value.put(); }
VARIANT* outOf(Variant& value) { return &value; }
template <class Value>
Value* outOf(Value& value) {
  return &value;
}

template <class Out>
struct Held {
  using Type = Out;
};
template <>
struct Held<BSTR> {
  using Type = Bstr;
};
template <>
struct Held<VARIANT> {
  using Type = Variant;
};

// What a getter answers; empty when it fails, and for a null object.
template <class Object, class Interface, class Out>
Variant valueOf(Object* object, HRESULT (Interface::*getter)(Out*)) {
  typename Held<Out>::Type value{};
  return object && SUCCEEDED((object->*getter)(outOf(value))) ? toCell(value) : Variant();
}

// A column's value function, made of a getter of the items or of a function that takes the item and, if it wants, the
// number of the row.
template <auto source>
struct CellOf;
template <class IItem, class Out, HRESULT (IItem::*getter)(Out*)>
struct CellOf<getter> {
  static Variant read(IUnknown* item, std::size_t) { return valueOf(static_cast<IItem*>(item), getter); }
};
template <class IItem, Variant (*function)(IItem*)>
struct CellOf<function> {
  static Variant read(IUnknown* item, std::size_t) { return function(static_cast<IItem*>(item)); }
};
template <class IItem, Variant (*function)(IItem*, std::size_t)>
struct CellOf<function> {
  static Variant read(IUnknown* item, std::size_t row) { return function(static_cast<IItem*>(item), row); }
};
template <auto source>
constexpr auto cell = &CellOf<source>::read;

Variant ordinalOf(IUnknown*, std::size_t row) { return Variant(static_cast<std::int32_t>(row + 1)); }

// ---- Items that belong to others ----

// Such as the name of an item's table.
template <auto partOf, auto getter>
struct PartOf;
template <class IItem, class IPart, HRESULT (IItem::*partOf)(IPart**), class IOwner, class Out,
          HRESULT (IOwner::*getter)(Out*)>
struct PartOf<partOf, getter> {
  static Variant read(IUnknown* item, std::size_t) {
    return valueOf(ask(static_cast<IItem*>(item), partOf).get(), getter);
  }
};
template <auto partOf, auto getter>
constexpr auto cellOfPart = &PartOf<partOf, getter>::read;

template <class IItem>
std::int32_t fieldCount(IItem* item, HRESULT (IItem::*fieldsOf)(IQEFields**)) {
  return ask(ask(item, fieldsOf).get(), &IQEFields::get_Count);
}

template <class IItem>
Variant fieldName(IItem* item, HRESULT (IItem::*fieldsOf)(IQEFields**), std::size_t position) {
  const auto fields = ask(item, fieldsOf);
  ComPtr<IQEField> field;
  if (fields) fields->get_Item(Variant(static_cast<std::int32_t>(position)), field.put());
  return valueOf(field.get(), &IQEField::get_Name);
}

// ---- The tables ----

constexpr Column connections[] = {
    {u"DatabaseDLL", text, cell<&IQEConnection::get_DatabaseDLL>},
    {u"DatabaseType", text, cell<&IQEConnection::get_DatabaseType>},
    {u"ServerName", text, cell<&IQEConnection::get_ServerName>},
    {u"ConnectionString", text, cell<&IQEConnection::get_ConnectionString>},
    {u"State", number, cell<&IQEConnection::get_State>},
    {u"CurrentDirectory", text, cell<&IQEConnection::get_CurrentDirectory>},
};

constexpr Column errors[] = {
    {u"ErrorCode", number, cell<&IQEError::get_ErrorCode>},
    {u"ErrorMessage", text, cell<&IQEError::get_ErrorMessage>},
    {u"NativeError", number, cell<&IQEError::get_NativeError>},
};

constexpr Column properties[] = {
    {u"Name", text, cell<&IQEProperty::get_Name>},
    {u"LocalizedName", text, cell<&IQEProperty::get_LocalizedName>},
    {u"Description", text, cell<&IQEProperty::get_Description>},
    {u"Value", text, cell<&valueWithoutSecrets>},
    {u"DataType", number, cell<&IQEProperty::get_DataType>},
    {u"Attributes", number, cell<&IQEProperty::get_Attributes>},
};

Variant qualifiersOf(IQETable* table) {
  std::u16string list;
  for (std::int32_t i = 0; i < ask(table, &IQETable::get_NQualifiers); ++i) {
    Bstr qualifier;
    if (FAILED(table->get_NthQualifier(i, qualifier.put()))) continue;
    if (!list.empty()) list += u", ";
    list += qualifier.view();
  }
  return Variant(list);
}

constexpr Column tables[] = {
    {u"Name", text, cell<&IQETable::get_Name>},
    {u"QualifiedName", text, cell<&IQETable::get_QualifiedName>},
    {u"Qualifiers", text, cell<&qualifiersOf>},
    {u"Description", text, cell<&IQETable::get_Description>},
    {u"Alias", text, cell<&IQETable::get_Alias>},
    {u"Type", number, cell<&IQETable::get_Type>},
    {u"IsFlat", flag, cell<&IQETable::get_IsFlat>},
    {u"IsLinkable", flag, cell<&IQETable::get_IsLinkable>},
    {u"RowsetCommandText", text, cell<&IQETable::get_RowsetCommandText>},
    {u"ExternalIndexes", text, cell<&IQETable::get_ExternalIndexes>},
};

// What only one kind of field has is empty for the others.
template <class Kind, class Out>
Variant ofKind(IQEField* field, HRESULT (Kind::*getter)(Out*)) {
  return valueOf(query<Kind>(field).get(), getter);
}
Variant tableOfField(IQEField* field) {
  const auto column = query<IQEDatabaseField>(field);
  return valueOf(ask(column.get(), &IQEDatabaseField::get_table).get(), &IQETable::get_QualifiedName);
}
Variant expressionText(IQEField* field) { return ofKind(field, &IQEExpressionField::get_ExpressionText); }
Variant isParsed(IQEField* field) { return ofKind(field, &IQEExpressionField::get_IsParsed); }
Variant summaryOperation(IQEField* field) { return ofKind(field, &IQESummaryField::get_SummaryOperation); }
Variant summarizedField(IQEField* field) {
  const auto summary = query<IQESummaryField>(field);
  return valueOf(ask(summary.get(), &IQESummaryField::get_SummarizedField).get(), &IQEField::get_FullName);
}

constexpr Column fields[] = {
    {u"Name", text, cell<&IQEField::get_Name>},
    {u"Description", text, cell<&IQEField::get_Description>},
    {u"IsConstant", flag, cell<&IQEField::get_IsConstant>},
    {u"DataType", number, cell<&IQEField::get_DataType>},
    {u"FieldSize", number, cell<&IQEField::get_FieldSize>},
    {u"FieldKind", number, cell<&IQEField::get_FieldKind>},
    {u"FullName", text, cell<&IQEField::get_FullName>},
    {u"Attributes", number, cell<&IQEField::get_Attributes>},
    {u"Precision", number, cell<&IQEField::get_Precision>},
    {u"TableName", text, cell<&tableOfField>},
    {u"ExpressionText", text, cell<&expressionText>},
    {u"IsParsed", flag, cell<&isParsed>},
    {u"SummaryOperation", number, cell<&summaryOperation>},
    {u"SummarizedField", text, cell<&summarizedField>},
};

constexpr Column parameters[] = {
    {u"Name", text, cell<&IQEField::get_Name>},
    {u"Description", text, cell<&IQEField::get_Description>},
    {u"IsConstant", flag, cell<&IQEField::get_IsConstant>},
    {u"DataType", number, cell<&IQEField::get_DataType>},
    {u"FieldSize", number, cell<&IQEField::get_FieldSize>},
    {u"FieldKind", number, cell<&IQEField::get_FieldKind>},
    {u"FullName", text, cell<&IQEField::get_FullName>},
    {u"Attributes", number, cell<&IQEField::get_Attributes>},
    {u"Precision", number, cell<&IQEField::get_Precision>},
    {u"TableName", text, cellOfPart<&IQEParameter::get_table, &IQETable::get_QualifiedName>},
    {u"Direction", number, cell<&IQEParameter::get_direction>},
    {u"IsNullable", flag, cell<&IQEParameter::get_IsNullable>},
    {u"AllowsMultipleValues", flag, cell<&IQEParameter::get_AllowsMultipleValues>},
    {u"AllowsRanges", flag, cell<&IQEParameter::get_AllowsRanges>},
    {u"DefaultValue", text, cell<&IQEParameter::get_DefaultValue>},
};

constexpr Column parameterValues[] = {
    {u"ParameterName", text, cellOfPart<&IQEParameterValue::get_Parameter, &IQEField::get_Name>},
    {u"Value", text, cell<&IQEParameterValue::get_Value>},
};

std::size_t rowsOfIndex(IUnknown* index) {
  return std::max(fieldCount(static_cast<IQEIndex*>(index), &IQEIndex::get_Fields), 1);
}
Variant indexField(IQEIndex* index, std::size_t row) { return fieldName(index, &IQEIndex::get_Fields, row); }

constexpr Column indexes[] = {
    {u"Name", text, cell<&IQEIndex::get_Name>},
    {u"TableName", text, cellOfPart<&IQEIndex::get_table, &IQETable::get_QualifiedName>},
    {u"IsPrimaryKey", flag, cell<&IQEIndex::get_IsPrimaryKey>},
    {u"HasUniqueValues", flag, cell<&IQEIndex::get_HasUniqueValues>},
    {u"Ordinal", ordinal, &ordinalOf},
    {u"FieldName", text, cell<&indexField>},
};

std::size_t rowsOfKey(IUnknown* item) {
  auto* const key = static_cast<IQEForeignKeyInfo*>(item);
  return std::max(std::min(fieldCount(key, &IQEForeignKeyInfo::get_PrimaryKeyFields),
                           fieldCount(key, &IQEForeignKeyInfo::get_ForeignKeyFields)),
                  1);
}
Variant primaryKeyField(IQEForeignKeyInfo* key, std::size_t row) {
  return fieldName(key, &IQEForeignKeyInfo::get_PrimaryKeyFields, row);
}
Variant foreignKeyField(IQEForeignKeyInfo* key, std::size_t row) {
  return fieldName(key, &IQEForeignKeyInfo::get_ForeignKeyFields, row);
}

constexpr Column foreignKeys[] = {
    {u"PrimaryKeyName", text, cell<&IQEForeignKeyInfo::get_PrimaryKeyName>},
    {u"ForeignKeyName", text, cell<&IQEForeignKeyInfo::get_ForeignKeyName>},
    {u"PrimaryKeyTable", text, cellOfPart<&IQEForeignKeyInfo::get_PrimaryKeyTable, &IQETable::get_Name>},
    {u"ForeignKeyTable", text, cellOfPart<&IQEForeignKeyInfo::get_ForeignKeyTable, &IQETable::get_Name>},
    {u"Ordinal", ordinal, &ordinalOf},
    {u"PrimaryKeyField", text, cell<&primaryKeyField>},
    {u"ForeignKeyField", text, cell<&foreignKeyField>},
};

constexpr Column links[] = {
    {u"FromField", text, cellOfPart<&IQELink::get_FromField, &IQEField::get_FullName>},
    {u"ToField", text, cellOfPart<&IQELink::get_ToField, &IQEField::get_FullName>},
    {u"LinkOperator", number, cell<&IQELink::get_LinkOperator>},
    {u"JoinType", number, cell<&IQELink::get_JoinType>},
};

constexpr Column sortFields[] = {
    {u"FieldName", text, cellOfPart<&IQESortField::get_Field, &IQEField::get_FullName>},
    {u"Ascending", flag, cell<&IQESortField::get_Ascending>},
};

constexpr Column explorerNodes[] = {
    {u"Name", text, cell<&IQEExplorerNode::get_Name>},
    {u"Type", number, cell<&IQEExplorerNode::get_Type>},
    {u"DatabaseDLL", text, cell<&IQEExplorerNode::get_DatabaseDLL>},
    {u"Table", text, cellOfPart<&IQEExplorerNode::get_table, &IQETable::get_QualifiedName>},
};

constexpr Column serverFunctionCategories[] = {
    {u"CategoryName", text, cell<&IQEServerFunctionCategory::get_Name>},
};

std::size_t rowsOfFunction(IUnknown* function) {
  const auto arguments = ask(static_cast<IQEServerFunction*>(function), &IQEServerFunction::get_Arguments);
  return std::max(ask(arguments.get(), &IQEServerFunctionArguments::get_Count), 1);
}
template <auto getter>
Variant ofArgument(IQEServerFunction* function, std::size_t row) {
  const auto arguments = ask(function, &IQEServerFunction::get_Arguments);
  ComPtr<IQEServerFunctionArgument> argument;
  if (arguments) arguments->get_Item(Variant(static_cast<std::int32_t>(row)), argument.put());
  return valueOf(argument.get(), getter);
}

constexpr Column serverFunctions[] = {
    {u"CategoryName", text, cell<&IQEServerFunction::get_CategoryName>},
    {u"FunctionName", text, cell<&IQEServerFunction::get_Name>},
    {u"ReturnType", number, cell<&IQEServerFunction::get_ReturnType>},
    {u"ArgumentOrdinal", number, &ordinalOf},
    {u"ArgumentName", text, cell<&ofArgument<&IQEServerFunctionArgument::get_Name>>},
    {u"ArgumentType", number, cell<&ofArgument<&IQEServerFunctionArgument::get_DataType>>},
};

// The value is that of the current row of the rowset which the columns belong to.
constexpr Column rowsetColumns[] = {
    {u"FieldName", text, cellOfPart<&IQERowsetColumn::get_Field, &IQEField::get_FullName>},
    {u"Value", text, cell<&IQERowsetColumn::get_Value>},
};

template <class ICollection, class IItem>
std::vector<ComPtr<IUnknown>> itemsOfCollection(IUnknown* collection) {
  const auto items = itemsOf<IItem>(query<ICollection>(collection).get());
  return {items.begin(), items.end()};
}

std::size_t oneRow(IUnknown*) { return 1; }

struct Entry {
  GUID collection;
  CollectionTable table;
};
template <class ICollection, class IItem>
constexpr Entry entry(const char16_t* name, std::span<const Column> columns,
                      std::size_t (*rowCount)(IUnknown*) = oneRow) {
  return {ICollection::iid, {name, columns, itemsOfCollection<ICollection, IItem>, rowCount}};
}

constexpr Entry entries[] = {
    entry<IQEConnections, IQEConnection>(u"QEConnections", connections),
    entry<IQEErrors, IQEError>(u"QEErrors", errors),
    entry<IQEExplorerNodes, IQEExplorerNode>(u"QEExplorerNodes", explorerNodes),
    entry<IQEFields, IQEField>(u"QEFields", fields),
    entry<IQEForeignKeyInfoItems, IQEForeignKeyInfo>(u"QEForeignKeyInfoItems", foreignKeys, rowsOfKey),
    entry<IQEIndexes, IQEIndex>(u"QEIndexes", indexes, rowsOfIndex),
    entry<IQELinks, IQELink>(u"QELinks", links),
    entry<IQEParameterValues, IQEParameterValue>(u"QEParameterValues", parameterValues),
    entry<IQEParameters, IQEParameter>(u"QEParameters", parameters),
    entry<IQEProperties, IQEProperty>(u"QEProperties", properties),
    entry<IQERowsetColumns, IQERowsetColumn>(u"QERowsetColumns", rowsetColumns),
    entry<IQEServerFunctionCategories, IQEServerFunctionCategory>(u"QEServerFunctionCategories",
                                                                  serverFunctionCategories),
    entry<IQEServerFunctions, IQEServerFunction>(u"QEServerFunctions", serverFunctions, rowsOfFunction),
    entry<IQESortFields, IQESortField>(u"QESortFields", sortFields),
    entry<IQETables, IQETable>(u"QETables", tables),
    entry<IQETopNInfos, IQETopNInfo>(u"QETopNInfos", {}),
};

}  // namespace

const CollectionTable* findCollectionTable(const GUID& collection) {
  const auto found = std::ranges::find(entries, collection, &Entry::collection);
  return found == std::end(entries) ? nullptr : &found->table;
}

}  // namespace tv
