#include "odbc/logon.h"

#include <odbcinst.h>
#include <tvplatform/files.h>
#include <tvplatform/text.h>
#include <tvqe/properties.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <fstream>
#include <system_error>

#include "driverkit/braces.h"
#include "driverkit/logon_names.h"
#include "driverkit/properties.h"
#include "driverkit/secrets.h"
#include "driverkit/values.h"
#include "odbc/diagnostics.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

// Keywords that make an ODBC driver give whole values, and rows without holding them all in memory; ODBC has no call
// for that. `library` is a part of the driver's file name. A keyword that the logon or its DSN sets isn't overridden.
struct DriverSetting {
  std::u16string_view library;
  std::u16string_view keyword;
  std::u16string_view value;
  std::u16string_view rival = keyword;  // may set the same, and the driver refuses both together
};
constexpr std::u16string_view sqliteLibrary = u"sqlite";
constexpr std::u16string_view postgresLibrary = u"psqlodbc";
constexpr DriverSetting driverSettings[] = {
    {sqliteLibrary, u"StepAPI", u"1"},            // rows come as they are read
    {sqliteLibrary, u"BigInt", u"1"},             // its integers have 64 bits
    {sqliteLibrary, u"NoCreat", u"1"},            // a missing file is a failure
    {sqliteLibrary, u"Timeout", u"10000"},        // milliseconds to wait for a locked file
    {postgresLibrary, u"UseDeclareFetch", u"1"},  // rows come as they are read
    {postgresLibrary, u"Fetch", u"2000"},         // rows at a time, at first
    {postgresLibrary, u"BoolsAsChar", u"0"},
    // A server that is gone without a word ends a logon after half a minute, and PostgreSQL's queries after one. `pqopt`
    // comes last, since it would keep the others out.
    {postgresLibrary, u"KeepaliveTime", u"30", u"pqopt"},
    {postgresLibrary, u"KeepaliveInterval", u"10", u"pqopt"},
    {postgresLibrary, u"pqopt", u"connect_timeout=30 tcp_user_timeout=60000"},
    {u"maodbc", u"CONN_TIMEOUT", u"30"},
    // Without wide functions, it takes texts to be in the encoding of the locale.
    {u"psqlodbca", u"ConnSettings", u"SET client_encoding TO 'UTF8'"},
};

constexpr std::u16string_view sqliteDriver = u"SQLite3";
constexpr std::string_view sqliteMagic{"SQLite format 3", 16};
// The size of the buffer that SQLite's driver has for a file name.
constexpr std::size_t sqliteNameSize = 512;
// Of a DRIVER or DSN, which the driver manager copies into buffers of a fixed size.
constexpr std::size_t maximumNameLength = 255;

[[noreturn]] void refuse(std::u16string text) { throw DriverError(logonFailed, std::move(text)); }

std::u16string propertyText(const DbProperty& property) {
  if (!property.value || property.value->valueKind != DbValueKind_Single) return {};
  const std::uint32_t type = property.value->valueType;
  if (isText(type)) return static_cast<const char16_t*>(property.value->data);
  return isNumber(type) || type == QEBooleanValue ? writeLiteral({}, *property.value, type, false) : std::u16string();
}

// A value in odbc.ini, whose sections are DSNs, or in odbcinst.ini, whose sections are drivers.
std::u16string setting(const char* file, std::u16string_view section, std::u16string_view name) {
  std::array<char, 1024> value{};
  SQLGetPrivateProfileString(toUtf8(section).c_str(), toUtf8(name).c_str(), "", value.data(), value.size(), file);
  return fromUtf8(value.data());
}

// SQLite's driver can't take a quoted value, so the file is named by a URI, in which awkward characters are escaped.
// URIs and special names such as ":memory:" stay as they are.
std::u16string sqliteUri(std::u16string_view file) {
  if (file.starts_with(u':') || file.starts_with(u"file:")) return std::u16string(file);
  std::u16string uri = file.starts_with(u'/') ? u"file://" : u"file:";
  for (const char character : toUtf8(file)) {
    const auto byte = static_cast<unsigned char>(character);
    if (byte > ' ' && byte < 0x7F && std::string_view("%?#;{}").find(character) == std::string_view::npos) {
      uri += static_cast<char16_t>(byte);
    } else {
      uri += byte < 16 ? u"%0" : u"%";
      uri += toText(std::uint64_t{byte}, 16);
    }
  }
  if (uri.size() >= sqliteNameSize) refuse(u"The path of the data file is too long for its driver.");
  return uri;
}

}  // namespace

