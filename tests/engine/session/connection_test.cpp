/*
 * Checks a connection's life against the scripted driver: finding a driver, logging on and off,
 * pending logons, events, properties, matching, and calls that arrive while another is running. A
 * test starts with a closed connection that the sink already listens to. It sets the driver's
 * answers through its fields and callbacks, then compares results, state, error texts, events and
 * counted calls. Sinks and posted calls act in the middle of an operation, so the order of steps
 * is often the very thing tested. The last tests turn to what the session passes on to its
 * drivers.
 */
#include <tvplatform/text.h>
#include <tvplatform/thread.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <span>

#include "core/variants.h"
#include "driverkit/properties.h"
#include "driverkit/values.h"
#include "engine/session/connection_fixture.h"
#include "engine/session/connection_sink.h"
#include "session/cqe_connection.h"
#include "temporary_directory.h"

namespace tv {
namespace {

Owned<DbProperty> logonProperty(std::u16string_view name, std::u16string_view value) {
  Owned<DbProperty> property;
  setText(property->name, name);
  property->valueType = QEStringValue;
  // Swapped, not copied, so that the text has a single owner. The temporary takes away the value
  // that the property had before.
  std::swap(*property->value, *makeTextValue(value));
  return property;
}

struct Connection : ConnectionTest {
  Connection() {
    // Both quote characters share one number, the prefix in the upper 16 bits and the suffix in
    // the lower: 0x5B for [ and 0x5D for ] make 0x5B005D.
    driver->info = {{DbInfo_CanConnectAsync, 1}, {DbInfo_SupportedJoinTypes, 3}, {DbInfo_Quotes, u'[' << 16 | u']'}};
    // Listening starts before a test does anything, so that the events can be compared as complete
    // lists.
    listen();
  }

  void listen() {
    ComPtr<IConnectionPoint> point;
    std::uint32_t cookie = 0;
    ASSERT_EQ(query<IConnectionPointContainer>(connection)->FindConnectionPoint(_IQEConnectionEvents::iid, point.put()),
              S_OK);
    ASSERT_EQ(point->Advise(sink.get(), &cookie), S_OK);
  }
  static QEConnectionStateEnum state(IQEConnection* connection) {
    // The result of get_State() is dropped, so a call that fails without writing reads as closed.
    QEConnectionStateEnum state = QEConnectionClosed;
    connection->get_State(&state);
    return state;
  }
  std::u16string text(HRESULT (IQEConnection::*getter)(BSTR*)) {
    Bstr text;
    EXPECT_EQ((connection.get()->*getter)(text.put()), S_OK);
    return text.str();
  }
  void logonString(IQEConnection* target, const char16_t* text) {
    EXPECT_EQ(target->put_ConnectionString(Bstr(text).get()), S_OK);
  }
  ComPtr<IQEProperties> properties() {
    ComPtr<IQEProperties> list;
    EXPECT_EQ(connection->get_Properties(list.put()), S_OK);
    return list;
  }
  Variant property(const char16_t* name) {
    ComPtr<IQEProperty> found;
    Variant value;
    // A property that isn't there gives an empty Variant, by which a test can tell that it is
    // gone.
    if (SUCCEEDED(properties()->get_Item(Variant(name), found.put()))) found->get_Value(&value);
    return value;
  }
  std::int32_t propertyCount() {
    std::int32_t count = 0;
    properties()->get_Count(&count);
    return count;
  }

