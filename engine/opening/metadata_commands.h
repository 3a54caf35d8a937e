#pragma once

#include <optional>
#include <string>
#include <vector>

#include "session/cqe_connection.h"

namespace tv {

// The engine answers commands with this prefix itself: with rows that tell what it knows.
inline constexpr std::u16string_view metadataPrefix = u"#QE:";

struct MetadataCommand {
  std::u16string name;
  std::vector<std::u16string> arguments;
};
// "table_fields('Order Details')". Nothing for a text that is no command.
std::optional<MetadataCommand> ParseMetadataCommand(std::u16string_view text);

// The text is what follows the prefix. Throws QEException.
ComPtr<IQERowset> BuildMetadataRowset(CQEConnection& connection, std::u16string_view text);

}  // namespace tv
