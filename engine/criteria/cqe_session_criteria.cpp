// What the session makes for the criteria of queries.
#include "criteria/cqe_range_info_node.h"
#include "session/cqe_session.h"

namespace tv {

HRESULT CQESession::CreateRangeInfoNode(IQERangeInfoNode** node) {
  return create(node, [&] { return make<CQERangeInfoNode>(SessionLink::counted(this)); });
}

}  // namespace tv
