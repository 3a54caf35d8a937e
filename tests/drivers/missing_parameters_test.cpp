// Criteria with a parameter that has neither a value nor a default.

#include <tvplatform/text.h>

#include "core/collection.h"
#include "drivers/host_connection.h"
#include "engine/rowset/rowset_reading.h"

namespace tv {
namespace {

// The table holds the ids 1 and 2, so the count that open gives back tells which rows the criteria
// let through. The parameter limit gets no value here; tests that need one add it to the query.
struct MissingParameters : HostConnection {
  MissingParameters() {
    makeTable(u"numbered", u"id INTEGER");
    run(u"INSERT INTO numbered VALUES (1), (2)");
    // The query has to exist before require is called, which adds the field to it.
    session_->CreateQueryInfo(query.put());
    table = tableOf(hostConnection_);
    id = require(table);
    // Not the table's own: its command doesn't need it.
    hostConnection_->MakeConnectionParameter(Bstr(u"limit").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0,
                                             VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put());
  }

  static ComPtr<IQETable> tableOf(const ComPtr<IQEConnection>& connection) {
    return findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"numbered"));
  }
  // Adds to whatever query holds at the moment, so a test that wants another query has to replace
  // it first.
  ComPtr<IQEField> require(const ComPtr<IQETable>& table) {
    auto field = findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(u"id"));
    ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field.get());
    return field;
  }
  ComPtr<IQERangeInfoNode> condition(IQEField* field, QERangeOperatorEnum rangeOperator, const Variant& value) {
    ComPtr<IQERangeInfoNode> node;
    session_->CreateRangeInfoNode(node.put());
    node->put_Field(field);
    node->put_Operator(rangeOperator);
    // Setting the criterion has to succeed even without a value for the parameter; the lack may
    // show only when the rowset is opened.
    EXPECT_EQ(node->put_Value(value), S_OK);
    return node;
  }
  ComPtr<IQERangeInfoNode> differs(const ComPtr<IQEField>& field) {
    return condition(field.get(), QESelectIfNotEqual, Variant(parameter.get()));
  }
  // The number of rows, or "named" for a failure that names the parameter.
  std::string open(const ComPtr<IQERangeInfoNode>& criteria) {
    query->put_RangeInfo(criteria.get());
    ComPtr<IQERowset> rowset;
    if (SUCCEEDED(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put())))
      return std::to_string(remainingRows(rowset.get()).size());
    // GetErrorInfo takes the error away from the thread, so it is read once, right after the
    // failure.
    ComPtr<IErrorInfo> error;
    GetErrorInfo(0, error.put());
    const std::string text = toUtf8(ask(error.get(), &IErrorInfo::GetDescription));
    // Any other message is returned whole, so that a failed comparison shows it.
    return text.find("limit") != text.npos ? "named" : text;
  }

  ComPtr<IQEQueryInfo> query;
  ComPtr<IQETable> table;
  ComPtr<IQEField> id;
  ComPtr<IQEParameter> parameter;
};

TEST_F(MissingParameters, ReachTheDriverAsParameters) {
  const auto values = ask(query.get(), &IQEQueryInfo::get_ParameterInputValues);
  // The first round uses the connection's parameter. The second puts one of the table's own with
  // the same name in its place, and the criteria built after that refer to the new one.
  for (const bool isOfTable : {false, true}) {
    if (isOfTable)
      table->MakeParameter(Bstr(u"limit").get(), nullptr, QEInputParameter, QEInt32sValue, 4, 0, VARIANT_TRUE,
                           VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put());
    EXPECT_EQ(open(condition(parameter.get(), QESelectIfLessThan, Variant(id.get()))), "named");
    EXPECT_EQ(open(condition(id.get(), QESelectIfEqual, Variant(parameter.get()))), "named");
    EXPECT_EQ(open(differs(id)), "named");
    Variant command;
    // The command is built from the criteria that open set last, those of differs, hence the
    // ending checked below. Building it needs no value.
    EXPECT_EQ(query->BuildCommands(VARIANT_TRUE, &command), S_OK);
    const std::string text = toUtf8(VariantGetString(command));
    EXPECT_TRUE(text.ends_with("<> {?limit}")) << text;
  }
  // With 1 as the value, id <> 1 leaves only the row with id 2.
  values->Add(parameter.get(), Variant(1));
  EXPECT_EQ(open(differs(id)), "1");
  Variant null;
  null.vt = VT_NULL;
  values->Add(parameter.get(), null);
  // Plain SQL would find no row for id <> NULL. Here a null counts as different from both ids, so
  // both rows stay.
  EXPECT_EQ(open(differs(id)), "2");
}

TEST_F(MissingParameters, CantBeComparedByTheEngine) {
  // No field takes part, so there is nothing to hand to the source and the engine would have to
  // compare by itself.
  EXPECT_EQ(open(condition(parameter.get(), QESelectIfNotEqual, Variant(1))), "named");

  // The second table comes from another connection. A condition that joins both tables by OR can't
  // go to either source alone.
  const auto otherId = require(tableOf(connect()));
  link(query, id, otherId);
  const auto either = differs(id);
  either->AppendORedCriteria(differs(otherId).get());
  EXPECT_EQ(open(either), "named");
}

TEST_F(MissingParameters, CantBeComparedWithTheRowsOfACommand) {
  // A fresh query drops the id that the fixture required, so only the command's rows take part.
  session_->CreateQueryInfo(query.put());
  ComPtr<IQERowset> command;
  hostConnection_->OpenRowset(Variant(u"SELECT id FROM numbered"), QEOpenRowset_CommandTextType, Variant(),
                              command.put());
  EXPECT_EQ(open(differs(require(ask(command.get(), &IQERowset::BuildTableForRowset)))), "named");
}

TEST_F(MissingParameters, AreNull) {
  // The test for null needs no value and holds for each row. Both rows pass, whatever the other
  // half of the OR gives.
  const auto either = condition(parameter.get(), QESelectIfIsNull, Variant());
  either->AppendORedCriteria(differs(id).get());
  EXPECT_EQ(open(either), "2");
}

}  // namespace
}  // namespace tv
