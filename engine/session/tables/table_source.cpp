#include "session/tables/table_source.h"

#include <algorithm>

#include "core/errors.h"

namespace tv {

std::optional<Owned<DbTableInfo>> TableSource::findTable(const std::u16string& name,
                                                         const DbFetchTableInfoOptions& options,
                                                         const std::u16string& id) {
  try {
    return id.empty() ? fetchTableInfo(name, options) : fetchTableInfoById(id);
  } catch (const QEException& exception) {
    const bool knowsNoIds = !id.empty() && exception.result() == E_NOTIMPL;
    if (exception.result() == DISP_E_BADINDEX || knowsNoIds) return std::nullopt;
    // Many drivers fail alike for an unknown table and a lost server. It is unknown when the source still answers, and
    // doesn't list it.
    const auto known = fetchTableList();
    if (std::ranges::any_of(known, [&](const auto& record) { return textOf(record->qualifiedName) == name; })) throw;
    return std::nullopt;
  }
}

}  // namespace tv
