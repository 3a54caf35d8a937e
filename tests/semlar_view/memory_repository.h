/*
 * Answers the repository's COM interfaces from public members in memory, so tests can shape what
 * the engine sees and then check how it asked. Getters defined here on a MemoryObject go through
 * answer, which first reports the function's name to MemoryRepository::called and writes the out
 * parameter unless that reports a failure. Lists are handed out as MemoryCollection snapshots,
 * whose own calls are reported in the same way. A test builds its objects with addDataConnection,
 * addTable and addView, changes their members directly, and steers or counts calls by function
 * name. The objects hold a plain reference to the repository, so it has to outlive their use.
 */
#pragma once

#include <tvplatform/object.h>
#include <tvplatform/values.h>
#include <tvqe/repository.h>
#include <tvqe/value_types.h>

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "core/object_base.h"
#include "core/variants.h"
#include "engine/report_objects.h"

// A repository in memory, over data sources that are real. It also shows what a repository has to answer.
//
//   MemoryRepository repository;
//   auto& shop = repository.addDataConnection(u"shop", u"DRIVER=SQLite3;Database=shop.db");
//   auto& orders = repository.addTable(shop, u"orders", {{u"id", QEInt32sValue}, {u"customer"}});
//   auto& sales = repository.addView(u"Sales");
//   sales.addElement(u"Orders", {orders.fields[0], orders.fields[1]});
//
// Members of the objects may be changed at any time. They count the calls that they get, and fail where told.
namespace tv {

class MemoryRepository;

// What all the repository's objects do first when they are called.
class MemoryObject {
 protected:
  explicit MemoryObject(MemoryRepository& repository) : repository_(repository) {}

  // `function` is the key under which tests call fail, interrupt and count, so it has to be
  // spelled like the method. It names no class: get_Name of a table and get_Name of a field share
  // one count and one failure.
  template <class Out, class Value>
  HRESULT answer(const char* function, Out* out, const Value& value) const;
  // Item is deduced from both `out` and `items`, so the vector has to hold ComPtrs of exactly the
  // interface that the collection gives. A member that holds a concrete class, such as
  // MemoryView::elements, has to be converted before it can be passed here.
  template <class Item>
  HRESULT answerItems(const char* function, IRepositoryCollection<Item>** out,
                      const std::vector<ComPtr<Item>>& items) const;

  MemoryRepository& repository_;
};

// Reading a list is several calls to the repository: a table's fields count once as get_Fields,
// then again for each get_Count and get_Item that the caller makes. Tests that fail get_Item or
// compare totals depend on that.
template <class Item>
class MemoryCollection final : public ComObject<IRepositoryCollection<Item>>, MemoryObject {
 public:
  MemoryCollection(MemoryRepository& repository, std::vector<ComPtr<Item>> items)
      : MemoryObject(repository), items_(std::move(items)) {}
  HRESULT get_Count(std::int32_t* count) override {
    return answer("get_Count", count, static_cast<std::int32_t>(items_.size()));
  }
  // Positions start at 0. The item is looked up before the call is reported, so a position outside
  // the list, a negative one included, throws std::out_of_range and leaves the counts as they
  // were.
  HRESULT get_Item(std::int32_t position, Item** item) override {
    return answer("get_Item", item, items_.at(static_cast<std::size_t>(position)));
  }

 private:
  const std::vector<ComPtr<Item>> items_;
};

class MemoryProperties final : public ComObject<IDefinitionProperties>, MemoryObject {
 public:
  explicit MemoryProperties(MemoryRepository& repository) : MemoryObject(repository) {}
  HRESULT GetValue(BSTR name, BSTR* value) override {
    return find(name, [&](const Variant& found) { return answer("GetValue", value, VariantGetString(found)); });
  }
  // Reads lVal without looking at the variant's type, as GetBoolean does with boolVal. The test
  // that fills `values` has to store the type that will be asked for.
  HRESULT GetInteger(BSTR name, std::int32_t* value) override {
    return find(name, [&](const Variant& found) { return answer("GetInteger", value, found.lVal); });
  }
  HRESULT GetBoolean(BSTR name, VARIANT_BOOL* value) override {
    return find(name, [&](const Variant& found) { return answer("GetBoolean", value, found.boolVal); });
  }

