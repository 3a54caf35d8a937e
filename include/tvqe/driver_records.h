#pragma once

// The records that the engine and a driver exchange.
//
// Layouts are fixed: 64-bit, naturally aligned. Every record starts with the number of bytes that
// its writer knows of; a reader takes a field that was added later only when structSize reaches it,
// so older drivers and newer engines understand each other. Texts are zero-terminated UTF-16; a
// null text means "none". 16-bit flags hold 1 for true.
//
// What a driver hands out stays the driver's: the engine copies it and gives it back to the
// matching free entry point before its call returns. Only the output values of DbExecuteQuery become
// the engine's. What the engine passes in is valid only during the call.

#include <tvqe/value_types.h>

#include <cstddef>
#include <cstdint>

struct DbPropertyCollection;
struct DbTableInfo;

enum DbValueKind : std::uint32_t {
  DbValueKind_None = 0,
  DbValueKind_Single = 1,     // data: a buffer laid out by valueType
  DbValueKind_Range = 2,      // data: DbRangeValue
  DbValueKind_List = 3,       // data: DbValueList
  DbValueKind_Field = 4,      // data: DbFieldInfo
  DbValueKind_Parameter = 5,  // data: DbParameterInfo
};

// A value buffer holds, by type: the number itself; a boolean as 16 bits, 1 for true; dates and
// times as DbDateTime; a zero-terminated text; for a blob an 8-byte cell with the handle of a
// global memory block; a CY, a DECIMAL, a pointer, or an interface pointer with one reference.
struct DbValue {
  std::uint32_t structSize = 24;
  std::uint32_t valueKind = DbValueKind_None;
  std::uint32_t valueType = QEUnknownValue;
  void* data = nullptr;

  bool hasRangeValue() const { return valueKind == DbValueKind_Range; }
  bool hasMultipleValues() const { return valueKind == DbValueKind_List; }
};
static_assert(sizeof(DbValue) == 24 && offsetof(DbValue, data) == 16);

// Returned with a value: the driver keeps the buffer, and the engine must not free it.
inline constexpr std::uint32_t DbValue_DoNotFreeBuffer = 2;

// Both ends are single values, never ranges or lists. An empty end means no limit on that side.
struct DbRangeValue {
  std::uint32_t structSize = 40;
  DbValue* startValue = nullptr;
  std::uint16_t startInclusive = 1;
  DbValue* endValue = nullptr;
  std::uint16_t endInclusive = 1;
};
static_assert(sizeof(DbRangeValue) == 40 && offsetof(DbRangeValue, endValue) == 24);

struct DbValueList {
  std::uint32_t structSize = 16;
  std::uint32_t count = 0;
  DbValue** items = nullptr;
};
static_assert(sizeof(DbValueList) == 16 && offsetof(DbValueList, items) == 8);

// A day number (-1: no date; 1899-12-30 is 2415018), seconds since midnight (-1: no time) and the
// fraction of the second.
struct DbDateTime {
  std::int32_t date = -1;
  std::int32_t time = -1;
  std::uint32_t nanoseconds = 0;
};
static_assert(sizeof(DbDateTime) == 12);

struct DbProperty {
  std::uint32_t structSize = 64;
  char16_t* name = nullptr;
  char16_t* localizedName = nullptr;
  char16_t* description = nullptr;
  std::uint32_t valueType = QEUnknownValue;
  DbValue* value = nullptr;
  std::uint32_t attributes = 0;  // QEPropertyAttributeEnum
  DbPropertyCollection* children = nullptr;
};
static_assert(sizeof(DbProperty) == 64 && offsetof(DbProperty, value) == 40 && offsetof(DbProperty, children) == 56);

struct DbPropertyCollection {
  std::uint32_t structSize = 16;
  std::uint32_t count = 0;
  DbProperty** items = nullptr;
};
static_assert(sizeof(DbPropertyCollection) == 16 && offsetof(DbPropertyCollection, items) == 8);

