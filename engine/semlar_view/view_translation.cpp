/*
 * Finds what a view's fields and joins are on the view's data connections. A field's definition
 * leads to a database column, to an expression that the database evaluates, or to a formula
 * together with the fields it reads. Joins become link objects between such data fields, so both
 * paths meet in findDataField and share its results. What was found is kept by id until the build
 * number of the data connections changes, which is checked before kept results are used.
 * translateViewField applies this to a field of any query and rebuilds summaries on top of the
 * translated fields.
 */
#include "semlar_view/view_translation.h"

#include <unordered_set>

#include "criteria/cqe_link.h"
#include "semlar_view/semlar_view_source.h"
#include "semlar_view/view_fields.h"
#include "session/cqe_session.h"

namespace tv {

namespace {

// Ends a translation when a repository object lacks what the code relies on, such as an interface,
// a formula's properties or its connection.
[[noreturn]] void failToProcess() { throw QEException(QE_E_SV_PROCESS_FAILED, message::semlarViewNotProcessed); }

// Throws instead of returning null, so callers use the result unchecked.
template <class Interface, class Object>
ComPtr<Interface> require(const ComPtr<Object>& object) {
  auto found = query<Interface>(object);
  if (!found) failToProcess();
  return found;
}

}  // namespace

// The kept tables are plain pointers, and the kept fields come from tables and connections of one
// build, so all four stores are emptied together. With 3 remembered and the connections at build
// 4, everything goes and 4 is remembered; the next call at 4 returns at once.
void ViewTranslation::forgetFormerConnections() {
  if (buildNumber_ == view_.dataConnections().buildNumber()) return;
  buildNumber_ = view_.dataConnections().buildNumber();
  fields_.clear();
  dataFields_.clear();
  tables_.clear();
  links_.reset();
}

// ---- Fields ----

std::optional<TranslatedField> ViewTranslation::translate(const ViewField& field) {
  forgetFormerConnections();
  // The entry found may itself be empty: a field without a definition is remembered too, and isn't
  // looked up again within the same build.
  if (const auto known = fields_.find(field.id); known != fields_.end()) return known->second;
  const RepositoryScope scope = view_.scope();
  std::optional<TranslatedField> translated;
  if (auto definition = field.definition()) translated = translate(view_.calls(), std::move(definition));
  return fields_[field.id] = std::move(translated);
}

// A column, or a formula that the database evaluates, gives one field and no formula. Another
// formula comes back itself, with its inputs as the fields.
TranslatedField ViewTranslation::translate(const RepositoryCalls& calls, ComPtr<IFieldDefinition> definition) {
  // The reference is replaced by its target first, so that the kind, id and table used below are
  // the target's.
  if (const auto reference = query<IFieldReference>(definition)) {
    definition = calls.get(reference, &IFieldReference::get_ReferencedField);
    if (!definition) throw QEException(QE_E_NO_REPOSITORY_OBJECT);
  }
  const std::int32_t kind = calls.get(definition, &IFieldDefinition::get_Kind);
  // Other kinds give a result with neither fields nor formula, which is not the same as the empty
  // optional for a field without a definition.
  if (kind != FieldDefinitionKind_Database && kind != FieldDefinitionKind_Formula) return {};
  if (kind == FieldDefinitionKind_Database)
    return {{findDataField(calls, require<IDatabaseFieldDefinition>(definition))}};

  const auto formula = require<IFormulaFieldDefinition>(definition);
  if (calls.get(formula, &IFormulaFieldDefinition::get_EvaluationScope) == evaluatedByDatabase)
    return {{findDataField(calls, definition)}};

  TranslatedField translated{.formula = formula};
  const auto metaData = view_.getTableModelMetaData(view_.getTableModel().get());
  ComPtr<IRepositoryCollection<IFieldDefinition>> used;
  calls.check(metaData->GetUsedFields(formula.get(), VARIANT_TRUE, used.put()));
  // An input may be a column or a formula that the database evaluates; makeExpression refuses
  // other formulas, and then the whole translation fails.
  for (const auto& field : calls.items(used)) translated.fields.push_back(findDataField(calls, field));
  return translated;
}

// Keyed by the definition's id and not by the view field's, so that view fields, formula inputs
// and joins on one definition share one object.
ComPtr<IQEField> ViewTranslation::findDataField(const RepositoryCalls& calls,
                                                const ComPtr<IFieldDefinition>& definition) {
  const auto id = calls.get(require<IRepositoryObject>(definition), &IRepositoryObject::get_CUID);
  if (const auto known = dataFields_.find(id); known != dataFields_.end()) return known->second;
  ComPtr<IQEField> field;
  if (query<IDatabaseFieldDefinition>(definition)) {
    CQETable* const table = findTableOf(calls, definition);
    if (!table) throw QEException(view_.connection().report(E_FAIL));
    const Variant name(calls.get(definition, &IFieldDefinition::get_Name));
    calls.check(ask(table, &IQETable::get_Fields)->get_Item(name, field.put()));
  } else {
    field = makeExpression(calls, require<IFormulaFieldDefinition>(definition));
  }
  // Stored only after success: a lookup that throws leaves no entry and is tried again at the next
  // request.
  return dataFields_[id] = std::move(field);
}

// The definition's parent is the repository's table, whose alias finds the table on the data
// connections. A null result is kept as well, and findDataField turns it into an error.
CQETable* ViewTranslation::findTableOf(const RepositoryCalls& calls, const ComPtr<IFieldDefinition>& definition) {
  const auto id = calls.get(require<IRepositoryObject>(definition), &IRepositoryObject::get_ParentCUID);
  if (const auto known = tables_.find(id); known != tables_.end()) return known->second;
  ComPtr<IUnknown> object;
  calls.check(view_.getViewMetaData()->FindObject(RepositoryObjectKind_Table, 0, Bstr(id).get(), object.put()));
  const auto alias = calls.get(require<IRepositoryTable>(object), &IRepositoryTable::get_Alias);
  return tables_[id] = view_.dataConnections().findTable(alias);
}

ComPtr<IQEField> ViewTranslation::makeExpression(const RepositoryCalls& calls,
                                                 const ComPtr<IFormulaFieldDefinition>& formula) const {
  // The public path checks this before, but inputs of formulas and ends of joins come here
  // unchecked.
  if (calls.get(formula, &IFormulaFieldDefinition::get_EvaluationScope) != evaluatedByDatabase) failToProcess();
  Bstr cuid;
  const auto properties = calls.get(formula, &IFieldDefinition::get_Properties);
  if (!properties) failToProcess();
  calls.check(properties->GetValue(Bstr(u"ConnectionCUID").get(), cuid.put()));
  CQEConnection* const connection = view_.dataConnections().find(cuid.str());
  if (!connection) failToProcess();

  // It is asked for the type of the result.
  ThrowIfFailed(view_.dataConnections().open(*connection));
  const Bstr text(calls.get(formula, &IFormulaFieldDefinition::get_Text));
  const Bstr name(calls.get(formula, &IFieldDefinition::get_Name));
  ComPtr<IQEExpressionField> expression;
  ThrowIfFailed(connection->CreateExpressionField(text.get(), name.get(), QEUnknownValue, 0, 0, 0, expression.put()));

  const auto dependencies = query<IFormulaDependencies>(formula);
  if (!dependencies) throw QEException(QE_E_INVALID_REPOSITORY_OBJECT, message::invalidRepositoryObject);
  const auto tables = ask(expression.get(), &IQEExpressionField::get_Tables);
  std::unordered_set<CQETable*> added;
  // Several used objects may lead to the same table, which is added once; an alias without a table
  // is passed over.
  for (const auto& used : calls.items(calls.get(dependencies, &IFormulaDependencies::get_UsedObjects))) {
    CQETable* const table = view_.dataConnections().findTableOfFormula(calls.get(used, &IRepositoryTable::get_Alias));
    if (table && added.insert(table).second) ThrowIfFailed(tables->Add(table));
  }
  return expression;
}

// A summary is rebuilt with its operation on each translated field: a sum over a view field that
// stands for column C becomes a sum over C. The kept translation isn't changed by this, since
// translate returns a copy.
std::optional<TranslatedField> translateViewField(CQESession& session, IQEField* field) {
  const ViewField found = findViewField(session, field);
  if (!found.view) return std::nullopt;
  auto translated = found.view->translation().translate(found);
  const auto summary = query<IQESummaryField>(field);
  if (!summary || !translated || translated->formula) return translated;
  for (auto& source : translated->fields) {
    ComPtr<IQESummaryField> own;
    ThrowIfFailed(session.CreateSummaryField(own.put()));
    ThrowIfFailed(own->put_SummaryOperation(ask(summary.get(), &IQESummaryField::get_SummaryOperation)));
    ThrowIfFailed(own->put_SummarizedField(source.get()));
    source = own;
  }
  return translated;
}

// ---- Joins ----

const std::vector<ComPtr<IQELink>>& ViewTranslation::links() {
  forgetFormerConnections();
  if (!links_) {
    const RepositoryScope scope = view_.scope();
    links_ = readLinks(view_.calls());
  }
  return *links_;
}

// Makes one link for each pair of fields, not for each join: a join over two pairs gives two links
// with the same type and enforcement. A view without a table model has no links, and links() keeps
// that empty list too.
std::vector<ComPtr<IQELink>> ViewTranslation::readLinks(const RepositoryCalls& calls) {
  std::vector<ComPtr<IQELink>> links;
  const auto model = view_.getTableModel();
  if (!model) return links;
  for (const auto& join : calls.items(calls.get(model, &IViewTableModel::get_TableJoins))) {
    const auto type = static_cast<QEJoinTypeEnum>(calls.get(join, &ITableModelJoin::get_JoinType));
    const auto enforcement = static_cast<QETableJoinEnforcedEnum>(calls.get(join, &ITableModelJoin::get_Enforcement));
    for (const auto& pair : calls.items(calls.get(join, &ITableModelJoin::get_FieldLinks))) {
      const auto link = make<CQELink>(view_.connection().sessionLink());
      link->put_JoinType(type);
      link->put_EnforceJoin(enforcement);
      link->put_LinkOperator(static_cast<QELinkOperatorEnum>(calls.get(pair, &ITableModelFieldLink::get_LinkOperator)));
      link->put_FromField(findDataField(calls, calls.get(pair, &ITableModelFieldLink::get_FromField)).get());
      link->put_ToField(findDataField(calls, calls.get(pair, &ITableModelFieldLink::get_ToField)).get());
      links.push_back(link);
    }
  }
  return links;
}

}  // namespace tv