  // Names are compared exactly, case included. A name that isn't here is answered with a failure,
  // not with an empty value.
  std::map<std::u16string, Variant> values;

 private:
  // Looks the name up before `use` reports the call. A missing name therefore returns its own
  // failure code without being counted, and a failure set for GetValue shows up only for names
  // that exist.
  template <class Use>
  HRESULT find(BSTR name, Use use) const {
    const auto found = values.find(std::u16string(view(name)));
    return found == values.end() ? failureCode(0x80047015) : use(found->second);
  }
};

// ---- Parameters ----

class MemoryValue final : public ComObject<IDiscreteParameterValue> {
 public:
  MemoryValue() = default;
  explicit MemoryValue(Variant value, std::u16string description = {})
      : value(std::move(value)), description(std::move(description)) {}
  // Goes straight to assignOut with no repository in between, so reading a value is not counted
  // and can't be made to fail.
  HRESULT get_Value(VARIANT* out) override { return assignOut(out, value); }
  HRESULT put_Value(VARIANT latest) override {
    value = Variant(latest);
    return S_OK;
  }
  HRESULT get_Description(BSTR* out) override { return assignOut(out, std::u16string_view(description)); }

  Variant value;
  std::u16string description;
};

// Like MemoryValue it knows no repository. That is what lets MemoryParameter create its two
// collections in default member initializers, before anything could be passed to them.
class MemoryValues final : public ComObject<IParameterValueCollection> {
 public:
  struct Range {
    Variant start;
    RepositoryRangeBound startBound;
    Variant end;
    RepositoryRangeBound endBound;
  };

  // Ranges are kept apart and don't count here: after one Add and one AddRange this gives 1, and
  // the range has to be looked for in `ranges`.
  HRESULT get_Count(std::int32_t* count) override { return assignOut(count, static_cast<std::int32_t>(items.size())); }
  HRESULT get_Item(std::int32_t position, IUnknown** item) override {
    return assignOut(item, items.at(static_cast<std::size_t>(position)));
  }
  // The variant has to carry an object. A plain number or text goes in through add, which wraps it
  // in a MemoryValue first.
  HRESULT Add(VARIANT value) override {
    items.emplace_back(VariantGetInterface(value));
    return S_OK;
  }
  HRESULT AddRange(VARIANT start, RepositoryRangeBound startBound, VARIANT end,
                   RepositoryRangeBound endBound) override {
    ranges.push_back({Variant(start), startBound, Variant(end), endBound});
    return S_OK;
  }
  HRESULT RemoveAll() override;
  void add(Variant value, std::u16string description = {}) {
    items.push_back(make<MemoryValue>(std::move(value), std::move(description)));
  }

  // Holds IUnknown and not MemoryValue, so a test can also put in an object that is no parameter
  // value and see what the engine makes of it.
  std::vector<ComPtr<IUnknown>> items;
  std::vector<Range> ranges;
};

// ---- Fields ----

struct MemoryFieldDescription {
  // The name is enough: {u"customer"} describes a text field of size 0 without a description,
  // while {u"id", QEInt32sValue} changes just the type.
  std::u16string name;
  std::int32_t type = QEStringValue;
  std::int32_t size = 0;
  std::u16string description = {};
};

// What all kinds of fields tell of themselves.
template <class Definition, class... More>
class MemoryFieldOf : public ComObject<Definition, IRepositoryObject, More...>, protected MemoryObject {
 public:
  MemoryFieldOf(MemoryRepository& repository, std::int32_t kind, MemoryFieldDescription field);

