#pragma once

#include <tvqe/tables.h>

#include <memory>
#include <optional>
#include <string>

#include "core/cqe_properties.h"
#include "core/persistent.h"
#include "session/tables/cqe_database_field.h"
#include "session/tables/cqe_fields.h"
#include "session/tables/cqe_index.h"
#include "session/tables/cqe_parameters.h"
#include "session/tables/table_description.h"
#include "session/tables/table_members.h"
#include "session/tables/table_source.h"

namespace tv {

using TableFields = TableMembers<CQEDatabaseField, CQEFields, IQEField, DbFieldInfo>;
using TableParameters = TableMembers<CQEParameter, CQEParameters, IQEParameter, DbParameterInfo>;
using TableIndexes = TableMembers<CQEIndex, CQEIndexes, IQEIndex, DbIndexInfo>;

// A table, view or procedure of a connection, which it keeps alive. It asks the source for its fields,
// parameters and indexes when they are first needed, and again only to resynchronise.
//
// A rowset can be described by a table, too. That one belongs to the rowset:
//
//   const auto table = make<CQETable>(*this, connection, TableDescription{.name = ..., .alias = ...});
//   for (const FieldDescription& field : fields) table->addField(field);
//   addChild(table.get());  // from now on a plain pointer to it is good for as long as the rowset
//
// It may have no connection. Its makers give it the fields, and resynchronising reads them anew.
class CQETable final : public EngineTreeObject<IQETable, Persistent> {
 public:
  CQETable(TableConnection& connection, TableDescription table);
  CQETable(TableConnection& connection, const DbTableInfo& record);
  // Of a rowset: Rowset is the engine's class of it.
  template <class Rowset>
  CQETable(Rowset& rowset, IQEConnection* connection, TableDescription table)
      : CQETable(rowset.sessionLink(), &rowset, rowset, connection, std::move(table)) {}
  ~CQETable() override;

  HRESULT get_Connection(IQEConnection** connection) override;
  HRESULT ChangeConnection(IQEConnection* connection) override;

  // ---- What it is ----
  HRESULT get_Name(BSTR* name) override { return getter(name, table_.name); }
  HRESULT get_QualifiedName(BSTR* name) override { return getter(name, table_.qualifiedName); }
  HRESULT get_NQualifiers(std::int32_t* count) override {
    return getter(count, static_cast<std::int32_t>(table_.qualifiers.size()));
  }
  HRESULT get_NthQualifier(std::int32_t index, BSTR* qualifier) override;
  HRESULT get_Description(BSTR* description) override { return getter(description, table_.description); }
  HRESULT get_Alias(BSTR* alias) override { return getter(alias, table_.alias); }
  HRESULT put_Alias(BSTR alias) override;
  HRESULT get_Type(QETableTypeEnum* type) override { return getter(type, table_.type); }
  HRESULT get_IsFlat(VARIANT_BOOL* isFlat) override { return getter(isFlat, table_.isFlat); }
  HRESULT get_IsLinkable(VARIANT_BOOL* isLinkable) override { return getter(isLinkable, table_.isLinkable); }
  HRESULT get_TableId(BSTR* id) override { return getter(id, table_.id); }
  HRESULT get_OverriddenQualifiedTableName(BSTR* name) override { return getter(name, overriddenQualifiedName_); }
  HRESULT put_OverriddenQualifiedTableName(BSTR name) override { return setter(overriddenQualifiedName_, name); }
  HRESULT get_RowsetCommandText(BSTR* text) override { return getter(text, rowsetCommandText_); }
  HRESULT put_RowsetCommandText(BSTR text) override { return setter(rowsetCommandText_, text); }

  // ---- What its driver needs to know ----
  HRESULT get_ExternalIndexes(BSTR* files) override { return getter(files, table_.externalIndexes); }
  HRESULT put_ExternalIndexes(BSTR files) override;
  HRESULT get_MaintainPre9Behaviour(VARIANT_BOOL* option) override { return getter(option, maintainPre9Behaviour_); }
  HRESULT put_MaintainPre9Behaviour(VARIANT_BOOL option) override;
  HRESULT get_FileName(BSTR* name) override { return getter(name, table_.fileName); }
  HRESULT put_FileName(BSTR name) override { return setter(table_.fileName, name); }
  HRESULT get_BinaryData(VARIANT* data) override;
  HRESULT put_BinaryData(VARIANT data) override;
  HRESULT get_Properties(IQEProperties** properties) override;

  // ---- What it has ----
  HRESULT get_Fields(IQEFields** fields) override;
  HRESULT get_CurrentFields(IQEFields** fields) override;
  HRESULT UpdateFields(IQEFields* fields, QEChangeTypeEnum* fieldChanges) override;
  HRESULT get_Parameters(IQEParameters** parameters) override;
  HRESULT get_Indexes(IQEIndexes** indexes) override;
  HRESULT get_ChildTables(IQETables** tables) override;
  HRESULT MakeField(BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum kind, std::int32_t size,
                    std::int32_t attributes, IQEField** field) override {
    return MakeFieldWithId(nullptr, name, description, type, kind, size, attributes, field);
  }
  HRESULT MakeFieldWithId(BSTR id, BSTR name, BSTR description, QEValueTypeEnum type, QEFieldKindEnum kind,
                          std::int32_t size, std::int32_t attributes, IQEField** field) override;
  HRESULT MakeParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction, QEValueTypeEnum type,
                        std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                        VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                        IQEParameter** parameter) override;
  HRESULT MakeCopy(IQETable** table) override;

