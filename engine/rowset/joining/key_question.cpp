/*
 * Gathers keys to ask a source for in one query, builds the criteria for them, and then tells
 * which key a row of the answer belongs to. The distinct values of each column are kept with their
 * hashes: criteria turns the values into conditions, and ownerOf matches a row against the hashes.
 * Moving the values out leaves the hashes in place, so ownerOf still works afterwards.
 */
#include "rowset/joining/key_question.h"

#include <algorithm>

#include "core/errors.h"
#include "core/value_types.h"
#include "criteria/cqe_range_info_node.h"

namespace tv {
namespace {

// An array of the values. Texts make an array of texts, which needs no conversion later.
Variant listOf(std::vector<Variant> values) {
  if (values.size() == 1) return std::move(values[0]);
  const bool areTexts = std::ranges::all_of(values, [](const Variant& value) { return value.vt == VT_BSTR; });
  SafeArray list(areTexts ? VT_BSTR : VT_VARIANT, values.size());
  if (areTexts) {
    const ArrayAccess<BSTR> elements(list.get());
    // detach hands the string over to the array, so that the Variant doesn't free it as well.
    for (std::size_t i = 0; i < values.size(); ++i) elements[i] = values[i].detach().bstrVal;
  } else {
    const ArrayAccess<VARIANT> elements(list.get());
    for (std::size_t i = 0; i < values.size(); ++i) elements[i] = values[i].detach();
  }
  return Variant(std::move(list), areTexts ? VT_BSTR : VT_VARIANT);
}

ComPtr<IQERangeInfoNode> isAmong(const SessionLink& session, const KeyColumn& column, std::vector<Variant> values) {
  if (column.hasDateTexts) {
    for (const Variant& value : std::exchange(values, {}))
      for (const std::u16string& text : textsOfDate(view(value.bstrVal))) values.emplace_back(text);
  }
  const auto node = make<CQERangeInfoNode>(session);
  ThrowIfFailed(node->put_Field(column.field.get()));
  ThrowIfFailed(node->put_Operator(QESelectIfEqual));
  ThrowIfFailed(node->put_Value(listOf(std::move(values))));
  return node;
}

}  // namespace

void KeyQuestion::Values::add(Variant value, const RowKey& key) {
  values.push_back(std::move(value));
  keys.push_back(key);
  byHash.add(key.hash());
  byLooseKey.add(key.loose);
}

template <class Visit>
bool KeyQuestion::Values::findSimilar(const RowKey& key, Visit&& visit) const {
  const auto isFound = [&](std::size_t number) {
    return (keys[number].isSame(key) || keys[number].mayEqual(key)) && visit(number);
  };
  if (!key.folded) return byLooseKey.find(key.loose, isFound);
  // A plain value is listed under its folded hash, any other under its loose one, so both are
  // searched. The tests of folded keep a value from being visited twice: the number 7 has 7 for
  // both hashes, and a second visit would make ownerOf report several.
  return byHash.find(key.folded, [&](std::size_t number) { return keys[number].folded && isFound(number); }) ||
         byHash.find(key.loose, [&](std::size_t number) { return !keys[number].folded && isFound(number); });
}

void KeyQuestion::add(std::span<Variant> values, std::span<const RowKey> parts) {
  std::vector<bool> isThere(parts.size());
  for (std::size_t i = 0; admits_ != Admits::AnyKeys && i < parts.size(); ++i) {
    const RowKey& part = parts[i];
    // Notes whether the very same value is there, and stops at one that is merely similar. Nothing
    // is stored until every part has passed, so a key that is left out leaves no trace in other
    // columns.
    const auto isOther = [&](std::size_t number) {
      const RowKey& other = values_[i].keys[number];
      if (other.isSame(part)) isThere[i] = true;
      return !other.isSame(part) && other.loose == part.loose;
    };
    const Values& known = values_[i];
    if (admits_ == Admits::FarApart ? known.byLooseKey.find(part.loose, isOther) : known.findSimilar(part, isOther)) {
      ++leftOut_;
      return;
    }
  }
  const RowKey key = RowKey::of(parts);
  // With one column, the number of a value is also that of its key, and isThere tells duplicates.
  // Several columns share values between keys, and AnyKeys skips the loop above, so numbers_ has
  // to tell them there.
  const bool hasNumbers = parts.size() > 1 || admits_ == Admits::AnyKeys;
  if (hasNumbers ? numbers_.contains(key.exact) : isThere[0]) return;

  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (isThere[i]) continue;
    values_[i].add(std::move(values[i]), parts[i]);
  }
  if (hasNumbers) numbers_.emplace(key.exact, keys_.size());
  keys_.push_back(key);
}

ComPtr<IQERangeInfoNode> KeyQuestion::criteria(const SessionLink& session) {
  ComPtr<IQERangeInfoNode> criteria;
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    const auto node = isAmong(session, columns_[i], std::move(values_[i].values));
    if (criteria) ThrowIfFailed(criteria->AppendANDedCriteria(node.get()));
    else criteria = node;
  }
  return criteria;
}

ComPtr<IQERangeInfoNode> KeyQuestion::criteria(const SessionLink& session, std::span<const std::size_t> numbers) const {
  std::vector<Variant> values;
  for (const std::size_t number : numbers) values.push_back(values_[0].values[number]);
  return isAmong(session, columns_[0], std::move(values));
}

std::size_t KeyQuestion::ownerOf(std::span<const RowKey> partsOfRow) const {
  std::vector<RowKey> parts;
  std::size_t owner = none;
  for (std::size_t i = 0; i < partsOfRow.size(); ++i) {
    const RowKey& part = partsOfRow[i];
    owner = none;
    // The first match only sets owner; a second one finds it set and ends the search.
    const bool hasSeveral =
        values_[i].findSimilar(part, [&](std::size_t number) { return std::exchange(owner, number) != none; });
    if (hasSeveral) return several;
    if (owner == none) throw QEException(E_UNEXPECTED);  // the source takes more for equal than is known here
    if (partsOfRow.size() > 1) parts.push_back(values_[i].keys[owner]);
  }
  if (partsOfRow.size() == 1) return owner;
  // The key is put together from the stored parts, as those of the row may be merely similar, with
  // other exact hashes. With the keys (1, 2) and (4, 3), a row (1, 3) passes the criteria but
  // belongs to none.
  const auto key = numbers_.find(RowKey::of(parts).exact);
  return key == numbers_.end() ? none : key->second;
}

}  // namespace tv
