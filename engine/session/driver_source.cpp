#include "session/driver_source.h"

#include <tvplatform/text.h>

#include "driverkit/properties.h"
#include "driverkit/secrets.h"
#include "session/capabilities.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

// Whichever is there first names the server.
constexpr std::u16string_view serverProperties[] = {u"Dictionary Location",
                                                    u"PreQEServerName",
                                                    u"DSN",
                                                    u"FDSN",
                                                    u"FILEDSN",
                                                    u"Data Source",
                                                    u"Server",
                                                    u"Repository Object Name",
                                                    u"Database Name",
                                                    u"PreQEDatabaseName"};

}  // namespace

CQESession& DriverSource::session() const { return connection_.owner(); }

HRESULT DriverSource::fail(DbErr status, const Owned<DbErrorInfo>& error) const {
  return ReportDriverError(connection_.session(), status, error);
}

// ---- What it is ----

std::u16string DriverSource::databaseType() {
  Owned<DbErrorInfo> error;
  std::u16string type;
  require(driver().DbFetchDatabaseType(type, &error), error);
  return type;
}

std::u16string DriverSource::serverName() {
  Owned<DbErrorInfo> error;
  std::u16string name;
  require(driver().DbFetchServerName(logonHandle_, name, &error), error);
  return name;
}

std::u16string DriverSource::serverNameBeforeLogon() {
  for (const std::u16string_view property : serverProperties)
    if (const auto name = GetPropertyStringValue(&connection_.logonProperties(), property); !name.empty())
      return withoutSecrets(property, name);
  return {};
}

ComPtr<IUnknown> DriverSource::nativeConnection() {
  if (!logonHandle_) return nullptr;
  Owned<DbErrorInfo> error;
  ComPtr<IUnknown> object;
  const DbErr status = dbDll_->DbGetNativeConnectionPtr(logonHandle_, object.put(), &error);
  if (status != DbErr_NotImplemented) require(status, error);
  return object;
}

void DriverSource::addCapabilities(CQEProperties& properties) {
  Owned<DbErrorInfo> error;
  const DbErr status = driver().ensureInitialized(&error);
  // Those that were loaded from a file do without the driver: the others get their defaults.
  if (properties.size() == 0) require(status, error);
  tv::addCapabilities(properties, connection_.isOpen(), [&](std::uint32_t code, std::uint32_t defaultAnswer) {
    std::uint32_t answer = 0;
    return dbDll_->DbGetInfo(logonHandle_, code, answer) == DbErr_NoError ? answer : defaultAnswer;
  });
}

// ---- Whether another connection reaches the same ----

bool DriverSource::matches(IQEConnection& other, QEMatchConnectionOptionEnum options) {
  Bstr otherDll;
  if (!dbDll_ || FAILED(other.get_DatabaseDLL(otherDll.put())) || !IsSameDllFile(*dbDll_, otherDll.view()) ||
      !dbDll_->canMatchLogonInfo())
    return false;

  bool isMatch = false;
  const DbErr status =
      dbDll_->DbMatchLogonInfo(*matchingRecord(connection_).info, *matchingRecord(other).info,
                               connection_.currentDirectory(), ask(&other, &IQEConnection::get_CurrentDirectory),
                               (options & QEMatchConnection_MatchAuthentication) != 0, isMatch);
  if (status != DbErr_DllNotLoaded) {
    require(status, {});
    return isMatch;
  }
  // Field definitions match although their driver can't be loaded.
  if (equalNoCase(dbDll_->settings().dllName, u"tvdb_fielddef.dll")) return true;
  Owned<DbErrorInfo> error;
  require(dbDll_->ensureInitialized(&error), error);
  return false;
}

DriverSource::LogonRecord DriverSource::matchingRecord(IQEConnection& connection) const {
  const auto properties = logonPropertiesOf(connection);
  Variant data;
  ThrowIfFailed(connection.get_BinaryLogonData(&data));
  return makeLogonRecord(properties.get(), VariantToBytes(data));
}

DriverSource::LogonRecord DriverSource::makeLogonRecord(IQEProperties* properties,
                                                        std::vector<std::uint8_t> binaryData) const {
  LogonRecord record{std::move(binaryData)};
  DbLogonInfo& info = *record.info;
  *info.logonProperties = std::exchange(*PropertiesToDbPropertyCollection(properties, connection_.session()), {});
  // That one is the engine's, by whichever of its names it came.
  remove(*info.logonProperties, connection_.loadMessageString(databaseDllProperty), loadMessage(databaseDllProperty));
  info.canFreeBinaryData = 0;
  info.binaryData = record.binaryData.data();
  info.binaryDataLength = static_cast<std::uint32_t>(record.binaryData.size());
  return record;
}

}  // namespace tv
