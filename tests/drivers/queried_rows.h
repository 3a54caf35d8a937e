/*
 * Builds queries through the engine's COM interfaces as a host would, runs them on the source
 * under test and turns each row into one text, so that a test compares whole results at once.
 * Tests make tables, add fields and links to the current query, hand criteria to where() and get
 * back sorted rows, or one text with the reason of a failure. The current query is shared state:
 * startQuery() replaces it, and require(), link(), parameter() and where() act on whichever one is
 * there. The one-character prefix of a name picks a connection, which is opened at its first use
 * and then kept.
 */
#pragma once

#include <tvplatform/text.h>
#include <tvqe/query.h>

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/collection.h"
#include "core/getters.h"
#include "core/variants.h"
#include "drivers/source_under_test.h"
#include "session/cqe_session.h"

namespace tv {

// Queries as hosts make them, and their rows as texts.
struct QueriedRows : SourceUnderTest {
  using Rows = std::vector<std::string>;
  using Node = ComPtr<IQERangeInfoNode>;

  // The session is a member with its own initializer and so exists before this body runs.
  QueriedRows() { startQuery(); }

  // ---- Tables and fields: "b.x", or "2:b.x" over a second connection, or "f:b.x" of a SQLite file ----

  std::u16string file() const {
    // NoCreat=0 lets the driver create a file that isn't there yet. runInFile() and the connection
    // 'f' both take their path from here, so they see the same tables.
    return u"DRIVER=SQLite3;NoCreat=0;Database=" + (directory_.path() / "file.db").u16string();
  }
  void runInFile(std::initializer_list<std::u16string> commands) {
    // run() works on connection_, so the file's connection takes its place for the commands and
    // the source's own one is put back at the end.
    const DbHandle source = std::exchange(connection_, 0);
    std::optional<Owned<DbLogonInfo>> returned;
    expectNoError(driver_->DbLogonServer(*logonTo(file()), returned, false, u"", connection_, &error_));
    for (const std::u16string& command : commands) run(command);
    driver_->DbLogoffServer(connection_);
    connection_ = source;
  }
  // The numbers other than 'f' open the same connection string, so "2:b" and "3:b" are one table
  // seen over two connections. The reference into the map makes put() fill the kept entry.
  ComPtr<IQEConnection> connection(char16_t number = u'1') {
    ComPtr<IQEConnection>& connection = connections_[number];
    if (connection) return connection;
    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    connection->put_ConnectionString(Bstr(number == u'f' ? file() : connectionString()).get());
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    return connection;
  }
  ComPtr<IQETable> table(std::u16string_view name) {
    // Only a colon in second place marks a prefix: "2:jb" is table "jb" over connection '2', while
    // "jb" goes to connection '1'. The size is tested first because a name may have one character.
    const bool isElsewhere = name.size() > 1 && name[1] == u':';
    ComPtr<IQETable> table;
    EXPECT_EQ(ask(connection(isElsewhere ? name[0] : u'1').get(), &IQEConnection::get_Tables)
                  ->get_Item(Variant(name.substr(isElsewhere ? 2 : 0)), table.put()),
              S_OK);
    return table;
  }
  ComPtr<IQEField> field(std::u16string_view name) {
    // "3:jb.x" is cut at the dot into "3:jb", whose prefix table() reads, and "x".
    const std::size_t dot = name.find(u'.');
    ComPtr<IQEField> field;
    EXPECT_EQ(ask(table(name.substr(0, dot)).get(), &IQETable::get_Fields)
                  ->get_Item(Variant(name.substr(dot + 1)), field.put()),
              S_OK);
    return field;
  }
  // These fields belong to a command's rowset and not to a table of the source, yet a query can
  // require them like others.
  std::vector<ComPtr<IQEField>> fieldsOfCommand(const char16_t* text) {
    ComPtr<IQERowset> command;
    EXPECT_EQ(connection()->OpenRowset(Variant(text), QEOpenRowset_Default, Variant(), command.put()), S_OK);
    const auto table = ask(command.get(), &IQERowset::BuildTableForRowset);
    return itemsOf<IQEField>(ask(table.get(), &IQETable::get_Fields).get());
  }

  // ---- Queries ----