  ComPtr<Sink> sink = make<Sink>();
};

TEST_F(Connection, LogsOnAndOff) {
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  EXPECT_EQ(state(connection.get()), QEConnectionOpen);
  const auto before = session->lastError();
  // Opening an open connection again gives S_FALSE, sends no events and leaves the last error as
  // it was.
  EXPECT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_FALSE);
  EXPECT_EQ(session->lastError(), before);
  EXPECT_EQ(connection->Close(), S_OK);
  // The second Close() also succeeds but tells the sink nothing and doesn't log off again, as the
  // lists below show.
  EXPECT_EQ(connection->Close(), S_OK);
  EXPECT_EQ(sink->events, (Events{"WillConnect", "ConnectComplete 0", "WillDisconnect", "Disconnected 0"}));
  EXPECT_EQ(driver->countCalls("DbLogoffServer"), 1);
}

TEST_F(Connection, PendingLogonIsAskedForUntilItIsDone) {
  // Open() uses up the first pending answer and the first two state queries the others. The third
  // query finds the logon done, and only then is ConnectComplete sent.
  driver->pendingLogons = 3;
  EXPECT_EQ(connection->Open(QEOpenConnection_Asynchronous), S_OK);
  EXPECT_EQ(state(connection.get()), QEConnectionOpening);
  EXPECT_EQ(state(connection.get()), QEConnectionOpening);
  EXPECT_EQ(state(connection.get()), QEConnectionOpen);
  EXPECT_EQ(sink->events, (Events{"WillConnect", "ConnectComplete 0"}));
}

TEST_F(Connection, PendingLogonIsCancelledWhereTheDriverCan) {
  // More than this test asks for, so the logon is still pending when it is cancelled.
  driver->pendingLogons = 9;
  connection->Open(QEOpenConnection_Asynchronous);
  EXPECT_EQ(connection->Cancel(), S_OK);
  EXPECT_EQ(state(connection.get()), QEConnectionClosed);
  EXPECT_EQ(driver->countCalls("DbCancelLogon"), 1);

  EXPECT_EQ(connection->put_DatabaseDLL(nullptr), S_OK);  // forgets what the driver could
  driver->info[DbInfo_CanConnectAsync] = 0;
  connection->put_DatabaseDLL(Bstr(driver.name()).get());
  connection->Open(QEOpenConnection_Asynchronous);
  // A driver that can't connect asynchronously can't cancel either. The logon stays pending, and
  // Close() has to end it.
  EXPECT_EQ(connection->Cancel(), E_NOTIMPL);
  EXPECT_EQ(errorText(), u"This operation cannot be performed on this type of connection.");
  EXPECT_EQ(connection->Close(), S_OK);
  // Only the Close() logged off; the successful Cancel() before it did not.
  EXPECT_EQ(driver->countCalls("DbLogoffServer"), 1);
  EXPECT_EQ(connection->Cancel(), QE_E_CONNECTION_CLOSED);
}

TEST_F(Connection, FailureCarriesTheDriversTextAndWhatItReturned) {
  driver->failures.insert({"DbLogonServer", DriverError(200, u"Unknown user. Check the name.")});
  // The driver named in the string stays an ordinary entry. The failure still comes from the
  // scripted driver set through put_DatabaseDLL().
  logonString(connection.get(), u"PWD=secret;Database DLL=other");
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_LOGON);
  EXPECT_EQ(errorText(), u"Unknown user. Check the name.");
  EXPECT_EQ(sink->events, (Events{"WillConnect", "ConnectComplete 1"}));
  // Known by its name to be a secret.
  EXPECT_EQ(text(&IQEConnection::get_ConnectionString), u"PWD=;;Database DLL=other");
}

TEST_F(Connection, ReturnedLogonReplacesThePropertiesAndIsSentNextTime) {
  Owned<DbLogonInfo> returned;
  add(*returned->logonProperties, logonProperty(u"Server", u"alpha").get());
  // Empty text doesn't fit the number that Port claims to be. It has to come out empty and not
  // make the logon fail.
  Owned<DbProperty> port = logonProperty(u"Port", u"");
  port->valueType = QEInt32sValue;  // which the value doesn't fit
  add(*returned->logonProperties, port.get());
  add(*returned->logonProperties, logonProperty(u"pwd", u"better").get());
  driver->returnedLogon = returned;
  logonString(connection.get(), u"Server=beta;Extra=1");
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  // The returned list replaces the old one as a whole: Server changes from beta to alpha, Extra is
  // gone, and pwd is shown without its value.
  EXPECT_EQ(text(&IQEConnection::get_ConnectionString), u"Server=alpha;;Port=;;pwd=");

  connection->Close();
  // Cleared so that the next logon shows what the connection kept from this one.
  driver->returnedLogon.reset();
  const std::vector<std::uint8_t> token{1, 2, 3};
  EXPECT_EQ(connection->put_BinaryLogonData(BytesToVariant(token)), S_OK);
  std::vector<std::u16string> seen;
  driver->onLogon = [&](const DbLogonInfo& logon) {
    for (std::uint32_t i = 0; i < logon.logonProperties->count; ++i)
      seen.emplace_back(textOf(static_cast<char16_t*>(logon.logonProperties->items[i]->value->data)));
    EXPECT_TRUE(std::ranges::equal(std::span(logon.binaryData, logon.binaryDataLength), token));
    EXPECT_EQ(logon.canFreeBinaryData, 0);
  };
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  // The driver gets the password in full, though the connection string hides it.
  EXPECT_EQ(seen, (std::vector<std::u16string>{u"alpha", u"", u"better"}));
}

