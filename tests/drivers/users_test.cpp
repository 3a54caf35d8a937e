// Whose rows a host reads: those of the user who was given last, whatever the properties are called that name him.

#include <tvplatform/text.h>

#include "drivers/host_connection.h"
#include "engine/report_objects.h"
#include "engine/rowset/rowset_reading.h"
#include "session/connection_description.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

// Makes two users and a view that shows each of them only their own note. The note that a
// connection reads therefore tells who is logged on, without asking the connection itself.
class Users : public SourceUnderTest {
 protected:
  void SetUp() override {
    // Skips the test's body, but TearDown still runs and has to ask the same.
    if (isSqlite()) GTEST_SKIP() << "has no users";
    makeTable(u"notes", u"owner VARCHAR(20), note VARCHAR(20)");
    run(u"INSERT INTO notes VALUES ('ann', 'of ann'), ('ben', 'of ben')");
    // In PostgreSQL current_user is the one who runs the query, even within a view. In MariaDB,
    // CURRENT_USER would be the view's definer, so the name is cut from USER(): ann@localhost
    // gives ann.
    run(isPostgres()
            ? u"CREATE VIEW own_notes AS SELECT note FROM notes WHERE owner = current_user"
            : u"CREATE VIEW own_notes AS SELECT note FROM notes WHERE owner = SUBSTRING_INDEX(USER(), '@', 1)");
    for (const std::u16string user : {u"ann", u"ben"}) {
      run(isPostgres() ? u"CREATE ROLE " + user + u" LOGIN PASSWORD 'pass of " + user + u"'"
                       : u"CREATE USER " + user + u" IDENTIFIED BY 'pass of " + user + u"'");
      run(u"GRANT SELECT ON own_notes TO " + user);
    }
  }
  void TearDown() override {
    if (isSqlite()) return;
    // The view goes before the users, because PostgreSQL doesn't drop a role that still has rights
    // on something. It also goes before the table notes, which it reads and which the base class
    // drops later.
    run(u"DROP VIEW own_notes");
    for (const std::u16string user : {u"ann", u"ben"}) run((isPostgres() ? u"DROP ROLE " : u"DROP USER ") + user);
  }

  // The test's source, without its user.
  std::u16string server() const {
    std::u16string text;
    // Has a name because the loop needs it to last: a temporary dereferenced in the loop's head
    // could be gone before the first step.
    const auto pairs = ParseConnectionString(connectionString());
    for (const auto& [key, value] : *pairs)
      if (key != u"UID" && key != u"PWD") text += key + u'=' + value + u';';
    return text;
  }
  ComPtr<IQEConnection> connectionWith(const std::u16string& text) const {
    ComPtr<IQEConnection> connection;
    session_->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    EXPECT_EQ(connection->put_ConnectionString(Bstr(text).get()), S_OK);
    return connection;
  }

  static ComPtr<IQEProperties> logonOf(const ComPtr<IQEConnection>& connection) {
    return ask(connection.get(), &IQEConnection::get_LogonProperties);
  }
  // As hosts do it: a property that is there gets another value.
  void give(const ComPtr<IQEConnection>& connection, std::u16string_view name, std::u16string_view value) const {
    const auto properties = logonOf(connection);
    auto property = findItem<IQEProperty>(properties.get(), Variant(name));
    if (property) {
      EXPECT_EQ(property->put_Value(Variant(value)), S_OK);
      return;
    }
    session_->CreateProperty(property.put());
    property->put_Name(Bstr(name).get());
    property->put_Value(Variant(value));
    EXPECT_EQ(properties->Add(property.get()), S_OK);
  }

  // Returns the first connection among the loaded objects, or null if there is none.
  ComPtr<IQEConnection> reloaded(const ComPtr<IQEConnection>& connection) const {
    for (const auto& object : savedAndLoaded(*session_.get(), Variant(connection.get())))
      if (auto loaded = query<IQEConnection>(object)) return loaded;
    return nullptr;
  }

  // What the connection's user sees.
  static std::string notesOf(const ComPtr<IQEConnection>& connection) {
    if (connection->Open(QEOpenConnection_Default) != S_OK) return "no logon";
    ComPtr<IQERowset> rowset;
    if (FAILED(connection->OpenRowset(Variant(u"SELECT note FROM own_notes"), QEOpenRowset_Default, Variant(),
                                      rowset.put())))
      return "no rows";
    std::string notes;
    // The view has one row for each user, so the current row is all there is.
    for (const std::u16string& note : currentRow(rowset.get())) notes += toUtf8(note);
    rowset->Close();
    connection->Close();
    return notes;
  }

