#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "odbc/source.h"
#include "odbc/sql/sql_writer.h"

namespace tv::odbc {

Dialect describeDialect(const std::shared_ptr<Source>& source);

// The answer to a DbInfoCode, from what the source says of itself; without a source only what holds for
// all. Nothing for a code without an answer.
std::optional<std::uint32_t> capability(const Source* source, std::uint32_t code);
// The answer to DbInfo_ComparesTextsByLetter, for which a query has to run.
bool comparesTextsByLetter(const std::shared_ptr<Source>& source);

}  // namespace tv::odbc
