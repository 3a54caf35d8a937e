/*
 * Checks the conversion between a report's connection description and an engine connection, in
 * both directions, through the utility object that the class table hands out. The fixture
 * redirects the registry to a temporary directory, writes the key for stored passwords there and
 * describes a connection that names the scripted driver. toConnection() and toDescription() run
 * the two conversions, and logonValue() and described() read single values from what they made.
 * Much of the checking is about which passwords are carried over and what a failed conversion
 * leaves behind.
 */
#include <tvplatform/registry.h>
#include <tvqe/util.h>

#include "core/getters.h"
#include "engine/report_objects.h"
#include "engine/session/connection_fixture.h"
#include "module/class_table.h"
#include "temporary_directory.h"

namespace tv {
namespace {

// "s3cret" under this key.
constexpr char16_t key[] = u"000102030405060708090A0B0C0D0E0F";
constexpr char16_t stored[] = u"AAECAwQFBgcICQoL4F/EvANv8PcccBJ4opSqdGy+TTRGgg==";

struct ConnectionDescription : ConnectionTest {
  ConnectionDescription() {
    // Has to come before the write below, so that the key lands in the temporary store.
    useRegistryStore(store.path() / "user", store.path() / "machine");
    EXPECT_EQ(writeRegistryValue(RegistryRoot::currentUser, u"Software\\Orvella\\10.2\\Tavrin Reports\\QueryEngine",
                                 u"StoredPasswordKey", key),
              S_OK);
    ComPtr<IClassFactory> factory;
    constexpr GUID utilClass = guid("B138AA88-A4B7-447B-B1DC-6C87774C63CD");
    EXPECT_EQ(getClassObject(classTable(), utilClass, IClassFactory::iid, factory.putVoid()), S_OK);
    EXPECT_EQ(factory->CreateInstance(nullptr, IQEUtil::iid, util.putVoid()), S_OK);

    // The conversion writes this kind itself in the other direction, and a description of kind 4
    // is refused with E_UNEXPECTED.
    info->kind = 5;
    info->attributes->values = {{u"Database DLL", Variant(driver.name())}};
  }

  void putBag(const char16_t* name, ReportBag::Values values) {
    info->attributes->put(name, Variant(static_cast<IUnknown*>(make<ReportBag>(std::move(values)).get())));
  }
  HRESULT toConnection(bool withPassword = false) {
    // Emptied first, so that a connection found here after a failure could only come from this
    // call. The helper fails() relies on that.
    converted.reset();
    return util->ConvertIQTVConnectionInfoToIQEConnection(session.get(), info.get(), withPassword ? VARIANT_TRUE : 0,
                                                          converted.put());
  }
  HRESULT toDescription(bool withPassword = false) {
    // A pointer that is already set has its object filled. An empty one receives a new object, as
    // the last test shows.
    IQTVConnectionInfo* target = info.get();
    return util->ConvertIQEConnectionToIQTVConnectionInfo(connection.get(), withPassword ? VARIANT_TRUE : 0, &target);
  }
  std::int32_t connectionCount() {
    return ask(ask(session.get(), &IQESession::get_Connections).get(), &IQEConnections::get_Count);
  }
  // Also of a password, as the driver gets it.
  std::u16string logonValue(std::u16string_view name) {
    // Goes to the engine's own object, because get_Value() answers QE_E_WRITE_ONLY for a password.
    const auto property = engineObject<CQEProperty>(logonProperty(name).get());
    return property ? std::u16string(VariantGetString(property->value())) : u"(none)";
  }
  ComPtr<IQEProperty> logonProperty(std::u16string_view name) {
    return findItem<IQEProperty>(ask(converted.get(), &IQEConnection::get_LogonProperties).get(), Variant(name));
  }
  std::u16string described(const char16_t* bag, std::u16string_view name) {
    const Variant values = info->attributes->get(bag);
    const Variant value = static_cast<ReportBag*>(static_cast<IQTVPropertyBag*>(values.punkVal))->get(name);
    // An entry that is missing gives "(none)", while a password that was blanked gives an empty
    // string. The tests tell the two apart.
    return value.vt == VT_BSTR ? std::u16string(VariantGetString(value)) : u"(none)";
  }

