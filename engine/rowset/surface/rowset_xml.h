#pragma once

#include <tvqe/rowset.h>

#include <cstdint>

namespace tv {

class CQERowset;
class XmlWriter;

// Writes a rowset as a document of a shape of its own: a schema, and an element for each row with one for each value.
// All rows are written, from the first one on; 0 or less is no limit, and rows of child rowsets have none.
void WriteRowsetXml(CQERowset& rowset, QEEncapsulateRowsetOptionEnum parts, std::int32_t maximumRows,
                    XmlWriter& writer);

}  // namespace tv
