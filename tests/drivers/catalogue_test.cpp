// What a source tells of its tables.

#include <tvplatform/text.h>

#include <algorithm>

#include "drivers/query_parts.h"
#include "drivers/source_under_test.h"

namespace tv {
namespace {

class DriverCatalogue : public SourceUnderTest {
 protected:
  DriverCatalogue() {
    makeTable(u"customers",
              u"id INTEGER PRIMARY KEY, region INTEGER, code INTEGER, name VARCHAR(40), UNIQUE (region, code)");
    makeTable(quoted(u"Order Details"),
              u"id INTEGER NOT NULL, customer INTEGER REFERENCES customers(id), region INTEGER, code INTEGER, " +
                  quoted(u"select") + u" VARCHAR(10), FOREIGN KEY (region, code) REFERENCES customers(region, code)");
    run(u"CREATE INDEX by_name ON customers (name, code)");
  }

  std::vector<Owned<DbTableInfo>> tables(const DbFetchTableOptions& options) {
    std::vector<Owned<DbTableInfo>> tables;
    expectNoError(driver_->DbFetchTableList(connection_, &options, nullptr, false, tables, &error_));
    return tables;
  }

  Owned<DbTableInfo> table(const std::u16string& name) {
    std::optional<Owned<DbTableInfo>> table;
    expectNoError(driver_->DbFetchTableInfo(connection_, name, {}, table, &error_));
    return table.value_or(Owned<DbTableInfo>());
  }

