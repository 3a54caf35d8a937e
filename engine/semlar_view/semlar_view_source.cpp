/*
 * Lets an engine connection stand for a repository view, with the view's elements as its tables.
 * Most of the work passes through openView, which returns at once while the view is loaded and the
 * logon is the same. Otherwise findView drops what belonged to the former logon and finds the view
 * again, its elements and parameters are read into locals, and these replace the members at the
 * end. The data connections beneath the view are built and opened later, by openUsed. The view's
 * id and time stamp are kept among the connection's logon properties, where matches compares them
 * to decide whether two connections can share a view.
 */
#include "semlar_view/semlar_view_source.h"

#include <algorithm>

#include "semlar_view/field_definitions.h"
#include "session/cqe_session.h"
#include "session/tables/aliases.h"
#include "session/tables/cqe_table.h"
#include "session/tables/cqe_tables.h"

namespace tv {

namespace {

// Logon properties are addressed by these message numbers; loadMessage turns a number into the
// property's name when one is looked up on another connection or created.
constexpr std::uint32_t securityRestriction = 282;
constexpr std::uint32_t infoIdName = 284;
constexpr std::uint32_t viewDescription = 285;
constexpr std::uint32_t viewTimeStamp = 286;

constexpr HRESULT noMetaDataSession = failureCode(0x80047003);  // the repository's own code

// Works on a connection of any kind, since it goes through the public interface. A missing
// property gives nullopt, but one whose value can't be read throws.
std::optional<Variant> logonPropertyOf(IQEConnection* connection, std::uint32_t nameId) {
  const auto properties = ask(connection, &IQEConnection::get_LogonProperties);
  const auto property = findItem<IQEProperty>(properties.get(), Variant(loadMessage(nameId)));
  if (!property) return std::nullopt;
  Variant value;
  ThrowIfFailed(property->get_Value(&value));
  return value;
}

// Null unless there is one: it doesn't log on.
ComPtr<IUnknown> logonOf(const ComPtr<IQTVEnterpriseSessionManager>& manager) {
  const bool isLoggedOn = ask(manager.get(), &IQTVEnterpriseSessionManager::get_State) != VARIANT_FALSE;
  return isLoggedOn ? ask(manager.get(), &IQTVEnterpriseSessionManager::get_EnterpriseSession) : nullptr;
}

}  // namespace

// dataConnections_ is given this object while it is still being built, so its constructor can't
// rely on a finished view.
SemlarViewSource::SemlarViewSource(CQEConnection& connection, ComPtr<IMetaDataService> service)
    : connection_(connection), metaDataService_(std::move(service)), dataConnections_(*this) {}

// Null for a connection that isn't the engine's own or whose source is of another kind, so callers
// must test the result.
SemlarViewSource* SemlarViewSource::of(IQEConnection* connection) {
  auto* const own = engineObjectPointer<CQEConnection>(connection);
  return own ? dynamic_cast<SemlarViewSource*>(&own->source()) : nullptr;
}

CQESession& SemlarViewSource::session() const { return connection_.owner(); }
RepositoryCalls SemlarViewSource::calls() const { return RepositoryCalls(connection_.session()); }
// A RepositoryScope can't be copied or moved; the braces build it directly in the caller's
// variable.
RepositoryScope SemlarViewSource::scope() const { return {connection_, metaDataService_, session().getLanguageCode()}; }

// ---- The way to the view ----

void SemlarViewSource::putLogonProperty(std::uint32_t nameId, QEValueTypeEnum type, Variant value) {
  CQEProperties& properties = connection_.logonProperties();
  if (const auto known = properties.findPropertyById(nameId)) return ThrowIfFailed(known->put_Value(value));
  const auto property = make<CQEProperty>(SessionLink::weak(&session()), loadMessage(nameId), type);
  // The value is put before the property is added, so a refused value leaves no empty property in
  // the list.
  ThrowIfFailed(property->put_Value(value));
  ThrowIfFailed(properties.Add(property.get()));
}

void SemlarViewSource::setInfoId(std::u16string_view id) { putLogonProperty(infoIdName, QEStringValue, Variant(id)); }

// An empty id stands for a view from which the report was disconnected; several methods test for
// that.
std::u16string SemlarViewSource::infoId() { return connection_.logonProperties().getStringValueById(infoIdName); }

// Never returns null: a missing id, manager or session ends in an exception.
ComPtr<IMetaDataSession> SemlarViewSource::getMetaDataSession() {
  if (infoId().empty()) throw QEException(connection_.report(QE_E_NO_REPOSITORY_OBJECT));
  SetErrorInfo(0, nullptr);  // only what the logon leaves is worth telling
  ComPtr<IUnknown> session;
  const auto manager = this->session().enterpriseSessionManager();
  // Anything but S_OK counts as no session, even a success code such as S_FALSE.
  if (manager && manager->get_MetaDataSession(session.put()) != S_OK) session.reset();
  auto metaDataSession = query<IMetaDataSession>(session);
  if (!metaDataSession) calls().check(noMetaDataSession);
  return metaDataSession;
}

// Keeps the metadata for as long as the repository session stays the same. A new session leads to
// a new request, although the view is the same.
ComPtr<IViewMetaData> SemlarViewSource::getViewMetaData() {
  auto session = getMetaDataSession();  // fails for a user who has logged off meanwhile
  if (!view_) throw QEException(connection_.report(E_POINTER));
  if (!viewMetaData_ || session != metaDataSession_) {
    ComPtr<IViewMetaData> metaData;
    calls().check(session->GetViewMetaData(view_.get(), metaData.put()));
    if (!metaData) throw QEException(connection_.report(E_POINTER));
    // Both members change only after the request has succeeded, so the metadata is never paired
    // with a session that it didn't come from.
    viewMetaData_ = std::move(metaData);
    metaDataSession_ = std::move(session);
  }
  return viewMetaData_;
}

ComPtr<ITableModelMetaData> SemlarViewSource::getTableModelMetaData(IUnknown* viewOrTableModel) {
  ComPtr<ITableModelMetaData> metaData;
  calls().check(getMetaDataSession()->GetTableModelMetaData(viewOrTableModel, metaData.put()));
  if (!metaData) throw QEException(connection_.report(E_POINTER));
  return metaData;
}

// The table model is taken from the view's first element. A view that isn't found yet or has no
// elements gives null, which isn't remembered, so the next call asks again.
ComPtr<IViewTableModel> SemlarViewSource::getTableModel() {
  if (tableModel_ || !view_) return tableModel_;
  const RepositoryCalls calls = this->calls();
  const auto elements = calls.get(view_, &IRepositoryView::get_Elements);
  if (!elements || calls.get(elements, &IRepositoryCollection<IViewElement>::get_Count) <= 0) return nullptr;
  ComPtr<IViewElement> first;
  calls.check(elements->get_Item(0, first.put()));
  return tableModel_ = calls.get(first, &IViewElement::get_TableModel);
}

// Compares session objects, not user names: another session object counts as a new logon, whoever
// it belongs to.
bool SemlarViewSource::isLogonCurrent() const {
  return isSameObject(viewLogon_.get(), logonOf(session().enterpriseSessionManager()).get());
}

void SemlarViewSource::findView(const RepositoryCalls& calls) {
  const auto manager = session().enterpriseSessionManager();
  // Asked for even when the known view is kept, so that a user without a repository session gets
  // an exception instead of the view. It also runs before the resets below, so a failure leaves
  // the former state whole.
  const auto metaDataSession = getMetaDataSession();
  ComPtr<IUnknown> logon = logonOf(manager);
  if (view_ && isSameObject(viewLogon_.get(), logon.get())) return;
  // What one user may see of a view isn't for the next.
  view_.reset();
  viewMetaData_.reset();
  tableModel_.reset();
  isLoaded_ = false;
  dataConnections_.logonChanged();
  // Set before the view is loaded. If the loading fails, view_ is still null, so the next call
  // doesn't return early although the logon matches.
  viewLogon_ = std::move(logon);

  // Another connection of the session may already hold the view for the same logon; then its
  // object is shared and nothing is loaded. Where there is no match, or its view is null, the
  // repository is asked.
  const auto match = session().findMatch(&connection_, QEMatchConnection_MatchAuthentication);
  if (const SemlarViewSource* const other = of(match.get())) view_ = other->view_;
  if (view_) return;
  ComPtr<IUnknown> object;
  calls.check(metaDataSession->LoadObject(1, Bstr(infoId()).get(), 0, object.put()));
  view_ = query<IRepositoryView>(object);
  // Also reached when the id leads to an object that isn't a view.
  if (!view_) throw QEException(connection_.report(E_POINTER));
}

// ---- Loading it ----

void SemlarViewSource::openView(bool isRestored) {
  // Both tests are needed: a view that was loaded for one logon must be found and read again for
  // the next.
  if (isLoaded_ && isLogonCurrent()) return;
  // Stands before the scope, because the scope itself holds a RunningCall for this connection.
  connection_.refuseWithinCalls();
  const RepositoryScope scope = this->scope();
  const RepositoryCalls calls = this->calls();
  findView(calls);
  // False means that a restored view has the same time stamp as when it was saved. Nothing is read
  // then and isLoaded_ stays false, so the next openView without isRestored reads the elements and
  // parameters.
  if (describeView(calls, isRestored)) {
    std::vector<ComPtr<CQETable>> tables;
    // The reads go into locals because each of them may throw; until they are through, the former
    // elements, parameters and name stay in place.
    auto elements = readElements(calls, tables);
    auto parameters = readParameters(calls);
    auto name = calls.get(query<IRepositoryObject>(view_), &IRepositoryObject::get_DisplayName);

    if (!parameterInputs_.empty()) passParameterValues(calls);

    // A view is loaded as a whole or not at all. Hosts keep their tables when the next user sees the same.
    if (elements != elements_) showElements(std::move(elements), tables);
    viewParameters_ = std::move(parameters);
    viewName_ = std::move(name);
    isLoaded_ = true;
    connection_.fetchNames();
  }
  // A connection that was open falls back to design only when its view is found anew, since its
  // data connections are opened separately. The early return above leaves the state alone.
  connection_.setState(QEConnectionOpenDesignOnly);
}

void SemlarViewSource::showElements(std::vector<Element> elements, const std::vector<ComPtr<CQETable>>& tables) {
  if (!elements_.empty()) connection_.tables().Refresh();
  for (const auto& table : tables) connection_.tables().addObject(table.get());
  connection_.tables().setComplete();
  elements_ = std::move(elements);
  // The indexes hold positions in elements_, so they have to be rebuilt whenever that list is
  // replaced.
  elementsByKey_.clear();
  elementsByName_.clear();
  for (std::size_t i = 0; i < elements_.size(); ++i) {
    elementsByKey_.try_emplace(elements_[i].key, i);
    // Of two elements with one name, the name leads to the first; the second is still found by its
    // key.
    elementsByName_.try_emplace(elements_[i].name, i);
  }
}

// Tells whether the elements and parameters have to be read, and updates the logon properties if
// so.
bool SemlarViewSource::describeView(const RepositoryCalls& calls, bool isRestored) {
  const Variant timeStamp = Variant::fromDate(calls.get(view_, &IRepositoryView::get_TimeStamp));
  const auto known = logonPropertyOf(&connection_, viewTimeStamp);
  // Only a restored view may skip the reading, and only when the stamps are equal. A connection
  // without a stamp is always read.
  if (known && isRestored && CompareVariants(timeStamp, *known, QEDatetimeValue, true) == VARCMP_EQ) return false;
  // Suppose the connection has Monday's stamp and the repository has Tuesday's. When the view is
  // restored, Tuesday's is written; on an ordinary open Monday's stays. Both ways the view is
  // read.
  if (!known || isRestored) putLogonProperty(viewTimeStamp, QEDatetimeValue, timeStamp);
  putLogonProperty(viewDescription, QEStringValue, Variant(calls.get(view_, &IRepositoryView::get_Description)));
  putLogonProperty(securityRestriction, QEInt32sValue,
                   Variant(calls.get(view_, &IRepositoryView::get_RestrictSecurityType)));
  return true;
}

// Fills tables in step with the returned elements, so the same index belongs together in both. The
// tables aren't on the connection yet; showElements puts them there.
auto SemlarViewSource::readElements(const RepositoryCalls& calls, std::vector<ComPtr<CQETable>>& tables) const
    -> std::vector<Element> {
  std::vector<Element> elements;
  for (const auto& item : calls.items(calls.get(view_, &IRepositoryView::get_Elements))) {
    const auto object = query<IRepositoryObject>(item);
    if (!object) throw QEException(QE_E_SV_LOAD_FAILED, message::semlarViewNotLoaded);
    Element element{.key = calls.get(object, &IRepositoryObject::get_Key),
                    .name = ask(item.get(), &IViewElement::get_Name),
                    .description = ask(item.get(), &IViewElement::get_Description)};
    // The element's key becomes the table's id, by which describeFields finds the element again.
    tables.push_back(make<CQETable>(connection_, TableDescription{.id = element.key,
                                                                  .name = element.name,
                                                                  .description = element.description,
                                                                  .qualifiedName = element.name,
                                                                  .type = QETableType_BaseTable,
                                                                  .alias = MakeValidTableAlias(element.name),
                                                                  .isLinkable = true}));
    MetaDataFields fields(calls, tables.back());
    // isNew is false for a repeated definition and also for an unreadable one, so neither gets
    // into the list and neither fails the load.
    for (const auto& field : calls.items(calls.get(item, &IViewElement::get_Fields)))
      if (const auto added = fields.add(field); added.isNew) element.fields.push_back(added.field->description());
    elements.push_back(std::move(element));
  }
  return elements;
}

// Needs the view that findView sets, as getViewMetaData throws without it. Items that aren't
// parameter definitions are skipped, but a parameter that can't be described fails the whole load.
std::vector<ParameterDescription> SemlarViewSource::readParameters(const RepositoryCalls& calls) {
  ComPtr<IRepositoryCollection<>> fields;
  calls.check(getViewMetaData()->GetParameterFields(currentRepositoryUser, 1, nullptr, fields.put()));
  std::vector<ParameterDescription> parameters;
  for (const auto& field : calls.items(fields))
    if (const auto definition = query<IParameterFieldDefinition>(field))
      parameters.push_back(describe(definition, connection_.session()));
  return parameters;
}

// ---- What hosts see of it ----

std::u16string SemlarViewSource::serverName() {
  // Doesn't open the view. The message for a disconnected view is returned but not stored, so a
  // name that becomes known later still takes its place.
  if (viewName_.empty()) viewName_ = ask(query<IRepositoryObject>(view_).get(), &IRepositoryObject::get_DisplayName);
  return viewName_.empty() ? loadMessage(message::disconnectedSemlarView) : viewName_;
}

// The alias is left unset; completeAliases makes one for records that have none.
Owned<DbTableInfo> SemlarViewSource::recordOf(const Element& element) {
  Owned<DbTableInfo> record;
  setText(record->name, element.name);
  setText(record->description, element.description);
  setText(record->qualifiedName, element.name);
  record->tableType = QETableType_BaseTable;
  record->isLinkable = 1;
  return record;
}

std::vector<Owned<DbTableInfo>> SemlarViewSource::fetchTableList() {
  openView();
  std::vector<Owned<DbTableInfo>> records;
  for (const Element& element : elements_) records.push_back(recordOf(element));
  return records;
}

// The index is passed by reference and searched after openView, which may refill that same map.
// The returned element lies in elements_ and is valid until the elements are next replaced.
auto SemlarViewSource::elementFor(const std::unordered_map<std::u16string, std::size_t>& index,
                                  const std::u16string& text) -> const Element& {
  openView();
  const auto found = index.find(text);
  if (found == index.end()) throw QEException(DISP_E_BADINDEX);
  return elements_[found->second];
}

Owned<DbTableInfo> SemlarViewSource::fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions&) {
  return recordOf(elementFor(elementsByName_, name));
}

