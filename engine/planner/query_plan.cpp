/*
 * Makes the plan of a query: a tree of nodes with a partial query each, and the work that is left
 * for the rows they give. The tables are split first and each node is recorded as a Place, through
 * which fields, criteria, sort orders and parameter values find the node that has their tables.
 * Record criteria are handed out before grouping, arrangement and fields are settled, since these
 * depend on which tests the sources were given. What no single node can do goes into the plan's
 * record selection and arrangement if rows are joined.
 */
#include "planner/query_plan.h"

#include <algorithm>
#include <deque>

#include "core/command_text.h"
#include "core/messages.h"
#include "criteria/range_info_copy.h"
#include "criteria/range_info_walks.h"
#include "criteria/settled_criteria.h"
#include "driverkit/settings.h"
#include "planner/query_graph.h"
#include "planner/table_nodes.h"
#include "query/query_walks.h"

namespace tv {

namespace {

QueryType queryTypeOf(IQETable* table) {
  switch (ask(table, &IQETable::get_Type)) {
    case QETableType_BaseTable:
    case QETableType_View:
    case QETableType_SystemTable:
    case QETableType_Synonym:
    case QETableType_Alias:
      return ask(table, &IQETable::get_IsLinkable) ? QueryType_Tables : QueryType_UnlinkableTable;
    case QETableType_StoredProc:
      return QueryType_StoredProcedure;
    case QETableType_RowsetTable:
      return IsCommand(ask(table, &IQETable::get_RowsetCommandText)) ? QueryType_CommandText : QueryType_AttachToRowset;
    default:
      return QueryType_None;
  }
}

// The last argument is the order that the node has so far; a join type without an order of its own
// leaves it unchanged.
QEChildLookupOrderEnum lookupOrderOf(QEJoinTypeEnum joinType, QEChildLookupOrderEnum otherwise) {
  constexpr std::size_t settingCapacity = 512;
  switch (joinType) {
    case QEParallelJoin:
      // Only the exact text 1 chooses the compatible order; with any other value the lookup is the
      // plain one.
      return ReadDatabaseRegistryValue(std::u16string(settingsKey) + u"\\Database", u"QueryEngine",
                                       u"AllAtOnce_BackwardCompatible", settingCapacity) == u"1"
                 ? QEChildLookup_AllAtOnce_BackwardCompatible
                 : QEChildLookup_AllAtOnce;
    case QESeriesJoin:
      return QEChildLookup_OneAtATime;
    case QEProductJoin:
      return QEChildLookup_AllCombinations;
    default:
      return otherwise;
  }
}

// Gives each part of a query to the node that can answer it. A part without a node is left out.
class Planner {
 public:
  Planner(const QueryParts& query, const SessionRef& session, const PlanOptions& options)
      : query_(query),
        session_(session),
        options_(options),
        link_(SessionLink::counted(session.get())),
        graph_(query, link_) {}

  // Can be called once for a planner, since it moves the plan out at the end.
  QueryPlan run() {
    // The places refer into this tree, so it has to live until the last step is done.
    const auto tables = splitTables();
    if (!tables) return {};
    // Sized by the tables known at this point. A table numbered later lies beyond the end, and
    // placeOf then finds no place for it.
    placeOfTable_.assign(graph_.tables().tables.size(), nullptr);
    plan_.root = makeNode(*tables, false);
    addRecordSelection();
    // Has to follow the record selection: criteria that a source can't test rule out grouping and
    // summaries there.
    if (options_.refusesGroups && (!canGroup() || !canSummarize()))
      throw QEException(QE_E_GROUPING, message::groupingNotPossible);
    // Has to precede the fields: those that joined rows are sorted by must be read, and sort
    // fields go to the sources only if the order stays empty here.
    addArrangement();
    addRequiredFields();
    addOtherFields();
    addParameterValues();
    addGroupSelection();
    addTopN();
    addOptions();
    return std::move(plan_);
  }

