/*
 * Turns a query on a view into one on the view's data connections, and records what must still be
 * done on the view's own rows. Translator replaces each field by the source fields it is made of;
 * conditions, distinct rows and row limits that depend on computed fields go into the ViewQuery
 * instead. Its steps share result_ and the cache of translated fields, and several read what
 * earlier ones have left there. For rows an impossible request throws, while for capabilities much
 * of it is only flagged.
 */
#include "semlar_view/view_query.h"

#include <algorithm>

#include "criteria/range_info_copy.h"
#include "criteria/range_info_walks.h"
#include "criteria/settled_criteria.h"
#include "query/query_walks.h"
#include "semlar_view/view_fields.h"
#include "semlar_view/view_translation.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

class Translator {
 public:
  // The references to the view and the source query are kept, so both must outlive the translator.
  Translator(SemlarViewSource& view, const QueryParts& source, ViewQueryUse use, bool isCaseSensitive)
      : view_(view),
        session_(view.session()),
        source_(source),
        use_(use),
        isCaseSensitive_(isCaseSensitive),
        result_{.query = make<CQEQueryInfo>(SessionLink::counted(&session_))},
        target_(result_.query->parts()) {}

  // Can run once, since it moves the result out. The order matters: requiredCount is taken before
  // select() appends columns, leaveGroups() and arrange() look at what select() added, and the
  // refusals come last because they inspect the finished query.
  ViewQuery run() {
    const CQEFields& required = *source_.requiredFields;
    if (required.size() == 0) throw QEException(DISP_E_BADINDEX);
    // Only the first field is checked here. Later ones may belong to another connection, and
    // translate() deals with them one by one.
    if (!query<IQEDatabaseField>(required.item(0)) || !viewOf(session_, required.item(0)))
      throw QEException(QE_E_SV_PROCESS_FAILED, message::semlarViewNotProcessed);

    for (std::size_t i = 0; i < required.size(); ++i) addColumn(required.item(i));
    result_.requiredCount = result_.columns.size();
    for (std::size_t i = 0; i < source_.detailFields->size(); ++i)
      for (const auto& field : translate(source_.detailFields->item(i)).fields)
        target_.detailFields->addObject(field.get());
    addOrder();
    addGroups();
    if (const auto criteria = settled(source_.rangeInfo)) select(criteria.get(), 0);
    leaveGroups();
    arrange();
    addGroupSelection();
    for (const auto& link : view_.translation().links()) target_.links->addObject(link.get());
    addParameterValues();
    if (use_ == ViewQueryUse::Rows) {
      refuseViewFields();
      refuseLinks();
    }
    return std::move(result_);
  }

 private:
  // ---- Fields ----

  // The same for each use of a field, so that a summary stays one.
  const TranslatedField& translate(IQEField* field) {
    held_.add(ComPtr<IQEField>(field));  // the repository may run code of the host, which takes it from the query
    // COM gives one IUnknown pointer per object, whichever interface was passed in, so it can
    // serve as the key. The field is held, so the address can't come to mean another object while
    // the cache lives.
    const auto identity = query<IUnknown>(field);
    const auto known = fields_.find(identity.get());
    if (known != fields_.end()) return known->second;
    // That of another view: it may still be as a former user saw it.
    if (SemlarViewSource* const other = viewOf(session_, field); other && other != &view_) {
      other->prepare();
      if (use_ == ViewQueryUse::Rows) other->dataConnections().openAll();
    }
    // A field without a translation becomes its own single input, so callers can treat it like a
    // plain column.
    TranslatedField translated =
        translateViewField(session_, field).value_or(TranslatedField{{ComPtr<IQEField>(field)}});
    // A summary of a computed field can't be left to a source, which doesn't have the computed
    // values.
    if (translated.formula && query<IQESummaryField>(field)) {
      if (use_ == ViewQueryUse::Rows) throw QEException(session_.report(QE_E_JOIN));
      result_.summarizesComputedFields = true;
    }
    // Elements of an unordered_map stay where they are when others are added, so references
    // returned earlier remain valid.
    return fields_[identity.get()] = std::move(translated);
  }

  // One column can need several source fields. A plain field and a formula of two inputs add two
  // columns, but three fields to the source query.
  void addColumn(IQEField* field) {
    const TranslatedField& translated = translate(field);
    for (const auto& input : translated.fields) target_.requiredFields->addObject(input.get());
    result_.columns.push_back({ComPtr<IQEField>(field), translated.fields, translated.formula});
  }