struct DbLogonInfo {
  std::uint32_t structSize = 40;
  DbPropertyCollection* logonProperties = nullptr;  // always set in a record that is passed on
  std::uint8_t* binaryData = nullptr;
  std::uint32_t binaryDataLength = 0;
  std::uint16_t canFreeBinaryData = 1;
  DbValue* additionalValue = nullptr;  // the enterprise session manager, when there is one
};
static_assert(sizeof(DbLogonInfo) == 40 && offsetof(DbLogonInfo, binaryDataLength) == 24 &&
              offsetof(DbLogonInfo, canFreeBinaryData) == 28 && offsetof(DbLogonInfo, additionalValue) == 32);

struct DbBoolArgument {
  std::uint32_t structSize = 8;
  std::uint16_t flag = 0;
};
static_assert(sizeof(DbBoolArgument) == 8 && offsetof(DbBoolArgument, flag) == 4);

struct DbSizeOnlyRecord {
  std::uint32_t structSize = 8;
  std::uint32_t reserved = 0;
};
static_assert(sizeof(DbSizeOnlyRecord) == 8);

struct DbFetchTableInfoOptions {
  std::uint32_t structSize = 16;
  std::uint32_t value = 0;  // the QETableTypeEnum of a table that is looked for again; 0: of any type
  std::uint16_t flag = 0;   // that table's MaintainPre9Behaviour
  std::uint16_t padding[3] = {};
};
static_assert(sizeof(DbFetchTableInfoOptions) == 16 && offsetof(DbFetchTableInfoOptions, flag) == 8);

// A level above tables, such as a catalogue or an owner. The engine passes a path of them as a
// chain, in which each node is the only child of its parent, and hands over the innermost.
struct DbNameList {
  std::uint32_t structSize = 48;
  char16_t* name = nullptr;
  DbNameList* parent = nullptr;  // not owned
  std::uint32_t childCount = 0;
  DbNameList** children = nullptr;
  char16_t* description = nullptr;
};
static_assert(sizeof(DbNameList) == 48 && offsetof(DbNameList, description) == 40);

struct DbTableInfo {
  std::uint32_t structSize = 136;
  char16_t* name = nullptr;
  char16_t* description = nullptr;
  char16_t* qualifiedName = nullptr;
  std::uint32_t qualifierCount = 0;
  char16_t** qualifiers = nullptr;
  std::uint32_t tableType = 1;  // QETableTypeEnum
  char16_t* alias = nullptr;
  std::uint16_t isFlat = 0;
  // 1: the source itself can join the table with others of its connection, and select and sort its rows. Of a source
  // without a query language it must be 0; then the engine does all that. Else rows come unsorted and with doubles.
  std::uint16_t isLinkable = 0;
  char16_t* externalIndexes = nullptr;
  std::uint16_t maintainPre9Behaviour = 0;
  char16_t* fileName = nullptr;
  std::uint8_t* binaryData = nullptr;
  std::uint32_t binaryDataLength = 0;
  std::uint16_t canFreeBinaryData = 1;
  char16_t** qualifierDescriptions = nullptr;  // qualifierCount entries, too
  std::uint16_t omitCatalog = 0;
  std::uint16_t omitOwner = 0;
  DbPropertyCollection* tableProperties = nullptr;  // always set in a record that is passed on
};
static_assert(sizeof(DbTableInfo) == 136 && offsetof(DbTableInfo, qualifiers) == 40 &&
              offsetof(DbTableInfo, alias) == 56 && offsetof(DbTableInfo, isLinkable) == 66 &&
              offsetof(DbTableInfo, externalIndexes) == 72 && offsetof(DbTableInfo, fileName) == 88 &&
              offsetof(DbTableInfo, canFreeBinaryData) == 108 && offsetof(DbTableInfo, qualifierDescriptions) == 112 &&
              offsetof(DbTableInfo, omitOwner) == 122 && offsetof(DbTableInfo, tableProperties) == 128);

