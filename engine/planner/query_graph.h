#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "criteria/source_abilities.h"
#include "planner/table_joins.h"
#include "query/query_parts.h"

namespace tv {

// A query's tables, links and connections, numbered, and back again.
class QueryGraph {
 public:
  // Throws QEException.
  QueryGraph(const QueryParts& query, const SessionLink& session);

  const TableGraph& tables() const { return graph_; }
  TableSet wantedTables() const;
  const ComPtr<IQETable>& table(std::size_t number) const { return tables_[number]; }
  // These have the number of the named one.
  const std::vector<SameTable>& sameTables() const { return sameTables_; }
  const ComPtr<IQEConnection>& connectionOf(std::size_t table) const;
  const SourceAbilities& abilitiesOf(std::size_t table) const;

  // Tables that the plan doesn't know get higher numbers.
  std::size_t numberOf(const ComPtr<IQETable>& table);
  // The tables that a field reads from; none for an expression without tables.
  const std::vector<std::size_t>& tablesOf(IQEField* field);
  // From and to, as the link was given or as the condition has them.
  std::pair<ComPtr<IQEField>, ComPtr<IQEField>> fieldsOf(std::size_t link) const;
  std::pair<ComPtr<IQEField>, ComPtr<IQEField>> fieldsOf(const JoinCondition& condition) const;

  ComPtr<IQEJoinNode> toJoinNode(const TableJoin& join) const;
  // Null without conditions.
  ComPtr<IQELinkNode> toLinkNode(const std::vector<JoinCondition>& conditions) const;

 private:
  struct Connection {
    ComPtr<IQEConnection> connection;
    SourceAbilities abilities;
  };

  std::size_t numberOf(ComPtr<IQEConnection> connection);
  std::size_t endOf(IQEField* field);

  void uniteSameTables();

  const SessionLink& session_;
  const ComPtr<CQELinks> links_;
  TableGraph graph_;
  std::vector<std::size_t> wanted_;
  std::vector<ComPtr<IQETable>> tables_;
  std::vector<SameTable> sameTables_;
  std::vector<Connection> connections_;
  std::unordered_map<IUnknown*, std::size_t> tableNumbers_;
  std::unordered_map<IUnknown*, std::vector<std::size_t>> fieldTables_;
};

}  // namespace tv
