#pragma once

#include <tvqe/report_engine.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "planner/table_nodes.h"

namespace tv {

// A report's tables and joins, numbered, and back again.
class ReportGraph {
 public:
  // Throws QEException.
  ReportGraph(IReportFields& requiredFields, IReportTableJoins& joins);

  const TableGraph& tables() const { return graph_; }
  TableSet wantedTables() const;

  // A join comes before those that make its sides.
  ComPtr<IReportTableJoins> toTableJoins(const TableNode& node) const;

 private:
  struct Link {
    ComPtr<IReportTableJoin> join;
    ComPtr<IUnknown> from;
    ComPtr<IUnknown> to;
  };

  void addRequiredField(IUnknown& field);
  void addJoin(IReportTableJoin& join);
  std::size_t numberOf(const std::u16string& alias);
  // A report may have several objects for one field of a table: the first stands for all of them.
  ComPtr<IUnknown> firstOf(std::size_t table, ComPtr<IUnknown> field);

  void write(const TableNode& node, IReportTableJoins& joins) const;
  void write(const TableJoin& join, IReportTableJoins& joins) const;
  ComPtr<IReportFieldLink> toFieldLink(const JoinCondition& condition) const;

  TableGraph graph_;
  std::size_t wantedCount_ = 0;
  std::vector<Link> links_;                                                   // as in the graph
  std::unordered_map<std::u16string, std::size_t> tableNumbers_;              // by alias
  std::vector<std::unordered_map<std::u16string, ComPtr<IUnknown>>> fields_;  // by table and name
};

}  // namespace tv
