#pragma once

#include <tvqe/query.h>

#include "core/variants.h"
#include "criteria/cqe_range_info_node.h"
#include "semlar_view/view_fixture.h"

namespace tv {

using Rows = std::vector<std::vector<std::string>>;

// Queries on a view whose only element is called Sales.
struct ViewQueryTest : SemlarViewTest {
  // ---- What lies in the files ----

  ComPtr<IQEConnection> openFile(MemoryDataConnection& file) {
    ComPtr<IQEConnection> direct;
    session->CreateConnection(direct.put());
    direct->put_DatabaseDLL(Bstr(u"tvdb_odbc.dll").get());
    const auto& bag = static_cast<ReportBag&>(
        *static_cast<IQTVPropertyBag*>(file.info->attributes->get(u"QE_LogonProperties").punkVal));
    const std::u16string text(VariantGetString(bag.get(u"Connection String")));
    ask(direct.get(), &IQEConnection::get_LogonProperties)
        ->FromString(Bstr(u"Connection String=\"" + text + u"\"").get());
    EXPECT_EQ(direct->Open(QEOpenConnection_Default), S_OK) << toUtf8(errorText());
    return direct;
  }
  ComPtr<IQERowset> run(const ComPtr<IQEConnection>& direct, const std::u16string& command) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(direct->OpenRowset(Variant(command), QEOpenRowset_CommandTextType, Variant(), rowset.put()), S_OK)
        << toUtf8(errorText());
    return rowset;
  }
  void run(MemoryDataConnection& file, const std::vector<std::u16string>& commands) {
    const auto direct = openFile(file);
    for (const auto& command : commands) run(direct, command);
  }

  // ---- The view ----

  // With a new query.
  void open(const MemoryView& view) {
    connection = connectTo(view.name);
    EXPECT_EQ(connection->Open(QEOpenConnection_DesignOnly), S_OK) << toUtf8(errorText());
    session->CreateQueryInfo(query.put());
  }
  static void name(MemoryElement& element, const std::vector<const char16_t*>& names) {
    for (std::size_t i = 0; i < names.size(); ++i)
      static_cast<MemoryViewField&>(*element.fields[i]).field.name = names[i];
  }

  // ---- The query ----

  ComPtr<IQEField> field(const char16_t* name) {
    const auto table = findItem<IQETable>(ask(connection.get(), &IQEConnection::get_Tables).get(), Variant(u"Sales"));
    return findItem<IQEField>(ask(table.get(), &IQETable::get_Fields).get(), Variant(name));
  }
  void require(const std::vector<const char16_t*>& names) {
    for (const char16_t* each : names)
      EXPECT_EQ(ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(each).get()), S_OK);
  }
  void sort(const char16_t* by) {
    EXPECT_EQ(ask(query.get(), &IQEQueryInfo::get_SortFields)->Add(field(by).get(), VARIANT_TRUE), S_OK);
  }
  ComPtr<IQESummaryField> sum(const char16_t* name) {
    ComPtr<IQESummaryField> summary;
    session->CreateSummaryField(summary.put());
    summary->put_SummaryOperation(QESummaryOp_Sum);
    summary->put_SummarizedField(field(name).get());
    return summary;
  }
  ComPtr<IQERangeInfoNode> condition(const char16_t* name, QERangeOperatorEnum test, const Variant& value) {
    const auto node = make<CQERangeInfoNode>(session->sessionLink());
    node->put_NodeType(QERange_FieldRangeNode);
    node->put_Field(field(name).get());
    node->put_Operator(test);
    node->put_Value(value);
    return node;
  }
  ComPtr<IQERangeInfoNode> join(QERangeNodeTypeEnum type, const std::vector<ComPtr<IQERangeInfoNode>>& parts) {
    const auto node = make<CQERangeInfoNode>(session->sessionLink());
    node->put_NodeType(type);
    for (const auto& part : parts) ask(node.get(), &IQERangeInfoNode::get_ChildNodes)->Add(part.get());
    return node;
  }

  ComPtr<IQERowset> open(HRESULT expected = S_OK) {
    ComPtr<IQERowset> rowset;
    EXPECT_EQ(query->OpenRowset(QEOpenRowset_CreateComposite, rowset.put()), expected) << toUtf8(errorText());
    return rowset;
  }
  Rows rows() { return rowsOf(open()); }
  static Rows rowsOf(const ComPtr<IQERowset>& rowset) {
    Rows rows;
    if (!rowset) return rows;
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    while (ask(rowset.get(), &IQERowset::get_EOF, VARIANT_TRUE) == VARIANT_FALSE) {
      auto& row = rows.emplace_back();
      for (const auto& column : columns)
        row.push_back(toUtf8(VariantToString(ask(column.get(), &IQERowsetColumn::get_Value))));
      if (const HRESULT moved = rowset->MoveNext(); FAILED(moved)) {
        ADD_FAILURE() << std::hex << moved;
        break;
      }
    }
    return rows;
  }
  bool capability(const char16_t* name) {
    ComPtr<IQEProperties> properties;
    EXPECT_EQ(connection->get_PropertiesForQuery(query.get(), properties.put()), S_OK) << toUtf8(errorText());
    return ask(findItem<IQEProperty>(properties.get(), Variant(name)).get(), &IQEProperty::get_Value).boolVal != 0;
  }

  ComPtr<IQEConnection> connection;
  ComPtr<IQEQueryInfo> query;
};

}  // namespace tv