Owned<DbTableInfo> SemlarViewSource::fetchTableInfoById(const std::u16string& id) {
  return recordOf(elementFor(elementsByKey_, id));
}

std::optional<std::vector<FieldDescription>> SemlarViewSource::describeFields(const TableDescription& table) {
  // Answered before the view is opened, because the hidden table isn't among the elements and a
  // lookup would fail.
  if (table.name == hiddenTableName) return hiddenFields_;
  openView();
  // Tested after openView, which fills the index. A table whose id is unknown is looked up by its
  // name instead; if that is unknown too, elementFor throws DISP_E_BADINDEX.
  const bool isKnownByKey = elementsByKey_.contains(table.id);
  return elementFor(isKnownByKey ? elementsByKey_ : elementsByName_, isKnownByKey ? table.id : table.name).fields;
}

void SemlarViewSource::completeAliases(std::span<Owned<DbTableInfo>> tables) {
  // Records that come with an alias keep it.
  for (Owned<DbTableInfo>& table : tables)
    if (textOf(table->alias).empty()) makeValidAlias(*this, *table, std::u16string(textOf(table->name)));
}

std::vector<Owned<DbForeignKeyInfo>> SemlarViewSource::fetchForeignKeys(const DbTableInfo*, const DbTableInfo*) {
  throw QEException(E_NOTIMPL, message::notForThisConnection);
}