Logon::Logon(const DbLogonInfo& logon, std::u16string_view currentDirectory) {
  addProperties(*logon.logonProperties);
  if (const std::u16string file = take(u"FILEDSN"); !file.empty()) {
    keywords_.clear();
    addFileDsn(toNativePath(file, currentDirectory));
    addProperties(*logon.logonProperties);  // which go over those of the file
    keywords_.erase(u"FILEDSN");
  }
  findDataFile(currentDirectory);
  // "Data Source" names a DSN, or the server when a DRIVER is given.
  if (std::u16string source = take(u"Data Source"); !source.empty()) {
    keywords_.emplace(value(u"DRIVER").empty() ? u"DSN" : u"SERVER", std::move(source));
  }
  for (const std::u16string_view name : {u"DSN", u"SERVER", u"DATABASE"}) {
    if (sourceName_.empty()) sourceName_ = withoutSecrets(name, value(name));
  }
  suitDriver();
}

std::u16string Logon::value(std::u16string_view name) const {
  const auto found = keywords_.find(name);
  return found == keywords_.end() ? std::u16string() : found->second;
}

std::u16string Logon::take(std::u16string_view name) {
  const auto found = keywords_.find(name);
  return found == keywords_.end() ? std::u16string() : std::move(keywords_.extract(found).mapped());
}

void Logon::addProperties(const DbPropertyCollection& properties) {
  for (const DbProperty* property : std::span(properties.items, properties.count)) {
    add(textOf(property->name), propertyText(*property));
  }
}

void Logon::add(std::u16string_view name, std::u16string_view text, bool isNative) {
  name = trim(name);
  const std::u16string_view keyword = logonKeyword(name);
  if (keyword.empty() || text.empty()) return;
  if (equalNoCase(keyword, wholeLogon)) return addConnectionString(text);
  if (keyword.find_first_of(u"[]{}(),;?*=!@\\") != keyword.npos) {
    // The message leaves the name out: it may be the rest of a password with a semicolon that wasn't quoted.
    refuse(u"The name of a logon property has one of the characters []{}(),;?*=!@\\, which ODBC keeps for itself.");
  }
  // The values of DRIVER and DSN may stand in braces.
  const bool isName = equalNoCase(keyword, u"DRIVER") || equalNoCase(keyword, u"DSN");
  std::u16string plain = isName && text.starts_with(u'{') ? takeFromBraces(text) : std::u16string(text);
  if (isName && plain.size() > maximumNameLength) refuse(u"The name of the driver or data source is too long.");
  if (equalNoCase(keyword, u"SERVER")) serverKeyword_ = name.find(u' ') == name.npos ? name : keyword;
  if (equalNoCase(keyword, u"PWD")) isPasswordNative_ = isNative;
  keywords_.insert_or_assign(std::u16string(keyword), std::move(plain));
}

void Logon::addConnectionString(std::u16string_view text) {
  for (std::size_t end = text.find(u'='); end != text.npos; end = text.find(u'=')) {
    const std::u16string_view name = text.substr(0, end).substr(text.rfind(u';', end) + 1);
    text = trimLeft(text.substr(end + 1));
    const bool isQuoted = text.starts_with(u'{');
    const std::u16string quotedValue = isQuoted ? takeFromBraces(text) : std::u16string();
    const std::u16string_view rest = text.substr(0, text.find(u';'));
    add(name, isQuoted ? quotedValue : trim(rest), !isQuoted);
    text.remove_prefix(std::min(text.size(), rest.size() + 1));
  }
}

// Adds the keywords of a file DSN. The driver manager's wide functions wouldn't read the file.
void Logon::addFileDsn(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) refuse(u"The file data source " + path.u16string() + u" can't be read.");
  bool isInside = false;
  for (std::string line; std::getline(file, line);) {
    const std::u16string whole = fromUtf8(line);
    const std::u16string_view entry = trim(whole);
    if (entry.starts_with(u'[')) {
      isInside = equalNoCase(entry, u"[ODBC]");
    } else if (const std::size_t end = entry.find(u'='); isInside && end != entry.npos && !entry.starts_with(u';')) {
      std::u16string_view text = trim(entry.substr(end + 1));
      const bool isQuoted = text.starts_with(u'{');
      add(entry.substr(0, end), isQuoted ? takeFromBraces(text) : std::u16string(text), !isQuoted);
    }
  }
}

void Logon::findDataFile(std::u16string_view currentDirectory) {
  if (const std::u16string file = take(u"Data File"); !file.empty()) {
    return useDataFile(toNativePath(file, currentDirectory));
  }
  if (keywords_.contains(u"DRIVER") || keywords_.contains(u"DSN")) return;
  for (const std::u16string_view name : {u"DATABASE", u"Data Source", u"SERVER"}) {
    if (isDataFile(value(name), currentDirectory)) return useDataFile(toNativePath(take(name), currentDirectory));
  }
}

void Logon::useDataFile(const std::filesystem::path& path) {
  dataFile_ = path;
  sourceName_ = path.u16string();
  keywords_.insert_or_assign(u"DRIVER", std::u16string(sqliteDriver));
  keywords_.insert_or_assign(u"DATABASE", path.u16string());
}