// Which tables a table list is to hold: one flag for each table type from 1 to 6, patterns with
// _ and % for names, and a limit.
struct DbFetchTableOptions {
  std::uint32_t structSize = 56;
  std::uint16_t includeType[6] = {1, 1, 1, 1, 1, 1};
  std::uint32_t maximumTables = 0;  // 0: no limit
  char16_t* tableNamePattern = nullptr;
  char16_t* ownerNamePattern = nullptr;
  std::uint16_t flag = 0;
  std::uint32_t value = 0;
  std::uint64_t reserved = 0;
};
static_assert(sizeof(DbFetchTableOptions) == 56 && offsetof(DbFetchTableOptions, maximumTables) == 16 &&
              offsetof(DbFetchTableOptions, tableNamePattern) == 24 && offsetof(DbFetchTableOptions, flag) == 40 &&
              offsetof(DbFetchTableOptions, value) == 44);

enum DbFieldKind : std::uint32_t {
  DbFieldKind_Unknown = 0,
  DbFieldKind_Database = 1,
  DbFieldKind_Expression = 2,
  DbFieldKind_Summary = 3,
  DbFieldKind_Parameter = 4,
};

struct DbFieldInfo {
  std::uint32_t structSize = 72;
  // Not owned. In a query definition it is one of its tables; in a value that a driver hands out, it must last as long
  // as the connection.
  DbTableInfo* table = nullptr;
  std::uint32_t fieldKind = DbFieldKind_Database;
  char16_t* name = nullptr;
  char16_t* expressionText = nullptr;
  std::uint32_t summaryOperation = 0;  // QESummaryOpTypeEnum
  char16_t* description = nullptr;
  std::uint32_t valueType = QEUnknownValue;
  std::uint32_t fieldSize = 0;
  std::uint32_t attributes = 0;  // QEFieldAttributeEnum: 1 binary, 2 Unicode
  std::uint32_t precision = 0;
};
static_assert(sizeof(DbFieldInfo) == 72 && offsetof(DbFieldInfo, name) == 24 &&
              offsetof(DbFieldInfo, summaryOperation) == 40 && offsetof(DbFieldInfo, valueType) == 56 &&
              offsetof(DbFieldInfo, precision) == 68);

struct DbParameterInfo {
  std::uint32_t structSize = 80;
  char16_t* name = nullptr;
  char16_t* description = nullptr;
  std::uint32_t direction = 0;  // QEParameterDirectionEnum
  std::uint32_t valueType = QEUnknownValue;
  std::uint32_t fieldSize = 0;
  std::uint32_t attributes = 0;
  std::uint32_t precision = 0;
  std::uint16_t isNullable = 0;
  std::uint16_t allowsMultipleValues = 0;
  std::uint16_t allowsRanges = 0;
  DbValue* defaultValue = nullptr;
  std::uint16_t allowsDiscreteValues = 0;
  std::uint16_t isPartOfGroup = 0;
  std::uint16_t groupNumber = 0;
  std::uint16_t groupIsMutuallyExclusive = 0;
  std::uint16_t shownAsRadioButtons = 0;
  std::uint16_t shownAsCheckBoxes = 0;
};
static_assert(sizeof(DbParameterInfo) == 80 && offsetof(DbParameterInfo, isNullable) == 44 &&
              offsetof(DbParameterInfo, defaultValue) == 56 && offsetof(DbParameterInfo, allowsDiscreteValues) == 64 &&
              offsetof(DbParameterInfo, shownAsCheckBoxes) == 74);

struct DbIndexInfo {
  std::uint32_t structSize = 40;
  char16_t* name = nullptr;
  std::uint32_t fieldCount = 0;
  char16_t** fieldNames = nullptr;
  std::uint16_t isPrimaryKey = 0;
  std::uint16_t hasUniqueValues = 0;
};
static_assert(sizeof(DbIndexInfo) == 40 && offsetof(DbIndexInfo, isPrimaryKey) == 32 &&
              offsetof(DbIndexInfo, hasUniqueValues) == 34);

// Column i of the foreign key refers to column i of the primary key. Tables go by qualified name.
struct DbForeignKeyColumns {
  std::uint32_t structSize = 48;
  char16_t* foreignKeyTable = nullptr;
  char16_t* primaryKeyTable = nullptr;
  std::uint32_t columnCount = 0;
  char16_t** foreignKeyColumns = nullptr;
  char16_t** primaryKeyColumns = nullptr;
};
static_assert(sizeof(DbForeignKeyColumns) == 48 && offsetof(DbForeignKeyColumns, primaryKeyColumns) == 40);

