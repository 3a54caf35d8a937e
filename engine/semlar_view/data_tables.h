#pragma once

#include <tvqe/repository.h>

#include "semlar_view/repository_calls.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_table.h"

namespace tv {

// One of the tables behind a view as a table of its data connection, with its fields and parameters.
ComPtr<CQETable> makeDataTable(const RepositoryCalls& calls, CQEConnection& connection,
                               const ComPtr<IRepositoryTable>& table);

}  // namespace tv
