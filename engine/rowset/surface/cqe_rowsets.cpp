/*
 * Looks up a child rowset by name, ignoring case, and leaves positions to the base collection.
 */
#include "rowset/surface/cqe_rowsets.h"

#include <tvplatform/text.h>

#include "core/getters.h"

namespace tv {

HRESULT CQERowsets::get_Item(VARIANT index, IQERowset** rowset) {
  // A null rowset goes there too, so the next line can write through the pointer.
  if (VariantIsInteger(index) || !rowset) return QEObjectCollection::get_Item(index, rowset);
  *rowset = nullptr;
  return method([&] {
    if (!VariantIsString(index)) return report(E_INVALIDARG);
    // Of equal names the first wins.
    for (std::size_t i = 0; i < size(); ++i)
      if (equalNoCase(ask(item(i), &IQERowset::get_Name), VariantGetString(index)))
        return QEObjectCollection::get_Item(static_cast<std::int32_t>(i), rowset);
    return report(DISP_E_BADINDEX);
  });
}

}  // namespace tv