  HRESULT get_Name(BSTR* out) override { return answer("get_Name", out, field.name); }
  // The option makes no difference: the filter name is the bare field name, the same that get_Name
  // and get_DisplayName give.
  HRESULT GetFilterName(std::int32_t, BSTR* out) override { return answer("GetFilterName", out, field.name); }
  HRESULT get_Kind(std::int32_t* out) override { return answer("get_Kind", out, kind_); }
  HRESULT get_ValueType(std::int32_t* out) override { return answer("get_ValueType", out, field.type); }
  HRESULT get_Size(std::int32_t* out) override { return answer("get_Size", out, field.size); }
  HRESULT get_Description(BSTR* out) override { return answer("get_Description", out, field.description); }
  HRESULT get_Properties(IDefinitionProperties** out) override { return answer("get_Properties", out, properties); }

  HRESULT get_DisplayName(BSTR* out) override { return answer("get_DisplayName", out, field.name); }
  // Key and CUID are one value, so an object found by either is the same one.
  HRESULT get_Key(BSTR* out) override { return answer("get_Key", out, cuid); }
  HRESULT get_CUID(BSTR* out) override { return answer("get_CUID", out, cuid); }
  HRESULT get_ParentCUID(BSTR* out) override { return answer("get_ParentCUID", out, parentCuid); }

  MemoryFieldDescription field;
  std::u16string cuid;
  std::u16string parentCuid;
  ComPtr<MemoryProperties> properties;

 private:
  const std::int32_t kind_;
};

class MemoryField final : public MemoryFieldOf<IDatabaseFieldDefinition> {
 public:
  MemoryField(MemoryRepository& repository, MemoryFieldDescription field)
      : MemoryFieldOf(repository, FieldDefinitionKind_Database, std::move(field)) {}
};

class MemoryTable;

class MemoryFormula final : public MemoryFieldOf<IFormulaFieldDefinition, IFormulaDependencies> {
 public:
  MemoryFormula(MemoryRepository& repository, MemoryFieldDescription field, std::u16string text, std::int32_t scope)
      : MemoryFieldOf(repository, FieldDefinitionKind_Formula, std::move(field)), text(std::move(text)), scope(scope) {}
  HRESULT get_EvaluationScope(std::int32_t* out) override { return answer("get_EvaluationScope", out, scope); }
  HRESULT get_Text(BSTR* out) override { return answer("get_Text", out, text); }
  HRESULT get_UsedObjects(IRepositoryCollection<IRepositoryTable>** out) override;

  std::u16string text;
  std::int32_t scope;
  // Raw pointers, so the tables have to outlive the formula. The fields below are held by
  // reference count and need no such care.
  std::vector<MemoryTable*> usedTables;
  std::vector<ComPtr<IFieldDefinition>> usedFields;                  // in the order of the evaluator's values
  // Empty unless a test sets it, and calling an empty std::function throws, so it has to be
  // checked before use.
  std::function<Variant(const std::vector<Variant>&)> compute = {};  // where no database does
};

// A field of a view.
class MemoryViewField final : public MemoryFieldOf<IFieldDefinition, IFieldReference> {
 public:
  MemoryViewField(MemoryRepository& repository, MemoryFieldDescription field, ComPtr<IFieldDefinition> referenced);
  HRESULT get_ReferencedField(IFieldDefinition** out) override {
    return answer("get_ReferencedField", out, referenced);
  }

