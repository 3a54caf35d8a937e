#include "core/connection_string.h"

#include <tvplatform/text.h>

namespace tv {
namespace {

void appendUnquotedPairs(std::u16string_view text, std::vector<ConnectionStringPair>& pairs) {
  for (std::u16string_view part : splitWords(text, u';')) {
    part = trim(part);
    if (part.empty()) continue;
    const std::size_t equals = part.find(u'=');
    const std::u16string_view key = equals == part.npos ? std::u16string_view() : part.substr(0, equals);
    const std::u16string_view value = equals == part.npos ? part : part.substr(equals + 1);
    pairs.emplace_back(std::u16string(trim(key)), std::u16string(trim(value)));
  }
}

}  // namespace

std::optional<std::vector<ConnectionStringPair>> ParseConnectionString(std::u16string_view text) {
  std::vector<ConnectionStringPair> pairs;
  while (!text.empty()) {
    const std::size_t quote = text.find(u'"');
    if (quote == text.npos) {
      appendUnquotedPairs(text, pairs);
      break;
    }

    std::u16string_view key = text.substr(0, quote);
    if (key.starts_with(u';')) key.remove_prefix(1);
    if (!key.empty()) {
      if (!key.ends_with(u'=')) return std::nullopt;
      key.remove_suffix(1);
      const std::size_t keyStart = key.rfind(u';') + 1;
      appendUnquotedPairs(key.substr(0, keyStart), pairs);
      key.remove_prefix(keyStart);
    }

    const std::u16string_view rest = text.substr(quote + 1);
    const std::size_t end = rest.find(u'"');
    pairs.emplace_back(std::u16string(key), std::u16string(rest.substr(0, end)));
    text = end == rest.npos ? std::u16string_view() : rest.substr(end + 1);
  }
  return pairs;
}

}  // namespace tv
