#include "session/tables/driver_names.h"

#include <tvplatform/text.h>

#include <set>
#include <string>
#include <unordered_map>

namespace tv {

namespace {

constexpr int maximumRenamed = 9;

template <class Record>
void nameUnnamed(std::vector<Owned<Record>>& records, std::u16string_view prefix, std::int64_t firstNumber) {
  for (std::size_t i = 0; i < records.size(); ++i)
    if (textOf(records[i]->name).empty())
      setText(records[i]->name, std::u16string(prefix) + toText(firstNumber + static_cast<std::int64_t>(i)));
}

}  // namespace

void NameUnnamedDriverFields(std::vector<Owned<DbFieldInfo>>& fields) { nameUnnamed(fields, u"Expr", 1000); }

void NameUnnamedDriverParameters(std::vector<Owned<DbParameterInfo>>& parameters) {
  nameUnnamed(parameters, u"Param", 1);
}

void MakeDriverFieldNamesUnique(std::vector<Owned<DbFieldInfo>>& fields) {
  // A field with a new name takes part in what follows under that name.
  std::unordered_map<std::u16string, std::set<std::size_t>> positions;
  for (std::size_t i = 0; i < fields.size(); ++i) positions[std::u16string(textOf(fields[i]->name))].insert(i);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const std::u16string name(textOf(fields[i]->name));
    std::set<std::size_t>& later = positions[name];
    later.erase(i);
    for (int number = 1; number <= maximumRenamed && !later.empty(); ++number) {
      const std::size_t position = *later.begin();
      const std::u16string unique = name + u'(' + toText(std::int64_t{number}) + u')';
      setText(fields[position]->name, unique);
      later.erase(later.begin());
      positions[unique].insert(position);
    }
  }
}

}  // namespace tv
