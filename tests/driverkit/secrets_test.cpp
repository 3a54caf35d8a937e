#include "driverkit/secrets.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

TEST(Secrets, AreKnownByTheEndOfTheirNames) {
  for (const char16_t* name : {u"PWD", u"password", u"Session Password", u"TLSKEYPWD", u"sslpassword", u" Pwd "})
    EXPECT_EQ(withoutSecrets(name, u"hush"), u"") << toUtf8(name);
  for (const char16_t* name : {u"", u"UID", u"Password File"})
    EXPECT_EQ(withoutSecrets(name, u"shown"), u"shown") << toUtf8(name);
}

TEST(Secrets, AloneAreTakenOutOfAList) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u" DSN = d;;Database=password;{", u" DSN = d;;Database=password;{"},
      {u"DSN=d;UID=me;PWD=hush", u"DSN=d;UID=me"},
      {u"pwd = hush a=b ;DRIVER={a;b};TLSKEYPWD=hush", u"DRIVER={a;b}"},
      {u"PWD={hu;s=}};h};a=1", u"a=1"},
      {u"PWD=\"hu;s=h\";a=1;Password='hu;s=h' ;b=2", u"a=1;b=2"},
      {u"PWD=hu\"sh;a=1", u"a=1"},
      {u"PWD=\"hush;a=\"1\"", u"a=\"1\""},
      {u"UID=m\"e;PWD=hush;a=1", u"UID=m\"e;a=1"},
      {u"PWD=hu;sh;hu(s=h;a=1", u"a=1"},
      {u"a=1;pqopt={sslpassword='hu;sh' sslmode=require};b=2", u"a=1;pqopt=sslmode=require;b=2"},
      {u"pqopt=sslmode=require sslpassword=hush;b=2", u"pqopt=sslmode=require;b=2"},
      {u"pqopt=password=hush;b=2", u"b=2"},
      {u"pqopt=postgres://me:hush@host;b=2", u"pqopt=postgres://me@host;b=2"},
      {u"More=\"DSN=d;PWD=hush;a=1\";b=2", u"More=\"DSN=d;a=1\";b=2"},
      // Where the secret ends can't be told.
      {u"a=1;PWD={hu;s=h", u"a=1"},
      {u"a=1;b={2;PWD=hush", u"a=1"},
      {u"a=1;host=h password='hu;s=h'", u"a=1"},
  };
  for (const auto& [text, shown] : cases)
    EXPECT_EQ(toUtf8(withoutSecrets(u"Connection String", text)), toUtf8(shown)) << toUtf8(text);
}

TEST(Secrets, AloneAreTakenOutOfPostgresOptions) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"sslpassword=hu;sh sslmode=require", u"sslmode=require"},
      {u"a='1 2' password = 'hu\\' s=h' b=3", u"a='1 2' b=3"},
      {u"password=hu\\ s=h b=3", u"b=3"},
      {u"dbname='password=hush' b=3", u"b=3"},
      {u"a=1 password='hu s=h", u"a=1"},
      {u"a=1 password=hu sh b=3", u"a=1"},
      {u"postgresql://me:hu;s:h@host:5432/db", u"postgresql://me@host:5432/db"},
      {u"postgres://host:5432/a@b", u"postgres://host:5432/a@b"},
  };
  for (const auto& [text, shown] : cases)
    EXPECT_EQ(toUtf8(withoutSecrets(u"PQOPT", text)), toUtf8(shown)) << toUtf8(text);
}

TEST(Secrets, AreGivenWithoutTheirQuotes) {
  EXPECT_EQ(splitOffSecrets(u"Connection String", u"PWD={a}}b};pqopt={sslpassword='c d'}").secrets,
            (std::vector<std::u16string>{u"a}b", u"c d"}));
}

TEST(Secrets, AreFoundBelowAnyNumberOfLists) {
  std::u16string text;
  for (int i = 0; i < 100'000; ++i) text += u"a={";
  EXPECT_EQ(withoutSecrets(u"Text", text + u"PWD=hush}"), u"");
}

}  // namespace
}  // namespace tv
