// A query as a host describes it, prepared by the engine and run on a real source.

#include <tvplatform/text.h>

#include "core/variants.h"
#include "drivers/source_under_test.h"
#include "query/cqe_query_info.h"
#include "query/prepare_query.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"

namespace tv {
namespace {

// Fixture with two filled tables and a query on them that is still empty. A test fills info
// through the interfaces a host would call, and rowsOfQuery prepares those parts and runs them on
// the driver, so the rows show the whole path. Customer 1 has orders of 10 and 30, customer 2 of
// 20 and 40, customer 3 one of 50.
class HostQueries : public SourceUnderTest {
 protected:
  HostQueries() {
    makeTable(u"customers", u"id INTEGER, notes TEXT, name VARCHAR(20)");
    run(u"INSERT INTO customers VALUES (1, 'good', 'Ann'), (2, 'late', 'Bob'), (3, NULL, 'Cid')");
    makeTable(u"orders", u"customer INTEGER, total INTEGER");
    run(u"INSERT INTO orders VALUES (1, 10), (1, 30), (2, 20), (2, 40), (3, 50)");

    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    connection->put_ConnectionString(Bstr(connectionString()).get());
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    ComPtr<IQEQueryInfo> created;
    EXPECT_EQ(session->CreateQueryInfo(created.put()), S_OK);
    // Goes from the interface to the engine's object behind it, whose parts() the tests fill
    // directly.
    info = engineObject<CQEQueryInfo>(created.get());
    info->parts().type = QueryType_Tables;
  }

  // Walks the tables of the open connection and compares whole names. An unknown name adds a
  // failure that doesn't stop the test, and gives null.
  ComPtr<IQETable> table(std::u16string_view name) {
    const auto tables = ask(connection.get(), &IQEConnection::get_Tables);
    for (const auto& table : itemsOf<IQETable>(tables.get()))
      if (ask(table.get(), &IQETable::get_Name) == name) return table;
    ADD_FAILURE() << "no such table";
    return nullptr;
  }
  static ComPtr<IQEField> field(const ComPtr<IQETable>& table, const char16_t* name) {
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table.get(), &IQETable::get_Fields)->get_Item(Variant(name), field.put()), S_OK);
    return field;
  }
  // One leaf of a condition tree. A summary can stand in the place of the field, as the condition
  // on groups further down does.
  ComPtr<IQERangeInfoNode> condition(const ComPtr<IQEField>& field, QERangeOperatorEnum is, const Variant& value) {
    ComPtr<IQERangeInfoNode> node;
    session->CreateRangeInfoNode(node.put());
    node->put_NodeType(QERange_FieldRangeNode);
    node->put_Field(field.get());
    node->put_Operator(is);
    node->put_Value(value);
    return node;
  }
  // Joined by an equal link of the two fields.
  void join(const ComPtr<IQETable>& from, const ComPtr<IQEField>& fromField, const ComPtr<IQETable>& to,
            const ComPtr<IQEField>& toField) {
    // The link holds the pair of fields and the join node the pair of tables. The link hangs on
    // the join node, so info gets that one node.
    ComPtr<IQELinkNode> link;
    session->CreateLinkNode(link.put());
    link->put_LinkOperator(QEEqualLink);
    link->put_FromField(fromField.get());
    link->put_ToField(toField.get());
    ComPtr<IQEJoinNode> node;
    session->CreateJoinNode(node.put());
    node->put_JoinType(QEInnerJoin);
    node->put_FromTable(from.get());
    node->put_ToTable(to.get());
    node->put_Links(link.get());
    info->put_JoinInfo(node.get());
  }