 private:
  // What planning needs to know of a node beside the node itself. The reference to the node stays
  // valid when its owner is moved into the parent's children, since a unique_ptr moves without
  // moving its object.
  struct Place {
    QueryNode& node;
    const TableNode& tables;
    SourceAbilities abilities;
    bool mayLackRows;  // an outer join leads to it
    FieldSet requiredFields{};

    QueryParts& query() { return node.query->parts(); }
  };

  // ---- The nodes ----

  std::unique_ptr<TableNode> splitTables() {
    try {
      return tv::splitTables(graph_.tables(), graph_.wantedTables(), options_.ignoreConnections);
    } catch (const UnsupportedJoin& error) {
      // The split works with numbers alone, so the link's number is led back to its two fields,
      // which are named in brackets after the message.
      const auto nameOf = [](const ComPtr<IQEField>& field) { return ask(field.get(), &IQEField::get_FullName); };
      const auto [from, to] = graph_.fieldsOf(error.link());
      const std::u16string text = loadMessage(error.messageId(), session_->getLanguageCode()) + u" (" + nameOf(from) +
                                  u" - " + nameOf(to) + u")";
      throw QEException(RaiseErrorObject(session_, error.result(), text));
    }
  }

  std::unique_ptr<QueryNode> makeNode(const TableNode& tables, bool mayLackRows) {
    auto node = std::make_unique<QueryNode>();
    // The last table stands for all of the node's tables: its connection and its source's
    // abilities are taken for the whole node.
    const std::size_t lastTable = tables.tables.back();
    node->connection = graph_.connectionOf(lastTable);
    node->query = make<CQEQueryInfo>(link_);
    // Entered before the children are made, so the root is at the front. The pointers in
    // placeOfTable_ need a container that leaves its elements where they are when it grows at the
    // end, as a deque does and a vector doesn't.
    places_.push_back({*node, tables, graph_.abilitiesOf(lastTable), mayLackRows});
    for (const std::size_t table : tables.tables) placeOfTable_[table] = &places_.back();

    QueryParts& query = node->query->parts();
    query.sameTables = graph_.sameTables();
    const ComPtr<IQETable>& onlyTable = graph_.table(lastTable);
    // Without a join the node has a single table, and only then does onlyTable tell what kind of
    // query it is.
    query.type = tables.join ? QueryType_Tables : queryTypeOf(onlyTable.get());
    if (tables.join) {
      query.joinInfo = graph_.toJoinNode(*tables.join);
    } else if (ask(onlyTable.get(), &IQETable::get_Type) == QETableType_RowsetTable) {
      node->rowsetTable = onlyTable;
    }
    node->parentLinks = graph_.toLinkNode(tables.parentLinks);
    node->doOuterJoinWithParent = tables.keepsParentRows;
    for (const auto& child : tables.children) {
      // A node has one lookup order for all its children, and the last child with an order of its
      // own decides. A series join followed by a product join gives all combinations; followed by
      // an inner join it stays one at a time.
      node->childLookupOrder = lookupOrderOf(child->parentJoin, node->childLookupOrder);
      // Below an outer join the whole branch may lack rows, whatever joins follow further down.
      node->children.push_back(makeNode(*child, mayLackRows || child->keepsParentRows));
    }
    return node;
  }

