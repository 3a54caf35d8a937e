#include "driverkit/records.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>
#include <tuple>

namespace tv {
namespace {

// ---- What a record can own, and how that is copied and freed ----

template <class R>
R* newCopy(const R* from) {
  auto copy = std::make_unique<R>();
  copyRecord(*copy, from);
  return copy.release();
}
char16_t* newCopy(const char16_t* from) { return newText(from); }

template <class R>
void destroy(R* record) noexcept {
  Owned<R>::destroy(record);
}
void destroy(char16_t* text) noexcept { delete[] text; }

// A text or another record.
template <class R, class T>
struct Pointer {
  T* R::*member;
  bool isAlwaysSet = false;

  auto last() const { return member; }
  void forget(R& record) const { record.*member = nullptr; }
  void copy(R& to, const R& from) const {
    if (from.*member || isAlwaysSet) to.*member = newCopy(from.*member);
  }
  void free(R& record) const { destroy(record.*member); }
};

template <class R, class T>
struct List {
  std::uint32_t R::*count;
  T** R::*items;
  bool isOptional = false;  // may be missing while another list uses the count

  auto last() const { return items; }
  void forget(R& record) const {
    if (!(record.*items) && !isOptional) record.*count = 0;
    record.*items = nullptr;
  }
  void copy(R& to, const R& from) const {
    if (to.*count == 0 || !(from.*items)) return;
    to.*items = newList<T>(to.*count);
    for (std::uint32_t i = 0; i < to.*count; ++i) {
      if (const T* item = (from.*items)[i]) (to.*items)[i] = newCopy(item);
    }
  }
  void free(R& record) const {
    if (!(record.*items)) return;
    for (std::uint32_t i = 0; i < record.*count; ++i) destroy((record.*items)[i]);
    delete[](record.*items);
  }
};

template <class R>
struct Bytes {
  std::uint8_t* R::*data;
  std::uint32_t R::*length;
  std::uint16_t R::*isOwned;

  auto last() const { return isOwned; }
  void forget(R& record) const {
    record.*data = nullptr;
    record.*length = 0;
    record.*isOwned = 1;
  }
  void copy(R& to, const R& from) const {
    if (from.*length == 0 || !(from.*data)) return;
    to.*data = new std::uint8_t[from.*length];
    to.*length = from.*length;
    std::memcpy(to.*data, from.*data, from.*length);
  }
  void free(R& record) const {
    if (record.*isOwned) delete[](record.*data);
  }
};

// The rest of a chain of records, which may be too long for recursion.
template <class R>
struct Chain {
  R* R::*member;

  auto last() const { return member; }
  void forget(R& record) const { record.*member = nullptr; }
  void copy(R& to, const R& from) const {
    R* end = &to;
    for (const R* next = from.*member; next; next = next->*member) {
      R single = *next;
      single.*member = nullptr;
      end = end->*member = newCopy<R>(&single);
    }
  }
  void free(R& record) const {
    for (R* next = record.*member; next;) {
      R* single = next;
      next = std::exchange(single->*member, nullptr);
      destroy(single);
    }
  }
};

// A record inside the record.
template <class R, class T>
struct Part {
  T R::*member;

  auto last() const { return member; }
  void forget(R& record) const { record.*member = T{}; }
  void copy(R& to, const R& from) const { copyRecord(to.*member, &(from.*member)); }
  void free(R& record) const { freeRecord(record.*member); }
};

// Somebody else's, and of no use in a copy.
template <class R, class T>
struct NotCopied {
  T* R::*member;