  // Prepares the parts anew at each call, so a test can change info between two calls and compare
  // the rows.
  std::vector<std::string> rowsOfQuery() {
    PreparedQuery query = PrepareQuery(info->parts(), session->session());
    query.select(query.criteria.get(), session->session());
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(connection_, query.type, query.definition.get(), &query.options->read(true),
                                          query.commandText, {}, rowset, nullptr, &error_));
    std::vector<std::string> texts;
    for (const Row& row : readAll(rowset)) {
      std::string& text = texts.emplace_back();
      // The bar follows each value, the last one too: Bob, 20 and late become "Bob|20|late|".
      for (const Variant& value : row) text += toUtf8(VariantToString(value)) + '|';
    }
    return texts;
  }

  // Declared first and so destroyed last: info and connection give up their references while this
  // one still holds the session.
  ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEConnection> connection;
  ComPtr<CQEQueryInfo> info;
};

using Rows = std::vector<std::string>;

// The join gives five rows. A total above 10 drops Ann's order of 10, and the name drops Cid's 50,
// which leaves Ann 30, Bob 20 and Bob 40.
TEST_F(HostQueries, JoinedSelectedAndSorted) {
  const auto customers = table(u"customers");
  const auto orders = table(u"orders");
  const auto total = field(orders, u"total");
  QueryParts& parts = info->parts();
  for (const auto& required : {field(customers, u"notes"), field(customers, u"name"), total})
    parts.requiredFields->Add(required.get());
  join(customers, field(customers, u"id"), orders, field(orders, u"customer"));
  const auto criteria = condition(total, QESelectIfGreaterThan, Variant(10));
  criteria->AppendANDedCriteria(condition(field(customers, u"name"), QESelectIfNotEqual, Variant(u"Cid")).get());
  info->put_RangeInfo(criteria.get());
  // VARIANT_FALSE sorts downwards, so Bob comes before Ann. Among Bob's rows the total then goes
  // upwards, 20 before 40.
  parts.sortFields->Add(field(customers, u"name").get(), VARIANT_FALSE);
  parts.sortFields->Add(total.get(), VARIANT_TRUE);
  // The notes are long, and come last.
  EXPECT_EQ(rowsOfQuery(), (Rows{"Bob|20|late|", "Bob|40|late|", "Ann|30|good|"}));

  // The limit cuts the sorted rows: the first two stay, and Ann's row falls away.
  ask(info.get(), &IQEQueryInfo::get_QueryOptions)->put_MaxRecordsToRead(2);
  EXPECT_EQ(rowsOfQuery(), (Rows{"Bob|20|late|", "Bob|40|late|"}));
}

TEST_F(HostQueries, GroupedAndCutToTheLargest) {
  const auto orders = table(u"orders");
  const auto customer = field(orders, u"customer");
  ComPtr<IQESummaryField> sum;
  session->CreateSummaryField(sum.put());
  // No operation is set, and the expected rows show that the totals are added up: 10 + 30 = 40 for
  // customer 1, 20 + 40 = 60 for customer 2.
  sum->put_SummarizedField(field(orders, u"total").get());
  QueryParts& parts = info->parts();
  parts.requiredFields->Add(customer.get());
  parts.requiredFields->Add(sum.get());
  parts.groupFields->Add(customer.get());
  parts.sortFields->Add(customer.get(), VARIANT_TRUE);
  EXPECT_EQ(rowsOfQuery(), (Rows{"1|40|", "2|60|", "3|50|"}));

  // Tests the sums and not the single orders: 60 passes though neither 20 nor 40 would. Customer 1
  // has exactly 40, which isn't greater.
  info->put_GroupRangeInfo(condition(sum, QESelectIfGreaterThan, Variant(40)).get());
  EXPECT_EQ(rowsOfQuery(), (Rows{"2|60|", "3|50|"}));
  // Taken away again, since the top groups below give the same two rows and must do so by
  // themselves.
  info->put_GroupRangeInfo(nullptr);

  ComPtr<IQETopNInfo> top;
  session->CreateTopNInfo(top.put());
  top->put_GroupField(customer.get());
  top->put_SummaryField(sum.get());
  // The largest sums are 60 and 50, of customers 2 and 3. The sort by customer still decides the
  // order of the rows.
  top->put_NumberToDo(2);
  parts.topNInfos->Add(top.get());
  EXPECT_EQ(rowsOfQuery(), (Rows{"2|60|", "3|50|"}));
}

}  // namespace
}  // namespace tv
