#include <tvplatform/text.h>

#include <algorithm>

#include "core/connection_properties.h"
#include "core/driver_values.h"
#include "core/messages.h"
#include "core/password_names.h"
#include "core/running_call.h"
#include "core/variants.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQEConnection::Open(QEOpenConnectionOptionEnum options) {
  const bool isEnough =
      state_ == QEConnectionOpen || (state_ == QEConnectionOpenDesignOnly && (options & QEOpenConnection_DesignOnly));
  return isEnough ? S_FALSE : open(options);
}

HRESULT CQEConnection::OpenUsedChildren(IQEConnections*, QEOpenConnectionOptionEnum options) { return open(options); }

HRESULT CQEConnection::open(QEOpenConnectionOptionEnum options) {
  return method([&] {
    RunningCall::refuseWithin(this, dbDll_.get());
    VARIANT_BOOL useDefault = VARIANT_TRUE;  // no sink's answer is looked at
    fire(&_IQEConnectionEvents::WillConnect, this, &useDefault);
    logOn((options & QEOpenConnection_Asynchronous) != 0);
  });
}

void CQEConnection::logOn(bool asynchronous) {
  Owned<DbErrorInfo> error;
  const DbErr status = askForLogon(asynchronous, error);
  if (status == DbErr_StillExecuting) return;
  if (status != DbErr_NoError) {
    fire(&_IQEConnectionEvents::ConnectComplete, this, QEEventStatus_Error);
    throw QEException(fail(status, error));  // last, so that no sink's own error takes its place
  }
  fire(&_IQEConnectionEvents::ConnectComplete, this, QEEventStatus_Ok);
}

DbErr CQEConnection::askForLogon(bool asynchronous, Owned<DbErrorInfo>& error) {
  const RunningCall call(this);
  state_ = QEConnectionOpening;
  try {
    findDriver();
    DbDll& driver = requireDriver();
    const Owned<DbLogonInfo> logon = logonInfo();
    std::optional<Owned<DbLogonInfo>> returned;
    const DbErr status =
        driver.DbLogonServer(*logon, returned, asynchronous, currentDirectory_, dllServerHandle_, &error);
    if (returned) applyReturnedLogonInfo(**returned);
    markPasswords();
    if (status == DbErr_StillExecuting) return status;
    state_ = status == DbErr_NoError ? QEConnectionOpen : QEConnectionClosed;
    if (status != DbErr_NoError) return status;
    rebuildProperties();
    refreshSourceNames();
    return status;
  } catch (...) {
    state_ = QEConnectionClosed;
    logOff();  // nobody would use what the driver has logged on
    throw;
  }
}

HRESULT CQEConnection::get_State(QEConnectionStateEnum* state) {
  if (!state) return report(E_POINTER);
  HRESULT result = S_OK;
  if (state_ == QEConnectionOpening && !RunningCall::isWithin(this, dbDll_.get()))
    result = method([&] { logOn(true); });
  *state = state_;
  return result;
}

bool CQEConnection::isOpenNow() {
  QEConnectionStateEnum state = QEConnectionClosed;
  get_State(&state);
  return isOpen();
}

HRESULT CQEConnection::Cancel() {
  if (state_ == QEConnectionClosed) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  if (state_ == QEConnectionOpen) return Close();
  return method([&] {
    RunningCall::refuseWithin(this, dbDll_.get());
    if (!ReadBoolConnectionPropertyById(this, capability::canConnectAsync))
      throw QEException(E_NOTIMPL, message::notForThisConnection);

    Owned<DbErrorInfo> error;
    const DbErr status = dbDll_->DbCancelLogon(std::exchange(dllServerHandle_, 0), &error);
    state_ = QEConnectionClosed;
    fire(&_IQEConnectionEvents::ConnectComplete, this, QEEventStatus_Canceled);
    return fail(status, error);
  });
}

HRESULT CQEConnection::Close() {
  if (state_ == QEConnectionClosed) return S_OK;
  return method([&] {
    RunningCall::refuseWithin(this, dbDll_.get());
    // A driver that can't cancel a logon gets it logged off.
    if (state_ == QEConnectionOpening) Cancel();
    if (state_ == QEConnectionClosed || isClosing_) return S_OK;

    isClosing_ = true;  // sinks may close it, too
    fire(&_IQEConnectionEvents::WillDisconnect, this);
    isClosing_ = false;
    state_ = QEConnectionClosed;
    const HRESULT result = logOff();
    fire(&_IQEConnectionEvents::Disconnected, this, FAILED(result) ? QEEventStatus_Error : QEEventStatus_Ok);
    return result;
  });
}

