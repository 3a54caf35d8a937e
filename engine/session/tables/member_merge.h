#pragma once

#include <tvqe/tables.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/errors.h"
#include "core/getters.h"

// How fields, indexes and parameters follow their source. Hosts hold on to these objects, so one that
// the source still has stays, and takes the new description over.
namespace tv {

// For each of the latest names, which of the former ones it is. No former name is taken twice; one that
// is exactly the same goes before one that differs in case.
std::vector<std::optional<std::size_t>> matchNames(std::span<const std::u16string> former,
                                                   std::span<const std::u16string> latest);

template <class IItem>
std::vector<std::u16string> namesOf(const std::vector<ComPtr<IItem>>& items) {
  std::vector<std::u16string> names;
  names.reserve(items.size());
  for (const auto& item : items) names.push_back(ask(item.get(), &IItem::get_Name));
  return names;
}

// Gives the change bits. An update that fails changes nothing.
template <class IItem>
std::int32_t updateMember(IItem* member, IItem* latest) {
  VARIANT_BOOL isChanged = VARIANT_FALSE;
  return SUCCEEDED(member->Update(latest, &isChanged)) && isChanged ? QEChange_Modified : QEChange_None;
}
template <>
inline std::int32_t updateMember(IQEField* member, IQEField* latest) {
  const auto field = query<IQEDatabaseField>(member);
  const auto latestField = query<IQEDatabaseField>(latest);
  if (!field || !latestField) throw QEException(E_UNEXPECTED);
  QEChangeTypeEnum change = QEChange_None;
  return SUCCEEDED(field->Update(latestField.get(), &change)) ? change : QEChange_None;
}

template <class IItem>
struct MergedMembers {
  std::vector<ComPtr<IItem>> items;  // in the latest order
  std::int32_t changes = QEChange_None;
};

template <class IItem>
MergedMembers<IItem> mergeMembers(const std::vector<ComPtr<IItem>>& former, std::vector<ComPtr<IItem>> latest) {
  const auto matches = matchNames(namesOf(former), namesOf(latest));
  MergedMembers<IItem> merged{std::move(latest)};
  std::size_t matched = 0;
  std::size_t next = 0;
  for (std::size_t i = 0; i < matches.size(); ++i) {
    if (!matches[i]) {
      merged.changes |= QEChange_Added;
      continue;
    }
    const ComPtr<IItem>& member = former[*matches[i]];
    merged.changes |= updateMember(member.get(), merged.items[i].get());
    merged.items[i] = member;
    if (*matches[i] < next) merged.changes |= QEChange_Reordered;
    next = *matches[i] + 1;
    ++matched;
  }
  if (matched < former.size()) merged.changes |= QEChange_Removed;
  if (merged.changes & QEChange_Modified) merged.changes &= ~QEChanged_MinimallyModified;
  return merged;
}

}  // namespace tv
