// What a host sees of a data source's schema.

#include <tvplatform/text.h>

#include <algorithm>
#include <chrono>

#include "core/getters.h"
#include "drivers/source_under_test.h"
#include "engine/rowset/rowset_reading.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_tables.h"

namespace tv {
namespace {

using Names = std::vector<std::u16string>;

class Browse : public SourceUnderTest {
 protected:
  ComPtr<IQETables> connect() {
    session->CreateConnection(connection.put());
    connection->put_DatabaseDLL(Bstr(u"odbc").get());
    connection->put_ConnectionString(Bstr(connectionString()).get());
    EXPECT_EQ(connection->Open(QEOpenConnection_Default), S_OK);
    return ask(connection.get(), &IQEConnection::get_Tables);
  }
  template <class Item, class Collection>
  static Names names(const ComPtr<Collection>& collection) {
    Names names;
    for (const auto& item : itemsOf<Item>(collection.get())) names.push_back(ask(item.get(), &Item::get_Name));
    return names;
  }
  static Names fieldsOf(const ComPtr<IQETable>& table) {
    return names<IQEField>(ask(table.get(), &IQETable::get_Fields));
  }
  static ComPtr<IQETable> find(const ComPtr<IQETables>& tables, std::u16string_view name) {
    for (const auto& table : itemsOf<IQETable>(tables.get()))
      if (ask(table.get(), &IQETable::get_Name) == name) return table;
    return nullptr;
  }