  auto last() const { return member; }
  void forget(R& record) const { record.*member = nullptr; }
  void copy(R&, const R&) const {}
  void free(R&) const {}
};

// Clang before 17 doesn't find these by itself.
template <class R, class T>
Pointer(T* R::*, bool = false) -> Pointer<R, T>;
template <class R, class T>
List(std::uint32_t R::*, T** R::*, bool = false) -> List<R, T>;
template <class R>
Bytes(std::uint8_t* R::*, std::uint32_t R::*, std::uint16_t R::*) -> Bytes<R>;
template <class R>
Chain(R* R::*) -> Chain<R>;
template <class R, class T>
Part(T R::*) -> Part<R, T>;
template <class R, class T>
NotCopied(T* R::*) -> NotCopied<R, T>;

// ---- What each record owns ----
//
// Members that stand alone are pointers to texts or records. All other members are copied as they are.

template <class R>
constexpr std::tuple<> owned;
template <>
constexpr auto owned<DbRangeValue> =
    std::tuple{Pointer{&DbRangeValue::startValue, true}, Pointer{&DbRangeValue::endValue, true}};
template <>
constexpr auto owned<DbValueList> = std::tuple{List{&DbValueList::count, &DbValueList::items}};
template <>
constexpr auto owned<DbProperty> = std::tuple{&DbProperty::name, &DbProperty::localizedName, &DbProperty::description,
                                              Pointer{&DbProperty::value, true}, &DbProperty::children};
template <>
constexpr auto owned<DbPropertyCollection> =
    std::tuple{List{&DbPropertyCollection::count, &DbPropertyCollection::items}};
template <>
constexpr auto owned<DbLogonInfo> =
    std::tuple{Pointer{&DbLogonInfo::logonProperties, true},
               Bytes{&DbLogonInfo::binaryData, &DbLogonInfo::binaryDataLength, &DbLogonInfo::canFreeBinaryData},
               Pointer{&DbLogonInfo::additionalValue, true}};
template <>
constexpr auto owned<DbNameList> =
    std::tuple{&DbNameList::name, NotCopied{&DbNameList::parent}, List{&DbNameList::childCount, &DbNameList::children},
               &DbNameList::description};
template <>
constexpr auto owned<DbTableInfo> =
    std::tuple{&DbTableInfo::name,
               &DbTableInfo::description,
               &DbTableInfo::qualifiedName,
               List{&DbTableInfo::qualifierCount, &DbTableInfo::qualifiers},
               &DbTableInfo::alias,
               &DbTableInfo::externalIndexes,
               &DbTableInfo::fileName,
               Bytes{&DbTableInfo::binaryData, &DbTableInfo::binaryDataLength, &DbTableInfo::canFreeBinaryData},
               List{&DbTableInfo::qualifierCount, &DbTableInfo::qualifierDescriptions, true},
               Pointer{&DbTableInfo::tableProperties, true}};
template <>
constexpr auto owned<DbFetchTableOptions> =
    std::tuple{&DbFetchTableOptions::tableNamePattern, &DbFetchTableOptions::ownerNamePattern};
template <>
constexpr auto owned<DbFieldInfo> =
    std::tuple{&DbFieldInfo::name, &DbFieldInfo::expressionText, &DbFieldInfo::description};
template <>
constexpr auto owned<DbParameterInfo> =
    std::tuple{&DbParameterInfo::name, &DbParameterInfo::description, &DbParameterInfo::defaultValue};
template <>
constexpr auto owned<DbIndexInfo> =
    std::tuple{&DbIndexInfo::name, List{&DbIndexInfo::fieldCount, &DbIndexInfo::fieldNames}};
template <>
constexpr auto owned<DbForeignKeyColumns> =
    std::tuple{&DbForeignKeyColumns::foreignKeyTable, &DbForeignKeyColumns::primaryKeyTable,
               List{&DbForeignKeyColumns::columnCount, &DbForeignKeyColumns::foreignKeyColumns},
               List{&DbForeignKeyColumns::columnCount, &DbForeignKeyColumns::primaryKeyColumns}};
template <>
constexpr auto owned<DbForeignKeyInfo> = std::tuple{
    &DbForeignKeyInfo::primaryKeyName, &DbForeignKeyInfo::foreignKeyName, Pointer{&DbForeignKeyInfo::columns, true}};
template <>
constexpr auto owned<DbBindInfo> = std::tuple{&DbBindInfo::fieldName};
template <>
constexpr auto owned<DbServerFunctionArgument> = std::tuple{&DbServerFunctionArgument::name};
template <>
constexpr auto owned<DbTypeMappingList> = std::tuple{List{&DbTypeMappingList::count, &DbTypeMappingList::items}};
template <>
constexpr auto owned<DbServerFunctionInfo> = std::tuple{
    &DbServerFunctionInfo::name, List{&DbServerFunctionInfo::argumentCount, &DbServerFunctionInfo::arguments},
    &DbServerFunctionInfo::typeMapping};
template <>
constexpr auto owned<DbServerFunctionCategory> =
    std::tuple{&DbServerFunctionCategory::name,
               List{&DbServerFunctionCategory::functionCount, &DbServerFunctionCategory::functions}};
template <>
constexpr auto owned<DbServerFunctionInfoList> =
    std::tuple{List{&DbServerFunctionInfoList::categoryCount, &DbServerFunctionInfoList::categories}};
template <>
constexpr auto owned<DbErrorInfo> = std::tuple{&DbErrorInfo::message, Chain{&DbErrorInfo::next}};

template <>
constexpr auto owned<DbLinkTreeNode> =
    std::tuple{&DbLinkTreeNode::from, &DbLinkTreeNode::to, &DbLinkTreeNode::operand, &DbLinkTreeNode::text};
template <>
constexpr auto owned<DbJoinTreeNode> = std::tuple{&DbJoinTreeNode::firstChild, &DbJoinTreeNode::secondChild,
                                                  &DbJoinTreeNode::text, &DbJoinTreeNode::linkTree};
template <>
constexpr auto owned<DbRangeCondition> = std::tuple{&DbRangeCondition::field, &DbRangeCondition::value};
template <>
constexpr auto owned<DbRangeInfoNode> =
    std::tuple{List{&DbRangeInfoNode::childCount, &DbRangeInfoNode::children}, &DbRangeInfoNode::condition};
template <>
constexpr auto owned<DbSortField> = std::tuple{&DbSortField::field};
template <>
constexpr auto owned<DbGroupField> = std::tuple{&DbGroupField::field};
template <>
constexpr auto owned<DbTopNInfo> = std::tuple{&DbTopNInfo::groupField, &DbTopNInfo::summaryField};
template <>
constexpr auto owned<DbQueryDefinition> =
    std::tuple{List{&DbQueryDefinition::nTables, &DbQueryDefinition::tables},
               List{&DbQueryDefinition::fieldCount, &DbQueryDefinition::fields},
               &DbQueryDefinition::joinTree,
               &DbQueryDefinition::recordSelection,
               &DbQueryDefinition::groupSelection,
               List{&DbQueryDefinition::sortCount, &DbQueryDefinition::sorts},
               List{&DbQueryDefinition::groupCount, &DbQueryDefinition::groups},
               List{&DbQueryDefinition::parameterCount, &DbQueryDefinition::parameters},
               List{&DbQueryDefinition::parameterCount, &DbQueryDefinition::parameterValues},
               List{&DbQueryDefinition::topNCount, &DbQueryDefinition::topNs}};
template <>
constexpr auto owned<DbClauseModification> = std::tuple{&DbClauseModification::prefix, &DbClauseModification::suffix};
template <>
constexpr auto owned<DbQueryModifications> = std::tuple{
    Part{&DbQueryModifications::from}, Part{&DbQueryModifications::where}, Part{&DbQueryModifications::orderBy}};
template <>
constexpr auto owned<DbQueryOptionsBlock> = std::tuple{&DbQueryOptionsBlock::modifications};

// The bytes that every version of a record has. What lies behind them came later, one field at a time.
template <class R>
constexpr std::size_t firstSize = sizeof(R);
template <>
constexpr std::size_t firstSize<DbLogonInfo> = offsetof(DbLogonInfo, binaryData);
template <>
constexpr std::size_t firstSize<DbFetchTableInfoOptions> = offsetof(DbFetchTableInfoOptions, flag);
template <>
constexpr std::size_t firstSize<DbNameList> = offsetof(DbNameList, description);
template <>
constexpr std::size_t firstSize<DbTableInfo> = offsetof(DbTableInfo, externalIndexes);
template <>
constexpr std::size_t firstSize<DbParameterInfo> = offsetof(DbParameterInfo, allowsDiscreteValues);

template <class R, class T>
constexpr auto describe(T* R::*member) {
  return Pointer<R, T>{member};
}
template <class Description>
constexpr auto describe(Description description) {
  return description;
}

template <class R, class Action>
void forEachOwned(Action action) {
  std::apply([&](auto... fields) { (action(describe(fields)), ...); }, owned<R>);
}

// The record's own bytes, with initial values in the fields that its writer didn't know.
template <class R>
R knownPart(const R& from) {
  if constexpr (firstSize<R> == sizeof(R)) {
    return from;
  } else {
    // Fields that came later are 16-bit ones or owned: an odd size can cut none but the owned ones.
    const std::size_t size = std::clamp<std::size_t>(from.structSize, firstSize<R>, sizeof(R)) & ~std::size_t{1};
    R known;
    std::memcpy(static_cast<void*>(&known), &from, size);
    forEachOwned<R>([&](auto field) {
      const auto* end = &(known.*field.last()) + 1;
      if (reinterpret_cast<const char*>(end) > reinterpret_cast<const char*>(&known) + size) field.forget(known);
    });
    return known;
  }
}

}  // namespace

char16_t* newText(std::u16string_view text) {
  char16_t* copy = new char16_t[text.size() + 1];
  *std::copy(text.begin(), text.end(), copy) = 0;
  return copy;
}

char16_t* DbCopyString(const char16_t* text) { return text ? newText(text) : nullptr; }

void setText(char16_t*& field, std::u16string_view text) { delete[] std::exchange(field, newText(text)); }

template <class R>
R** newList(std::size_t count) {
  return new R* [std::bit_ceil(count)] {};
}

template <CopyableRecord R>
void copyRecord(R& to, const R* from) {
  R source = from ? knownPart(*from) : R{};
  if constexpr (requires { source.structSize; }) source.structSize = R{}.structSize;
  R copy = source;
  forEachOwned<R>([&](auto field) { field.forget(copy); });
  try {
    forEachOwned<R>([&](auto field) { field.copy(copy, source); });
  } catch (...) {
    freeRecord(copy);
    throw;
  }
  to = copy;
}

template <class R>
void freeRecord(R& record) noexcept {
  forEachOwned<R>([&](auto field) { field.free(record); });
  record = R{};
}

void FreeDbParameterValueArrays(std::uint32_t count, DbParameterInfo**& parameters, DbValue**& values) noexcept {
  destroyList(std::exchange(parameters, nullptr), count);
  destroyList(std::exchange(values, nullptr), count);
}

void SetDbBindInfoFieldName(DbBindInfo& binding, std::u16string_view name) {
  setText(binding.fieldName, name);
  binding.bindType = DbBindType_ByName;
  binding.fieldOrdinal = 0;
}

#define TV_RECORD(R)                      \
  template R** newList<R>(std::size_t);   \
  template void copyRecord(R&, const R*); \
  template void freeRecord(R&) noexcept;
TV_RECORD(DbRangeValue)
TV_RECORD(DbValueList)
TV_RECORD(DbProperty)
TV_RECORD(DbPropertyCollection)
TV_RECORD(DbLogonInfo)
TV_RECORD(DbNameList)
TV_RECORD(DbTableInfo)
TV_RECORD(DbFetchTableOptions)
TV_RECORD(DbFieldInfo)
TV_RECORD(DbParameterInfo)
TV_RECORD(DbIndexInfo)
TV_RECORD(DbForeignKeyColumns)
TV_RECORD(DbForeignKeyInfo)
TV_RECORD(DbBindInfo)
TV_RECORD(DbServerFunctionArgument)
TV_RECORD(DbTypeMappingList)
TV_RECORD(DbServerFunctionInfo)
TV_RECORD(DbServerFunctionCategory)
TV_RECORD(DbServerFunctionInfoList)
TV_RECORD(DbErrorInfo)
TV_RECORD(DbRangeCondition)
TV_RECORD(DbRangeInfoNode)
TV_RECORD(DbSortField)
TV_RECORD(DbGroupField)
TV_RECORD(DbTopNInfo)
TV_RECORD(DbClauseModification)
TV_RECORD(DbQueryModifications)
TV_RECORD(DbQueryOptionsBlock)
TV_RECORD(DbBoolArgument)
TV_RECORD(DbSizeOnlyRecord)
TV_RECORD(DbFetchTableInfoOptions)
#undef TV_RECORD

template DbValue** newList<DbValue>(std::size_t);
template char16_t** newList<char16_t>(std::size_t);
template void freeRecord(DbLinkTreeNode&) noexcept;
template void freeRecord(DbJoinTreeNode&) noexcept;
template void freeRecord(DbQueryDefinition&) noexcept;

}  // namespace tv
