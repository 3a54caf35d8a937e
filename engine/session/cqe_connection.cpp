/*
 * Implements a connection as a layer over a data source object, which does the logon, talks to the
 * driver and tells the names and capabilities. The connection itself keeps the state, the logon
 * values, the fetched names and properties, and rowsets that nobody has read yet. State changes go
 * through setState, which tells the session when the connection becomes open or stops being so.
 * Names and properties are fetched when first needed and then kept, until they are forgotten or
 * Resync fetches them again. Event sinks may call back into the connection, so the order of steps
 * in Close matters.
 */
#include "session/cqe_connection.h"

#include <tvplatform/files.h>

#include "core/running_call.h"
#include "driverkit/logon_names.h"
#include "session/capabilities.h"
#include "session/cqe_session.h"
#include "session/driver_source.h"
#include "session/tables/cqe_tables.h"

namespace tv {

// The usual source is a driver's. It is passed as a function because the source needs the
// connection that it belongs to, which doesn't exist before the other constructor runs.
CQEConnection::CQEConnection(CQESession& session)
    : CQEConnection(session, [](CQEConnection& connection) { return std::make_unique<DriverSource>(connection); }) {}

// The factory gets the connection while its members are still being set up, so it can keep the
// reference but mustn't rely on the connection's state yet. The counted link keeps the session
// alive as long as the connection, which is why owner() can dereference it unchecked.
CQEConnection::CQEConnection(CQESession& session, const MakeDataSource& makeSource)
    : EngineTreeObject(SessionLink::counted(&session)),
      source_(makeSource(*this)),
      currentDirectory_(tv::currentDirectory()) {
  enableCleanUp();
}

CQEConnection::~CQEConnection() {
  owner().forgetConnection(this);  // first, for sinks of other connections may look through the session's list
  // Logs off directly and not through Close, so no events are fired for an object that is going
  // away.
  source_->logOff();
}

CQESession& CQEConnection::owner() const { return static_cast<CQESession&>(*session().get()); }

// ---- What it connects to ----

HRESULT CQEConnection::get_DatabaseDLL(BSTR* name) {
  return answer(name, [&] { return source_->driverName(); });
}

// Any state but closed refuses, a pending logon included, since the source is then already working
// with its driver.
HRESULT CQEConnection::put_DatabaseDLL(BSTR name) {
  if (state_ != QEConnectionClosed) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] { source_->setDriver(view(name)); });
}

// An empty text stands for a type that isn't known yet, so the source is asked again at each call
// until it has one.
HRESULT CQEConnection::get_DatabaseType(BSTR* type) {
  if (!type) return report(E_POINTER);
  // A source that can't tell leaves the text empty; why is the session's latest error.
  if (databaseType_.empty()) method([&] { databaseType_ = source_->databaseType(); });
  return getter(type, databaseType_);
}

// Does nothing once a name is known; fetchNames is what replaces it.
void CQEConnection::fetchServerName() {
  if (serverName_.empty()) serverName_ = source_->serverNameBeforeLogon();
}

HRESULT CQEConnection::get_ServerName(BSTR* name) {
  return answer(name, [&] {
    fetchServerName();
    return serverName_;
  });
}

// Made at the first use, and put in order at each call. Hosts get the collection from
// get_LogonProperties without the sorting after the first time.
CQEProperties& CQEConnection::logonProperties() {
  if (!logonProperties_) logonProperties_ = make<CQEProperties>(sessionLink());
  logonProperties_->sortAsGiven();
  return *logonProperties_;
}

// One of this engine's connections gives its collection directly, and so sorted; another is asked
// through the interface, and a failure there throws.
ComPtr<IQEProperties> logonPropertiesOf(IQEConnection& connection) {
  if (auto* const own = engineObjectPointer<CQEConnection>(&connection))
    return ComPtr<IQEProperties>(&own->logonProperties());
  ComPtr<IQEProperties> properties;
  ThrowIfFailed(connection.get_LogonProperties(properties.put()));
  return properties;
}

// Not sorted again, since the host may be in the middle of changing one after the other.
HRESULT CQEConnection::get_LogonProperties(IQEProperties** properties) {
  return answer(properties, [&] { return logonProperties_ ? logonProperties_.get() : &logonProperties(); });
}

HRESULT CQEConnection::get_ConnectionString(BSTR* text) {
  if (!text) return report(E_POINTER);
  return method([&] { return logonProperties().ToString(text); });
}

HRESULT CQEConnection::put_ConnectionString(BSTR text) {
  if (state_ != QEConnectionClosed) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] {
    // The name is fetched after the text has been taken in, so that the source can go by the new
    // logon values. The result of the parsing is what the caller gets, whatever the name turns out
    // to be.
    const HRESULT result = logonProperties().FromString(text);
    fetchServerName();
    return result;
  });
}

