/*
 * Keeps a list of properties that can be found by name, localized name or message id, written as
 * text, read back, and exchanged with drivers as records. findProperty goes through get_Item, and
 * the id lookups and typed getters go through findProperty, so they share its rules. What
 * addPropertyById adds is noted in nonRemovable_, which canRemoveObject consults and objectRemoved
 * tidies. Methods that refill the list call removeAllObjects first and then add members one by
 * one. The givenAt stamps of the properties, set by Add and put_Value, drive sortAsGiven.
 */
#include "core/cqe_properties.h"

#include <tvplatform/text.h>

#include <algorithm>

#include "core/connection_string.h"
#include "core/getters.h"
#include "core/variants.h"
#include "driverkit/logon_names.h"
#include "driverkit/properties.h"

namespace tv {

namespace {

// As a connection string reads it back. A quote can't be written, so a value with one stays bare.
std::u16string quoted(std::u16string text) {
  // A semicolon would end the value early, and blanks at its ends would be lost. So a;b becomes
  // "a;b" in quotes, while a=b stays as it is.
  const bool needsQuotes = text.find(u';') != std::u16string::npos || trim(text).size() != text.size();
  if (!needsQuotes || text.find(u'"') != std::u16string::npos) return text;
  return u'"' + text + u'"';
}

// Every property of the name gives its children, in the order of the walk; below it none is looked at.
bool collectChildren(IQEProperty* property, std::u16string_view parentName,
                     std::vector<ComPtr<IQEProperty>>& collected) {
  const auto children = ask(property, &IQEProperty::get_ChildProperties);
  if (!children) return false;
  const auto items = itemsOf<IQEProperty>(children.get());
  if (equalNoCase(ask(property, &IQEProperty::get_Name), parentName) ||
      equalNoCase(ask(property, &IQEProperty::get_LocalizedName), parentName)) {
    // A match without children still counts as found, and Flatten then leaves an empty list.
    collected.insert(collected.end(), items.begin(), items.end());
    return true;
  }
  bool found = false;
  // The |= runs the call even when found is already true, so later siblings are searched too.
  for (const auto& child : items) found |= collectChildren(child.get(), parentName, collected);
  return found;
}

}  // namespace

// COM gives the same IUnknown pointer for an object whichever interface it is asked through, so
// identities can be compared where interface pointers could differ.
bool CQEProperties::canRemoveObject(IQEProperty* property) const {
  return !nonRemovable_.contains(query<IUnknown>(property).get());
}

// The set holds bare pointers. An entry left behind could match a later object at the same address
// and block its removal.
void CQEProperties::objectRemoved(IQEProperty* property) { nonRemovable_.erase(query<IUnknown>(property).get()); }

// A linear search in which the first match wins. An empty name finds nothing, or it would match a
// property that has no localized name.
std::optional<std::size_t> CQEProperties::findLocalizedName(const VARIANT& index) const {
  const std::u16string_view name = VariantGetString(index);
  if (name.empty()) return std::nullopt;
  for (std::size_t i = 0; i < size(); ++i)
    if (equalNoCase(ask(item(i), &IQEProperty::get_LocalizedName), name)) return i;
  return std::nullopt;
}

HRESULT CQEProperties::get_Item(VARIANT index, IQEProperty** property) {
  // The base lookup goes first, so a localized name can't hide a property whose real name or
  // position matches.
  if (SUCCEEDED(QEObjectCollection::get_Item(index, property))) return S_OK;
  return method([&] {
    const auto position = findLocalizedName(index);
    return position && property ? QEObjectCollection::get_Item(static_cast<std::int32_t>(*position), property)
                                : DISP_E_BADINDEX;
  });
}

HRESULT CQEProperties::Add(IQEProperty* property) {
  // A property among its own children would have no end.
  const auto own = engineObject<CQEProperty>(property);
  // With a property P whose children are list L, adding P to L, or to a list anywhere below L, is
  // refused. A host's own object gives a null own and skips this check.
  if (own && own->holds(*this)) return report(E_INVALIDARG);
  const HRESULT result = QEObjectCollection::Add(property);
  // Stamped after success only, so a refused property keeps its place in the order of giving.
  if (own && SUCCEEDED(result)) own->setGivenNow();
  return result;
}

HRESULT CQEProperties::Remove(VARIANT index) {
  if (settings_.readOnlyMembers) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] {
    const Position position = find(index);
    if (position.result == S_OK) return removeObjectAt(static_cast<std::size_t>(position.value));
    // An index that isn't text can't be a localized name, so the error from find stands.
    if (!VariantIsString(index)) return position.result;
    const auto localized = findLocalizedName(index);
    return localized ? removeObjectAt(*localized) : report(DISP_E_BADINDEX);
  });
}

