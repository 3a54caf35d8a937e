#pragma once

#include <tvqe/query.h>

struct IQERowsetColumns;
struct IQERowsets;

enum QERowsetStateEnum : std::int32_t { QERowsetOpen = 0, QERowsetClosed = 1, QERowsetOpening = 2 };

enum QEMoveTypeEnum : std::int32_t {
  QEMoveFirst = 0,
  QEMoveNext = 1,
  QEMovePrevious = 2,
  QEMoveLast = 3,
  QEMoveToBookmark = 4,
};

enum QESaveFormatEnum : std::int32_t {
  QESaveFormat_Default = 0,
  QESaveFormat_Tslv = 1,
  QESaveFormat_Xml = 2,
  QESaveFormat_CompressData = 0x10000,
  QESaveFormat_EncryptData = 0x20000,
  QESaveFormat_Base64Encode = 0x40000,
};

enum QERowsetXmlOptionEnum : std::int32_t {
  QERowsetXml_Default = 0,
  QERowsetXml_IncludeSchema = 1,
  QERowsetXml_IncludeData = 2,
  QERowsetXml_IncludeRowNumbers = 4,
  QERowsetXml_IncludeChildRowsets = 8,
};

enum QEEncapsulateRowsetOptionEnum : std::int32_t {
  QEEncapsulateRowset_Default = 0,
  QEEncapsulateRowset_IncludeSchema = 1,
  QEEncapsulateRowset_IncludeData = 2,
  QEEncapsulateRowset_IncludeRowNumbers = 4,
  QEEncapsulateRowset_IncludeChildRowsets = 8,
  QEEncapsulateRowset_DynamicXmlSchema = 16,
};

// How the rows of several child rowsets meet in a flat rowset.
enum QEChildLookupOrderEnum : std::int32_t {
  QEChildLookup_AllCombinations = 1,
  QEChildLookup_AllAtOnce = 2,
  QEChildLookup_OneAtATime = 3,
  QEChildLookup_AllAtOnce_BackwardCompatible = 4,
};

// Rows, one of which is the current one: the first one at the beginning. The query runs while its rowset is opened.
struct IQERowset : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E57-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT MoveFirst() = 0;
  virtual HRESULT MoveNext() = 0;  // S_FALSE when there is no further row
  virtual HRESULT MovePrevious() = 0;
  virtual HRESULT MoveLast() = 0;
  virtual HRESULT get_Bookmark(VARIANT* bookmark) = 0;
  virtual HRESULT put_Bookmark(VARIANT bookmark) = 0;
  virtual HRESULT get_BOF(VARIANT_BOOL* isBefore) = 0;
  virtual HRESULT get_EOF(VARIANT_BOOL* isBehind) = 0;
  virtual HRESULT Cancel() = 0;
  virtual HRESULT Close() = 0;
  virtual HRESULT get_State(QERowsetStateEnum* state) = 0;
  virtual HRESULT get_Columns(IQERowsetColumns** columns) = 0;
  virtual HRESULT get_ParentRowset(IQERowset** rowset) = 0;
  virtual HRESULT get_ChildRowsets(IQERowsets** rowsets) = 0;
  virtual HRESULT get_ParameterOutputValues(IQEParameterValues** values) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(BSTR name) = 0;
  virtual HRESULT get_RowCount(std::int32_t* count) = 0;
  virtual HRESULT BuildTableForRowset(IQETable** table) = 0;
  virtual HRESULT get_Xml(QERowsetXmlOptionEnum options, std::int32_t maxRows, BSTR* xml) = 0;
  virtual HRESULT WriteXml(BSTR fileName, VARIANT_BOOL overwriteExistingFile, QERowsetXmlOptionEnum options,
                           std::int32_t maxRows) = 0;
  virtual HRESULT Encapsulate(VARIANT destination, QESaveFormatEnum format, std::int32_t maxRows,
                              QEEncapsulateRowsetOptionEnum options, VARIANT* data) = 0;  // from this row on
  virtual HRESULT SetupClientBindingInfo(VARIANT bindings) = 0;  // an array of IQEClientBindingInfo

  using Members =
      tv::Members<&IQERowset::MoveFirst, &IQERowset::MoveNext, &IQERowset::MovePrevious, &IQERowset::MoveLast,
                  &IQERowset::get_Bookmark, &IQERowset::put_Bookmark, &IQERowset::get_BOF, &IQERowset::get_EOF,
                  &IQERowset::Cancel, &IQERowset::Close, &IQERowset::get_State, &IQERowset::get_Columns,
                  &IQERowset::get_ParentRowset, &IQERowset::get_ChildRowsets, &IQERowset::get_ParameterOutputValues,
                  &IQERowset::get_Name, &IQERowset::put_Name, &IQERowset::get_RowCount, &IQERowset::BuildTableForRowset,
                  &IQERowset::get_Xml, &IQERowset::WriteXml, &IQERowset::Encapsulate,
                  &IQERowset::SetupClientBindingInfo>;
};

