// A connection whose whole logon stands in one text gives away no secret, and loses nothing else.

#include <tvplatform/text.h>
#include <tvqe/saving.h>

#include <fstream>

#include "drivers/host_connection.h"
#include "engine/report_objects.h"
#include "session/connection_description.h"
#include "session/cqe_connection.h"

namespace tv {
namespace {

// The fixture keeps a whole logon in the one property "Connection String", so that secrets have to
// be found within a text and not by the name of a property. The helpers build such a connection,
// pass it through a file or a report's description, and compare what is shown with what the driver
// gets.
class ConnectionSecrets : public HostConnection {
 protected:
  // Stays empty when the text can't be parsed or names no password, as with the SQLite default.
  // The first test then expects copies to open without being given one.
  ConnectionSecrets() {
    for (const auto& [key, value] : ParseConnectionString(connectionString()).value_or(Pairs()))
      if (equalNoCase(key, u"PWD") || equalNoCase(key, u"Password")) password_ = value;
  }

  // Adds without looking for a property of the same name. The tests use it both for the logon text
  // and for the password that a copy has to be given again.
  static void add(IQEConnection& connection, const char16_t* name, const std::u16string& value) {
    ComPtr<IQEProperty> property;
    ask(&connection, &IQEConnection::get_Session)->CreateProperty(property.put());
    property->put_Name(Bstr(name).get());
    property->put_Value(Variant(value));
    EXPECT_EQ(ask(&connection, &IQEConnection::get_LogonProperties)->Add(property.get()), S_OK);
  }
  ComPtr<IQEConnection> connectionWith(const std::u16string& text) {
    ComPtr<IQEConnection> connection;
    session_->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    // Has to be the first logon property, since logonText reads item 0.
    add(*connection, u"Connection String", text);
    return connection;
  }
  // Of a key that no logon here needs.
  std::u16string withKeySecret() const {
    // Both secrets contain "hush", which expectNoSecret looks for. The first has a space within
    // quotes and a harmless setting behind it, the second a quote in its middle, so that a cut at
    // the wrong place leaves a rest or takes too much.
    return connectionString() +
           (isPostgres() ? u";pqopt={sslpassword='hush hush' application_name=kept}" : u";TLSKEYPWD=hush\"hush");
  }

  ComPtr<IQEConnection> savedAndLoaded(const ComPtr<IQEConnection>& connection) {
    const std::filesystem::path file = directory_.path() / "saved.xml";
    ComPtr<IQESessionSaver> saver;
    session_->CreateSessionSaver(saver.put());
    saver->put_FileName(Bstr(file.u16string()).get());
    EXPECT_EQ(saver->Save(Variant(static_cast<IDispatch*>(connection.get())), QESaveFormat_Xml, QESave_Default), S_OK);
    // The whole file is searched, not only the loaded logon, so a secret may not stand in another
    // element either.
    std::ifstream stream(file);
    expectNoSecret(fromUtf8(std::string(std::istreambuf_iterator<char>(stream), {})));

    ComPtr<IQESessionLoader> loader;
    session_->CreateSessionLoader(loader.put());
    loader->put_FileName(Bstr(file.u16string()).get());
    EXPECT_EQ(loader->Load(QESaveFormat_Xml), S_OK);
    std::int32_t id = 0;
    ComPtr<IUnknown> loaded;
    // The id comes from the saver that wrote the file and leads the loader to the same connection.
    saver->GetSaveIDForObject(connection.get(), &id);
    loader->GetObjectForSaveID(id, loaded.put());
    return query<IQEConnection>(loaded);
  }
  ComPtr<IQEConnection> convertedAndBack(const ComPtr<IQEConnection>& connection) {
    // Lives until the function returns, and so through both conversions.
    const RegisteredClass<ReportBag> bagClass{IQTVPropertyBag::classId};
    const auto description = make<ReportConnectionInfo>();
    QEConnectionToConnectionInfo(*connection, false, *description);
    return ComPtr<IQEConnection>(ConnectionInfoToQEConnection(*session_, *description, false).get());
  }