void SemlarViewSource::parseExpression(DbFieldInfo&, std::vector<Owned<DbTableInfo>>) {
  throw QEException(E_NOTIMPL, message::expressionsNotSupported);
}

// The table isn't added to the connection's tables here. It must bear hiddenTableName, by which
// MetaDataFields and describeFields recognise it.
ComPtr<CQETable> SemlarViewSource::makeHiddenTable() {
  const std::u16string name(hiddenTableName);
  return make<CQETable>(
      connection_,
      TableDescription{
          .name = name, .qualifiedName = name, .type = QETableType_BaseTable, .alias = name, .isLinkable = true});
}

// ---- Opening the data connections ----

void SemlarViewSource::open(QEOpenConnectionOptionEnum options) { openUsed(dataConnections_.all().get(), options); }

// Opens the view and then the data connections in the given list, stopping at the first failure.
// Those opened before it stay open, but the view's own state doesn't become open.
void SemlarViewSource::openUsed(IQEConnections* used, QEOpenConnectionOptionEnum options) {
  if (!used) throw QEException(connection_.report(E_POINTER));
  try {
    openView();
  } catch (const QEException&) {
    // A disconnected report gets a message of its own; other failures to load the view come out as
    // QE_E_BUSY.
    if (infoId().empty()) throw QEException(QE_E_VIEW_DISCONNECTED, message::disconnectedReport);
    throw QEException(connection_.report(QE_E_BUSY));
  }
  if ((options & QEOpenConnection_DesignOnly) && connection_.isOpen()) return;
  // Must come before the list is read: open passes the list of all data connections, which is the
  // very one that this call fills.
  dataConnections_.build();
  for (const auto& dataConnection : itemsOf<IQEConnection>(used)) {
    const HRESULT result = dataConnections_.open(*dataConnection);
    if (SUCCEEDED(result)) continue;
    // The host knows the child connections, and can act on what they say. Others are the view's own matter.
    const bool isChild =
        findItem<IQEConnection>(dataConnections_.children().get(), Variant(dataConnection.get())) != nullptr;
    // A child's result is thrown unchanged, while the failure of another connection is reported as
    // QE_E_OPEN_FAILED.
    if (isChild) throw QEException(result);
    calls().check(QE_E_OPEN_FAILED);
  }
  connection_.setState(QEConnectionOpen);
}

