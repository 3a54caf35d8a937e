#include "core/getters.h"
#include "engine/report_objects.h"
#include "engine/session/connection_fixture.h"

namespace tv {
namespace {

struct SavedCapabilities : ConnectionTest {};

TEST_F(SavedCapabilities, StandInForTheDriverUntilTheLogon) {
  const auto saved = make<ReportBag>();
  saved->values = {{u"Can Push Down Sorting", Variant(true)},
                   {u"Supported Join Types", Variant(u"-1")},
                   {u"Supported Link Types", Variant(u"7")},
                   {u"Quote Prefix", Variant(u"<<")}};
  const auto info = make<ReportConnectionInfo>();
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
