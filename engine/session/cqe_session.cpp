#include "session/cqe_session.h"

#include <tvplatform/files.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <set>

#include "core/cqe_errors.h"
#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "core/logging.h"
#include "core/version.h"
#include "driver/db_dll_module.h"
#include "driver/search_path.h"
#include "session/cqe_connection.h"
#include "session/credentials.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/cqe_parameters.h"
#include "session/tables/cqe_summary_field.h"

namespace tv {

namespace {

constexpr std::uint32_t runtimeLocationProperty = 130;
constexpr std::uint32_t searchPath = 178;
constexpr std::uint32_t recordPoolSize = 219;
constexpr std::uint32_t threadSafeMode = 244;
constexpr std::uint32_t tempPath = 260;
constexpr std::uint32_t hostEnvironmentProperties[] = {241, 243};

struct Sessions {
  std::mutex mutex;
  std::int32_t count = 0;
  // The development environment's object and project, that drivers may ask for.
  std::array<std::atomic<IUnknown*>, 2> hostEnvironment{};
};

struct DatabaseTypes {
  std::mutex mutex;
  std::map<std::pair<std::u16string, std::u16string>, std::u16string> byDriver;  // by language and file name
};

DbErr answerDriver(std::uint32_t code, std::uint32_t* value) {
  if (!value) return DbErr_InvalidArgument;
  if (code == 1) {
    *value = static_cast<std::uint32_t>(engineVersion.major) << 16 | engineVersion.minor;
    return DbErr_NoError;
  }
  if (code != 2 && code != 3) return DbErr_UnknownCallbackCode;
  IUnknown* const object = processWide<Sessions>().hostEnvironment[code - 2];
  *value = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(object));
  return DbErr_NoError;
}

std::u16string versionText() {
  std::u16string text;
  for (const std::uint16_t part :
       {engineVersion.major, engineVersion.minor, engineVersion.build, engineVersion.revision}) {
    if (!text.empty()) text += u'.';
    text += toText(static_cast<std::int64_t>(part));
  }
  return text;
}

bool isOpen(IQEConnection* connection) {
  return ask(connection, &IQEConnection::get_State, QEConnectionClosed) == QEConnectionOpen;
}

}  // namespace

DriverLayerUse::DriverLayerUse() {
  auto& sessions = processWide<Sessions>();
  const std::lock_guard guard(sessions.mutex);
  if (++sessions.count > 1) return;
  LoadLogger();
  InitDbThreadPool();
}

DriverLayerUse::~DriverLayerUse() {
  auto& sessions = processWide<Sessions>();
  std::unique_lock guard(sessions.mutex);
  // While this thread waits for a driver to stop, it runs what was posted to it, which may make sessions.
  for (bool mayHaveDrivers = true; mayHaveDrivers && sessions.count == 1; guard.lock()) {
    guard.unlock();
    mayHaveDrivers = StopKeptDrivers();
  }
  if (--sessions.count > 0) return;
  for (auto& object : sessions.hostEnvironment) ComPtr<IUnknown>::take(object.exchange(nullptr));
  TermDbThreadPool();
  UnloadLogger();
}

CQESession::CQESession() : EngineObject(SessionLink::weak(this)) {}

CQESession::~CQESession() { SetErrorInfo(0, nullptr); }

std::uint32_t CQESession::Release() {
  const auto releaseAllButLast = [&] {
    std::uint32_t count = references_;
    while (count > 1 && !references_.compare_exchange_weak(count, count - 1)) {
    }
    return count - 1;
  };
  if (const std::uint32_t left = releaseAllButLast()) return left;
  {
    // Weak links take their references under this lock, so none is taken once the last one goes.
    const std::lock_guard guard(anchor_->lock);
    if (const std::uint32_t left = releaseAllButLast()) return left;
    anchor_->session = nullptr;
  }
  return EngineObject::Release();
}

HRESULT CQESession::put_LanguageCode(BSTR code) {
  if (!code) return report(E_POINTER);
  return method([&] { setLanguageCode(view(code)); });
}

// ---- Settings ----

