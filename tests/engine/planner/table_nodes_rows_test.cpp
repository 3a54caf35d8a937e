// The rows that nodes give when they look up each other's, against the joins of the links made one by one.

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <random>
#include <utility>

#include "planner/table_nodes.h"

namespace {

using namespace tv;

constexpr std::size_t fieldCount = 2;
constexpr int missing = -1;  // a null row
// For each table the number of its row in a joined row.
using Row = std::vector<int>;
using Rows = std::vector<Row>;
using Test = std::function<bool(const Row&)>;

struct Query {
  TableGraph graph;
  std::vector<std::array<std::size_t, 2>> fields;  // of each link's two tables
  std::vector<std::vector<std::array<int, fieldCount>>> data;

  bool matches(std::size_t number, const Row& row) const {
    const TableLink& link = graph.links[number];
    if (row[link.from] == missing || row[link.to] == missing) return false;
    const int from = data[link.from][static_cast<std::size_t>(row[link.from])][fields[number][0]];
    const int to = data[link.to][static_cast<std::size_t>(row[link.to])][fields[number][1]];
    return link.comparison == QELessThanLink ? from < to : from == to;
  }
  Rows scan(std::size_t table) const {
    Rows rows;
    for (std::size_t i = 0; i < data[table].size(); ++i) {
      rows.emplace_back(data.size(), missing);
      rows.back()[table] = static_cast<int>(i);
    }
    return rows;
  }
};

Row combine(Row row, const Row& other) {
  for (std::size_t i = 0; i < row.size(); ++i) row[i] = std::max(row[i], other[i]);
  return row;
}

Rows join(const Rows& from, const Rows& to, QEJoinTypeEnum type, const Test& matches) {
  Rows joined;
  std::vector<bool> found(to.size());
  for (const Row& row : from) {
    const std::size_t before = joined.size();
    for (std::size_t i = 0; i < to.size(); ++i) {
      Row both = combine(row, to[i]);
      if (!matches(both)) continue;
      joined.push_back(std::move(both));
      found[i] = true;
    }
    if (joined.size() == before && (type == QELeftOuterJoin || type == QEFullOuterJoin)) joined.push_back(row);
  }
  for (std::size_t i = 0; i < to.size(); ++i) {
    if (!found[i] && (type == QERightOuterJoin || type == QEFullOuterJoin)) joined.push_back(to[i]);
  }
  return joined;
}

// Each link that connects two parts joins them, under the conditions of all links between these parts. Those of another
// type wait for the next join.
Rows joinPlainly(const Query& query, const TableSet& tables) {
  const std::size_t count = query.data.size();
  std::vector<std::size_t> part(count);
  std::vector<Rows> rows(count);
  std::vector<std::vector<std::size_t>> waiting(count);
  for (std::size_t i = 0; i < count; ++i) {
    part[i] = i;
    rows[i] = query.scan(i);
  }
  std::size_t last = tables.tables().front();
  const auto& links = query.graph.links;
  for (const TableLink& link : links) {
    const std::size_t from = part[link.from];
    const std::size_t to = part[link.to];
    if (from == to || !tables.has(link.from) || !tables.has(link.to)) continue;
    std::vector<std::size_t> conditions = std::exchange(waiting[from], {});
    conditions.insert(conditions.end(), waiting[to].begin(), waiting[to].end());
    for (std::size_t i = 0; i < links.size(); ++i) {
      const std::size_t ends[] = {part[links[i].from], part[links[i].to]};
      if ((ends[0] == from && ends[1] == to) || (ends[0] == to && ends[1] == from))
        (links[i].joinType == link.joinType ? conditions : waiting[from]).push_back(i);
    }
    rows[from] = join(rows[from], rows[to], link.joinType, [&](const Row& row) {
      return std::ranges::all_of(conditions, [&](std::size_t i) { return query.matches(i, row); });
    });
    std::ranges::replace(part, to, from);
    last = from;
  }
  return rows[last];
}

Test testOf(const Query& query, const std::vector<JoinCondition>& conditions) {
  return [&](const Row& row) {
    return std::ranges::all_of(conditions, [&](const JoinCondition& c) { return query.matches(c.link, row); });
  };
}

// What a connection answers.
Rows read(const Query& query, const TableJoin& tree) {
  if (tree.isTable()) return query.scan(tree.tables.tables().front());
  return join(read(query, *tree.from), read(query, *tree.to), tree.joinType, testOf(query, tree.conditions));
}

// The rows below a row of the parent: those of the node itself, each with every combination of its children's.
Rows lookUp(const Query& query, const TableNode& node, const Row& parent) {
  Rows found;
  const Test isBelow = testOf(query, node.parentLinks);
  for (const Row& own : node.join ? read(query, *node.join) : query.scan(node.tables.front())) {
    Rows rows{combine(parent, own)};
    if (!isBelow(rows.front())) continue;
    for (const auto& child : node.children) {
      Rows below = lookUp(query, *child, rows.empty() ? own : combine(parent, own));
      if (below.empty() && child->keepsParentRows) continue;
      rows = join(rows, below, QEInnerJoin, [](const Row&) { return true; });
    }
    found.insert(found.end(), rows.begin(), rows.end());
  }
  return found;
}

void collectTables(const Query& query, const TableNode& node, TableSet& tables) {
  for (const std::size_t table : node.tables) {
    EXPECT_FALSE(tables.has(table)) << "in two nodes";
    EXPECT_EQ(query.graph.tables[table].connection, query.graph.tables[node.tables.front()].connection);
    tables.add(table);
  }
  for (const auto& child : node.children) collectTables(query, *child, tables);
}

class Generator {
 public:
  Query makeQuery(const std::vector<QEJoinTypeEnum>& joinTypes) {
    Query query;
    const std::size_t tableCount = 2 + below(4);
    const std::size_t connectionCount = 1 + below(3);
    query.graph.connections.resize(connectionCount);
    for (auto& connection : query.graph.connections) connection.joinsExternally = below(4) == 0;
    for (std::size_t i = 0; i < tableCount; ++i) {
      query.graph.tables.push_back({.connection = below(connectionCount)});
      auto& rows = query.data.emplace_back(below(5));
      for (auto& row : rows) row = {static_cast<int>(below(3)), static_cast<int>(below(3))};
    }
    // A tree of links, and some more between its tables.
    for (std::size_t i = 1; i < tableCount; ++i) addLink(query, below(i), i, joinTypes);
    for (std::size_t more = below(3); more > 0; --more) {
      const std::size_t to = 1 + below(tableCount - 1);
      addLink(query, below(to), to, joinTypes);
    }
    std::ranges::shuffle(query.graph.links, random_);
    return query;
  }
  std::size_t below(std::size_t limit) { return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random_); }

