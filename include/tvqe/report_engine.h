#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

// What the engine asks of the host's report engine: its descriptions of data connections (for util.h), and its fields
// and joins (for query_trimmer.h). The host implements these interfaces. Where one has a `classId`, the engine makes
// objects of that class, which the host registers (CoRegisterClassObject in tvplatform/classes.h).

struct IQTVNames : IUnknown {
  static constexpr GUID iid = tv::guid("74EEBC43-6C5D-11D3-9172-00902741EE7C");

  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Name(std::int32_t position, BSTR* name) = 0;
};

// Named values, texts and further bags; get_Value answers all three. For a missing name it answers S_OK and an empty
// value.
struct IQTVPropertyBag : IUnknown {
  static constexpr GUID iid = tv::guid("74EEBC42-6C5D-11D3-9172-00902741EE7C");
  static constexpr GUID classId = tv::guid("9EBF9EC1-76DF-4732-87AD-007CD43A785B");

  virtual HRESULT get_Value(BSTR name, VARIANT* value) = 0;
  virtual HRESULT put_Value(BSTR name, VARIANT value) = 0;
  virtual HRESULT get_Names(IQTVNames** names) = 0;
  virtual HRESULT put_Text(BSTR name, BSTR text) = 0;
  virtual HRESULT get_Text(BSTR name, BSTR* text) = 0;
  virtual HRESULT put_Bag(BSTR name, IQTVPropertyBag* bag) = 0;
  virtual HRESULT get_Bag(BSTR name, IUnknown** bag) = 0;
  virtual HRESULT get_Bool(BSTR name, VARIANT_BOOL* value) = 0;
};

struct IQTVConnectionInfo : IUnknown {
  static constexpr GUID iid = tv::guid("FD51A713-3F89-11D3-A682-000000000000");
  static constexpr GUID classId = tv::guid("47109652-2B5A-424F-885B-A1AE3999081D");

  virtual HRESULT get_UserId(BSTR* userId) = 0;
  virtual HRESULT get_StoredPassword(BSTR* password) = 0;
  virtual HRESULT get_Attributes(IQTVPropertyBag** attributes) = 0;
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;
  virtual HRESULT put_Kind(std::int32_t kind) = 0;
};

// Where an IQTVConnectionInfo answers this interface, too, its password is taken from here.
struct IQTVConnectionPassword : IUnknown {
  static constexpr GUID iid = tv::guid("64359C9D-3FE7-4D52-8C92-7FA535885F64");

  virtual HRESULT get_StoredPassword(BSTR* password) = 0;
};

// Fields of a report, of any kind.
struct IReportFields : IUnknown {
  static constexpr GUID iid = tv::guid("FD51A72E-3F89-11D3-A682-000000000000");
  static constexpr GUID classId = tv::guid("AA341D50-F167-48AE-808F-F1368C984F33");

  virtual HRESULT get_Item(std::int32_t position, IUnknown** field) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IUnknown* field) = 0;
  // Looks for the field of that name from `start` on; `*position` is negative when there is none.
  virtual HRESULT Find(BSTR name, std::int32_t option, std::int32_t start, std::int32_t* position) = 0;
};

struct IReportDatabaseField : IUnknown {
  static constexpr GUID iid = tv::guid("86ACA0BB-3E06-11D3-9169-00902741EE7C");

  virtual HRESULT get_Name(std::int32_t option, BSTR* name) = 0;  // option 0: without the table's name
  virtual HRESULT get_TableAlias(BSTR* alias) = 0;
};

// ---- How a report joins its tables ----

enum QEJoinTypeEnum : std::int32_t;
enum QELinkOperatorEnum : std::int32_t;
enum QETableJoinEnforcedEnum : std::int32_t;

struct IReportFieldLink : IUnknown {
  static constexpr GUID iid = tv::guid("5338B84E-7A26-41D6-8C61-38BFC3EC8C93");
  static constexpr GUID classId = tv::guid("A718C02C-3648-4EB0-8107-7DD1A419F067");

  virtual HRESULT get_FromField(IUnknown** field) = 0;
  virtual HRESULT put_FromField(IUnknown* field) = 0;
  virtual HRESULT get_ToField(IUnknown** field) = 0;
  virtual HRESULT put_ToField(IUnknown* field) = 0;
  virtual HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) = 0;
  virtual HRESULT put_LinkOperator(QELinkOperatorEnum linkOperator) = 0;
};

struct IReportFieldLinks : IUnknown {
  static constexpr GUID iid = tv::guid("0A801CC8-3720-4458-9F91-EBF8BB4969BA");
  static constexpr GUID classId = tv::guid("6692E38A-7986-4F07-9B10-597DA9AE6587");

  virtual HRESULT get_Item(std::int32_t position, IReportFieldLink** link) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IReportFieldLink* link) = 0;
};

struct IReportTableJoin : IUnknown {
  static constexpr GUID iid = tv::guid("4EDA3328-FE43-413E-9433-5A989DEFBE52");
  static constexpr GUID classId = tv::guid("A3BE258B-8ACF-4E13-AD6D-0FC956CE6DAC");

  virtual HRESULT get_FromTableAlias(BSTR* alias) = 0;
  virtual HRESULT put_FromTableAlias(BSTR alias) = 0;
  virtual HRESULT get_ToTableAlias(BSTR* alias) = 0;
  virtual HRESULT put_ToTableAlias(BSTR alias) = 0;
  virtual HRESULT get_FieldLinks(IReportFieldLinks** links) = 0;
  virtual HRESULT put_FieldLinks(IReportFieldLinks* links) = 0;
  virtual HRESULT get_JoinType(QEJoinTypeEnum* type) = 0;
  virtual HRESULT put_JoinType(QEJoinTypeEnum type) = 0;
  virtual HRESULT get_EnforceJoin(QETableJoinEnforcedEnum* enforced) = 0;
};

struct IReportTableJoins : IUnknown {
  static constexpr GUID iid = tv::guid("12BD9ABB-481E-46E3-8E0F-23D9184960B0");
  static constexpr GUID classId = tv::guid("DFBEADEA-70E5-4539-AF7C-61A2BCD77FC1");

  virtual HRESULT get_Item(std::int32_t position, IReportTableJoin** join) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IReportTableJoin* join) = 0;
};

// Which records a report wants. The engine only keeps it for its host.
struct IReportRecordFilters : IUnknown {
  static constexpr GUID iid = tv::guid("C64E46E8-405D-11D3-9169-00902741EE7C");
};
