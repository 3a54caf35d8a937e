#include "session/tables/cqe_table.h"

#include <tvplatform/text.h>

#include <utility>

#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"
#include "session/capabilities.h"
#include "session/cqe_connection.h"
#include "session/tables/aliases.h"
#include "session/tables/cqe_database_field.h"
#include "session/tables/csimple_qe_tables.h"
#include "session/tables/member_merge.h"

namespace tv {

namespace {

constexpr std::uint32_t invalidAlias = 240;

// Hosts leave out a part of names by this text; a boolean has no meaning here.
std::uint16_t isSwitchedOff(IQEProperties* properties, std::u16string_view name) {
  ComPtr<IQEProperty> property;
  if (!properties || FAILED(properties->get_Item(Variant(name), property.put()))) return 0;
  const Variant value = ask(property.get(), &IQEProperty::get_Value);
  return VariantIsString(value) && equalNoCase(VariantGetString(value), u"FALSE");
}

}  // namespace

CQETable::CQETable(CQEConnection& connection, TableDescription table)
    : EngineTreeObject(connection.sessionLink()), connection_(&connection), table_(std::move(table)) {
  connection.addTable(this);
}

CQETable::CQETable(CQEConnection& connection, const DbTableInfo& record) : CQETable(connection, describe(record)) {
  if (record.tableProperties->count == 0) return;
  properties_ = make<CQEProperties>(sessionLink());
  properties_->assignFromDbPropertyCollection(*record.tableProperties);
}

CQETable::~CQETable() { connection_->removeTable(this); }

HRESULT CQETable::get_Connection(IQEConnection** connection) {
  return getter(connection, ComPtr<IQEConnection>(connection_));
}

HRESULT CQETable::ChangeConnection(IQEConnection* connection) {
  const auto target = engineObject<CQEConnection>(connection);
  if (!target) return report(E_INVALIDARG);
  return method([&] { setConnection(*target); });
}

void CQETable::setConnection(CQEConnection& connection) {
  if (connection_ == &connection) return;
  connection_->removeFromTables(this);
  connection_->removeTable(this);
  connection_ = &connection;
  connection.addTable(this);  // whose child it becomes
}

// ---- What it is ----

HRESULT CQETable::get_NthQualifier(std::int32_t index, BSTR* qualifier) {
  if (!qualifier) return report(E_POINTER);
  if (index < 0 || static_cast<std::size_t>(index) >= table_.qualifiers.size()) return report(E_INVALIDARG);
  return getter(qualifier, table_.qualifiers[index]);
}

HRESULT CQETable::put_Alias(BSTR alias) {
  return method([&] {
    const std::u16string wanted(view(alias));
    const auto isAccepted = [&] {
      Owned<DbTableInfo> record = toRecord();
      setText(record->alias, wanted);
      const auto answer = connection_->tableSource().checkAliasWithDriver(*record);
      return answer ? *answer == wanted : IsValidAlias(wanted);
    };
    if (wanted.empty() || !isAccepted()) throw QEException(E_INVALIDARG, invalidAlias, wanted);
    table_.alias = wanted;
  });
}

// ---- What its driver needs to know ----

HRESULT CQETable::put_ExternalIndexes(BSTR files) {
  if (table_.externalIndexes == view(files)) return S_OK;
  return method([&] {
    table_.externalIndexes = view(files);
    indexes_.reset();
  });
}

HRESULT CQETable::put_MaintainPre9Behaviour(VARIANT_BOOL option) {
  maintainPre9Behaviour_ = option != VARIANT_FALSE;
  return S_OK;
}

HRESULT CQETable::get_BinaryData(VARIANT* data) {
  if (!data) return E_POINTER;
  return method([&] { *data = BytesToVariant(table_.binaryData).detach(); });
}

HRESULT CQETable::put_BinaryData(VARIANT data) {
  return method([&] { table_.binaryData = VariantToBytes(data); });
}

HRESULT CQETable::get_Properties(IQEProperties** properties) {
  if (!properties) return report(E_POINTER);
  return method([&] {
    if (!properties_) properties_ = make<CQEProperties>(sessionLink());
    return assignOut(properties, properties_);
  });
}

const std::u16string& CQETable::sourceName() const {
  if (!overriddenQualifiedName_.empty()) return overriddenQualifiedName_;
  return table_.qualifiedName.empty() ? table_.name : table_.qualifiedName;
}

Owned<DbTableInfo> CQETable::toRecord() {
  Owned<DbTableInfo> record;
  setText(record->name, table_.name);
  setText(record->description, table_.description);
  setText(record->qualifiedName, sourceName());
  setText(record->alias, table_.alias.empty() ? table_.name : table_.alias);
  setText(record->externalIndexes, table_.externalIndexes);
  setText(record->fileName, table_.fileName);
  record->tableType = table_.type;
  record->isFlat = table_.isFlat;
  record->isLinkable = table_.isLinkable;
  record->maintainPre9Behaviour = maintainPre9Behaviour_;

  // Of the name that a host has put in their place only the number of qualifiers is known.
  if (const std::size_t count = table_.qualifiers.size(); count > 0) {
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
  if (properties_) std::swap(*record->tableProperties, *PropertiesToDbPropertyCollection(properties_.get(), session()));

  const auto connectionProperties = ask(connection_, &IQEConnection::get_Properties);
  record->omitCatalog = isSwitchedOff(connectionProperties.get(), u"QE_UseCatalogProperty");
  record->omitOwner = isSwitchedOff(connectionProperties.get(), u"QE_UseOwnerProperty");
  return record;
}

Owned<DbTableInfo> TableToDbTableInfo(IQETable* table) {
  const auto own = engineObject<CQETable>(table);
  if (!own) throw QEException(E_POINTER);
  return own->toRecord();
}

// ---- What it has ----

bool CQETable::hasSource() const {
  return table_.type != QETableType_RowsetTable && (!isOffline_ || connection_->isOpenNow());
}

bool CQETable::hasSourceOfParameters() const {
  if (table_.type != QETableType_RowsetTable) return hasSource();
  return ReadBoolConnectionPropertyById(connection_, capability::canHandleParameterizedCommand) &&
         (!isOffline_ || connection_->isOpenNow());
}

TableFields::Items CQETable::fetchFields(IQEParameterValues* parameterValues) {
  TableFields::Items fields;
  for (const auto& record : connection_->tableSource().fetchTableFields(*toRecord(), parameterValues))
    fields.emplace_back(make<CQEDatabaseField>(sessionLink(), *this, describe(*record)));
  return fields;
}

TableParameters::Items CQETable::fetchParameters() {
  TableParameters::Items parameters;
  for (const auto& record : connection_->tableSource().fetchTableParameters(*toRecord()))
    parameters.emplace_back(make<CQEParameter>(sessionLink(), describe(*record, session()), this));
  return parameters;
}

TableIndexes::Items CQETable::fetchIndexes() {
  TableIndexes::Items indexes;
  for (const auto& record : connection_->tableSource().fetchTableIndexes(*toRecord()))
    indexes.emplace_back(make<CQEIndex>(sessionLink(), *this, describe(*record)));
  return indexes;
}

void CQETable::ensureFields() {
  if (!fields_) fields_.replace(hasSource() ? fetchFields() : TableFields::Items());
}

void CQETable::ensureParameters() {
  if (!parameters_) parameters_.replace(hasSourceOfParameters() ? fetchParameters() : TableParameters::Items());
}

void CQETable::ensureIndexes() {
  if (indexes_) return;
  if (!hasSource()) return indexes_.replace({});
  ensureFields();        // which the indexes refer to
  indexes_.replace({});  // and so it stays when the driver fails
  indexes_.replace(fetchIndexes());
}

HRESULT CQETable::get_Fields(IQEFields** fields) {
  if (!fields) return report(E_POINTER);
  *fields = nullptr;
  return method([&] {
    ensureFields();
    return assignOut(fields, fields_.collection());
  });
}

HRESULT CQETable::get_CurrentFields(IQEFields** fields) {
  if (!fields) return report(E_POINTER);
  *fields = nullptr;
  return method([&] {
    if (!fields_) fields_.replace({});
    return assignOut(fields, fields_.collection());
  });
}

HRESULT CQETable::get_Parameters(IQEParameters** parameters) {
  if (!parameters) return report(E_POINTER);
  *parameters = nullptr;
  return method([&] {
    ensureParameters();
    return assignOut(parameters, parameters_.collection());
  });
}

HRESULT CQETable::get_Indexes(IQEIndexes** indexes) {
  if (!indexes) return report(E_POINTER);
  *indexes = nullptr;
  return method([&] {
    ensureIndexes();
    return assignOut(indexes, indexes_.collection());
  });
}

HRESULT CQETable::MakeFieldWithId(BSTR id, BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum,
                                  std::int32_t size, std::int32_t attributes, IQEField** field) {
  if (!field) return report(E_POINTER);
  *field = nullptr;
  return method([&] {
    const FieldDescription made{.id = std::u16string(view(id)),
                                .name = std::u16string(view(name)),
                                .description = std::u16string(view(description)),
                                .type = type,
                                .size = size,
                                .attributes = attributes};
    const ComPtr<IQEField> added = make<CQEDatabaseField>(sessionLink(), *this, made);
    fields_.add(added);
    return assignOut(field, added);
  });
}

HRESULT CQETable::MakeParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction, QEValueTypeEnum type,
                                std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                                VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                IQEParameter** parameter) {
  if (!parameter) return report(E_POINTER);
  *parameter = nullptr;
  return method([&] {
    if (!parameters_) parameters_.replace({});
    return parameters_.collection()->MakeParameterWithId(nullptr, nullptr, name, description, direction, type, size,
                                                         attributes, isNullable, allowsMultipleValues, allowsRanges,
                                                         defaultValue, parameter);
  });
}

TableFields::Items CQETable::copiesOf(const TableFields::Items& fields) {
  TableFields::Items copies;
  for (const auto& field : fields)
    if (query<IQEDatabaseField>(field))
      copies.emplace_back(make<CQEDatabaseField>(sessionLink(), *this, describe(field.get())));
  return copies;
}

HRESULT CQETable::MakeCopy(IQETable** table) {
  if (!table) return report(E_POINTER);
  *table = nullptr;
  return method([&] {
    TableDescription description = table_;
    description.externalIndexes.clear();
    description.fileName.clear();
    description.binaryData.clear();
    const auto copy = make<CQETable>(*connection_, std::move(description));
    copy->overriddenQualifiedName_ = overriddenQualifiedName_;
    copy->rowsetCommandText_ = rowsetCommandText_;
    if (properties_) copy->properties_ = properties_->clone(sessionLink());

    if (fields_) copy->fields_.replace(copy->copiesOf(fields_.items()));
    if (parameters_) {
      TableParameters::Items copies;
      for (const auto& parameter : parameters_.items())
        copies.emplace_back(make<CQEParameter>(sessionLink(), describe(parameter.get()), copy.get()));
      copy->parameters_.replace(copies);
    }
    if (indexes_) {
      TableIndexes::Items copies;
      for (const auto& index : indexes_.items())
        copies.emplace_back(make<CQEIndex>(sessionLink(), *copy, describe(index.get())));
      copy->indexes_.replace(copies);
    }
    return assignOut(table, copy);
  });
}

HRESULT CQETable::get_ChildTables(IQETables** tables) {
  if (!tables) return report(E_POINTER);
  *tables = nullptr;
  return method([&] {
    auto children = connection_->tableSource().fetchChildTables(*toRecord());
    if (!children) return S_OK;
    const auto list = make<CSimpleQETables>(sessionLink());
    for (ChildTable& child : *children) {
      connection_->tableSource().makeValidAlias(*child.table, std::u16string(textOf(child.table->name)));
      const auto table = make<CQETable>(*connection_, *child.table);
      TableFields::Items fields;
      for (const auto& record : child.fields)
        fields.emplace_back(make<CQEDatabaseField>(sessionLink(), *table, describe(*record)));
      table->fields_.replace(fields);
      list->addObject(table.get());
    }
    return assignOut(tables, list);
  });
}

// ---- What has changed ----

HRESULT CQETable::UpdateFields(IQEFields* fields, QEChangeTypeEnum* fieldChanges) {
  if (!fields || !fieldChanges) return report(E_POINTER);
  *fieldChanges = QEChange_None;
  return method([&] {
    const auto latest = itemsOf<IQEField>(fields);
    *fieldChanges = static_cast<QEChangeTypeEnum>(mergeMembers(fields_.items(), latest).changes);
    if (*fieldChanges != QEChange_None) fields_.replace(copiesOf(latest));
  });
}

HRESULT CQETable::ResyncEx(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges,
                           QEChangeTypeEnum* fieldChanges, QEChangeTypeEnum* parameterChanges,
                           QEChangeTypeEnum* indexChanges, QEResyncOptionEnum options) {
  if (!tableChanges || !fieldChanges || !parameterChanges || !indexChanges) return report(E_POINTER);
  *tableChanges = *fieldChanges = *parameterChanges = *indexChanges = QEChange_None;
  if (!connection_->isOpenNow()) return report(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  if (table_.type == QETableType_RowsetTable) return report(E_NOTIMPL);  // its fields come with its rows
  return method([&] {
    *tableChanges = static_cast<QEChangeTypeEnum>(resyncDescription());
    if (*tableChanges & QEChange_Removed) return;
    if (!(options & QEResyncOptions_SkipFields))
      *fieldChanges = static_cast<QEChangeTypeEnum>(resyncFields(parameterValues));
    if (!(options & QEResyncOptions_SkipParameters))
      *parameterChanges = static_cast<QEChangeTypeEnum>(resyncParameters());
    if (!(options & QEResyncOptions_SkipIndexes)) *indexChanges = static_cast<QEChangeTypeEnum>(resyncIndexes());
    isOffline_ = false;
  });
}

HRESULT CQETable::ResyncParameters(QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* parameterChanges) {
  if (!tableChanges || !parameterChanges) return report(E_POINTER);
  *tableChanges = *parameterChanges = QEChange_None;
  return method([&] {
    *parameterChanges = static_cast<QEChangeTypeEnum>(resyncParameters());
    isOffline_ = false;
  });
}

std::int32_t CQETable::resyncDescription() {
  const DbFetchTableInfoOptions options{.value = static_cast<std::uint32_t>(table_.type),
                                        .flag = maintainPre9Behaviour_};
  try {
    return updateDescription(table_, describe(*connection_->tableSource().fetchTableInfo(sourceName(), options)));
  } catch (const QEException&) {
    // A table that the source doesn't give any more is gone, whatever the reason.
    connection_->removeFromTables(this);
    return QEChange_Removed;
  }
}

std::int32_t CQETable::resyncFields(IQEParameterValues* parameterValues) {
  if (fields_) return fields_.follow(fetchFields(parameterValues));
  fields_.replace(fetchFields(parameterValues));
  return QEChange_Added;
}

std::int32_t CQETable::resyncParameters() {
  if (parameters_) return parameters_.follow(fetchParameters());
  parameters_.replace(fetchParameters());
  return QEChange_None;
}

std::int32_t CQETable::resyncIndexes() {
  if (indexes_) return indexes_.follow(fetchIndexes()) & ~QEChange_Reordered;  // they have no order
  ensureIndexes();
  return QEChange_None;
}

}  // namespace tv
