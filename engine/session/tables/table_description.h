#pragma once

#include <tvqe/tables.h>

#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "driverkit/records.h"

namespace tv {

// Where a file had a table. File 0 is none: the table was listed or made by hand.
struct PlaceInFile {
  std::uint64_t file = 0;
  std::size_t position = 0;

  auto operator<=>(const PlaceInFile&) const = default;
};

// What a data source tells of a table.
struct TableDescription {
  std::u16string id{};  // in the source's own metadata, where it has one
  std::u16string name{};
  std::u16string description{};
  std::u16string qualifiedName{};
  std::vector<std::u16string> qualifiers{};  // the outermost first
  QETableTypeEnum type = QETableType_Unknown;
  std::u16string alias{};
  bool isFlat = false;
  bool isLinkable = false;
  std::u16string externalIndexes{};
  std::u16string fileName{};
  std::vector<std::uint8_t> binaryData{};  // the driver's own
};

TableDescription describe(const DbTableInfo& record);

// Takes over what the source says now, and gives the change bits. Aliases and external indexes are the
// host's to choose.
std::int32_t updateDescription(TableDescription& table, const TableDescription& latest);

}  // namespace tv
