/*
 * Fixes the labels by which saved records and lists are recognized again. A writer is given a tag
 * when it begins a record or collection, and a reader is given the one it expects;
 * RecordHeader::matches() then compares the number if the record has one, else the name. As either
 * half may be the only one in a file, changing the number breaks the reading of binary archives
 * and changing the name that of XML.
 */
#pragma once

#include <cstdint>
#include <string_view>

namespace tv {

// Labels a record or a list of records. Binary archives keep the numbers of records, XML archives the names; both
// stand in saved files and never change.
struct PersistTag {
  // Never 0 for a tag: a header with that number is taken for one from XML and compared by name.
  std::uint16_t id;
  std::u16string_view name;
};

namespace tag {

// Single records are numbered from 1, lists from 1001.
inline constexpr PersistTag session{1, u"Session"};
inline constexpr PersistTag connection{2, u"Connection"};
inline constexpr PersistTag table{3, u"Table"};
inline constexpr PersistTag databaseField{4, u"DatabaseField"};
inline constexpr PersistTag expressionField{5, u"ExpressionField"};
inline constexpr PersistTag summaryField{6, u"SummaryField"};
inline constexpr PersistTag parameter{7, u"Parameter"};
inline constexpr PersistTag index{8, u"Index"};
inline constexpr PersistTag property{9, u"Property"};
inline constexpr PersistTag link{10, u"Link"};
inline constexpr PersistTag value{11, u"Value"};
// A record with number 12 matches this tag whatever its name; one with number 0 matches if it is
// called "SingleValue" or has no name.
inline constexpr PersistTag singleValue{12, u"SingleValue"};
inline constexpr PersistTag rangeValue{13, u"RangeValue"};
inline constexpr PersistTag multipleValues{14, u"MultipleValues"};
inline constexpr PersistTag defaultValue{15, u"DefaultValue"};
inline constexpr PersistTag rowset{16, u"Rowset"};
inline constexpr PersistTag rowsetInfo{17, u"RowsetInfo"};
inline constexpr PersistTag rowsetColumn{18, u"RowsetColumn"};
inline constexpr PersistTag rowsetData{19, u"RowsetData"};
inline constexpr PersistTag row{20, u"Row"};
// The end has a number of its own, 21, and isn't a second rowsetData with 19.
inline constexpr PersistTag rowsetDataEnd{21, u"RowsetDataEnd"};
inline constexpr PersistTag queryInfo{22, u"QueryInfo"};
inline constexpr PersistTag sortField{23, u"SortField"};
inline constexpr PersistTag rangeInfoNode{24, u"RangeInfoNode"};
inline constexpr PersistTag parameterValue{25, u"ParameterValue"};
inline constexpr PersistTag rangeInfo{26, u"RangeInfo"};
inline constexpr PersistTag groupRangeInfo{27, u"GroupRangeInfo"};
inline constexpr PersistTag queryOptions{28, u"QueryOptions"};
inline constexpr PersistTag queryModifications{29, u"QueryModifications"};
inline constexpr PersistTag sessionEnd{30, u"SessionEnd"};
// The spelling is what XML archives contain, so it has to stay exactly like this.
inline constexpr PersistTag semlarViewConnection{31, u"SemlarViewConnection"};
inline constexpr PersistTag topNInfo{32, u"TopNInfo"};
inline constexpr PersistTag defaultValueDesc{33, u"DefaultValueDesc"};
inline constexpr PersistTag joinInfo{34, u"JoinInfo"};
inline constexpr PersistTag joinNode{35, u"JoinNode"};
// The last number of a single record. Another one needs a number that no record above has.
inline constexpr PersistTag linkNode{36, u"LinkNode"};

// Lists.
inline constexpr PersistTag connections{1001, u"Connections"};
// The number of a list can't be calculated from that of its records: property is 9 and properties
// 1002, but link is 10 and links 1012.
inline constexpr PersistTag properties{1002, u"Properties"};
// Kept apart from properties by 1003 against 1002, or by name in XML, so a reader that expects one
// doesn't accept the other.
inline constexpr PersistTag logonProperties{1003, u"LogonProperties"};
inline constexpr PersistTag tables{1004, u"Tables"};
inline constexpr PersistTag qualifiers{1005, u"Qualifiers"};
inline constexpr PersistTag fields{1006, u"Fields"};
inline constexpr PersistTag parameters{1007, u"Parameters"};
inline constexpr PersistTag indexes{1008, u"Indexes"};
inline constexpr PersistTag expressionFields{1009, u"ExpressionFields"};
inline constexpr PersistTag summaryFields{1010, u"SummaryFields"};
inline constexpr PersistTag values{1011, u"Values"};
inline constexpr PersistTag links{1012, u"Links"};
inline constexpr PersistTag rowsetColumns{1013, u"RowsetColumns"};
inline constexpr PersistTag columnValues{1014, u"ColumnValues"};
inline constexpr PersistTag queryInfos{1015, u"QueryInfos"};
inline constexpr PersistTag requiredFields{1016, u"RequiredFields"};
inline constexpr PersistTag sortFields{1017, u"SortFields"};
inline constexpr PersistTag groupFields{1018, u"GroupFields"};
inline constexpr PersistTag detailFields{1019, u"DetailFields"};
inline constexpr PersistTag rangeInfoNodes{1020, u"RangeInfoNodes"};
inline constexpr PersistTag parameterValues{1021, u"ParameterValues"};
inline constexpr PersistTag connectionParameters{1022, u"ConnectionParameters"};
inline constexpr PersistTag parentChildCUIDMapping{1023, u"ParentChildCUIDMapping"};
inline constexpr PersistTag topNInfos{1023, u"TopNInfos"};

}  // namespace tag

}  // namespace tv
