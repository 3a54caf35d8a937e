/*
 * Implements the report engine's interfaces with plain objects that keep their state in public
 * members, so that a test can fill or inspect them directly while the code under test goes through
 * COM. Property bags and connection information describe a connection; joins hold field links, and
 * links hold fields, all by counted references. Getters hand out new strings or added references
 * that the caller has to release. RegisteredClass lets such a class be created by its class id.
 */
#pragma once

#include <tvplatform/object.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/joins.h>
#include <tvqe/report_engine.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "module/class_factory.h"

// Stand-ins for the report engine's objects.
namespace tv {

// Makes a class known to the process for as long as this object lives.
template <class Class>
class RegisteredClass {
 public:
  // The members are initialized before this body runs, so the factory is complete when the process
  // learns of it. It is a member and not a heap object, so the registration must end before it
  // does, which the destructor sees to.
  explicit RegisteredClass(const GUID& classId) { CoRegisterClassObject(classId, &factory_, &cookie_); }
  ~RegisteredClass() { CoRevokeClassObject(cookie_); }
  // A copy would revoke the same cookie a second time.
  RegisteredClass(const RegisteredClass&) = delete;

 private:
  ClassFactory factory_{createAlone<Class>};
  std::uint32_t cookie_ = 0;
};

// Keeps named values in the order in which they were first put. The typed getters convert nothing:
// a value of another type, or a name that isn't there, is E_FAIL.
class ReportBag final : public ComObject<IQTVPropertyBag> {
 public:
  using Values = std::vector<std::pair<std::u16string, Variant>>;

  ReportBag() = default;
  explicit ReportBag(Values values) : values(std::move(values)) {}

  // A missing name is no error here: the caller gets S_OK and an empty variant, unlike with the
  // typed getters below.
  HRESULT get_Value(BSTR name, VARIANT* value) override {
    *value = Variant(get(view(name))).detach();
    return S_OK;
  }
  HRESULT put_Value(BSTR name, VARIANT value) override {
    put(view(name), Variant(value));
    return S_OK;
  }
  HRESULT get_Names(IQTVNames** names) override {
    *names = make<Names>(values).detach();
    return S_OK;
  }
  HRESULT put_Text(BSTR name, BSTR text) override { return put_Value(name, Variant(view(text))); }
  HRESULT get_Text(BSTR name, BSTR* text) override {
    const Variant value = get(view(name));
    if (value.vt != VT_BSTR) return E_FAIL;
    *text = Bstr(view(value.bstrVal)).detach();
    return S_OK;
  }
  HRESULT put_Bag(BSTR name, IQTVPropertyBag* bag) override { return put_Value(name, Variant(bag)); }
  HRESULT get_Bag(BSTR name, IUnknown** bag) override {
    const Variant value = get(view(name));
    // A missing name gives an empty variant, whose type is VT_EMPTY, so it fails here as well.
    if (value.vt != VT_UNKNOWN) return E_FAIL;
    ComPtr<IUnknown>(value.punkVal).copyTo(bag);
    return S_OK;
  }
  HRESULT get_Bool(BSTR name, VARIANT_BOOL* isSet) override {
    const Variant value = get(view(name));
    if (value.vt != VT_BOOL) return E_FAIL;
    *isSet = value.boolVal;
    return S_OK;
  }

  Variant get(std::u16string_view name) const {
    // Names are compared exactly, including case, and the first match counts.
    const auto found = std::ranges::find(values, name, &Values::value_type::first);
    return found == values.end() ? Variant() : found->second;
  }
  void put(std::u16string_view name, Variant value) {
    const auto found = std::ranges::find(values, name, &Values::value_type::first);
    // A known name keeps its position and only its value changes; a new one goes to the end.
    // Putting a, b and then a again leaves the order a, b.
    if (found != values.end()) found->second = std::move(value);
    else values.emplace_back(name, std::move(value));
  }

  Values values;

 private:
  class Names final : public ComObject<IQTVNames> {
   public:
    explicit Names(Values values) : values_(std::move(values)) {}
    HRESULT get_Count(std::int32_t* count) override {
      *count = static_cast<std::int32_t>(values_.size());
      return S_OK;
    }
    HRESULT get_Name(std::int32_t position, BSTR* name) override {
      *name = Bstr(values_[static_cast<std::size_t>(position)].first).detach();
      return S_OK;
    }

   private:
    const Values values_;
  };
};

// The texts and the kind are set directly by tests. The bag of attributes is handed out itself and
// not as a copy, so what a caller puts into it shows up in attributes.
class ReportConnectionInfo final : public ComObject<IQTVConnectionInfo> {
 public:
  HRESULT get_UserId(BSTR* text) override {
    *text = Bstr(userId).detach();
    return S_OK;
  }
  HRESULT get_StoredPassword(BSTR* text) override {
    *text = Bstr(storedPassword).detach();
    return S_OK;
  }
  HRESULT get_Attributes(IQTVPropertyBag** bag) override {
    ComPtr<IQTVPropertyBag>(attributes).copyTo(bag);
    return S_OK;
  }
  HRESULT get_Kind(std::int32_t* value) override {
    *value = kind;
    return S_OK;
  }
  HRESULT put_Kind(std::int32_t value) override {
    kind = value;
    return S_OK;
  }