TEST_F(Connection, AnotherDriverNeverSeesTheHandleOfThisOne) {
  driver->pendingLogons = 9;
  driver->info[DbInfo_CanConnectAsync] = 0;
  connection->Open(QEOpenConnection_Asynchronous);
  // While a logon is pending its handle belongs to this driver, so the name can't be changed.
  EXPECT_EQ(connection->put_DatabaseDLL(Bstr(u"other").get()), QE_E_READ_ONLY);
  driver->failures.insert({"DbLogonServer", DriverError(200, u"Gone.")});
  // Asking for the state asks the driver again, which now fails and closes the connection. Only
  // after that can another driver be named.
  EXPECT_EQ(state(connection.get()), QEConnectionClosed);

  const ScriptedDriver other;
  put(u"DLL Search Path", Variant(other.searchPath()));
  EXPECT_EQ(connection->put_DatabaseDLL(Bstr(other.name()).get()), S_OK);
  // The failure set above still applies to the first driver, so success here shows that the other
  // one was called.
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
}

TEST_F(Connection, DriverNamesComeInManyForms) {
  // Directory and extension are cut off, the letters are lowered and tvdb_ is put in front where
  // it is absent. So xyz and C:\Drivers\TVDB_Xyz.DLL both become tvdb_xyz.dll.
  for (const char16_t* name : {u"xyz", u"TVDB_XYZ", u"C:\\Drivers\\TVDB_Xyz.DLL", u"../../etc/xyz.dll"}) {
    EXPECT_EQ(connection->put_DatabaseDLL(Bstr(name).get()), S_OK);
    EXPECT_EQ(text(&IQEConnection::get_DatabaseDLL), u"tvdb_xyz.dll") << toUtf8(name);
  }
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"The database DLL 'tvdb_xyz.dll' could not be loaded.");
  // A null name clears the driver. Having none gives another message than having one that can't be
  // loaded.
  connection->put_DatabaseDLL(nullptr);
  EXPECT_EQ(text(&IQEConnection::get_DatabaseDLL), u"");
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"No database DLL has been specified.");
}

TEST_F(Connection, UnknownKeywordIsNamed) {
  const auto other = newConnection();
  // Data Fle is misspelt on purpose, so no data file is recognised. The unquoted semicolon cuts
  // the password in two and makes cret look like a keyword.
  logonString(other.get(), u"Data Fle=orders.db;PWD=se;cret=x");
  EXPECT_EQ(other->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"No database DLL has been specified.");
  ComPtr<IQEError> details;
  // The unknown keyword is named in a further entry of the session's errors, not in the main text.
  ask(session.get(), &IQESession::get_Errors)->get_Item(1, details.put());
  const std::u16string text = ask(details.get(), &IQEError::get_ErrorMessage);
  EXPECT_NE(text.find(u"'Data Fle'"), text.npos);
  // An unknown keyword behind a password may be the rest of it, so it must not appear in an error
  // text.
  EXPECT_EQ(text.find(u"cret"), text.npos);
}

TEST_F(Connection, FindsTheDriverForADataFile) {
  driver->info[DbInfo_CanOpenDataFiles] = 1;
  driver->score = 1000;
  const auto other = newConnection();
  // Only the data file is given. The engine has to find the driver by itself before it can answer
  // with a name.
  logonString(other.get(), u"Data File=orders.db");
  Bstr name;
  other->get_DatabaseDLL(name.put());
  EXPECT_EQ(name.view(), driver.name());
}

