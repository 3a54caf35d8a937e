/*
 * Translates between the numbers of enums and the texts that stand for them in XML archives. Each
 * list pairs constants with their own spelling, and the public spans refer to these lists without
 * copying. Writing needs the right list, because a number alone doesn't tell its enum; reading
 * needs only the name, which is looked up in all lists. Everything is constant, so the functions
 * share no state that changes and the views they return stay valid.
 */
#include "archive/enum_names.h"

#include <tvqe/query.h>

#include <algorithm>

namespace tv {
namespace enumNames {
namespace {

// The constants are their own names.
#define NAME(constant) \
  EnumName { constant, u"" #constant }

// NAME(QEInt8sValue) gives the pair of the constant and u"QEInt8sValue". The spelling is thus part
// of the saved format: after renaming a constant, the name in older files is no longer found.
constexpr EnumName valueTypesList[] = {
    NAME(QEInt8sValue),       NAME(QEInt8uValue),  NAME(QEInt16sValue),   NAME(QEInt16uValue),
    NAME(QEInt32sValue),      NAME(QEInt32uValue), NAME(QENumberValue),   NAME(QECurrencyValue),
    NAME(QEBooleanValue),     NAME(QEDateValue),   NAME(QETimeValue),     NAME(QEStringValue),
    NAME(QEMemoValue),        NAME(QEBlobValue),   NAME(QEDatetimeValue), NAME(QEDecimalValue),
    NAME(QEInt64sValue),      NAME(QEInt64uValue), NAME(QEPointerValue),  NAME(QEInterfacePtrValue),
    NAME(QESameAsInputValue), NAME(QEUnknownValue)};
// Pairs carry their own values, so their order needn't follow the enum and its numbers may have
// gaps.
constexpr EnumName parameterDirectionsList[] = {NAME(QEUnknownParameterDirection), NAME(QEInputParameter),
                                                NAME(QEOutputParameter),           NAME(QEInputOutputParameter),
                                                NAME(QEReturnValueParameter),      NAME(QEReturnColumnParameter)};
// A value without an entry here gets an empty name from nameOfEnum(), so a new constant of an enum
// needs one in its list.
constexpr EnumName tableTypesList[] = {
    NAME(QETableType_Unknown), NAME(QETableType_BaseTable),  NAME(QETableType_View),  NAME(QETableType_SystemTable),
    NAME(QETableType_Synonym), NAME(QETableType_StoredProc), NAME(QETableType_Alias), NAME(QETableType_RowsetTable)};
// StandardDev and PopStandardDev, like Variance and PopVariance, are separate operations and must
// keep separate names.
constexpr EnumName summaryOperationsList[] = {
    NAME(QESummaryOp_None),          NAME(QESummaryOp_Sum),         NAME(QESummaryOp_Average),
    NAME(QESummaryOp_Max),           NAME(QESummaryOp_Min),         NAME(QESummaryOp_Count),
    NAME(QESummaryOp_DistinctCount), NAME(QESummaryOp_StandardDev), NAME(QESummaryOp_PopStandardDev),
    NAME(QESummaryOp_Variance),      NAME(QESummaryOp_PopVariance)};
// One enum holds logical, comparing and calculating operators, so one list covers all three kinds.
constexpr EnumName linkOperatorsList[] = {NAME(QEAndLink),         NAME(QEOrLink),
                                          NAME(QEEqualLink),       NAME(QENotEqualLink),
                                          NAME(QELessThanLink),    NAME(QELessThanOrEqualLink),
                                          NAME(QEGreaterThanLink), NAME(QEGreaterThanOrEqualLink),
                                          NAME(QEPlusLink),        NAME(QEMinusLink),
                                          NAME(QEMultiplyLink),    NAME(QEDivideLink),
                                          NAME(QEUnknownLink)};
// The unknown join has a name as well, so it can be written and read back like the others.
constexpr EnumName joinTypesList[] = {
    NAME(QEInnerJoin), NAME(QELeftOuterJoin), NAME(QERightOuterJoin), NAME(QEFullOuterJoin), NAME(QEUnionJoin),
    NAME(QECrossJoin), NAME(QEParallelJoin),  NAME(QESeriesJoin),     NAME(QEProductJoin),   NAME(QEUnknownJoin)};
constexpr EnumName rangeNodeTypesList[] = {NAME(QERange_AndNode), NAME(QERange_OrNode), NAME(QERange_FieldRangeNode)};
// Each condition stands beside its negation. There is no "less than or equal" here: that is
// QESelectIfNotGreaterThan.
constexpr EnumName rangeOperatorsList[] = {
    NAME(QESelectIfEqual),       NAME(QESelectIfNotEqual),       NAME(QESelectIfLessThan), NAME(QESelectIfNotLessThan),
    NAME(QESelectIfGreaterThan), NAME(QESelectIfNotGreaterThan), NAME(QESelectIfLike),     NAME(QESelectIfNotLike),
    NAME(QESelectIfStartWith),   NAME(QESelectIfNotStartWith),   NAME(QESelectIfIsNull),   NAME(QESelectIfNotIsNull)};
// Four constants for two sides: neither, the one, the other or both.
constexpr EnumName joinEnforcementsList[] = {NAME(QETableJoinEnforcedNotEnforced), NAME(QETableJoinEnforcedFrom),
                                             NAME(QETableJoinEnforcedTo), NAME(QETableJoinEnforcedBoth)};
// No sorting, or one of two ways to compare in one of two directions: 1 + 2 * 2 = 5 entries.
constexpr EnumName parameterSortOrdersList[] = {
    NAME(QEParameterSortOrderNoSort), NAME(QEParameterSortOrderAlphabeticalAscending),
    NAME(QEParameterSortOrderAlphabeticalDescending), NAME(QEParameterSortOrderNumericalAscending),
    NAME(QEParameterSortOrderNumericalDescending)};
// Says what is sorted by, while the list above says how. They are separate enums, so each needs
// its own span.
constexpr EnumName parameterSortMethodsList[] = {NAME(QEParameterSortMethodBasedOnValue),
                                                 NAME(QEParameterSortMethodBasedOnDescription)};
constexpr EnumName parameterDisplayTypesList[] = {NAME(QEParameterDefaultValueDisplayTypeDescriptionOnly),
                                                  NAME(QEParameterDefaultValueDisplayTypeDescriptionAndValue)};

#undef NAME

// What enumOfName() searches. A list that is missing here could still be written through its span,
// but its names would not be found on reading.
constexpr EnumNames all[] = {valueTypesList,          parameterDirectionsList,  tableTypesList,
                             summaryOperationsList,   linkOperatorsList,        joinTypesList,
                             rangeNodeTypesList,      rangeOperatorsList,       joinEnforcementsList,
                             parameterSortOrdersList, parameterSortMethodsList, parameterDisplayTypesList};

}  // namespace

// These are constants at namespace scope, which other files can see only because the included
// header declares them extern. They are initialized at compile time, so initializers of other
// files may use them too.
const EnumNames valueTypes = valueTypesList;
const EnumNames parameterDirections = parameterDirectionsList;
const EnumNames tableTypes = tableTypesList;
const EnumNames summaryOperations = summaryOperationsList;
const EnumNames linkOperators = linkOperatorsList;
const EnumNames joinTypes = joinTypesList;
const EnumNames rangeNodeTypes = rangeNodeTypesList;
const EnumNames rangeOperators = rangeOperatorsList;
const EnumNames joinEnforcements = joinEnforcementsList;
const EnumNames parameterSortOrders = parameterSortOrdersList;
const EnumNames parameterSortMethods = parameterSortMethodsList;
const EnumNames parameterDisplayTypes = parameterDisplayTypesList;

}  // namespace enumNames

// Goes through the list from its start; should two constants have the same value, the first one's
// name is taken. The view refers to a literal, so it outlives the call.
std::u16string_view nameOfEnum(EnumNames names, std::int32_t value) {
  const auto found = std::ranges::find(names, value, &EnumName::value);
  return found == names.end() ? std::u16string_view() : found->name;
}

// The name must match exactly, including case. An empty one is never found, as no entry has an
// empty name.
std::optional<std::int32_t> enumOfName(std::u16string_view name) {
  // The first list with the name decides, which is enough as long as no name stands for two
  // values.
  for (const EnumNames names : enumNames::all)
    if (const auto found = std::ranges::find(names, name, &EnumName::name); found != names.end()) return found->value;
  // Unlike a number such as 0 or -1, this can't be mistaken for the value of a constant.
  return std::nullopt;
}

}  // namespace tv