// Elements and parameters stay loaded, so opening again under the same logon needs only the data
// connections.
HRESULT SemlarViewSource::logOff() {
  connection_.setState(QEConnectionOpenDesignOnly);  // the view is still known
  for (const auto& dataConnection : itemsOf<IQEConnection>(dataConnections_.all().get())) dataConnection->Close();
  return S_OK;
}

// Without load the list is given as it stands, perhaps still empty. It remains the same object, so
// a caller that keeps it sees connections that are made later.
ComPtr<IQEConnections> SemlarViewSource::childConnections(bool load) {
  if (load) prepare();
  return dataConnections_.children();
}

std::uint32_t SemlarViewSource::childrenNumber() {
  prepare();
  return dataConnections_.buildNumber();
}

ComPtr<CQEProperties> SemlarViewSource::logonUiProperties() { throw QEException(connection_.report(E_FAIL)); }

ComPtr<CQEProperties> SemlarViewSource::handleLogonUiRequest(const VARIANT& request, const std::u16string& context,
                                                             IQEProperties& properties) {
  for (const auto& dataConnection : itemsOf<IQEConnection>(dataConnections_.all().get())) {
    // The request goes to the first data connection that isn't open. With the first of three open,
    // the second answers, and the third has its turn once the second is open too. Null means that
    // none is left to log on to.
    if (ask(dataConnection.get(), &IQEConnection::get_State, QEConnectionClosed) == QEConnectionOpen) continue;
    ComPtr<IQEProperties> answer;
    ThrowIfFailed(dataConnection->HandleDbLogonUIRequest(request, Bstr(context).get(), &properties, answer.put()));
    return engineObject<CQEProperties>(answer.get());
  }
  return nullptr;
}

