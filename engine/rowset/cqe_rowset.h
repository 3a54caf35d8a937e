#pragma once

#include <tvplatform/event_source.h>
#include <tvqe/rowset.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/object_base.h"
#include "rowset/row_source.h"

namespace tv {

struct RowsetDescription {
  std::u16string name = {};
  ComPtr<IQEConnection> connection = {};  // of the rowset's own table; null for rows from elsewhere
  std::u16string commandText = {};
  bool isCaseSensitive = false;  // where the rowset itself compares texts
};

// The rowset that hosts see, whatever its rows come from. Its columns and its table are its children in the object
// tree.
class CQERowset : public EngineTreeObject<IQERowset, IQERowsetHierarchy, EventSource<_IQERowsetEvents>>,
                  private RowSourceListener {
 public:
  CQERowset(SessionLink session, RowsetDescription description, std::unique_ptr<RowSource> source);
  ~CQERowset() override;

  // ---- Moves ----
  HRESULT MoveFirst() override;
  HRESULT MoveNext() override;
  HRESULT MovePrevious() override;
  HRESULT MoveLast() override;
  HRESULT get_Bookmark(VARIANT* bookmark) override;
  HRESULT put_Bookmark(VARIANT bookmark) override;
  HRESULT get_BOF(VARIANT_BOOL* isBefore) override;
  HRESULT get_EOF(VARIANT_BOOL* isBehind) override;
  HRESULT get_RowCount(std::int32_t* count) override;

  // ---- State ----
  HRESULT get_State(QERowsetStateEnum* state) override;
  HRESULT Cancel() override;
  HRESULT Close() override;

  // ---- What it is ----
  HRESULT get_Name(BSTR* name) override { return getter(name, description_.name); }
  HRESULT put_Name(BSTR name) override;
  HRESULT get_Columns(IQERowsetColumns** columns) override;
  HRESULT get_ParameterOutputValues(IQEParameterValues** values) override;
  HRESULT BuildTableForRowset(IQETable** table) override;
  HRESULT SetupClientBindingInfo(VARIANT bindings) override;

  // ---- Parent and children ----
  HRESULT get_ParentRowset(IQERowset** rowset) override;
  HRESULT put_ParentRowset(IQERowset* parent) override;
  HRESULT get_ChildRowsets(IQERowsets** rowsets) override;
  HRESULT get_ParentRowsetLinks(IQELinkNode** links) override;
  HRESULT put_ParentRowsetLinks(IQELinkNode* links) override;
  HRESULT AttachChildRowset(IQERowset* rowset, IQELinkNode* links) override;
  HRESULT get_ChildLookupOrder(QEChildLookupOrderEnum* order) override;
  HRESULT put_ChildLookupOrder(QEChildLookupOrderEnum order) override;
  HRESULT get_DoOuterJoinWithParent(VARIANT_BOOL* doOuterJoin) override;
  HRESULT put_DoOuterJoinWithParent(VARIANT_BOOL doOuterJoin) override;
  HRESULT Invalidate() override;
  HRESULT UseNullRecord() override;

  // The output of rowsets is not part of the engine yet.
  HRESULT get_Xml(QERowsetXmlOptionEnum, std::int32_t, BSTR*) override { return report(E_NOTIMPL); }
  HRESULT WriteXml(BSTR, VARIANT_BOOL, QERowsetXmlOptionEnum, std::int32_t) override { return report(E_NOTIMPL); }
  HRESULT Encapsulate(VARIANT, QESaveFormatEnum, std::int32_t, QEEncapsulateRowsetOptionEnum, VARIANT*) override {
    return report(E_NOTIMPL);
  }

 private:
  void openComplete(QEEventStatusEnum status) override;
  void willClose() override;
  void closed(QEEventStatusEnum status) override;
  void columnsChanged() override;

  RowsetDescription description_;
  std::unique_ptr<RowSource> source_;
};

}  // namespace tv