  void startQuery() { session->CreateQueryInfo(query.put()); }
  void require(std::initializer_list<std::u16string_view> names) {
    for (const auto name : names) ask(query.get(), &IQEQueryInfo::get_RequiredFields)->Add(field(name).get());
  }
  // The comparison reads from left to right, "from" less than "to", and a left outer join keeps
  // the rows of "from".
  void link(std::u16string_view from, std::u16string_view to, QEJoinTypeEnum type = QEInnerJoin,
            QELinkOperatorEnum comparison = QEEqualLink) {
    ComPtr<IQELink> link;
    session->CreateLink(link.put());
    link->put_FromField(field(from).get());
    link->put_ToField(field(to).get());
    link->put_JoinType(type);
    link->put_LinkOperator(comparison);
    ask(query.get(), &IQEQueryInfo::get_Links)->Add(link.get());
  }
  // The value may be a single one, a list(), a range(), a field or a parameter(). It stays empty
  // for tests such as QESelectIfIsNull.
  Node condition(const ComPtr<IQEField>& field, QERangeOperatorEnum is, const Variant& value = {}) {
    Node node;
    session->CreateRangeInfoNode(node.put());
    node->put_Field(field.get());
    node->put_Operator(is);
    EXPECT_EQ(node->put_Value(value), S_OK);
    return node;
  }
  Node join(QERangeNodeTypeEnum type, std::initializer_list<Node> nodes) {
    Node node;
    session->CreateRangeInfoNode(node.put());
    node->put_NodeType(type);
    for (const Node& child : nodes) ask(node.get(), &IQERangeInfoNode::get_ChildNodes)->Add(child.get());
    return node;
  }
  static Variant list(std::initializer_list<Variant> values) {
    SafeArray array(VT_VARIANT, values.size());
    const ArrayAccess<VARIANT> elements(array.get());
    // detach() hands the copy over to the array, which would otherwise hold what the temporary has
    // already freed.
    for (std::size_t i = 0; i < values.size(); ++i) elements[i] = Variant(values.begin()[i]).detach();
    return Variant(std::move(array), VT_VARIANT);
  }
  // Both ends belong to the range.
  Variant range(const Variant& start, const Variant& end) {
    ComPtr<IQERangeValue> range;
    session->CreateRangeValue(range.put());
    range->put_StartValue(start);
    range->put_EndValue(end);
    return Variant(range.get());
  }
  // Of no table, with a value for this query.
  ComPtr<IQEParameter> parameter(const Variant& value, QEValueTypeEnum type = QEInt32sValue) {
    ComPtr<IQEParameters> parameters;
    ComPtr<IQEParameter> parameter;
    session->CreateParameters(parameters.put());
    EXPECT_EQ(parameters->MakeParameterWithId(nullptr, nullptr, Bstr(u"p").get(), nullptr, QEInputParameter, type, 4, 0,
                                              VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE, Variant(), parameter.put()),
              S_OK);
    // The value is kept by the current query, so a parameter has to be made after the startQuery()
    // of the query that uses it.
    if (value.vt != VT_EMPTY) ask(query.get(), &IQEQueryInfo::get_ParameterInputValues)->Add(parameter.get(), value);
    return parameter;
  }
  Node condition(std::u16string_view name, QERangeOperatorEnum is, const Variant& value = {}) {
    return condition(field(name), is, value);
  }

  // Sorted, since sources give them in any order.
  Rows rowsOf(const ComPtr<IQERowset>& rowset) {
    Rows texts;
    const auto columns = itemsOf<IQERowsetColumn>(ask(rowset.get(), &IQERowset::get_Columns).get());
    for (VARIANT_BOOL isAtEnd; rowset->get_EOF(&isAtEnd) == S_OK && !isAtEnd;) {
      std::string& text = texts.emplace_back();
      for (const auto& column : columns) {
        const Variant value = ask(column.get(), &IQERowsetColumn::get_Value);
        // A null arrives as VT_EMPTY and is shown as "-", so (3, NULL) reads "3 -".
        text += (text.empty() ? "" : " ") + (value.vt == VT_EMPTY ? "-" : toUtf8(VariantToString(value)));
      }
      // The rows read so far are dropped, so that a broken result can't pass for a shorter one.
      if (FAILED(rowset->MoveNext())) return {"failed"};
    }
    // The order is that of texts: "10" comes before "2", also in the lists that tests expect.
    std::ranges::sort(texts);
    return texts;
  }
  Rows rowsOfQuery(QEOpenRowsetOptionEnum options = QEOpenRowset_CreateComposite) {
    ComPtr<IQERowset> rowset;
    if (FAILED(query->OpenRowset(options, rowset.put()))) return {"failed: " + reason()};
    return rowsOf(rowset);
  }
  // Of a procedure, twice the same, and its output.
  Rows rowsOfCall(std::u16string_view name, std::u16string_view parameter, const Variant& argument) {
    const auto procedure = table(name);
    ComPtr<IQEParameter> described;
    EXPECT_EQ(ask(procedure.get(), &IQETable::get_Parameters)->get_Item(Variant(parameter), described.put()), S_OK);
    ComPtr<IQEParameterValue> value;
    session->CreateParameterValue(value.put());
    value->put_Parameter(described.get());
    EXPECT_EQ(value->put_Value(argument), S_OK);
    ComPtr<IQERowset> rowset;
    if (FAILED(connection()->OpenRowset(Variant(procedure.get()), QEOpenRowset_Default, Variant(value.get()),
                                        rowset.put())))
      return Rows{"failed: " + reason()};
    Rows rows = rowsOf(rowset);
    // The second reading starts from MoveFirst() and must give the same rows.
    if (!rows.empty()) {
      rowset->MoveFirst();
      EXPECT_EQ(rowsOf(rowset), rows);
    }
    // Output values are added after the sorted rows and keep their own order.
    const auto output = ask(rowset.get(), &IQERowset::get_ParameterOutputValues);
    for (const auto& item : itemsOf<IQEParameterValue>(output.get())) {
      const Variant value = ask(item.get(), &IQEParameterValue::get_Value);
      rows.push_back("out " + (value.vt & VT_ARRAY ? show(value) : toUtf8(VariantToString(value))));
    }
    return rows;
  }
  Rows where(const Node& criteria) {
    // This replaces the former criteria and leaves fields and links alone, so one query can be
    // asked many times.
    query->put_RangeInfo(criteria.get());
    return rowsOfQuery();
  }
  std::string reason() {
    ComPtr<IQEError> error;
    // The last error counts. The session keeps it after later successes, so the text means
    // something only right after a failure.
    const auto errors = itemsOf<IQEError>(ask(session.get(), &IQESession::get_Errors).get());
    return errors.empty() ? "" : toUtf8(ask(errors.back().get(), &IQEError::get_ErrorMessage));
  }

  const ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEQueryInfo> query;

 private:
  // Declared after the session and therefore released before it.
  std::map<char16_t, ComPtr<IQEConnection>> connections_;
};

}  // namespace tv
