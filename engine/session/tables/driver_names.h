#pragma once

#include <vector>

#include "driverkit/records.h"

// Drivers may leave columns and parameters without names, or give a name twice. What hosts see has one.
namespace tv {

// A nameless field at position p, from 0, becomes Expr followed by 1000 + p.
void NameUnnamedDriverFields(std::vector<Owned<DbFieldInfo>>& fields);
// A nameless parameter at position p, from 0, becomes Param followed by p + 1.
void NameUnnamedDriverParameters(std::vector<Owned<DbParameterInfo>>& parameters);
// Of fields with one name, in the same case, the second gets "(1)" behind it, and so on up to "(9)";
// further ones keep the name.
void MakeDriverFieldNamesUnique(std::vector<Owned<DbFieldInfo>>& fields);

}  // namespace tv
