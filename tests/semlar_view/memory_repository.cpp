/*
 * Answers from memory what a repository, its logon server and client, and its formula evaluator
 * are asked, so that views can be tested without them. A MemoryRepository registers classes under
 * their class ids; objects of these are made without arguments and find the repository through
 * current(). Tests fill it with connections, tables, formulas and views, which find() gets back by
 * id. Functions that go through called() are counted there, and a test can interrupt them or make
 * them fail.
 */
#include "semlar_view/memory_repository.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/errors.h"
#include "core/getters.h"

namespace tv {

namespace {

// Set when a repository is made and null again once it's destroyed, so a test has one at a time
// and current() may be called only while it lives.
MemoryRepository* currentRepository = nullptr;

constexpr HRESULT notFound = failureCode(0x80047018);

// `&*` turns smart and plain pointers alike into a plain one, so this takes a view's `elements` as
// well as its `tables`, and the pointer then converts to the interface asked for.
template <class To, class From>
std::vector<ComPtr<To>> as(const std::vector<From>& objects) {
  std::vector<ComPtr<To>> result;
  for (const auto& object : objects) result.emplace_back(&*object);
  return result;
}

bool contains(const std::vector<GUID>& ids, const GUID& id) { return std::ranges::find(ids, id) != ids.end(); }

// ---- What hosts and the engine make by class ids ----

class Session final : public ComObject<IEnterpriseSession, ITokenSource, IEnterpriseUser> {
 public:
  HRESULT GetTokenSource(ITokenSource** source) override { return assignOut(source, ComPtr<ITokenSource>(this)); }
  HRESULT GetToken(BSTR* token) override { return assignOut(token, std::u16string_view(u"token of the session")); }
  HRESULT get_User(IEnterpriseUser** user) override { return assignOut(user, ComPtr<IEnterpriseUser>(this)); }
  HRESULT get_Id(std::int32_t* id) override { return assignOut(id, MemoryRepository::current().userId); }
};

// Both ways of logging on end in logOn() and differ in the text they leave: "ada/secret@server by
// LDAP" for a user, "token t" for a token.
class Server final : public ComObject<IServerSessionManager> {
 public:
  HRESULT Logon(BSTR user, BSTR password, BSTR server, BSTR authentication, IUnknown** session) override {
    return logOn(std::u16string(view(user)) + u"/" + std::u16string(view(password)) + u"@" +
                     std::u16string(view(server)) + u" by " + std::u16string(view(authentication)),
                 session);
  }
  HRESULT LogonWithToken(BSTR token, IUnknown** session) override {
    return logOn(u"token " + std::u16string(view(token)), session);
  }

 private:
  static HRESULT logOn(std::u16string text, IUnknown** session) {
    auto& repository = MemoryRepository::current();
    // Written down before the result is looked at, so that refused logons are listed too.
    repository.logons.push_back(std::move(text));
    // Whatever isn't S_OK ends the logon without a session, S_FALSE included.
    if (repository.logonResult != S_OK) return repository.logonResult;
    return assignOut(session, ComPtr<IUnknown>(make<Session>()->unknown()));
  }
};

// Status and session are set apart in the repository: GetSession() doesn't look at `clientStatus`,
// so heeding it is up to the caller. These logons aren't added to `logons`.
class Client final : public ComObject<IClientLogon> {
 public:
  HRESULT GetStatus(std::int32_t, std::int32_t* status) override {
    return assignOut(status, MemoryRepository::current().clientStatus);
  }
  HRESULT GetSession(IUnknown** session) override {
    if (FAILED(MemoryRepository::current().clientLogonResult)) return MemoryRepository::current().clientLogonResult;
    return assignOut(session, ComPtr<IUnknown>(make<Session>()->unknown()));
  }
};

// A handle is the formula's index in `formulas_`: the first one prepared gets 0. Nothing is ever
// taken out, so handles stay valid as long as the evaluator, and each belongs to the evaluator
// that gave it.
class Evaluator final : public ComObject<IFormulaEvaluator> {
 public:
  HRESULT PrepareFormula(IFormulaFieldDefinition* formula, std::int32_t, std::int32_t* handle) override {
    const HRESULT result = MemoryRepository::current().called("PrepareFormula");
    if (FAILED(result)) return result;
    formulas_.emplace_back(dynamic_cast<MemoryFormula*>(formula));
    return assignOut(handle, static_cast<std::int32_t>(formulas_.size() - 1));
  }
  // Defined further down, because it casts to Values and needs that class complete.
  HRESULT EvaluateFormula(IFormulaFieldDefinition*, std::int32_t handle, IReportValues* values,
                          VARIANT* value) override;