TEST_F(Connection, DataFileThatNoDriverOpensIsNamed) {
  const TemporaryDirectory directory;
  std::ofstream(directory.path() / "orders.txt") << "1";
  // The fixture's driver has to go first, since the search for one is what this test is about.
  connection->put_DatabaseDLL(nullptr);
  // The file names below are relative and are looked up in this directory.
  connection->put_CurrentDirectory(Bstr(directory.path().u16string()).get());
  logonString(connection.get(), u"Data File=orders.db");
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"The data file 'orders.db' does not exist.");
  logonString(connection.get(), u"Data File=orders.txt");
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"No installed database DLL can open the data file 'orders.txt'.");
  // The dot is the directory itself. It exists but can't be read as a file, which has a message of
  // its own.
  logonString(connection.get(), u"Data File=.");
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(),
            u"The data file '.' can't be read. Check that it is a file, and that you have the right to read it.");
}

TEST_F(Connection, ServerNameComesFromTheLogonUntilTheDriverKnowsBetter) {
  logonString(connection.get(), u"Server=s;Data Source=d");
  // Data Source wins over Server, although it comes second in the string.
  EXPECT_EQ(text(&IQEConnection::get_ServerName), u"d");
  logonString(connection.get(), u"Server=t");
  // A later string that gives only Server=t doesn't displace d.
  EXPECT_EQ(text(&IQEConnection::get_ServerName), u"d");
}

TEST_F(Connection, CapabilitiesAreReadOnlyProperties) {
  driver->info[25] = 0;
  // The count goes from 9 to 38 at the logon, when the driver's capabilities join the list. Both
  // numbers are exact, so a property added to the engine has to be counted here too.
  EXPECT_EQ(propertyCount(), 9);
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  EXPECT_EQ(propertyCount(), 38);
  EXPECT_EQ(property(u"Supported Join Types").lVal, 3);
  EXPECT_EQ(property(u"Supported Link Types").vt, VT_I4);
  // Taken apart again from the single number that the constructor set.
  EXPECT_EQ(VariantGetString(property(u"Quote Prefix")), u"[");
  EXPECT_EQ(VariantGetString(property(u"Quote Suffix")), u"]");
  EXPECT_EQ(properties()->Remove(Variant(0)), QE_E_CANNOT_REMOVE);
}

TEST_F(Connection, HostsPropertySurvivesReopeningButNotAnotherDriver) {
  ComPtr<IQEProperty> mine;
  session->CreateProperty(mine.put());
  mine->put_Name(Bstr(u"Mine").get());
  mine->put_Value(Variant(7));
  // Added before the logon, so opening must extend this list and not build a new one.
  properties()->Add(mine.get());
  connection->Open(QEOpenConnection_Default);
  EXPECT_EQ(property(u"Mine").lVal, 7);
  connection->Close();
  // Clearing the name counts as a change of driver, even though the same one is named again right
  // away.
  connection->put_DatabaseDLL(nullptr);
  connection->put_DatabaseDLL(Bstr(driver.name()).get());
  EXPECT_EQ(property(u"Mine").vt, VT_EMPTY);
}

TEST_F(Connection, ResyncTellsWhatChanged) {
  QEChangeTypeEnum source = QEChange_None;
  QEChangeTypeEnum capabilities = QEChange_None;
  EXPECT_EQ(connection->Resync(&source, &capabilities), QE_E_CONNECTION_CLOSED);
  connection->Open(QEOpenConnection_Default);
  EXPECT_EQ(connection->Resync(&source, &capabilities), S_OK);
  EXPECT_EQ(source, QEChange_None);
  EXPECT_EQ(capabilities, QEChange_None);
  // Only the server's name differs from what the logon saw, which makes the source modified.
  driver->serverName = u"moved";
  EXPECT_EQ(connection->Resync(&source, &capabilities), S_OK);
  EXPECT_EQ(source, QEChange_Modified);
}

