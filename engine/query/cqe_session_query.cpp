/*
 * Makes new query infos and top N infos for hosts, each with a counted link to the session that
 * made it.
 */
#include "query/cqe_query_info.h"
#include "query/cqe_top_n_info.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQESession::CreateQueryInfo(IQEQueryInfo** query) {
  return answer(query, [&] { return make<CQEQueryInfo>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateTopNInfo(IQETopNInfo** info) {
  return answer(info, [&] { return make<CQETopNInfo>(SessionLink::counted(this)); });
}

}  // namespace tv
