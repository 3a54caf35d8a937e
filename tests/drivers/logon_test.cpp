// Logging on and off.

#include <arpa/inet.h>
#include <sys/socket.h>
#include <tvplatform/text.h>
#include <tvqe/odbc_connection.h>
#include <unistd.h>

#include <chrono>
#include <fstream>

#include "driverkit/properties.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

// The connections opened here stand beside the fixture's own, so a test can prepare tables, hold
// locks or drop roles from outside. A test that gets a connection logs it off itself.
class DriverLogon : public SourceUnderTest {
 protected:
  // The status has no default because open sets it in every case. The other two are outputs of the
  // driver and stay at 0 and empty where it doesn't fill them in.
  struct Opened {
    DbErr status;
    DbHandle connection = 0;
    std::optional<Owned<DbLogonInfo>> returned;
  };

  // Leaves judging the status to the caller, since many tests want the logon to fail. The
  // directory goes along so that relative file names such as missing.db are looked for there.
  Opened open(const DbLogonInfo& logon) {
    Opened result;
    result.status = driver_->DbLogonServer(logon, result.returned, false, directory_.path().u16string(),
                                           result.connection, &error_);
    return result;
  }
  // The logon made from the text lives until the inner call has returned, which is as long as the
  // driver reads it.
  Opened open(std::u16string_view connectionString) { return open(*logonTo(connectionString)); }

  std::u16string pathOf(const char16_t* name) const { return (directory_.path() / name).u16string(); }
};

TEST_F(DriverLogon, KeepsItsPropertiesAndMarksPasswords) {
  // Of several spellings of a property the last one counts, so a password in the source's own
  // string still wins over this one. The emoji lies beyond 16 bits and takes two units of the
  // text.
  const Owned<DbLogonInfo> logon = logonTo(u"Password=secret;" + connectionString() + u";Application=Käse \U0001F600");
  const Opened opened = open(*logon);
  ASSERT_TRUE(opened.returned);
  const DbPropertyCollection& kept = *(*opened.returned)->logonProperties;
  ASSERT_EQ(kept.count, logon->logonProperties->count);
  // The mark has to be on the password and not on Application, or a driver that marked everything
  // would pass.
  EXPECT_EQ(kept.items[indexOfName(kept, u"Password")]->attributes, 8u);
  EXPECT_EQ(kept.items[indexOfName(kept, u"Application")]->attributes, 0u);
  expectNoError(opened.status);
  driver_->DbLogoffServer(opened.connection);
}

// Logs off while a rowset and a native object are still held, then uses both. Reading has to end
// with an error rather than with a normal end of the rows, or a host would take a cut-off result
// for a whole one.
TEST_F(DriverLogon, LateCallsDoNoHarm) {
  makeTable(u"many", u"n INTEGER");
  std::u16string rows = u"(0)";
  // With the row above this makes 3000. There have to be more than are fetched before the logoff,
  // as otherwise the reading below could reach the last row without noticing anything.
  for (int i = 1; i < 3000; ++i) rows += u", (0)";
  run(u"INSERT INTO many VALUES " + rows);
  const Opened opened = open(connectionString());
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(opened.connection, 3, nullptr, nullptr, u"SELECT n FROM many", {}, rowset,
                                        nullptr, &error_));
  ComPtr<IUnknown> object;
  expectNoError(driver_->DbGetNativeConnectionPtr(opened.connection, object.put(), &error_));
  const auto native = query<IOdbcConnection>(object);
  void* handle = nullptr;
  EXPECT_EQ(native->get_Handle(&handle), S_OK);
  EXPECT_TRUE(handle);
  expectNoError(driver_->DbLogoffServer(opened.connection, &error_));
  // The object outlives the logoff because native holds a reference to it. It still answers S_OK
  // but has to overwrite the earlier handle with null, so nobody goes on with a freed one.
  EXPECT_EQ(native->get_Handle(&handle), S_OK);
  EXPECT_FALSE(handle);

  // Rows that were fetched before the logoff may still be given out, so the loop goes on to the
  // first status that isn't success.
  DbErr status = DbErr_NoError;
  while (status == DbErr_NoError) status = move(rowset, DbRead_Next);
  EXPECT_NE(status, DbErr_NoMoreRecords);
  EXPECT_EQ(texts(), "The connection is closed.\n");
  std::vector<Owned<DbTableInfo>> tables;
  EXPECT_NE(driver_->DbFetchTableList(opened.connection, nullptr, nullptr, false, tables), DbErr_NoError);
  EXPECT_EQ(driver_->DbCloseRowset(rowset), DbErr_NoError);
  // Closing a rowset again, or logging off again as in the next line, counts as success, so a host
  // may clean up twice.
  EXPECT_EQ(driver_->DbCloseRowset(rowset), DbErr_NoError);
  EXPECT_EQ(driver_->DbLogoffServer(opened.connection), DbErr_NoError);
}