HRESULT CQEConnection::logOff() {
  if (!dllServerHandle_) return S_OK;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbLogoffServer(std::exchange(dllServerHandle_, 0), &error);
  return fail(status, error);
}

// ---- What goes to the driver and what comes back ----

Owned<DbLogonInfo> CQEConnection::logonInfo() {
  Owned<DbLogonInfo> info = makeLogonInfo(&logonProperties(), binaryLogonData_);
  if (const auto manager = owner().enterpriseSessionManager()) {
    const Variant value(static_cast<IUnknown*>(manager.get()));
    std::swap(*info->additionalValue, *RangeValueToDriverValues(value, session()));
  }
  return info;
}

void CQEConnection::applyReturnedLogonInfo(const DbLogonInfo& returned) {
  logonProperties().assignFromDbPropertyCollection(*returned.logonProperties);
  if (returned.binaryData && returned.binaryDataLength > 0)
    binaryLogonData_.assign(returned.binaryData, returned.binaryData + returned.binaryDataLength);
}

void CQEConnection::markPasswords() {
  for (const std::u16string_view name : passwordNames) {
    const auto property = engineObject<CQEProperty>(logonProperties().findProperty(name).get());
    if (property && !property->has(QEPropAttribute_Password)) property->addAttributes(QEPropAttribute_Password);
  }
}

void CQEConnection::refreshSourceNames() {
  // What the driver can't say now stays as it was; why is the session's latest error.
  method([&] { fetchDatabaseType(); });
  Owned<DbErrorInfo> error;
  std::u16string name;
  if (SUCCEEDED(fail(dbDll_->DbFetchServerName(dllServerHandle_, name, &error), error))) serverName_ = name;
}

void CQEConnection::updateLogonInfo() {
  const Owned<DbLogonInfo> logon = logonInfo();
  std::optional<Owned<DbLogonInfo>> returned;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbUpdateLogonInfo(dllServerHandle_, *logon, returned, currentDirectory_, &error);
  if (status != DbErr_NotImplemented) fail(status, error);
  if (status == DbErr_NoError && returned) applyReturnedLogonInfo(**returned);
}

// ---- Logon dialogs of hosts ----

HRESULT CQEConnection::CheckDataSourceAvailability(QEDataSourceAvailabilityEnum* dll,
                                                   QEDataSourceAvailabilityEnum* server) {
  if (!dll || !server) return report(E_INVALIDARG);
  *dll = QEDataSourceNotAvailable;
  *server = QEDataSourceAvailabilityUnknown;
  if (!dbDll_) return report(E_UNEXPECTED);
  const DbErr status = dbDll_->ensureInitialized();
  if (status == DbErr_NoError) *dll = QEDataSourceAvailable;
  if (status == DbErr_Busy) *dll = QEDataSourceAvailabilityUnknown;  // it is just being started
  return S_OK;
}

HRESULT CQEConnection::get_LogonUIProperties(IQEProperties** properties) {
  if (!properties) return report(E_POINTER);
  *properties = nullptr;
  return method([&] {
    findDriver();
    DbDll& driver = requireDriver();
    const Owned<DbLogonInfo> logon = logonInfo();
    std::optional<Owned<DbLogonInfo>> returned;
    Owned<DbErrorInfo> error;
    ThrowIfFailed(
        fail(driver.DbFetchLogonUIInfo(dllServerHandle_, *logon, currentDirectory_, returned, &error), error));
    const ComPtr<CQEProperties> answer = newProperties();
    if (returned) answer->assignFromDbPropertyCollection(*(*returned)->logonProperties);
    return assignOut(properties, answer);
  });
}

HRESULT CQEConnection::HandleDbLogonUIRequest(VARIANT request, BSTR context, IQEProperties* properties,
                                              IQEProperties** answer) {
  if (!properties || !answer) return report(E_POINTER);
  *answer = nullptr;
  return method([&] {
    DbDll& driver = requireDriver();
    const Owned<DbPropertyCollection> passed = PropertiesToDbPropertyCollection(properties, session());
    // A handle is any 32 bits, also those of a negative number.
    const std::uint32_t requestId =
        request.vt == VT_I4 ? static_cast<std::uint32_t>(request.lVal) : VariantGetUInt32(request);
    std::optional<Owned<DbPropertyCollection>> returned;
    Owned<DbErrorInfo> error;
    ThrowIfFailed(fail(driver.DbHandleUIPropertyRequest(dllServerHandle_, requestId, std::u16string(view(context)),
                                                        currentDirectory_, passed.get(), returned, &error),
                       error));
    if (!returned) return S_OK;
    const ComPtr<CQEProperties> list = newProperties(true);
    list->assignFromDbPropertyCollection(**returned);
    return assignOut(answer, list);
  });
}

}  // namespace tv
