/*
 * Tests what a connection can open a rowset from: command texts, table objects and values for
 * which the driver has to speak up, and how parameter values get into the command. Most tests go
 * through openRowset() of the fixture, which fills the shared rowset, and look in command for the
 * text that reached the driver. Tests that change the driver's info values call reopen()
 * afterwards, so that the connection is opened with the new ones.
 */
#include "engine/opening/opening_fixture.h"

namespace tv {
namespace {

using Rows = std::vector<Texts>;

struct OpenRowset : OpeningTest {
  // The table is called Command whatever its text is, so a test can tell whether a rowset took its
  // name from the table or from the text.
  ComPtr<IQETable> rowsetTable(const char16_t* command) {
    const auto table = makeTable(u"Command", QETableType_RowsetTable);
    EXPECT_EQ(table->put_RowsetCommandText(Bstr(command).get()), S_OK);
    return table;
  }
  // The default is what stands in the command when the opening is given no value for this
  // parameter.
  static void addParameter(const ComPtr<IQETable>& table, const char16_t* name, const Variant& defaultValue) {
    ComPtr<IQEParameter> parameter;
    EXPECT_EQ(table->MakeParameter(Bstr(name).get(), nullptr, QEInputParameter, QEStringValue, 9, 0, VARIANT_TRUE,
                                   VARIANT_FALSE, VARIANT_FALSE, defaultValue, parameter.put()),
              S_OK);
  }
};

TEST_F(OpenRowset, TakesCommandsTablesAndRowsetsOfDrivers) {
  const Rows orders{{u"1", u"Bern"}};
  // Blanks around a command are dropped before the driver sees it, so " Orders " arrives as
  // "Orders".
  ASSERT_EQ(openRowset(Variant(u" Orders ")), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), orders);
  EXPECT_EQ(command, u"Orders");

  ASSERT_EQ(openRowset(Variant(table(u"Orders").get())), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), orders);

  ASSERT_EQ(openRowset(Variant(rowsetTable(u" Orders ").get())), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), orders);
  EXPECT_EQ(ask(rowset.get(), &IQERowset::get_Name), u"Command");

  // Neither the number 5 nor the text x names a table of the driver. With this score both still
  // open, and give the rows of Orders.
  driver->score = 100;
  ASSERT_EQ(openRowset(Variant(5)), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), orders);
  ASSERT_EQ(openRowset(Variant(u"x"), Variant(), QEOpenRowset_AttachToRowsetType), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), orders);

  // A rowset without rows is one, too, and no error.
  SetErrorInfo(0, nullptr);
  ASSERT_EQ(openRowset(Variant(u"Empty")), S_OK);
  // The error object was cleared before the opening, so an empty text means that this call set
  // none. Otherwise the message of an earlier call could be read here.
  EXPECT_EQ(errorText(), u"");
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_BOF));
  EXPECT_TRUE(ask(rowset.get(), &IQERowset::get_EOF));
}

TEST_F(OpenRowset, RowsOfACommandAreSelectedByAQueryOfItsTable) {
  // Two rows are needed to see the condition at work: Id greater than 1 drops Bern and keeps Rome.
  driver->tables[0].rows = {{Variant(1), Variant(u"Bern")}, {Variant(2), Variant(u"Rome")}};
  ASSERT_EQ(openRowset(Variant(u"Orders")), S_OK);
  const auto source = ask(rowset.get(), &IQERowset::BuildTableForRowset);
  // Id is the first column of Orders. It serves both as the required field and as the field of the
  // condition.
  const auto id = itemsOf<IQEField>(ask(source.get(), &IQETable::get_Fields).get()).front();
  info->parts().requiredFields->addObject(id.get());
  ComPtr<IQERangeInfoNode> isLarger;
  session->CreateRangeInfoNode(isLarger.put());
  isLarger->put_Field(id.get());
  isLarger->put_Operator(QESelectIfGreaterThan);
  isLarger->put_Value(Variant(1));
  info->put_RangeInfo(isLarger.get());
  ASSERT_EQ(info->OpenRowset(QEOpenRowset_Default, rowset.put()), S_OK);
  // Id alone was required, yet the row has its City too, as the command gives whole rows.
  EXPECT_EQ(remainingRows(rowset.get()), (Rows{{u"2", u"Rome"}}));
}