  // A field that its view doesn't define is left as it is. It has no data, and would lead the query back to the view.
  void refuseViewFields() const {
    // Looks through the translated query, not the host's, so whatever is put into target_ must be
    // there by now.
    FieldSet fields;
    CollectQueryDependents(target_, fields, true, false);
    for (const auto& field : fields.objects()) {
      if (!viewOf(session_, field.get())) continue;
      const std::u16string text = loadMessage(message::semlarViewNotProcessed, session_.getLanguageCode()) + u" (" +
                                  ask(field.get(), &IQEField::get_FullName) + u")";
      throw QEException(RaiseErrorObject(session_.session(), QE_E_SV_PROCESS_FAILED, text));
    }
  }

  // A view joins its own tables alone. Without the link, all combinations with another table would come.
  void refuseLinks() const {
    // A field of no view at all counts as outside as well; a missing field doesn't.
    const auto isOutside = [&](const ComPtr<IQEField>& field) {
      return field && viewOf(session_, field.get()) != &view_;
    };
    FieldSet fields;
    CollectQueryDependents(source_, fields, true, false);
    const bool readsOthers = std::ranges::any_of(fields.objects(), isOutside);
    for (const auto& link : itemsOf<IQELink>(source_.links.get())) {
      const auto from = ask(link.get(), &IQELink::get_FromField);
      const auto to = ask(link.get(), &IQELink::get_ToField);
      const bool isFromOutside = isOutside(from);
      const bool isToOutside = isOutside(to);
      const auto enforced = ask(link.get(), &IQELink::get_EnforceJoin, QETableJoinEnforcedNotEnforced);
      // An end that is enforced brings its table into the query even if no field of it is read.
      // With the To end outside, enforcing To or both counts, but enforcing From doesn't.
      const bool isEnforced = enforced == QETableJoinEnforcedBoth ||
                              enforced == (isToOutside ? QETableJoinEnforcedTo : QETableJoinEnforcedFrom);
      // If the query reads outside fields, a link with any outside end is refused. If it doesn't,
      // a link matters only when it joins one inside end to one outside end and enforces the
      // outside one; otherwise it is passed over.
      if (!(readsOthers ? isFromOutside || isToOutside : isEnforced && isFromOutside != isToOutside)) continue;
      const std::u16string ends =
          ask(from.get(), &IQEField::get_FullName) + u" - " + ask(to.get(), &IQEField::get_FullName);
      throw QEException(session_.report(QE_E_JOIN, message::semlarViewLink, ends));
    }
  }

  // Hosts sort and group themselves what the view says that it can't.
  void addOrder() {
    for (std::size_t i = 0; i < source_.sortFields->size(); ++i) {
      const ComPtr<IQESortField> sort(source_.sortFields->item(i));
      const auto field = ask(sort.get(), &IQESortField::get_Field);
      if (!field) continue;
      const TranslatedField& translated = translate(field.get());
      result_.sortsByComputedFields |= translated.formula != nullptr;
      // A formula may have no inputs, and then there is nothing to hand to the source.
      if (translated.fields.empty()) continue;
      const VARIANT_BOOL isAscending = ask(sort.get(), &IQESortField::get_Ascending, VARIANT_TRUE);
      ThrowIfFailed(target_.sortFields->Add(translated.fields[0].get(), isAscending));
    }
    // The order is handed on whole or not at all. For a sort by a plain region and then a computed
    // margin, the source gets neither, since the host must sort by both anyway.
    if (result_.sortsByComputedFields) target_.sortFields->removeAllObjects();
  }

  // The inputs of a computed field are added as group fields for now; leaveGroups() takes all
  // groups out again if one was computed.
  void addGroups() {
    for (std::size_t i = 0; i < source_.groupFields->size(); ++i) {
      const TranslatedField& translated = translate(source_.groupFields->item(i));
      result_.groupsByComputedFields |= translated.formula != nullptr;
      for (const auto& field : translated.fields) target_.groupFields->addObject(field.get());
    }
  }