  // Held by reference count, so the field that is referred to lives at least as long as this one.
  ComPtr<IFieldDefinition> referenced;
};

// Passes 0 to its base, so get_Kind gives 0 for a parameter. Whether it takes single values or
// ranges is a separate matter, told by get_ValueKind.
class MemoryParameter final : public MemoryFieldOf<IParameterFieldDefinition> {
 public:
  MemoryParameter(MemoryRepository& repository, MemoryFieldDescription field)
      : MemoryFieldOf(repository, 0, std::move(field)) {}
  HRESULT get_IsNullable(VARIANT_BOOL* out) override { return answer("get_IsNullable", out, isNullable); }
  HRESULT get_AllowsMultipleValues(VARIANT_BOOL* out) override {
    return answer("get_AllowsMultipleValues", out, allowsMultipleValues);
  }
  HRESULT get_ValueKind(std::int32_t* out) override { return answer("get_ValueKind", out, valueKind); }
  HRESULT get_DefaultValues(IParameterValueCollection** out) override {
    return answer("get_DefaultValues", out, defaultValues);
  }
  HRESULT get_CurrentValues(IParameterValueCollection** out) override {
    return answer("get_CurrentValues", out, currentValues);
  }
  HRESULT put_CurrentValues(IParameterValueCollection* values) override;
  HRESULT get_PromptingKind(std::int32_t* out) override { return answer("get_PromptingKind", out, promptingKind); }
  HRESULT get_MinimumValue(IParameterValue** out) override { return answer("get_MinimumValue", out, minimumValue); }
  HRESULT get_MaximumValue(IParameterValue** out) override { return answer("get_MaximumValue", out, maximumValue); }
  HRESULT get_AllowsCustomValues(VARIANT_BOOL* out) override {
    return answer("get_AllowsCustomValues", out, allowsCustomValues);
  }
  HRESULT get_EditMask(BSTR* out) override { return answer("get_EditMask", out, editMask); }
  HRESULT get_DefaultValueSortOrder(std::int32_t* out) override {
    return answer("get_DefaultValueSortOrder", out, sortOrder);
  }
  HRESULT get_DefaultValueSortMethod(std::int32_t* out) override {
    return answer("get_DefaultValueSortMethod", out, sortMethod);
  }
  HRESULT get_DefaultValueDisplayType(std::int32_t* out) override {
    return answer("get_DefaultValueDisplayType", out, displayType);
  }

