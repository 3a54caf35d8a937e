#include "core/object_list.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "core/object_base.h"

namespace tv {

std::u16string ObjectList::normalizedName(std::u16string_view name) { return toLower(trim(name)); }

void ObjectList::add(IUnknown* item, std::u16string name) {
  if (const std::u16string_view trimmed = trim(name); trimmed.size() < name.size()) name = std::u16string(trimmed);
  QEConnectedObject* const child = owner_ ? engineObjectPointer<QEConnectedObject>(item) : nullptr;
  entries_.push_back({item, child ? child->identity() : query<IUnknown>(item).get(), child, std::move(name)});
  if (child) owner_->addChild(child);
  else item->AddRef();
}

// Several threads may look for names at once, as long as none changes the list.
void ObjectList::learnNames() const {
  if (learnt_ == entries_.size()) return;
  static std::mutex lock;
  const std::lock_guard guard(lock);
  for (std::size_t i = learnt_; i < entries_.size(); ++i) {
    const Entry& entry = entries_[i];
    const Place place{entry.identity, i};
    if (!entry.name.empty() && !firstOfKey_.try_emplace(toLower(entry.name), place).second)
      laterOfName_.try_emplace(entry.name, place);
  }
  learnt_ = entries_.size();
}

std::optional<std::size_t> ObjectList::findName(std::u16string_view name) const {
  learnNames();
  name = trim(name);
  const auto first = firstOfKey_.find(toLower(name));
  if (first == firstOfKey_.end()) return std::nullopt;
  const std::size_t position = positionOf(first->second);
  if (laterOfName_.empty() || entries_[position].name == name) return position;
  const auto exact = laterOfName_.find(std::u16string(name));
  return exact == laterOfName_.end() ? position : positionOf(exact->second);
}

std::size_t ObjectList::positionOf(const Place& place) const {
  std::size_t position = std::min(place.position, entries_.size() - 1);
  while (entries_[position].identity != place.identity) --position;
  return position;
}

std::optional<std::size_t> ObjectList::findObject(IUnknown* object) const {
  if (!object) return std::nullopt;
  const auto entry = std::ranges::find(entries_, query<IUnknown>(object).get(), &Entry::identity);
  if (entry == entries_.end()) return std::nullopt;
  return static_cast<std::size_t>(entry - entries_.begin());
}

void ObjectList::removeAt(std::size_t position) {
  learnNames();  // whether the name goes with the item depends on those before it
  const Entry entry = std::move(entries_[position]);
  entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(position));
  --learnt_;
  const auto forget = [&](Places& places, const std::u16string& name, auto nameOf) {
    const auto place = places.find(name);
    if (place == places.end() || place->second.identity != entry.identity) return;
    const auto next = keepsNamesakes_ ? std::ranges::find(entries_, name, nameOf) : entries_.end();
    if (next == entries_.end()) places.erase(place);
    else place->second = {next->identity, static_cast<std::size_t>(next - entries_.begin())};
  };
  forget(firstOfKey_, toLower(entry.name), [](const Entry& other) { return toLower(other.name); });
  forget(laterOfName_, entry.name, &Entry::name);
  letGo(entry);
}

void ObjectList::clear() {
  const std::vector<Entry> entries = std::exchange(entries_, {});
  learnt_ = 0;
  firstOfKey_.clear();
  laterOfName_.clear();
  for (const Entry& entry : entries) letGo(entry);
}

void ObjectList::letGo(const Entry& entry) {
  if (!entry.child) entry.item->Release();
  else if (!owner_->isBeingDeleted()) owner_->removeChild(entry.child);
}

}  // namespace tv
