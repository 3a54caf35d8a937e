#include "driverkit/logon_names.h"

#include <tvplatform/text.h>

#include <algorithm>

namespace tv {
namespace {

struct Spelling {
  std::u16string_view name;
  std::u16string_view keyword;
};
constexpr Spelling spellings[] = {
    {u"ODBC Driver", u"DRIVER"},
    {u"FDSN", u"FILEDSN"},
    {u"Server Name", u"SERVER"},
    {u"ServerName", u"SERVER"},
    {u"Host", u"SERVER"},
    {u"Database Name", u"DATABASE"},
    {u"DatabaseName", u"DATABASE"},
    {u"Initial Catalog", u"DATABASE"},
    {u"UserID", u"UID"},
    {u"User ID", u"UID"},
    {u"User", u"UID"},
    {u"User Name", u"UID"},
    {u"UserName", u"UID"},
    {u"Password", u"PWD"},
    {u"Session Password", u"PWD"},
    {u"ConnectionString", wholeLogon},
};

}  // namespace

std::u16string_view logonKeyword(std::u16string_view name) {
  const auto found = std::ranges::find_if(spellings, [&](const Spelling& s) { return equalNoCase(s.name, name); });
  return found == std::end(spellings) ? name : found->keyword;
}

bool isPasswordName(std::u16string_view name) { return equalNoCase(logonKeyword(name), u"PWD"); }

}  // namespace tv