struct DbForeignKeyInfo {
  std::uint32_t structSize = 40;
  char16_t* primaryKeyName = nullptr;
  char16_t* foreignKeyName = nullptr;
  DbForeignKeyColumns* columns = nullptr;   // always set in a record that is passed on
  std::uint32_t preferredJoinType = 0;      // QEJoinTypeEnum
  std::uint32_t preferredLinkOperator = 0;  // QELinkOperatorEnum
};
static_assert(sizeof(DbForeignKeyInfo) == 40 && offsetof(DbForeignKeyInfo, preferredLinkOperator) == 36);

enum DbBindType : std::uint32_t { DbBindType_ByOrdinal = 1, DbBindType_ByName = 2 };

struct DbBindInfo {
  std::uint32_t structSize = 48;
  std::uint32_t bindType = DbBindType_ByOrdinal;
  std::uint32_t fieldOrdinal = 0;  // from 1
  char16_t* fieldName = nullptr;
  std::uint16_t reserved = 0;
  std::uint32_t occurrence = 0;  // how many fields of that name come before it
  void* clientBuffer = nullptr;  // where the host wants the field's values, when it does
  std::uint32_t clientBufferSize = 0;
  std::uint32_t clientBufferType = QEUnknownValue;
};
static_assert(sizeof(DbBindInfo) == 48 && offsetof(DbBindInfo, occurrence) == 28 &&
              offsetof(DbBindInfo, clientBuffer) == 32 && offsetof(DbBindInfo, clientBufferType) == 44);

// An argument of a server function, or a native type with the value type it stands for.
struct DbServerFunctionArgument {
  std::uint32_t structSize = 24;
  char16_t* name = nullptr;
  std::uint32_t valueType = QEUnknownValue;
};
static_assert(sizeof(DbServerFunctionArgument) == 24 && offsetof(DbServerFunctionArgument, valueType) == 16);

struct DbTypeMappingList {
  std::uint32_t structSize = 24;
  std::uint32_t count = 0;
  DbServerFunctionArgument** items = nullptr;
  std::uint32_t argumentIndex = 0;
};
static_assert(sizeof(DbTypeMappingList) == 24 && offsetof(DbTypeMappingList, argumentIndex) == 16);

struct DbServerFunctionInfo {
  std::uint32_t structSize = 48;
  char16_t* name = nullptr;
  std::uint32_t returnType = QEUnknownValue;
  std::uint32_t argumentCount = 0;
  DbServerFunctionArgument** arguments = nullptr;
  DbTypeMappingList* typeMapping = nullptr;
  std::uint32_t attributes = 0;  // QEServerFunctionAttributeEnum
};
static_assert(sizeof(DbServerFunctionInfo) == 48 && offsetof(DbServerFunctionInfo, arguments) == 24 &&
              offsetof(DbServerFunctionInfo, attributes) == 40);

struct DbServerFunctionCategory {
  std::uint32_t structSize = 32;
  char16_t* name = nullptr;
  std::uint32_t functionCount = 0;
  DbServerFunctionInfo** functions = nullptr;
};
static_assert(sizeof(DbServerFunctionCategory) == 32 && offsetof(DbServerFunctionCategory, functions) == 24);

struct DbServerFunctionInfoList {
  std::uint32_t structSize = 16;
  std::uint32_t categoryCount = 0;
  DbServerFunctionCategory** categories = nullptr;
};
static_assert(sizeof(DbServerFunctionInfoList) == 16 && offsetof(DbServerFunctionInfoList, categories) == 8);

// A chain of errors, the first one being what the user reads first.
struct DbErrorInfo {
  DbErrorInfo* next = nullptr;
  std::uint32_t status = 0;
  char16_t* message = nullptr;
};
static_assert(sizeof(DbErrorInfo) == 24 && offsetof(DbErrorInfo, message) == 16);
