/*
 * Exercises properties and their collections through the interfaces that hosts and scripts use,
 * and through the internal calls of the engine. The fixture makes both from the session link, and
 * a property can outlive its session. Values go in through put_Value, which converts them to the
 * type of the property; collections then find items by position, name or object, write them as
 * text, and turn them into driver records and back. Several tests pin down what remains after a
 * call is refused.
 */
#include "core/cqe_properties.h"
#include "core/cqe_range_value.h"
#include "core/driver_values.h"
#include "core/variants.h"
#include "engine/session/session_fixture.h"

namespace tv {
namespace {

constexpr auto readOnly = u"This property is currently in a read-only state and cannot be modified.";

struct Properties : SessionTest {
  // The value goes through put_Value, so it is converted to the given type like one from a host,
  // and a value that can't be converted fails the test right here.
  ComPtr<CQEProperty> property(const char16_t* name, Variant value = {}, QEValueTypeEnum type = QEUnknownValue) {
    auto made = make<CQEProperty>(session->sessionLink(), std::u16string(name), type);
    EXPECT_EQ(made->put_Value(value), S_OK);
    return made;
  }
  ComPtr<CQEProperties> collection(CollectionSettings settings = {}) {
    return make<CQEProperties>(session->sessionLink(), settings);
  }
  static std::u16string text(CQEProperties& list) {
    Bstr text;
    EXPECT_EQ(list.ToString(text.put()), S_OK);
    return text.str();
  }
  static std::u16string text(IQEProperty* property) {
    Variant value;
    // A refused read gives a text of its own, so that it can't be mistaken for an empty value.
    return SUCCEEDED(property->get_Value(&value)) ? std::u16string(VariantGetString(value)) : u"(refused)";
  }
  static std::vector<std::u16string> names(CQEProperties& list) {
    std::vector<std::u16string> names;
    for (const auto& item : itemsOf<IQEProperty>(&list)) {
      Bstr name;
      item->get_Name(name.put());
      names.push_back(name.str());
    }
    return names;
  }
};

using Names = std::vector<std::u16string>;

TEST_F(Properties, ValueIsConvertedToTheType) {
  const auto number = property(u"n", Variant(u"42"), QEInt32sValue);
  EXPECT_EQ(number->value().vt, VT_I4);
  EXPECT_EQ(number->value().lVal, 42);
  EXPECT_EQ(number->put_Value(Variant(u"abc")), DISP_E_TYPEMISMATCH);
  // A failed conversion doesn't keep the earlier 42; the property is empty afterwards.
  EXPECT_EQ(number->value().vt, VT_EMPTY);
}

TEST_F(Properties, ReferenceIsNotKeptAfterTheCall) {
  std::int32_t number = 7;
  VARIANT reference{};
  reference.vt = VT_BYREF | VT_I4;
  reference.byref = &number;
  const auto kept = make<CQEProperty>(session->sessionLink());
  EXPECT_EQ(kept->put_Value(reference), S_OK);
  // The property must have copied the 7 out of the reference; if it had kept the pointer, it would
  // now show 8.
  number = 8;
  EXPECT_EQ(kept->value().vt, VT_I4);
  EXPECT_EQ(kept->value().lVal, 7);
  reference.byref = nullptr;
  EXPECT_EQ(kept->put_Value(reference), E_INVALIDARG);
  // A reference to nothing is refused, and the 7 is gone too: the value now has the type VT_ERROR.
  EXPECT_EQ(kept->value().vt, VT_ERROR);
}

TEST_F(Properties, SomeAttributesStayOnceSet) {
  const auto it = property(u"a");
  constexpr std::int32_t lasting = QEPropAttribute_ReadOnlyValue | QEPropAttribute_Password;
  EXPECT_EQ(it->put_Attributes(lasting | QEPropAttribute_DoNotPersist), S_OK);
  // Writing 0 clears only the DoNotPersist bit; the read-only and password bits can be set but not
  // taken back.
  EXPECT_EQ(it->put_Attributes(0), S_OK);
  std::int32_t attributes = 0;
  it->get_Attributes(&attributes);
  EXPECT_EQ(attributes, lasting);

  EXPECT_EQ(it->put_Value({}), QE_E_READ_ONLY);
  EXPECT_EQ(errorText(), readOnly);
  // This write still succeeds because the members are locked only once it is done. The name and
  // the attributes themselves are refused from then on.
  EXPECT_EQ(it->put_Attributes(QEPropAttribute_ReadOnlyMembers), S_OK);
  EXPECT_EQ(it->put_Name(nullptr), QE_E_READ_ONLY);
  EXPECT_EQ(it->put_Attributes(0), QE_E_READ_ONLY);
}

// Nobody has looked for a name before the first one leaves.
TEST_F(Properties, NameLeavesWithTheFirstItemThatHasIt) {
  const auto list = collection({.allowDuplicateNames = true});
  for (const auto* const name : {u"a", u" A ", u"b"}) list->addObject(property(name).get());
  ASSERT_EQ(list->Remove(Variant(0)), S_OK);
  // The second item, " A ", has the same name once blanks and case are ignored, but it doesn't
  // inherit the entry of the first. The name is free until another item joins with it.
  EXPECT_FALSE(findItem<IQEProperty>(list.get(), Variant(u"a")));
  const auto latest = property(u"a");
  list->addObject(latest.get());
  EXPECT_EQ(findItem<IQEProperty>(list.get(), Variant(u"a")), latest);
  EXPECT_TRUE(findItem<IQEProperty>(list.get(), Variant(u"b")));
}

TEST_F(Properties, PasswordCanOnlyBeWritten) {
  // The value is written before the attribute is set, and the attribute then hides it from reading
  // but doesn't erase it.
  const auto password = property(u"PWD", Variant(u"secret"));
  password->put_Attributes(QEPropAttribute_Password);
  Variant value;
  EXPECT_EQ(password->get_Value(&value), QE_E_WRITE_ONLY);
  EXPECT_EQ(value.vt, VT_EMPTY);
  EXPECT_EQ(errorText(), u"This value is write-only.");

  const auto list = collection();
  list->addObject(password.get());
  // The text form still lists the name, with nothing after the equals sign, and a copy of the
  // property arrives without the value.
  EXPECT_EQ(text(*list), u"PWD=");
  EXPECT_EQ(CopyProperty(password.get(), session->sessionLink())->value().vt, VT_EMPTY);

  // The driver needs it.
  const auto record = PropertyToDbProperty(password.get(), session->session());
  EXPECT_EQ(textOf(static_cast<const char16_t*>(record->value->data)), u"secret");
}

TEST_F(Properties, ItemsAreFoundByPositionNameLocalizedNameAndObject) {
  const auto list = collection();
  const auto server = property(u" Server ");
  const auto user = property(u"User");
  user->put_LocalizedName(Bstr(u"Benutzer").get());
  list->Add(server.get());
  list->Add(user.get());

  // Names match without regard to case and outer blanks, while a localized name ignores case only,
  // so " benutzer" isn't found. The large unsigned index must not wrap to a negative or small
  // position. An object is recognized through another of its interfaces, here ISupportErrorInfo. A
  // double is no index, even where 1.0 would name an existing position.
  const struct {
    Variant index;
    HRESULT result;
    IQEProperty* item;
  } cases[] = {
      {variant(0), S_OK, server.get()},
      {Variant(1), S_OK, user.get()},
      {Variant(2), DISP_E_BADINDEX, nullptr},
      {Variant(-1), DISP_E_BADINDEX, nullptr},
      {Variant(std::uint32_t{4'000'000'000}), DISP_E_BADINDEX, nullptr},
      {Variant(u"server"), S_OK, server.get()},
      {Variant(u"  USER "), S_OK, user.get()},
      {Variant(u"benutzer"), S_OK, user.get()},
      {Variant(u" benutzer"), DISP_E_BADINDEX, nullptr},
      {Variant(u""), DISP_E_BADINDEX, nullptr},
      {Variant(static_cast<ISupportErrorInfo*>(user.get())), S_OK, user.get()},
      {Variant(1.0), DISP_E_BADINDEX, nullptr},
  };
  for (const auto& c : cases) {
    // A new pointer for each case makes sure that a failed lookup is seen to leave null, not the
    // item of the case before.
    ComPtr<IQEProperty> item;
    EXPECT_EQ(list->get_Item(c.index, item.put()), c.result);
    EXPECT_EQ(item.get(), c.item);
  }
}

TEST_F(Properties, NamesClashWithoutRegardToCaseAndBlanks) {
  const auto list = collection();
  EXPECT_EQ(list->Add(property(u" Ab ").get()), S_OK);
  EXPECT_EQ(list->Add(property(u"aB").get()), QE_E_READ_ONLY);
  // The message shows the name in the form used for comparing, trimmed and in lower case, not as
  // either property spells it.
  EXPECT_EQ(errorText(), u"This object or one with the name 'ab' already exists in the collection.");
  EXPECT_EQ(list->size(), 1u);

  const auto tolerant = collection({.allowDuplicateNames = true});
  const auto first = property(u"a", Variant(u"1"));
  tolerant->Add(first.get());
  tolerant->Add(property(u"A", Variant(u"2")).get());
  // With duplicates allowed, the first item to join owns the name, so the value found is 1 and not
  // 2.
  EXPECT_EQ(text(tolerant->findProperty(u"a").get()), u"1");
  tolerant->Remove(Variant(first->unknown()));
  // The second item stays in the list, but can't be found by the name that left with the first.
  EXPECT_FALSE(tolerant->findProperty(u"a"));
  EXPECT_EQ(tolerant->size(), 1u);
}

TEST_F(Properties, RenamedItemKeepsTheNameItJoinedWithUntilItLeaves) {
  const auto list = collection();
  const auto it = property(u"old");
  list->Add(it.get());
  it->put_Name(Bstr(u"new").get());
  // The list goes by the name the item had when it was added. Renaming neither moves the entry nor
  // adds one, and removal has to clear the old name, not the current one.
  EXPECT_EQ(list->findProperty(u"old").get(), it.get());
  EXPECT_FALSE(list->findProperty(u"new"));
  EXPECT_EQ(list->Remove(Variant(0)), S_OK);
  EXPECT_FALSE(list->findProperty(u"old"));
}

TEST_F(Properties, ReadOnlyListRefusesHosts) {
  const auto list = collection({.readOnlyMembers = true});
  // The engine's own addObject gets past the lock that stops Add, so read-only lists can still be
  // filled from inside.
  list->addObject(property(u"a").get());
  EXPECT_EQ(list->Add(property(u"b").get()), QE_E_READ_ONLY);
  EXPECT_EQ(list->Remove(Variant(0)), QE_E_READ_ONLY);
  EXPECT_EQ(list->RemoveAll(), QE_E_READ_ONLY);
  EXPECT_EQ(errorText(), readOnly);
  // The lock is tested before the argument: a null text gives the read-only error too.
  EXPECT_EQ(list->FromString(nullptr), QE_E_READ_ONLY);
  EXPECT_EQ(list->size(), 1u);
}

TEST_F(Properties, SystemPropertyIsAddedOnceAndCannotBeRemoved) {
  constexpr SystemProperty poolSize{219, 220, QEInt32uValue};
  const auto list = collection();
  list->addPropertyById(poolSize, Variant(-1));
  // A second addition under the same id is ignored, so the value stays -1 and doesn't become 5.
  list->addPropertyById(poolSize, Variant(5));
  EXPECT_EQ(names(*list), Names{u"Record Pool Size"});
  EXPECT_EQ(list->getInt32ValueById(219, 0), -1);
  EXPECT_EQ(list->Remove(Variant(0)), QE_E_CANNOT_REMOVE);
  EXPECT_EQ(errorText(), u"The specified item cannot be removed from the collection.");
  // The protection belongs to the membership in this list: the same item can be removed from a
  // clone. RemoveAll isn't stopped by it either.
  EXPECT_EQ(list->clone(session->sessionLink())->Remove(Variant(0)), S_OK);
  EXPECT_EQ(list->RemoveAll(), S_OK);
  EXPECT_EQ(list->size(), 0u);
}

TEST_F(Properties, EnumeratorKeepsWhatWasThere) {
  const auto list = collection();
  list->Add(property(u"a").get());
  list->Add(property(u"b").get());
  ComPtr<IUnknown> unknown;
  ASSERT_EQ(list->get__NewEnum(unknown.put()), S_OK);
  // The enumerator took its items when it was created, so emptying the list afterwards doesn't
  // shorten it.
  list->RemoveAll();
  Variant items[3];
  std::uint32_t fetched = 0;
  // Three items are asked for and two exist, so Next reports S_FALSE together with the number it
  // delivered.
  EXPECT_EQ(query<IEnumVARIANT>(unknown)->Next(3, items, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 2u);
}

TEST_F(Properties, TextFormReadsBackUnchanged) {
  const auto list = collection();
  list->Add(property(u"A", Variant(u"x")).get());
  list->Add(property(u"B", Variant(5)).get());
  EXPECT_EQ(text(*list), u"A=x;;B=5");
  // A leading blank and a semicolon inside the value would be lost or split the text if they were
  // written without protection.
  list->Add(property(u"C", Variant(u" y;z")).get());
  const std::u16string written = text(*list);
  // Reading replaces the contents; if it added to them, the text compared next would differ.
  EXPECT_EQ(list->FromString(Bstr(written).get()), S_OK);
  EXPECT_EQ(text(*list), written);
  EXPECT_EQ(text(list->findProperty(u"C").get()), u" y;z");

  EXPECT_EQ(list->FromString(Bstr(u"a=1;a=2;b").get()), S_OK);
  // Of two entries with one name the later wins, and an entry without an equals sign, like b, is
  // accepted.
  EXPECT_EQ(text(list->findProperty(u"a").get()), u"2");
  EXPECT_EQ(list->FromString(Bstr(u"a= \"x\"").get()), E_FAIL);
  // A text that can't be read leaves the list empty, not with the items it had before.
  EXPECT_EQ(list->size(), 0u);
}

TEST_F(Properties, FlattenPutsTheChildrenOfEveryMatchInPlaceOfTheList) {
  const auto list = collection({.allowDuplicateNames = true});
  // The list inside this helper hides the outer one of the same name: the children go into the new
  // parent's own collection.
  const auto withChildren = [&](const char16_t* name, std::initializer_list<const char16_t*> children) {
    const auto parent = property(name);
    ComPtr<IQEProperties> list;
    parent->get_ChildProperties(list.put());
    for (const char16_t* child : children) list->Add(property(child).get());
    return parent;
  };
  const auto outer = property(u"Outer");
  ComPtr<IQEProperties> nested;
  outer->get_ChildProperties(nested.put());
  nested->Add(withChildren(u"Group", {u"a", u"b"}).get());
  list->Add(outer.get());
  list->Add(withChildren(u"group", {u"c"}).get());

  EXPECT_EQ(list->Flatten(Bstr(u"GROUP").get()), S_OK);
  // One match lies below Outer and one stands in the list itself. Outer isn't a match, yet it
  // disappears as well, and the order of the children follows the order of the matches.
  EXPECT_EQ(names(*list), (Names{u"a", u"b", u"c"}));
  EXPECT_EQ(list->Flatten(Bstr(u"none").get()), S_FALSE);
  EXPECT_EQ(list->Flatten(nullptr), E_INVALIDARG);
}

TEST_F(Properties, DriverFormAndBackIsEqual) {
  const auto list = collection();
  const auto group = property(u"Group", Variant(3), QEInt32sValue);
  ComPtr<IQEProperties> children;
  group->get_ChildProperties(children.put());
  SafeArray numbers(VT_VARIANT, 2);
  // Detaching hands the content of the Variant to the array, which frees it with its other
  // elements; a plain copy would leave it with two owners.
  ArrayAccess<VARIANT>(numbers.get())[0] = Variant(1).detach();
  ArrayAccess<VARIANT>(numbers.get())[1] = Variant(2).detach();
  children->Add(property(u"List", Variant(std::move(numbers), VT_VARIANT)).get());
  // The range starts after 1, which is itself excluded, and has no end value. Both facts must
  // survive the trip.
  const auto range = make<CQERangeValue>(session->sessionLink(), RangeEnd{Variant(1), false}, RangeEnd{});
  children->Add(property(u"Range", Variant(range->unknown())).get());
  group->put_Attributes(QEPropAttribute_ReadOnlyMembers | QEPropAttribute_MandatoryValue);
  list->Add(group.get());

  const auto records = PropertiesToDbPropertyCollection(list.get(), session->session());
  const auto back = collection();
  back->assignFromDbPropertyCollection(*records.get());
  ASSERT_EQ(names(*back), Names{u"Group"});
  // The attributes must come back with the value, here beside an item that also has children.
  const auto copy = engineObject<CQEProperty>(back->item(0));
  EXPECT_EQ(copy->value().lVal, 3);
  EXPECT_TRUE(copy->has(QEPropAttribute_MandatoryValue));

  ComPtr<IQEProperties> copiedChildren;
  copy->get_ChildProperties(copiedChildren.put());
  ComPtr<IQEProperty> item;
  ASSERT_EQ(copiedChildren->get_Item(Variant(u"list"), item.put()), S_OK);
  Variant value;
  item->get_Value(&value);
  ASSERT_TRUE(VariantIsArray(value));
  EXPECT_EQ(SafeArrayElements(VariantGetArray(value))[1].lVal, 2);
  ASSERT_EQ(copiedChildren->get_Item(Variant(u"range"), item.put()), S_OK);
  item->get_Value(value.put());
  const auto copiedRange = query<IQERangeValue>(VariantGetInterface(value));
  ASSERT_TRUE(copiedRange);
  EXPECT_EQ(startOf(copiedRange.get()).value.lVal, 1);
  EXPECT_FALSE(startOf(copiedRange.get()).isInclusive);
  // The range that comes back is a locked copy, unlike the one that was put in.
  EXPECT_EQ(copiedRange->put_EndValue({}), QE_E_READ_ONLY);
}

TEST_F(Properties, DriversGetIntegersOf64Bits) {
  const auto list = collection();
  Variant port;
  port.vt = VT_I8;
  // The number doesn't fit into 32 bits, so a cut on the way to the driver would show in the text
  // compared below.
  port.llVal = -5'000'000'000;
  list->Add(property(u"Port", port).get());
  const auto records = PropertiesToDbPropertyCollection(list.get(), session->session());
  ASSERT_EQ(records->count, 1u);
  EXPECT_EQ(VariantToString(DriverValueToVariant(*records->items[0]->value, session->session())), u"-5000000000");
}

TEST_F(Properties, ValueThatNoDriverTakesKeepsNoOtherBack) {
  const auto list = collection();
  list->Add(property(u"Wide", Variant(SafeArray(VT_I8, 2), VT_I8)).get());
  const auto range = make<CQERangeValue>(session->sessionLink());
  // The range is its own end value; a conversion that followed it blindly would not return.
  range->put_EndValue(Variant(range->unknown()));
  list->Add(property(u"Endless", Variant(range->unknown())).get());
  list->Add(property(u"Port", Variant(80)).get());
  const auto records = PropertiesToDbPropertyCollection(list.get(), session->session());
  // The 64-bit array and the endless range are left out one by one, and the harmless property
  // still gets through.
  ASSERT_EQ(records->count, 1u);
  EXPECT_EQ(textOf(records->items[0]->name), u"Port");
  // This breaks the circle of references; otherwise the range would keep itself alive.
  range->put_EndValue({});
}

TEST_F(Properties, NoneStandsBelowItself) {
  const auto outer = property(u"outer");
  const auto inner = property(u"inner");
  ComPtr<IQEProperties> inOuter;
  ComPtr<IQEProperties> inInner;
  outer->get_ChildProperties(inOuter.put());
  inner->get_ChildProperties(inInner.put());
  EXPECT_EQ(inOuter->Add(inner.get()), S_OK);
  // The outer property already stands above the inner one, so adding it would close a circle. The
  // next line tries the shortest circle, a property directly below itself.
  EXPECT_EQ(inInner->Add(outer.get()), E_INVALIDARG);
  EXPECT_EQ(inInner->Add(inner.get()), E_INVALIDARG);
}

TEST_F(Properties, WorkWithoutTheirSession) {
  const auto it = property(u"a");
  it->put_Attributes(QEPropAttribute_Password);
  session.reset();
  EXPECT_EQ(it->put_Value(Variant(5)), S_OK);
  // The missing pointer is reported before the write-only rule, which this property would break as
  // well.
  EXPECT_EQ(it->get_Value(nullptr), E_POINTER);
}

TEST_F(Properties, ChildrenOfASessionsOwnPropertyDoNotKeepItAlive) {
  ComPtr<IQEProperties> properties;
  ComPtr<IQEProperties> children;
  session->get_Properties(properties.put());
  const auto it = property(u"a");
  properties->Add(it.get());
  // Asking for the children is the point here: the collection handed out must not leave a
  // reference to the session behind in the property.
  it->get_ChildProperties(children.put());
  children.reset();
  properties.reset();
  session.reset();
  ComPtr<IQESession> owner;
  // The property is still held by this test, but its session is gone, so it can't name an owner.
  EXPECT_EQ(it->get_Session(owner.put()), E_UNEXPECTED);
}

TEST_F(Properties, ScriptReachesThemByName) {
  const auto list = collection();
  list->Add(property(u"Server", Variant(u"alpha")).get());
  IDispatch* const script = static_cast<IQEProperties*>(list.get());

  const auto call = [](IDispatch* object, const char16_t* name, std::uint16_t kind, Variant argument) {
    std::int32_t id = 0;
    EXPECT_EQ(object->GetIDsOfNames({}, &name, 1, 0, &id), S_OK);
    std::int32_t put = DISPID_PROPERTYPUT;
    // A property put needs its argument named DISPID_PROPERTYPUT, as IDispatch demands; with a
    // get, the count of named arguments is 0 and the id is ignored. An empty argument stands for
    // none.
    DISPPARAMS arguments{&argument, &put, argument.vt == VT_EMPTY ? 0u : 1u, kind == DISPATCH_PROPERTYPUT ? 1u : 0u};
    Variant result;
    EXPECT_EQ(object->Invoke(id, {}, 0, kind, &arguments, &result, nullptr, nullptr), S_OK);
    return result;
  };
  // Scripts may write member names in other case, so "item" has to reach the member Item.
  const Variant item = call(script, u"item", DISPATCH_PROPERTYGET, Variant(u"SERVER"));
  ASSERT_EQ(item.vt, VT_DISPATCH);
  call(item.pdispVal, u"Value", DISPATCH_PROPERTYPUT, Variant(u"beta"));
  EXPECT_EQ(VariantGetString(call(item.pdispVal, u"Value", DISPATCH_PROPERTYGET, {})), u"beta");
}

}  // namespace
}  // namespace tv