  // "PWD=" also finds TLSKEYPWD=, and "assword=" finds Password= as well as sslpassword=.
  static void expectNoSecret(const std::u16string& text) {
    for (const char16_t* part : {u"hush", u"PWD=", u"assword="}) EXPECT_EQ(text.find(part), text.npos) << toUtf8(text);
  }
  // As the driver gets it.
  static std::u16string logonText(const ComPtr<IQEConnection>& connection) {
    // Read from the engine's own object, because the properties that the interface shows have
    // their secrets taken out.
    const auto property = engineObject<CQEConnection>(connection.get())->logonProperties().item(0);
    return std::u16string(VariantGetString(engineObject<CQEProperty>(property)->value()));
  }

  using Pairs = std::vector<ConnectionStringPair>;
  std::u16string password_;
};

TEST_F(ConnectionSecrets, AloneAreMissingAfterSavingOrConverting) {
  for (const std::u16string& text : {connectionString(), withKeySecret()}) {
    for (const bool wasOpened : {false, true}) {
      SCOPED_TRACE(toUtf8(text) + (wasOpened ? ", opened" : ""));
      const auto connection = connectionWith(text);
      if (wasOpened) {
        ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
      }
      expectNoSecret(ask(connection.get(), &IQEConnection::get_ConnectionString));

      for (const auto& copy : {savedAndLoaded(connection), convertedAndBack(connection)}) {
        ASSERT_TRUE(copy);
        expectNoSecret(logonText(copy));
        // Compares two truths: the ending must be there for PostgreSQL with the added key, and in
        // no other case. It is expected without the brace that closed the value before.
        EXPECT_EQ(logonText(copy).ends_with(u"application_name=kept"), isPostgres() && text != connectionString());
        if (!password_.empty()) {
          // Must fail before the password is added, which proves that the copy really lacks it.
          // The logon after that then also shows that a failed one does no lasting harm.
          EXPECT_NE(copy->Open(QEOpenConnection_Default), S_OK);
          add(*copy, u"Password", password_);
        }
        EXPECT_EQ(copy->Open(QEOpenConnection_Default), S_OK);
      }
    }
  }
}

TEST_F(ConnectionSecrets, AreReadByTheDriverAloneAfterALogon) {
  const auto connection = connectionWith(withKeySecret());
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  // Resync needs somewhere to put both answers; only its success matters here.
  QEChangeTypeEnum changes[2];
  ASSERT_EQ(connection->Resync(&changes[0], &changes[1]), S_OK);
  for (const auto list : {&IQEConnection::get_LogonProperties, &IQEConnection::get_LogonUIProperties}) {
    const std::u16string shown = GetPropertyStringValue(ask(connection.get(), list).get(), u"Connection String");
    // An emptied property would pass the search for secrets, too.
    EXPECT_NE(shown, u"");
    expectNoSecret(shown);
  }
  // The text inside is still whole, so the connection can be closed and opened again without a new
  // password.
  EXPECT_EQ(logonText(connection), withKeySecret());
  connection->Close();
  EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
}

TEST_F(ConnectionSecrets, GoToTheLoadedConnectionThatMatches) {
  const auto connection = connectionWith(withKeySecret() + u";Description=only these two match");
  ASSERT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
  const auto loaded = savedAndLoaded(connection);
  ComPtr<IQEConnection> match;
  // The loaded connection came from the file without its secrets. Finding it as the match gives it
  // the logon text of the connection that was asked for, so it opens below although nobody gave it
  // a password.
  EXPECT_EQ(session_->FindMatchingConnection(connection.get(), QEMatchConnection_Default, match.put()), S_OK);
  ASSERT_EQ(match, loaded);
  EXPECT_EQ(logonText(loaded), logonText(connection));
  EXPECT_EQ(loaded->Open(QEOpenConnection_Default), S_OK);
}

}  // namespace
}  // namespace tv