  // Hosts group rows themselves where sources can't, but not what has been summarized by then.
  void leaveGroups() {
    const auto required = std::span(result_.columns).first(result_.requiredCount);
    result_.hasSummaries = std::ranges::any_of(
        required, [](const ViewColumn& column) { return query<IQESummaryField>(column.field) != nullptr; });
    // Without groups or summaries each source row stays a row, so no formula can lack its inputs.
    if ((result_.hasSummaries || target_.groupFields->size() > 0) && needsFinerGroups())
      result_.groupsByComputedFields = true;
    if (!result_.groupsByComputedFields) return;
    target_.groupFields->removeAllObjects();
    // The summaries would need the groups that were just removed, so rows can't be given. For
    // capabilities the flag is enough.
    if (result_.hasSummaries && use_ == ViewQueryUse::Rows)
      throw QEException(QE_E_GROUPING, message::groupingNotPossible);
  }

  // Whether a computed field, or a condition on one, needs values that differ within a group.
  bool needsFinerGroups() const {
    // Counts distinct fields twice: first the group fields and the inputs of plain required
    // columns, then also the inputs of the rest. Grouping by region with a margin of sales and
    // cost gives 1, then 3, so finer rows are needed. A formula of region alone stays at 1.
    FieldSet fields;
    for (std::size_t i = 0; i < target_.groupFields->size(); ++i)
      fields.add(ComPtr<IQEField>(target_.groupFields->item(i)));
    const auto addInputs = [&](bool areGrouped) {
      // The plain required columns are one half. The other half is the computed ones and those
      // that select() added for conditions, which stand behind requiredCount.
      for (std::size_t i = 0; i < result_.columns.size(); ++i)
        if ((i < result_.requiredCount && !result_.columns[i].formula) == areGrouped)
          for (const auto& input : result_.columns[i].inputs) fields.add(input);
      return fields.objects().size();
    };
    const std::size_t grouped = addInputs(true);
    return addInputs(false) > grouped;
  }

  // Sources tell doubles by the inputs of a computed field, and count rows before a condition on one is tested.
  void arrange() {
    target_.selectDistinctRecords = source_.selectDistinctRecords;
    target_.options->hostOptions = source_.options->hostOptions;
    const bool hasFormulas =
        std::ranges::any_of(result_.columns, [](const ViewColumn& column) { return column.formula != nullptr; });
    // Without formulas the source handles distinct rows and the limit itself. With formulas but
    // neither distinct rows nor a selection, no row is dropped afterwards, so the source's limit
    // still fits.
    if (!hasFormulas || (!source_.selectDistinctRecords && !result_.selection)) return;
    // Only the required columns tell rows apart. Those added for a condition aren't asked for by
    // the host and must not make two equal rows differ.
    if (source_.selectDistinctRecords)
      for (std::size_t i = 0; i < result_.requiredCount; ++i)
        result_.arrangement.distinctFields.push_back(result_.columns[i].field);
    // The limit moves from the source to the view's rows. With a limit of 10, a source that
    // stopped after 10 rows might leave only 3 that meet the condition, though more would follow.
    target_.options->readsAllRecords = true;
    result_.arrangement.maximumRows = ask(source_.options->hostOptions.get(), &IQEQueryOptions::get_MaxRecordsToRead);
  }

  // ---- Which rows ----

  // No condition is lost: what sources can't test is tested on the view's rows.
  void select(IQERangeInfoNode* criteria, int level) {
    const auto type = ask(criteria, &IQERangeInfoNode::get_NodeType, QERange_AndNode);
    if (!usesComputedFields(criteria)) return add(target_.rangeInfo, translateCriteria(criteria));
    // The parts of an AND can be tested in different places. Of A = 1 AND Margin > 5 the first
    // part goes to the source and the second to the view's rows. Another node, such as an OR with
    // a computed field in it, stays whole, since half of it would give a different result.
    if (type == QERange_AndNode) {
      for (const auto& part : childNodesOf(criteria)) select(part.get(), nextTreeLevel(level));
      return;
    }
    // The view's rows must have a value for each field in the condition, so those not yet among
    // the columns are appended behind the required ones.
    FieldSet fields;
    CollectRangeInfoFields(criteria, fields, false);
    for (const auto& field : fields.objects())
      if (std::ranges::find(result_.columns, field, &ViewColumn::field) == result_.columns.end())
        addColumn(field.get());
    // Works on a copy, because add() may append later parts to the tree that came first.
    add(result_.selection, CopyRangeInfoTree(criteria, session_.session()));
  }

