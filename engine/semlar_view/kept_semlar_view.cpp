#include "saving/kept_properties.h"
#include "semlar_view/semlar_view_source.h"

namespace tv {

ComPtr<CQEConnection> CQESession::makeSavedConnection(const RecordHeader& header) {
  if (header.matches(tag::semlarViewConnection)) return makeSemlarViewConnection(*this);
  if (header.matches(tag::connection)) return make<CQEConnection>(*this);
  throw QEException(E_UNEXPECTED);
}

RecordKind SemlarViewSource::recordKind() const { return {tag::semlarViewConnection, 2305}; }

void SemlarViewSource::keep(SavedRecord& record, const std::function<void()>& keepConnection) {
  record.nested({tag::connection, 2306}, keepConnection, record.saveId());
  if (record.isLoading() && infoId().empty()) return;  // was disconnected from its view
  // Files have room for a mapping that nobody reads.
  keepProperties(record, tag::parentChildCUIDMapping, nullptr, [](const auto&) {});
  if (!record.isLoading()) return;
  try {
    openView(true);
  } catch (const QEException&) {
    // A client may work without the repository for now.
    if (session().runtimeLocation() != QERuntimeLocation_Client) throw QEException(connection_.report(QE_E_BUSY));
  }
}

}  // namespace tv
