#include "planner/table_nodes.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/messages.h"

namespace {

using namespace tv;

// A table is a letter with the number of its connection. A link is "A-B" for an inner join from A to B, with
// ">" for a left outer one, "<" for a right and "x" for a full outer one, and "|" for a parallel one.
TableGraph parse(std::string_view tables, std::string_view links) {
  TableGraph graph;
  for (std::size_t i = 0; i < tables.size(); i += 3)
    graph.tables.push_back({.connection = static_cast<std::size_t>(tables[i + 1] - '0')});
  graph.connections.resize(10);
  for (std::size_t i = 0; i < links.size(); i += 4) {
    const auto table = [&](std::size_t at) { return static_cast<std::size_t>(links[at] - 'A'); };
    const char type = links[i + 1];
    graph.links.push_back({.from = table(i),
                           .to = table(i + 2),
                           .joinType = type == '>'   ? QELeftOuterJoin
                                       : type == '<' ? QERightOuterJoin
                                       : type == 'x' ? QEFullOuterJoin
                                       : type == '|' ? QEParallelJoin
                                                     : QEInnerJoin});
  }
  return graph;
}

std::string describe(const std::vector<JoinCondition>& conditions) {
  std::string text;
  for (const JoinCondition& condition : conditions) {
    if (!text.empty()) text += ' ';
    text += {static_cast<char>('A' + condition.from), '=', static_cast<char>('A' + condition.to)};
  }
  return text;
}
std::string describe(const TableJoin& join) {
  if (join.isTable()) return {static_cast<char>('A' + join.tables.tables().front())};
  return "(" + describe(*join.from) + " " + describe(*join.to) + " on " + describe(join.conditions) + ")";
}
// A node, how it hangs below its parent ("?": rows without a match stay), and the nodes below it.
std::string describe(const TableNode& node, bool isRoot = true) {
  std::string text = node.join ? describe(*node.join) : std::string{static_cast<char>('A' + node.tables.front())};
  if (!isRoot) text += (node.keepsParentRows ? "?[" : "[") + describe(node.parentLinks) + "]";
  for (const auto& child : node.children) text += " {" + describe(*child, false) + "}";
  return text;
}

std::string plan(const TableGraph& graph, std::string_view wanted, bool ignoreConnections = false) {
  TableSet tables(graph.tables.size());
  for (const char table : wanted) tables.add(static_cast<std::size_t>(table - 'A'));
  try {
    const auto root = splitTables(graph, tables, ignoreConnections);
    return root ? describe(*root) : "nothing";
  } catch (const QEException& exception) {
    return "message " + std::to_string(exception.messageId());
  }
}

struct Case {
  const char* tables;
  const char* links;
  const char* wanted;
  const char* plan;
};

class TableNodes : public testing::TestWithParam<Case> {};

TEST_P(TableNodes, AreSplitAsTheConnectionsNeedIt) {
  EXPECT_EQ(plan(parse(GetParam().tables, GetParam().links), GetParam().wanted), GetParam().plan);
}

constexpr Case oneConnection[] = {
    {"A1", "", "A", "A"},
    {"A1", "", "", "nothing"},
    {"A1 B1 C1", "A-B B-C", "ABC", "((A B on A=B) C on B=C)"},
    {"A1 B1 C1", "A-B C-B", "ABC", "(C (A B on A=B) on C=B)"},
    {"A1 B1 C1 D1", "A-B C-D B-C", "ABCD", "((A B on A=B) (C D on C=D) on B=C)"},
    {"A1 B1", "A-B B-A", "AB", "(A B on A=B A=B)"},  // the second one the other way round
    {"A1 B1 C1", "A>B B>C", "ABC", "((A B on A=B) C on B=C)"},
    // Tables that no field needs go, unless they connect others.
    {"A1 B1 C1 D1", "A-B B-C C-D", "AD", "(((A B on A=B) C on B=C) D on C=D)"},
    {"A1 B1 C1 D1", "A-B A-C A-D", "AD", "(A D on A=D)"},
    {"A1 B1 C1", "A-B B-C C-A", "AC", "(C A on C=A)"},
    {"A1 B1 C1 D1", "A-B B-C C-D D-A", "AC", "((A B on A=B) C on B=C)"},
    // What the links don't say
    {"A1 B1", "A-B A>B", "AB", "message 222"},
    // A join above takes what the one below refuses.
    {"A1 B1 C1", "A-B B>C A>B", "ABC", "((A B on A=B) C on B=C A=B)"},
    {"A1 B1", "A>B B>A", "AB", "message 242"},
    {"A1 B1", "A-B A-A", "AB", "message 242"},
};
INSTANTIATE_TEST_SUITE_P(OneConnection, TableNodes, testing::ValuesIn(oneConnection));

constexpr Case severalConnections[] = {
    {"A1 B2", "A-B", "AB", "A {B[A=B]}"},
    {"A1 B2", "A>B", "AB", "A {B?[A=B]}"},
    {"A1 B1 C2", "A-B B-C", "ABC", "(A B on A=B) {C[B=C]}"},
    {"A1 B2 C1", "A-B B-C", "ABC", "A {B[A=B] {C[B=C]}}"},
    {"A1 B2 C2", "A-B B-C", "ABC", "A {(B C on B=C)[A=B]}"},
    {"A1 B2 C2", "A-B A-C", "ABC", "A {B[A=B]} {C[A=C]}"},
    {"A1 B1 C2", "C-A A-B", "ABC", "C {(A B on A=B)[C=A]}"},
    {"A1 B1 C2", "A-B C-B", "ABC", "(A B on A=B) {C[C=B]}"},
    {"A1 B2 C3", "A-B B-C A-C", "ABC", "A {B[A=B] {C[B=C A=C]}}"},
    {"A1 B1", "A|B", "AB", "A {B?[A=B]}"},
    // An inner join undoes the outer one above it.
    {"A1 B2 C3", "A>B B-C", "ABC", "A {B[A=B] {C[B=C]}}"},
    {"A1 B2 C2", "A>B B-C", "ABC", "A {(B C on B=C)[A=B]}"},
    // The side that keeps its rows goes above the other.
    {"A1 B2", "A<B", "AB", "B {A?[A=B]}"},
    {"A1 B1 C2", "A-B C>B", "ABC", "C {(A B on A=B)?[C=B]}"},
    {"A1 B2 C3", "A-B C>B", "ABC", "C {B?[C=B] {A[A=B]}}"},
    {"A1 B2 C2", "A-B B>C A>C", "ABC", "A {B[A=B] {C?[B=C A=C]}}"},
    {"A1 B2", "AxB", "AB", "message 246"},
    {"A1 B2 C3", "A-B BxC", "ABC", "message 246"},
    // Two parents for one table
    {"A1 B1 C2 D2", "A-B C-D B-C", "ABCD", "message 246"},
    // A ring: one branch hangs below the other, unless that may lack rows.
    {"A1 B2 C3 D4", "A-B A-C B-D C-D", "ABCD", "A {B[A=B] {C[A=C] {D[B=D C=D]}}}"},
    {"A1 B2 C3 D4", "A>B A-C B>D C>D", "ABCD", "A {C[A=C] {B?[A=B] {D?[B=D C=D]}}}"},
    {"A1 B2 C3 D4", "A>B A>C B>D C>D", "ABCD", "message 246"},
    {"A1 B2 C3", "A-B B>C A>B", "ABC", "message 246"},
    // Joins of the engine's own keep all rows, whichever way they are drawn.
    {"A1 B2 C3", "A|B C|A", "ABC", "A {B?[A=B]} {C?[C=A]}"},
    {"A1 B2 C3", "A|B B-C", "ABC", "A {B?[A=B] {C[B=C]}}"},
    // Tables that no links connect
    {"A1 B1", "", "AB", "A {B?[]}"},
    {"A1 B2 C3 D3", "C-D", "ABCD", "(C D on C=D) {A?[]} {B?[]}"},
};
INSTANTIATE_TEST_SUITE_P(SeveralConnections, TableNodes, testing::ValuesIn(severalConnections));

TEST(TableNodes, EnforcedJoinsBringTheirTables) {
  struct EnforcedCase {
    QETableJoinEnforcedEnum enforced;
    const char* wanted;
    const char* plan;
  };
  for (const EnforcedCase& enforcedCase : {
           EnforcedCase{QETableJoinEnforcedBoth, "AB", "((A B on A=B) C on B=C)"},
           EnforcedCase{QETableJoinEnforcedTo, "AB", "((A B on A=B) C on B=C)"},
           EnforcedCase{QETableJoinEnforcedFrom, "AB", "(A B on A=B)"},
           EnforcedCase{QETableJoinEnforcedFrom, "C", "(B C on B=C)"},
           EnforcedCase{QETableJoinEnforcedTo, "C", "C"},
       }) {
    TableGraph graph = parse("A1 B1 C1", "A-B B-C");
    graph.links[1].enforced = enforcedCase.enforced;
    EXPECT_EQ(plan(graph, enforcedCase.wanted), enforcedCase.plan) << enforcedCase.enforced;
  }
}

TEST(TableNodes, FollowWhatTheirConnectionCanJoin) {
  TableGraph graph = parse("A1 B2 C2", "A-B A-C");
  graph.connections[2].joinsExternally = true;
  EXPECT_EQ(plan(graph, "ABC"), "A {(B C on )[A=C A=B]}");

  graph = parse("A1 B1", "A-B");
  graph.tables[1].isLinkable = false;
  EXPECT_EQ(plan(graph, "AB"), "A {B[A=B]}");

  EXPECT_EQ(plan(parse("A1 B2 C3", "A-B B>C"), "ABC", true), "((A B on A=B) C on B=C)");
}

}  // namespace