TEST_F(Connection, MatchingIsTheDriversWord) {
  const auto other = newConnection();
  other->put_DatabaseDLL(Bstr(driver.name()).get());
  VARIANT_BOOL matches = VARIANT_FALSE;
  driver->matches = true;
  EXPECT_EQ(connection->MatchesConnection(other.get(), QEMatchConnection_Default, &matches), S_OK);
  EXPECT_EQ(matches, VARIANT_TRUE);

  // Once hidden it never matches again, but others still match it.
  connection->put_Hidden(VARIANT_TRUE);
  // 1 is not VARIANT_TRUE, which is -1, so this takes the mark back and get_Hidden() gives false.
  // Having been hidden once is still enough to keep the connection from matching.
  connection->put_Hidden(1);
  VARIANT_BOOL isHidden = VARIANT_TRUE;
  connection->get_Hidden(&isHidden);
  EXPECT_EQ(isHidden, VARIANT_FALSE);
  connection->MatchesConnection(other.get(), QEMatchConnection_Default, &matches);
  EXPECT_EQ(matches, VARIANT_FALSE);
  other->MatchesConnection(connection.get(), QEMatchConnection_Default, &matches);
  EXPECT_EQ(matches, VARIANT_TRUE);
}

TEST_F(Connection, SessionGivesTheFirstOpenMatchElseTheLastWithTheCredentials) {
  driver->matches = true;
  // All connections name the same driver, and that driver calls any two a match, so the engine's
  // own order decides which one is found.
  const auto second = newConnection();
  const auto asking = newConnection();
  second->put_DatabaseDLL(Bstr(driver.name()).get());
  asking->put_DatabaseDLL(Bstr(driver.name()).get());
  logonString(asking.get(), u"UID=me");
  ComPtr<IQEProperty> password;
  session->CreateProperty(password.put());
  password->put_Name(Bstr(u"PWD").get());
  password->put_Value(Variant(u"x"));
  password->put_Attributes(QEPropAttribute_Password);
  ComPtr<IQEProperties> logon;
  asking->get_LogonProperties(logon.put());
  logon->Add(password.get());

  ComPtr<IQEConnection> match;
  EXPECT_EQ(session->FindMatchingConnection(asking.get(), QEMatchConnection_Default, match.put()), S_OK);
  // None is open, so the last one apart from asking itself is taken: second and not connection.
  EXPECT_EQ(match, second);
  Bstr text;
  second->get_ConnectionString(text.put());
  // The match takes over the logon of the one that asked, here the user me and the password, which
  // the string shows empty.
  EXPECT_EQ(text.view(), u"PWD=;;UID=me");

  // Another user finds the password's place empty. The two others go on with theirs.
  const auto ofAnother = newConnection();
  ofAnother->put_DatabaseDLL(Bstr(driver.name()).get());
  logonString(ofAnother.get(), u"UID=you");
  EXPECT_EQ(session->FindMatchingConnection(ofAnother.get(), QEMatchConnection_Default, match.put()), S_OK);
  EXPECT_EQ(match, asking);
  const auto passwordOf = [](const ComPtr<IQEConnection>& each) {
    const auto found =
        findItem<IQEProperty>(ask(each.get(), &IQEConnection::get_LogonProperties).get(), Variant(u"PWD"));
    return found ? std::u16string(VariantGetString(engineObject<CQEProperty>(found.get())->value())) : u"none";
  };
  // asking now has the user you, and x belonged to me. The entry stays but is blanked, so that the
  // new user doesn't go on with another's password.
  EXPECT_EQ(passwordOf(asking), u"");
  EXPECT_EQ(passwordOf(second), u"x");
  EXPECT_EQ(ask(asking.get(), &IQEConnection::get_ConnectionString), u"PWD=;;UID=you");

  connection->Open(QEOpenConnection_Default);
  // connection is now open and wins over the closed ones made after it. An open match keeps its
  // own logon, hence the empty string below.
  EXPECT_EQ(session->FindMatchingConnection(asking.get(), QEMatchConnection_Default, match.put()), S_OK);
  EXPECT_EQ(match, connection);
  EXPECT_EQ(this->text(&IQEConnection::get_ConnectionString), u"");
}