HRESULT CQEConnection::put_CurrentDirectory(BSTR directory) {
  return method([&] { currentDirectory_ = view(directory); });
}

HRESULT CQEConnection::get_BinaryLogonData(VARIANT* data) {
  return answer(data, [&] { return BytesToVariant(binaryLogonData_); });
}

HRESULT CQEConnection::put_BinaryLogonData(VARIANT data) {
  return method([&] { binaryLogonData_ = VariantToBytes(data); });
}

HRESULT CQEConnection::get_NativeConnectionPtr(IUnknown** object) {
  if (!object) return report(E_POINTER);
  return method([&] {
    if (const auto native = source_->nativeConnection()) native.copyTo(object);
  });
}

HRESULT CQEConnection::get_Hidden(VARIANT_BOOL* isHidden) { return getter(isHidden, isHidden_); }

HRESULT CQEConnection::put_Hidden(VARIANT_BOOL isHidden) {
  // Only VARIANT_TRUE, which is -1, hides the connection; a 1 counts as false.
  isHidden_ = isHidden == VARIANT_TRUE;
  // Showing the connection again doesn't undo this: it stays out of matching.
  if (isHidden_) isMatchable_ = false;
  return S_OK;
}

HRESULT CQEConnection::MatchesConnection(IQEConnection* other, QEMatchConnectionOptionEnum options,
                                         VARIANT_BOOL* matches) {
  if (!matches) return report(E_POINTER);
  *matches = VARIANT_FALSE;
  // Comes before the check of the other connection, so one that can't be matched answers no even
  // to a null.
  if (!isMatchable_) return S_OK;
  if (!other) return report(E_POINTER);
  return answer(matches, [&] { return source_->matches(*other, options); });
}

HRESULT CQEConnection::get_ChildConnections(IQEConnections** connections) {
  return answer(connections, [&] { return source_->childConnections(true); });
}

HRESULT CQEConnection::get_ChildConnectionsNoLoad(IQEConnections** connections) {
  return answer(connections, [&] { return source_->childConnections(false); });
}

HRESULT CQEConnection::get_ConnectionsUsed(IQEQueryInfo* query, IQEConnections** connections) {
  return answer(connections, [&] { return source_->connectionsUsed(query); });
}

// ---- Logon ----

HRESULT CQEConnection::Open(QEOpenConnectionOptionEnum options) {
  // A fully open connection satisfies any request, and one that is open for design only satisfies
  // a request with the design-only bit; both get S_FALSE. A request without that bit goes to the
  // source, which has to open the rest.
  const bool isEnough =
      state_ == QEConnectionOpen || (state_ == QEConnectionOpenDesignOnly && (options & QEOpenConnection_DesignOnly));
  return isEnough ? S_FALSE : method([&] { source_->open(options); });
}

HRESULT CQEConnection::OpenUsedChildren(IQEConnections* used, QEOpenConnectionOptionEnum options) {
  return method([&] { source_->openUsed(used, options); });
}

HRESULT CQEConnection::get_State(QEConnectionStateEnum* state) {
  if (!state) return report(E_POINTER);
  // Asking for the state is what moves a pending logon on, so a host that polls also drives it.
  // The state is read afterwards, and is given even when the logon has just failed.
  const HRESULT result = state_ == QEConnectionOpening ? method([&] { source_->continueLogon(); }) : S_OK;
  *state = state_;
  return result;
}

// The new state is in place before anybody is told, so the tables and the session see it when they
// look. A change that leaves isOpen() as it was, such as from closed to opening if neither counts
// as open, is only noted.
void CQEConnection::setState(QEConnectionStateEnum state) {
  const bool wasOpen = isOpen();
  state_ = state;
  if (isOpen() == wasOpen) return;
  if (tables_) tables_->forgetPlainNames();
  owner().connectionChanged(*this);
}

// Goes through get_State so that a pending logon can get on first; its error is dropped, as only
// the resulting state counts here.
bool CQEConnection::isOpenNow() {
  QEConnectionStateEnum state = QEConnectionClosed;
  get_State(&state);
  return isOpen();
}

// A fully open connection is closed like any other. A pending logon, or a connection open for
// design only, goes to the source's cancelLogon.
HRESULT CQEConnection::Cancel() {
  if (state_ == QEConnectionClosed) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  return state_ == QEConnectionOpen ? Close() : method([&] { return source_->cancelLogon(); });
}

void CQEConnection::refuseWithinCalls() const { RunningCall::refuseWithin(this, dbDll().get()); }