  ComPtr<CQESession> session = make<CQESession>();
  ComPtr<IQEConnection> connection;
};

TEST_F(Browse, FindsATableAndItsMembersAmongManyOthers) {
  run(u"BEGIN");
  for (std::int64_t i = 0; i < 200; ++i) makeTable(u"filler" + toText(i), u"id INTEGER PRIMARY KEY");
  run(u"COMMIT");
  makeTable(u"order_lines", u"order_id INTEGER, line INTEGER, article VARCHAR(20), PRIMARY KEY (order_id, line)");
  run(u"CREATE INDEX by_article ON order_lines (article)");
  run(u"CREATE VIEW articles AS SELECT article FROM order_lines");

  const auto tables = connect();
  EXPECT_GE(names<IQETable>(tables).size(), 202u);
  const auto lines = find(tables, u"order_lines");
  ASSERT_TRUE(lines);
  EXPECT_EQ(fieldsOf(lines), (Names{u"order_id", u"line", u"article"}));
  std::vector<Names> indexes;
  for (const auto& index : itemsOf<IQEIndex>(ask(lines.get(), &IQETable::get_Indexes).get())) {
    indexes.push_back(names<IQEField>(ask(index.get(), &IQEIndex::get_Fields)));
    EXPECT_EQ(ask(index.get(), &IQEIndex::get_IsPrimaryKey) != VARIANT_FALSE, indexes.back().size() == 2);
  }
  std::ranges::sort(indexes);
  EXPECT_EQ(indexes, (std::vector<Names>{{u"article"}, {u"order_id", u"line"}}));
  // Read as rows, an index has one for each field.
  EXPECT_EQ(rowsOf(ask(lines.get(), &IQETable::get_Indexes), connection).size(), 3u);
  EXPECT_EQ(rowsOf(tables, connection).size(), names<IQETable>(tables).size());

  const auto view = find(tables, u"articles");
  EXPECT_EQ(ask(view.get(), &IQETable::get_Type), QETableType_View);
  EXPECT_EQ(fieldsOf(view), Names{u"article"});
  run(u"DROP VIEW articles");
}

TEST_F(Browse, ABrokenViewSlowsNothingDown) {
  if (!isSqlite()) return;
  run(u"BEGIN");
  for (std::int64_t i = 0; i < 500; ++i) makeTable(u"filler" + toText(i), u"id INTEGER PRIMARY KEY");
  run(u"CREATE TABLE base (id INTEGER)");
  run(u"CREATE VIEW broken AS SELECT id FROM base");
  run(u"COMMIT");
  const auto measure = [&] {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 50; ++i) rows(u"SELECT * FROM filler0");
    return std::chrono::steady_clock::now() - start;
  };
  const auto before = measure();
  run(u"DROP TABLE base");
  EXPECT_LT(measure(), 10 * before);  // 100 times as long when each SELECT looks at the view
}

TEST_F(Browse, FollowsForeignKeysToTheirTables) {
  makeTable(u"places", u"country VARCHAR(2), town VARCHAR(20), PRIMARY KEY (country, town)");
  makeTable(u"offices",
            u"town VARCHAR(20), country VARCHAR(2), "
            u"FOREIGN KEY (country, town) REFERENCES places (country, town)");
  const auto offices = find(connect(), u"offices");
  ComPtr<IQEForeignKeyInfoItems> keys;
  ASSERT_EQ(connection->GetForeignKeyInfo(Variant(), Variant(offices.get()), keys.put()), S_OK);
  const auto found = itemsOf<IQEForeignKeyInfo>(keys.get());
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(ask(found[0].get(), &IQEForeignKeyInfo::get_ForeignKeyTable), offices);
  EXPECT_EQ(ask(ask(found[0].get(), &IQEForeignKeyInfo::get_PrimaryKeyTable).get(), &IQETable::get_Name), u"places");
  for (const auto getter : {&IQEForeignKeyInfo::get_ForeignKeyFields, &IQEForeignKeyInfo::get_PrimaryKeyFields})
    EXPECT_EQ(names<IQEField>(ask(found[0].get(), getter)), (Names{u"country", u"town"}));
}

TEST_F(Browse, AsksTheServerForTheTypeOfAnExpression) {
  makeTable(u"items", u"quantity INTEGER, article VARCHAR(20)");
  const auto items = find(connect(), u"items");
  ComPtr<IQEExpressionField> expression;
  const auto create = [&](const char16_t* text) {
    ASSERT_EQ(connection->CreateExpressionField(Bstr(text).get(), nullptr, QEUnknownValue, 0, 0, 0, expression.put()),
              S_OK);
    ask(expression.get(), &IQEExpressionField::get_Tables)->Add(items.get());
  };
  create(u"CAST(upper(article) AS CHAR(20))");
  EXPECT_EQ(expression->Parse(), S_OK);
  EXPECT_EQ(ask(expression.get(), &IQEField::get_DataType), QEStringValue);
  create(u"upper(nothing)");
  EXPECT_NE(expression->Parse(), S_OK);
}

TEST_F(Browse, FollowsChangesOfTheSchema) {
  makeTable(u"people", u"id INTEGER PRIMARY KEY, name VARCHAR(20)");
  const auto tables = connect();
  const auto people = find(tables, u"people");
  QEChangeTypeEnum changes[4];
  const auto resync = [&] {
    EXPECT_EQ(people->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]), S_OK);
  };
  resync();
  resync();
  for (const QEChangeTypeEnum change : changes) EXPECT_EQ(change, QEChange_None);

  run(u"ALTER TABLE people ADD COLUMN born DATE");
  run(u"CREATE UNIQUE INDEX by_name ON people (name)");
  resync();
  EXPECT_EQ(changes[0], QEChange_None);
  EXPECT_EQ(changes[1], QEChange_Added);
  EXPECT_EQ(changes[3], QEChange_Added);
  EXPECT_EQ(fieldsOf(people), (Names{u"id", u"name", u"born"}));

  run(u"ALTER TABLE people RENAME TO persons");
  resync();
  EXPECT_EQ(changes[0], QEChange_Removed);
  EXPECT_FALSE(find(tables, u"people"));

  run(u"CREATE VIEW people AS SELECT id, name FROM persons");
  resync();
  // MariaDB describes each view as one.
  EXPECT_EQ(changes[0], isMariaDb() ? QEChange_Modified : QEChanged_MinimallyModified);
  EXPECT_EQ(changes[1], QEChange_Removed);
  EXPECT_EQ(ask(people.get(), &IQETable::get_Type), QETableType_View);
  run(u"DROP VIEW people");
  run(u"ALTER TABLE persons RENAME TO people");
}

TEST_F(Browse, DoesntTakeAMissingTableForOneWithoutFields) {
  makeTable(u"people", u"id INTEGER");
  const auto people = findItem<IQETable>(connect().get(), Variant(u"people"));
  run(u"DROP TABLE people");
  ComPtr<IQEFields> fields;
  EXPECT_TRUE(FAILED(people->get_Fields(fields.put())));
  run(u"CREATE TABLE people (name VARCHAR(20))");
  EXPECT_EQ(fieldsOf(people), Names{u"name"});
}

TEST_F(Browse, TellsNamesThatDifferInCaseApart) {
  if (isSqlite()) return;  // it has none
  makeTable(quoted(u"Things"), quoted(u"Id") + u" INTEGER");
  makeTable(quoted(u"things"), quoted(u"id") + u" INTEGER");
  const auto tables = connect();
  const auto things = find(tables, u"Things");
  ASSERT_TRUE(things);
  EXPECT_EQ(fieldsOf(things), Names{u"Id"});
  EXPECT_EQ(fieldsOf(find(tables, u"things")), Names{u"id"});
  QEChangeTypeEnum changes[4];
  things->Resync(nullptr, &changes[0], &changes[1], &changes[2], &changes[3]);
  EXPECT_EQ(changes[1], QEChange_None);
}

}  // namespace
}  // namespace tv
