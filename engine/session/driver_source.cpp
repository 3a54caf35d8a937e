#include "session/driver_source.h"

#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <algorithm>

#include "core/collection.h"
#include "core/password_names.h"
#include "core/running_call.h"
#include "core/texts.h"
#include "driver/search_path.h"
#include "driverkit/properties.h"
#include "session/capabilities.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

constexpr std::uint32_t databaseDllProperty = 184;
constexpr std::uint32_t dataFileProperty = 185;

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

// "C:\Drivers\TVDB_Xyz.DLL", "xyz" and "tvdb_xyz.dll" are one driver. No directory comes through, so
// that a name from outside can't leave the search path.
std::u16string driverFileName(std::u16string_view name) {
  std::u16string fileName = toLower(GetFileNameFromPath(name));
  if (fileName.empty()) return fileName;
  if (!fileName.starts_with(u"tvdb_")) fileName.insert(0, u"tvdb_");
  if (!fileName.ends_with(u".dll")) fileName += u".dll";
  return fileName;
}

}  // namespace

CQESession& DriverSource::session() const { return connection_.owner(); }

HRESULT DriverSource::fail(DbErr status, const Owned<DbErrorInfo>& error) const {
  return ReportDriverError(connection_.session(), status, error);
}

// ---- The driver ----

std::u16string DriverSource::driverName() {
  find();
  return dbDll_ ? dbDll_->settings().dllName : std::u16string();
}

void DriverSource::setDriver(std::u16string_view name) {
  RunningCall::refuseWithin(&connection_, dbDll_.get());
  bind(name);
}

void DriverSource::bind(std::u16string_view name) {
  const std::u16string fileName = driverFileName(name);
  if (dbDll_ && !fileName.empty() && equalNoCase(dbDll_->settings().dllName, fileName)) return;
  // A failed logon may have left a handle, which means nothing to another driver.
  logOff();
  dbDll_.reset();
  connection_.forgetCapabilities();
  if (!fileName.empty()) dbDll_ = session().createDbDll(fileName);
}

void DriverSource::find() {
  if (dbDll_) return;
  CQEProperties& properties = connection_.logonProperties();
  if (const std::u16string name = properties.getStringValueById(databaseDllProperty); !name.empty()) return bind(name);
  const std::u16string file = properties.getStringValueById(dataFileProperty);
  if (file.empty()) return;
  choose(DbInfo_CanOpenDataFiles, [&](DbDll& driver, std::uint32_t& score) {
    return driver.DbCanOpenDataFile(file, connection_.currentDirectory(), score);
  });
}

std::shared_ptr<DbDll> DriverSource::driverForRowset(const VARIANT& rowset) {
  if (!dbDll_)
    choose(DbInfo_CanAttachToRowsets,
           [&](DbDll& driver, std::uint32_t& score) { return driver.DbCanAttachToRowset(rowset, score); });
  return dbDll_;
}

void DriverSource::choose(std::uint32_t capabilityCode, const std::function<DbErr(DbDll&, std::uint32_t&)>& score) {
  const RunningCall call(&connection_);  // a logon that began meanwhile would get another driver
  std::uint32_t bestScore = 0;
  for (const std::u16string& name : session().findDatabaseDlls()) {
    const std::shared_ptr<DbDll> candidate = session().createDbDll(name);
    std::uint32_t isCapable = 0;
    std::uint32_t itsScore = 0;
    if (candidate->DbGetInfo(0, capabilityCode, isCapable) != DbErr_NoError || !isCapable) continue;
    if (score(*candidate, itsScore) != DbErr_NoError || itsScore <= bestScore) continue;
    bestScore = itsScore;
    dbDll_ = candidate;
  }
}

DbDll& DriverSource::driver() const {
  if (dbDll_) return *dbDll_;
  const std::u16string file = connection_.logonProperties().getStringValueById(dataFileProperty);
  if (file.empty()) refuseWithoutDriver();
  std::error_code error;
  const bool exists = std::filesystem::exists(toNativePath(file, connection_.currentDirectory()), error);
  throw QEException(QE_E_NO_DATABASE_DLL, exists ? message::unknownDataFile : message::noSuchDataFile, file);
}

// A misspelt keyword shows among the properties that are there.
void DriverSource::refuseWithoutDriver() const {
  std::u16string names;
  for (const auto& property : itemsOf<IQEProperty>(&connection_.logonProperties())) {
    const std::u16string name = ask(property.get(), &IQEProperty::get_Name);
    // What follows a password may be the rest of it.
    if (isPasswordName(name)) break;
    names += (names.empty() ? u"'" : u", '") + name + u"'";
  }
  if (names.empty()) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
  Owned<DbErrorInfo> details;
  std::u16string text = connection_.loadMessageString(message::unknownLogonProperties);
  SubstituteMessageArguments(text, {&names, 1});
  setText(details->message, text);
  Owned<DbErrorInfo> error;
  setText(error->message, connection_.loadMessageString(message::noDatabaseDll));
  error->next = details.release();
  throw QEException(ReportDriverError(connection_.session(), DbErr_DllNotLoaded, error));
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
    if (auto name = GetPropertyStringValue(&connection_.logonProperties(), property); !name.empty()) return name;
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
  require(driver().ensureInitialized(&error), error);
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
  ComPtr<IQEProperties> properties;
  Variant data;
  ThrowIfFailed(connection.get_LogonProperties(properties.put()));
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