  bool isNullable = false;
  bool allowsMultipleValues = false;
  // The tests expect the engine to read 0 as ranges, 1 as discrete values, 2 as both and 3 as
  // neither.
  std::int32_t valueKind = ParameterValueKind_Discrete;
  ComPtr<MemoryValues> defaultValues = make<MemoryValues>();
  ComPtr<MemoryValues> currentValues = make<MemoryValues>();
  // The tests expect 0 to become external usage, and 1, 2 and 3 to become prompting for fetching
  // data.
  std::int32_t promptingKind = 1;
  // Stays null where there is no bound, and so does the maximum. The engine is expected to show a
  // missing bound as an empty variant, not as an error.
  ComPtr<MemoryValue> minimumValue;
  ComPtr<MemoryValue> maximumValue;
  bool allowsCustomValues = true;
  std::u16string editMask;
  std::int32_t sortOrder = 0;
  std::int32_t sortMethod = 0;
  std::int32_t displayType = 1;
};

// ---- Data connections and tables ----

class MemoryDataConnection final
    : public ComObject<IRepositoryDataConnection, IRepositoryObject, IRepositoryRights, IDynamicDataConnection>,
      MemoryObject {
 public:
  MemoryDataConnection(MemoryRepository& repository, std::u16string name);

  HRESULT QueryInterface(const GUID& iid, void** object) override;

  HRESULT get_UserId(BSTR* out) override { return answer("get_UserId", out, info->userId); }
  HRESULT get_StoredPassword(BSTR* out) override { return answer("get_StoredPassword", out, info->storedPassword); }
  HRESULT get_Attributes(IQTVPropertyBag** out) override { return answer("get_Attributes", out, info->attributes); }
  HRESULT get_Kind(std::int32_t* out) override { return answer("get_Kind", out, info->kind); }
  // Handed straight to `info`, the object that get_Kind answers from, so a changed kind is seen at
  // once. The call itself is not reported to the repository.
  HRESULT put_Kind(std::int32_t kind) override { return info->put_Kind(kind); }
  HRESULT get_Properties(IDefinitionProperties** out) override { return answer("get_Properties", out, properties); }

  HRESULT get_DisplayName(BSTR* out) override { return answer("get_DisplayName", out, name); }
  HRESULT get_Key(BSTR* out) override { return answer("get_Key", out, cuid); }
  HRESULT get_CUID(BSTR* out) override { return answer("get_CUID", out, cuid); }
  // A data connection has no parent here, and says so with an empty text and success.
  HRESULT get_ParentCUID(BSTR* out) override { return answer("get_ParentCUID", out, std::u16string()); }

  HRESULT HasRight(std::int32_t right, std::int32_t userId, VARIANT_BOOL* isGranted) override;
  HRESULT CheckAccess(BSTR* text) override;
  HRESULT get_ParameterFields(IRepositoryCollection<>** out) override;

  // How the host and the repository share the logon: 0 asks the host, 1 uses the stored password.
  void setPromptMode(std::int32_t mode);

  std::u16string name;
  std::u16string cuid;
  // What the logon getters answer comes from here, so a test changes the user id, the stored
  // password, the attributes or the kind on this object and not on the connection.
  ComPtr<ReportConnectionInfo> info = make<ReportConnectionInfo>();
  ComPtr<MemoryProperties> properties;
  std::set<std::int32_t> usersWithoutRight;
  bool isDynamic = false;
  std::vector<ComPtr<MemoryParameter>> parameters;
  // Never empty by default, so it can be called without a check. A test replaces it to return a
  // failure or to run code of its own.
  std::function<HRESULT()> checkAccess = [] { return S_OK; };
};

// Answers as those kinds of table whose interface ids are among `kinds`.
class MemoryTable final : public ComObject<IRepositoryTable, IRepositoryObject, IDataProcedure, ICommandTable,
                                           IRepositoryTableKindA, IRepositoryTableKindB, IRepositoryTableKindC>,
                          MemoryObject {
 public:
  MemoryTable(MemoryRepository& repository, MemoryDataConnection* dataConnection, std::u16string name);

  HRESULT QueryInterface(const GUID& iid, void** object) override;

  HRESULT get_Name(BSTR* out) override { return answer("get_Name", out, name); }
  HRESULT get_Description(BSTR* out) override { return answer("get_Description", out, description); }
  HRESULT get_QualifiedName(BSTR* out) override { return answer("get_QualifiedName", out, qualifiedName); }
  HRESULT get_Alias(BSTR* out) override { return answer("get_Alias", out, alias); }
  // Makes a new collection for each call. A field that is added to `fields` later shows up in the
  // next call, but not in a collection that was given out before.
  HRESULT get_Fields(IRepositoryCollection<IFieldDefinition>** out) override {
    return answerItems("get_Fields", out, fields);
  }
  HRESULT get_DataConnection(IRepositoryDataConnection** out) override {
    return answer("get_DataConnection", out, ComPtr<IRepositoryDataConnection>(dataConnection));
  }
  HRESULT get_Properties(IDefinitionProperties** out) override { return answer("get_Properties", out, properties); }

  HRESULT get_DisplayName(BSTR* out) override { return answer("get_DisplayName", out, name); }
  HRESULT get_Key(BSTR* out) override { return answer("get_Key", out, cuid); }
  HRESULT get_CUID(BSTR* out) override { return answer("get_CUID", out, cuid); }
  HRESULT get_ParentCUID(BSTR* out) override { return answer("get_ParentCUID", out, std::u16string()); }

  // IRepositoryCollection without an argument is a collection of IUnknown, which is why
  // `parameters` holds ComPtr<IUnknown> and not the parameter class.
  HRESULT get_Parameters(IRepositoryCollection<>** out) override {
    return answerItems("get_Parameters", out, parameters);
  }
  HRESULT get_CommandText(BSTR* out) override { return answer("get_CommandText", out, commandText); }

  std::u16string name;
  std::u16string description;
  std::u16string qualifiedName;
  std::u16string alias;
  std::u16string cuid;
  std::vector<ComPtr<IFieldDefinition>> fields;
  // Not owned, so the connection has to outlive the table. Tests also use it as the way from a
  // view's table to its connection, to change rights or the prompt mode.
  MemoryDataConnection* dataConnection;
  ComPtr<MemoryProperties> properties;
  std::vector<GUID> kinds;
  std::vector<ComPtr<IUnknown>> parameters;
  std::u16string commandText;
};

// One pair of fields. A join over two columns has two of these in MemoryJoin::links.
struct MemoryLink {
  ComPtr<IFieldDefinition> from;
  ComPtr<IFieldDefinition> to;
  std::int32_t linkOperator = 4;  // equal
};

class MemoryJoin final : public ComObject<ITableModelJoin>, MemoryObject {
 public:
  MemoryJoin(MemoryRepository& repository, std::vector<MemoryLink> links, std::int32_t type)
      : MemoryObject(repository), links(std::move(links)), type(type) {}
  HRESULT get_JoinType(std::int32_t* out) override { return answer("get_JoinType", out, type); }
  HRESULT get_Enforcement(std::int32_t* out) override { return answer("get_Enforcement", out, enforcement); }
  HRESULT get_FieldLinks(IRepositoryCollection<ITableModelFieldLink>** out) override;

