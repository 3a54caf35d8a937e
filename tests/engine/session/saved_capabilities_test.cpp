#include <tvqe/report_engine.h>

#include <map>

#include "core/getters.h"
#include "engine/session/connection_fixture.h"

namespace tv {
namespace {

class Bag final : public ComObject<IQTVPropertyBag> {
 public:
  HRESULT get_Value(BSTR name, VARIANT* value) override {
    return find(name, [&](auto& v) { *value = Variant(v).detach(); });
  }
  HRESULT put_Value(BSTR, VARIANT) override { return E_NOTIMPL; }
  HRESULT get_Names(IQTVNames**) override { return E_NOTIMPL; }
  HRESULT put_Text(BSTR, BSTR) override { return E_NOTIMPL; }
  HRESULT get_Text(BSTR name, BSTR* text) override {
    return find(name, [&](auto& v) { *text = Bstr(view(v.bstrVal)).detach(); });
  }
  HRESULT put_Bag(BSTR, IQTVPropertyBag*) override { return E_NOTIMPL; }
  HRESULT get_Bag(BSTR name, IUnknown** bag) override {
    return find(name, [&](auto& v) { ComPtr<IUnknown>(v.punkVal).copyTo(bag); });
  }
  HRESULT get_Bool(BSTR name, VARIANT_BOOL* value) override {
    return find(name, [&](auto& v) { *value = v.boolVal; });
  }

  std::map<std::u16string, Variant> values;

 private:
  template <class Use>
  HRESULT find(BSTR name, Use use) {
    const auto found = values.find(std::u16string(view(name)));
    if (found == values.end()) return E_FAIL;
    use(found->second);
    return S_OK;
  }
};

class Info final : public ComObject<IQTVConnectionInfo> {
 public:
  HRESULT get_UserId(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_StoredPassword(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_Attributes(IQTVPropertyBag** bag) override {
    ComPtr<IQTVPropertyBag>(attributes).copyTo(bag);
    return S_OK;
  }
  HRESULT get_Kind(std::int32_t*) override { return E_NOTIMPL; }
  HRESULT put_Kind(std::int32_t) override { return E_NOTIMPL; }

  ComPtr<Bag> attributes = make<Bag>();
};

struct SavedCapabilities : ConnectionTest {};

TEST_F(SavedCapabilities, StandInForTheDriverUntilTheLogon) {
  const auto saved = make<Bag>();
  saved->values = {{u"Can Push Down Sorting", Variant(true)},
                   {u"Supported Join Types", Variant(u"-1")},
                   {u"Supported Link Types", Variant(u"7")},
                   {u"Quote Prefix", Variant(u"<<")}};
  const auto info = make<Info>();
  info->attributes->values = {{u"QE_QEProperties", Variant(static_cast<IUnknown*>(saved.get()))}};
  ASSERT_EQ(connection->SetProperties(info.get()), S_OK);

  const auto properties = ask(connection.get(), &IQEConnection::get_Properties);
  const auto value = [&](const char16_t* name) {
    ComPtr<IQEProperty> property;
    EXPECT_EQ(properties->get_Item(Variant(name), property.put()), S_OK);
    return ask(property.get(), &IQEProperty::get_Value);
  };
  EXPECT_EQ(ask(properties.get(), &IQEProperties::get_Count), 38);
  EXPECT_EQ(value(u"Can Push Down Sorting").boolVal, VARIANT_TRUE);
  EXPECT_EQ(value(u"Can Push Down Grouping").boolVal, VARIANT_FALSE);
  EXPECT_EQ(VariantGetString(value(u"Supported Join Types")), u"-1");  // is no mask, and stays as it was saved
  EXPECT_EQ(value(u"Supported Link Types").vt, VT_UI4);
  EXPECT_EQ(value(u"DLL Resource Version").ulVal, 0u);
  EXPECT_EQ(VariantGetString(value(u"Quote Prefix")), u"<<");
  EXPECT_EQ(driver->countCalls("DbGetInfo"), 0);

  saved->values.clear();
  EXPECT_EQ(connection->SetProperties(info.get()), S_OK);  // changes nothing
  EXPECT_EQ(value(u"Can Push Down Sorting").boolVal, VARIANT_TRUE);
  open();
  EXPECT_NE(ask(connection.get(), &IQEConnection::get_Properties), properties);
}

}  // namespace
}  // namespace tv
