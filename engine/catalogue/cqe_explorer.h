/*
 * Declares the explorer, which hosts reach through the session and which owns the top nodes of the
 * tree. Its nodes come back to it for the session, the open connections and the options for
 * fetching tables.
 */
#pragma once

#include "catalogue/cqe_explorer_node.h"
#include "catalogue/cqe_fetch_table_options.h"
#include "session/cqe_session.h"

namespace tv {

class CQEExplorer final : public EngineTreeObject<IQEExplorer>, public ConnectionWatcher {
 public:
  explicit CQEExplorer(CQESession& session);
  ~CQEExplorer() override;

  HRESULT get_RootNode(IQEExplorerNode** node) override;
  HRESULT get_CurrentConnections(IQEExplorerNode** node) override {
    return answer(node, [&] { return currentConnections(); });
  }
  HRESULT FindNode(VARIANT object, IQEExplorerNode** node) override;
  HRESULT get_FetchTableOptions(IQEFetchTableOptions** options) override {
    return getter(options, fetchTableOptions_);
  }

  void connectionChanged(CQEConnection& connection) override;

  // ---- For its nodes ----
  CQESession& owner() const { return static_cast<CQESession&>(*session().get()); }
  // The tree below the root takes its connection nodes from here as well, so both branches show
  // the same ones.
  ComPtr<CQEExplorerNode> currentConnections();
  const CQEFetchTableOptions& fetchTableOptions() const { return *fetchTableOptions_; }

 private:
  ComPtr<CQEExplorerNode> topNode(CQEExplorerNode*& node, QEExplorerNodeTypeEnum type, std::uint32_t nameId);

  // The pointer is fixed, but a host may change the options behind it. Nodes read them anew at
  // each listing of a catalogue.
  const ComPtr<CQEFetchTableOptions> fetchTableOptions_;
  CQEExplorerNode* root_ = nullptr;  // these two are made when first asked for
  CQEExplorerNode* currentConnections_ = nullptr;
};

}  // namespace tv
