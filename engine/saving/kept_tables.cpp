/*
 * Moves tables, indexes, fields, parameters and parameter values to and from a file. A keep method
 * names its object's values once, and the record it gets decides whether that run collects
 * references, writes or loads, so saving and loading follow the same order. savedWithin names the
 * container, which SaveState::add takes into the save before the object. A table's record contains
 * its fields, parameters and indexes, whose own keep methods do the rest; expression fields,
 * summaries and parameter values point at other objects by reference.
 */
#include "core/tree_levels.h"
#include "saving/kept_properties.h"
#include "session/cqe_connection.h"
#include "session/cqe_session.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_parameter_value.h"
#include "session/tables/cqe_summary_field.h"
#include "session/tables/cqe_table.h"

namespace tv {

// ---- Tables ----

RecordKind CQETable::recordKind() const { return {tag::table, 2309}; }

Persistent* CQETable::savedWithin() { return persistentOf(&connection().publicConnection()); }

// Preparing settles which members join the save, writing emits them and loading rebuilds the
// lists. The version in recordKind equals the highest number passed to since below, so a value
// added behind a higher number needs that version raised as well.
void CQETable::keep(SavedRecord& record) {
  record.value(u"Name", table_.name);
  record.value(u"Description", table_.description);
  record.value(u"QualifiedName", table_.qualifiedName);
  record.texts(tag::qualifiers, u"Qualifier", table_.qualifiers);
  record.value(u"Type", table_.type, enumNames::tableTypes);
  record.value(u"Alias", table_.alias);
  record.value(u"IsFlat", table_.isFlat);
  record.value(u"IsLinkable", table_.isLinkable);

  if (record.isLoading()) {  // then they count as asked for
    // The place has to be taken before any member is read: an object that is added to the load
    // lengthens the list whose size gives it.
    placeInFile_ = record.placeInFile();
    fields_.replace({});
    parameters_.replace({});
    indexes_.replace({});
    // LoadState doesn't hold database fields one by one, so it has to hold the list that owns
    // them.
    record.includeFields(fields_.collection());
  }
  if (record.isPreparing()) {
    const bool isComplete = record.takesCompleteTables();
    const bool isCommand = table_.type == QETableType_RowsetTable;
    const bool takesParameters = isCommand || table_.type == QETableType_StoredProc;
    // What the source can't say now is left out; why is the session's latest error.
    if (isComplete) method([&] { ensureFields(); });
    // A complete save asks for parameters whatever the table's type. Otherwise a command or stored
    // procedure is asked about while its connection is open; with a closed one, the include below
    // takes the parameters that the list already has.
    if (isComplete || (takesParameters && dynamic_cast<CQEConnection&>(connection()).isOpen()))
      method([&] { ensureParameters(); });
    if (isComplete) method([&] { ensureIndexes(); });
    // A query needs more than it refers to: a command's nameless column is found by its place among the fields, and
    // each parameter is passed, with its default value where the query has no other.
    if (isComplete || isCommand) record.includeFields(fields_.collection());
    record.include(savedItems<CQEParameter>(parameters_.collection()));
    if (isComplete) record.include(savedItems<CQEIndex>(indexes_.collection()));
  }
  // One call serves the three modes. Preparing passes no items, as include and includeFields have
  // named them already; loading makes a member with an empty description, which the member's own
  // keep fills from its record.
  const auto keepMembers = [&](const ListKind& kind, auto& members) {
    using Members = std::remove_cvref_t<decltype(members)>;
    using Member = Members::Class;
    record.contents(
        kind, record.isPreparing() ? std::vector<Persistent*>() : savedItems<Member>(members.collection()),
        [&] { return make<Member>(sessionLink(), *this, typename Members::Description()); },
        [&](const ComPtr<Member>& member) { members.add(member); });
  };
  // Fields stand before indexes because an index refers to fields of its table by id, and a plain
  // reference has to point at a record that has already begun.
  keepMembers({tag::fields, tag::databaseField}, fields_);
  keepMembers({tag::parameters, tag::parameter}, parameters_);
  keepMembers({tag::indexes, tag::index}, indexes_);

  record.value(u"CommandText", rowsetCommandText_);
  if (record.since(2305)) record.value(u"ExternalIndexes", table_.externalIndexes);
  if (record.since(2306)) record.value(u"OverriddenQualifiedTableName", overriddenQualifiedName_);
  if (record.since(2307)) {
    record.value(u"fileName", table_.fileName);
    record.value(u"binaryData", table_.binaryData);
  }
  if (record.since(2308)) record.value(u"TableId", table_.id);
  if (record.since(2309))
    keepProperties(record, tag::properties, properties_.get(), [&](const auto& property) {
      if (!properties_) properties_ = make<CQEProperties>(sessionLink());
      properties_->addObject(property.get());
    });
}

// SaveState::takeAsOne fills its lookup by name with these. Parameters are left out, as savedAmong
// hands them back unmatched.
std::vector<Persistent*> CQETable::columnsAndIndexes() const {
  std::vector<Persistent*> members = savedItems<CQEDatabaseField>(fields_.collection());
  std::ranges::copy(savedItems<CQEIndex>(indexes_.collection()), std::back_inserter(members));
  return members;
}

RecordKind CQEIndex::recordKind() const { return {tag::index}; }

Persistent* CQEIndex::savedWithin() { return persistentOf(&table_); }

void CQEIndex::keep(SavedRecord& record) {
  record.value(u"Name", index_.name);
  record.value(u"IsPrimaryKey", index_.isPrimaryKey);
  record.value(u"HasUniqueValues", index_.hasUniqueValues);

  // While loading, this collects the referenced fields. Duplicate names are allowed, so that an
  // index over two fields of one name keeps both.
  auto fields = make<CQEFields>(sessionLink(), CollectionSettings{.allowDuplicateNames = true});
  if (!record.isLoading()) fields = engineObject<CQEFields>(ask<CQEIndex>(this, &IQEIndex::get_Fields).get());
  record.references(tag::fields, u"Field", *fields);
  // Without this return, a save would append the names to fieldNames again, once while preparing
  // and once while writing.
  if (!record.isLoading()) return;
  for (std::size_t i = 0; i < fields->size(); ++i)
    index_.fieldNames.push_back(ask(fields->item(i), &IQEField::get_Name));
}

// ---- Fields ----

RecordKind CQEDatabaseField::recordKind() const { return {tag::databaseField, 2308}; }

Persistent* CQEDatabaseField::savedWithin() { return persistentOf(&table_); }

void CQEDatabaseField::keep(SavedRecord& record) {
  record.value(u"Name", description_.name);
  record.value(u"Description", description_.description);
  record.value(u"DataType", description_.type, enumNames::valueTypes);
  record.size(u"FieldSize", description_.size);
  // A record of an older version lacks the values from here on, and the description keeps what it
  // had for them.
  if (record.since(2305)) record.value(u"Attributes", description_.attributes);
  if (record.since(2306)) record.value(u"Precision", description_.precision);
  if (record.since(2307)) record.value(u"Id", description_.id);
  if (record.since(2308)) record.value(u"CanBeProcessedOnServer", description_.canBeProcessedOnServer);
}

RecordKind CQEExpressionField::recordKind() const { return {tag::expressionField, 2307}; }

Persistent* CQEExpressionField::savedWithin() { return persistentOf(publicConnection_.get()); }

void CQEExpressionField::keep(SavedRecord& record) {
  record.value(u"Name", description_.name);
  record.value(u"ExpressionText", text_);
  record.value(u"DataType", description_.type, enumNames::valueTypes);
  record.size(u"FieldSize", description_.size);
  record.value(u"IsParsed", isParsed_);
  // A table may have changed to a connection that comes later in the file.
  record.forwardReferences(tag::tables, u"Table", *tables_);
  if (record.since(2305)) record.value(u"Attributes", description_.attributes);
  if (record.since(2306)) record.value(u"Precision", description_.precision);
  if (record.since(2307)) record.value(u"Id", description_.id);
}

RecordKind CQESummaryField::recordKind() const { return {tag::summaryField, 2305}; }

Persistent* CQESummaryField::savedWithin() { return sessionOf(*this); }

void CQESummaryField::keep(SavedRecord& record) {
  // A saved summary has to have its field. While loading, the reference below is what fills it.
  if (!record.isLoading() && !field_) throw QEException(E_UNEXPECTED);
  record.value(u"SummaryOperation", operation_, enumNames::summaryOperations);
  record.reference(u"SummarizedField", field_);
  // A summary asks its field for nearly everything, so a chain of them takes as much of the stack as a tree.
  int levels = 0;
  // Counts this summary as level 1 and follows the fields while they are summaries themselves, so
  // a chain of exactly mostTreeLevels passes and one more throws. It stands after the reference
  // because a load knows field_ only from there. The count also ends the loop if the chain runs in
  // a circle.
  for (auto* summary = this; summary; summary = engineObjectPointer<CQESummaryField>(summary->field_.get()))
    if (++levels > mostTreeLevels) throw QEException(E_UNEXPECTED);
  if (record.since(2305)) record.value(u"Id", id_);
}

// ---- Parameters ----

RecordKind CQEParameter::recordKind() const { return {tag::parameter, 2309}; }

// One that a host made for a connection may know a table, but stands among the connection's own.
Persistent* CQEParameter::savedWithin() {
  // The parent becomes the owner under which SaveState::add files the parameter. One without a
  // persistent parent ends the save, since no container could list its record.
  auto* const owner = dynamic_cast<Persistent*>(parent());
  if (!owner) throw QEException(E_UNEXPECTED);
  return owner;
}

void CQEParameter::keep(SavedRecord& record) {
  record.value(u"Name", description_.name);
  record.value(u"Description", description_.description);
  record.value(u"Direction", description_.direction, enumNames::parameterDirections);
  record.value(u"DataType", description_.type, enumNames::valueTypes);
  record.size(u"FieldSize", description_.size);
  record.value(u"IsNullable", description_.isNullable);
  record.value(u"AllowsMultipleValues", description_.allowsMultipleValues);
  record.value(u"AllowsRanges", description_.allowsRanges);
  // Goes through the tagged form, which can hold a single value, a range or a list. A field read
  // as such a value is dropped, because the record being read is a parameter's.
  record.value(tag::defaultValue, description_.defaultValue);
  if (record.since(2305)) record.value(u"Attributes", description_.attributes);
  if (record.since(2306)) record.value(u"Precision", description_.precision);
  if (record.since(2307)) {
    record.value(u"AllowDiscreteValues", description_.allowsDiscreteValues);
    record.value(u"IsPartOfGroup", description_.isPartOfGroup);
    record.value(u"GroupNumber", description_.groupNumber);
    record.value(u"IsMutuallyExclusiveGroup", description_.isMutuallyExclusiveGroup);
    record.value(u"IsRadioButton", description_.isRadioButton);
    record.value(u"IsCheckBox", description_.isCheckBox);
  }
  if (record.since(2308)) record.value(u"Id", description_.id);
  if (record.since(2309)) {
    record.value(tag::defaultValueDesc, description_.defaultValueDescriptions);
    record.value(u"PromptingTime", description_.promptingTime);
    record.value(u"MaxValue", description_.maximumValue);
    record.value(u"MinValue", description_.minimumValue);
    record.value(u"EditMask", description_.editMask);
    record.value(u"AllowCustomValues", description_.allowsCustomValues);
    record.value(u"DefaultSortOrder", description_.sortOrder, enumNames::parameterSortOrders);
    record.value(u"DefaultSortMethod", description_.sortMethod, enumNames::parameterSortMethods);
    record.value(u"DefaultDisplayType", description_.displayType, enumNames::parameterDisplayTypes);
  }
}

RecordKind CQEParameterValue::recordKind() const { return {tag::parameterValue}; }

void CQEParameterValue::keep(SavedRecord& record) {
  // A parameter that several connections share may have no id while preparing. SaveState::write
  // settles those before the first record, so that this reference finds one.
  record.reference(u"Parameter", parameter_);
  record.value(tag::value, value_);
}

}  // namespace tv
