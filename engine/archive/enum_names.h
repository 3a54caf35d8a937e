#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

// The names that XML archives write for the values of enums. No name stands for two values.
namespace tv {

struct EnumName {
  std::int32_t value;
  std::u16string_view name;
};
using EnumNames = std::span<const EnumName>;

namespace enumNames {
extern const EnumNames valueTypes;
extern const EnumNames parameterDirections;
extern const EnumNames tableTypes;
extern const EnumNames summaryOperations;
extern const EnumNames linkOperators;
extern const EnumNames joinTypes;
extern const EnumNames rangeNodeTypes;
extern const EnumNames rangeOperators;
extern const EnumNames joinEnforcements;
extern const EnumNames parameterSortOrders;
extern const EnumNames parameterSortMethods;
extern const EnumNames parameterDisplayTypes;
}  // namespace enumNames

std::u16string_view nameOfEnum(EnumNames names, std::int32_t value);  // empty when it has none
std::optional<std::int32_t> enumOfName(std::u16string_view name);

}  // namespace tv
