/*
 * Keeps a table's description in memory and fills its lists of fields, parameters and indexes on
 * demand. A getter goes through an ensure method, which asks the connection's TableSource, mostly
 * with the record that toRecord() builds, or settles for an empty list where there is no source to
 * ask. Resynchronising fetches again and reports the differences as change flags. A connection's
 * table holds the connection as its parent, whereas a rowset's table has the rowset as parent and
 * holds the connection separately. The method join() sets up both cases and registers the table,
 * and the destructor undoes the registration.
 */
#include "session/tables/cqe_table.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <utility>

#include "core/connection_properties.h"
#include "core/messages.h"
#include "core/variants.h"
#include "session/tables/aliases.h"
#include "session/tables/csimple_qe_tables.h"
#include "session/tables/member_merge.h"

namespace tv {

CQETable::CQETable(TableConnection& connection, TableDescription table)
    : EngineTreeObject(connection.sessionLink()), rowset_(nullptr), table_(std::move(table)) {
  // This relies on rowset_ being null already, because join() decides by it whether the connection
  // becomes the parent.
  join(connection);
}

CQETable::CQETable(TableConnection& connection, const DbTableInfo& record) : CQETable(connection, describe(record)) {
  // A table without properties keeps properties_ null until get_Properties() is asked for them.
  if (record.tableProperties->count == 0) return;
  properties_ = make<CQEProperties>(sessionLink());
  properties_->assignFromDbPropertyCollection(*record.tableProperties);
}

CQETable::CQETable(SessionLink session, IQERowset* rowset, QEConnectedObject& rowsetNode, IQEConnection* connection,
                   TableDescription table)
    : EngineTreeObject(std::move(session)), rowset_(rowset), table_(std::move(table)) {
  // The type is set whatever the description says, because hasSource(), isSameAs() and ResyncEx()
  // tell a rowset's table by it.
  table_.type = QETableType_RowsetTable;
  keepParent(rowsetNode);
  // Without a connection of the engine's own class connection_ stays null, and connection() throws
  // for whatever needs one.
  if (auto* const own = engineObjectPointer<TableConnection>(connection)) join(*own);
}

CQETable::~CQETable() {
  // The connection was given a plain pointer to this table, which must not outlast it. Members and
  // bases are released only after this body, so the reference that keeps the connection is still
  // held here.
  if (connection_) connection_->removeTable(this);
}

std::weak_ptr<void> CQETable::lifetime() {
  // The character is never read. It only gives the weak pointers something to watch, and it goes
  // when the table drops lifetime_.
  if (!lifetime_) lifetime_ = std::make_shared<char>();
  return lifetime_;
}

void CQETable::join(TableConnection& connection) {
  connection_ = &connection;
  connection.addTable(this);
  // The parent of a rowset's table is already the rowset, so the connection needs a reference of
  // its own.
  if (rowset_) keptConnection_ = ComPtr<IQEConnection>(&connection.publicConnection());
  else keepParent(connection.treeNode());
}

TableConnection& CQETable::connection() const {
  if (!connection_) throw QEException(report(E_UNEXPECTED));
  return *connection_;
}

HRESULT CQETable::get_Connection(IQEConnection** connection) {
  return objectGetter(connection, ComPtr<IQEConnection>(connection_ ? &connection_->publicConnection() : nullptr));
}

HRESULT CQETable::ChangeConnection(IQEConnection* connection) {
  auto* const target = engineObjectPointer<TableConnection>(connection);
  if (!target) return report(E_INVALIDARG);
  return method([&] {
    if (connection_) connection_->refuseWithinCalls();  // it may live for this table alone
    setConnection(*target);
  });
}

void CQETable::setConnection(TableConnection& connection) {
  // Without this, setting the connection that the table already has would take it out of that
  // connection's tables.
  if (connection_ == &connection) return;
  // The old connection is left before join() overwrites connection_ and replaces the reference
  // that may be the last one to it.
  if (connection_) {
    connection_->removeFromTables(this);
    connection_->removeTable(this);
  }
  join(connection);
}

// ---- What it is ----

HRESULT CQETable::get_NthQualifier(std::int32_t index, BSTR* qualifier) {
  if (!qualifier) return report(E_POINTER);
  // Indexes count from 0: with three qualifiers 0 to 2 are valid, and -1 and 3 are refused.
  if (index < 0 || static_cast<std::size_t>(index) >= table_.qualifiers.size()) return report(E_INVALIDARG);
  return getter(qualifier, table_.qualifiers[index]);
}

HRESULT CQETable::put_Alias(BSTR alias) {
  return method([&] {
    const std::u16string wanted(view(alias));
    // The wanted alias is tried in a record made for the purpose, so a refusal leaves the table as
    // it was. The source may answer with an alias, and the wanted one passes only if the answer
    // equals it. Without a connection or an answer IsValidAlias() decides.
    const auto isAccepted = [&] {
      Owned<DbTableInfo> record = toRecord();
      setText(record->alias, wanted);
      const auto answer = connection_ ? connection_->tableSource().checkAlias(*record) : std::nullopt;
      return answer ? *answer == wanted : IsValidAlias(wanted);
    };
    if (wanted.empty() || !isAccepted()) throw QEException(E_INVALIDARG, message::invalidAlias, wanted);
    table_.alias = wanted;
  });
}

void CQETable::rename(const std::u16string& name) {
  table_.name = table_.qualifiedName = name;
  // The result isn't looked at: a name that can't serve as an alias still becomes the table's
  // name, and the former alias stays.
  put_Alias(Bstr(name).get());
}

// ---- What its driver needs to know ----

HRESULT CQETable::put_ExternalIndexes(BSTR files) {
  // Setting the same files again keeps the indexes that are loaded.
  if (table_.externalIndexes == view(files)) return S_OK;
  return method([&] {
    table_.externalIndexes = view(files);
    // The loaded indexes came from the former files. Dropping them makes the next ensureIndexes()
    // fetch with the new ones.
    indexes_.reset();
  });
}

HRESULT CQETable::put_MaintainPre9Behaviour(VARIANT_BOOL option) {
  maintainPre9Behaviour_ = option != VARIANT_FALSE;
  return S_OK;
}

HRESULT CQETable::get_BinaryData(VARIANT* data) {
  if (!data) return E_POINTER;
  // The caller takes over the variant, so it is detached from the wrapper that would otherwise
  // clear it.
  return method([&] { *data = BytesToVariant(table_.binaryData).detach(); });
}

HRESULT CQETable::put_BinaryData(VARIANT data) {
  return method([&] { table_.binaryData = VariantToBytes(data); });
}

HRESULT CQETable::get_Properties(IQEProperties** properties) {
  return answer(properties, [&] {
    if (!properties_) properties_ = make<CQEProperties>(sessionLink());
    return properties_;
  });
}

const std::u16string& CQETable::sourceName() const {
  // A host's own name goes first, then the qualified name, then the plain one. A table "orders"
  // with the qualified name "sales.orders" is known by the latter, until a host overrides it with,
  // say, "archive.orders".
  if (!overriddenQualifiedName_.empty()) return overriddenQualifiedName_;
  return table_.qualifiedName.empty() ? table_.name : table_.qualifiedName;
}

bool CQETable::isSameAs(const CQETable& other) const {
  const auto hasOwnParameters = [](const CQETable& table) {
    return table.table_.type == QETableType_StoredProc || table.table_.type == QETableType_RowsetTable;
  };
  if (this == &other) return true;
  // Zero stands for no file, so two tables that come from none aren't told apart here.
  if (placeInFile_.file != 0 && placeInFile_.file == other.placeInFile_.file) return false;  // it has two on purpose
  // Names and aliases aren't compared, which is left to the caller. A plain copy, a procedure or a
  // rowset's table is the same only as itself.
  return !isPlainCopy() && !other.isPlainCopy() && !hasOwnParameters(*this) && !hasOwnParameters(other);
}

Owned<DbTableInfo> CQETable::toRecord() {
  Owned<DbTableInfo> record;
  setText(record->name, table_.name);
  setText(record->description, table_.description);
  setText(record->qualifiedName, sourceName());
  setText(record->alias, aliasInCommands());
  setText(record->externalIndexes, table_.externalIndexes);
  setText(record->fileName, table_.fileName);
  record->tableType = table_.type;
  record->isFlat = table_.isFlat;
  record->isLinkable = table_.isLinkable;
  record->maintainPre9Behaviour = maintainPre9Behaviour_;

  // Of the name that a host has put in their place only the number of qualifiers is known.
  if (const std::size_t count = table_.qualifiers.size(); count > 0) {
    // The braces set the pointers to null. With an overridden name they stay null, so a table with
    // three qualifiers gives a count of 3 and three null entries.
    record->qualifiers = new char16_t* [count] {};
    record->qualifierCount = static_cast<std::uint32_t>(count);
    for (std::size_t i = 0; i < count && overriddenQualifiedName_.empty(); ++i)
      setText(record->qualifiers[i], table_.qualifiers[i]);
  }
  if (!table_.binaryData.empty()) {
    record->binaryData = new std::uint8_t[table_.binaryData.size()];
    record->binaryDataLength = static_cast<std::uint32_t>(table_.binaryData.size());
    std::ranges::copy(table_.binaryData, record->binaryData);
  }
  // The swap hands the converted properties to the record. What the record held before goes to the
  // temporary, which is destroyed at the end of the statement.
  if (properties_) std::swap(*record->tableProperties, *PropertiesToDbPropertyCollection(properties_.get(), session()));

  // The two switches below are properties of the connection, so without one the record keeps its
  // initial values for them.
  if (!connection_) return record;
  record->omitCatalog = isSwitchedOff(&connection_->publicConnection(), u"QE_UseCatalogProperty");
  record->omitOwner = isSwitchedOff(&connection_->publicConnection(), u"QE_UseOwnerProperty");
  return record;
}

Owned<DbTableInfo> TableToDbTableInfo(IQETable* table) {
  const auto own = engineObject<CQETable>(table);
  if (!own) throw QEException(E_POINTER);
  return own->toRecord();
}

// ---- What it has ----

bool CQETable::hasSource() const {
  // Being offline matters only while the connection is closed. A table made by hand is looked for
  // in the source as soon as the connection is open.
  return table_.type != QETableType_RowsetTable && (!isOffline_ || isConnectionOpen());
}

bool CQETable::hasSourceOfParameters() const {
  if (table_.type != QETableType_RowsetTable) return hasSource();
  // A rowset's table gets its fields from its makers, but its parameters can still be fetched if
  // its command takes any.
  return canHandleParameterizedCommand() && (!isOffline_ || isConnectionOpen());
}

TableFields::Items CQETable::fetchFields(IQEParameterValues* parameterValues) {
  // A source that can describe the fields from the description alone is spared the record, and the
  // parameter values play no part then. Otherwise the fields are fetched with both.
  if (const auto fields = connection().tableSource().describeFields(table_)) return fields_.make(*fields);
  return fields_.make(connection().tableSource().fetchTableFields(*toRecord(), parameterValues));
}

TableParameters::Items CQETable::fetchParameters() {
  return parameters_.make(connection().tableSource().fetchTableParameters(*toRecord()));
}

TableIndexes::Items CQETable::fetchIndexes() {
  return indexes_.make(connection().tableSource().fetchTableIndexes(*toRecord()));
}

void CQETable::ensureFields() {
  fields_.ensure([&] { return hasSource() ? fetchFields() : TableFields::Items(); });
}

void CQETable::ensureParameters() {
  parameters_.ensure([&] { return hasSourceOfParameters() ? fetchParameters() : TableParameters::Items(); });
}

void CQETable::ensureIndexes() {
  const auto none = [] { return TableIndexes::Items(); };
  // Checked ahead of everything else, so indexes that are already there don't cause the fields to
  // be loaded.
  if (indexes_) return;
  if (!hasSource()) return indexes_.ensure(none);
  ensureFields();  // which the indexes refer to
  // Only the caller that meets the failure gets the exception. Later calls find the empty list and
  // return at the top, so a failing query isn't repeated at each request. New external index files
  // drop that list and allow another attempt.
  try {
    indexes_.ensure([&] { return fetchIndexes(); });
  } catch (...) {
    indexes_.ensure(none);  // from now on
    throw;
  }
}

HRESULT CQETable::get_Fields(IQEFields** fields) {
  return answer(fields, [&] {
    ensureFields();
    return fields_.collection();
  });
}

HRESULT CQETable::get_CurrentFields(IQEFields** fields) {
  return answer(fields, [&] {
    // The source isn't asked: if no fields are loaded, the caller gets an empty collection.
    if (!fields_) fields_.replace({});
    return fields_.collection();
  });
}

HRESULT CQETable::get_Parameters(IQEParameters** parameters) {
  return answer(parameters, [&] {
    ensureParameters();
    return parameters_.collection();
  });
}

HRESULT CQETable::get_Indexes(IQEIndexes** indexes) {
  return answer(indexes, [&] {
    ensureIndexes();
    return indexes_.collection();
  });
}

ComPtr<CQEDatabaseField> CQETable::addField(FieldDescription field) {
  auto added = make<CQEDatabaseField>(sessionLink(), *this, std::move(field));
  fields_.add(added);
  return added;
}

ComPtr<CQEParameter> CQETable::addParameter(ParameterDescription parameter) {
  // The collection makes and appends the parameter itself, so it has to exist first, even if
  // empty.
  if (!parameters_) parameters_.replace({});
  return parameters_.collection()->makeParameter(std::move(parameter));
}

// The kind of field is not used, since a table's own fields are all made as CQEDatabaseField.
HRESULT CQETable::MakeFieldWithId(BSTR id, BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum,
                                  std::int32_t size, std::int32_t attributes, IQEField** field) {
  return answer(field, [&] {
    auto made = addField({.id = std::u16string(view(id)),
                          .name = std::u16string(view(name)),
                          .description = std::u16string(view(description)),
                          .type = type,
                          .size = size,
                          .attributes = attributes});
    // The field was described by the caller and not found in the source, so it is marked as
    // offline.
    made->put_IsOffline(VARIANT_TRUE);
    return made;
  });
}

HRESULT CQETable::MakeParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction, QEValueTypeEnum type,
                                std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                                VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                IQEParameter** parameter) {
  // The collection writes the result itself, so the pointer is checked and cleared here, before
  // anything can fail.
  if (!parameter) return report(E_POINTER);
  *parameter = nullptr;
  return method([&] {
    if (!parameters_) parameters_.replace({});
    // The two nulls are the table and the id.
    return parameters_.collection()->MakeParameterWithId(nullptr, nullptr, name, description, direction, type, size,
                                                         attributes, isNullable, allowsMultipleValues, allowsRanges,
                                                         defaultValue, parameter);
  });
}

