/*
 * Checks how a connection gets its parameters from the driver, keeps them and sends values back.
 * describe() sets what the scripted driver will answer, names() and resync() go through the
 * connection, and the counted DbGetConnectionParameters calls tell whether the driver was asked.
 * The tests cover the time before the logon, changed answers, a failure, a host's own parameter
 * and a driver without the two exports.
 */
#include "core/getters.h"
#include "engine/session/connection_fixture.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_parameters.h"

namespace tv {
namespace {

struct ConnectionParameters : ConnectionTest {
  explicit ConnectionParameters(const std::vector<std::string>& missingExports = {}) : ConnectionTest(missingExports) {
    // The second parameter has no name. The engine makes one up from its place in the list,
    // Param2.
    describe({u"Region", u"", u"Year"});
  }

  void describe(std::initializer_list<std::u16string_view> names) {
    driver->connectionParameters.clear();
    for (const std::u16string_view name : names) {
      auto& parameter = driver->connectionParameters.emplace_back();
      parameter->direction = QEInputParameter;
      if (!name.empty()) setText(parameter->name, name);
    }
  }
  ComPtr<IQEParameters> parameters() { return ask(connection.get(), &IQEConnection::get_ConnectionParameters); }
  std::vector<std::u16string> names() {
    std::vector<std::u16string> names;
    for (const auto& parameter : itemsOf<IQEParameter>(parameters().get()))
      names.push_back(ask(parameter.get(), &IQEParameter::get_Name));
    return names;
  }
  QEChangeTypeEnum resync() {
    QEChangeTypeEnum changes = QEChange_None;
    EXPECT_EQ(connection->ResyncConnectionParameters(&changes), S_OK);
    return changes;
  }
};

using Names = std::vector<std::u16string>;

TEST_F(ConnectionParameters, ComeFromTheDriverOnce) {
  open();
  EXPECT_EQ(names(), (Names{u"Region", u"Param2", u"Year"}));
  EXPECT_EQ(parameters(), parameters());
  EXPECT_EQ(driver->countCalls("DbGetConnectionParameters"), 1);
  EXPECT_EQ(driver.handedOutResults(), 0);
}

TEST_F(ConnectionParameters, ListMadeBeforeTheLogonIsFilledByResyncOnly) {
  EXPECT_EQ(names(), Names());
  QEChangeTypeEnum changes = QEChange_None;
  EXPECT_EQ(connection->ResyncConnectionParameters(&changes), E_UNEXPECTED);
  open();
  // Still the empty list from before the logon. The resync below takes it from no entries to
  // three, hence QEChange_Added.
  EXPECT_EQ(names(), Names());
  EXPECT_EQ(resync(), QEChange_Added);
  EXPECT_EQ(names().size(), 3u);
}

TEST_F(ConnectionParameters, FirstChangesAreRemembered) {
  open();
  EXPECT_EQ(resync(), QEChange_None);  // the first fetch
  EXPECT_EQ(resync(), QEChange_None);
  const auto former = parameters();
  ComPtr<IQEParameter> year;
  former->get_Item(Variant(u"Year"), year.put());

  // Compared with Region, Param2, Year this adds Month, removes Param2 and puts Year before
  // Region. With the new type of Year all four flags apply.
  describe({u"Year", u"Month", u"Region"});
  driver->connectionParameters[0]->valueType = QEInt32sValue;
  const auto expected = QEChange_Added | QEChange_Removed | QEChange_Modified | QEChange_Reordered;
  EXPECT_EQ(resync(), expected);
  EXPECT_EQ(names(), (Names{u"Year", u"Month", u"Region"}));
  EXPECT_EQ(ask(former.get(), &IQEParameters::get_Count), 3);
  ComPtr<IQEParameter> sameYear;
  parameters()->get_Item(Variant(0), sameYear.put());
  // A parameter found again by its name keeps its object, so the one a host already holds shows
  // the new type.
  EXPECT_EQ(sameYear, year);
  EXPECT_EQ(ask(year.get(), &IQEParameter::get_DataType), QEInt32sValue);

  // Forgotten here so that the count below covers the next resync alone, which must answer from
  // memory.
  driver->forgetCalls();
  EXPECT_EQ(resync(), expected);
  EXPECT_EQ(driver->countCalls("DbGetConnectionParameters"), 0);
}

TEST_F(ConnectionParameters, FailureLeavesNoList) {
  open();
  driver->failures.insert({"DbGetConnectionParameters", DriverError(1, u"Not now.")});
  ComPtr<IQEParameters> none;
  EXPECT_TRUE(FAILED(connection->get_ConnectionParameters(none.put())));
  EXPECT_EQ(errorText(), u"Not now.");
  driver->failures.clear();
  // Had the failure left an empty list behind, this would give no names instead of three.
  EXPECT_EQ(names().size(), 3u);
}

TEST_F(ConnectionParameters, ValuesGoToTheDriver) {
  // Starts with an entry that the driver is never sent. If seen is empty later, the callback did
  // run and got no parameters.
  std::vector<std::pair<std::u16string, bool>> seen{{u"stale", true}};
  driver->onParameterValues = [&](std::span<DbParameterInfo* const> parameters, DbValue* const* values) {
    seen.clear();
    for (std::size_t i = 0; i < parameters.size(); ++i)
      seen.emplace_back(textOf(parameters[i]->name), values[i] != nullptr);
  };
  // Values can be sent only after the logon, even when there are none.
  EXPECT_EQ(connection->SetConnectionParameterValues(nullptr), E_UNEXPECTED);
  open();
  EXPECT_EQ(connection->SetConnectionParameterValues(nullptr), S_OK);
  EXPECT_TRUE(seen.empty());

  ComPtr<IQEParameterValues> values;
  session->CreateParameterValues(values.put());
  for (const auto& parameter : itemsOf<IQEParameter>(parameters().get())) values->Add(parameter.get(), Variant(1));
  EXPECT_EQ(connection->SetConnectionParameterValues(values.get()), S_OK);
  // Param2 shows that the made-up name goes back to the driver as well.
  EXPECT_EQ(seen,
            (std::vector<std::pair<std::u16string, bool>>{{u"Region", true}, {u"Param2", true}, {u"Year", true}}));
}

TEST_F(ConnectionParameters, HostsMakeTheirOwn) {
  open();
  ComPtr<IQEParameter> made;
  // No list exists yet, since opening doesn't make one. This call starts it, so Mine stands alone
  // although the driver has three to offer.
  EXPECT_EQ(connection->MakeConnectionParameter(Bstr(u"Mine").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, 1,
                                                0, 0, Variant(5), made.put()),
            S_OK);
  EXPECT_EQ(names(), Names{u"Mine"});  // and the driver is not asked
  EXPECT_EQ(ask(made.get(), &IQEParameter::get_DefaultValue).lVal, 5);
}

struct WithoutConnectionParameters : ConnectionParameters {
  WithoutConnectionParameters()
      : ConnectionParameters({"DbGetConnectionParameters", "DbSetConnectionParameterValues"}) {}
};

TEST_F(WithoutConnectionParameters, DriverHasNone) {
  open();
  EXPECT_EQ(names(), Names());
  EXPECT_EQ(connection->SetConnectionParameterValues(nullptr), S_OK);
}

}  // namespace
}  // namespace tv