// The session ends itself from within, then the same handle is used again. Later calls have to
// tell of the loss, not of whatever failed in their own work.
TEST_F(DriverLogon, EveryCallTellsThatTheConnectionIsLost) {
  if (isSqlite()) GTEST_SKIP() << "has no server";
  const Opened opened = open(connectionString());
  DbHandle rowset = 0;
  // Both statements name the session that runs them, so the fixture's own connection stays alive.
  const std::u16string end =
      isPostgres() ? u"SELECT pg_terminate_backend(pg_backend_pid())" : u"KILL CONNECTION CONNECTION_ID()";
  EXPECT_NE(driver_->DbExecuteQuery(opened.connection, 3, nullptr, nullptr, end, {}, rowset, nullptr, &error_),
            DbErr_NoError);
  // The message has to come with each of three calls in a row, not just with the one that first
  // finds the connection gone.
  for (int i = 0; i < 3; ++i) {
    std::vector<Owned<DbTableInfo>> tables;
    EXPECT_NE(driver_->DbFetchTableList(opened.connection, nullptr, nullptr, false, tables, &error_), DbErr_NoError);
    EXPECT_TRUE(texts().starts_with("The connection to the data source is lost.")) << texts();
  }
  // The handle has to be given back even though the server's side is gone.
  driver_->DbLogoffServer(opened.connection);
}

// The listener never accepts. The system completes the TCP connection by itself, so the driver is
// connected and then waits for an answer that doesn't come. Only a time limit can end that.
TEST_F(DriverLogon, EndsWhereTheServerIsSilent) {
  if (!isPostgres() && !isMariaDb()) GTEST_SKIP() << "has no server, or other keywords for it";
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  // Port 0 lets the system choose a free port, which getsockname writes back into this address.
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t size = sizeof address;
  auto* const plain = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(listener, plain, size) | listen(listener, 1) | getsockname(listener, plain, &size), 0);
  // The port is kept in network byte order. Without ntohs, port 40000 (0x9C40) would read as 16540
  // (0x409C) on a little-endian machine.
  const std::u16string port = toText(std::int64_t{ntohs(address.sin_port)});
  const auto start = std::chrono::steady_clock::now();
  // Port comes after the source's own string and so replaces a port given there. The limits are 2
  // seconds for PostgreSQL and 1 for MariaDB.
  const Opened opened =
      open(connectionString() + u";Port=" + port + (isPostgres() ? u";pqopt=connect_timeout=2" : u";CONN_TIMEOUT=1"));
  EXPECT_NE(opened.status, DbErr_NoError);
  // The bound leaves ample room above the 1 or 2 seconds asked for, yet stays below the 30 seconds
  // that the driver sets by itself. A limit of the host's that got lost would therefore show.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  close(listener);
}

// PostgreSQL's driver refuses a limit that it gets by two keywords.
TEST_F(DriverLogon, TakesTimeLimitsOfTheHost) {
  if (!isPostgres()) return;
  // The first sets the limit by a keyword of the ODBC driver, the second by an option handed on
  // within pqopt. With either, the driver's own limit for the same thing has to stay out of the
  // string.
  for (const char16_t* own : {u";KeepaliveTime=40", u";pqopt=keepalives_idle=40"}) {
    const Opened opened = open(connectionString() + own);
    expectNoError(opened.status);
    driver_->DbLogoffServer(opened.connection);
  }
}

