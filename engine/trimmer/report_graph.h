#pragma once

#include <tvqe/report_engine.h>

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "planner/table_joins.h"

namespace tv {

// A report's tables and joins, numbered for the planner.
class ReportGraph {
 public:
  // Has all tables, but no links yet. Both throw QEException.
  ReportGraph(IReportFields& requiredFields, IReportTableJoins& joins);
  void addLinks();

  // In the report's order. Without the others the planner makes the same query.
  std::vector<ComPtr<IReportTableJoin>> neededJoins() const;

 private:
  struct Join {
    ComPtr<IReportTableJoin> join;
    ComPtr<IReportFieldLinks> fieldLinks;
    TableLink tables;  // with the type and the enforcement that all its links share
    std::vector<TableLink> links;
  };
  using Joins = std::vector<const Join*>;

  void addRequiredField(IUnknown& field);
  void addJoin(IReportTableJoin& join);
  std::size_t numberOf(const std::u16string& alias);
  // The table of the field's own alias, where the report names that.
  std::optional<std::size_t> ownTableOf(IUnknown& field) const;
  // In the planner's order.
  std::vector<std::size_t> tablesReadWith(const Joins& joins) const;

  std::unordered_map<std::u16string, std::size_t> tableNumbers_;  // by alias
  std::size_t wantedCount_ = 0;
  std::vector<Join> joins_;
};

}  // namespace tv
