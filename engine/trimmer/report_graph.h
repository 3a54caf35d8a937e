#pragma once

#include <tvqe/report_engine.h>

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "planner/table_nodes.h"

namespace tv {

// A report's tables and joins, numbered, and back again.
class ReportGraph {
 public:
  // Has all tables, but no links yet. Both throw QEException.
  ReportGraph(IReportFields& requiredFields, IReportTableJoins& joins);
  void addLinks();

  const TableGraph& tables() const { return graph_; }
  TableSet wantedTables() const;

  // A join comes before those that make its sides.
  ComPtr<IReportTableJoins> toTableJoins(const TableNode& node) const;

 private:
  struct Join {
    TableLink tables;  // with the type and the enforcement that all its links share
    ComPtr<IReportFieldLinks> links;
  };
  struct Link {
    ComPtr<IUnknown> from;
    ComPtr<IUnknown> to;
  };

  void addRequiredField(IUnknown& field);
  void addJoin(IReportTableJoin& join);
  std::size_t numberOf(const std::u16string& alias);
  // The table of the field's own alias, where the report names that.
  std::optional<std::size_t> ownTableOf(const ComPtr<IUnknown>& field) const;
  // A report may have several objects for one field of a table: the first stands for all of them.
  ComPtr<IUnknown> firstOf(std::size_t table, ComPtr<IUnknown> field);

  void write(const TableNode& node, IReportTableJoins& joins) const;
  void write(const TableJoin& join, IReportTableJoins& joins) const;
  void write(QEJoinTypeEnum type, std::span<const JoinCondition> conditions, IReportTableJoins& joins) const;
  Link fieldsOf(const JoinCondition& condition) const;
  ComPtr<IReportFieldLink> toFieldLink(const JoinCondition& condition) const;

  TableGraph graph_;
  std::size_t wantedCount_ = 0;
  std::vector<Join> joins_;
  std::vector<std::u16string> aliases_;                                       // by table
  std::vector<Link> links_;                                                   // as in the graph
  std::unordered_map<std::u16string, std::size_t> tableNumbers_;              // by alias
  std::vector<std::unordered_map<std::u16string, ComPtr<IUnknown>>> fields_;  // by table and name
};

}  // namespace tv
