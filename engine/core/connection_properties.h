#pragma once

#include <tvqe/connection.h>

#include <cstdint>
#include <string_view>

namespace tv {

// The value of a property of any connection.
bool ReadBoolConnectionPropertyById(IQEConnection* connection, std::uint32_t nameId, bool defaultValue = false);

// What a driver can do, by the ids of the properties' names.
namespace capability {
inline constexpr std::uint32_t canPushDownSorting = 134;
inline constexpr std::uint32_t canPushDownGrouping = 135;
inline constexpr std::uint32_t canPushDownSelection = 136;
inline constexpr std::uint32_t canPushDownSelectIsNull = 137;
inline constexpr std::uint32_t canPushDownOrSelections = 138;
inline constexpr std::uint32_t canPushDownAggregation = 139;
inline constexpr std::uint32_t expressionsSupported = 140;
inline constexpr std::uint32_t canDoSelectDistinct = 141;
inline constexpr std::uint32_t canExecuteAsynchronously = 142;
inline constexpr std::uint32_t canOpenDataFiles = 143;
inline constexpr std::uint32_t canUseConnectionStrings = 144;
inline constexpr std::uint32_t canScrollRowsets = 145;
inline constexpr std::uint32_t canUseBookmarks = 146;
inline constexpr std::uint32_t supportedJoinTypes = 147;
inline constexpr std::uint32_t quotePrefix = 148;
inline constexpr std::uint32_t quotePrefix2 = 149;
inline constexpr std::uint32_t quotePrefix3 = 150;
inline constexpr std::uint32_t quoteSuffix = 151;
inline constexpr std::uint32_t quoteSuffix2 = 152;
inline constexpr std::uint32_t quoteSuffix3 = 153;
inline constexpr std::uint32_t resourceVersion = 154;
inline constexpr std::uint32_t supportedLinkTypes = 176;
inline constexpr std::uint32_t canConnectAsync = 216;
inline constexpr std::uint32_t fetchValuesSequentially = 236;
inline constexpr std::uint32_t canAttachToRowsets = 238;
inline constexpr std::uint32_t canExecuteCommand = 248;
inline constexpr std::uint32_t canShowSqlQuery = 250;
inline constexpr std::uint32_t applyInnerJoinsFirst = 252;
inline constexpr std::uint32_t linksAreReadOnly = 262;
inline constexpr std::uint32_t tablesAreTableJoined = 264;
inline constexpr std::uint32_t externalIndexesAreSupported = 266;
inline constexpr std::uint32_t sortLinksByJoinType = 268;
inline constexpr std::uint32_t sortLinksByLevel = 270;
inline constexpr std::uint32_t avoidCyclicSmartLinks = 273;
inline constexpr std::uint32_t avoidManyToOneSmartLinks = 275;
inline constexpr std::uint32_t canVerifyLightly = 277;
inline constexpr std::uint32_t canHandleParameterizedCommand = 1013;
inline constexpr std::uint32_t canSupportExternalJoins = 1019;
}  // namespace capability

// Hosts switch a setting off by the text "FALSE"; a boolean has no meaning here.
bool isSwitchedOff(IQEConnection* connection, std::u16string_view name);

}  // namespace tv
