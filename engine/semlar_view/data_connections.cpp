#include "semlar_view/data_connections.h"

#include <algorithm>

#include "core/report_objects.h"
#include "semlar_view/data_tables.h"
#include "semlar_view/semlar_view_source.h"
#include "session/connection_description.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

// Who logs on to a data connection.
enum PromptMode : std::int32_t { PromptMode_Host = 0, PromptMode_StoredPassword = 1 };

constexpr HRESULT noRightToUse = failureCode(0x80047012);  // the repository's own code

template <class Interface, class Object>
ComPtr<Interface> require(const ComPtr<Object>& object) {
  auto found = query<Interface>(object);
  if (!found) throw QEException(QE_E_SV_LOAD_FAILED, message::semlarViewNotLoaded);
  return found;
}

std::int32_t promptModeOf(const RepositoryCalls& calls, const ComPtr<IRepositoryDataConnection>& connection) {
  std::int32_t mode = PromptMode_Host;
  if (const auto properties = calls.get(connection, &IRepositoryDataConnection::get_Properties))
    calls.check(properties->GetInteger(Bstr(u"MetaDataConnectionPromptMode").get(), &mode));
  return mode;
}

// The description is the repository's, and so are its failures.
ComPtr<CQEConnection> toConnection(const RepositoryCalls& calls, CQESession& session,
                                   const ComPtr<IRepositoryDataConnection>& description, bool withPassword) {
  try {
    return ConnectionInfoToQEConnection(session, *description, withPassword);
  } catch (const QEException& exception) {
    calls.check(ReportQEException(session.session(), exception));
    throw;
  }
}

// The value of the last property of one of the names, which may be a password.
std::optional<Variant> logonValue(CQEConnection& connection, std::span<const std::u16string_view> names) {
  std::optional<Variant> value;
  for (const auto& property : itemsOf<IQEProperty>(&connection.logonProperties())) {
    const std::u16string name = ask(property.get(), &IQEProperty::get_Name);
    if (std::ranges::none_of(names, [&](std::u16string_view known) { return equalNoCase(known, name); })) continue;
    const auto own = engineObject<CQEProperty>(property.get());
    value = own ? own->value() : ask(property.get(), &IQEProperty::get_Value);
  }
  return value;
}

void copyLogonValue(CQEConnection& from, CQEConnection& to, std::span<const std::u16string_view> names,
                    std::u16string_view newName) {
  const auto value = logonValue(from, names);
  if (!value) return;
  CQEProperties& properties = to.logonProperties();
  for (const std::u16string_view name : names)
    if (const auto known = properties.findProperty(name)) return ThrowIfFailed(known->put_Value(*value));
  const auto property = make<CQEProperty>(SessionLink::weak(&to.owner()), std::u16string(newName), QEStringValue);
  ThrowIfFailed(property->put_Value(*value));
  ThrowIfFailed(properties.Add(property.get()));
}

void copyLogon(CQEConnection& from, CQEConnection& to) {
  constexpr std::u16string_view user[] = {u"UserId", u"User Id", u"UID", u"User", u"UserName"};
  constexpr std::u16string_view password[] = {u"Password"};
  copyLogonValue(from, to, user, u"UserID");
  copyLogonValue(from, to, password, password[0]);
  to.markPasswords();
}

}  // namespace

DataConnections::DataConnections(SemlarViewSource& source)
    : source_(source),
      all_(make<CQEConnections>(source.connection().sessionLink())),
      children_(make<CQEConnections>(source.connection().sessionLink())) {}

void DataConnections::build() {
  if (isUpToDate_) return;
  source_.connection().refuseWithinCalls();  // which may be using those that are there
  const RepositoryScope scope = source_.scope();
  const RepositoryCalls calls = source_.calls();
  const auto model = source_.getTableModel();
  if (!model) return;  // a view without elements
  withdrawRefusedValues(calls);
  const std::vector<Group> groups = groupTables(calls, model);
  const auto userId = groups.empty() ? std::nullopt : currentUser(calls);
  // What the host typed for one user isn't for the next.
  if (std::exchange(user_, userId) != userId) loggedOn_.clear();

  std::vector<Made> made;
  std::vector<ComPtr<CQETable>> tables;
  for (const Group& group : groups) {
    made.push_back(makeConnection(calls, group, userId));
    for (const auto& table : group.tables) tables.push_back(makeDataTable(calls, *made.back().connection, table));
  }

  all_->removeAllObjects();
  children_->removeAllObjects();
  byCuid_.clear();
  storedLogons_.clear();
  for (const Made& item : made) {
    all_->addObject(item.connection.get());
    byCuid_.emplace(item.cuid, item.connection.get());
    if (item.storedLogon) storedLogons_.emplace(item.connection.get(), item.storedLogon);
    if (!item.isChild) continue;
    children_->addObject(item.connection.get());
    loggedOn_[item.cuid] = item.connection;
  }
  tables_ = std::move(tables);
  byAlias_.clear();
  byFoldedAlias_.clear();
  for (const auto& table : tables_) {
    const std::u16string alias = ask(table.get(), &IQETable::get_Alias);
    byAlias_.try_emplace(alias, table.get());
    byFoldedAlias_.try_emplace(toLower(alias), table.get());
  }
  areDynamic_ = std::ranges::any_of(
      groups, [](const Group& group) { return query<IDynamicDataConnection>(group.dataConnection) != nullptr; });
  isUpToDate_ = true;
  ++buildNumber_;
}