  // Null means that no node can give the field, and callers mostly pass such a field over. The
  // tables decide for database fields and expressions, and a summary goes where the field that it
  // sums up is.
  Place* placeOf(IQEField* field) {
    switch (ask(field, &IQEField::get_FieldKind)) {
      case QEFieldKind_Database:
        return placeOf(graph_.tablesOf(field));
      case QEFieldKind_Expression: {
        const std::vector<std::size_t>& tables = graph_.tablesOf(field);
        if (!tables.empty()) return placeOf(tables);
        const auto connection = ask(query<IQEExpressionField>(field).get(), &IQEExpressionField::get_Connection);
        // Without tables just the connection is left to go by. The first node that uses it takes
        // the expression.
        const auto found =
            std::ranges::find_if(places_, [&](const Place& place) { return place.node.connection == connection; });
        return found == places_.end() ? nullptr : &*found;
      }
      case QEFieldKind_SummaryField:
        return placeOf(ask(query<IQESummaryField>(field).get(), &IQESummaryField::get_SummarizedField).get());
      default:
        return nullptr;
    }
  }
  Place* placeOf(const std::vector<std::size_t>& tables) {
    Place* place = nullptr;
    for (const std::size_t table : tables) {
      // The number may come from a table that was added after the nodes were made, hence the test
      // against the size.
      Place* const next = table < placeOfTable_.size() ? placeOfTable_[table] : nullptr;
      // A node can't read another one's tables beside its own: every row would come many times.
      if (place && next != place) throw QEException(QE_E_JOIN, message::manyToOneLinks);
      place = next;
    }
    return place;
  }

  // ---- Which rows ----

  ComPtr<IQERangeInfoNode> settled(const ComPtr<IQERangeInfoNode>& criteria) const {
    const auto valueOf = [&](IQEParameter* parameter) { return query_.parameterInputValues->valueOf(parameter); };
    return SettleCriteria(criteria.get(), valueOf, options_.caseSensitiveStringData, session_);
  }

  void addRecordSelection() {
    if (const auto criteria = settled(query_.rangeInfo)) distribute(criteria.get(), 0);
  }

  // What no source can answer alone is tested on joined rows. Nothing else is, since sources may compare texts in
  // their own way: what one has left out for another reason than the engine's would be in no result.
  void distribute(IQERangeInfoNode* criteria, int level) {
    // Criteria with one place go there whole. An And without one is split, since each part has to
    // hold by itself; an Or isn't. With A and B on two nodes, A.x = 1 And (A.y = 2 Or B.z = 3)
    // sends the first part to A's node and leaves the Or for the joined rows.
    Place* const place = placeOfCriteria(criteria);
    if (!place && ask(criteria, &IQERangeInfoNode::get_NodeType) == QERange_AndNode) {
      for (const auto& part : childNodesOf(criteria)) distribute(part.get(), nextTreeLevel(level));
    } else if ((!place || !select(*place, criteria)) && options_.joinsRows) {
      addCriteria(plan_.recordSelection, criteria);
    }
  }

  void addCriteria(ComPtr<IQERangeInfoNode>& selection, IQERangeInfoNode* criteria) {
    // Appending changes the tree that it is called on, so the selection is built from copies and
    // not from the criteria passed in.
    const auto part = CopyRangeInfoTree(criteria, session_);
    if (selection) {
      ThrowIfFailed(selection->AppendANDedCriteria(part.get()));
    } else {
      selection = part;
    }
  }

  // The node that has all fields of the criteria. The root sees to those that no row meets.
  Place* placeOfCriteria(IQERangeInfoNode* criteria) {
    FieldSet fields;
    CollectRangeInfoFields(criteria, fields, false);
    if (fields.objects().empty()) return &places_.front();
    Place* place = nullptr;
    for (const auto& field : fields.objects()) {
      Place* const next = placeOf(field.get());
      // Fields at two nodes mean that neither can test the criteria alone.
      if (place && next != place) return nullptr;
      place = next;
    }
    return place;
  }

  // False when only joined rows can be tested.
  bool select(Place& place, IQERangeInfoNode* criteria) {
    if (place.mayLackRows && options_.joinsRows) {
      // A parent's row without a match would pass for one whose matches failed the test.
      if (FindRangeInfoFeatures(criteria).hasNullTest) return false;
      // If the test is Child.x > 5 and a parent has children with 1 and 2, the source gives no
      // child, just as for a parent without any. Neither parent belongs in the result, so a row is
      // demanded here.
      place.node.mustHaveRow = true;
    }
    addCriteria(place.query().rangeInfo, criteria);
    return true;
  }

