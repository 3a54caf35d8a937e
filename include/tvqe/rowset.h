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

// Binary records (Tslv, also the default) or XML. CompressData, EncryptData and Base64Encode are bits that may be added
// to the binary format; XML ignores them.
// Encryption uses one key for all saved data. The built-in key is no secret: every copy of the engine has it. For a key
// of your own, put 32 hexadecimal digits into the registry value "StreamEncryptionKey", in the subkey "QueryEngine" of
// `settingsKey` (driverkit/settings.h).
enum QESaveFormatEnum : std::int32_t {
  QESaveFormat_Default = 0,
  QESaveFormat_Tslv = 1,
  QESaveFormat_Xml = 2,
  QESaveFormat_CompressData = 0x10000,
  QESaveFormat_EncryptData = 0x20000,
  QESaveFormat_Base64Encode = 0x40000,
};

// Bits. With neither IncludeSchema nor IncludeData, both are written.
enum QERowsetXmlOptionEnum : std::int32_t {
  QERowsetXml_Default = 0,
  QERowsetXml_IncludeSchema = 1,
  QERowsetXml_IncludeData = 2,
  QERowsetXml_IncludeRowNumbers = 4,
  QERowsetXml_IncludeChildRowsets = 8,
};

// Bits. With neither IncludeSchema nor IncludeData, both are saved. Row numbers and child rowsets are written only with
// DynamicXmlSchema.
enum QEEncapsulateRowsetOptionEnum : std::int32_t {
  QEEncapsulateRowset_Default = 0,
  QEEncapsulateRowset_IncludeSchema = 1,
  QEEncapsulateRowset_IncludeData = 2,
  QEEncapsulateRowset_IncludeRowNumbers = 4,
  QEEncapsulateRowset_IncludeChildRowsets = 8,
  QEEncapsulateRowset_DynamicXmlSchema = 16,  // with QESaveFormat_Xml: what WriteXml writes
};

// How the rows of several child rowsets meet in a flat rowset.
enum QEChildLookupOrderEnum : std::int32_t {
  QEChildLookup_AllCombinations = 1,
  QEChildLookup_AllAtOnce = 2,
  QEChildLookup_OneAtATime = 3,
  QEChildLookup_AllAtOnce_BackwardCompatible = 4,
};

