/*
 * Checks a table of classes that hands out factories, makes objects alone or as part of an outer
 * object, and writes the registry entries by which hosts find them. Most tests use a small table
 * defined here, and one makes a session through the engine's own. The fixture compares the
 * module's use count before and after a test, so a reference that leaks shows up as a failure.
 * Tests that register classes first point the registry at a temporary store.
 */
#include "module/class_table.h"

#include <gtest/gtest.h>
#include <tvplatform/registry.h>
#include <tvqe/session.h>

#include <new>
#include <thread>

#include "module/registration.h"
#include "temporary_directory.h"

using namespace std::string_literals;

namespace tv {
namespace {

struct IThing : IUnknown {
  static constexpr GUID iid = guid("0A9F3C52-8F06-4B0B-9A67-3D1C1D2B6E01");
  virtual int value() = 0;
};

class Thing : public ComObject<IThing> {
 public:
  int value() override { return 42; }
};

// The throwing constructor shows that a factory turns an exception into a result code instead of
// letting it reach the caller.
class Unmakeable : public ComObject<IThing> {
 public:
  Unmakeable() { throw std::bad_alloc(); }
  int value() override { return 0; }
};

// Answers for its own interface and leaves the rest to the part in it.
class Outer : public ComObject<ISupportErrorInfo> {
 public:
  HRESULT InterfaceSupportsErrorInfo(const GUID&) override { return S_FALSE; }
  HRESULT QueryInterface(const GUID& iid, void** object) override {
    // Only E_NOINTERFACE is passed on, so the outer object's own interfaces, IUnknown among them,
    // win over those of the part. The check for an empty part matters while the part is still
    // being made.
    const HRESULT result = ComObject::QueryInterface(iid, object);
    return result == E_NOINTERFACE && part ? part->QueryInterface(iid, object) : result;
  }

  // Has to be the part's inner IUnknown, which CreateInstance returns when given an outer object.
  // An ordinary interface of the part would send the question back to the outer object without
  // end.
  ComPtr<IUnknown> part;
};

constexpr GUID plainClass = guid("0A9F3C52-8F06-4B0B-9A67-3D1C1D2B6E02");
constexpr GUID aloneClass = guid("0A9F3C52-8F06-4B0B-9A67-3D1C1D2B6E03");
constexpr GUID brokenClass = guid("0A9F3C52-8F06-4B0B-9A67-3D1C1D2B6E04");

// Each row holds its own factory, which is why repeated requests give the same pointer.
// createAggregable accepts an outer object, createAlone refuses one.
constinit ClassEntry classes[] = {
    {plainClass, u"Test.Thing", u"Thing Class", u"Apartment", ClassFactory(createAggregable<Thing>)},
    {aloneClass, u"Test.Alone", u"Alone Class", u"Both", ClassFactory(createAlone<Thing>)},
    {brokenClass, u"Test.Broken", u"Broken Class", u"Both", ClassFactory(createAlone<Unmakeable>)},
};

ComPtr<IClassFactory> factoryOf(const GUID& classId) {
  ComPtr<IClassFactory> factory;
  // An ASSERT cannot stand in a function that returns a value, so a failure is only recorded here.
  EXPECT_EQ(getClassObject(classes, classId, IClassFactory::iid, factory.putVoid()), S_OK);
  return factory;
}

class ClassTable : public testing::Test {
 protected:
  // Runs after the test body has ended, when its local pointers have already released what they
  // held.
  void TearDown() override { EXPECT_EQ(ModuleUse::count(), usesBefore_); }