// Reached by position from 0, or by name.
struct IQERowsets : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E58-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQERowset** rowset) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;

  using Members = tv::Members<&IQERowsets::get__NewEnum, &IQERowsets::get_Item, &IQERowsets::get_Count>;
};

struct IQERowsetColumn : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3813-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Rowset(IQERowset** rowset) = 0;
  virtual HRESULT get_Field(IQEField** field) = 0;
  virtual HRESULT get_Value(VARIANT* value) = 0;  // of the current row; a bare time is a VT_DATE on day -656600
  virtual HRESULT get_UsingClientBindingInfo(VARIANT_BOOL* usesBinding) = 0;
  virtual HRESULT get_IsCurrentValueNull(VARIANT_BOOL* isNull) = 0;

  using Members = tv::Members<&IQERowsetColumn::get_Rowset, &IQERowsetColumn::get_Field, 0, &IQERowsetColumn::get_Value,
                              &IQERowsetColumn::get_UsingClientBindingInfo, &IQERowsetColumn::get_IsCurrentValueNull>;
};

// Reached by position from 0, by the full or the plain name of their field, or by the field.
struct IQERowsetColumns : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3811-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQERowsetColumn** column) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQERowsetColumns::get__NewEnum, &IQERowsetColumns::get_Item,
                              &IQERowsetColumns::get_Count, &IQERowsetColumns::BuildSchemaRowset>;
};

// What a tree of rowsets needs of each of them. A child shows the rows that belong to its parent's current row.
struct IQERowsetHierarchy : IUnknown {
  static constexpr GUID iid = tv::guid("3C1B6E59-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT put_ParentRowset(IQERowset* parent) = 0;  // isn't kept alive
  virtual HRESULT get_ParentRowsetLinks(IQELinkNode** links) = 0;
  virtual HRESULT put_ParentRowsetLinks(IQELinkNode* links) = 0;
  virtual HRESULT Invalidate() = 0;
  virtual HRESULT UseNullRecord() = 0;
  virtual HRESULT AttachChildRowset(IQERowset* rowset, IQELinkNode* links) = 0;
  virtual HRESULT get_ChildLookupOrder(QEChildLookupOrderEnum* order) = 0;
  virtual HRESULT put_ChildLookupOrder(QEChildLookupOrderEnum order) = 0;
  virtual HRESULT get_DoOuterJoinWithParent(VARIANT_BOOL* doOuterJoin) = 0;
  virtual HRESULT put_DoOuterJoinWithParent(VARIANT_BOOL doOuterJoin) = 0;
};

// A buffer of the host that gets a column's value with each move. The host keeps it valid, and large enough for all
// that the column's type may hold; IQERowsetColumn::get_UsingClientBindingInfo tells whether it is used.
struct IQEClientBindingInfo : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E5A-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT put_BufLocation(std::int64_t location) = 0;
  virtual HRESULT get_BufSize(std::int32_t* size) = 0;
  virtual HRESULT put_BufSize(std::int32_t size) = 0;
  virtual HRESULT get_fieldName(BSTR* name) = 0;
  virtual HRESULT put_fieldName(BSTR name) = 0;
  virtual HRESULT get_BufType(QEValueTypeEnum* type) = 0;
  virtual HRESULT put_BufType(QEValueTypeEnum type) = 0;

  using Members = tv::Members<&IQEClientBindingInfo::put_BufLocation, &IQEClientBindingInfo::get_BufSize,
                              &IQEClientBindingInfo::put_BufSize, &IQEClientBindingInfo::get_fieldName,
                              &IQEClientBindingInfo::put_fieldName, &IQEClientBindingInfo::get_BufType,
                              &IQEClientBindingInfo::put_BufType>;
};

// Sinks are called directly, on the thread of the call that causes the event.
struct _IQERowsetEvents : IUnknown {
  static constexpr GUID iid = tv::guid("3C1B6E5B-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT WillOpen(IQERowset* rowset, IQEQueryInfo* query) = 0;  // not fired, like the next one
  virtual HRESULT OpenProgress(IQERowset* rowset, std::int32_t progress, std::int32_t maximum,
                               QEEventStatusEnum status) = 0;
  virtual HRESULT OpenComplete(IQERowset* rowset, QEEventStatusEnum status) = 0;
  virtual HRESULT WillClose(IQERowset* rowset) = 0;
  virtual HRESULT Closed(IQERowset* rowset, QEEventStatusEnum status) = 0;
  virtual HRESULT WillMove(IQERowset* rowset, QEMoveTypeEnum move, VARIANT_BOOL* useDefault) = 0;
  virtual HRESULT MoveComplete(IQERowset* rowset, QEMoveTypeEnum move, QEEventStatusEnum status) = 0;
};

struct _IQERowsetColumnEvents : IUnknown {
  static constexpr GUID iid = tv::guid("210D3815-32A9-11D4-AAA2-00902741F1FC");

  // The value is the caller's own: what a sink changes in it reaches that caller alone.
  virtual HRESULT FetchValue(IQEField* field, VARIANT* value) = 0;
};
