#pragma once

#include <tvplatform/object.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/report_engine.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "module/class_factory.h"

// Stand-ins for the report engine's objects.
namespace tv {

// Makes a class known to the process for as long as this object lives.
template <class Class>
class RegisteredClass {
 public:
  explicit RegisteredClass(const GUID& classId) { CoRegisterClassObject(classId, &factory_, &cookie_); }
  ~RegisteredClass() { CoRevokeClassObject(cookie_); }
  RegisteredClass(const RegisteredClass&) = delete;

 private:
  ClassFactory factory_{createAlone<Class>};
  std::uint32_t cookie_ = 0;
};

class ReportBag final : public ComObject<IQTVPropertyBag> {
 public:
  using Values = std::vector<std::pair<std::u16string, Variant>>;

  ReportBag() = default;
  explicit ReportBag(Values values) : values(std::move(values)) {}

  HRESULT get_Value(BSTR name, VARIANT* value) override {
    *value = Variant(get(view(name))).detach();
    return S_OK;
  }
  HRESULT put_Value(BSTR name, VARIANT value) override {
    put(view(name), Variant(value));
    return S_OK;
  }
  HRESULT get_Names(IQTVNames** names) override {
    *names = make<Names>(values).detach();
    return S_OK;
  }
  HRESULT put_Text(BSTR name, BSTR text) override { return put_Value(name, Variant(view(text))); }
  HRESULT get_Text(BSTR name, BSTR* text) override {
    const Variant value = get(view(name));
    if (value.vt != VT_BSTR) return E_FAIL;
    *text = Bstr(view(value.bstrVal)).detach();
    return S_OK;
  }
  HRESULT put_Bag(BSTR name, IQTVPropertyBag* bag) override { return put_Value(name, Variant(bag)); }
  HRESULT get_Bag(BSTR name, IUnknown** bag) override {
    const Variant value = get(view(name));
    if (value.vt != VT_UNKNOWN) return E_FAIL;
    ComPtr<IUnknown>(value.punkVal).copyTo(bag);
    return S_OK;
  }
  HRESULT get_Bool(BSTR name, VARIANT_BOOL* isSet) override {
    const Variant value = get(view(name));
    if (value.vt != VT_BOOL) return E_FAIL;
    *isSet = value.boolVal;
    return S_OK;
  }

  Variant get(std::u16string_view name) const {
    const auto found = std::ranges::find(values, name, &Values::value_type::first);
    return found == values.end() ? Variant() : found->second;
  }
  void put(std::u16string_view name, Variant value) {
    const auto found = std::ranges::find(values, name, &Values::value_type::first);
    if (found != values.end()) found->second = std::move(value);
    else values.emplace_back(name, std::move(value));
  }

  Values values;

 private:
  class Names final : public ComObject<IQTVNames> {
   public:
    explicit Names(Values values) : values_(std::move(values)) {}
    HRESULT get_Count(std::int32_t* count) override {
      *count = static_cast<std::int32_t>(values_.size());
      return S_OK;
    }
    HRESULT get_Name(std::int32_t position, BSTR* name) override {
      *name = Bstr(values_[static_cast<std::size_t>(position)].first).detach();
      return S_OK;
    }

   private:
    const Values values_;
  };
};

class ReportConnectionInfo final : public ComObject<IQTVConnectionInfo> {
 public:
  HRESULT get_UserId(BSTR* text) override {
    *text = Bstr(userId).detach();
    return S_OK;
  }
  HRESULT get_StoredPassword(BSTR* text) override {
    *text = Bstr(storedPassword).detach();
    return S_OK;
  }
  HRESULT get_Attributes(IQTVPropertyBag** bag) override {
    ComPtr<IQTVPropertyBag>(attributes).copyTo(bag);
    return S_OK;
  }
  HRESULT get_Kind(std::int32_t* value) override {
    *value = kind;
    return S_OK;
  }
  HRESULT put_Kind(std::int32_t value) override {
    kind = value;
    return S_OK;
  }

  std::u16string userId;
  std::u16string storedPassword;
  std::int32_t kind = 0;
  ComPtr<ReportBag> attributes = make<ReportBag>();
};

}  // namespace tv
