/*
 * Finds a rowset's columns by position, name or field object. The lookup of the base class goes
 * first; only when it fails are the two maps asked, which addColumn() fills with positions.
 */
#include "rowset/surface/cqe_rowset_columns.h"

#include "core/messages.h"

namespace tv {

void CQERowsetColumns::addColumn(CQERowsetColumn* column) {
  // size() is the position that the column is about to get, so both maps are filled before
  // addObject().
  byField_[query<IUnknown>(&column->field()).get()] = size();
  const std::u16string name = ObjectList::normalizedName(ask(&column->field(), &IQEField::get_Name));
  if (!name.empty()) byPlainName_[name] = size();
  addObject(column);
}

std::optional<std::size_t> CQERowsetColumns::findField(IUnknown* identity) const {
  const auto found = byField_.find(identity);
  return found == byField_.end() ? std::nullopt : std::optional(found->second);
}

HRESULT CQERowsetColumns::get_Item(VARIANT index, IQERowsetColumn** column) {
  const HRESULT result = QEObjectCollectionWithNameLookup::get_Item(index, column);
  if (SUCCEEDED(result) || !column) return result;
  return method([&] {
    std::optional<std::size_t> found;
    std::u16string name;
    if (VariantIsString(index)) {
      name = VariantGetString(index);
      const auto named = byPlainName_.find(ObjectList::normalizedName(name));
      if (named != byPlainName_.end()) found = named->second;
    } else if (VariantIsInterface(index)) {
      const auto field = query<IQEField>(VariantGetInterface(index));
      if (!field) return report(E_INVALIDARG);
      // COM promises one stable pointer per object only for IUnknown, so fields are compared by
      // that interface.
      found = findField(query<IUnknown>(field).get());
      // Needed only for the error message.
      if (!found) name = ask(field.get(), &IQEField::get_Name);
    } else {
      return result;
    }
    return found ? assignOut(column, ComPtr<IQERowsetColumn>(item(*found)))
                 : report(DISP_E_BADINDEX, message::noSuchColumn, name);
  });
}

}  // namespace tv
