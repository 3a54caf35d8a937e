#include "module/class_table.h"

#include <algorithm>

#include "session/cqe_session.h"

namespace tv {
namespace {

constinit ClassEntry classes[] = {
    {guid("8EFEFBF7-2A45-424E-8A06-FC72647A17C6"), u"QueryEngine.QESession", u"QESession Class", u"Apartment",
     ClassFactory(createAggregable<CQESession>)},
};

}  // namespace

std::span<ClassEntry> classTable() { return classes; }

HRESULT getClassObject(std::span<ClassEntry> classes, const GUID& classId, const GUID& iid, void** factory) {
  if (!factory) return E_POINTER;
  *factory = nullptr;
  const auto found = std::ranges::find(classes, classId, &ClassEntry::id);
  return found == classes.end() ? CLASS_E_CLASSNOTAVAILABLE : found->factory.QueryInterface(iid, factory);
}

}  // namespace tv
