#pragma once

#include <set>
#include <string>
#include <string_view>

#include "core/collection.h"
#include "core/cqe_property.h"
#include "driverkit/records.h"

namespace tv {

struct SystemProperty {
  std::uint32_t nameId;
  std::uint32_t descriptionId;
  QEValueTypeEnum type;
  std::int32_t attributes = 0;  // beside those of every system property
};

class CQEProperties final
    : public QEObjectCollectionWithNameLookup<IQEProperties, IQEProperty, &IQEProperty::get_Name> {
 public:
  using QEObjectCollectionWithNameLookup::QEObjectCollectionWithNameLookup;

  HRESULT get_Item(VARIANT index, IQEProperty** property) override;
  HRESULT Add(IQEProperty* property) override;
  HRESULT Remove(VARIANT index) override;
  HRESULT ToString(BSTR* text) override;
  HRESULT FromString(BSTR text) override;
  HRESULT Flatten(BSTR parentName) override;

  // Adds a property of the engine's own, which hosts can't remove. The name is the message's US English
  // text. One that is there already stays as it is. The value is stored as it comes.
  void addPropertyById(const SystemProperty& description, Variant value);

  ComPtr<IQEProperty> findProperty(std::u16string_view name);
  ComPtr<IQEProperty> findPropertyById(std::uint32_t nameId);
  bool getBoolValueById(std::uint32_t nameId, bool defaultValue);
  std::int32_t getInt32ValueById(std::uint32_t nameId, std::int32_t defaultValue);
  std::u16string getStringValueById(std::uint32_t nameId);

  // For logon properties: of several that mean the same, drivers take the last. Where another one was given later, all
  // go in the order in which they were given.
  void sortAsGiven();

  // A deep copy whose members can all be removed.
  ComPtr<CQEProperties> clone(const SessionLink& session);
  void addCopiesTo(CQEProperties& target);
  void assignFromDbPropertyCollection(const DbPropertyCollection& source);

 protected:
  bool canRemoveObject(IQEProperty* property) const override;
  void objectRemoved(IQEProperty* property) override;

 private:
  std::optional<std::size_t> findLocalizedName(const VARIANT& index) const;
  // A session keeps properties, so they must not keep it.
  SessionLink memberSession() const { return SessionLink::weak(session().get()); }

  std::set<IUnknown*> nonRemovable_;  // identities
};

// The value as text; empty when there is no such property.
std::u16string GetPropertyStringValue(IQEProperties* properties, std::u16string_view name);

Owned<DbPropertyCollection> PropertiesToDbPropertyCollection(IQEProperties* properties, const SessionRef& session);
// A record whose name is taken already is left out, unless the list allows duplicates.
void AddPropertiesFromDbPropertyCollection(const DbPropertyCollection& source, IQEProperties* properties,
                                           const SessionRef& session);

}  // namespace tv
