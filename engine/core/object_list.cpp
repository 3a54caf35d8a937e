#include "core/object_list.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <utility>

namespace tv {

std::u16string ObjectList::normalizedName(std::u16string_view name) { return toLower(trim(name)); }

void ObjectList::add(IUnknown* item, std::u16string_view name) {
  IUnknown* const identity = query<IUnknown>(item).get();
  std::u16string key = normalizedName(name);
  if (!key.empty()) identityByKey_.try_emplace(key, identity);
  entries_.push_back({item, identity, std::move(key)});
  if (holdsReferences_) item->AddRef();
}

std::optional<std::size_t> ObjectList::findName(std::u16string_view name) const {
  const auto found = identityByKey_.find(normalizedName(name));
  if (found == identityByKey_.end()) return std::nullopt;
  const auto entry = std::ranges::find(entries_, found->second, &Entry::identity);
  return static_cast<std::size_t>(entry - entries_.begin());
}

std::optional<std::size_t> ObjectList::findObject(IUnknown* object) const {
  if (!object) return std::nullopt;
  const auto entry = std::ranges::find(entries_, query<IUnknown>(object).get(), &Entry::identity);
  if (entry == entries_.end()) return std::nullopt;
  return static_cast<std::size_t>(entry - entries_.begin());
}

void ObjectList::removeAt(std::size_t position) {
  const Entry entry = std::move(entries_[position]);
  entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(position));
  const auto name = identityByKey_.find(entry.key);
  if (name != identityByKey_.end() && name->second == entry.identity) identityByKey_.erase(name);
  if (holdsReferences_) entry.item->Release();
}

void ObjectList::clear() {
  const std::vector<Entry> entries = std::exchange(entries_, {});
  identityByKey_.clear();
  if (!holdsReferences_) return;
  for (const Entry& entry : entries) entry.item->Release();
}

void ObjectList::hold() {
  if (std::exchange(holdsReferences_, true)) return;
  for (const Entry& entry : entries_) entry.item->AddRef();
}

}  // namespace tv
