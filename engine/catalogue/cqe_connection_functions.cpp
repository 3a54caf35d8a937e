/*
 * Asks the driver for its server functions and aggregates and hands them out as categories,
 * provided that the connection supports expressions and is open.
 */
#include "catalogue/cqe_server_function_category.h"
#include "core/connection_properties.h"
#include "core/messages.h"
#include "session/cqe_connection.h"

namespace tv {

HRESULT CQEConnection::get_ServerFunctionCategories(VARIANT_BOOL includeAggregates, VARIANT_BOOL includeServerFunctions,
                                                    IQEServerFunctionCategories** categories) {
  return answer(categories, [&] {
    if (!ReadBoolConnectionPropertyById(this, capability::expressionsSupported))
      throw QEException(E_NOTIMPL, message::expressionsNotSupported);
    if (!isOpenNow()) throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);

    constexpr std::uint32_t serverFunctions = 1;
    constexpr std::uint32_t aggregates = 2;
    // Both flags give 3, aggregates alone 2. With neither, the driver is still asked, with 0.
    const std::uint32_t wanted = (includeServerFunctions ? serverFunctions : 0) | (includeAggregates ? aggregates : 0);
    std::optional<Owned<DbServerFunctionInfoList>> functions;
    Owned<DbErrorInfo> error;
    const DbErr status = dbDll()->DbGetServerFunctionInfo(logonHandle(), wanted, functions, &error);
    // A driver that doesn't implement this call isn't an error: functions is left unset and the
    // categories are made from an empty list.
    if (status != DbErr_NotImplemented) ThrowIfFailed(ReportDriverError(session(), status, error));
    const Owned<DbServerFunctionInfoList> none;
    return make<CQEServerFunctionCategories>(sessionLink(), functions ? **functions : *none);
  });
}

}  // namespace tv