HRESULT CQEProperties::ToString(BSTR* text) {
  return answer(text, [&] {
    std::u16string list;
    for (std::size_t i = 0; i < size(); ++i) {
      // Without a name there is no key to write, so the property is left out.
      const std::u16string name = getItemName(item(i));
      if (name.empty()) continue;
      if (!list.empty()) list += u";;";
      // A secret property still shows up, with its name and an empty value.
      list += name + u'=' + quoted(VariantToString(valueWithoutSecrets(item(i))));
    }
    return list;
  });
}

HRESULT CQEProperties::FromString(BSTR text) {
  if (settings_.readOnlyMembers) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] {
    removeAllObjects();
    const auto pairs = ParseConnectionString(view(text));
    if (!pairs) return report(E_FAIL);
    for (const ConnectionStringPair& pair : *pairs) {
      // A key that comes twice finds the property made for the first one, so a=1 followed by a=2
      // leaves one property a with the value 2.
      ComPtr<IQEProperty> property = findProperty(pair.key);
      if (!property) {
        property = make<CQEProperty>(memberSession(), pair.key, QEStringValue);
        addObject(property.get());
      }
      // put_Value also stamps the property that takes the value, so the order of the pairs becomes
      // the order that sortAsGiven works with.
      property->put_Value(Variant(pair.value));
    }
    return S_OK;
  });
}

HRESULT CQEProperties::Flatten(BSTR parentName) {
  if (view(parentName).empty()) return report(E_INVALIDARG);
  return method([&] {
    // Holds references, so the collected children live on when removeAllObjects lets go of their
    // parents.
    std::vector<ComPtr<IQEProperty>> collected;
    bool found = false;
    for (std::size_t i = 0; i < size(); ++i) found |= collectChildren(item(i), view(parentName), collected);
    if (found) {
      removeAllObjects();
      for (const auto& property : collected) addObject(property.get());
    }
    // Leaves one level. With Servers holding A and B, and A holding A1, flattening by Servers
    // gives A and B, and A1 is dropped. This step runs also when the name wasn't found.
    for (std::size_t i = 0; i < size(); ++i)
      if (const auto children = ask(item(i), &IQEProperty::get_ChildProperties)) children->RemoveAll();
    return found ? S_OK : S_FALSE;
  });
}

void CQEProperties::addPropertyById(const SystemProperty& description, Variant value) {
  if (findPropertyById(description.nameId)) return;
  const std::u16string name = loadMessageString(description.nameId, false);
  // A property without a name couldn't be found again by its id, so a missing text is an error.
  if (name.empty()) throw QEException(report(E_FAIL));
  const auto property = make<CQEProperty>(memberSession(), name, description.type);
  // setUp writes the fields directly and gives no stamp. The property's givenAt stays 0, which
  // sorts it before those that were given a value.
  property->setUp(loadMessageString(description.nameId), loadMessageString(description.descriptionId), std::move(value),
                  QEPropAttribute_ReadOnlyMembers | QEPropAttribute_SystemProperty | description.attributes);
  addObject(property.get());
  nonRemovable_.insert(property->unknown());
}

// The result of get_Item isn't needed: a null pointer tells callers that nothing was found.
ComPtr<IQEProperty> CQEProperties::findProperty(std::u16string_view name) {
  ComPtr<IQEProperty> property;
  get_Item(Variant(name), property.put());
  return property;
}

ComPtr<IQEProperty> CQEProperties::findPropertyById(std::uint32_t nameId) {
  return findProperty(loadMessageString(nameId, false));
}

// The default also stands in when the property is declared with another type or its value can't be
// read.
bool CQEProperties::getBoolValueById(std::uint32_t nameId, bool defaultValue) {
  const auto property = findPropertyById(nameId);
  if (ask(property.get(), &IQEProperty::get_DataType, QEUnknownValue) != QEBooleanValue) return defaultValue;
  const Variant value = ask(property.get(), &IQEProperty::get_Value);
  return value.vt == VT_BOOL ? value.boolVal != VARIANT_FALSE : defaultValue;
}

// Looks at the value alone, not at the declared type. A number held as text gives the default.
std::int32_t CQEProperties::getInt32ValueById(std::uint32_t nameId, std::int32_t defaultValue) {
  const Variant value = ask(findPropertyById(nameId).get(), &IQEProperty::get_Value);
  return VariantIsInteger(value) ? VariantGetInt32(value) : defaultValue;
}

