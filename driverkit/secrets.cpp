#include "driverkit/secrets.h"

#include <tvplatform/text.h>

#include <algorithm>

#include "driverkit/braces.h"

namespace tv {
namespace {

using Text = std::u16string_view;

constexpr Text secretEndings[] = {u"password", u"pwd"};
constexpr Text blanks = u" \t\n\v\f\r";

// Whether a secret name stands before any of the text's equals signs.
bool namesSecret(Text text) {
  for (std::size_t at = text.find(u'='); at != text.npos; at = text.find(u'=', at + 1))
    if (isSecretName(text.substr(0, at))) return true;
  return false;
}

bool isPostgresOptions(Text name) { return equalNoCase(trim(name), u"pqopt"); }

Text takeUntil(Text& text, Text ends) {
  const Text taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(taken.size());
  return taken;
}

bool skip(Text& text, char16_t character) {
  if (!text.starts_with(character)) return false;
  text.remove_prefix(1);
  return true;
}

void append(std::u16string& list, char16_t separator, Text entry) {
  if (!list.empty()) list += separator;
  list += entry;
}

// ---- Entries between blanks, as PostgreSQL's client reads them ----

std::u16string takePostgresValue(Text& text) {
  const Text ends = skip(text, u'\'') ? u"'" : blanks;
  std::u16string value;
  for (; !text.empty() && ends.find(text.front()) == ends.npos; text.remove_prefix(1)) {
    if (text.size() > 1) skip(text, u'\\');
    value += text.front();
  }
  skip(text, u'\'');
  return value;
}

SplitValue splitPostgresOptions(Text text) {
  SplitValue split;
  while (!(text = trimLeft(text)).empty()) {
    const Text start = text;
    const Text name = trimRight(takeUntil(text, u"="));
    if (!skip(text, u'=') || name.find_first_of(blanks) != name.npos) {
      split.secrets.emplace_back(start);
      break;
    }
    std::u16string value = takePostgresValue(text = trimLeft(text));
    const Text entry = start.substr(0, start.size() - text.size());
    if (namesSecret(entry)) split.secrets.push_back(std::move(value));
    else append(split.shown, u' ', entry);
  }
  return split;
}

// The same client takes a URI for all of its options: postgresql://user:password@host/database
void takeOutUriPasswords(SplitValue& split) {
  for (const Text scheme : {u"postgresql://", u"postgres://"}) {
    for (std::size_t at = 0; (at = split.shown.find(scheme, at)) != Text::npos;) {
      at += scheme.size();
      Text rest = Text(split.shown).substr(at);
      Text password = takeUntil(rest, u"@/");
      at += takeUntil(password, u":").size();
      if (!rest.starts_with(u'@') || !skip(password, u':')) continue;
      split.secrets.emplace_back(password);
      split.shown.erase(at, 1 + password.size());
    }
  }
}

// ---- Entries between semicolons ----

struct Entry {
  Text whole;
  Text name;  // empty for what is no keyword with a value
  std::u16string value;
  char16_t quote = 0;  // that opens the value, if it is closed as well
};

// Nothing but blanks stands between the text's start and the entry's end.
bool endsEntry(Text text) { return trim(takeUntil(text, u";")).empty(); }

Entry takeEntry(Text& text) {
  const Text start = text;
  Entry entry;
  const Text name = takeUntil(text, u"=;");
  if (skip(text, u'=')) {
    if (name.find_first_of(u"[]{}(),?*!@\\") == name.npos) entry.name = name;
    text = trimLeft(text);
    if (text.starts_with(u'{')) {
      const Text opened = text;
      entry.value = takeFromBraces(text);
      if (!text.empty() || opened.ends_with(u'}')) entry.quote = u'{';
    } else if (text.starts_with(u'"') || text.starts_with(u'\'')) {
      // ODBC knows no such quotes, so one that doesn't enclose the value is a character like any other.
      if (const std::size_t end = text.find(text.front(), 1); end != text.npos && endsEntry(text.substr(end + 1))) {
        entry.quote = text.front();
        entry.value = text.substr(1, end - 1);
        text.remove_prefix(end + 1);
      }
    }
    entry.value += trimRight(takeUntil(text, u";"));
  }
  entry.whole = start.substr(0, start.size() - text.size());
  skip(text, u';');
  return entry;
}

SplitValue splitValue(Text name, Text value, int levelsLeft);

SplitValue splitList(Text text, int levelsLeft) {
  SplitValue split;
  bool followsSecret = false;
  while (!text.empty()) {
    const Text rest = text;
    Entry entry = takeEntry(text);
    if (!namesSecret(entry.whole)) {
      // A password that isn't quoted may go on behind a semicolon.
      followsSecret = followsSecret && entry.name.empty();
      if (!followsSecret) append(split.shown, u';', entry.whole);
      continue;
    }
    followsSecret = true;
    if (isSecretName(entry.name)) {
      split.secrets.push_back(std::move(entry.value));
    } else if (levelsLeft > 0 && !entry.name.empty() && (entry.quote || isPostgresOptions(entry.name))) {
      const SplitValue inner = splitValue(entry.name, entry.value, levelsLeft - 1);
      const bool isInQuotes = entry.quote && entry.quote != u'{';
      const std::u16string value = isInQuotes ? entry.quote + inner.shown + entry.quote : inBraces(inner.shown);
      if (!inner.shown.empty()) append(split.shown, u';', std::u16string(entry.name) + u'=' + value);
      split.secrets.insert(split.secrets.end(), inner.secrets.begin(), inner.secrets.end());
    } else {
      split.secrets.emplace_back(rest);
      break;
    }
  }
  return split;
}

SplitValue splitValue(Text name, Text value, int levelsLeft) {
  if (isSecretName(name)) return {{}, {std::u16string(value)}};
  if (!namesSecret(value)) return {std::u16string(value), {}};
  return isPostgresOptions(name) ? splitPostgresOptions(value) : splitList(value, levelsLeft);
}

}  // namespace

bool isSecretName(std::u16string_view name) {
  name = trimRight(name);
  return std::ranges::any_of(secretEndings, [&](Text ending) {
    return name.size() >= ending.size() && equalNoCase(name.substr(name.size() - ending.size()), ending);
  });
}

SplitValue splitOffSecrets(std::u16string_view name, std::u16string_view value) {
  constexpr int listsWithinLists = 2;
  SplitValue split = splitValue(name, value, listsWithinLists);
  takeOutUriPasswords(split);
  return split;
}

}  // namespace tv
