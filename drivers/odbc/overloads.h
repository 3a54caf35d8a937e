#pragma once

#include <tvqe/driver_query.h>

#include <memory>
#include <string>
#include <vector>

#include "odbc/source.h"
#include "odbc/sql/dialect.h"

namespace tv::odbc {

// PostgreSQL chooses among procedures with one name by the types of the arguments. This gives the SQL types of those
// that the query describes, one for each of its parameters; an empty one where none is needed. Empty where there is no
// choice.
std::vector<std::u16string> argumentTypes(const std::shared_ptr<Source>& source, const Dialect& dialect,
                                          const DbQueryDefinition& call);

}  // namespace tv::odbc