// Adds the `driverSettings` of the logon's driver, and puts SQLite's file into the form that its driver takes.
void Logon::suitDriver() {
  const std::u16string dsn = value(u"DSN");
  const std::u16string driver = dsn.empty() ? value(u"DRIVER") : setting("odbc.ini", dsn, u"Driver");
  if (driver.empty()) return;
  std::u16string library = toLower(setting("odbcinst.ini", driver, u"Driver"));
  if (library.empty()) library = toLower(driver);

  const auto isSet = [&](std::u16string_view keyword) {
    return keywords_.contains(keyword) || (!dsn.empty() && !setting("odbc.ini", dsn, keyword).empty());
  };
  for (const DriverSetting& wanted : driverSettings) {
    if (library.find(wanted.library) == library.npos || isSet(wanted.keyword) || isSet(wanted.rival)) continue;
    keywords_.emplace(wanted.keyword, wanted.value);
  }
  decodesPassword_ = library.find(postgresLibrary) != library.npos;
  if (library.find(sqliteLibrary) == library.npos) return;

  if (const auto file = keywords_.find(u"DATABASE"); file != keywords_.end()) file->second = sqliteUri(file->second);
  for (const auto& [name, text] : keywords_) {
    if (inBraces(text) != text) refuse(u"The driver can't take the value of " + name + u".");
  }
}

// The driver manager may read no further than to the first character outside ASCII, so DRIVER and DSN, which it
// needs, come first.
std::u16string Logon::connectionString() const {
  std::u16string start;
  std::u16string rest;
  const auto entry = [&](const std::u16string& name, const std::u16string& text) {
    const bool isDecoded = decodesPassword_ && !isPasswordNative_ && equalNoCase(name, u"PWD");
    return name + u'=' + (isDecoded ? alwaysInBraces(text) : inBraces(text)) + u';';
  };
  for (const auto& [name, text] : keywords_) {
    const bool isForManager = equalNoCase(name, u"DRIVER") || equalNoCase(name, u"DSN");
    const bool isServer = equalNoCase(name, u"SERVER");
    (isForManager ? start : rest) += entry(isServer ? serverKeyword_ : name, text);
    // Not every driver that has a server knows hosts.
    if (isServer && equalNoCase(serverKeyword_, u"Host")) rest += entry(name, text);
  }
  return start + rest;
}

std::u16string Logon::missingSource() const {
  if (!dataFile_.empty() && access(dataFile_.c_str(), R_OK) != 0)
    return u"The data file can't be read: " + fromUtf8(std::generic_category().message(errno)) + u".";
  if (keywords_.contains(u"DRIVER") || keywords_.contains(u"DSN")) return {};
  std::u16string text = u"The logon names no data source by DSN, DRIVER or Data File";
  // Keywords are listed only where there is no secret: one may be the rest of a password that wasn't quoted.
  if (secrets().empty())
    for (const auto& [name, value] : keywords_)
      text += (&name == &keywords_.begin()->first ? u", only " : u", ") + name;
  return text + u'.';
}

std::vector<std::u16string> Logon::secrets() const {
  std::vector<std::u16string> secrets;
  for (const auto& [name, text] : keywords_)
    std::ranges::move(splitOffSecrets(name, text).secrets, std::back_inserter(secrets));
  std::erase(secrets, u"");
  return secrets;
}

std::u16string Logon::withoutPasswords(std::u16string text) const {
  for (const std::u16string& secret : secrets())
    for (std::size_t at = text.find(secret); at != text.npos; at = text.find(secret, at + 3))
      text.replace(at, secret.size(), u"***");
  return text;
}

Logon::Keywords Logon::withoutCredentials() const {
  Keywords keywords;
  for (const auto& [name, text] : keywords_)
    if (std::u16string shown = withoutSecrets(name, text); !shown.empty()) keywords.emplace(name, std::move(shown));
  keywords.erase(u"UID");
  return keywords;
}

bool Logon::matches(const Logon& other, bool matchUser) const {
  const Keywords mine = matchUser ? keywords_ : withoutCredentials();
  const Keywords theirs = matchUser ? other.keywords_ : other.withoutCredentials();
  return std::ranges::equal(
      mine, theirs, [](const auto& a, const auto& b) { return equalNoCase(a.first, b.first) && a.second == b.second; });
}

Owned<DbLogonInfo> withMarkedPasswords(const DbLogonInfo& logon) {
  Owned<DbLogonInfo> marked(&logon);
  const DbPropertyCollection& properties = *marked->logonProperties;
  for (DbProperty* property : std::span(properties.items, properties.count)) {
    if (isPasswordName(textOf(property->name))) property->attributes |= QEPropAttribute_Password;
  }
  return marked;
}

bool isDataFile(std::u16string_view file, std::u16string_view currentDirectory) {
  if (file.empty()) return false;
  std::array<char, sqliteMagic.size()> start{};
  std::error_code error;
  const std::filesystem::path path = toNativePath(file, currentDirectory);
  if (!std::filesystem::is_regular_file(path, error)) return false;
  std::ifstream(path, std::ios::binary).read(start.data(), start.size());
  return std::string_view(start.data(), start.size()) == sqliteMagic;
}

}  // namespace tv::odbc
