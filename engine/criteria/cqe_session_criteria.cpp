// What the session makes for the criteria of queries.
#include "criteria/cqe_join_node.h"
#include "criteria/cqe_link.h"
#include "criteria/cqe_link_node.h"
#include "criteria/cqe_range_info_node.h"
#include "session/cqe_session.h"

namespace tv {

// A new node is a condition without a field, so it states nothing until the host puts a field or
// makes it an And or Or node.
HRESULT CQESession::CreateRangeInfoNode(IQERangeInfoNode** node) {
  return answer(node, [&] { return make<CQERangeInfoNode>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateJoinNode(IQEJoinNode** node) {
  return answer(node, [&] { return make<CQEJoinNode>(SessionLink::counted(this)); });
}

// A new link node has an unknown operator, and a join whose links are like that reaches the driver
// as a cross join.
HRESULT CQESession::CreateLinkNode(IQELinkNode** node) {
  return answer(node, [&] { return make<CQELinkNode>(SessionLink::counted(this)); });
}

HRESULT CQESession::CreateLink(IQELink** link) {
  return answer(link, [&] { return make<CQELink>(SessionLink::counted(this)); });
}

}  // namespace tv