// PostgreSQL's driver without wide functions goes by the locale of the process, unless it is told.
TEST_F(DriverLogon, TextsArriveInDatabasesOfOtherEncodings) {
  if (!isPostgres()) return;
  // This holds for the whole process and isn't undone here, so tests that run later don't see
  // these variables either.
  for (const char* name : {"LANG", "LC_ALL", "LC_CTYPE"}) unsetenv(name);
  // PostgreSQL allows an encoding that differs from the template's only with template0, and the C
  // locale goes with any encoding.
  run(u"CREATE DATABASE latin ENCODING 'LATIN1' LC_COLLATE 'C' LC_CTYPE 'C' TEMPLATE template0");
  std::vector<ConnectionStringPair> properties = ParseConnectionString(connectionString()).value();
  for (ConnectionStringPair& property : properties) {
    // Values are replaced in place, so host, user and the other properties stay those of the
    // source.
    if (equalNoCase(property.key, u"DRIVER")) property.value = u"PostgreSQL ANSI";
    if (equalNoCase(property.key, u"Database")) property.value = u"latin";
  }
  const Opened opened = open(*logonWith(properties));
  expectNoError(opened.status);
  // The query helper goes by connection_, so the new connection takes the place of the fixture's
  // for these checks.
  const DbHandle former = std::exchange(connection_, opened.connection);
  // One character shows that é was converted on its way in: its two UTF-8 bytes taken as LATIN1
  // would count 2. The other column tests the way back, as 233 is é in LATIN1.
  const std::vector<Row> rows = this->rows(u"SELECT length('é'), chr(233)");
  EXPECT_EQ(show(rows.at(0).at(0)), "3:1");
  EXPECT_EQ(show(rows.at(0).at(1)), "8:é");
  // The fixture's connection has to be back before the DROP, and the other one logged off, because
  // PostgreSQL drops no database that has sessions or that it is asked from.
  connection_ = former;
  driver_->DbLogoffServer(opened.connection);
  run(u"DROP DATABASE latin");
}

TEST_F(DriverLogon, TakesAnyPassword) {
  if (isSqlite()) return;  // it has none
  // The first would change if something decoded it, as %41 is an A and + can stand for a space.
  // The second holds the characters that end or quote a value in a connection string.
  for (const std::u16string password : {u"a+b%41", u"+ {c};d='e\""}) {
    // MariaDB creates the user along with the grant, while PostgreSQL needs a role that may log
    // in.
    run((isPostgres() ? u"CREATE ROLE awkward LOGIN PASSWORD " : u"GRANT SELECT ON *.* TO awkward IDENTIFIED BY ") +
        literal(password));
    std::vector<ConnectionStringPair> properties = ParseConnectionString(connectionString()).value();
    // Added at the end, the name and password win over those of the source's own string.
    properties.push_back({u"UserID", u"awkward"});
    properties.push_back({u"Password", password});
    const Opened opened = open(*logonWith(properties));
    expectNoError(opened.status);
    driver_->DbLogoffServer(opened.connection);
    // The name has to be free again for the next password.
    run(isPostgres() ? u"DROP ROLE awkward" : u"DROP USER awkward");
  }

  // In a text of ODBC's own it is written as the driver wants it there.
  if (!isPostgres()) return;
  run(u"CREATE ROLE awkward LOGIN PASSWORD 'a+b'");
  // Here %2B is already the written form of +, so the driver arrives at a+b. Encoded once more it
  // would arrive at a%2Bb, and the logon would fail.
  const ConnectionStringPair native{u"Connection String", connectionString() + u";UID=awkward;PWD=a%2Bb"};
  const Opened opened = open(*logonWith({&native, 1}));
  expectNoError(opened.status);
  driver_->DbLogoffServer(opened.connection);
  run(u"DROP ROLE awkward");
}