// Closing a closed connection succeeds and fires nothing. A failed logoff doesn't keep the
// connection open: the failure is returned and passed to the Disconnected event, but the state is
// closed by then.
HRESULT CQEConnection::Close() {
  if (state_ == QEConnectionClosed) return S_OK;
  return method([&] {
    // Checked before anything changes, so a refusal leaves the connection as it was.
    refuseWithinCalls();
    // A driver that can't cancel a logon gets it logged off.
    if (state_ == QEConnectionOpening) Cancel();
    // Cancelling may already have closed it. When a sink of WillDisconnect calls Close, isClosing_
    // ends that inner call here, and the outer one does the work once.
    if (state_ == QEConnectionClosed || isClosing_) return S_OK;

    isClosing_ = true;  // sinks may close it, too
    fire(&_IQEConnectionEvents::WillDisconnect, this);
    isClosing_ = false;
    // Set before the logoff, so whoever is told of the change already sees a closed connection.
    setState(QEConnectionClosed);
    // The kept rowsets are let go while the driver is still logged on, since they come from this
    // logon.
    unread_.clear();
    const HRESULT result = source_->logOff();
    fire(&_IQEConnectionEvents::Disconnected, this, FAILED(result) ? QEEventStatus_Error : QEEventStatus_Ok);
    return result;
  });
}

// One rowset is kept for each command text; another one with the same text takes the place of the
// first.
void CQEConnection::keepUnread(const std::u16string& commandText, RowsetHandle rowset) {
  unread_[commandText] = std::move(rowset);
}

// Takes the rowset out of the store, so it is handed out once and a second request for the same
// text gets an empty handle.
RowsetHandle CQEConnection::takeUnread(const std::u16string& commandText) {
  const auto kept = unread_.extract(commandText);
  return kept ? std::move(kept.mapped()) : RowsetHandle();
}

void CQEConnection::fireWillConnect() {
  VARIANT_BOOL useDefault = VARIANT_TRUE;  // no sink's answer is looked at
  fire(&_IQEConnectionEvents::WillConnect, this, &useDefault);
}

void CQEConnection::fireConnectComplete(QEEventStatusEnum status) {
  fire(&_IQEConnectionEvents::ConnectComplete, this, status);
}

// The logon values are taken over each time, but the binary data only when there is some: an empty
// answer leaves the former bytes. The bytes are copied, so the driver's buffer needn't outlive the
// call.
void CQEConnection::takeLogonInfo(const DbLogonInfo& info) {
  logonProperties().assignFromDbPropertyCollection(*info.logonProperties);
  if (info.binaryData && info.binaryDataLength > 0)
    binaryLogonData_.assign(info.binaryData, info.binaryData + info.binaryDataLength);
}

// Goes by what is in the collection now, so it has to run again after properties were added.
// Secrets are hidden in each of the engine's own properties, and those with the name of a password
// get the password attribute as well; objects of other classes are passed over.
void CQEConnection::markPasswords() {
  for (const auto& item : itemsOf<IQEProperty>(&logonProperties())) {
    const auto property = engineObject<CQEProperty>(item.get());
    if (!property) continue;
    property->hideSecrets();
    if (isPasswordName(ask(item.get(), &IQEProperty::get_Name))) property->addAttributes(QEPropAttribute_Password);
  }
}

HRESULT CQEConnection::CheckDataSourceAvailability(QEDataSourceAvailabilityEnum* dll,
                                                   QEDataSourceAvailabilityEnum* server) {
  if (!dll || !server) return report(E_INVALIDARG);
  return method([&] { source_->checkAvailability(*dll, *server); });
}

HRESULT CQEConnection::get_LogonUIProperties(IQEProperties** properties) {
  return answer(properties, [&] { return source_->logonUiProperties(); });
}

HRESULT CQEConnection::HandleDbLogonUIRequest(VARIANT request, BSTR context, IQEProperties* properties,
                                              IQEProperties** answer) {
  if (!properties) return report(E_POINTER);
  // The parameter has the same name as the member function and hides it, hence the explicit this.
  return this->answer(
      answer, [&] { return source_->handleLogonUiRequest(request, std::u16string(view(context)), *properties); });
}

// ---- What it can do ----

HRESULT CQEConnection::get_Properties(IQEProperties** properties) {
  return answer(properties, [&] {
    // Properties that are there are updated in the same collection and not replaced. The flag
    // below is cleared before the attempt, so a source that fails is asked once and not at each
    // call.
    if (properties_) source_->updateCapabilities(*properties_);
    else properties_ = fetchProperties();
    // A connection that names no driver has what was saved; why is the session's latest error.
    if (std::exchange(lacksProperties_, false)) method([&] { source_->addCapabilities(*properties_); });
    return properties_;
  });
}