HRESULT CQETable::MakeCopy(IQETable** table) {
  return answer(table, [&] {
    TableDescription description = table_;
    // What tells the driver about particular files or data stays with the original and isn't
    // passed on to the copy.
    description.externalIndexes.clear();
    description.fileName.clear();
    description.binaryData.clear();
    // Only an interface pointer to the rowset is at hand, while the public constructor needs the
    // engine's class of it. So the private one is called, with the same parent and connection.
    const auto copy = rowset_ ? ComPtr<CQETable>::take(new CQETable(sessionLink(), rowset_, *parent(),
                                                                    keptConnection_.get(), std::move(description)))
                              : make<CQETable>(*connection_, std::move(description));
    // This marks a plain copy. If the original has the alias "c", the copy counts as plain until
    // it gets another one, such as "c2".
    copy->copiedAlias_ = table_.alias;
    copy->overriddenQualifiedName_ = overriddenQualifiedName_;
    copy->rowsetCommandText_ = rowsetCommandText_;
    if (properties_) copy->properties_ = properties_->clone(sessionLink());
    // Lists that the original hasn't loaded stay unloaded in the copy too, so copying asks the
    // source for nothing. The fields go before the indexes, which refer to them.
    if (fields_) copy->fields_.replace(copy->fields_.copies(fields_.items()));
    if (parameters_) copy->parameters_.replace(copy->parameters_.copies(parameters_.items()));
    if (indexes_) copy->indexes_.replace(copy->indexes_.copies(indexes_.items()));
    return copy;
  });
}