CQEProperties& CQESession::properties() {
  if (properties_) return *properties_;
  auto properties = make<CQEProperties>(sessionLink());
  constexpr std::int32_t notSaved = QEPropAttribute_DoNotPersist;
  properties->addPropertyById({runtimeLocationProperty, 131, QEInt32sValue, notSaved},
                              Variant(std::int32_t{QERuntimeLocation_Unknown}));
  properties->addPropertyById({132, 133, QEStringValue, notSaved | QEPropAttribute_ReadOnlyValue},
                              Variant(versionText()));
  properties->addPropertyById({searchPath, 179, QEStringValue}, Variant(BuildDriverSearchPath()));
  properties->addPropertyById({recordPoolSize, 220, QEInt32sValue}, Variant(0));
  properties->addPropertyById({threadSafeMode, 245, QEBooleanValue}, Variant(true));
  properties->addPropertyById({tempPath, 261, QEStringValue}, Variant(temporaryDirectory()));
  properties_ = std::move(properties);
  return *properties_;
}

HRESULT CQESession::get_Properties(IQEProperties** properties) {
  return answer(properties, [&] {
    this->properties();
    return properties_;
  });
}

QERuntimeLocationEnum CQESession::runtimeLocation() {
  return static_cast<QERuntimeLocationEnum>(
      properties().getInt32ValueById(runtimeLocationProperty, QERuntimeLocation_Unknown));
}

std::u16string CQESession::dllSearchPath() {
  const std::u16string path = properties().getStringValueById(searchPath);
  return path.empty() ? BuildDriverSearchPath() : path;
}

std::u16string CQESession::temporaryPath() {
  std::u16string path = properties().getStringValueById(tempPath);
  if (path.empty()) path = temporaryDirectory();
  if (!path.ends_with(u'/') && !path.ends_with(u'\\')) path += u'/';
  return path;
}

std::shared_ptr<DbDll> CQESession::createDbDll(const std::u16string& name) {
  const std::int32_t poolSize = properties().getInt32ValueById(recordPoolSize, 0);
  return std::make_shared<DbDll>(DbDllSettings{
      .dllName = name,
      .language = getLanguageCode(),
      .searchPath = dllSearchPath(),
      .tempPath = temporaryPath(),
      .threadSafeMode = properties().getBoolValueById(threadSafeMode, true),
      .recordPoolSize = static_cast<std::uint32_t>(std::max(poolSize, 0)),
      .runtimeLocation = static_cast<std::uint32_t>(runtimeLocation()),
      .callback = answerDriver,
  });
}

std::vector<std::u16string> CQESession::findDatabaseDlls() {
  std::vector<std::u16string> paths;
  ThrowIfFailed(FindFileOnSearchPath(u"tvdb_*.dll", dllSearchPath(), paths));
  std::set<std::u16string> names;
  for (const std::u16string& path : paths) {
    const std::u16string name = toLower(GetFileNameFromPath(path));
    if (name.find(u"_res_") == std::u16string::npos) names.insert(name);  // those hold drivers' texts
  }
  return {names.begin(), names.end()};
}

std::u16string CQESession::databaseTypeOf(const std::u16string& dllName) {
  auto& types = processWide<DatabaseTypes>();
  const std::pair key(getLanguageCode(), dllName);
  {
    const std::lock_guard guard(types.mutex);
    if (const auto known = types.byDriver.find(key); known != types.byDriver.end()) return known->second;
  }
  std::u16string type;
  if (createDbDll(dllName)->DbFetchDatabaseType(type) != DbErr_NoError) return {};
  const std::lock_guard guard(types.mutex);
  return types.byDriver[key] = type;
}

HRESULT CQESession::NewDatabaseDllInstalled() {
  for (CQEConnection* connection : connections_)
    if (connection->dbDll()) connection->dbDll()->invalidate();
  RefreshDbDllModules();
  auto& types = processWide<DatabaseTypes>();
  const std::lock_guard guard(types.mutex);
  types.byDriver.clear();
  return S_OK;
}

// What the first host of the process set stays for all.
void CQESession::keepHostEnvironment() {
  if (!properties_) return;
  for (std::size_t i = 0; i < std::size(hostEnvironmentProperties); ++i) {
    const auto property = properties_->findPropertyById(hostEnvironmentProperties[i]);
    Variant value;
    if (!property || FAILED(property->get_Value(&value))) continue;
    ComPtr<IUnknown> object(VariantGetInterface(value));
    IUnknown* none = nullptr;
    if (processWide<Sessions>().hostEnvironment[i].compare_exchange_strong(none, object.get())) object.detach();
  }
}