TEST_F(OpenRowset, RefusesWhatItCannotOpen) {
  ComPtr<IQEQueryInfo> query(info.get());
  EXPECT_EQ(openRowset(Variant(query.get())), E_INVALIDARG);
  EXPECT_EQ(openRowset(Variant(u"Orders"), Variant(), QEOpenRowset_QueryInfoType), E_INVALIDARG);
  // The option narrows what a source may be: a number is no command text, even though a driver may
  // take it by default.
  EXPECT_EQ(openRowset(Variant(5), Variant(), QEOpenRowset_CommandTextType), E_INVALIDARG);
  EXPECT_EQ(openRowset(Variant(u"  ")), E_INVALIDARG);
  // This calls the connection itself, since openRowset() passes a place for the result.
  EXPECT_EQ(connection->OpenRowset(Variant(u"Orders"), QEOpenRowset_Default, Variant(), nullptr), E_POINTER);

  // Without this ability a text is refused by default, but it still opens when the option says
  // outright that it is a command.
  driver->info[DbInfo_CanExecuteCommand] = 0;
  reopen();
  EXPECT_EQ(openRowset(Variant(u"Orders")), E_NOTIMPL);
  EXPECT_EQ(errorText(), u"This operation cannot be performed on this type of connection.");
  EXPECT_EQ(openRowset(Variant(u"Orders"), Variant(), QEOpenRowset_CommandTextType), S_OK);

  // The new connection has no driver. The source may stay empty, as the lack of a driver is what
  // the call reports.
  const auto other = newConnection();
  EXPECT_EQ(other->OpenRowset(Variant(), QEOpenRowset_Default, Variant(), rowset.put()), QE_E_NO_DATABASE_DLL);
  EXPECT_EQ(errorText(), u"No database DLL has been specified.");
}

TEST_F(OpenRowset, WithBindingInfoTakesTheNameOfItsCaller) {
  const auto source = rowsetTable(u"Orders");
  // An empty name is taken as it is and doesn't fall back to Command, the name of the table.
  for (const char16_t* name : {u"", u"Mine"}) {
    ASSERT_EQ(connection->OpenRowsetWithBindingInfo(Variant(), Bstr(name).get(), Variant(source.get()),
                                                    QEOpenRowset_Default, Variant(), rowset.put()),
              S_OK);
    EXPECT_EQ(ask(rowset.get(), &IQERowset::get_Name), name);
  }
}