TEST_F(Connection, SinkMayHoldTheDyingConnection) {
  connection->Open(QEOpenConnection_Default);
  ComPtr<IQEConnection> kept;
  // Takes a new reference while the last one is being given up. The object has to stay usable for
  // as long as kept holds it.
  sink->onEvent = [&](IQEConnection* dying) { kept = ComPtr<IQEConnection>(dying); };
  // Giving up the last reference closes the connection, and the sink hears of it on the way.
  connection.reset();
  ASSERT_TRUE(kept);
  EXPECT_EQ(state(kept.get()), QEConnectionClosed);
  sink->onEvent = nullptr;
  kept.reset();
  // Two events for the opening and two for the closing. The second release finds the connection
  // closed and adds none.
  EXPECT_EQ(sink->events.size(), 4u);

  ComPtr<IQEConnections> left;
  // Starts at -1 so that a count that was never written can't pass for 0.
  std::int32_t count = -1;
  session->get_Connections(left.put());
  left->get_Count(&count);
  EXPECT_EQ(count, 0);
}

TEST_F(Connection, SinkMayCloseTheConnectionItself) {
  connection->Open(QEOpenConnection_Default);
  // Closes again from within both WillDisconnect and Disconnected. This must neither send the
  // events again nor log off twice.
  sink->onEvent = [](IQEConnection* closing) { closing->Close(); };
  EXPECT_EQ(connection->Close(), S_OK);
  EXPECT_EQ(sink->events, (Events{"WillConnect", "ConnectComplete 0", "WillDisconnect", "Disconnected 0"}));
  EXPECT_EQ(driver->countCalls("DbLogoffServer"), 1);
}

TEST_F(Connection, ClosesWhateverItsSinksThrow) {
  connection->Open(QEOpenConnection_Default);
  // Thrown during both closing events. Neither may reach the host or keep the driver from being
  // logged off.
  sink->onEvent = [](IQEConnection*) { throw std::runtime_error("A host's mistake."); };
  EXPECT_EQ(connection->Close(), S_OK);
  EXPECT_EQ(state(connection.get()), QEConnectionClosed);
  EXPECT_EQ(driver->countCalls("DbLogoffServer"), 1);
}

TEST_F(Connection, FailsToOpenWhenTheDriversStartGoesOn) {
  // Still executing is an answer that a logon may give. From DbInitialize it has to make Open()
  // fail and not leave the connection opening.
  driver->failures.insert({"DbInitialize", DriverError(DbErr_StillExecuting, u"")});
  EXPECT_TRUE(FAILED(connection->Open(QEOpenConnection_Default)));
  EXPECT_EQ(state(connection.get()), QEConnectionClosed);
}

TEST_F(Connection, SinkMayLogOnAgainWhenAPendingLogonFails) {
  // The one pending answer is used up by Open(), so the next state query meets the failure added
  // below.
  driver->pendingLogons = 1;
  connection->Open(QEOpenConnection_Asynchronous);
  driver->failures.insert({"DbLogonServer", DriverError(200, u"Too many users.")});
  sink->onEvent = [&](IQEConnection* failed) {
    sink->onEvent = nullptr;
    driver->failures.clear();
    EXPECT_EQ(failed->Open(QEOpenConnection_Default), S_OK);
    // Causes an error of its own within the sink, which must not replace the text of the failed
    // logon.
    EXPECT_EQ(failed->get_DatabaseDLL(nullptr), E_POINTER);
  };
  QEConnectionStateEnum now = QEConnectionClosed;
  // The result tells of the logon that failed, while the state written is the one after the sink
  // logged on again.
  EXPECT_EQ(connection->get_State(&now), QE_E_LOGON);
  EXPECT_EQ(errorText(), u"Too many users.");  // not what the sink did wrong
  EXPECT_EQ(now, QEConnectionOpen);
}