 private:
  std::vector<ComPtr<MemoryFormula>> formulas_;
};

// Values pile up until Clear(), in the order they're added, and a formula's `compute` takes them
// by their places. Whoever evaluates row after row has to clear in between.
class Values final : public ComObject<IReportValues> {
 public:
  HRESULT AddValue(VARIANT value) override {
    values.emplace_back(value);
    return S_OK;
  }
  HRESULT Clear() override {
    values.clear();
    return S_OK;
  }
  std::vector<Variant> values;
};

// Goes by the handle alone and ignores the formula passed. An unknown handle, or values of another
// class, throws instead of giving a result code.
HRESULT Evaluator::EvaluateFormula(IFormulaFieldDefinition*, std::int32_t handle, IReportValues* values,
                                   VARIANT* value) {
  const HRESULT result = MemoryRepository::current().called("EvaluateFormula");
  if (FAILED(result)) return result;
  return assignOut(value,
                   formulas_.at(static_cast<std::size_t>(handle))->compute(dynamic_cast<Values&>(*values).values));
}

class MetaDataSession final : public ComObject<IMetaDataSession> {
 public:
  HRESULT LoadObject(std::int32_t, BSTR id, std::int32_t, IUnknown** object) override {
    auto& repository = MemoryRepository::current();
    const HRESULT result = repository.called("LoadObject");
    if (FAILED(result)) return result;
    // Views are looked up by name here, not by an id from newCuid() as in find(): the name given
    // to addView() is the id to load.
    const auto found = repository.views.find(std::u16string(view(id)));
    if (found == repository.views.end()) return notFound;
    return assignOut(object, ComPtr<IUnknown>(found->second->unknown()));
  }
  // The view itself serves as its metadata, so what a test changes in the view shows at once. The
  // same goes for the table model below.
  HRESULT GetViewMetaData(IRepositoryView* view, IViewMetaData** metaData) override {
    const HRESULT result = MemoryRepository::current().called("GetViewMetaData");
    return FAILED(result) ? result : assignOut(metaData, ComPtr<IViewMetaData>(&dynamic_cast<MemoryView&>(*view)));
  }
  HRESULT GetTableModelMetaData(IUnknown* object, ITableModelMetaData** metaData) override {
    const HRESULT result = MemoryRepository::current().called("GetTableModelMetaData");
    // Compares with S_OK where the others ask for failure: with S_FALSE set through fail(), this
    // returns without handing out an object, while GetViewMetaData() would still give the view.
    return result != S_OK ? result
                          : assignOut(metaData, ComPtr<ITableModelMetaData>(&dynamic_cast<MemoryView&>(*object)));
  }
  HRESULT CreateFormulaEvaluator(IViewTableModel*, IFormulaEvaluator** evaluator) override {
    const HRESULT result = MemoryRepository::current().called("CreateFormulaEvaluator");
    return FAILED(result) ? result : assignOut(evaluator, make<Evaluator>());
  }
};

class Service final : public ComObject<IMetaDataService, IRepositoryThreads> {
 public:
  HRESULT CreateMetaDataSession(IEnterpriseSession*, IUnknown** session) override {
    auto& repository = MemoryRepository::current();
    const HRESULT result = repository.called("CreateMetaDataSession");
    if (FAILED(result)) return result;
    // Counts sessions really made; count("CreateMetaDataSession") has the failed attempts as well.
    ++repository.metaDataSessions;
    return assignOut(session, ComPtr<IUnknown>(make<MetaDataSession>()->unknown()));
  }
  HRESULT ThreadInitialize(std::uint32_t locale, std::uint32_t* cookie) override {
    auto& repository = MemoryRepository::current();
    repository.locale = locale;
    // `openScopes` falls again in ThreadUninitialize() and must be back at 0 when the repository
    // goes. `scopes` only grows, so no two scopes of a repository get the same cookie.
    ++repository.openScopes;
    return assignOut(cookie, static_cast<std::uint32_t>(++repository.scopes));
  }
  // The cookie isn't compared with those given out; what's checked in the end is that scopes
  // opened and closed balance.
  HRESULT ThreadUninitialize(std::uint32_t) override {
    --MemoryRepository::current().openScopes;
    return S_OK;
  }
};

}  // namespace

// Defined here because it names classes of the unnamed namespace above; the repository holds it by
// pointer. A class added above can be made by its id only once it has a member here.
struct MemoryRepository::Classes {
  RegisteredClass<Service> service{IMetaDataService::classId};
  RegisteredClass<Server> server{IServerSessionManager::classId};
  RegisteredClass<Client> client{IClientLogon::classId};
  RegisteredClass<Values> values{IReportValues::classId};
  RegisteredClass<ReportFields> fields{IReportFields::classId};
  RegisteredClass<MemoryValues> parameterValues{IParameterValueCollection::classId};
  RegisteredClass<MemoryValue> parameterValue{IDiscreteParameterValue::classId};
};

// ---- Parameters ----

HRESULT MemoryValues::RemoveAll() {
  // A failure set by a test leaves both lists as they were, so it can check what a failed removal
  // does to the values.
  const HRESULT result = MemoryRepository::current().called("RemoveAll");
  if (FAILED(result)) return result;
  items.clear();
  ranges.clear();
  return S_OK;
}

// ---- Fields ----

HRESULT MemoryFormula::get_UsedObjects(IRepositoryCollection<IRepositoryTable>** out) {
  return answerItems("get_UsedObjects", out, as<IRepositoryTable>(usedTables));
}

// The base is initialized before the member, so the kind is still read from the argument before
// that is moved into the member of the same name.
MemoryViewField::MemoryViewField(MemoryRepository& repository, MemoryFieldDescription field,
                                 ComPtr<IFieldDefinition> referenced)
    : MemoryFieldOf(repository, ask(referenced.get(), &IFieldDefinition::get_Kind), std::move(field)),
      referenced(std::move(referenced)) {}

HRESULT MemoryParameter::put_CurrentValues(IParameterValueCollection* values) {
  const HRESULT result = repository_.called("put_CurrentValues");
  // Holds the collection passed in, not a copy, so values added to it later count too. After a
  // failure the former collection stays.
  if (SUCCEEDED(result)) currentValues = ComPtr<MemoryValues>(dynamic_cast<MemoryValues*>(values));
  return result;
}

// ---- Data connections and tables ----

MemoryDataConnection::MemoryDataConnection(MemoryRepository& repository, std::u16string name)
    : MemoryObject(repository),
      name(std::move(name)),
      cuid(repository.newCuid()),
      properties(make<MemoryProperties>(repository)) {
  info->kind = 5;
  setPromptMode(0);
}

// The class always implements the dynamic interface but admits to it only while `isDynamic` is
// set, so one class plays both kinds of connection. A refusal also clears the caller's pointer, as
// COM demands.
HRESULT MemoryDataConnection::QueryInterface(const GUID& iid, void** object) {
  if (iid != IDynamicDataConnection::iid || isDynamic) return ComObject::QueryInterface(iid, object);
  if (object) *object = nullptr;
  return E_NOINTERFACE;
}

void MemoryDataConnection::setPromptMode(std::int32_t mode) {
  properties->values[u"MetaDataConnectionPromptMode"] = Variant(mode);
}

HRESULT MemoryDataConnection::HasRight(std::int32_t right, std::int32_t userId, VARIANT_BOOL* isGranted) {
  // Grants nothing but the right to open, and that to everyone who isn't in `usersWithoutRight`:
  // with 7 in it, user 7 is refused and user 8 isn't.
  return answer("HasRight", isGranted, right == repositoryRightToOpen && !usersWithoutRight.contains(userId));
}

HRESULT MemoryDataConnection::CheckAccess(BSTR* text) {
  // The text goes out empty whatever the outcome, which lies in the result. If a test makes this
  // call fail, checkAccess() isn't asked at all.
  const HRESULT result = answer("CheckAccess", text, std::u16string_view());
  return FAILED(result) ? result : checkAccess();
}

HRESULT MemoryDataConnection::get_ParameterFields(IRepositoryCollection<>** out) {
  std::vector<ComPtr<IUnknown>> fields;
  for (const auto& parameter : parameters) fields.emplace_back(parameter->unknown());
  return answerItems("get_ParameterFields", out, fields);
}

// Two members copy the name and `alias` moves it away. Members are initialized in the order the
// class declares them, so `alias` must stay declared after those two.
MemoryTable::MemoryTable(MemoryRepository& repository, MemoryDataConnection* dataConnection, std::u16string name)
    : MemoryObject(repository),
      name(name),
      qualifiedName(name),
      alias(std::move(name)),
      cuid(repository.newCuid()),
      dataConnection(dataConnection),
      properties(make<MemoryProperties>(repository)) {
  // Joins in the source are allowed unless a test sets this to false for a table.
  properties->values[u"Table_IsLinkable"] = Variant(true);
}

// Answers for the interfaces any table has and for those listed in `kinds`, so a test decides what
// sort of table this is. Others are refused even where the class implements them.
HRESULT MemoryTable::QueryInterface(const GUID& iid, void** object) {
  const bool isAnyTable = iid == IUnknown::iid || iid == IRepositoryTable::iid || iid == IRepositoryObject::iid;
  if (isAnyTable || contains(kinds, iid)) return ComObject::QueryInterface(iid, object);
  if (object) *object = nullptr;
  return E_NOINTERFACE;
}

HRESULT MemoryJoin::get_FieldLinks(IRepositoryCollection<ITableModelFieldLink>** out) {
  class FieldLink final : public ComObject<ITableModelFieldLink> {
   public:
    // Keeps its own copy of the link, so it stays usable when the join changes or goes. New
    // objects are made at each call, so two calls don't give the same pointers.
    explicit FieldLink(MemoryLink link) : link_(std::move(link)) {}
    HRESULT get_FromField(IFieldDefinition** field) override { return assignOut(field, link_.from); }
    HRESULT get_ToField(IFieldDefinition** field) override { return assignOut(field, link_.to); }
    HRESULT get_LinkOperator(std::int32_t* linkOperator) override {
      return assignOut(linkOperator, link_.linkOperator);
    }

   private:
    const MemoryLink link_;
  };
  std::vector<ComPtr<ITableModelFieldLink>> fieldLinks;
  for (const MemoryLink& link : links) fieldLinks.push_back(make<FieldLink>(link));
  return answerItems("get_FieldLinks", out, fieldLinks);
}

// ---- Views ----

MemoryElement::MemoryElement(MemoryRepository& repository, IViewTableModel& tableModel, std::u16string name)
    : MemoryObject(repository), name(std::move(name)), key(repository.newCuid()), tableModel_(tableModel) {}

MemoryView::MemoryView(MemoryRepository& repository, std::u16string name)
    : MemoryObject(repository), name(std::move(name)) {}

// Wraps each definition in a new field with an id of its own, in the order of `shown`. Name, type
// and size are copied now, so later changes to the definition don't reach the view, though
// `referenced` still leads to it. The reference returned outlasts further additions, because
// `elements` holds pointers.
MemoryElement& MemoryView::addElement(std::u16string elementName, const std::vector<ComPtr<IFieldDefinition>>& shown) {
  elements.push_back(make<MemoryElement>(repository_, *this, std::move(elementName)));
  for (const auto& definition : shown) {
    const auto field =
        make<MemoryViewField>(repository_,
                              MemoryFieldDescription{.name = ask(definition.get(), &IFieldDefinition::get_Name),
                                                     .type = ask(definition.get(), &IFieldDefinition::get_ValueType),
                                                     .size = ask(definition.get(), &IFieldDefinition::get_Size)},
                              definition);
    repository_.list(field->cuid, ComPtr<IUnknown>(field->unknown()));
    elements.back()->fields.push_back(field);
  }
  repository_.list(elements.back()->key, ComPtr<IUnknown>(elements.back()->unknown()));
  return *elements.back();
}

// The view keeps the parameter as a plain IUnknown, so the typed reference that a test goes on
// working with comes from keep().
MemoryParameter& MemoryView::addParameter(MemoryFieldDescription field) {
  const auto parameter = make<MemoryParameter>(repository_, std::move(field));
  parameters.emplace_back(parameter->unknown());
  return repository_.keep(parameter);
}

void MemoryView::addJoin(std::vector<MemoryLink> links, std::int32_t type) {
  joins.push_back(make<MemoryJoin>(repository_, std::move(links), type));
}

HRESULT MemoryView::get_Elements(IRepositoryCollection<IViewElement>** out) {
  return answerItems("get_Elements", out, as<IViewElement>(elements));
}
HRESULT MemoryView::get_Tables(IRepositoryCollection<IRepositoryTable>** out) {
  return answerItems("get_Tables", out, as<IRepositoryTable>(tables));
}
HRESULT MemoryView::get_TableJoins(IRepositoryCollection<ITableModelJoin>** out) {
  return answerItems("get_TableJoins", out, as<ITableModelJoin>(joins));
}

HRESULT MemoryView::FindObject(std::int32_t, std::int32_t, BSTR id, IUnknown** object) {
  // Searches the whole repository, so the id may belong to a table's field or a formula that no
  // element of this view shows.
  const auto found = repository_.find(view(id));
  // What a user doesn't see of a view isn't defined for him.
  const auto hasField = [&](const auto& element) {
    // Both sides must be pointers to the same interface to be compared, hence the query. If
    // `found` is empty the cast below is null, and this isn't reached.
    return std::ranges::find(element->fields, query<IFieldDefinition>(found)) != element->fields.end();
  };
  if (dynamic_cast<MemoryViewField*>(found.get()) && std::ranges::none_of(elements, hasField))
    return answer("FindObject", object, ComPtr<IUnknown>());
  // An unknown id ends in `notFound`, unlike a view's field that's hidden, which gives success and
  // no object. A failure set by a test goes before either.
  const HRESULT result = answer("FindObject", object, found);
  return SUCCEEDED(result) && !found ? notFound : result;
}

HRESULT MemoryView::GetParameterFields(std::int32_t userId, std::int32_t, IReportFields* usedFields,
                                       IRepositoryCollection<>** fields) {
  // Noted for tests to see who was asked for and with which fields. The list is emptied first, so
  // a call without a collection leaves it empty rather than with the names of the call before.
  lastUser = userId;
  lastUsedFields.clear();
  if (usedFields)
    for (const auto& field : dynamic_cast<ReportFields&>(*usedFields).items)
      lastUsedFields.push_back(ask(query<IFieldDefinition>(field).get(), &IFieldDefinition::get_Name));
  // Without parameters the call is still counted and can still fail, but `fields` is left as the
  // caller had it.
  return hasParameters ? answerItems("GetParameterFields", fields, parameters)
                       : repository_.called("GetParameterFields");
}

// Leaves the same notes as GetParameterFields(), in the same two members, so a test sees those of
// the later call. Unlike there, the collection of fields is required.
HRESULT MemoryView::GetRowFilters(std::int32_t userId, IReportFields* usedFields, IRowFilterSet** set) {
  lastUser = userId;
  lastUsedFields.clear();
  for (const auto& field : dynamic_cast<ReportFields&>(*usedFields).items)
    lastUsedFields.push_back(ask(query<IFieldDefinition>(field).get(), &IFieldDefinition::get_Name));
  // A view without filters answers with success and no set; otherwise the view itself is the set.
  return answer("GetRowFilters", set, ComPtr<IRowFilterSet>(filters.empty() ? nullptr : this));
}

HRESULT MemoryView::GetUsedFields(IFormulaFieldDefinition* formula, VARIANT_BOOL,
                                  IRepositoryCollection<IFieldDefinition>** fields) {
  return answerItems("GetUsedFields", fields, dynamic_cast<MemoryFormula&>(*formula).usedFields);
}

HRESULT MemoryView::GetFilterFields(IRowFilter* filter, std::int32_t,
                                    IRepositoryCollection<IFieldDefinition>** fields) {
  return answerItems("GetFilterFields", fields, dynamic_cast<MemoryFilter&>(*filter).fields);
}

// ---- All of it ----

MemoryRepository::MemoryRepository() : classes_(std::make_unique<Classes>()) { currentRepository = this; }

MemoryRepository::~MemoryRepository() {
  // Fails the running test if a thread was initialized for the repository and not uninitialized
  // again, so whatever opens such scopes must be gone before the repository.
  EXPECT_EQ(openScopes, 0);
  currentRepository = nullptr;
}

MemoryRepository& MemoryRepository::current() { return *currentRepository; }

MemoryDataConnection& MemoryRepository::addDataConnection(std::u16string name, std::u16string_view connectionString) {
  const auto connection = make<MemoryDataConnection>(*this, std::move(name));
  // The connection string lies two bags deep: in the logon properties, which are themselves a
  // value among the connection's attributes.
  const auto logon = make<ReportBag>(ReportBag::Values{{u"Connection String", Variant(connectionString)}});
  connection->info->attributes->put(u"Database DLL", Variant(u"tvdb_odbc.dll"));
  connection->info->attributes->put(u"QE_LogonProperties", Variant(static_cast<IUnknown*>(logon.get())));
  list(connection->cuid, ComPtr<IUnknown>(connection->unknown()));
  return keep(connection);
}

MemoryTable& MemoryRepository::addTable(MemoryDataConnection& dataConnection, std::u16string name,
                                        const std::vector<MemoryFieldDescription>& fields) {
  const auto table = make<MemoryTable>(*this, &dataConnection, std::move(name));
  for (const auto& description : fields) {
    const auto field = make<MemoryField>(*this, description);
    // Leads from a field back to its table, whose id exists already because the table is made
    // first.
    field->parentCuid = table->cuid;
    list(field->cuid, ComPtr<IUnknown>(field->unknown()));
    table->fields.push_back(field);
  }
  list(table->cuid, ComPtr<IUnknown>(table->unknown()));
  return keep(table);
}

// Returned as an owning pointer, not kept through keep() like tables and connections, since the
// caller passes it on to an element or another formula.
ComPtr<MemoryFormula> MemoryRepository::addFormula(MemoryFieldDescription field, std::u16string text,
                                                   std::int32_t scope) {
  auto formula = make<MemoryFormula>(*this, std::move(field), std::move(text), scope);
  list(formula->cuid, ComPtr<IUnknown>(formula->unknown()));
  return formula;
}

// The name is copied because it's needed again as the key. A second view of the same name takes
// the first one's place for LoadObject(), while references to the first stay valid.
MemoryView& MemoryRepository::addView(std::u16string name) {
  MemoryView& view = keep(make<MemoryView>(*this, name));
  views[name] = &view;
  return view;
}

ComPtr<IUnknown> MemoryRepository::find(std::u16string_view cuid) const {
  const auto found = byCuid_.find(std::u16string(cuid));
  return found == byCuid_.end() ? nullptr : found->second;
}

// Forgets the former setting first, so a result of 0 lets the function succeed again. With
// `successes` 2, two calls go through and the third and all later ones fail.
void MemoryRepository::fail(const std::string& function, std::uint32_t result, int successes) {
  failures_.erase(function);
  if (result) failures_[function] = {static_cast<HRESULT>(result), successes};
}

// Includes calls that failed, as called() counts before it decides. A function never called gives
// 0.
int MemoryRepository::count(const std::string& function) const {
  const auto found = counts_.find(function);
  return found == counts_.end() ? 0 : found->second;
}

HRESULT MemoryRepository::called(const char* function) {
  ++total_;
  ++counts_[function];
  // Taken out of the map before it runs, so it runs once, even if it leads to the same function
  // again. As failures are looked up afterwards, it can still make this very call fail.
  if (const auto interruption = interruptions_.extract(function)) interruption.mapped()();
  const auto failure = failures_.find(function);
  // The count goes down at each call: from 2 it lets calls pass at 2 and 1, then fails at 0 and at
  // every value below.
  if (failure == failures_.end() || failure->second.successes-- > 0) return S_OK;
  // S_FALSE is no error, so it goes back without an error object; the other results raise one with
  // a text that tests can look for.
  if (failure->second.result == S_FALSE) return S_FALSE;
  return RaiseErrorObject(SessionRef(), failure->second.result, u"the repository's own words");
}

}  // namespace tv