// Rows, one of which is the current one: the first row after opening, or get_EOF is true when there is none. The query
// runs while its rowset is opened.
struct IQERowset : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E57-8D0F-4E0B-9A57-6B4E1D2C7F10");

  // A child rowset needs this call for each row of its parent. QE_E_ROWSET_EMPTY and QE_E_NULL_LOOKUP_VALUE tell that
  // the parent's row has no rows there.
  virtual HRESULT MoveFirst() = 0;
  // S_FALSE when there is no further row. Loaded rows and lists of objects give S_OK then, too, so ask get_EOF.
  virtual HRESULT MoveNext() = 0;
  // To go back and to use bookmarks, open the rowset with QEOpenRowset_ScrollableCursorRequired and
  // QEOpenRowset_BookmarksRequired. A rowset that can't go back answers QE_E_FORWARD_ONLY.
  virtual HRESULT MovePrevious() = 0;
  virtual HRESULT MoveLast() = 0;
  virtual HRESULT get_Bookmark(VARIANT* bookmark) = 0;  // good until Close, or until MoveFirst runs the query again
  virtual HRESULT put_Bookmark(VARIANT bookmark) = 0;   // E_INVALIDARG for one that isn't good any more
  virtual HRESULT get_BOF(VARIANT_BOOL* isBefore) = 0;
  virtual HRESULT get_EOF(VARIANT_BOOL* isBehind) = 0;
  virtual HRESULT Cancel() = 0;
  virtual HRESULT Close() = 0;
  virtual HRESULT get_State(QERowsetStateEnum* state) = 0;
  virtual HRESULT get_Columns(IQERowsetColumns** columns) = 0;
  virtual HRESULT get_ParentRowset(IQERowset** rowset) = 0;
  virtual HRESULT get_ChildRowsets(IQERowsets** rowsets) = 0;
  virtual HRESULT get_ParameterOutputValues(IQEParameterValues** values) = 0;  // what a procedure gave back
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(BSTR name) = 0;
  virtual HRESULT get_RowCount(std::int32_t* count) = 0;  // 0 also when the number isn't known
  // A table with the rowset's columns as its fields, by which a query can use these rows. It may leave this rowset at
  // its end.
  virtual HRESULT BuildTableForRowset(IQETable** table) = 0;
  // The rows as XML for other programs: an element for each row, with one for each value that isn't null. get_Xml and
  // WriteXml begin at the first row, wherever the rowset stands; `maxRows` 0 means all. LoadRowset can't read this XML.
  // Columns of one name become `id`, `id_2` in the order of get_Columns, which over several connections isn't that of
  // the query's RequiredFields.
  virtual HRESULT get_Xml(QERowsetXmlOptionEnum options, std::int32_t maxRows, BSTR* xml) = 0;
  virtual HRESULT WriteXml(BSTR fileName, VARIANT_BOOL overwriteExistingFile, QERowsetXmlOptionEnum options,
                           std::int32_t maxRows) = 0;
  // Saves the rows from the current one on, for IQESession::LoadRowset; `maxRows` 0 means all. The rowset is left on
  // the first row that wasn't saved, or at its end. Rows that are saved without their schema can't be loaded.
  // `destination` is a file's name (an existing file is replaced), an IStream, or empty. Only an empty one needs
  // `data`, which then gets an array of bytes, or a text for XML.
  virtual HRESULT Encapsulate(VARIANT destination, QESaveFormatEnum format, std::int32_t maxRows,
                              QEEncapsulateRowsetOptionEnum options, VARIANT* data) = 0;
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
  // The value in the current row; VT_EMPTY for null. Texts come without the blanks at their end. 64-bit integers are
  // VT_DECIMAL, blobs are arrays of bytes, and a time without a date is a VT_DATE on day -656600. What the field's type
  // can't hold may come in another one, such as the date "infinity" as a text: look at `vt`, or use VariantChangeType.
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT get_UsingClientBindingInfo(VARIANT_BOOL* usesBinding) = 0;
  virtual HRESULT get_IsCurrentValueNull(VARIANT_BOOL* isNull) = 0;

  using Members = tv::Members<&IQERowsetColumn::get_Rowset, &IQERowsetColumn::get_Field, 0, &IQERowsetColumn::get_Value,
                              &IQERowsetColumn::get_UsingClientBindingInfo, &IQERowsetColumn::get_IsCurrentValueNull>;
};

// Reached by position from 0, by the full or the plain name of their field, or by the field. A query over several
// connections has columns for its linked fields, too, and one on a command has all of the command's. So don't count on
// the positions of the required ones.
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

// Rowsets answer this, too (tv::query). It makes a tree of them, in which a child shows the rows that belong to its
// parent's current row.
struct IQERowsetHierarchy : IUnknown {
  static constexpr GUID iid = tv::guid("3C1B6E59-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT put_ParentRowset(IQERowset* parent) = 0;  // the child doesn't keep its parent alive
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
// A flat rowset of several connections is slow with buffers: each row of the first costs a query to the others.
// The buffer holds whole numbers as they are, floating numbers and currencies as doubles of 100 times the value, texts
// with a zero at their end, a date as a 4-byte day number (DbDateTime in driver_records.h), a time as 4 bytes of
// seconds, and a date with a time as both.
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

  virtual HRESULT WillOpen(IQERowset* rowset, IQEQueryInfo* query) = 0;  // this and OpenProgress are never fired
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

  // A sink may change the value: the caller of get_Value gets the changed one, and the row stays as it is.
  virtual HRESULT FetchValue(IQEField* field, VARIANT* value) = 0;
};
