#include "session/cqe_connection.h"

#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <algorithm>

#include "core/getters.h"
#include "core/messages.h"
#include "core/running_call.h"
#include "core/variants.h"
#include "driver/search_path.h"
#include "driverkit/properties.h"
#include "session/capabilities.h"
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

CQEConnection::CQEConnection(CQESession& session)
    : EngineTreeObject(SessionLink::counted(&session)), currentDirectory_(tv::currentDirectory()) {}

CQEConnection::~CQEConnection() {
  logOff();
  owner().forgetConnection(this);
}

CQESession& CQEConnection::owner() const { return static_cast<CQESession&>(*session().get()); }

ComPtr<CQEProperties> CQEConnection::newProperties(bool allowDuplicateNames) const {
  return make<CQEProperties>(sessionLink(), CollectionSettings{.allowDuplicateNames = allowDuplicateNames});
}

CQEProperties& CQEConnection::logonProperties() {
  if (!logonProperties_) logonProperties_ = newProperties();
  return *logonProperties_;
}

// ---- The driver ----

HRESULT CQEConnection::get_DatabaseDLL(BSTR* name) {
  if (!name) return report(E_POINTER);
  return method([&] {
    findDriver();
    return assignOut(name, dbDll_ ? dbDll_->settings().dllName : std::u16string());
  });
}

HRESULT CQEConnection::put_DatabaseDLL(BSTR name) {
  if (state_ != QEConnectionClosed) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] {
    RunningCall::refuseWithin(this, dbDll_.get());
    bindDriver(view(name));
  });
}

void CQEConnection::bindDriver(std::u16string_view name) {
  const std::u16string fileName = driverFileName(name);
  if (dbDll_ && !fileName.empty() && equalNoCase(dbDll_->settings().dllName, fileName)) return;
  unbindDriver();
  if (!fileName.empty()) dbDll_ = owner().createDbDll(fileName);
}

void CQEConnection::unbindDriver() {
  // A failed logon may have left a handle, which means nothing to another driver.
  logOff();
  databaseType_.clear();
  dbDll_.reset();
  properties_.reset();
}

void CQEConnection::findDriver() {
  if (dbDll_ || !logonProperties_) return;
  if (const std::u16string name = logonProperties_->getStringValueById(databaseDllProperty); !name.empty())
    return bindDriver(name);
  if (const std::u16string file = logonProperties_->getStringValueById(dataFileProperty); !file.empty())
    findDriverForFile(file);
}

void CQEConnection::findDriverForFile(const std::u16string& file) {
  const RunningCall call(this);  // a logon that began meanwhile would get another driver
  std::uint32_t bestScore = 0;
  for (const std::u16string& name : owner().findDatabaseDlls()) {
    const std::shared_ptr<DbDll> candidate = owner().createDbDll(name);
    std::uint32_t canOpenFiles = 0;
    std::uint32_t score = 0;
    if (candidate->DbGetInfo(0, DbInfo_CanOpenDataFiles, canOpenFiles) != DbErr_NoError || !canOpenFiles) continue;
    if (candidate->DbCanOpenDataFile(file, currentDirectory_, score) != DbErr_NoError || score <= bestScore) continue;
    bestScore = score;
    dbDll_ = candidate;
  }
}

DbDll& CQEConnection::requireDriver() {
  if (dbDll_) return *dbDll_;
  const std::u16string file = logonProperties().getStringValueById(dataFileProperty);
  if (file.empty()) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
  std::error_code error;
  const bool exists = std::filesystem::exists(toNativePath(currentDirectory_) / toNativePath(file), error);
  throw QEException(QE_E_NO_DATABASE_DLL, exists ? message::unknownDataFile : message::noSuchDataFile, file);
}

std::uint32_t CQEConnection::askDriver(std::uint32_t code, std::uint32_t defaultAnswer) {
  std::uint32_t answer = 0;
  return dbDll_->DbGetInfo(dllServerHandle_, code, answer) == DbErr_NoError ? answer : defaultAnswer;
}

// ---- What it connects to ----

HRESULT CQEConnection::get_DatabaseType(BSTR* type) {
  if (!type) return report(E_POINTER);
  // A driver that can't tell leaves the text empty; why is the session's latest error.
  if (databaseType_.empty()) method([&] { fetchDatabaseType(); });
  return getter(type, databaseType_);
}

