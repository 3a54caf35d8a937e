/*
 * Converts between a session's connections and the descriptions that reports hold, in which texts
 * and nested bags lie under fixed names. Reading a description makes a connection, names its
 * driver, adds the saved properties and logon values, and puts the stored user and password over
 * them last. That order decides which value wins when a name occurs twice. Writing goes the other
 * way and leaves secrets out unless the caller asks for them.
 */
#include "session/connection_description.h"

#include <tvqe/results.h>

#include "core/messages.h"
#include "core/report_objects.h"
#include "session/cqe_session.h"
#include "session/stored_password.h"

namespace tv {
namespace {

constexpr std::int32_t engineKind = 5;  // of a connection that this engine can open

// These are keys in stored descriptions: changing one leaves the values saved under it unfound.
constexpr char16_t databaseDll[] = u"Database DLL";
constexpr char16_t databaseType[] = u"QE_DatabaseType";
constexpr char16_t serverDescription[] = u"QE_ServerDescription";
constexpr char16_t logonProperties[] = u"QE_LogonProperties";
constexpr char16_t connectionProperties[] = u"QE_QEProperties";

// ---- From a description ----

std::u16string textIn(IQTVPropertyBag& bag, const Bstr& name) {
  Bstr text;
  ThrowIfFailed(bag.get_Text(name.get(), text.put()));
  return text.str();
}

// Null when the description has none.
ComPtr<IQTVPropertyBag> bagIn(IQTVPropertyBag& attributes, const char16_t* name) {
  Variant value;
  ThrowIfFailed(attributes.get_Value(Bstr(name).get(), &value));
  return query<IQTVPropertyBag>(VariantGetInterface(value));
}

// Each name is added empty and then filled in place; a failure throws, so callers don't get part
// of a list.
std::vector<Bstr> namesIn(IQTVPropertyBag& bag) {
  const auto list = read(bag, &IQTVPropertyBag::get_Names);
  const std::int32_t count = read(*list, &IQTVNames::get_Count);
  std::vector<Bstr> names;
  for (std::int32_t i = 0; i < count; ++i) ThrowIfFailed(list->get_Name(i, names.emplace_back().put()));
  return names;
}

// A name that is there already stays as it is.
void addText(CQEProperties& properties, std::u16string_view name, std::u16string_view text) {
  // A counted link would let the property keep alive the session that holds it.
  const SessionLink session = SessionLink::weak(properties.session().get());  // which keeps the properties
  const auto property = make<CQEProperty>(session, std::u16string(name), QEStringValue);
  ThrowIfFailed(property->put_Value(Variant(text)));
  // The result isn't looked at, so a name that is refused as a duplicate is no error.
  properties.Add(property.get());
}

// Unlike addText, this overwrites a value that is there, which the stored user and password need.
void replaceText(CQEProperties& properties, std::u16string_view name, std::u16string_view text) {
  if (const auto property = properties.findProperty(name)) ThrowIfFailed(property->put_Value(Variant(text)));
  else addText(properties, name, text);
}

// What the driver doesn't tell of itself. A driver that isn't installed here keeps nobody from the connection.
void addConnectionProperties(CQEConnection& connection, IQTVPropertyBag& saved) {
  ComPtr<IQEProperties> properties;
  const HRESULT result = connection.get_Properties(properties.put());
  if (result == QE_E_NO_DATABASE_DLL) return;
  ThrowIfFailed(result);
  const auto own = engineObject<CQEProperties>(properties.get());
  // The driver's own answer wins over the saved one. Saved values are added as texts, whatever
  // type they had before.
  for (const Bstr& name : namesIn(saved))
    if (!own->findProperty(name.view())) addText(*own, name.view(), textIn(saved, name));
}

// The password interface is preferred where the object has it; the description's own method is the
// fallback.
std::u16string storedPassword(IQTVConnectionInfo& info) {
  const auto own = query<IQTVConnectionPassword>(&info);
  return own ? ask(own.get(), &IQTVConnectionPassword::get_StoredPassword)
             : ask(&info, &IQTVConnectionInfo::get_StoredPassword);
}

// ---- To a description ----

void putText(IQTVPropertyBag& attributes, const char16_t* name, const std::u16string& text) {
  ThrowIfFailed(attributes.put_Text(Bstr(name).get(), Bstr(text).get()));
}

// Starts from an empty bag, so a property that the connection no longer has isn't taken along from
// an earlier description.
void putProperties(IQTVPropertyBag& attributes, const char16_t* name, IQEProperties& properties, bool withSecrets) {
  const auto bag = createReportObject<IQTVPropertyBag>();
  for (const auto& property : itemsOf<IQEProperty>(&properties)) {
    // Left out as a whole, so that not even the name of the secret gets into the description.
    if (!withSecrets && isSecret(property.get())) continue;
    // Secrets that hosts can't read any more stay out either way.
    Variant value = withSecrets ? ask(property.get(), &IQEProperty::get_Value) : valueWithoutSecrets(property.get());
    // Saved as text because textIn reads the values back as text; a value that can't be converted
    // ends the call with an exception.
    ThrowIfFailed(VariantChangeType(&value, &value, 0, VT_BSTR));
    ThrowIfFailed(bag->put_Value(Bstr(ask(property.get(), &IQEProperty::get_Name)).get(), value));
  }
  ThrowIfFailed(attributes.put_Bag(Bstr(name).get(), bag.get()));
}

}  // namespace

// Throws for a description of another kind, or for one whose driver name is missing or shorter
// than two characters.
ComPtr<CQEConnection> ConnectionInfoToQEConnection(CQESession& session, IQTVConnectionInfo& info,
                                                   bool convertPassword) {
  if (read(info, &IQTVConnectionInfo::get_Kind) != engineKind) throw QEException(session.report(E_UNEXPECTED));
  const auto attributes = read(info, &IQTVConnectionInfo::get_Attributes);
  Bstr dll;
  if (FAILED(attributes->get_Text(Bstr(databaseDll).get(), dll.put())) || dll.view().size() < 2)
    throw QEException(session.report(E_FAIL));

  ComPtr<IQEConnection> created;
  ThrowIfFailed(session.CreateConnection(created.put()));
  const auto connection = engineObject<CQEConnection>(created.get());
  // Must come before the properties are added, since they are first asked of this driver and only
  // the gaps are filled from the description.
  ThrowIfFailed(connection->put_DatabaseDLL(dll.get()));
  if (const auto saved = bagIn(*attributes, connectionProperties)) addConnectionProperties(*connection, *saved);

  CQEProperties& logon = connection->logonProperties();
  if (const auto saved = bagIn(*attributes, logonProperties))
    for (const Bstr& name : namesIn(*saved)) addText(logon, name.view(), textIn(*saved, name));
  // Last, so that it replaces what the saved logon values said: with a saved UserID of "a" and a
  // user "b" in the description, the connection ends up with "b".
  takeStoredLogon(*connection, info, convertPassword);
  return connection;
}

// An empty user or password leaves the connection's present value alone. The user is replaced
// first, and stays replaced if the password can't be deciphered.
void takeStoredLogon(CQEConnection& connection, IQTVConnectionInfo& info, bool convertPassword) {
  CQEProperties& logon = connection.logonProperties();
  if (const auto userId = ask(&info, &IQTVConnectionInfo::get_UserId); !userId.empty())
    replaceText(logon, u"UserID", userId);
  // Without convertPassword the stored password isn't even read, and counts as empty.
  if (const auto stored = convertPassword ? storedPassword(info) : std::u16string(); !stored.empty()) {
    const auto password = decipherStoredPassword(stored);
    if (!password) throw QEException(connection.report(E_INVALIDARG, message::passwordNotDeciphered));
    replaceText(logon, u"Password", *password);
  }
  // Only now are all properties there; one that was just added as plain text isn't marked as a
  // password yet.
  connection.markPasswords();
}

// Writes attributes and the kind, which is the one that ConnectionInfoToQEConnection demands. The
// description's own user and stored password aren't set here.
void QEConnectionToConnectionInfo(IQEConnection& connection, bool convertPassword, IQTVConnectionInfo& info) {
  const auto attributes = read(info, &IQTVConnectionInfo::get_Attributes);
  info.put_Kind(engineKind);
  putText(*attributes, databaseDll, ask(&connection, &IQEConnection::get_DatabaseDLL));
  putText(*attributes, databaseType, ask(&connection, &IQEConnection::get_DatabaseType));
  putText(*attributes, serverDescription, ask(&connection, &IQEConnection::get_ServerName));

  // Works for connections of other classes too, which logonPropertiesOf asks through their
  // interface.
  putProperties(*attributes, logonProperties, *logonPropertiesOf(connection), convertPassword);
  putProperties(*attributes, connectionProperties, *read(connection, &IQEConnection::get_Properties), convertPassword);
}

}  // namespace tv