  static bool canSelect(Place& place) {
    const QueryParts& query = place.query();
    // Tests are left to a source only for a query of tables; what a procedure, a command or a
    // rowset gives is tested afterwards.
    return !query.rangeInfo || (query.type == QueryType_Tables && place.abilities.canTest(query.rangeInfo.get()));
  }
  // Whether nothing is left to do with the rows that the place's source gives.
  static bool isAnsweredAtOnce(Place& place) { return place.query().type == QueryType_Tables && canSelect(place); }
  // Rows have to be tested before they are grouped. If the engine still had to drop some, the
  // source would already have counted them in its groups.
  bool canGroup() {
    Place& root = places_.front();
    return query_.groupFields->size() == 0 ||
           (places_.size() == 1 && root.abilities.grouping && isAnsweredAtOnce(root));
  }
  // Joined with the rows of other sources, a sum would come in parts.
  bool canSummarize() {
    return std::ranges::all_of(itemsOf<IQEField>(query_.requiredFields.get()), [this](const ComPtr<IQEField>& field) {
      if (ask(field.get(), &IQEField::get_FieldKind) != QEFieldKind_SummaryField) return true;
      if (options_.joinsRows && places_.size() > 1) return false;
      Place* const place = placeOf(field.get());
      // A summary without a place is no obstacle, as it isn't asked of any node.
      return !place || (place->abilities.summaries && isAnsweredAtOnce(*place));
    });
  }

  void addGroupSelection() {
    auto criteria = settled(query_.groupRangeInfo);
    if (!criteria) return;
    Place* const place = placeOfCriteria(criteria.get());
    // Criteria over fields of several nodes have no place. They are an error if groups are
    // refused, and are left out otherwise.
    if (place) place->query().groupRangeInfo = std::move(criteria);
    else if (options_.refusesGroups) throw QEException(E_FAIL);
  }

  // ---- Order, doubles and number of rows ----

  // A source sorts and counts what it gives. Of a flat result that is only a part, unless there is but one source, and
  // what isn't made of tables it gives as it is.
  bool arrangesRows() {
    const bool isWhole = places_.size() == 1;
    // A lone procedure is arranged here and a lone query of tables by its source. Several nodes
    // are arranged here if their rows are joined; otherwise each source arranges its own.
    return isWhole ? places_.front().query().type != QueryType_Tables : options_.joinsRows;
  }

  void addArrangement() {
    if (!arrangesRows()) return;
    RowArrangement& arrangement = plan_.arrangement;
    Place& root = places_.front();
    // Stays true while the sort fields that have a place are all the root's. An order by two root
    // fields is then cleared below and goes to the root's source, while one by a root field and a
    // child's field is kept here as a whole.
    bool isOrderOfRoot = root.query().type == QueryType_Tables;
    for (std::size_t i = 0; i < query_.sortFields->size(); ++i) {
      IQESortField* const sort = query_.sortFields->item(i);
      auto field = ask(sort, &IQESortField::get_Field);
      Place* const place = placeOf(field.get());
      if (!place) continue;
      isOrderOfRoot = isOrderOfRoot && place == &root;
      const bool isAscending = ask(sort, &IQESortField::get_Ascending, VARIANT_TRUE) != VARIANT_FALSE;
      arrangement.order.push_back({std::move(field), isAscending});
    }
    // Joined rows keep the order of the root's.
    if (isOrderOfRoot) arrangement.order.clear();
    // Fields without a place are in no row, so they can't tell rows apart.
    if (query_.selectDistinctRecords) {
      for (std::size_t i = 0; i < query_.requiredFields->size(); ++i)
        if (placeOf(query_.requiredFields->item(i)))
          arrangement.distinctFields.emplace_back(query_.requiredFields->item(i));
    }
    // The limit belongs to the finished rows. In this case addOptions lets the sources read all
    // their records, since a limit there would cut rows off before they are joined, sorted or
    // freed of doubles.
    if (!query_.options->readsAllRecords)
      arrangement.maximumRows = ask(query_.options->hostOptions.get(), &IQEQueryOptions::get_MaxRecordsToRead);
  }