  void addGroupSelection() {
    const auto criteria = settled(source_.groupRangeInfo);
    if (!criteria) return;
    // Conditions on groups can't be split like those on rows: they go to the source whole or fail.
    // For capabilities a computed one is left out.
    if (!usesComputedFields(criteria.get())) target_.groupRangeInfo = translateCriteria(criteria.get());
    else if (use_ == ViewQueryUse::Rows) throw QEException(QE_E_GROUPING, message::groupingNotPossible);
  }

  bool usesComputedFields(IQERangeInfoNode* criteria) {
    FieldSet fields;
    CollectRangeInfoFields(criteria, fields, false);
    return std::ranges::any_of(fields.objects(),
                               [&](const auto& field) { return translate(field.get()).formula != nullptr; });
  }

  ComPtr<IQERangeInfoNode> translateCriteria(IQERangeInfoNode* criteria) {
    // Callers have made sure that no field here is computed, so each should have exactly one input
    // to take its place; another number is an error.
    return CopyRangeInfoTree(criteria, session_.session(), [&](IQEField* field) -> std::optional<Variant> {
      if (query<IQEParameter>(field)) return std::nullopt;  // one without a value
      const TranslatedField& translated = translate(field);
      if (translated.fields.size() != 1) throw QEException(session_.report(E_FAIL));
      return Variant(translated.fields[0].get());
    });
  }

  // The first part becomes the selection itself, and later ones are joined to it with AND.
  void add(ComPtr<IQERangeInfoNode>& selection, ComPtr<IQERangeInfoNode> part) {
    if (selection) ThrowIfFailed(selection->AppendANDedCriteria(part.get()));
    else selection = std::move(part);
  }

  // ---- Parameters ----

  // The data connections don't know the view's parameters.
  ComPtr<IQERangeInfoNode> settled(const ComPtr<IQERangeInfoNode>& criteria) const {
    // The value given with the query wins, then the view's own input of that name, then the
    // default of the parameter.
    const auto valueOf = [&](IQEParameter* parameter) { return valueOfParameter(parameter); };
    return SettleCriteria(criteria.get(), valueOf, isCaseSensitive_, session_.session());
  }

  Variant valueOfParameter(IQEParameter* parameter) const {
    Variant value;
    if (SUCCEEDED(source_.parameterInputValues->get_Value(Variant(parameter), &value))) return value;
    const std::u16string name = ask(parameter, &IQEParameter::get_Name);
    for (const auto& input : view_.parameterInputs())
      if (equalNoCase(input.name, name)) return input.value;
    return ask(parameter, &IQEParameter::get_DefaultValue);
  }

  // Procedures and commands among the view's tables have parameters by the same names.
  void addParameterValues() {
    if (view_.parameterInputs().empty()) return;
    for (const auto& table : view_.dataConnections().tables()) {
      // Plain tables are skipped, as their rows don't depend on parameters.
      if (ask(table.get(), &IQETable::get_Type) == QETableType_BaseTable) continue;
      for (const auto& parameter : itemsOf<IQEParameter>(ask(table.get(), &IQETable::get_Parameters).get())) {
        const std::u16string name = ask(parameter.get(), &IQEParameter::get_Name);
        HRESULT result = S_OK;
        for (const auto& input : view_.parameterInputs())
          if (input.name == name) result = target_.parameterInputValues->Add(parameter.get(), input.value);
        // A failure is recorded instead of thrown, so one unsuited value doesn't stop the
        // translation.
        if (FAILED(result)) result_.unsuitedParameters.emplace_back(parameter, result);
      }
    }
  }

  SemlarViewSource& view_;
  CQESession& session_;
  const QueryParts& source_;
  const ViewQueryUse use_;
  const bool isCaseSensitive_;
  ViewQuery result_;
  // Refers to the parts of the query that result_ holds, so result_ must be declared before it.
  // Moving result_ out leaves the query object itself in place.
  QueryParts& target_;
  std::unordered_map<IUnknown*, TranslatedField> fields_;
  FieldSet held_;
};

}  // namespace

ViewQuery translateQuery(SemlarViewSource& view, const QueryParts& query, ViewQueryUse use, bool isCaseSensitive) {
  // Must stay alive until run() has returned, since translating reads the repository throughout.
  const RepositoryScope scope = view.scope();
  return Translator(view, query, use, isCaseSensitive).run();
}

}  // namespace tv