auto DataConnections::groupTables(const RepositoryCalls& calls, const ComPtr<IViewTableModel>& model) const
    -> std::vector<Group> {
  std::vector<Group> groups;
  std::unordered_map<std::u16string, std::size_t> positions;
  for (const auto& table : calls.items(calls.get(model, &IViewTableModel::get_Tables))) {
    auto dataConnection = calls.get(table, &IRepositoryTable::get_DataConnection);
    const auto cuid = calls.get(require<IRepositoryObject>(dataConnection), &IRepositoryObject::get_CUID);
    const auto [position, isNew] = positions.try_emplace(cuid, groups.size());
    if (isNew) groups.push_back({cuid, std::move(dataConnection), {}});
    groups[position->second].tables.push_back(table);
  }
  return groups;
}

std::optional<std::int32_t> DataConnections::currentUser(const RepositoryCalls& calls) const {
  const auto manager = source_.session().enterpriseSessionManager();
  const auto session =
      query<IEnterpriseSession>(ask(manager.get(), &IQTVEnterpriseSessionManager::get_EnterpriseSession));
  if (!session) throw QEException(QE_E_INVALID_ENTERPRISE_SESSION, message::invalidEnterpriseSession);
  const auto user = calls.get(session, &IEnterpriseSession::get_User);
  return user ? std::optional(calls.get(user, &IEnterpriseUser::get_Id)) : std::nullopt;
}

auto DataConnections::makeConnection(const RepositoryCalls& calls, const Group& group,
                                     std::optional<std::int32_t> userId) -> Made {
  const auto dynamic = query<IDynamicDataConnection>(group.dataConnection);
  if (dynamic) chooseParameterValues(calls, dynamic);

  // Whatever isn't a clear yes is a no.
  VARIANT_BOOL isGranted = VARIANT_FALSE;
  const auto rights = require<IRepositoryRights>(group.dataConnection);
  const bool mayOpen = userId && SUCCEEDED(rights->HasRight(repositoryRightToOpen, *userId, &isGranted)) && isGranted;

  const std::int32_t promptMode = promptModeOf(calls, group.dataConnection);
  const bool withPassword = mayOpen && promptMode == PromptMode_StoredPassword;
  auto connection = toConnection(calls, source_.session(), group.dataConnection, withPassword);
  connection->put_Hidden(VARIANT_TRUE);
  if (!mayOpen) connection->forbidOpening();

  const bool isChild = !dynamic && promptMode == PromptMode_Host;
  const auto former = isChild ? loggedOn_.find(group.cuid) : loggedOn_.end();
  if (former != loggedOn_.end()) copyLogon(*former->second, *connection);
  return {group.cuid, std::move(connection), isChild, withPassword ? group.dataConnection : nullptr};
}

HRESULT DataConnections::open(IQEConnection& connection) {
  QEConnectionStateEnum state = QEConnectionClosed;
  const HRESULT result = connection.get_State(&state);
  if (FAILED(result) || state == QEConnectionOpen) return result;
  if (const auto stored = storedLogons_.find(&connection); stored != storedLogons_.end()) {
    const RepositoryScope scope = source_.scope();
    takeStoredLogon(*engineObjectPointer<CQEConnection>(&connection), *stored->second, true);
  }
  return connection.Open(QEOpenConnection_Default);
}

void DataConnections::openAll() {
  for (const auto& connection : itemsOf<IQEConnection>(all_.get())) ThrowIfFailed(open(*connection));
}

// ---- Default values of parameters ----

// A default value that lets the user in becomes the current one of each parameter that has none.
void DataConnections::chooseParameterValues(const RepositoryCalls& calls,
                                            const ComPtr<IDynamicDataConnection>& connection) {
  const auto rights = require<IRepositoryRights>(connection);
  for (const auto& field : calls.items(calls.get(connection, &IDynamicDataConnection::get_ParameterFields))) {
    const auto parameter = query<IParameterFieldDefinition>(field);
    if (!parameter) continue;
    const auto current = calls.get(parameter, &IParameterFieldDefinition::get_CurrentValues);
    if (calls.get(current, &IParameterValueCollection::get_Count) > 0) continue;
    for (const auto& value : calls.items(calls.get(parameter, &IParameterFieldDefinition::get_DefaultValues))) {
      if (!value) continue;
      calls.check(current->Add(Variant(value.get())));
      Bstr text;
      const HRESULT access = rights->CheckAccess(text.put());
      if (access == S_OK) break;
      refusedValues_ = current;
      if (const HRESULT removed = current->RemoveAll(); FAILED(removed)) {
        // The repository may keep the view for longer than this connection lasts.
        parameter->put_CurrentValues(createReportObject<IParameterValueCollection>().get());
        calls.check(removed);
      }
      refusedValues_.reset();
      if (access != noRightToUse) calls.check(access);
    }
  }
}

void DataConnections::withdrawRefusedValues(const RepositoryCalls& calls) {
  for (const auto& connection : itemsOf<IQEConnection>(read(source_.session(), &IQESession::get_Connections).get())) {
    SemlarViewSource* const other = SemlarViewSource::of(connection.get());
    if (!other || !isSameObject(other->view().get(), source_.view().get())) continue;
    auto& refused = other->dataConnections().refusedValues_;
    if (refused) calls.check(refused->RemoveAll());
    refused.reset();
  }
}

}  // namespace tv