// Reads through get_Value, which refuses passwords, so a password comes out as empty text.
std::u16string CQEProperties::getStringValueById(std::uint32_t nameId) {
  return VariantToString(ask(findPropertyById(nameId).get(), &IQEProperty::get_Value));
}

void CQEProperties::sortAsGiven() {
  std::vector<ComPtr<CQEProperty>> properties;
  for (std::size_t i = 0; i < size(); ++i) {
    properties.push_back(engineObject<CQEProperty>(item(i)));
    if (!properties.back()) return;  // a host's own object, which doesn't tell
  }
  const auto givenAt = [](const auto& property) { return property->givenAt(); };
  // The cheap test first: stamps that already rise need no keywords and no comparison of pairs.
  if (std::ranges::is_sorted(properties, {}, givenAt)) return;

  std::vector<std::u16string> keywords;
  for (const auto& property : properties) keywords.emplace_back(logonKeyword(getItemName(property.get())));
  // wholeLogon overlaps with every keyword, so its place matters against each other property.
  const auto meanTheSame = [&](std::size_t i, std::size_t j) {
    return equalNoCase(keywords[i], keywords[j]) || equalNoCase(keywords[i], wholeLogon) ||
           equalNoCase(keywords[j], wholeLogon);
  };
  bool isInOrder = true;
  // Only a wrong order between two that mean the same counts. Stamps 5 and 2 under one keyword
  // call for a sort; under two unrelated keywords the list stays as it is.
  for (std::size_t i = 0; i < properties.size(); ++i)
    for (std::size_t j = i + 1; j < properties.size(); ++j)
      if (givenAt(properties[i]) > givenAt(properties[j]) && meanTheSame(i, j)) isInOrder = false;
  if (isInOrder) return;

  // Stable, so that properties with equal stamps, such as several at 0, keep their places.
  std::ranges::stable_sort(properties, {}, givenAt);
  // Removing a member takes its identity out of nonRemovable_, so the set is saved here and put
  // back at the end. Otherwise system properties could be removed after a sort. The pointers stay
  // valid because the vector holds the objects.
  std::set<IUnknown*> nonRemovable = nonRemovable_;
  removeAllObjects();
  for (const auto& property : properties) addObject(property.get());
  nonRemovable_ = std::move(nonRemovable);
}

// nonRemovable_ isn't carried over, and of the settings only readOnlyMembers is.
ComPtr<CQEProperties> CQEProperties::clone(const SessionLink& session) {
  auto copy = make<CQEProperties>(session, CollectionSettings{.readOnlyMembers = settings_.readOnlyMembers});
  addCopiesTo(*copy);
  return copy;
}

// The copies link to the target's session, not to this one's. Their stamps start at 0, so the
// order of giving is not carried over.
void CQEProperties::addCopiesTo(CQEProperties& target) {
  for (std::size_t i = 0; i < size(); ++i) target.addObject(CopyProperty(item(i), target.memberSession()).get());
}

void CQEProperties::assignFromDbPropertyCollection(const DbPropertyCollection& source) {
  removeAllObjects();
  AddPropertiesFromDbPropertyCollection(source, this, session());
}

std::u16string GetPropertyStringValue(IQEProperties* properties, std::u16string_view name) {
  return VariantToString(ask(findItem<IQEProperty>(properties, Variant(name)).get(), &IQEProperty::get_Value));
}

// A property that fails to convert is left out together with its children. Errors other than
// QEException end the whole conversion.
Owned<DbPropertyCollection> PropertiesToDbPropertyCollection(IQEProperties* properties, const SessionRef& session) {
  Owned<DbPropertyCollection> records;
  for (const auto& property : itemsOf<IQEProperty>(properties)) {
    try {
      add(*records, PropertyToDbProperty(property.get(), session).get());
    } catch (const QEException&) {
      // A value that no driver could take must not keep the others from it.
    }
  }
  return records;
}

void AddPropertiesFromDbPropertyCollection(const DbPropertyCollection& source, IQEProperties* properties,
                                           const SessionRef& session) {
  // A null items pointer counts as an empty collection, whatever count says.
  for (std::uint32_t i = 0; source.items && i < source.count; ++i) {
    const DbProperty* const record = source.items[i];
    if (!record) continue;
    const auto property = make<CQEProperty>(SessionLink::weak(session.get()), std::u16string(textOf(record->name)));
    // Added under its name before it is filled, so a refused duplicate costs no conversion of
    // values or children.
    if (SUCCEEDED(properties->Add(property.get()))) FillPropertyFromDbProperty(*record, property.get(), session);
  }
}

}  // namespace tv