 private:
  const std::int32_t usesBefore_ = ModuleUse::count();
};

TEST_F(ClassTable, HandsOutOneFactoryForEachClass) {
  EXPECT_EQ(getClassObject(classes, plainClass, IClassFactory::iid, nullptr), E_POINTER);
  // Starts as something other than null, so that the check below proves the failed call cleared
  // it.
  void* nothing = this;
  EXPECT_EQ(getClassObject(classes, IThing::iid, IClassFactory::iid, &nothing), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(nothing, nullptr);
  EXPECT_EQ(getClassObject(classes, plainClass, IThing::iid, &nothing), E_NOINTERFACE);

  EXPECT_EQ(factoryOf(plainClass), factoryOf(plainClass));
  EXPECT_NE(factoryOf(plainClass), factoryOf(aloneClass));
}

TEST_F(ClassTable, KeepsTheModuleInUseWhileAnythingIsHeld) {
  const std::int32_t before = ModuleUse::count();
  ComPtr<IClassFactory> factory = factoryOf(plainClass);
  EXPECT_EQ(ModuleUse::count(), before + 1);
  factory->LockServer(true);
  ComPtr<IThing> thing;
  ASSERT_EQ(factory->CreateInstance(nullptr, IThing::iid, thing.putVoid()), S_OK);
  EXPECT_EQ(thing->value(), 42);
  // One use each for the factory, the lock and the object. Unlocking and dropping the factory
  // takes two away, and the object alone keeps the last.
  EXPECT_EQ(ModuleUse::count(), before + 3);
  factory->LockServer(false);
  factory.reset();
  EXPECT_EQ(ModuleUse::count(), before + 1);
}

TEST_F(ClassTable, MakesAnObjectAsPartOfAnother) {
  const auto outer = make<Outer>();
  IUnknown* const identity = outer.get();
  ASSERT_EQ(factoryOf(plainClass)->CreateInstance(identity, IUnknown::iid, outer->part.putVoid()), S_OK);

  // The outer object does not know IThing and asks its part. The pointer that comes back must
  // still lead to the outer object's identity, or the two would look like separate objects to a
  // client.
  const ComPtr<IThing> thing = query<IThing>(outer);
  ASSERT_TRUE(thing);
  EXPECT_EQ(thing->value(), 42);
  EXPECT_TRUE(isSameObject(thing.get(), identity));
}

TEST_F(ClassTable, ASessionWithinAnotherObjectKeepsThatAlive) {
  constexpr GUID sessionClass = guid("8EFEFBF7-2A45-424E-8A06-FC72647A17C6");
  ComPtr<IClassFactory> factory;
  ASSERT_EQ(getClassObject(classTable(), sessionClass, IClassFactory::iid, factory.putVoid()), S_OK);
  ComPtr<Outer> outer = make<Outer>();
  ASSERT_EQ(factory->CreateInstance(outer->unknown(), IUnknown::iid, outer->part.putVoid()), S_OK);

  const ComPtr<IQESession> session = query<IQESession>(outer);
  // From here only the session pointer holds the pair. Its references must count on the outer
  // object, since otherwise the outer object would go now and take the part with it.
  outer.reset();
  ComPtr<IQEProperty> property;
  ASSERT_EQ(session->CreateProperty(property.put()), S_OK);
  ComPtr<IQESession> sameSession;
  ASSERT_EQ(property->get_Session(sameSession.put()), S_OK);
  EXPECT_EQ(sameSession, session);
}

TEST_F(ClassTable, ReportsWhatCannotBeMade) {
  const auto outer = make<Outer>();
  // With an outer object only IUnknown may be asked for, so even plainClass refuses IThing there.
  const struct {
    GUID classId;
    IUnknown* outer;
    GUID iid;
    HRESULT result;
  } cases[] = {
      {aloneClass, outer.get(), IUnknown::iid, CLASS_E_NOAGGREGATION},
      {plainClass, outer.get(), IThing::iid, CLASS_E_NOAGGREGATION},
      {plainClass, nullptr, IClassFactory::iid, E_NOINTERFACE},
      {brokenClass, nullptr, IThing::iid, E_OUTOFMEMORY},
  };
  for (const auto& [classId, outerObject, iid, result] : cases) {
    // Set to a non-null value so that a factory which leaves the pointer untouched on failure is
    // caught.
    void* object = this;
    EXPECT_EQ(factoryOf(classId)->CreateInstance(outerObject, iid, &object), result);
    EXPECT_EQ(object, nullptr);
  }
  EXPECT_EQ(factoryOf(plainClass)->CreateInstance(nullptr, IThing::iid, nullptr), E_POINTER);
}

TEST_F(ClassTable, RegistersEveryClass) {
  const TemporaryDirectory store;
  useRegistryStore(store.path() / "user", store.path() / "machine");
  const std::u16string key = u"CLSID\\" + toText(aloneClass);
  const auto read = [](const std::u16string& path, std::u16string_view name = u"") {
    return readRegistryValue(RegistryRoot::classes, path, name);
  };
  // Registering must replace the whole key: a subkey that the new registration does not write may
  // not survive.
  writeRegistryValue(RegistryRoot::classes, key + u"\\Stale", u"", u"left from another version");

  // The path holds an equals sign, a semicolon, quotes and a line break, which must all come back
  // unchanged from the store.
  ASSERT_EQ(registerClasses(classes, u"/opt/a=b;\"c\"\n/tvqe.dll"), S_OK);
  GUID found;
  EXPECT_EQ(CLSIDFromProgID(u"Test.Thing", &found), S_OK);
  EXPECT_EQ(found, plainClass);
  // Both names lead to the class: the plain one, and the one with the version 2.7 added, to which
  // CurVer points.
  EXPECT_EQ(CLSIDFromProgID(u"Test.Alone.2.7", &found), S_OK);
  EXPECT_EQ(found, aloneClass);
  EXPECT_EQ(read(u"Test.Alone"), u"Alone Class");
  EXPECT_EQ(read(u"Test.Alone.2.7"), u"Alone Class");
  EXPECT_EQ(read(u"Test.Alone\\CurVer"), u"Test.Alone.2.7");
  EXPECT_EQ(read(key), u"Alone Class");
  EXPECT_EQ(read(key + u"\\ProgID"), u"Test.Alone.2.7");
  EXPECT_EQ(read(key + u"\\VersionIndependentProgID"), u"Test.Alone");
  EXPECT_EQ(read(key + u"\\InprocServer32"), u"/opt/a=b;\"c\"\n/tvqe.dll");
  EXPECT_EQ(read(key + u"\\InprocServer32", u"ThreadingModel"), u"Both");
  EXPECT_EQ(read(key + u"\\TypeLib"), u"{B95A75CD-88CF-46D6-949D-60EFEFA9D33C}");
  EXPECT_EQ(read(key + u"\\Version"), u"2.7");
  EXPECT_FALSE(registryKeyExists(RegistryRoot::classes, key + u"\\Stale"));

  ASSERT_EQ(unregisterClasses(classes), S_OK);
  for (const std::u16string& gone : {u"Test.Alone"s, u"Test.Alone.2.7"s, key})
    EXPECT_FALSE(registryKeyExists(RegistryRoot::classes, gone));
}

TEST_F(ClassTable, HostsFindAClassWhileItIsRegisteredAgain) {
  const TemporaryDirectory store;
  useRegistryStore(store.path() / "user", store.path() / "machine");
  // Registered once before the thread starts, so that the first read already has a value to find.
  ASSERT_EQ(registerClasses(classes, u"/opt/tvqe.dll"), S_OK);
  // Declared after the store, so it is stopped and joined before the directory is removed, even
  // when an ASSERT leaves the test early.
  std::jthread installer([](const std::stop_token& stop) {
    while (!stop.stop_requested()) registerClasses(classes, u"/opt/tvqe.dll");
  });
  const std::u16string key = u"CLSID\\" + toText(plainClass) + u"\\InprocServer32";
  // If registering deleted the key and then wrote it anew, some of these reads would fall into the
  // gap.
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(readRegistryValue(RegistryRoot::classes, key, u""), u"/opt/tvqe.dll") << i;
}

TEST_F(ClassTable, ReportsARegistrationThatFails) {
  useRegistryStore({}, {});
  EXPECT_TRUE(FAILED(registerClasses(classes, u"/opt/tvqe.dll")));
}

}  // namespace
}  // namespace tv
