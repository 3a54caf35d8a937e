#pragma once

#include <tvqe/connection.h>

#include <cstdint>
#include <string_view>

namespace tv {

// The value of a property of any connection.
bool ReadBoolConnectionPropertyById(IQEConnection* connection, std::uint32_t nameId, bool defaultValue = false);

namespace capability {
inline constexpr std::uint32_t canConnectAsync = 216;
inline constexpr std::uint32_t canPushDownGrouping = 135;
inline constexpr std::uint32_t canPushDownSelection = 136;
inline constexpr std::uint32_t canPushDownSelectIsNull = 137;
inline constexpr std::uint32_t canPushDownOrSelections = 138;
inline constexpr std::uint32_t expressionsSupported = 140;
inline constexpr std::uint32_t canHandleParameterizedCommand = 1013;
inline constexpr std::uint32_t canSupportExternalJoins = 1019;
}  // namespace capability

// Hosts switch a setting off by the text "FALSE"; a boolean has no meaning here.
bool isSwitchedOff(IQEConnection* connection, std::u16string_view name);

}  // namespace tv
