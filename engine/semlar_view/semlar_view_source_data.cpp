#include "semlar_view/semlar_view_source.h"

namespace tv {

void SemlarViewSource::addCapabilities(CQEProperties&) { throw QEException(E_NOTIMPL); }
void SemlarViewSource::updateCapabilities(CQEProperties&) {}
void SemlarViewSource::checkAvailability(QEDataSourceAvailabilityEnum&, QEDataSourceAvailabilityEnum&) {
  throw QEException(E_NOTIMPL);
}
void SemlarViewSource::setConnectionParameterValues(IQEParameterValues*) { throw QEException(E_NOTIMPL); }
ComPtr<IQEFields> SemlarViewSource::hiddenFields(IQEFields*) { throw QEException(E_NOTIMPL); }
ComPtr<IQEParameters> SemlarViewSource::usedParameters(std::int32_t, IQEFields*) { throw QEException(E_NOTIMPL); }

}  // namespace tv