 private:
  void addLink(Query& query, std::size_t from, std::size_t to, const std::vector<QEJoinTypeEnum>& joinTypes) {
    if (below(2)) std::swap(from, to);
    query.graph.links.push_back({.from = from,
                                 .to = to,
                                 .joinType = joinTypes[below(joinTypes.size())],
                                 .comparison = below(6) ? QEEqualLink : QELessThanLink});
    query.fields.push_back({below(fieldCount), below(fieldCount)});
  }

  std::mt19937 random_{1};
};

void compareRows(const std::vector<QEJoinTypeEnum>& joinTypes, int queryCount, int fewestPlans) {
  Generator generator;
  int planned = 0;
  for (int i = 0; i < queryCount; ++i) {
    const Query query = generator.makeQuery(joinTypes);
    TableSet wanted(query.data.size());
    for (std::size_t table = 0; table < query.data.size(); ++table) {
      if (generator.below(4)) wanted.add(table);
    }
    if (wanted.empty()) continue;
    std::unique_ptr<TableNode> root;
    try {
      root = splitTables(query.graph, wanted);
    } catch (const QEException&) {
      continue;
    }
    ++planned;
    TableSet tables(query.data.size());
    collectTables(query, *root, tables);
    ASSERT_TRUE(tables.includes(wanted)) << "query " << i;
    Rows rows = lookUp(query, *root, Row(query.data.size(), missing));
    Rows expected = joinPlainly(query, tables);
    std::ranges::sort(rows);
    std::ranges::sort(expected);
    ASSERT_EQ(rows, expected) << "query " << i;
  }
  EXPECT_GE(planned, fewestPlans);
}

TEST(RowsOfTableNodes, AreTheSameForInnerJoins) { compareRows({QEInnerJoin}, 30'000, 25'000); }

TEST(RowsOfTableNodes, AreTheSameForOuterJoins) {
  compareRows({QEInnerJoin, QEInnerJoin, QELeftOuterJoin, QERightOuterJoin, QEFullOuterJoin}, 30'000, 10'000);
}

}  // namespace