// ---- Connections ----

HRESULT CQESession::CreateConnection(IQEConnection** connection) {
  return answer(connection, [&] {
    const auto created = make<CQEConnection>(*this);
    addConnection(*created);
    return created;
  });
}

void CQESession::addConnection(CQEConnection& connection) {
  connections_.push_back(&connection);
  keepHostEnvironment();
}

void CQESession::forgetConnection(CQEConnection* connection) { std::erase(connections_, connection); }

void CQESession::connectionChanged(CQEConnection& connection) {
  for (std::size_t i = 0; i < watchers_.size(); ++i) watchers_[i]->connectionChanged(connection);
}

CQEConnection* CQESession::findConnectionObject(IQEConnection* connection) const {
  const auto found = std::ranges::find(connections_, engineObject<CQEConnection>(connection).get());
  return found == connections_.end() ? nullptr : *found;
}

HRESULT CQESession::get_Connections(IQEConnections** connections) {
  return answer(connections, [&] {
    auto list = make<CQEConnections>(SessionLink::counted(this));
    for (CQEConnection* connection : connections_) list->addObject(connection);
    return list;
  });
}

HRESULT CQESession::CreateConnections(IQEConnections** connections) {
  return answer(connections, [&] { return make<CQEConnections>(SessionLink::counted(this)); });
}

ComPtr<CQEConnection> CQESession::findMatch(IQEConnection* connection, QEMatchConnectionOptionEnum options) {
  const std::u16string name = ask(connection, &IQEConnection::get_DatabaseDLL);
  if (name.empty()) throw QEException(report(E_FAIL));
  ComPtr<CQEConnection> found;
  const std::vector<ComPtr<CQEConnection>> candidates(connections_.begin(), connections_.end());
  for (const auto& candidate : candidates) {
    VARIANT_BOOL matches = VARIANT_FALSE;
    if (isSameObject(candidate->unknown(), connection) ||
        !equalNoCase(ask(candidate.get(), &IQEConnection::get_DatabaseDLL), name) ||
        FAILED(candidate->MatchesConnection(connection, options, &matches)) || !matches)
      continue;
    found = candidate;
    if (isOpen(candidate.get())) break;
  }
  return found;
}

HRESULT CQESession::FindMatchingConnection(IQEConnection* connection, QEMatchConnectionOptionEnum options,
                                           IQEConnection** match) {
  if (!connection || !match) return report(E_POINTER);
  *match = nullptr;
  return method([&] {
    const auto own = engineObject<CQEConnection>(connection);
    if (own) own->refuseWithinCalls();  // it may live for its tables alone, which are about to leave it
    const auto found = findMatch(connection, options);
    if (!found) return E_FAIL;
    if (!isOpen(found.get())) copyCredentials(connection, *found);
    if (own) own->moveTablesTo(*found);
    return assignOut(match, found);
  });
}

HRESULT CQESession::put_EnterpriseSessionManager(IUnknown* manager) {
  auto found = query<IQTVEnterpriseSessionManager>(manager);
  if (!found) return report(E_POINTER);
  enterpriseSessionManager_ = std::move(found);
  return S_OK;
}

// ---- Other objects ----

HRESULT CQESession::CreateProperty(IQEProperty** property) {
  return answer(property, [&] { return make<CQEProperty>(sessionLink()); });
}

HRESULT CQESession::CreateRangeValue(IQERangeValue** range) {
  return answer(range, [&] { return make<CQERangeValue>(sessionLink()); });
}

HRESULT CQESession::CreateSummaryField(IQESummaryField** field) {
  return answer(field, [&] { return make<CQESummaryField>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateParameters(IQEParameters** parameters) {
  return answer(parameters, [&] { return make<CQEParameters>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateParameterValue(IQEParameterValue** value) {
  return answer(value, [&] { return make<CQEParameterValue>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateParameterValues(IQEParameterValues** values) {
  return answer(values, [&] { return make<CQEParameterValues>(SessionLink::counted(this)); });
}

HRESULT CQESession::get_Errors(IQEErrors** errors) {
  return answer(errors, [&] {
    if (const auto last = lastError()) return last;
    return ComPtr<IQEErrors>(CQEErrors::create(session(), S_OK, {}));
  });
}

}  // namespace tv