  std::vector<MemoryLink> links;
  std::int32_t type;
  std::int32_t enforcement = 1;  // not enforced
};

// ---- Views ----

class MemoryElement final : public ComObject<IViewElement, IRepositoryObject>, MemoryObject {
 public:
  MemoryElement(MemoryRepository& repository, IViewTableModel& tableModel, std::u16string name);
  HRESULT get_Name(BSTR* out) override { return answer("get_Name", out, name); }
  HRESULT get_Description(BSTR* out) override { return answer("get_Description", out, description); }
  HRESULT get_Fields(IRepositoryCollection<IFieldDefinition>** out) override {
    return answerItems("get_Fields", out, fields);
  }
  HRESULT get_TableModel(IViewTableModel** out) override {
    return answer("get_TableModel", out, ComPtr<IViewTableModel>(&tableModel_));
  }
  HRESULT get_DisplayName(BSTR* out) override { return answer("get_DisplayName", out, name); }
  HRESULT get_Key(BSTR* out) override { return answer("get_Key", out, key); }
  HRESULT get_CUID(BSTR* out) override { return answer("get_CUID", out, key); }
  HRESULT get_ParentCUID(BSTR* out) override { return answer("get_ParentCUID", out, std::u16string()); }

  std::u16string name;
  std::u16string description;
  std::u16string key;
  std::vector<ComPtr<IFieldDefinition>> fields;

