#pragma once

namespace tv {

// Of criteria, joins and links, for whoever walks through them or saves them.
inline constexpr int mostTreeLevels = 1000;

}  // namespace tv
