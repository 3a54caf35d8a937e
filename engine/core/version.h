#pragma once

#include <cstdint>

namespace tv {

struct Version {
  std::uint16_t major;
  std::uint16_t minor;
  std::uint16_t build;
  std::uint16_t revision;
};
inline constexpr Version engineVersion{10, 2, 0, 0};

}  // namespace tv
