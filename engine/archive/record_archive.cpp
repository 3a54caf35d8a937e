/*
 * Holds what readers and writers of both formats share: comparing labels, opening an expected
 * record and wrapping objects as values.
 */
#include "archive/record_archive.h"

#include "core/errors.h"

namespace tv {

// A number, if there is one, decides alone. A header with neither number nor name matches every
// tag.
bool RecordHeader::matches(const PersistTag& tag) const { return id ? id == tag.id : name.empty() || name == tag.name; }

Variant objectValue(VARTYPE type, const ComPtr<IUnknown>& object) {
  VARIANT value = {};
  // detach() gives the reference to the value, which take() then owns.
  value.punkVal = type == VT_DISPATCH ? query<IDispatch>(object).detach() : ComPtr(object).detach();
  value.vt = type;
  return Variant::take(value);
}

RecordHeader RecordReader::beginRecord(const PersistTag& expected) {
  RecordHeader header = beginRecord();
  if (header.matches(expected)) return header;
  // Closes the record first, so that the reader isn't left inside it when a caller catches the
  // failure.
  endRecord();
  throw QEException(E_FAIL);
}

}  // namespace tv
