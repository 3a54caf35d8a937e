/*
 * Adds, removes and reads the entries of a sort order, and also lets a host remove an entry by
 * passing the field itself.
 */
#include "criteria/cqe_sort_fields.h"

#include "criteria/cqe_sort_field.h"

namespace tv {

HRESULT CQESortFields::Add(IQEField* field, VARIANT_BOOL ascending) {
  if (!field) return report(E_POINTER);
  return method([&] { addObject(make<CQESortField>(sessionLink(), field, ascending != VARIANT_FALSE).get()); });
}

HRESULT CQESortFields::Remove(VARIANT index) {
  const HRESULT result = QEObjectCollectionWithNameLookup::Remove(index);
  // The base class tries first; only if it fails and the index is an interface is it taken as a
  // field to look for.
  if (SUCCEEDED(result) || !VariantIsInterface(index)) return result;

  const auto field = query<IQEField>(VariantGetInterface(index));
  if (!field) return report(E_INVALIDARG);
  // Only the first match goes: removing A from A, B, A leaves B, A.
  for (std::size_t i = 0; i < size(); ++i)
    if (isSameObject(ask(item(i), &IQESortField::get_Field).get(), field.get())) return removeObjectAt(i);
  return report(DISP_E_BADINDEX);
}

HRESULT CQESortFields::GetSortInfo(VARIANT index, IQEField** field, VARIANT_BOOL* ascending) {
  if (!field || !ascending) return report(E_POINTER);
  ComPtr<IQESortField> found;
  const HRESULT result = get_Item(index, found.put());
  if (FAILED(result)) return result;
  found->get_Field(field);
  found->get_Ascending(ascending);
  return S_OK;
}

}  // namespace tv
