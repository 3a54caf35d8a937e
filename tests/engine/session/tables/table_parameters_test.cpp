/*
 * Checks which lists keep a parameter's table alive, and where default values go. A table's list
 * puts its own table on the parameters, a list made by the session keeps the table it is given,
 * and a connection's list lets go of it. The later tests follow values into parameters, into
 * parameter values and on to the scripted driver during Resync.
 */
#include "core/variants.h"
#include "engine/session/tables/tables_fixture.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

struct TableParameters : TablesTest {
  TableParameters() { driver->tables = {{u"Orders", {{u"Id"}}}, {u"Other", {}}}; }

  // The default value 7 is what DefaultValuesMakeParameterValues reads back. A null table leaves
  // the choice to the list.
  ComPtr<IQEParameter> make(IQEParameters* list, IQETable* table, const char16_t* name) {
    ComPtr<IQEParameter> made;
    EXPECT_EQ(list->MakeParameterWithId(table, nullptr, Bstr(name).get(), nullptr, QEInputParameter, QEInt32sValue, 4,
                                        0, 1, 0, 0, Variant(7), made.put()),
              S_OK);
    return made;
  }
};

TEST_F(TableParameters, BelongToTheTableOfTheirList) {
  auto owner = makeTable(u"Orders");
  auto parameters = ask(owner.get(), &IQETable::get_Parameters);
  EXPECT_EQ(owner->put_Alias(Bstr(u"O").get()), S_OK);
  make(parameters.get(), nullptr, u"From");
  // The table passed here loses to the list's own: To still reports Orders, and its full name
  // takes that table's alias.
  make(parameters.get(), makeTable(u"Other").get(), u"To");
  ASSERT_EQ(names(parameters), (Names{u"From", u"To"}));
  auto parameter = item<IQEParameter>(parameters, Variant(u"to"));
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_table), owner);
  EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_FullName), u"O.To");

  // Parameter and list both keep the table.
  owner.reset();
  EXPECT_EQ(ask(ask(parameter.get(), &IQEParameter::get_table).get(), &IQETable::get_Name), u"Orders");
  // Now only the list is left to hold the table, and Late, made after this, must still find it.
  parameter.reset();
  make(parameters.get(), nullptr, u"Late");
  EXPECT_EQ(names(parameters), (Names{u"From", u"To", u"Late"}));
  parameter = item<IQEParameter>(parameters, Variant(2));
  EXPECT_EQ(ask(ask(parameter.get(), &IQEParameter::get_table).get(), &IQETable::get_Name), u"Orders");
}

TEST_F(TableParameters, ListOfAHostKeepsTheirTables) {
  ComPtr<IQEParameters> parameters;
  session->CreateParameters(parameters.put());
  make(parameters.get(), makeTable(u"Orders").get(), u"From");
  const auto table = ask(item<IQEParameter>(parameters, Variant(0)).get(), &IQEParameter::get_table);
  EXPECT_EQ(ask(table.get(), &IQETable::get_Name), u"Orders");
}

TEST_F(TableParameters, ConnectionKeepsItsOwnButNotTheirTables) {
  // Comes before the count is taken, so that an error kept from the block below replaces this one
  // and doesn't raise the count.
  session->report(E_FAIL);  // the latest error is kept
  // All that the block makes must be gone at its end; objects that hold each other in a circle
  // would leave the count higher.
  const std::int32_t before = ModuleUse::count();
  {
    const auto other = secondConnection();
    const auto parameters = ask(other.get(), &IQEConnection::get_ConnectionParameters);
    ComPtr<IQETable> table;
    other->MakeTable(Bstr(u"Sales").get(), nullptr, nullptr, nullptr, QETableType_BaseTable, 1, table.put());
    const auto parameter = make(parameters.get(), table.get(), u"From");
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_table), table);
    // Gives up the test's own pointer. The parameter then answers with no table, and its full name
    // loses the table part, but the list still has the parameter.
    table.reset();
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_table), nullptr);
    EXPECT_EQ(ask(parameter.get(), &IQEParameter::get_FullName), u"From");
    EXPECT_EQ(names(parameters), Names{u"From"});
  }
  EXPECT_EQ(ModuleUse::count(), before);
}

TEST_F(TableParameters, TakeObjectsAsDefaultValues) {
  ComPtr<IQERangeValue> range;
  ComPtr<IQEProperty> property;
  session->CreateRangeValue(range.put());
  session->CreateProperty(property.put());
  range->put_StartValue(Variant(1));
  range->put_EndValue(Variant(9));
  const auto table = makeTable(u"Orders");
  const auto defaultOf = [&](const Variant& value) {
    ComPtr<IQEParameter> made;
    EXPECT_EQ(table->MakeParameter(Bstr(u"P").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, 1, 0, 1, value,
                                   made.put()),
              S_OK);
    return ask(made.get(), &IQEParameter::get_DefaultValue);
  };
  const auto copy = query<IQERangeValue>(VariantGetInterface(defaultOf(Variant(range.get()))));
  EXPECT_EQ(ask(copy.get(), &IQERangeValue::get_EndValue).lVal, 9);
  // A property object is not taken as a default: the parameter is still made with S_OK, but its
  // value is empty.
  EXPECT_EQ(defaultOf(Variant(property.get())).vt, VT_EMPTY);
}

TEST_F(TableParameters, DefaultValuesMakeParameterValues) {
  const auto table = makeTable(u"Orders");
  EXPECT_EQ(MakeParameterValues(table.get(), session->sessionLink()).vt, VT_EMPTY);
  make(ask(table.get(), &IQETable::get_Parameters).get(), nullptr, u"From");
  const Variant values = MakeParameterValues(table.get(), session->sessionLink());
  ASSERT_EQ(values.vt, VT_UNKNOWN);
  EXPECT_EQ(ask(query<IQEParameterValue>(values.punkVal).get(), &IQEParameterValue::get_Value).lVal, 7);
}

TEST_F(TableParameters, ValuesGoWithTheQuestionForFields) {
  // Needs this->, as the new variable hides the member function within its own initializer.
  const auto table = this->table(u"Orders");
  ComPtr<IQEParameterValues> values;
  session->CreateParameterValues(values.put());
  values->Add(make(ask(table.get(), &IQETable::get_Parameters).get(), nullptr, u"From").get(), Variant(5));
  std::size_t seen = 0;
  // Runs when parameter values reach the driver; a count of 1 shows that the value added above
  // went along with Resync.
  driver->onParameterValues = [&](std::span<DbParameterInfo* const> parameters, DbValue* const*) {
    seen = parameters.size();
  };
  QEChangeTypeEnum changes[4];
  EXPECT_EQ(table->Resync(values.get(), &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(seen, 1u);
}

}  // namespace
}  // namespace tv
