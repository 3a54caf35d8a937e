/*
 * Builds the definition that a driver gets for a query, along with the maps that lead from the
 * host's objects to the driver's records. The tables come first, because joins, fields, sorts,
 * groups and selections are described by looking up their table records. Records are built in
 * owning lists and then released into the definition, so a failure on the way throws before a
 * half-filled list is handed over. A Preparation serves for one run, which moves its result out.
 */
#include "query/prepare_query.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "criteria/driver_range_info.h"
#include "criteria/join_trees.h"
#include "query/cqe_top_n_info.h"
#include "query/query_walks.h"
#include "session/tables/cqe_table.h"

namespace tv {

namespace {

// One query on its way to the driver.
class Preparation {
 public:
  Preparation(const QueryParts& query, const SessionRef& session)
      : query_(query), session_(session), definition_(*prepared_.definition) {}

  PreparedQuery run() {
    prepared_.type = query_.type;
    prepared_.commandText = query_.commandText;
    prepared_.options = query_.options;
    // The criteria for rows travel as the host's own tree; those for groups are converted in
    // addOrders().
    prepared_.criteria = query_.rangeInfo;
    prepared_.parameterValues = query_.parameterInputValues;
    prepared_.evaluatesCriteria = query_.evaluateCriteriaInEngine;

    addTables();
    addJoins();
    addFields();
    addOrders();
    addParameters();
    definition_.selectDistinct = query_.selectDistinctRecords;
    return std::move(prepared_);
  }

 private:
  void addTables() {
    UniqueObjects<IQETable> named;
    // Tables of the join tree count even if no field of theirs is read, as the tree's records are
    // looked up among these.
    for (const auto& table : CollectQueryTables(query_, true)) {
      // An object listed in sameTables is replaced by its named one, so two objects for one table
      // yield a single record.
      const auto same = std::ranges::find(query_.sameTables, table, &SameTable::table);
      named.add(same == query_.sameTables.end() ? table : same->named);
    }
    prepared_.usedTables = named.objects();
    const auto& tables = prepared_.usedTables;
    std::vector<Owned<DbTableInfo>> records;
    for (const auto& table : tables) records.push_back(TableToDbTableInfo(table.get()));
    definition_.tables = releaseList(std::move(records), definition_.nTables);
    // Pairs objects and records by index, which must happen before addJoins() reorders the
    // records. The map survives that, since it holds the records and not their positions.
    for (std::size_t i = 0; i < tables.size(); ++i) prepared_.tables.emplace(tables[i].get(), definition_.tables[i]);
    // Maps the other object of a pair to the same record. If B is named as A, the definition has
    // one table, while the map and usedTables have both A and B.
    for (const auto& [table, named] : query_.sameTables) {
      const auto record = prepared_.tables.find(named.get());
      if (record == prepared_.tables.end()) continue;  // it is in another part of the host's query
      prepared_.tables.emplace(table.get(), record->second);
      prepared_.usedTables.push_back(table);
    }
  }

  // Drivers get the tables in the order of the join tree when it has all of them.
  void addJoins() {
    if (!query_.joinInfo) return;
    definition_.joinTree = BuildDbJoinTree(query_.joinInfo.get(), session_, prepared_.tables).release();
    std::vector<DbTableInfo*> walked;
    // Any status but DbErr_NoError ends the walk. Should it end early, the list is too short and
    // the check below leaves the order alone.
    DbTableInfo* table = nullptr;
    for (DbErr status = DbJoinTreeFirstTable(*definition_.joinTree, table); status == DbErr_NoError;
         status = DbJoinTreeWalkTables(*definition_.joinTree, table))
      walked.push_back(table);
    const std::span tables(definition_.tables, definition_.nTables);
    // The definition owns the records, so the copy is allowed just when it keeps each of them
    // exactly once. With records A, B, C a walk of C, A, B is taken over, but one of C, A would
    // lose B and is ignored.
    if (std::ranges::is_permutation(walked, tables)) std::ranges::copy(walked, tables.begin());
  }

  void addFields() {
    const CQEFields& required = *query_.requiredFields;
    for (std::size_t i = 0; i < required.size(); ++i) prepared_.fields.emplace_back(required.item(i));
    // For a query on tables, the field record at k describes fields[readingOrder[k]], while the
    // fields themselves stay in the host's order.
    std::vector<std::size_t>& order = prepared_.readingOrder;
    order.resize(prepared_.fields.size());
    std::iota(order.begin(), order.end(), 0);
    if (query_.type == QueryType_Tables) {
      // Moves memo and blob fields to the end and keeps the order otherwise: memo, name, blob,
      // number becomes 1, 3, 0, 2.
      std::ranges::stable_partition(order, [&](std::size_t i) { return !isLong(prepared_.fields[i].get()); });
    }

    std::vector<Owned<DbFieldInfo>> records;
    for (const std::size_t i : order) records.push_back(describe(prepared_.fields[i].get()));
    definition_.fields = releaseList(std::move(records), definition_.fieldCount);
    if (query_.type == QueryType_StoredProcedure) sortAsProcedureReturnsThem();
  }