void CQEConnection::fetchDatabaseType() {
  Owned<DbErrorInfo> error;
  ThrowIfFailed(fail(requireDriver().DbFetchDatabaseType(databaseType_, &error), error));
}

HRESULT CQEConnection::get_ServerName(BSTR* name) {
  if (!name) return report(E_POINTER);
  return method([&] {
    deriveServerName();
    return assignOut(name, serverName_);
  });
}

void CQEConnection::deriveServerName() {
  for (const std::u16string_view property : serverProperties) {
    if (!serverName_.empty()) return;
    serverName_ = GetPropertyStringValue(&logonProperties(), property);
  }
}

HRESULT CQEConnection::get_LogonProperties(IQEProperties** properties) {
  if (!properties) return report(E_POINTER);
  return method([&] {
    logonProperties();
    return assignOut(properties, logonProperties_);
  });
}

HRESULT CQEConnection::get_ConnectionString(BSTR* text) {
  if (!text) return report(E_POINTER);
  return method([&] { return logonProperties().ToString(text); });
}

HRESULT CQEConnection::put_ConnectionString(BSTR text) {
  if (state_ != QEConnectionClosed) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] {
    const HRESULT result = logonProperties().FromString(text);
    deriveServerName();
    return result;
  });
}

HRESULT CQEConnection::put_CurrentDirectory(BSTR directory) {
  return method([&] { currentDirectory_ = view(directory); });
}

HRESULT CQEConnection::get_BinaryLogonData(VARIANT* data) {
  if (!data) return report(E_POINTER);
  return method([&] { *data = BytesToVariant(binaryLogonData_).detach(); });
}

HRESULT CQEConnection::put_BinaryLogonData(VARIANT data) {
  return method([&] { binaryLogonData_ = VariantToBytes(data); });
}

HRESULT CQEConnection::get_NativeConnectionPtr(IUnknown** object) {
  if (!object) return report(E_POINTER);
  if (!dllServerHandle_) return S_OK;
  Owned<DbErrorInfo> error;
  const DbErr status = dbDll_->DbGetNativeConnectionPtr(dllServerHandle_, object, &error);
  return status == DbErr_NotImplemented ? S_OK : fail(status, error);
}

HRESULT CQEConnection::get_Hidden(VARIANT_BOOL* isHidden) {
  return getter(isHidden, isHidden_ ? VARIANT_TRUE : VARIANT_FALSE);
}

HRESULT CQEConnection::put_Hidden(VARIANT_BOOL isHidden) {
  isHidden_ = isHidden == VARIANT_TRUE;
  if (isHidden_) isMatchable_ = false;
  return S_OK;
}

HRESULT CQEConnection::get_ChildConnections(IQEConnections** connections) {
  return assignOut(connections, static_cast<IQEConnections*>(nullptr));
}

HRESULT CQEConnection::MatchesConnection(IQEConnection* other, QEMatchConnectionOptionEnum options,
                                         VARIANT_BOOL* matches) {
  if (!matches) return report(E_POINTER);
  *matches = VARIANT_FALSE;
  if (!isMatchable_) return S_OK;
  if (!other) return report(E_POINTER);
  return method([&] {
    Bstr otherDll;
    if (!dbDll_ || FAILED(other->get_DatabaseDLL(otherDll.put())) || !IsSameDllFile(*dbDll_, otherDll.view()) ||
        !dbDll_->canMatchLogonInfo())
      return S_OK;

    Bstr otherDirectory;
    other->get_CurrentDirectory(otherDirectory.put());
    bool isMatch = false;
    const DbErr status =
        dbDll_->DbMatchLogonInfo(*matchingInfo(this), *matchingInfo(other), currentDirectory_, otherDirectory.str(),
                                 (options & QEMatchConnection_MatchAuthentication) != 0, isMatch);
    if (status == DbErr_DllNotLoaded) {
      // Field definitions match although their driver can't be loaded.
      isMatch = equalNoCase(dbDll_->settings().dllName, u"tvdb_fielddef.dll");
      Owned<DbErrorInfo> error;
      if (!isMatch) return fail(dbDll_->ensureInitialized(&error), error);
    } else if (status != DbErr_NoError) {
      return fail(status, {});
    }
    *matches = isMatch ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  });
}

