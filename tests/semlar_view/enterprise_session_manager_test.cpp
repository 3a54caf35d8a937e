/*
 * Checks when a session manager logs on, by which of the ways it was given, and how long it keeps
 * the sessions it got. The fixture's repository plays both the server and the client: it writes
 * down the server's logons as text and answers with the results a test sets in it. A test sets up
 * manager and repository first, then asks for a session, and last compares what was written down.
 */
#include "semlar_view/view_fixture.h"

namespace tv {
namespace {

struct EnterpriseSessionManager : testing::Test {
  void logOnAs(std::u16string_view user, std::u16string_view authentication = {}) {
    manager->put_EnterpriseLogonInfo(Bstr(user).get(), Bstr(u"secret").get(), Bstr(u"server").get(),
                                     Bstr(authentication).get());
  }
  // Lets go of the session from an earlier request, so that `session` afterwards shows what this
  // one gave.
  HRESULT askForSession() {
    session.reset();
    return manager->get_EnterpriseSession(session.put());
  }
  bool isConnected() { return ask(manager.get(), &IQTVEnterpriseSessionManager::get_State) == VARIANT_TRUE; }

  // Stays ahead of the manager: it registers its classes when it's made and, as members are
  // destroyed in reverse order, outlives the manager and the session.
  MemoryRepository repository;
  ComPtr<CQTVEnterpriseSessionManager> manager = make<CQTVEnterpriseSessionManager>();
  ComPtr<IUnknown> session;
};

TEST_F(EnterpriseSessionManager, LogsOnWhenASessionIsFirstAskedFor) {
  EXPECT_FALSE(isConnected());
  logOnAs(u"ada", u"LDAP");
  EXPECT_TRUE(repository.logons.empty());
  EXPECT_EQ(askForSession(), S_OK);
  EXPECT_TRUE(session);
  EXPECT_EQ(askForSession(), S_OK);
  EXPECT_EQ(repository.logons, std::vector<std::u16string>{u"ada/secret@server by LDAP"});
  EXPECT_TRUE(isConnected());
  EXPECT_EQ(ask(manager.get(), &IQTVEnterpriseSessionManager::get_EnterpriseToken), u"token of the session");

  manager->put_EnterpriseSession(nullptr);
  EXPECT_FALSE(isConnected());
}

TEST_F(EnterpriseSessionManager, GoesByTheTokenAlone) {
  logOnAs(u"ada");
  manager->put_EnterpriseToken(Bstr(u"t").get());
  manager->put_ClientMode(VARIANT_TRUE);
  // The token goes before both the user's logon and client mode, and its failure ends the request:
  // a logon with the user's name would add a second entry below.
  repository.logonResult = E_ABORT;
  EXPECT_EQ(askForSession(), E_ABORT);
  EXPECT_EQ(repository.logons, std::vector<std::u16string>{u"token t"});
}

TEST_F(EnterpriseSessionManager, TakesTheClientsLogonOnlyInClientMode) {
  logOnAs(u"ada");
  repository.logonResult = E_ABORT;
  manager->put_ClientMode(1);  // isn't VARIANT_TRUE
  EXPECT_EQ(askForSession(), E_FAIL);
  manager->put_ClientMode(VARIANT_TRUE);
  repository.clientStatus = 2;
  EXPECT_EQ(askForSession(), S_FALSE);
  EXPECT_FALSE(session);
  ComPtr<IUnknown> metaData;
  EXPECT_EQ(manager->get_MetaDataSession(metaData.put()), S_FALSE);
  EXPECT_FALSE(metaData);
  EXPECT_EQ(repository.metaDataSessions, 0);
  EXPECT_FALSE(isConnected());
  repository.clientStatus = 0;
  EXPECT_EQ(askForSession(), S_OK);
  EXPECT_TRUE(isConnected());
}

TEST_F(EnterpriseSessionManager, MakesOneMetaDataSessionForALogon) {
  const auto metaDataSession = [&] { return ask(manager.get(), &IQTVEnterpriseSessionManager::get_MetaDataSession); };
  const auto first = metaDataSession();
  ASSERT_TRUE(first);
  EXPECT_EQ(metaDataSession(), first);
  EXPECT_EQ(repository.metaDataSessions, 1);
  askForSession();
  // Putting a session drops the metadata session, even where it's the session already held, but
  // leads to no new logon.
  manager->put_EnterpriseSession(session.get());  // the same one again
  EXPECT_NE(metaDataSession(), first);
  EXPECT_EQ(repository.logons.size(), 1u);
}

}  // namespace
}  // namespace tv