HRESULT CQEConnection::get_PropertiesForQuery(IQEQueryInfo* query, IQEProperties** properties) {
  if (!query || !properties) return report(E_POINTER);
  return method([&] {
    // A source may have properties that depend on the query; without them, the connection's own
    // are the answer.
    const auto own = source_->propertiesFor(*query);
    return own ? assignOut(properties, own) : get_Properties(properties);
  });
}

// Leaves properties_ alone, so its callers decide when the new collection takes the place of the
// old one.
ComPtr<CQEProperties> CQEConnection::fetchProperties() {
  auto properties = make<CQEProperties>(sessionLink());
  source_->addCapabilities(*properties);
  return properties;
}

// The next request for the type or the properties asks the source again; the server's name is
// kept.
void CQEConnection::forgetCapabilities() {
  databaseType_.clear();
  properties_.reset();
  lacksProperties_ = false;
}

// Fetches the properties anew and tells which kinds of change there were, going by names alone: a
// property whose value changed doesn't count.
std::int32_t CQEConnection::rebuildProperties() {
  // The member is empty during the fetch. If that throws, the next get_Properties starts from
  // nothing.
  const ComPtr<CQEProperties> old = std::exchange(properties_, nullptr);
  properties_ = fetchProperties();
  lacksProperties_ = false;
  if (!old) return QEChange_Added;

  const auto nameOf = [](IQEProperty* property) { return ask(property, &IQEProperty::get_Name); };
  for (std::size_t i = 0; i < old->size(); ++i) {
    std::int32_t attributes = 0;
    old->item(i)->get_Attributes(&attributes);
    // Properties without the system attribute that the source doesn't give, such as ones a host
    // added, are carried over to the new collection.
    if (!(attributes & QEPropAttribute_SystemProperty) && !properties_->findProperty(nameOf(old->item(i))))
      properties_->addObject(old->item(i));
  }
  std::size_t added = 0;
  for (std::size_t i = 0; i < properties_->size(); ++i)
    if (!old->findProperty(nameOf(properties_->item(i)))) ++added;
  // Without removals, the new size is the old one plus the added. From 10 properties to 9 with 1
  // new name, 10 + 1 is more than 9, so some were removed, and the result has both bits.
  return (added > 0 ? QEChange_Added : QEChange_None) |
         (old->size() + added > properties_->size() ? QEChange_Removed : QEChange_None);
}

HRESULT CQEConnection::SetProperties(IQTVConnectionInfo* info) {
  if (!info) return report(E_POINTER);
  // Properties that are there already, from a driver or an earlier description, aren't overwritten
  // by saved ones.
  if (properties_) return S_OK;
  return method([&] {
    // Set before the description is read, so one without saved properties leaves an empty
    // collection and not a null.
    properties_ = make<CQEProperties>(sessionLink());
    ComPtr<IQTVPropertyBag> attributes;
    ComPtr<IUnknown> saved;
    ThrowIfFailed(info->get_Attributes(attributes.put()));
    if (!attributes) return;
    ThrowIfFailed(attributes->get_Bag(Bstr(u"QE_QEProperties").get(), saved.put()));
    if (const auto bag = query<IQTVPropertyBag>(saved)) addSavedCapabilities(*properties_, *bag);
  });
}

void CQEConnection::fetchNames() {
  // What the source can't say now stays as it was; why is the session's latest error.
  method([&] { databaseType_ = source_->databaseType(); });
  // A call of its own, so that a failure with the type doesn't keep the name from being fetched.
  method([&] { serverName_ = source_->serverName(); });
}

// Takes over what the source says now, like Resync, but without a check of the state or a report
// of the changes.
void CQEConnection::followSource() {
  rebuildProperties();
  fetchNames();
}

HRESULT CQEConnection::Resync(QEChangeTypeEnum* connectionChanges, QEChangeTypeEnum* propertyChanges) {
  if (!connectionChanges || !propertyChanges) return report(E_POINTER);
  *connectionChanges = *propertyChanges = QEChange_None;
  if (!isOpen()) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  return method([&] {
    // Compared with what was kept, not with what the server said before: a type that nobody had
    // asked for is empty here, so its first fetch counts as a modification.
    const std::u16string formerType = databaseType_;
    const std::u16string formerName = serverName_;
    fetchNames();
    if (databaseType_ != formerType || serverName_ != formerName) *connectionChanges = QEChange_Modified;
    *propertyChanges = static_cast<QEChangeTypeEnum>(rebuildProperties());
    source_->updateLogonInfo();
    // Reached only when the steps before it didn't throw; after a failure the connection keeps its
    // former mark.
    isOffline_ = false;
  });
}

}  // namespace tv
