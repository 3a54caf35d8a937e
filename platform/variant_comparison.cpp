/*
 * Orders two VARIANTs for VarCmp. References are resolved first, and a null on either side ends
 * the comparison. Then compare picks a rule by the types: dates on a timeline, texts by their
 * keys, a text beside a date or boolean after conversion, and the rest as numbers.
 */
#include <tvplatform/element.h>
#include <tvplatform/text.h>

#include <cmath>

#include "number.h"
#include "result_of.h"

namespace tv {
namespace {

std::partial_ordering compareTexts(std::u16string_view a, std::u16string_view b, bool ignoreCase) {
  if (a == b) return std::partial_ordering::equivalent;
  std::u16string left;
  std::u16string right;
  makeTextKey(a, ignoreCase, left);
  makeTextKey(b, ignoreCase, right);
  return compareTextKeys(left, right) <=> 0;
}

// Days in their true order: before day 0 a date's fraction runs against it.
double timeline(DATE date) {
  // For -1.25 this gives -1 + 0.25 = -0.75 and for -1.75 it gives -0.25, so 18:00 comes after
  // 06:00 of the same day.
  const double day = std::trunc(date);
  return day + std::abs(date - day);
}

std::partial_ordering compare(const VARIANT& a, const VARIANT& b, bool ignoreCase) {
  // An empty value counts as an empty text beside a text or another empty value, but goes to
  // Number beside a number.
  const auto isText = [](const VARIANT& value) { return value.vt == VT_BSTR || value.vt == VT_EMPTY; };
  if (a.vt == VT_DATE && b.vt == VT_DATE) return timeline(a.date) <=> timeline(b.date);
  if (isText(a) && isText(b)) {
    const auto text = [](const VARIANT& value) { return value.vt == VT_BSTR ? view(value.bstrVal) : u""; };
    return compareTexts(text(a), text(b), ignoreCase);
  }
  // A text is read as what the other value is.
  if (a.vt == VT_BSTR && (b.vt == VT_DATE || b.vt == VT_BOOL)) {
    Variant read;
    check(VariantChangeType(&read, &a, 0, b.vt));
    return compare(read, b, ignoreCase);
  }
  // Swapping the operands reuses the branch above, and 0 <=> turns the result back round.
  if (b.vt == VT_BSTR && (a.vt == VT_DATE || a.vt == VT_BOOL)) return 0 <=> compare(b, a, ignoreCase);
  return Number(a) <=> Number(b);
}

}  // namespace
}  // namespace tv

HRESULT VarCmp(const VARIANT* left, const VARIANT* right, std::uint32_t, std::uint32_t flags) {
  if (!left || !right) return E_POINTER;
  // Stays VARCMP_NULL for a null operand and for an unordered result, as a date that is NaN gives.
  HRESULT order = VARCMP_NULL;
  const HRESULT result = tv::resultOf([&] {
    const VARIANT a = tv::resolveReferences(*left);
    const VARIANT b = tv::resolveReferences(*right);
    if (a.vt == VT_NULL || b.vt == VT_NULL) return;
    const std::partial_ordering comparison = tv::compare(a, b, flags & NORM_IGNORECASE);
    if (comparison < 0) order = VARCMP_LT;
    else if (comparison > 0) order = VARCMP_GT;
    else if (comparison == 0) order = VARCMP_EQ;
  });
  return FAILED(result) ? result : order;
}