  // ---- What has changed ----
  HRESULT Resync(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* fieldChanges,
                 QEChangeTypeEnum* parameterChanges, QEChangeTypeEnum* indexChanges) override {
    return ResyncEx(parameterValues, tableChanges, fieldChanges, parameterChanges, indexChanges,
                    QEResyncOptions_Default);
  }
  HRESULT ResyncEx(IQEParameterValues* parameterValues, QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* fieldChanges,
                   QEChangeTypeEnum* parameterChanges, QEChangeTypeEnum* indexChanges,
                   QEResyncOptionEnum options) override;
  HRESULT ResyncParameters(QEChangeTypeEnum* tableChanges, QEChangeTypeEnum* parameterChanges) override;

  // ---- Its rows ----
  HRESULT get_Rowset(VARIANT parameterValues, IQERowset** rowset) override {
    return get_RowsetWithBindingInfo(Variant(), parameterValues, rowset);
  }
  HRESULT get_RowsetWithBindingInfo(VARIANT bindings, VARIANT parameterValues, IQERowset** rowset) override;

  // Expires with this object, for pointers to it that keep nothing.
  std::weak_ptr<void> lifetime();

  // Made by hand and not looked for in the source yet.
  void setOffline() { isOffline_ = true; }
  void setConnection(TableConnection& connection);
  ComPtr<CQEDatabaseField> addField(FieldDescription field);
  ComPtr<CQEParameter> addParameter(ParameterDescription parameter);
  // Its command's rows, run for the caller alone. Null for a table without a command, or with one that may change
  // something and has run already.
  ComPtr<IQERowset> runCommand(const VARIANT& bindings, const VARIANT& parameterValues, QEOpenRowsetOptionEnum options);
  const std::u16string& sourceName() const;  // by which the driver knows it
  const std::u16string& aliasInCommands() const { return table_.alias.empty() ? table_.name : table_.alias; }
  // Of two objects with one connection, name and alias: whether a query takes them for one table, as a loaded one and
  // the listed one, unless it links them with each other. Each call of a procedure or a command has parameters of its
  // own.
  bool isSameAs(const CQETable& other) const;
  // Made by MakeCopy, without an alias of its own.
  bool isPlainCopy() const { return copiedAlias_ == table_.alias; }
  const PlaceInFile& placeInFile() const { return placeInFile_; }
  // Of a rowset that got another name.
  void rename(const std::u16string& name);
  // As the driver gets to see it.
  Owned<DbTableInfo> toRecord();

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;
  std::vector<Persistent*> columnsAndIndexes() const;  // those that it has now: its source isn't asked

 private:
  CQETable(SessionLink session, IQERowset* rowset, QEConnectedObject& rowsetNode, IQEConnection* connection,
           TableDescription table);
  void join(TableConnection& connection);
  TableConnection& connection() const;  // throws without one
  bool isConnectionOpen() const { return connection_ && connection_->isOpenNow(); }

  // Whether there is a source to ask for members; otherwise the table has those that are made by hand.
  bool hasSource() const;
  bool hasSourceOfParameters() const;
  TableFields::Items fetchFields(IQEParameterValues* parameterValues = nullptr);
  TableParameters::Items fetchParameters();
  TableIndexes::Items fetchIndexes();
  void ensureFields();
  void ensureParameters();
  void ensureIndexes();

  bool canHandleParameterizedCommand() const;
  // Its own, or one that is opened for the rows or the columns alone.
  ComPtr<IQERowset> openRowset(const VARIANT& bindings, const VARIANT& parameterValues, QEOpenRowsetOptionEnum options);

  std::int32_t resyncDescription();
  std::int32_t resyncFields(IQEParameterValues* parameterValues);
  std::int32_t resyncParameters();
  std::int32_t resyncIndexes();
  ComPtr<IQERowset> openCommand(const VARIANT& bindings, const VARIANT& parameterValues,
                                QEOpenRowsetOptionEnum options);
  std::int32_t resyncRowsetFields(IQEParameterValues* parameterValues);

  IQERowset* const rowset_;  // whose table this is: its parent in the object tree; otherwise null
  TableConnection* connection_ = nullptr;
  ComPtr<IQEConnection> keptConnection_;  // of a rowset's table; others have it as their parent
  TableDescription table_;
  std::u16string overriddenQualifiedName_;
  std::u16string rowsetCommandText_;
  bool maintainPre9Behaviour_ = false;
  std::optional<std::u16string> copiedAlias_;  // of the table that it is a copy of
  PlaceInFile placeInFile_;
  ComPtr<CQEProperties> properties_;
  TableFields fields_{*this};
  TableParameters parameters_{*this};
  TableIndexes indexes_{*this};
  std::shared_ptr<void> lifetime_;  // made when first asked for
};

// Throws QEException for a table that isn't the engine's.
Owned<DbTableInfo> TableToDbTableInfo(IQETable* table);

}  // namespace tv