 private:
  // A plain reference on purpose of lifetime: the view holds its elements through ComPtr, and a
  // counted pointer back would form a cycle that is never freed.
  IViewTableModel& tableModel_;
};

// Carries fields and nothing to ask them by. The view is asked instead: GetFilterFields gets the
// filter as its argument.
class MemoryFilter final : public ComObject<IRowFilter> {
 public:
  explicit MemoryFilter(std::vector<ComPtr<IFieldDefinition>> fields) : fields(std::move(fields)) {}
  std::vector<ComPtr<IFieldDefinition>> fields;
};

// A view is also its own table model, with what the repository knows of both.
class MemoryView final : public ComObject<IRepositoryView, IRepositoryObject, IViewTableModel, IViewMetaData,
                                          ITableModelMetaData, IRowFilterSet, IRepositoryRights>,
                         MemoryObject {
 public:
  MemoryView(MemoryRepository& repository, std::u16string name);

  // The fields are shown under their own names.
  MemoryElement& addElement(std::u16string elementName, const std::vector<ComPtr<IFieldDefinition>>& shown);
  // Gives a reference, so the caller can still set the kind, the bounds and the default values
  // before the view is opened.
  MemoryParameter& addParameter(MemoryFieldDescription field);
  void addJoin(std::vector<MemoryLink> links, std::int32_t type);

  HRESULT get_TimeStamp(DATE* out) override { return answer("get_TimeStamp", out, timeStamp); }
  HRESULT get_Description(BSTR* out) override { return answer("get_Description", out, description); }
  HRESULT get_RestrictSecurityType(std::int32_t* out) override {
    return answer("get_RestrictSecurityType", out, securityRestriction);
  }
  HRESULT get_Elements(IRepositoryCollection<IViewElement>** out) override;

  HRESULT get_DisplayName(BSTR* out) override { return answer("get_DisplayName", out, name); }
  // The name also serves as key and CUID, so two views of one name can't be told apart by these.
  HRESULT get_Key(BSTR* out) override { return answer("get_Key", out, name); }
  HRESULT get_CUID(BSTR* out) override { return answer("get_CUID", out, name); }
  HRESULT get_ParentCUID(BSTR* out) override { return answer("get_ParentCUID", out, std::u16string()); }

  HRESULT get_Tables(IRepositoryCollection<IRepositoryTable>** out) override;
  HRESULT get_TableJoins(IRepositoryCollection<ITableModelJoin>** out) override;

  HRESULT FindObject(std::int32_t kind, std::int32_t option, BSTR id, IUnknown** object) override;
  HRESULT GetParameterFields(std::int32_t userId, std::int32_t option, IReportFields* usedFields,
                             IRepositoryCollection<>** fields) override;
  HRESULT GetRowFilters(std::int32_t userId, IReportFields* usedFields, IRowFilterSet** filters) override;
  HRESULT GetUsedFields(IFormulaFieldDefinition* formula, VARIANT_BOOL isDeep,
                        IRepositoryCollection<IFieldDefinition>** fields) override;
  HRESULT GetFilterFields(IRowFilter* filter, std::int32_t option,
                          IRepositoryCollection<IFieldDefinition>** fields) override;
  // Which right is asked for makes no difference. With usersWithoutRight = {7}, user 7 is refused
  // whatever the right and user 8 is granted it.
  HRESULT HasRight(std::int32_t, std::int32_t userId, VARIANT_BOOL* isGranted) override {
    return answer("HasRight", isGranted, !usersWithoutRight.contains(userId));
  }
  // Doesn't go through answer, so it isn't counted and a failure set for CheckAccess doesn't
  // change what the view gives.
  HRESULT CheckAccess(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_Filters(IRepositoryCollection<>** out) override { return answerItems("get_Filters", out, filters); }

  std::u16string name;
  std::u16string description;
  // A DATE counts in days. A test adds 1 to make the view newer than what a connection has loaded
  // already.
  DATE timeStamp = 46000;
  std::int32_t securityRestriction = 0;
  std::vector<ComPtr<MemoryElement>> elements;
  // Raw pointers: the view doesn't keep its tables alive.
  std::vector<MemoryTable*> tables;
  std::vector<ComPtr<MemoryJoin>> joins;
  std::vector<ComPtr<IUnknown>> parameters;
  bool hasParameters = true;  // otherwise it answers no collection at all
  std::vector<ComPtr<IUnknown>> filters;
  std::set<std::int32_t> usersWithoutRight;    // to see commands
  std::vector<std::u16string> lastUsedFields;  // the names that the engine asked parameters or filters for
  std::int32_t lastUser = 0;
};

// ---- All of it ----

class MemoryRepository {
 public:
  MemoryRepository();
  // Has to be defined where Classes is complete, since the unique_ptr below can't destroy an
  // incomplete type.
  ~MemoryRepository();
  // The objects refer to the repository that made them. A copy would share those objects, and
  // their calls would still be counted by the first one.
  MemoryRepository(const MemoryRepository&) = delete;

  // A connection of the ODBC driver, with a connection string of ODBC's.
  MemoryDataConnection& addDataConnection(std::u16string name, std::u16string_view connectionString);
  MemoryTable& addTable(MemoryDataConnection& dataConnection, std::u16string name,
                        const std::vector<MemoryFieldDescription>& fields);
  ComPtr<MemoryFormula> addFormula(MemoryFieldDescription field, std::u16string text, std::int32_t scope);
  MemoryView& addView(std::u16string name);

  // Calls of a function fail from now on, the given number of successes apart; with 0 they work again.
  // With S_FALSE, GetTableModelMetaData succeeds and gives no object.
  void fail(const std::string& function, std::uint32_t result, int successes = 0);
  // Runs in the middle of the function's next call, as a host's code can.
  void interrupt(const std::string& function, std::function<void()> action) {
    // One action is kept for each function, so setting another one replaces it.
    interruptions_[function] = std::move(action);
  }
  int count(const std::string& function) const;
  int countAll() const { return total_; }
  // Failures and interruptions stay as they are. A test can therefore arrange them first and start
  // counting from here.
  void forgetCalls() {
    counts_.clear();
    total_ = 0;
  }

  // ---- For its objects ----
  HRESULT called(const char* function);
  // The number is raised before it is used, so the first is "cuid-1". One counter serves the whole
  // repository, which keeps these ids distinct across fields and other objects.
  std::u16string newCuid() { return u"cuid-" + toText(static_cast<std::int64_t>(++lastCuid_)); }
  template <class Object>
  Object& keep(ComPtr<Object> object) {
    // Stored before the ComPtr argument goes away, so the returned reference stays valid as long
    // as the repository. The raw pointers between objects lean on this ownership.
    objects_.emplace_back(object->unknown());
    return *object;
  }
  ComPtr<IUnknown> find(std::u16string_view cuid) const;
  // Listing a second object under the same cuid replaces the first.
  void list(const std::u16string& cuid, ComPtr<IUnknown> object) { byCuid_[cuid] = std::move(object); }
  static MemoryRepository& current();

  // ---- Its server ----
  std::vector<std::u16string> logons;  // each as the server heard it
  HRESULT logonResult = S_OK;
  HRESULT clientLogonResult = S_OK;
  std::int32_t clientStatus = 0;
  // A test puts this id into usersWithoutRight to refuse the user that it runs as.
  std::int32_t userId = 7;
  int metaDataSessions = 0;

  // ---- The threads that call it ----
  int openScopes = 0;
  int scopes = 0;
  // A Windows locale id, such as 1031 for German in Germany.
  std::uint32_t locale = 0;

  // Doesn't own the views.
  std::map<std::u16string, MemoryView*> views;

 private:
  // With successes = 1 one call still gets through and the next one fails, which lets a test break
  // off in the middle of a list.
  struct Failure {
    HRESULT result;
    int successes;
  };

  std::map<std::string, int> counts_;
  std::map<std::string, Failure> failures_;
  std::map<std::string, std::function<void()>> interruptions_;
  int total_ = 0;
  int lastCuid_ = 0;
  std::vector<ComPtr<IUnknown>> objects_;
  std::map<std::u16string, ComPtr<IUnknown>> byCuid_;
  // Declared only, so that the class factories or whatever it holds stay out of this header.
  struct Classes;
  const std::unique_ptr<Classes> classes_;
};

// On failure `out` is left as the caller had it. The test is FAILED, so a success code such as
// S_FALSE doesn't keep the value from being written, and the result is then assignOut's own.
// Defined down here because repository_.called needs the complete MemoryRepository.
template <class Out, class Value>
HRESULT MemoryObject::answer(const char* function, Out* out, const Value& value) const {
  const HRESULT result = repository_.called(function);
  return FAILED(result) ? result : assignOut(out, value);
}

// The collection copies `items` and is made before the call is reported. When the getter is told
// to fail, it is simply released again and `out` isn't touched.
template <class Item>
HRESULT MemoryObject::answerItems(const char* function, IRepositoryCollection<Item>** out,
                                  const std::vector<ComPtr<Item>>& items) const {
  return answer(function, out, make<MemoryCollection<Item>>(repository_, items));
}

// Each field draws its own cuid and starts with an empty set of properties, and parentCuid stays
// empty. It stands below MemoryRepository because newCuid needs the complete class.
template <class Definition, class... More>
MemoryFieldOf<Definition, More...>::MemoryFieldOf(MemoryRepository& repository, std::int32_t kind,
                                                  MemoryFieldDescription field)
    : MemoryObject(repository),
      field(std::move(field)),
      cuid(repository.newCuid()),
      properties(make<MemoryProperties>(repository)),
      kind_(kind) {}

}  // namespace tv
