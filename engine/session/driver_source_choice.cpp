// Which driver a connection gets: the one that it names, or the one that can best open its file.
#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <fstream>

#include "core/collection.h"
#include "core/running_call.h"
#include "core/texts.h"
#include "driver/search_path.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"
#include "session/driver_source.h"

namespace tv {

namespace {

constexpr std::uint32_t dataFileProperty = 185;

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
  const std::filesystem::path path = toNativePath(file, connection_.currentDirectory());
  std::error_code error;
  const std::filesystem::file_type type = std::filesystem::status(path, error).type();
  const bool isReadable = type == std::filesystem::file_type::regular && std::ifstream(path).is_open();
  throw QEException(QE_E_NO_DATABASE_DLL,
                    type == std::filesystem::file_type::not_found ? message::noSuchDataFile
                    : isReadable                                  ? message::unknownDataFile
                                                                  : message::unreadableDataFile,
                    file);
}

// A misspelt keyword shows among the properties that are there.
void DriverSource::refuseWithoutDriver() const {
  std::u16string names;
  for (const auto& property : itemsOf<IQEProperty>(&connection_.logonProperties())) {
    const std::u16string name = ask(property.get(), &IQEProperty::get_Name);
    // What follows a password may be the rest of it.
    if (isSecret(property.get())) break;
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

}  // namespace tv