// ---- Sharing a view ----

bool SemlarViewSource::matches(IQEConnection& other, QEMatchConnectionOptionEnum options) {
  QEConnectionStateEnum ownState = QEConnectionClosed;
  connection_.get_State(&ownState);
  const auto otherState = ask(&other, &IQEConnection::get_State, QEConnectionClosed);
  // This connection must be opened at least as far as the other: an open one isn't matched by one
  // that is design only, nor a design only one by one that is closed.
  if (otherState == QEConnectionOpen) {
    if (ownState != QEConnectionOpen) return false;
  } else {
    if (otherState == QEConnectionOpenDesignOnly && ownState == QEConnectionClosed) return false;
    // The getter that doesn't load is used, so that the comparison itself makes no connections.
    const auto otherChildren = ask(&other, &IQEConnection::get_ChildConnectionsNoLoad);
    if (ask(otherChildren.get(), &IQEConnections::get_Count) > 0 && dataConnections_.children()->size() == 0)
      return false;
  }

  const auto otherId = logonPropertyOf(&other, infoIdName);
  // An empty id matches nothing, not even another empty one: two disconnected reports don't share
  // a view.
  if (!otherId || VariantGetString(*otherId).empty() || VariantGetString(*otherId) != infoId()) return false;
  // What one user may see of a view isn't for the next.
  if ((options & QEMatchConnection_MatchAuthentication) && !isLogonCurrent()) return false;

  const auto otherTime = logonPropertyOf(&other, viewTimeStamp);
  const auto ownTime = logonPropertyOf(&connection_, viewTimeStamp);
  // A missing time stamp is an error and not a mismatch, so callers must be ready for an
  // exception.
  if (!otherTime || !ownTime) throw QEException(DISP_E_BADINDEX);
  const HRESULT order = CompareVariants(*ownTime, *otherTime, QEDatetimeValue, true);
  // The own stamp has to be equal or later: Tuesday's here serves a connection with Monday's, but
  // not the other way round.
  if (order != VARCMP_EQ && order != VARCMP_GT) return false;

  if (connection_.parameterChanges() != QEChange_None) return true;
  const auto ownParameters = ask(&connection_, &IQEConnection::get_ConnectionParameters);
  const auto otherParameters = itemsOf<IQEParameter>(ask(&other, &IQEConnection::get_ConnectionParameters).get());
  // The search below walks through the other's parameters only. Without equal counts, own
  // parameters A and B would pass for a connection that has just A.
  if (static_cast<std::size_t>(ask(ownParameters.get(), &IQEParameters::get_Count)) != otherParameters.size())
    return false;
  return std::ranges::all_of(otherParameters, [&](const auto& parameter) {
    const Variant name(ask(parameter.get(), &IQEParameter::get_Name));
    // Parameters are paired by name, so their order doesn't matter; a name that is missing here
    // ends the match.
    const auto own = findItem<IQEParameter>(ownParameters.get(), name);
    return own && describe(own.get()) == describe(parameter.get());
  });
}

}  // namespace tv