Owned<DbLogonInfo> CQEConnection::matchingInfo(IQEConnection* connection) const {
  ComPtr<IQEProperties> properties;
  Variant data;
  ThrowIfFailed(connection->get_LogonProperties(properties.put()));
  ThrowIfFailed(connection->get_BinaryLogonData(&data));
  return makeLogonInfo(properties.get(), VariantToBytes(data));
}

Owned<DbLogonInfo> CQEConnection::makeLogonInfo(IQEProperties* properties,
                                                std::span<const std::uint8_t> binaryData) const {
  Owned<DbLogonInfo> info;
  *info->logonProperties = std::exchange(*PropertiesToDbPropertyCollection(properties, session()), {});
  // That one is the engine's, by whichever of its names it came.
  remove(*info->logonProperties, loadMessageString(databaseDllProperty), loadMessageString(databaseDllProperty, false));
  if (!binaryData.empty()) {
    info->binaryData = new std::uint8_t[binaryData.size()];
    info->binaryDataLength = static_cast<std::uint32_t>(binaryData.size());
    std::ranges::copy(binaryData, info->binaryData);
  }
  return info;
}

// ---- What the driver can do ----

HRESULT CQEConnection::get_Properties(IQEProperties** properties) {
  if (!properties) return report(E_POINTER);
  *properties = nullptr;
  return method([&] {
    if (!properties_) buildProperties();
    return assignOut(properties, properties_);
  });
}

HRESULT CQEConnection::get_PropertiesForQuery(IQEQueryInfo* query, IQEProperties** properties) {
  return query && properties ? get_Properties(properties) : report(E_POINTER);
}

void CQEConnection::buildProperties() {
  Owned<DbErrorInfo> error;
  ThrowIfFailed(fail(requireDriver().ensureInitialized(&error), error));
  const ComPtr<CQEProperties> properties = newProperties();
  addCapabilities(*properties, isOpen(),
                  [&](std::uint32_t code, std::uint32_t answer) { return askDriver(code, answer); });
  properties_ = properties;
}

std::int32_t CQEConnection::rebuildProperties() {
  const ComPtr<CQEProperties> old = std::exchange(properties_, nullptr);
  buildProperties();
  if (!old) return QEChange_Added;

  const auto nameOf = [](IQEProperty* property) { return ask(property, &IQEProperty::get_Name); };
  for (std::size_t i = 0; i < old->size(); ++i) {
    std::int32_t attributes = 0;
    old->item(i)->get_Attributes(&attributes);
    if (!(attributes & QEPropAttribute_SystemProperty) && !properties_->findProperty(nameOf(old->item(i))))
      properties_->addObject(old->item(i));
  }
  std::size_t added = 0;
  for (std::size_t i = 0; i < properties_->size(); ++i)
    if (!old->findProperty(nameOf(properties_->item(i)))) ++added;
  return (added > 0 ? QEChange_Added : QEChange_None) |
         (old->size() + added > properties_->size() ? QEChange_Removed : QEChange_None);
}

HRESULT CQEConnection::SetProperties(IQTVConnectionInfo* info) {
  if (!info) return report(E_POINTER);
  if (properties_) return S_OK;
  return method([&] {
    properties_ = newProperties();
    ComPtr<IQTVPropertyBag> attributes;
    ComPtr<IUnknown> saved;
    ThrowIfFailed(info->get_Attributes(attributes.put()));
    if (!attributes) return;
    ThrowIfFailed(attributes->get_Bag(Bstr(u"QE_QEProperties").get(), saved.put()));
    if (const auto bag = query<IQTVPropertyBag>(saved)) addSavedCapabilities(*properties_, *bag);
  });
}

HRESULT CQEConnection::Resync(QEChangeTypeEnum* connectionChanges, QEChangeTypeEnum* propertyChanges) {
  if (!connectionChanges || !propertyChanges) return report(E_POINTER);
  *connectionChanges = *propertyChanges = QEChange_None;
  if (!isOpen()) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  return method([&] {
    const std::u16string formerType = databaseType_;
    const std::u16string formerName = serverName_;
    refreshSourceNames();
    if (databaseType_ != formerType || serverName_ != formerName) *connectionChanges = QEChange_Modified;
    *propertyChanges = static_cast<QEChangeTypeEnum>(rebuildProperties());
    updateLogonInfo();
  });
}

}  // namespace tv