  static bool isLong(IQEField* field) {
    const QEValueTypeEnum type = ask(field, &IQEField::get_DataType, QEUnknownValue);
    return type == QEMemoValue || type == QEBlobValue;
  }

  // For hosts, too. Fields that the procedure doesn't have come with its first one.
  void sortAsProcedureReturnsThem() {
    std::unordered_map<std::u16string, std::size_t> positions;
    // The loop ends after one table, so the columns of the first one decide.
    for (const auto& table : CollectQueryTables(query_, false)) {
      ComPtr<IQEFields> fields;
      ThrowIfFailed(table->get_Fields(fields.put()));
      // A repeated name keeps its first position and uses up no number: A, B, A, C gives A 0, B 1
      // and C 2.
      for (const auto& field : itemsOf<IQEField>(fields.get()))
        positions.emplace(ask(field.get(), &IQEField::get_Name), positions.size());
      break;
    }
    const auto positionOf = [&](const ComPtr<IQEField>& field) {
      const auto found = positions.find(ask(field.get(), &IQEField::get_Name));
      // An unknown field shares position 0 with the first column, and the stable sort leaves such
      // ties in their order. If the procedure has A, B and the query requires B, X, A, the result
      // is X, A, B.
      return found == positions.end() ? 0 : found->second;
    };
    std::ranges::stable_sort(prepared_.fields, {}, positionOf);
  }

  void addOrders() {
    std::vector<Owned<DbSortField>> sorts;
    for (std::size_t i = 0; i < query_.sortFields->size(); ++i) {
      IQESortField* const sort = query_.sortFields->item(i);
      Owned<DbSortField>& record = sorts.emplace_back();
      // Sorts and groups get field records of their own, even for a field that is already among
      // the required ones, so each list can be released separately.
      record->field = describe(ask(sort, &IQESortField::get_Field).get()).release();
      record->ascending = ask(sort, &IQESortField::get_Ascending, VARIANT_TRUE) != VARIANT_FALSE;
    }
    definition_.sorts = releaseList(std::move(sorts), definition_.sortCount);

    std::vector<Owned<DbGroupField>> groups;
    for (std::size_t i = 0; i < query_.groupFields->size(); ++i)
      groups.emplace_back()->field = describe(query_.groupFields->item(i)).release();
    definition_.groups = releaseList(std::move(groups), definition_.groupCount);
    if (query_.groupRangeInfo) {
      definition_.groupSelection = BuildDriverRangeInfo(query_.groupRangeInfo.get(), session_, prepared_.tables,
                                                        query_.parameterInputValues.get())
                                       .release();
    }

    std::vector<Owned<DbTopNInfo>> topNs;
    for (std::size_t i = 0; i < query_.topNInfos->size(); ++i)
      topNs.push_back(BuildDbTopNInfo(query_.topNInfos->item(i), prepared_.tables));
    definition_.topNs = releaseList(std::move(topNs), definition_.topNCount);
  }

  void addParameters() {
    DriverParameterValues records = ParameterValuesToDriver(query_.parameterInputValues.get(), session_);
    // Without values the definition keeps its initial state and gets no parameters.
    if (records.values.empty()) return;
    definition_.parameters = releaseList(std::move(records.parameters), definition_.parameterCount);
    definition_.parameterValues = newList<DbValue>(records.values.size());
    // A parameter without a value leaves its slot untouched instead of closing the gap, so the
    // values after it keep their index.
    for (std::size_t i = 0; i < records.values.size(); ++i)
      if (records.values[i]) definition_.parameterValues[i] = records.values[i]->release();
  }

  Owned<DbFieldInfo> describe(IQEField* field) const { return MakeDbFieldInfo(field, prepared_.tables); }

  const QueryParts& query_;
  const SessionRef& session_;
  PreparedQuery prepared_;
  // Refers into prepared_, so it has to be declared after it: members are initialised in the order
  // of their declaration.
  DbQueryDefinition& definition_;
};

}  // namespace

PreparedQuery PrepareQuery(const QueryParts& query, const SessionRef& session) {
  return Preparation(query, session).run();
}

}  // namespace tv
