#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

// What the engine asks of the report engine's descriptions of data connections. A `classId` names the report
// engine's own class, of which the engine makes objects.

struct IQTVNames : IUnknown {
  static constexpr GUID iid = tv::guid("74EEBC43-6C5D-11D3-9172-00902741EE7C");

  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Name(std::int32_t position, BSTR* name) = 0;
};

// Named values, texts and further bags.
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

// A description that answers this one, too, gives its password here.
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
  // From a position on; a negative answer for none.
  virtual HRESULT Find(BSTR name, std::int32_t option, std::int32_t start, std::int32_t* position) = 0;
};
