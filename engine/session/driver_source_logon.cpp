#include <tvplatform/text.h>

#include "core/connection_properties.h"
#include "core/driver_values.h"
#include "core/running_call.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"
#include "session/driver_source.h"

namespace tv {

void DriverSource::open(QEOpenConnectionOptionEnum options) {
  RunningCall::refuseWithin(&connection_, dbDll_.get());
  connection_.fireWillConnect();
  if (!connection_.isOpeningAllowed()) throw QEException(QE_E_OPEN_FAILED, message::connectionNotOpened);
  logOn((options & QEOpenConnection_Asynchronous) != 0);
}

void DriverSource::continueLogon() {
  // The session's running call is a save. A logon would replace the properties that the save has taken.
  if (!RunningCall::isWithin(&connection_, dbDll_.get(), &session())) logOn(true);
}

void DriverSource::logOn(bool asynchronous) {
  Owned<DbErrorInfo> error;
  const DbErr status = askForLogon(asynchronous, error);
  if (status == DbErr_StillExecuting) return;
  connection_.fireConnectComplete(status == DbErr_NoError ? QEEventStatus_Ok : QEEventStatus_Error);
  require(status, error);  // last, so that no sink's own error takes its place
}

DbErr DriverSource::askForLogon(bool asynchronous, Owned<DbErrorInfo>& error) {
  const RunningCall call(&connection_);
  connection_.setState(QEConnectionOpening);
  try {
    find();
    DbDll& driver = this->driver();
    const LogonRecord logon = logonRecord();
    std::optional<Owned<DbLogonInfo>> returned;
    const DbErr status =
        driver.DbLogonServer(*logon.info, returned, asynchronous, connection_.currentDirectory(), logonHandle_, &error);
    if (returned) connection_.takeLogonInfo(**returned);
    connection_.markPasswords();
    if (status == DbErr_StillExecuting) return status;
    connection_.setState(status == DbErr_NoError ? QEConnectionOpen : QEConnectionClosed);
    if (status == DbErr_NoError) connection_.followSource();
    return status;
  } catch (...) {
    connection_.setState(QEConnectionClosed);
    logOff();  // nobody would use what the driver has logged on
    throw;
  }
}

HRESULT DriverSource::cancelLogon() {
  RunningCall::refuseWithin(&connection_, dbDll_.get());
  if (!ReadBoolConnectionPropertyById(&connection_, capability::canConnectAsync))
    throw QEException(E_NOTIMPL, message::notForThisConnection);

  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbCancelLogon(std::exchange(logonHandle_, 0), &error);
  connection_.setState(QEConnectionClosed);
  connection_.fireConnectComplete(QEEventStatus_Canceled);
  return fail(status, error);
}

HRESULT DriverSource::logOff() {
  if (!logonHandle_) return S_OK;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbLogoffServer(std::exchange(logonHandle_, 0), &error);
  return fail(status, error);
}

void DriverSource::requireLogon() const {
  if (!dbDll_ || !logonHandle_) throw QEException(connection_.report(E_UNEXPECTED));
}

DriverSource::LogonRecord DriverSource::logonRecord() const {
  LogonRecord record = makeLogonRecord(&connection_.logonProperties(), connection_.binaryLogonData());
  if (const auto manager = session().enterpriseSessionManager()) {
    const Variant value(static_cast<IUnknown*>(manager.get()));
    std::swap(*record.info->additionalValue, *RangeValueToDriverValues(value, connection_.session()));
  }
  return record;
}

void DriverSource::updateLogonInfo() {
  const LogonRecord logon = logonRecord();
  std::optional<Owned<DbLogonInfo>> returned;
  Owned<DbErrorInfo> error;
  const DbErr status =
      dbDll_->DbUpdateLogonInfo(logonHandle_, *logon.info, returned, connection_.currentDirectory(), &error);
  if (status != DbErr_NotImplemented) fail(status, error);
  if (status == DbErr_NoError && returned) connection_.takeLogonInfo(**returned);
  connection_.markPasswords();
}

// ---- Logon dialogs of hosts ----

void DriverSource::checkAvailability(QEDataSourceAvailabilityEnum& dll, QEDataSourceAvailabilityEnum& server) {
  dll = QEDataSourceNotAvailable;
  server = QEDataSourceAvailabilityUnknown;
  if (!dbDll_) throw QEException(connection_.report(E_UNEXPECTED));
  const DbErr status = dbDll_->ensureInitialized();
  if (status == DbErr_NoError) dll = QEDataSourceAvailable;
  if (status == DbErr_Busy) dll = QEDataSourceAvailabilityUnknown;  // it is just being started
}

ComPtr<CQEProperties> DriverSource::logonUiProperties() {
  find();
  DbDll& driver = this->driver();
  const LogonRecord logon = logonRecord();
  std::optional<Owned<DbLogonInfo>> returned;
  Owned<DbErrorInfo> error;
  require(driver.DbFetchLogonUIInfo(logonHandle_, *logon.info, connection_.currentDirectory(), returned, &error),
          error);
  auto answer = make<CQEProperties>(connection_.sessionLink());
  if (returned) answer->assignFromDbPropertyCollection(*(*returned)->logonProperties);
  // What the connection hides doesn't come back by way of the driver.
  for (const auto& item : itemsOf<IQEProperty>(answer.get())) {
    const auto own = connection_.logonProperties().findProperty(ask(item.get(), &IQEProperty::get_Name));
    if (const auto kept = engineObject<CQEProperty>(own.get()); kept && kept->hasHiddenSecrets())
      engineObject<CQEProperty>(item.get())->hideSecrets();
  }
  return answer;
}

ComPtr<CQEProperties> DriverSource::handleLogonUiRequest(const VARIANT& request, const std::u16string& context,
                                                         IQEProperties& properties) {
  DbDll& driver = this->driver();
  const Owned<DbPropertyCollection> passed = PropertiesToDbPropertyCollection(&properties, connection_.session());
  // A handle is any 32 bits, also those of a negative number.
  const std::uint32_t requestId =
      request.vt == VT_I4 ? static_cast<std::uint32_t>(request.lVal) : VariantGetUInt32(request);
  std::optional<Owned<DbPropertyCollection>> returned;
  Owned<DbErrorInfo> error;
  require(driver.DbHandleUIPropertyRequest(logonHandle_, requestId, context, connection_.currentDirectory(),
                                           passed.get(), returned, &error),
          error);
  if (!returned) return nullptr;
  auto answer = make<CQEProperties>(connection_.sessionLink(), CollectionSettings{.allowDuplicateNames = true});
  answer->assignFromDbPropertyCollection(**returned);
  return answer;
}

}  // namespace tv