  const ComPtr<CQESession> session_ = make<CQESession>();
};

// Each road starts from a connection of ann's and must end with one that logs ben on. Then the
// text of that connection is tried in a new one, and the connection is given back to ann.
TEST_F(Users, TheLastOneLogsOn) {
  const std::u16string ann = u"UID=ann;PWD=pass of ann;";
  // Spelled unlike ann's part, so that one list or text can hold both users at once.
  const std::u16string ben = u"UserID=ben;Password=pass of ben;";
  using Connection = ComPtr<IQEConnection>;
  const auto giveBen = [&](const Connection& connection) {
    give(connection, u"UserID", u"ben");
    give(connection, u"Password", u"pass of ben");
  };
  // Packs a whole logon into one quoted value, to be told from a text whose keys stand side by
  // side.
  const auto text = [&](const std::u16string& user) { return u"Connection String=\"" + server() + user + u"\";"; };

  // Each takes a connection of ann's, and gives it or another one to ben.
  const std::pair<const char*, std::function<Connection(const Connection&)>> roads[] = {
      {"connection string",
       [&](const Connection& connection) {
         connection->put_ConnectionString(Bstr(server() + ann + ben).get());
         return connection;
       }},
      {"a name that comes again in it",
       [&](const Connection& connection) {
         // UserID stands both before and after UID here. Its last place must count; going by the
         // first would make ann the later one.
         connection->put_ConnectionString(Bstr(u"UserID=x;Password=x;" + server() + ann + ben).get());
         return connection;
       }},
      {"another spelling", [&](const Connection& connection) { return giveBen(connection), connection; }},
      {"the first spelling anew",
       [&](const Connection& connection) {
         // UID has been in the list since the start and User came after it. Setting UID again
         // makes it the latest, though its place in the list is an old one.
         give(connection, u"User", u"x");
         give(connection, u"Password", u"x");
         give(connection, u"UID", u"ben");
         give(connection, u"PWD", u"pass of ben");
         return connection;
       }},
      {"a loop over all properties",
       [&](const Connection& connection) {
         give(connection, u"UserID", u"x");
         give(connection, u"Password", u"x");
         // The list is fetched again for each step, so the loop doesn't rely on the list staying
         // the same while values are put.
         const auto properties = [&] { return ask(connection.get(), &IQEConnection::get_LogonProperties); };
         for (std::int32_t i = 0; i < ask(properties().get(), &IQEProperties::get_Count); ++i) {
           const auto property = findItem<IQEProperty>(properties().get(), Variant(i));
           const std::u16string name = ask(property.get(), &IQEProperty::get_Name);
           // Hosts that don't know which spelling counts set them all; here each one gets the same
           // user.
           if (name == u"UID" || name == u"UserID") property->put_Value(Variant(u"ben"));
           if (name == u"PWD" || name == u"Password") property->put_Value(Variant(u"pass of ben"));
         }
         return connection;
       }},
      {"a whole logon",
       [&](const Connection& connection) {
         // The single property comes after ann's separate UID and PWD and must outdo them.
         give(connection, u"Connection String", server() + ben);
         return connection;
       }},
      {"a whole logon anew",
       [&](const Connection&) {
         // Starts from its own connection, where UID=x follows the whole logon and so counts.
         // Putting a new value into the property that is already there must turn this round.
         const auto connection = connectionWith(text(ann) + u"UID=x;PWD=x");
         give(connection, u"Connection String", server() + ben);
         return connection;
       }},
      {"a matching connection",
       [&](const Connection& connection) {
         Connection match;
         // The search must find ann's connection although the user differs, and leave it with
         // ben's logon.
         session_->FindMatchingConnection(connectionWith(server() + ben).get(), QEMatchConnection_Default, match.put());
         EXPECT_EQ(match, connection);
         return match;
       }},
      {"a matching connection of a whole logon",
       [&](const Connection& connection) {
         Connection match;
         session_->FindMatchingConnection(connectionWith(text(ben)).get(), QEMatchConnection_Default, match.put());
         EXPECT_EQ(match, connection);
         return match;
       }},
      {"a changed description",
       [&](const Connection& connection) {
         const RegisteredClass<ReportBag> bagClass{IQTVPropertyBag::classId};
         const auto description = make<ReportConnectionInfo>();
         give(connection, u"UserID", u"x");
         // Gives UID once more, so that ann counts again while x remains under the other spelling.
         // The changed description must then replace the one that counts.
         give(connection, u"UID", u"ann");
         QEConnectionToConnectionInfo(*connection, false, *description);
         description->userId = u"ben";
         const Connection converted(ConnectionInfoToQEConnection(*session_, *description, false).get());
         // The description was changed in its user only, so ben's password is still to be given.
         give(converted, u"Password", u"pass of ben");
         return converted;
       }},
      {"a saved connection",
       [&](const Connection& connection) {
         give(connection, u"UserID", u"x");
         // UID is now the latest and UserID still holds x. The file has to keep which of them
         // counts, or x would be logged on after loading.
         give(connection, u"UID", u"ben");
         const auto loaded = reloaded(connection);
         give(loaded, u"Password", u"pass of ben");
         return loaded;
       }},
  };
  // Eleven roads, each from a connection that was never open and from one that has been.
  for (const bool wasOpen : {false, true}) {
    for (const auto& [road, take] : roads) {
      SCOPED_TRACE(road + std::string(wasOpen ? ", after a logon" : ""));
      auto connection = connectionWith(server() + ann);
      if (wasOpen) {
        EXPECT_EQ(notesOf(connection), "of ann");
      }
      connection = take(connection);
      ASSERT_TRUE(connection);
      EXPECT_EQ(notesOf(connection), "of ben");
      EXPECT_EQ(notesOf(connection), "of ben");  // with what the driver gave back

      // The text has no passwords.
      const Bstr copied(ask(connection.get(), &IQEConnection::get_ConnectionString));
      const auto copy = connectionWith(std::u16string(copied.view()));
      // The copied text must name ben as its user; with his password alone the copy has to log on.
      give(copy, u"Password", u"pass of ben");
      EXPECT_EQ(notesOf(copy), "of ben") << toUtf8(copied.view());

      // Whatever spelling the road used, giving the first one again must bring ann back.
      give(connection, u"UID", u"ann");
      give(connection, u"PWD", u"pass of ann");
      EXPECT_EQ(notesOf(connection), "of ann");
    }
  }
}