// A host's timer or button may come while its thread waits for the driver.
TEST_F(Connection, CallsWithinItsOwnCallsLeaveItWhole) {
  runPosted();  // from now on others can post to this thread
  using Call = HRESULT (*)(IQEConnection*);
  const Call calls[] = {
      [](IQEConnection* c) { return c->Open(QEOpenConnection_Default); },
      [](IQEConnection* c) { return c->Close(); },
      [](IQEConnection* c) { return c->Cancel(); },
      [](IQEConnection* c) { return c->put_DatabaseDLL(nullptr); },
      [](IQEConnection* c) { return c->get_Properties(ComPtr<IQEProperties>().put()); },
  };
  using Results = std::vector<HRESULT>;
  Results results;
  std::string_view during;
  driver->onCall = [&, host = currentThreadId()](std::string_view entryPoint) {
    if (entryPoint != during) return;
    // Cleared before posting, so that a nested call that reaches the same entry point doesn't post
    // once more.
    during = {};
    Event done;
    EXPECT_TRUE(postToThread(host, [&] {
      for (const auto call : calls) results.push_back(call(connection.get()));
      results.push_back(state(connection.get()));
      done.set();
    }));
    // Holds the driver inside the entry point until all posted calls have returned. A nested call
    // that waited for this driver would never end, so the refusals have to come from the engine
    // itself.
    done.wait();
  };
  const auto within = [&](std::string_view entryPoint, const auto& outerCall) {
    during = entryPoint;
    results.clear();
    EXPECT_EQ(outerCall(), S_OK) << entryPoint;
    return results;
  };
  const auto open = [&] { return connection->Open(QEOpenConnection_Default); };
  const auto listTables = [&] {
    ComPtr<IQETables> tables;
    std::int32_t count = 0;
    return FAILED(connection->get_Tables(tables.put())) ? E_FAIL : tables->get_Count(&count);
  };

  // One result for each entry of calls in their order, then the state. While the driver starts
  // nothing gets through, and a change of driver is refused as read-only, not as busy.
  EXPECT_EQ(within("DbInitialize", open),
            (Results{QE_E_BUSY, QE_E_BUSY, QE_E_BUSY, QE_E_READ_ONLY, QE_E_BUSY, QEConnectionOpening}));
  EXPECT_EQ(errorText(), u"This operation is not possible before the current one has ended.");
  connection->Close();
  // During the logon the properties can already be read, unlike during the driver's start.
  EXPECT_EQ(within("DbLogonServer", open),
            (Results{QE_E_BUSY, QE_E_BUSY, QE_E_BUSY, QE_E_READ_ONLY, S_OK, QEConnectionOpening}));
  // The connection is open by now, so a nested Open() gives S_FALSE, but closing it under the
  // running fetch is refused.
  EXPECT_EQ(within("DbFetchTableList", listTables),
            (Results{S_FALSE, QE_E_BUSY, QE_E_BUSY, QE_E_READ_ONLY, S_OK, QEConnectionOpen}));
  EXPECT_EQ(connection->Close(), S_OK);
  // As many logoffs as logons: the nested calls left no logon behind.
  EXPECT_EQ(driver->countCalls("DbLogonServer"), driver->countCalls("DbLogoffServer"));
  driver->onCall = nullptr;
}

TEST_F(Connection, LogonDialogTalksToTheDriver) {
  logonString(connection.get(), u"Server=s;PWD=x");
  ComPtr<IQEProperties> shown;
  ASSERT_EQ(connection->get_LogonUIProperties(shown.put()), S_OK);
  ComPtr<IQEProperties> answer;
  // The driver takes the request as an unsigned 32-bit number, so -2 arrives as 0x100000000 - 2 =
  // 0xFFFFFFFE.
  EXPECT_EQ(connection->HandleDbLogonUIRequest(Variant(-2), nullptr, shown.get(), answer.put()), S_OK);
  EXPECT_EQ(driver->uiRequest, 0xFFFFFFFEu);
  // As text the password is left empty, but the property itself can still be read here and gives
  // x.
  EXPECT_EQ(ask(answer.get(), &IQEProperties::ToString), u"Server=s;;PWD=");
  EXPECT_EQ(GetPropertyStringValue(answer.get(), u"PWD"), u"x");
}

TEST_F(Connection, FindsADriverThatWasInstalledLaterOnceTheSessionIsTold) {
  const std::u16string name = u"tvdb_later_" + driver.name();
  connection->put_DatabaseDLL(Bstr(name).get());
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  const std::filesystem::path directory(driver.searchPath());
  std::filesystem::copy_file(directory / driver.name(), directory / name);
  // The file is there now, yet the engine keeps to its earlier result until the session is told to
  // look again.
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(session->NewDatabaseDllInstalled(), S_OK);
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
}