  static std::string names(char16_t** names, std::uint32_t count) {
    std::string result;
    for (std::uint32_t i = 0; i < count; ++i) result += toUtf8(textOf(names[i])) + ' ';
    return result;
  }
};

TEST_F(DriverCatalogue, ListsTablesByTypeAndPattern) {
  run(u"CREATE VIEW customer_names AS SELECT name FROM customers");
  DbFetchTableOptions options;
  options.includeType[2] = 0;  // system tables
  const auto listed = [&] {
    std::string result;
    for (const Owned<DbTableInfo>& table : tables(options)) {
      if (textOf(table->name).find(u"ustomer") == 0 || table->tableType > 2) continue;
      result += toUtf8(textOf(table->name)) + ':' + std::to_string(table->tableType) + ' ';
    }
    return result;
  };
  const std::string all = listed();
  EXPECT_NE(all.find("customers:1 "), std::string::npos) << all;
  EXPECT_NE(all.find("customer_names:2 "), std::string::npos) << all;
  EXPECT_NE(all.find("Order Details:1 "), std::string::npos) << all;

  std::u16string pattern = u"CUSTOMER%";
  options.tableNamePattern = pattern.data();
  options.includeType[0] = 0;
  EXPECT_EQ(listed(), "customer_names:2 ");
  options.includeType[0] = 1;
  options.maximumTables = 1;
  EXPECT_EQ(tables(options).size(), 1u);
  run(u"DROP VIEW customer_names");
}

TEST_F(DriverCatalogue, FindsTablesByTheirNames) {
  const Owned<DbTableInfo> details = table(u"Order Details");
  EXPECT_EQ(textOf(details->name), u"Order Details");
  EXPECT_EQ(textOf(table(details->qualifiedName)->qualifiedName), textOf(details->qualifiedName));

  std::optional<Owned<DbTableInfo>> missing;
  EXPECT_NE(driver_->DbFetchTableInfo(connection_, u"Order_Details", {}, missing, &error_), DbErr_NoError);
  EXPECT_EQ(texts(), "The data source has no table Order_Details.\n");
  EXPECT_NE(driver_->DbFetchTableInfo(connection_, u"", {}, missing, &error_), DbErr_NoError);
}

TEST_F(DriverCatalogue, DescribesFields) {
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(
      driver_->DbFetchTableFields(connection_, *table(u"Order Details"), 0, nullptr, nullptr, fields, &error_));
  ASSERT_EQ(fields.size(), 5u);
  EXPECT_EQ(textOf(fields[4]->name), u"select");
  EXPECT_EQ(fields[4]->valueType, QEStringValue);
  EXPECT_EQ(fields[4]->fieldSize, 10u);
  EXPECT_EQ(fields[0]->valueType, isSqlite() ? QEInt64sValue : QEInt32sValue);
}

TEST_F(DriverCatalogue, DescribesGeneratedFields) {
  makeTable(u"prices",
            u"price INT, taxed INT GENERATED ALWAYS AS (price * 2) STORED, " + quoted(u"a.note") + u" VARCHAR(10)");
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(driver_->DbFetchTableFields(connection_, *table(u"prices"), 0, nullptr, nullptr, fields, &error_));
  ASSERT_EQ(fields.size(), 3u);
  EXPECT_EQ(textOf(fields[1]->name), u"taxed");
  EXPECT_EQ(fields[1]->valueType, fields[0]->valueType);
  EXPECT_EQ(textOf(fields[2]->name), u"a.note");
}

TEST_F(DriverCatalogue, ListsFieldsWithPointsInTheirNames) {
  makeTable(u"flowers", quoted(u"Sepal.Length") + u" INTEGER, " + quoted(u"Length") + u" VARCHAR(10), " +
                            quoted(u"Petal.Width") + u" INTEGER");
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(driver_->DbFetchTableFields(connection_, *table(u"flowers"), 0, nullptr, nullptr, fields, &error_));
  ASSERT_EQ(fields.size(), 3u);
  EXPECT_EQ(textOf(fields[0]->name), u"Sepal.Length");
  EXPECT_EQ(fields[1]->valueType, QEStringValue);
  EXPECT_EQ(textOf(fields[2]->name), u"Petal.Width");
  EXPECT_EQ(fields[2]->valueType, fields[0]->valueType);
}

// Drivers know such types as texts or as bytes, and not always their size.
TEST_F(DriverCatalogue, DescribesUuidsAsTexts) {
  makeTable(u"documents", u"id UUID");
  std::vector<Owned<DbFieldInfo>> fields;
  expectNoError(driver_->DbFetchTableFields(connection_, *table(u"documents"), 0, nullptr, nullptr, fields, &error_));
  ASSERT_EQ(fields.size(), 1u);
  EXPECT_EQ(fields[0]->valueType, QEStringValue);
  EXPECT_GE(fields[0]->fieldSize, 36u);
  run(u"INSERT INTO documents VALUES ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11')");
  EXPECT_EQ(show(rows(u"SELECT id FROM documents")[0][0]), "8:a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11");
}

TEST_F(DriverCatalogue, ListsIndexesWithTheirColumns) {
  std::vector<Owned<DbIndexInfo>> indexes;
  expectNoError(driver_->DbFetchTableIndexes(connection_, *table(u"customers"), indexes, &error_));
  std::vector<std::string> described;
  for (const Owned<DbIndexInfo>& index : indexes) {
    described.push_back(names(index->fieldNames, index->fieldCount) + std::to_string(index->isPrimaryKey) +
                        std::to_string(index->hasUniqueValues));
  }
  std::ranges::sort(described);
  EXPECT_EQ(described, (std::vector<std::string>{"id 11", "name code 00", "region code 01"}));
}

TEST_F(DriverCatalogue, ListsForeignKeys) {
  const Owned<DbTableInfo> customers = table(u"customers");
  const Owned<DbTableInfo> details = table(u"Order Details");
  std::vector<Owned<DbForeignKeyInfo>> keys;
  expectNoError(driver_->DbGetForeignKeyInfo(connection_, customers.get(), details.get(), keys, &error_));
  std::vector<std::string> described;
  for (const Owned<DbForeignKeyInfo>& key : keys) {
    EXPECT_EQ(textOf(key->columns->primaryKeyTable), textOf(customers->qualifiedName));
    EXPECT_EQ(textOf(key->columns->foreignKeyTable), textOf(details->qualifiedName));
    described.push_back(names(key->columns->foreignKeyColumns, key->columns->columnCount) + "-> " +
                        names(key->columns->primaryKeyColumns, key->columns->columnCount));
  }
  std::ranges::sort(described);
  std::vector<std::string> expected = {"customer -> id "};
  if (!isMariaDb()) expected.push_back("region code -> region code ");  // its driver tells of primary keys only
  EXPECT_EQ(described, expected);
}

TEST_F(DriverCatalogue, KeysInAnotherOrderThanTheTable) {
  makeTable(u"places", u"town INTEGER, country INTEGER, PRIMARY KEY (country, town)");
  // What a key refers to may be left out.
  makeTable(u"offices", u"country INTEGER, town INTEGER, FOREIGN KEY (country, town) REFERENCES places" +
                            std::u16string(isSqlite() ? u"" : u" (country, town)"));
  const Owned<DbTableInfo> places = table(u"places");
  std::vector<Owned<DbIndexInfo>> indexes;
  expectNoError(driver_->DbFetchTableIndexes(connection_, *places, indexes, &error_));
  ASSERT_EQ(indexes.size(), 1u);
  EXPECT_EQ(names(indexes[0]->fieldNames, indexes[0]->fieldCount), "country town ");
  EXPECT_TRUE(indexes[0]->isPrimaryKey);

  std::vector<Owned<DbForeignKeyInfo>> keys;
  expectNoError(driver_->DbGetForeignKeyInfo(connection_, places.get(), nullptr, keys, &error_));
  ASSERT_EQ(keys.size(), 1u);
  const DbForeignKeyColumns& columns = *keys[0]->columns;
  EXPECT_EQ(names(columns.primaryKeyColumns, columns.columnCount), "country town ");
  EXPECT_EQ(names(columns.foreignKeyColumns, columns.columnCount), "country town ");
}

// Where the source looks for patterns, a name stands for itself only.
TEST_F(DriverCatalogue, TablesWithPatternsForNames) {
  const std::u16string names[] = {u"a\\b", u"a_b", u"a%b", u"a\\_b", u"axb", u"a\\\\b", u"ab\\"};
  for (const std::u16string& name : names) makeTable(quoted(name), quoted(u"of " + name) + u" INTEGER");
  for (const std::u16string& name : names) {
    SCOPED_TRACE(toUtf8(name));
    std::vector<Owned<DbFieldInfo>> fields;
    expectNoError(driver_->DbFetchTableFields(connection_, *table(name), 0, nullptr, nullptr, fields, &error_));
    ASSERT_EQ(fields.size(), 1u);
    EXPECT_EQ(toUtf8(textOf(fields[0]->name)), "of " + toUtf8(name));
  }
}

TEST_F(DriverCatalogue, OneTableNameInTwoSchemas) {
  if (isSqlite()) return;  // it has none
  const std::u16string second = quoted(u"second.one");
  run(u"CREATE SCHEMA " + second);
  run(u"CREATE TABLE " + second + u".customers (id INTEGER)");
  run(u"INSERT INTO customers (id) VALUES (1)");
  run(u"INSERT INTO " + second + u".customers VALUES (2)");
  std::vector<Owned<DbFieldInfo>> fields;  // of the one that commands mean by the name alone
  expectNoError(driver_->DbFetchTableFields(connection_, *table(u"customers"), 0, nullptr, nullptr, fields, &error_));
  EXPECT_EQ(fields.size(), 4u);
  std::string read;
  DbFetchTableOptions options;
  for (const Owned<DbTableInfo>& table : tables(options)) {
    if (textOf(table->name) != u"customers") continue;
    QueryDefinition query;
    DbTableInfo* queried = query.addTable(u"customers");
    setText(queried->qualifiedName, textOf(table->qualifiedName));
    query.select(field(queried, u"id"));
    DbHandle rowset = 0;
    expectNoError(driver_->DbExecuteQuery(connection_, 2, &*query, nullptr, u"", {}, rowset, nullptr, &error_));
    read += show(readAll(rowset)[0][0]) + ' ';
  }
  EXPECT_TRUE(read == "3:1 3:2 " || read == "3:2 3:1 ") << read;
  run(u"DROP TABLE " + second + u".customers");
  run(u"DROP SCHEMA " + second);
}

TEST_F(DriverCatalogue, FindsAPlainNameWhereCommandsDo) {
  if (isSqlite()) return;  // it has one place for all tables
  run(u"CREATE SCHEMA elsewhere");
  run(u"CREATE TABLE elsewhere.remote (id INTEGER)");
  run(u"CREATE TABLE elsewhere.customers (id INTEGER)");
  const auto countFields = [&](const Owned<DbTableInfo>& table) {
    std::vector<Owned<DbFieldInfo>> fields;
    expectNoError(driver_->DbFetchTableFields(connection_, *table, 0, nullptr, nullptr, fields, &error_));
    return fields.size();
  };
  std::optional<Owned<DbTableInfo>> missing;
  EXPECT_EQ(driver_->DbFetchTableInfo(connection_, u"remote", {}, missing, &error_), DbErr_NoSuchTable);
  EXPECT_EQ(countFields(table(u"elsewhere.remote")), 1u);
  EXPECT_EQ(countFields(table(u"customers")), 4u);
  if (isMariaDb()) {
    EXPECT_EQ(countFields(table(u"CUSTOMERS")), 4u);
    // Where the logon names no database, it may be any.
    std::u16string text = connectionString();
    const std::size_t database = text.find(u"Database=");
    text.erase(database, text.find(u';', database) - database + 1);
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle anywhere = 0;
    expectNoError(driver_->DbLogonServer(*logonTo(text), returned, false, u"", anywhere, &error_));
    expectNoError(driver_->DbFetchTableInfo(anywhere, u"remote", {}, missing, &error_));
    expectNoError(driver_->DbLogoffServer(anywhere, &error_));
  }
  if (isPostgres()) {
    run(u"SET search_path = elsewhere, public");
    EXPECT_EQ(countFields(table(u"customers")), 1u);
    EXPECT_EQ(countFields(table(u"public.customers")), 4u);
    run(u"CREATE TEMPORARY TABLE customers (a INTEGER, b INTEGER)");
    EXPECT_EQ(countFields(table(u"customers")), 2u);
    run(u"DROP TABLE pg_temp.customers");
    EXPECT_GT(countFields(table(u"pg_class")), 2u);
  }

  EXPECT_EQ(countFields(table(u"Order Details")), 5u);
  Owned<DbTableInfo> plain;  // as a host names it
  setText(plain->name, u"Order Details");
  EXPECT_EQ(countFields(plain), 5u);
  std::vector<Owned<DbForeignKeyInfo>> keys;
  expectNoError(driver_->DbGetForeignKeyInfo(connection_, nullptr, plain.get(), keys, &error_));
  EXPECT_FALSE(keys.empty());
  if (isPostgres()) run(u"RESET search_path");
  run(u"DROP TABLE elsewhere.customers");
  run(u"DROP TABLE elsewhere.remote");
  run(u"DROP SCHEMA elsewhere");
}

TEST_F(DriverCatalogue, ProceduresReturnValues) {
  if (isSqlite()) return;  // it has none
  run(std::u16string(u"CREATE FUNCTION add_length(n INTEGER, t TEXT) RETURNS INTEGER ") +
      (isMariaDb() ? u"DETERMINISTIC RETURN n + length(t)" : u"LANGUAGE SQL AS 'SELECT n + length(t)'"));
  const Owned<DbTableInfo> procedure = table(u"add_length");
  EXPECT_EQ(procedure->tableType, 5u);
  std::vector<Owned<DbParameterInfo>> parameters;
  expectNoError(driver_->DbFetchTableParameters(connection_, *procedure, parameters, &error_));
  ASSERT_EQ(parameters.size(), 3u);
  EXPECT_EQ(parameters[0]->direction, 4u);
  EXPECT_EQ(textOf(parameters[2]->name), u"t");

  QueryDefinition query;
  query.addTable(u"add_length")->tableType = 5;
  Owned<DbValue> values[] = {{}, number(5), text(u"four")};
  for (std::size_t i = 0; i < 3; ++i) {
    query.addParameter(textOf(parameters[i]->name), parameters[i]->direction, values[i]);
    query->parameters[i]->valueType = parameters[i]->valueType;
  }
  DbValue* output[3] = {};
  DbHandle rowset = 0;
  expectNoError(driver_->DbExecuteQuery(connection_, 4, &*query, nullptr, u"", {}, rowset, output, &error_));
  ASSERT_TRUE(output[0]);
  EXPECT_EQ(*static_cast<std::int32_t*>(output[0]->data), 9);
  EXPECT_FALSE(output[1]);
  Owned<DbValue>::destroy(output[0]);
  driver_->DbCloseRowset(rowset);
  run(u"DROP FUNCTION add_length");
}

}  // namespace
}  // namespace tv