  // ---- Which fields ----

  void require(IQEField* field) {
    if (Place* const place = placeOf(field)) place->requiredFields.add(ComPtr<IQEField>(field));
  }

  // The fields are first gathered at their places and copied into the partial queries at the end,
  // since links, sorting and tests can all ask for further ones. The order of these steps sets the
  // order of the fields.
  void addRequiredFields() {
    for (std::size_t i = 0; i < query_.requiredFields->size(); ++i) require(query_.requiredFields->item(i));
    for (const Place& place : places_) requireLinkFields(place);
    for (const auto& [field, isAscending] : plan_.arrangement.order) require(field.get());
    requireTestedFields(plan_.recordSelection.get());
    for (Place& place : places_) {
      QueryParts& query = place.query();
      // If the engine has to test a node's rows, the fields in the criteria must be read as well,
      // even those that the query didn't ask for.
      query.evaluateCriteriaInEngine = !canSelect(place);
      if (query.evaluateCriteriaInEngine) requireTestedFields(query.rangeInfo.get());
    }
    for (Place& place : places_) {
      for (const auto& field : place.requiredFields.objects()) place.query().requiredFields->addObject(field.get());
    }
  }
  void requireTestedFields(IQERangeInfoNode* criteria) {
    FieldSet fields;
    CollectRangeInfoFields(criteria, fields, false);
    for (const auto& field : fields.objects()) require(field.get());
  }
  // Hosts see the fields in this order.
  void requireLinkFields(const Place& place) {
    // The field itself decides which node reads it, so this may add to another place than the one
    // being visited.
    const auto requireFrom = [&](const JoinCondition& link) { require(graph_.fieldsOf(link).first.get()); };
    for (const auto& child : place.tables.children) {
      for (const JoinCondition& link : child->parentLinks) {
        if (placeOfTable_[link.from] != placeOfTable_[child->tables.front()]) requireFrom(link);
      }
    }
    const std::vector<JoinCondition>& links = place.tables.parentLinks;
    // With links 1 and 2 to the parent, the near ends are required as 2, 1 and then the far ends
    // as 1, 2.
    for (auto link = links.rbegin(); link != links.rend(); ++link) require(graph_.fieldsOf(*link).second.get());
    std::ranges::for_each(links, requireFrom);
  }

  void addOtherFields() {
    for (std::size_t i = 0; i < query_.detailFields->size(); ++i) {
      IQEField* const field = query_.detailFields->item(i);
      if (Place* const place = placeOf(field)) place->query().detailFields->addObject(field);
    }
    for (std::size_t i = 0; i < query_.sortFields->size(); ++i) {
      IQESortField* const sort = query_.sortFields->item(i);
      const auto field = ask(sort, &IQESortField::get_Field);
      // Either the plan sorts or the sources do: once the arrangement has an order, no source gets
      // a sort field.
      Place* const place = plan_.arrangement.order.empty() ? placeOf(field.get()) : nullptr;
      const VARIANT_BOOL isAscending = ask(sort, &IQESortField::get_Ascending, VARIANT_TRUE);
      if (place) ThrowIfFailed(place->query().sortFields->Add(field.get(), isAscending));
    }
    for (std::size_t i = 0; i < query_.groupFields->size(); ++i) {
      IQEField* const field = query_.groupFields->item(i);
      if (Place* const place = placeOf(field)) place->query().groupFields->addObject(field);
    }
  }

  // ---- The rest ----