  std::u16string userId;
  std::u16string storedPassword;
  std::int32_t kind = 0;
  ComPtr<ReportBag> attributes = make<ReportBag>();
};

// Any of the report engine's collections. It keeps references of its own.
template <class Interface, class Item>
class ReportCollection : public ComObject<Interface> {
 public:
  HRESULT get_Item(std::int32_t position, Item** item) override {
    // The sign is tested first because the cast would turn -1 into a huge number. With two items,
    // positions 0 and 1 are valid and 2 is E_INVALIDARG.
    if (position < 0 || static_cast<std::size_t>(position) >= items.size()) return E_INVALIDARG;
    items[static_cast<std::size_t>(position)].copyTo(item);
    return S_OK;
  }
  HRESULT get_Count(std::int32_t* count) override {
    *count = static_cast<std::int32_t>(items.size());
    return S_OK;
  }
  HRESULT Add(Item* item) override {
    items.emplace_back(item);
    return S_OK;
  }

  std::vector<ComPtr<Item>> items;
};

class ReportFields final : public ReportCollection<IReportFields, IUnknown> {
 public:
  HRESULT Find(BSTR, std::int32_t, std::int32_t, std::int32_t*) override { return E_NOTIMPL; }
};
using ReportFieldLinks = ReportCollection<IReportFieldLinks, IReportFieldLink>;
using ReportTableJoins = ReportCollection<IReportTableJoins, IReportTableJoin>;

class ReportDatabaseField final : public ComObject<IReportDatabaseField> {
 public:
  ReportDatabaseField(std::u16string table, std::u16string name) : table_(std::move(table)), name_(std::move(name)) {}
  // The same name is given whichever form of it the caller asks for.
  HRESULT get_Name(std::int32_t, BSTR* name) override { return give(name_, name); }
  HRESULT get_TableAlias(BSTR* alias) override { return give(table_, alias); }

 private:
  static HRESULT give(const std::u16string& text, BSTR* target) {
    *target = Bstr(text).detach();
    return S_OK;
  }

  const std::u16string table_;
  const std::u16string name_;
};

// One comparison between two fields. Either side may be null, which is how a link looks before its
// fields are put.
class ReportFieldLink final : public ComObject<IReportFieldLink> {
 public:
  HRESULT get_FromField(IUnknown** field) override { return give(from, field); }
  HRESULT put_FromField(IUnknown* field) override { return take(from, field); }
  HRESULT get_ToField(IUnknown** field) override { return give(to, field); }
  HRESULT put_ToField(IUnknown* field) override { return take(to, field); }
  HRESULT get_LinkOperator(QELinkOperatorEnum* value) override {
    *value = comparison;
    return S_OK;
  }
  HRESULT put_LinkOperator(QELinkOperatorEnum value) override {
    comparison = value;
    return S_OK;
  }

  ComPtr<IUnknown> from;
  ComPtr<IUnknown> to;
  QELinkOperatorEnum comparison = QEEqualLink;
  // What the field getters return while there is no field. With S_OK the caller gets success and a
  // null pointer; a test sets a failure here to try the other way to say the same.
  HRESULT answerWithoutField = S_OK;

 private:
  HRESULT give(const ComPtr<IUnknown>& field, IUnknown** target) const {
    // The target is written in both cases, so it holds null when the answer is a failure.
    field.copyTo(target);
    return field ? S_OK : answerWithoutField;
  }
  static HRESULT take(ComPtr<IUnknown>& field, IUnknown* value) {
    // The new reference is taken before the old one is dropped, and null clears the field.
    field = ComPtr<IUnknown>(value);
    return S_OK;
  }
};

// Joins two tables by their aliases. The enforcement has no setter in the class, so tests write
// the member directly.
class ReportTableJoin final : public ComObject<IReportTableJoin> {
 public:
  HRESULT get_FromTableAlias(BSTR* alias) override { return give(from, alias); }
  HRESULT put_FromTableAlias(BSTR alias) override { return take(from, view(alias)); }
  HRESULT get_ToTableAlias(BSTR* alias) override { return give(to, alias); }
  HRESULT put_ToTableAlias(BSTR alias) override { return take(to, view(alias)); }
  HRESULT get_FieldLinks(IReportFieldLinks** target) override {
    links.copyTo(target);
    return S_OK;
  }
  HRESULT put_FieldLinks(IReportFieldLinks* value) override { return take(links, ComPtr<IReportFieldLinks>(value)); }
  HRESULT get_JoinType(QEJoinTypeEnum* value) override {
    *value = type;
    return S_OK;
  }
  HRESULT put_JoinType(QEJoinTypeEnum value) override { return take(type, value); }
  HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* value) override {
    *value = enforced;
    return S_OK;
  }

  std::u16string from;
  std::u16string to;
  QEJoinTypeEnum type = QEInnerJoin;
  QETableJoinEnforcedEnum enforced = QETableJoinEnforcedNotEnforced;
  // Every join starts with an empty collection of its own, so get_FieldLinks gives something to
  // add to without a put_FieldLinks before it.
  ComPtr<IReportFieldLinks> links = make<ReportFieldLinks>();

 private:
  static HRESULT give(const std::u16string& text, BSTR* target) {
    *target = Bstr(text).detach();
    return S_OK;
  }
  // Needs only that the member can be assigned from the value, so one function serves aliases,
  // enums and the reference to the links.
  template <class Member, class Value>
  static HRESULT take(Member& member, const Value& value) {
    member = value;
    return S_OK;
  }
};

}  // namespace tv