// Data files go by their content, whatever their names hold.
TEST_F(DriverLogon, DataFiles) {
  if (!isSqlite()) return;
  makeTable(u"t", u"x INTEGER");
  // Put into a connection string as they are, these names would add a keyword, be decoded or be
  // taken for a URI. Each has to lead to the file of just that name.
  for (const char16_t* name : {u"plain.db", u"a b;LoadExt=x;{c}%41?#'\".db", u"\U0001F600 Käse.db", u"file:x.db"}) {
    // The copy is made after the table, so each file holds exactly one.
    std::filesystem::copy(directory_.path() / "test.db", directory_.path() / name);
    std::uint32_t score = 0;
    expectNoError(driver_->DbCanOpenDataFile(name, directory_.path().u16string(), score, &error_));
    EXPECT_EQ(score, 100u) << toUtf8(name);

    // Whichever of the three properties names the file, the relative name has to be found in the
    // directory, and the server name comes back as the full path.
    for (const char16_t* property : {u"Data File", u"Database", u"Server"}) {
      const ConnectionStringPair pair{property, name};
      const Opened opened = open(*logonWith({&pair, 1}));
      expectNoError(opened.status);
      std::vector<Owned<DbTableInfo>> tables;
      expectNoError(driver_->DbFetchTableList(opened.connection, nullptr, nullptr, false, tables, &error_));
      // SQLite can create an empty database under a name that it doesn't find. One table shows
      // that the copy was opened.
      EXPECT_EQ(tables.size(), 1u);
      std::u16string serverName;
      expectNoError(driver_->DbFetchServerName(opened.connection, serverName, &error_));
      EXPECT_EQ(serverName, pathOf(name));
      driver_->DbLogoffServer(opened.connection);
    }
  }
  std::uint32_t score = 0;
  // A missing file is an answer and not a failure: the call succeeds and the score is 0.
  expectNoError(driver_->DbCanOpenDataFile(u"missing.db", directory_.path().u16string(), score, &error_));
  EXPECT_EQ(score, 0u);
}

TEST_F(DriverLogon, FailuresNameTheSourceAndTheReason) {
  if (!isSqlite()) {
    const Opened opened = open(connectionString() + u";Password=wrong secret");
    EXPECT_NE(opened.status, DbErr_NoError);
    // The server's message is passed on, but the password that was tried mustn't be in it.
    EXPECT_EQ(texts().find("secret"), std::string::npos) << texts();
    return;
  }
  const ConnectionStringPair missing{u"Data File", u"missing.db"};
  EXPECT_NE(open(*logonWith({&missing, 1})).status, DbErr_NoError);
  EXPECT_NE(texts().find("missing.db"), std::string::npos) << texts();
  EXPECT_NE(texts().find("file can't be read: "), std::string::npos) << texts();
  EXPECT_NE(texts().find("connect failed"), std::string::npos) << texts();
  // SQLite creates missing files by default, so a failed logon has to be kept from leaving an
  // empty one behind.
  EXPECT_FALSE(std::filesystem::exists(directory_.path() / "missing.db"));

  const ConnectionStringPair misspelt{u"Data Fle", u"test.db"};
  EXPECT_NE(open(*logonWith({&misspelt, 1})).status, DbErr_NoError);
  // The message repeats the names of the properties that were given, so the misspelling can be
  // seen.
  EXPECT_NE(texts().find("only Data Fle."), std::string::npos) << texts();

  // The file needs content, because SQLite takes an empty one for a new database.
  std::ofstream(directory_.path() / "letter.txt") << std::string(2000, 'x');
  const ConnectionStringPair letter{u"Data File", u"letter.txt"};
  const Opened opened = open(*logonWith({&letter, 1}));
  EXPECT_NE(opened.status, DbErr_NoError);
  EXPECT_NE(texts().find("not a database"), std::string::npos) << texts();
}

// The logon's own properties go before those of the file.
TEST_F(DriverLogon, FileDataSources) {
  if (!isSqlite()) return;
  // Only the section [ODBC] counts, and the spaces around = don't belong to the value. NoCreat
  // keeps the driver from creating /nowhere, which would let the logon without a Database of its
  // own succeed.
  std::ofstream(directory_.path() / "source.dsn")
      << "; a comment\n[Other]\nDATABASE=/nowhere\n[ODBC]\nDRIVER = SQLite3\nDATABASE="
      << "/nowhere\nNoCreat=1\n";
  const ConnectionStringPair properties[] = {{u"FILEDSN", u"source.dsn"}, {u"Database", pathOf(u"test.db")}};
  run(u"CREATE TABLE t (x INTEGER)");
  const Opened opened = open(*logonWith(properties));
  expectNoError(opened.status);
  driver_->DbLogoffServer(opened.connection);
  // Passes only the first pair, FILEDSN, so the file's /nowhere is used.
  EXPECT_NE(open(*logonWith({properties, 1})).status, DbErr_NoError);

  // Opening the stream empties the file first. This time the values stand in braces, which have to
  // come off before the path is used.
  std::ofstream(directory_.path() / "source.dsn")
      << "[ODBC]\nDRIVER={SQLite3}\nDATABASE={" << (directory_.path() / "test.db").string() << "}\n";
  const Opened quoted = open(*logonWith({properties, 1}));
  expectNoError(quoted.status);
  driver_->DbLogoffServer(quoted.connection);
}