// Follows one connection of ann's through several searches. Those with a logon that has no
// password must neither take away the password of the same user nor lend it to another one.
TEST_F(Users, APasswordThatNoFileKeptTakesNobodysPlace) {
  const auto connection = connectionWith(server() + u"UID=ann;PWD=pass of ann");
  EXPECT_EQ(notesOf(connection), "of ann");
  // Each search must lead to the first connection, which is returned to be read with the logon
  // that the search left in it.
  const auto matchOf = [&](const ComPtr<IQEConnection>& loaded) {
    ComPtr<IQEConnection> match;
    session_->FindMatchingConnection(loaded.get(), QEMatchConnection_Default, match.put());
    EXPECT_EQ(match, connection);
    return match;
  };
  // Done twice, so that the first match is shown to leave the password in place for the second.
  for (int i = 0; i < 2; ++i) {
    const auto loaded = reloaded(connection);
    EXPECT_EQ(notesOf(matchOf(loaded)), "of ann");
    // The loaded connection itself still has no password.
    EXPECT_EQ(notesOf(loaded), "no logon");
  }
  // Nor does the password serve another user, such as one who needs none. Its place is left for that one's.
  EXPECT_EQ(notesOf(matchOf(connectionWith(server() + u"UID=ben"))), "no logon");
  // The property must still be found under its old name, so that a host can put ben's password
  // where ann's had been.
  const auto password = findItem<IQEProperty>(logonOf(connection).get(), Variant(u"PWD"));
  ASSERT_TRUE(password);
  password->put_Value(Variant(u"pass of ben"));
  EXPECT_EQ(notesOf(connection), "of ben");
  give(connection, u"UID", u"ann");
  give(connection, u"PWD", u"pass of ann");
  EXPECT_EQ(notesOf(connection), "of ann");
  const auto ofBen = reloaded(connectionWith(server() + u"UID=ben;PWD=pass of ben"));
  // The file kept ben's name without his password. The connection holds ann's at this point, which
  // must not be tried for him.
  EXPECT_EQ(notesOf(matchOf(ofBen)), "no logon");
}

}  // namespace
}  // namespace tv
