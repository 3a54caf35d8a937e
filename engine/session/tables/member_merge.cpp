#include "session/tables/member_merge.h"

#include <unordered_map>

#include "core/object_list.h"

namespace tv {

std::vector<std::optional<std::size_t>> matchNames(std::span<const std::u16string> former,
                                                   std::span<const std::u16string> latest) {
  std::vector<std::optional<std::size_t>> matches(latest.size());
  std::vector<bool> isTaken(former.size());
  const auto match = [&](auto key) {
    std::unordered_map<std::u16string, std::vector<std::size_t>> free;  // the first one last
    for (std::size_t i = former.size(); i-- > 0;)
      if (!isTaken[i]) free[key(former[i])].push_back(i);
    for (std::size_t i = 0; i < latest.size() && !free.empty(); ++i) {
      if (matches[i]) continue;
      const auto found = free.find(key(latest[i]));
      if (found == free.end() || found->second.empty()) continue;
      matches[i] = found->second.back();
      isTaken[found->second.back()] = true;
      found->second.pop_back();
    }
  };
  match([](const std::u16string& name) { return name; });
  match(ObjectList::normalizedName);
  return matches;
}

}  // namespace tv