HRESULT CQETable::get_ChildTables(IQETables** tables) {
  return answer(tables, [&]() -> ComPtr<CSimpleQETables> {
    TableSource& source = connection().tableSource();
    auto children = source.fetchChildTables(*toRecord());
    // A null answer is passed on as a null list, which differs from a list without tables.
    if (!children) return nullptr;
    auto list = make<CSimpleQETables>(sessionLink());
    for (ChildTable& child : *children) {
      // The alias has to be valid in the record before the table is made, because the constructor
      // takes its description from there.
      makeValidAlias(source, *child.table, std::u16string(textOf(child.table->name)));
      const auto table = make<CQETable>(*connection_, *child.table);
      // The fields came along with the child, so it starts with them and needn't fetch its own.
      table->fields_.replace(table->fields_.make(child.fields));
      list->addObject(table.get());
    }
    return list;
  });
}

// ---- What has changed ----

HRESULT CQETable::UpdateFields(IQEFields* fields, QEChangeTypeEnum* fieldChanges) {
  if (!fields || !fieldChanges) return report(E_POINTER);
  *fieldChanges = QEChange_None;
  return method([&] {
    const auto latest = itemsOf<IQEField>(fields);
    *fieldChanges = static_cast<QEChangeTypeEnum>(mergeMembers(fields_.items(), latest).changes);
    // Without a change the present list stays in place. Otherwise it is replaced by copies, and
    // the caller's collection keeps its own fields.
    if (*fieldChanges != QEChange_None) fields_.replace(fields_.copies(latest));
  });
}