TEST_F(DriverLogon, LockedDataFile) {
  if (!isSqlite()) return;
  run(u"BEGIN EXCLUSIVE");
  // SQLite takes no lock by merely opening a file, so this failure shows that the logon already
  // reads it. Timeout bounds the wait.
  EXPECT_NE(open(connectionString() + u";Timeout=20").status, DbErr_NoError);
  EXPECT_NE(texts().find("database is locked"), std::string::npos) << texts();
  run(u"COMMIT");

  const Opened opened = open(connectionString() + u";Timeout=20");
  expectNoError(opened.status);
  // Now the lock comes after the logon. Each call for tables, indexes and keys has to fail, as an
  // empty list would look like a true answer.
  run(u"BEGIN EXCLUSIVE");
  const DbFetchTableOptions options;
  std::vector<Owned<DbTableInfo>> tables;
  EXPECT_NE(driver_->DbFetchTableList(opened.connection, &options, nullptr, false, tables, &error_), DbErr_NoError);
  EXPECT_NE(texts().find("database is locked"), std::string::npos) << texts();
  Owned<DbTableInfo> table;
  // The name is set by hand, since the list of tables can't be fetched during the lock.
  setText(table->name, u"t");
  std::vector<Owned<DbIndexInfo>> indexes;
  EXPECT_NE(driver_->DbFetchTableIndexes(opened.connection, *table, indexes, &error_), DbErr_NoError);
  std::vector<Owned<DbForeignKeyInfo>> keys;
  EXPECT_NE(driver_->DbGetForeignKeyInfo(opened.connection, table.get(), nullptr, keys, &error_), DbErr_NoError);
  run(u"COMMIT");
  driver_->DbLogoffServer(opened.connection);
}

// A semicolon inside a value or a name mustn't start a new keyword such as LoadExt, which would
// have SQLite's driver load a library.
TEST_F(DriverLogon, ValuesAddNoKeywords) {
  if (!isSqlite()) return;
  const ConnectionStringPair properties[] = {
      {u"DRIVER", u"SQLite3"}, {u"Database", u":memory:"}, {u"UID", u"x;LoadExt=y"}};
  EXPECT_NE(open(*logonWith(properties)).status, DbErr_NoError);
  const ConnectionStringPair names[] = {{u"DRIVER", u"SQLite3"}, {u"Database", u":memory:"}, {u"x;LoadExt", u"y"}};
  EXPECT_NE(open(*logonWith(names)).status, DbErr_NoError);
  // The bare semicolon cuts the password in two, and its rest looks like a keyword named sec(ret.
  // Names are otherwise repeated in messages, but not this one.
  const ConnectionStringPair text{u"Connection String", u"DRIVER=SQLite3;Database=:memory:;PWD=my;sec(ret=x"};
  EXPECT_NE(open(*logonWith({&text, 1})).status, DbErr_NoError);
  EXPECT_EQ(texts().find("sec(ret"), std::string::npos) << texts();
}

TEST_F(DriverLogon, FailuresRepeatNoSecret) {
  // The driver manager tells the name of a driver that it lacks.
  for (const char16_t* secret : {u"PWD=hush", u"TLSKEYPWD=hush", u"pqopt=sslpassword='hush'"}) {
    EXPECT_NE(open(u"DRIVER=no hush;" + std::u16string(secret)).status, DbErr_NoError);
    EXPECT_NE(texts().find("no ***"), std::string::npos) << texts();
  }
}

TEST_F(DriverLogon, MatchesTheSameSource) {
  // Compares the source's logon with the same one plus more properties. The call has to succeed
  // whether or not they match.
  const auto matches = [&](std::u16string_view more, bool matchUser) {
    bool isMatch = false;
    expectNoError(driver_->DbMatchLogonInfo(*logonTo(connectionString()),
                                            *logonTo(connectionString() + std::u16string(more)), u"", u"", matchUser,
                                            isMatch));
    return isMatch;
  };
  EXPECT_TRUE(matches(u"", true));
  // A different user matters only when the caller asks for it, while other differences, as in the
  // last case, prevent a match anyway.
  EXPECT_TRUE(matches(u";User ID=other", false));
  EXPECT_FALSE(matches(u";User ID=other", true));
  EXPECT_FALSE(matches(u";Port=1;Extra=2", false));
}

}  // namespace
}  // namespace tv