TEST_F(Connection, DriversGetTheFirstObjectsOfTheHostsEnvironment) {
  DbDriverCallback callback = nullptr;
  // Keeps the function that the driver is handed at its start, so that the test can ask the engine
  // as a driver would.
  driver->onInitialize = [&](const DbDriverInfo& info) { callback = info.callback; };
  open();
  const auto askedByDriver = [&](std::uint32_t code) {
    // Starts at 1, so that a 0 must have been written by the callback.
    std::uint32_t value = 1;
    EXPECT_EQ(callback(code, &value), DbErr_NoError);
    return value;
  };
  for (const auto& [name, code] : {std::pair(u"DTE Object", 2u), std::pair(u"DTE Project", 3u)}) {
    EXPECT_EQ(askedByDriver(code), 0u);
    ComPtr<IQEProperty> setting;
    session->CreateProperty(setting.put());
    setting->put_Name(Bstr(name).get());
    ask(session.get(), &IQESession::get_Properties)->Add(setting.get());
    // Two objects are set in turn, and the answer has to remain the first one both times.
    const ComPtr<IUnknown> objects[] = {query<IUnknown>(make<Sink>()), query<IUnknown>(make<Sink>())};
    for (const auto& object : objects) {
      setting->put_Value(Variant(object.get()));
      // Gives the engine its occasion to take the setting over: a new connection for code 2, the
      // explorer for code 3.
      if (code == 2) newConnection();
      else EXPECT_TRUE(ask(session.get(), &IQESession::get_DatabaseExplorer));  // may be what a host makes first
      // The driver gets the address as a 32-bit number. On a 64-bit platform only the lower half
      // is compared, such as 0x12345678 of 0x7F0012345678.
      EXPECT_EQ(askedByDriver(code), static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(objects[0].get())));
    }
  }
}

TEST_F(Connection, LastSessionMayEndWhileAnotherOneIsMade) {
  const ScriptedDriver costly(ScriptedDriver::Exports::AllBut, {}, "tvdb_jdbc.dll");  // stops with the last session
  put(u"DLL Search Path", Variant(costly.searchPath()));
  connection->put_DatabaseDLL(Bstr(costly.name()).get());
  open();
  // Let go first, so that the reset of session below is what ends the session.
  connection.reset();
  int sessions = 0;
  costly->onCall = [&, host = currentThreadId()](std::string_view entryPoint) {
    if (entryPoint != "DbTerminate") return;
    Event done;
    postToThread(host, [&] {
      sessions += make<CQESession>() ? 1 : 0;
      done.set();
    });
    // Keeps the old session inside DbTerminate until the new one is made. If making one had to
    // wait for the other's end, the test would hang here.
    done.wait();
  };
  session.reset();
  EXPECT_EQ(sessions, 1);
  // Declared after costly, sessions is destroyed before it, so the callback that refers to it has
  // to be removed.
  costly->onCall = nullptr;
}

TEST_F(Connection, SessionSettingsReachNewDriverObjects) {
  // A negative size becomes 0 and doesn't wrap round to a huge unsigned number.
  put(u"Record Pool Size", Variant(-5));
  // Given without a slash at its end, which the settings below have added.
  put(u"Temp Path", Variant(u"/somewhere"));
  const auto dbDll = session->createDbDll(u"tvdb_x.dll");
  EXPECT_EQ(dbDll->settings().recordPoolSize, 0u);
  EXPECT_EQ(dbDll->settings().tempPath, u"/somewhere/");
  std::uint32_t version = 0;
  EXPECT_EQ(dbDll->settings().callback(1, &version), DbErr_NoError);
  // 10 stands in the upper 16 bits and 2 in the lower, together 655362.
  EXPECT_EQ(version, 10u << 16 | 2);
  EXPECT_EQ(dbDll->settings().callback(4, &version), DbErr_UnknownCallbackCode);

  ComPtr<IQEProperties> settings;
  ComPtr<IQEProperty> engineVersion;
  session->get_Properties(settings.put());
  settings->get_Item(Variant(u"Query Engine Version"), engineVersion.put());
  EXPECT_EQ(engineVersion->put_Value(Variant(u"11")), QE_E_READ_ONLY);
}

}  // namespace
}  // namespace tv
