#include "module/class_table.h"

#include <algorithm>

#include "semlar_view/cqtv_enterprise_session_manager.h"
#include "session/cqe_session.h"
#include "session/cqe_util.h"
#include "trimmer/cqtv_query_trimmer.h"

namespace tv {
namespace {

constinit ClassEntry classes[] = {
    {guid("8EFEFBF7-2A45-424E-8A06-FC72647A17C6"), u"QueryEngine.QESession", u"QESession Class", u"Apartment",
     ClassFactory(createAggregable<CQESession>)},
    {guid("24E61A37-1EF7-41DE-BD4E-A1AA5F056CA9"), u"QueryEngine.QTVQueryTrimmer", u"QTVQueryTrimmer Class",
     u"Apartment", ClassFactory(createAggregable<CQTVQueryTrimmer>)},
    {guid("3C19A4FC-D8A7-4375-BC70-113BD00C60A4"), u"QueryEngine.QTVEnterpriseSessionManager",
     u"QTVEnterpriseSessionManager Class", u"Apartment", ClassFactory(createAggregable<CQTVEnterpriseSessionManager>)},
    {guid("B138AA88-A4B7-447B-B1DC-6C87774C63CD"), u"QueryEngine.QEUtil", u"QEUtil Class", u"Both",
     ClassFactory(createAlone<CQEUtil>)},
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