TEST_F(OpenRowset, OfATableWithACommandTakesItsParameters) {
  // References are in lower case and the parameters in upper case, so they have to be matched
  // regardless of it. The defaults "Or" and "ders" then make "Orders".
  const auto source = rowsetTable(u"{?a}{?b}");
  addParameter(source, u"A", Variant(u"Or"));
  addParameter(source, u"B", Variant(u"ders"));
  ASSERT_EQ(openRowset(Variant(source.get())), S_OK);
  EXPECT_EQ(command, u"Orders");
  // Given values win over the defaults and find their parameters by name, since these descriptions
  // are objects apart from those of the table: "Em" and "pty" make "Empty".
  ASSERT_EQ(openRowset(Variant(source.get()), list({named(parameterOf(u"a", QEStringValue), Variant(u"Em")),
                                                    named(parameterOf(u"b", QEStringValue), Variant(u"pty"))})),
            S_OK);
  EXPECT_EQ(command, u"Empty");

  // The table finds its columns and gives its rows itself.
  QEChangeTypeEnum changes[4];
  // The values given above held for that opening alone. The table goes by its defaults again, so
  // it finds Id and City of Orders, where Empty would have Id alone.
  ASSERT_EQ(source->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  EXPECT_EQ(names(ask(source.get(), &IQETable::get_Fields)), (Names{u"Id", u"City"}));
  rowset.reset();
  ASSERT_EQ(source->get_Rowset(Variant(), rowset.put()), S_OK);
  EXPECT_EQ(remainingRows(rowset.get()), (Rows{{u"1", u"Bern"}}));
}

TEST_F(OpenRowset, TakesBlanksForNoCommand) {
  const auto results = [&](const char16_t* text) {
    // The table first finds its columns by a command that works, so that the text put afterwards
    // is all that can make the difference.
    const auto source = rowsetTable(u"Orders");
    QEChangeTypeEnum changes[4];
    EXPECT_EQ(source->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
    source->put_RowsetCommandText(Bstr(text).get());
    const HRESULT opened = openRowset(Variant(source.get()));
    rowset.reset();
    return std::pair(opened, source->get_Rowset(Variant(), rowset.put()));
  };
  // Both ways of opening, by the connection and by the table, must fare with tabs and line breaks
  // just as with an empty text.
  EXPECT_EQ(results(u" \t\r\n"), results(u""));
  EXPECT_EQ(results(u" ").second, E_FAIL);
}

TEST_F(OpenRowset, RefusesPlainValuesThatWouldReachNoDriver) {
  driver->info[DbInfo_CanHandleParameterizedCommand] = 1;
  reopen();
  ComPtr<IQETable> procedure;
  ASSERT_EQ(connection->MakeTable(Bstr(u"Orders").get(), nullptr, nullptr, Bstr(u"Orders").get(),
                                  QETableType_StoredProc, VARIANT_FALSE, procedure.put()),
            S_OK);
  // This value knows its parameter, n, while a bare 3 belongs to none.
  const Variant three = named(parameterOf(u"n", QEInt32sValue), Variant(3));
  for (const Variant& source : {Variant(procedure.get()), Variant(rowsetTable(u"Orders").get())}) {
    EXPECT_EQ(openRowset(source, Variant(3)), E_INVALIDARG);
    // One plain value spoils the list, even next to one that has its parameter.
    EXPECT_EQ(openRowset(source, list({three, Variant(u"x")})), E_INVALIDARG);
    EXPECT_EQ(openRowset(source, three), S_OK);
    EXPECT_EQ(openRowset(source), S_OK);
  }
}

TEST_F(OpenRowset, RunsAProcedureWithoutTheParameterThatItHasLost) {
  Script::Table& procedure = driver->tables[0];
  procedure.type = QETableType_StoredProc;
  procedure.columns.clear();
  for (const char16_t* name : {u"a", u"b"}) setText(procedure.parameters.emplace_back()->name, name);
  std::vector<std::u16string> given;
  driver->onQuery = [&](const DriverQuery& query) {
    // Cleared for each query, so that it holds the names from the latest one, or nothing if that
    // came without a definition.
    given.clear();
    for (std::uint32_t i = 0; query.definition && i < query.definition->parameterCount; ++i)
      given.emplace_back(textOf(query.definition->parameters[i]->name));
  };
  const auto listed = table(u"Orders");
  // Made once, while the procedure still has both a and b, and used again after b is gone.
  const Variant values = MakeParameterValues(listed.get(), SessionLink::counted(session.get()));
  openRowset(Variant(listed.get()), values);
  EXPECT_EQ(given, (Names{u"a", u"b"}));
  procedure.parameters.pop_back();
  QEChangeTypeEnum changes[4];
  // Now the table knows a alone. The value for b is still in the list, but must not reach the
  // driver.
  ASSERT_EQ(listed->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  openRowset(Variant(listed.get()), values);
  EXPECT_EQ(given, Names{u"a"});
}

TEST_F(OpenRowset, LeavesParametersToADriverThatHandlesThem) {
  driver->info[DbInfo_CanHandleParameterizedCommand] = 1;
  reopen();
  std::u16string given;
  // This takes the place of the fixture's handler, so it has to note the command itself.
  driver->onQuery = [&](const DriverQuery& query) {
    command = query.commandText;
    if (query.definition && query.definition->parameterCount > 0)
      given = textOf(static_cast<const char16_t*>(query.definition->parameterValues[0]->data));
  };
  // The reference stays in the text, so the driver's table must bear the whole command as its name
  // to be found.
  driver->tables[0].name = u"Orders {?a}";
  const auto source = rowsetTable(u"Orders {?a}");
  // The quote would need escaping if the value were written into the command. Passed beside it, it
  // arrives unchanged.
  ASSERT_EQ(openRowset(Variant(source.get()), named(parameterOf(u"a", QEStringValue), Variant(u"it's"))), S_OK);
  EXPECT_EQ(command, u"Orders {?a}");
  EXPECT_EQ(given, u"it's");
}

}  // namespace
}  // namespace tv
