/*
 * Makes an IEnumVARIANT from a vector; callers receive a detached copy of each element, which is
 * theirs to clear.
 */
#include <tvplatform/enumerator.h>

#include "list_enumerator.h"

namespace tv {
namespace {

struct Values {
  using Out = VARIANT;
  static VARIANT handOut(const Variant& value) { return Variant(value).detach(); }
  static void discard(VARIANT& value) { VariantClear(&value); }
};

}  // namespace

ComPtr<IEnumVARIANT> enumerate(std::vector<Variant> values) {
  return make<ListEnumerator<IEnumVARIANT, Variant, Values>>(std::move(values));
}

}  // namespace tv
