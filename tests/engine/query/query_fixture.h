/*
 * Gives tests a session whose scripted driver supports expressions, and one query info that they
 * reach both through its interface and as the engine's own object. Fields, expressions and
 * conditions come from the helpers; require() puts them into the query info's live parts, and
 * prepare() turns whatever those parts hold at that moment into a PreparedQuery.
 */
#pragma once

#include "engine/session/tables/tables_fixture.h"
#include "query/cqe_query_info.h"
#include "query/prepare_query.h"

namespace tv {

struct QueryTest : TablesTest {
  QueryTest() {
    // Set ahead of reopen(), so that the connection opens on a driver that already reports it.
    driver->info[DbInfo_ExpressionsSupported] = 1;
    reopen();
    ComPtr<IQEQueryInfo> created;
    EXPECT_EQ(session->CreateQueryInfo(created.put()), S_OK);
    info = engineObject<CQEQueryInfo>(created.get());
  }

  static ComPtr<IQEField> makeField(const ComPtr<IQETable>& table, const char16_t* name,
                                    QEValueTypeEnum type = QEInt32sValue) {
    ComPtr<IQEField> field;
    EXPECT_EQ(table->MakeField(Bstr(name).get(), nullptr, type, QEFieldKind_Database, 4, 0, field.put()), S_OK);
    return field;
  }
  ComPtr<IQEExpressionField> makeExpression(std::initializer_list<ComPtr<IQETable>> tables) {
    ComPtr<IQEExpressionField> field;
    EXPECT_EQ(connection->CreateExpressionField(Bstr(u"1").get(), nullptr, QEInt32sValue, 4, 0, 0, field.put()), S_OK);
    // The text "1" names no table, so the tables have to be added by hand.
    for (const auto& table : tables) ask(field.get(), &IQEExpressionField::get_Tables)->Add(table.get());
    return field;
  }
  ComPtr<IQERangeInfoNode> makeCondition(const ComPtr<IQEField>& field, const Variant& value) {
    ComPtr<IQERangeInfoNode> node;
    EXPECT_EQ(session->CreateRangeInfoNode(node.put()), S_OK);
    node->put_NodeType(QERange_FieldRangeNode);
    node->put_Field(field.get());
    node->put_Value(value);
    return node;
  }
  void require(std::initializer_list<ComPtr<IQEField>> fields) {
    for (const auto& field : fields) info->parts().requiredFields->Add(field.get());
  }
  PreparedQuery prepare() { return PrepareQuery(info->parts(), session->session()); }

  ComPtr<CQEQueryInfo> info;
};

}  // namespace tv