  const TemporaryDirectory store;
  // Puts the test's own bag under the interface's class id, so that described() can cast the bags
  // a conversion makes to ReportBag.
  const RegisteredClass<ReportBag> bagClass{IQTVPropertyBag::classId};
  const RegisteredClass<ReportConnectionInfo> infoClass{IQTVConnectionInfo::classId};
  ComPtr<IQEUtil> util;
  ComPtr<ReportConnectionInfo> info = make<ReportConnectionInfo>();
  ComPtr<IQEConnection> converted;
};

TEST_F(ConnectionDescription, BecomesAClosedConnection) {
  putBag(u"QE_LogonProperties", {{u"DSN", Variant(u"sales")}, {u"UserID", Variant(u"old")}});
  putBag(u"QE_QEProperties", {{u"Can Open Data Files", Variant(u"?")}, {u"Color", Variant(u"red")}});
  info->userId = u"ann";
  info->storedPassword = stored;
  ASSERT_EQ(toConnection(), S_OK);
  EXPECT_EQ(ask(converted.get(), &IQEConnection::get_State, QEConnectionOpen), QEConnectionClosed);
  EXPECT_EQ(ask(converted.get(), &IQEConnection::get_DatabaseDLL),
            ask(connection.get(), &IQEConnection::get_DatabaseDLL));
  EXPECT_EQ(logonValue(u"DSN"), u"sales");
  // The user of the description wins over the one in the bag: ann replaces old.
  EXPECT_EQ(logonValue(u"UserID"), u"ann");
  EXPECT_EQ(logonValue(u"Password"), u"(none)");

  const auto properties = ask(converted.get(), &IQEConnection::get_Properties);
  EXPECT_EQ(GetPropertyStringValue(properties.get(), u"Color"), u"red");
  // Color is taken from the bag, but a capability of the driver is not: it must differ from the
  // bag's question mark.
  EXPECT_NE(GetPropertyStringValue(properties.get(), u"Can Open Data Files"), u"?");
}

TEST_F(ConnectionDescription, CarriesItsPasswordOnlyWhereNoHostReadsIt) {
  info->storedPassword = stored;
  putBag(u"QE_LogonProperties", {{u"Password", Variant(u"left over")}, {u"PWD", Variant(u"another")}});
  ASSERT_EQ(toConnection(true), S_OK);
  // The deciphered password replaces the one left over in the bag.
  EXPECT_EQ(logonValue(u"Password"), u"s3cret");
  for (const char16_t* name : {u"Password", u"PWD"}) {
    Variant value;
    EXPECT_EQ(logonProperty(name)->get_Value(&value), QE_E_WRITE_ONLY);
  }
}

TEST_F(ConnectionDescription, ThatIsNoneMakesNoConnection) {
  // Counts the fixture's own connection too. An unchanged number shows that a failed conversion
  // adds nothing to the session.
  const std::int32_t before = connectionCount();
  const auto fails = [&](HRESULT result, bool withPassword = false) {
    EXPECT_EQ(toConnection(withPassword), result);
    EXPECT_FALSE(converted);
    EXPECT_EQ(connectionCount(), before);
  };
  info->storedPassword = std::u16string(stored).replace(4, 1, u"_");
  fails(E_INVALIDARG, true);
  EXPECT_TRUE(errorText().starts_with(u"The stored password can't be deciphered.")) << toUtf8(errorText());
  // Chooses a letter other than the one in place, so the text is certain to differ while its
  // length stays the same.
  info->storedPassword = std::u16string(stored).replace(4, 1, stored[4] == u'A' ? u"B" : u"A");  // was tampered with
  fails(E_INVALIDARG, true);
  info->storedPassword = stored;
  // Takes the key for stored passwords away with everything else, so that even the intact password
  // can't be read.
  removeRegistryKey(RegistryRoot::currentUser, u"Software");
  fails(E_INVALIDARG, true);
  // From here on no password is asked for, so the missing key no longer matters. The driver name x
  // alone gives E_FAIL; kind 4 then gives E_UNEXPECTED with that name still in place, so the kind
  // counts first.
  info->attributes->values = {{u"Database DLL", Variant(u"x")}};
  fails(E_FAIL);
  info->kind = 4;
  fails(E_UNEXPECTED);

  ComPtr<IQEConnection> none;
  EXPECT_EQ(util->ConvertIQTVConnectionInfoToIQEConnection(nullptr, info.get(), 0, none.put()), E_POINTER);
  EXPECT_EQ(util->ConvertIQTVConnectionInfoToIQEConnection(session.get(), nullptr, 0, none.put()), E_POINTER);
}

TEST_F(ConnectionDescription, IsFilledWithoutPasswords) {
  // The quoted Text holds a connection string of its own, a=1;PWD=x. Its inner password has to go
  // as well, which leaves a=1.
  EXPECT_EQ(connection->put_ConnectionString(
                Bstr(u"Server=db1;UserID=ann;pwd=s3cret;TLSKEYPWD=key;Text=\"a=1;PWD=x\"").get()),
            S_OK);
  // The conversion has to set the kind itself and leave the host's own entry Kept alone.
  info->kind = 0;
  info->attributes->values = {{u"Kept", Variant(u"yes")}};
  ASSERT_EQ(toDescription(), S_OK);
  EXPECT_EQ(info->kind, 5);
  EXPECT_EQ(VariantGetString(info->attributes->get(u"Kept")), u"yes");
  EXPECT_EQ(VariantGetString(info->attributes->get(u"Database DLL")),
            ask(connection.get(), &IQEConnection::get_DatabaseDLL));
  EXPECT_EQ(VariantGetString(info->attributes->get(u"QE_ServerDescription")), u"db1");
  EXPECT_EQ(described(u"QE_LogonProperties", u"UserID"), u"ann");
  EXPECT_EQ(described(u"QE_LogonProperties", u"pwd"), u"(none)");
  EXPECT_EQ(described(u"QE_LogonProperties", u"TLSKEYPWD"), u"(none)");
  EXPECT_EQ(described(u"QE_LogonProperties", u"Text"), u"a=1");
  EXPECT_NE(described(u"QE_QEProperties", u"Can Open Data Files"), u"(none)");

  ASSERT_EQ(toDescription(true), S_OK);
  EXPECT_EQ(described(u"QE_LogonProperties", u"pwd"), u"s3cret");
  EXPECT_EQ(described(u"QE_LogonProperties", u"Text"), u"a=1;PWD=x");

  // Once marked as a password, nobody reads it.
  open();
  ASSERT_EQ(toDescription(true), S_OK);
  // Empty, not absent: after the logon the entries stay but their values are blanked, even though
  // passwords were asked for. The PWD inside Text is taken out again too.
  EXPECT_EQ(described(u"QE_LogonProperties", u"pwd"), u"");
  EXPECT_EQ(described(u"QE_LogonProperties", u"TLSKEYPWD"), u"");
  EXPECT_EQ(described(u"QE_LogonProperties", u"Text"), u"a=1");
}

TEST_F(ConnectionDescription, IsMadeWhereTheHostHasNone) {
  ComPtr<IQTVConnectionInfo> made;
  ASSERT_EQ(util->ConvertIQEConnectionToIQTVConnectionInfo(connection.get(), VARIANT_FALSE, made.put()), S_OK);
  EXPECT_EQ(ask(made.get(), &IQTVConnectionInfo::get_Kind), 5);
  // Fed straight back, the new description must lead to the same driver.
  ASSERT_EQ(util->ConvertIQTVConnectionInfoToIQEConnection(session.get(), made.get(), 0, converted.put()), S_OK);
  EXPECT_EQ(ask(converted.get(), &IQEConnection::get_DatabaseDLL),
            ask(connection.get(), &IQEConnection::get_DatabaseDLL));
}

}  // namespace
}  // namespace tv