HRESULT CQETable::ResyncEx(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges,
                           QEChangeTypeEnum* fieldChanges, QEChangeTypeEnum* parameterChanges,
                           QEChangeTypeEnum* indexChanges, QEResyncOptionEnum options) {
  if (!tableChanges || !fieldChanges || !parameterChanges || !indexChanges) return report(E_POINTER);
  if (!connection_) return report(E_UNEXPECTED);
  *tableChanges = *fieldChanges = *parameterChanges = *indexChanges = QEChange_None;
  // A rowset's table is let through with a closed connection, as its fields are read by way of the
  // rowset.
  if (!rowset_ && !isConnectionOpen()) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  return method([&] {
    // Only the fields are compared for a rowset's table. The options aren't looked at, and the
    // other three results stay at QEChange_None.
    if (table_.type == QETableType_RowsetTable) {
      *fieldChanges = static_cast<QEChangeTypeEnum>(resyncRowsetFields(parameterValues));
      isOffline_ = false;
      return;
    }
    *tableChanges = static_cast<QEChangeTypeEnum>(resyncDescription());
    // The members of a table that is gone can't be fetched, so their results stay at QEChange_None
    // and the offline mark stays as it was.
    if (*tableChanges & QEChange_Removed) return;
    if (!(options & QEResyncOptions_SkipFields))
      *fieldChanges = static_cast<QEChangeTypeEnum>(resyncFields(parameterValues));
    if (!(options & QEResyncOptions_SkipParameters))
      *parameterChanges = static_cast<QEChangeTypeEnum>(resyncParameters());
    if (!(options & QEResyncOptions_SkipIndexes)) *indexChanges = static_cast<QEChangeTypeEnum>(resyncIndexes());
    // Reached only if no step has thrown, so a failed attempt leaves an offline table offline.
    isOffline_ = false;
  });
}

