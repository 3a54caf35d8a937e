#include "core/object_list.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <functional>
#include <mutex>
#include <utility>

#include "core/object_base.h"

namespace tv {

std::u16string ObjectList::normalizedName(std::u16string_view name) { return toLower(trim(name)); }

void ObjectList::add(IUnknown* item, std::u16string_view name, QEConnectedObject* node) {
  if (!node && owner_) node = engineObjectPointer<QEConnectedObject>(item);
  QEConnectedObject* const child = owner_ ? node : nullptr;
  names_ += trim(name);
  entries_.push_back({item, child ? child->identity() : query<IUnknown>(item).get(), child, names_.size()});
  if (child) owner_->addChild(child);
  else item->AddRef();
}

std::u16string_view ObjectList::nameAt(std::size_t position) const {
  const std::size_t begin = position == 0 ? 0 : entries_[position - 1].nameEnd;
  return std::u16string_view(names_).substr(begin, entries_[position].nameEnd - begin);
}

// Several threads may look for names at once, as long as none changes the list.
void ObjectList::learnNames() const {
  if (learnt_ == entries_.size()) return;
  static std::mutex lock;
  const std::lock_guard guard(lock);
  for (std::size_t i = learnt_; i < entries_.size(); ++i) {
    const std::u16string_view name = nameAt(i);
    const Place place{entries_[i].identity, i};
    if (!name.empty() && !firstOfKey_.try_emplace(toLower(name), place).second)
      laterOfName_.try_emplace(std::u16string(name), place);
  }
  learnt_ = entries_.size();
}

std::optional<std::size_t> ObjectList::findName(std::u16string_view name) const {
  learnNames();
  name = trim(name);
  const auto first = firstOfKey_.find(toLower(name));
  if (first == firstOfKey_.end()) return std::nullopt;
  const std::size_t position = positionOf(first->second);
  if (laterOfName_.empty() || nameAt(position) == name) return position;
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
  const Entry entry = entries_[position];
  const std::u16string name(nameAt(position));
  names_.erase(entry.nameEnd - name.size(), name.size());
  entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(position));
  for (std::size_t i = position; i < entries_.size(); ++i) entries_[i].nameEnd -= name.size();
  --learnt_;
  const auto forget = [&](Places& places, const std::u16string& key, auto keyOf) {
    const auto place = places.find(key);
    if (place == places.end() || place->second.identity != entry.identity) return;
    std::size_t next = keepsNamesakes_ ? 0 : entries_.size();
    while (next < entries_.size() && keyOf(nameAt(next)) != key) ++next;
    if (next == entries_.size()) places.erase(place);
    else place->second = {entries_[next].identity, next};
  };
  forget(firstOfKey_, toLower(name), toLower);
  forget(laterOfName_, name, std::identity());
  letGo(entry);
}

void ObjectList::clear() {
  const std::vector<Entry> entries = std::exchange(entries_, {});
  names_.clear();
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