  void addParameterValues() {
    for (Place& place : places_) {
      // Defaults are put in for all tables of a node before the values that the query gives are
      // added.
      for (const std::size_t table : place.tables.tables) {
        const auto parameters = ask(graph_.table(table).get(), &IQETable::get_Parameters);
        if (!parameters) continue;
        for (const auto& parameter : itemsOf<IQEParameter>(parameters.get())) {
          // Nobody asked for a default of another type, which is passed over.
          const Variant value = ask(parameter.get(), &IQEParameter::get_DefaultValue);
          place.query().parameterInputValues->addObject(make<CQEParameterValue>(link_, parameter.get(), value).get());
        }
      }
    }
    for (std::size_t i = 0; i < query_.parameterInputValues->size(); ++i) {
      IQEParameterValue* const value = query_.parameterInputValues->item(i);
      const auto parameter = ask(value, &IQEParameterValue::get_Parameter);
      const auto table = ask(parameter.get(), &IQEParameter::get_table);
      if (!table) continue;
      // A table that the plan doesn't know gets a new number here and so has no place. Its value
      // goes to the root, unless that is a procedure.
      Place* place = placeOf({graph_.numberOf(table)});
      if (!place && places_.front().query().type != QueryType_StoredProcedure) place = &places_.front();
      if (!place || (place->query().type == QueryType_StoredProcedure && isLost(parameter.get()))) continue;
      const Variant given = ask(value, &IQEParameterValue::get_Value);
      ThrowIfFailed(place->query().parameterInputValues->Add(parameter.get(), given));
    }
  }

  // Only the root can tell which groups are the largest ones.
  void addTopN() {
    Place& root = places_.front();
    for (std::size_t i = 0; i < query_.topNInfos->size(); ++i) {
      IQETopNInfo* const info = query_.topNInfos->item(i);
      ComPtr<IQEField> group;
      ThrowIfFailed(info->get_GroupField(group.put()));
      Place* const place = placeOf(group.get());
      if (!place) continue;
      const auto summary = summaryFieldOf(info);
      // The first entry whose group or summary isn't the root's ends the handing over, for the
      // entries after it too; those already added stay.
      if (place != &root || (summary && placeOf(summary.get()) != &root)) return;
      root.query().topNInfos->addObject(info);
    }
  }

  void addOptions() {
    for (Place& place : places_) {
      QueryParts& query = place.query();
      // A source may drop doubles only if nothing is arranged here. Otherwise this is done on the
      // arranged rows, by the fields in distinctFields.
      query.selectDistinctRecords = query_.selectDistinctRecords && !arrangesRows();
      query.options->readsAllRecords = query_.options->readsAllRecords || arrangesRows();
      query.caseSensitiveStringData = options_.caseSensitiveStringData;
      query.options->hostOptions = query_.options->hostOptions;
      query.options->scrollableCursorRequired = options_.scrollableCursorRequired;
      query.options->bookmarksRequired = options_.bookmarksRequired;
    }
    // Set for the root alone; the nodes below it aren't given the option.
    places_.front().query().options->asynchronous = options_.isAsynchronous;
  }

  const QueryParts& query_;
  const SessionRef& session_;
  const PlanOptions& options_;
  // Has to be declared before graph_, which is built from it and keeps a reference to it, as
  // members are initialised in the order of their declaration.
  const SessionLink link_;
  QueryGraph graph_;
  QueryPlan plan_;
  std::deque<Place> places_;  // the root first, each node before those below it
  // Indexed by table number. Null for a table that is in no node, such as one that only an
  // unneeded link names or one united with another.
  std::vector<Place*> placeOfTable_;
};

}  // namespace

// The planner holds its arguments by reference, which is enough since it doesn't outlive this
// call.
QueryPlan PlanQuery(const QueryParts& query, const SessionRef& session, const PlanOptions& options) {
  return Planner(query, session, options).run();
}

}  // namespace tv
