/*
 * Sets up a scripted driver with the tables Orders, of one row, and Empty, of none, and helpers
 * that open rowsets and wrap parameter values. Queries leave their text in command, and
 * openRowset() leaves its result in rowset.
 */
#pragma once

#include "engine/query/query_fixture.h"
#include "engine/rowset/rowset_reading.h"
#include "session/tables/cqe_parameter_value.h"

namespace tv {

// A driver that runs commands, and leaves it to the engine to write values into them.
struct OpeningTest : QueryTest {
  OpeningTest() {
    driver->info[DbInfo_CanExecuteCommand] = 1;
    driver->tables = {{u"Orders", {{u"Id", QEInt32sValue}, {u"City"}}, {{Variant(1), Variant(u"Bern")}}},
                      {u"Empty", {{u"Id", QEInt32sValue}}}};
    // With this conversion not implemented, the engine has to turn values into text itself.
    driver->failures.insert({"DbConvertValueToString", DriverError(DbErr_NotImplemented, u"")});
    driver->onQuery = [this](const DriverQuery& query) {
      // A query without a text leaves the last command in place.
      if (query.commandText) command = query.commandText;
    };
    // Comes last, so that the connection opens with the abilities and tables set above.
    reopen();
  }

  HRESULT openRowset(const Variant& source, const Variant& values = Variant(),
                     QEOpenRowsetOptionEnum options = QEOpenRowset_Default) {
    rowset.reset();
    return connection->OpenRowset(source, options, values, rowset.put());
  }

  static ParameterDescription parameterOf(std::u16string name, QEValueTypeEnum type,
                                          bool allowsMultipleValues = false) {
    return {.name = std::move(name),
            .direction = QEInputParameter,
            .type = type,
            .allowsMultipleValues = allowsMultipleValues};
  }
  // Ties the value to a parameter made just for it, so a command can match it by name alone.
  Variant named(ParameterDescription description, const Variant& value) {
    const auto parameter = make<CQEParameter>(session->sessionLink(), std::move(description));
    return Variant(
        static_cast<IQEParameterValue*>(make<CQEParameterValue>(session->sessionLink(), parameter.get(), value).get()));
  }
  // Several values travel as one array of variants.
  static Variant list(std::initializer_list<Variant> values) {
    SafeArray array(VT_VARIANT, static_cast<std::uint32_t>(values.size()));
    std::ranges::copy(values, ArrayAccess<Variant>(array.get()).data());
    return Variant(std::move(array), VT_VARIANT);
  }

  std::u16string command;
  ComPtr<IQERowset> rowset;
};

}  // namespace tv