HRESULT CQETable::ResyncParameters(QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* parameterChanges) {
  if (!tableChanges || !parameterChanges) return report(E_POINTER);
  if (!connection_) return report(E_UNEXPECTED);
  *tableChanges = *parameterChanges = QEChange_None;
  // The table itself isn't looked up here, so tableChanges stays at QEChange_None even if its
  // description has changed.
  return method([&] {
    *parameterChanges = static_cast<QEChangeTypeEnum>(resyncParameters());
    isOffline_ = false;
  });
}

std::int32_t CQETable::resyncDescription() {
  TableSource& source = connection_->tableSource();
  const DbFetchTableInfoOptions options{.value = static_cast<std::uint32_t>(table_.type),
                                        .flag = maintainPre9Behaviour_};
  // The search goes by the overriding name if there is one. What is found is merged into table_,
  // and the differences are returned.
  if (const auto found = source.findTable(sourceName(), options, table_.id))
    return updateDescription(table_, describe(**found));
  // The table leaves the connection's list, but the object and its connection remain for those who
  // still hold it.
  connection_->removeFromTables(this);
  return QEChange_Removed;
}

std::int32_t CQETable::resyncFields(IQEParameterValues* parameterValues) {
  // Unlike the indexes, the fields are fetched even if none were loaded before.
  return fields_.follow(fetchFields(parameterValues), QEChange_Added);
}

std::int32_t CQETable::resyncParameters() { return parameters_.follow(fetchParameters(), QEChange_None); }

std::int32_t CQETable::resyncIndexes() {
  // If the comparison gives QEChange_Added together with QEChange_Reordered, only QEChange_Added
  // is reported.
  if (indexes_) return indexes_.follow(fetchIndexes(), QEChange_None) & ~QEChange_Reordered;  // they have no order
  // With no earlier indexes there is nothing to compare, so the first load counts as no change.
  ensureIndexes();
  return QEChange_None;
}

}  // namespace tv
