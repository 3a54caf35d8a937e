/*
 * Turns one repository table into a CQETable on the given connection. The names, type and alias
 * are read first into a TableDescription, the table is built from that, and then the command text,
 * fields and parameters are put on it. The repository's failures are thrown on the way, so the
 * caller gets either a table or an exception.
 */
#include "semlar_view/data_tables.h"

#include "semlar_view/field_definitions.h"

namespace tv {

namespace {

bool isLinkable(const ComPtr<IDefinitionProperties>& properties) {
  // With null properties the value set here stands; a table becomes unlinkable through an explicit
  // VARIANT_FALSE.
  VARIANT_BOOL isLinkable = VARIANT_TRUE;  // also where nothing is said of it
  if (properties) properties->GetBoolean(Bstr(u"Table_IsLinkable").get(), &isLinkable);
  return isLinkable != VARIANT_FALSE;
}

// A repository needn't know of such names. But where it fails to tell one, the plain name may be another table's.
std::u16string qualifiedNameOf(const RepositoryCalls& calls, const ComPtr<IRepositoryTable>& table) {
  Bstr name;
  const HRESULT result = table->get_QualifiedName(name.put());
  // E_NOTIMPL passes and leaves the name empty; another failure throws.
  if (result != E_NOTIMPL) calls.check(result);
  return name.str();
}

TableDescription describe(const RepositoryCalls& calls, const ComPtr<IRepositoryTable>& table) {
  TableDescription description{.description = calls.get(table, &IRepositoryTable::get_Description),
                               .qualifiedName = qualifiedNameOf(calls, table),
                               .type = QETableType_BaseTable,
                               .alias = calls.get(table, &IRepositoryTable::get_Alias)};
  if (query<IDataProcedure>(table)) description.type = QETableType_StoredProc;
  // This test comes second, so a table that answers to both interfaces ends as
  // QETableType_RowsetTable.
  if (query<ICommandTable>(table)) description.type = QETableType_RowsetTable;

  // Some kinds have names of their own.
  if (const auto a = query<IRepositoryTableKindA>(table)) {
    description.name = calls.get(a, &IRepositoryTableKindA::get_Name);
    description.isLinkable = isLinkable(calls.get(a, &IRepositoryTableKindA::get_Properties));
  } else if (const auto b = query<IRepositoryTableKindB>(table)) {
    // This kind and the next are not asked whether they are linkable, so the default of
    // TableDescription stands.
    description.name = calls.get(b, &IRepositoryTableKindB::get_Name);
  } else if (const auto c = query<IRepositoryTableKindC>(table)) {
    description.name = calls.get(c, &IRepositoryTableKindC::get_Name);
  } else {
    description.name = calls.get(table, &IRepositoryTable::get_Name);
    description.isLinkable = isLinkable(calls.get(table, &IRepositoryTable::get_Properties));
  }
  return description;
}

}  // namespace

ComPtr<CQETable> makeDataTable(const RepositoryCalls& calls, CQEConnection& connection,
                               const ComPtr<IRepositoryTable>& table) {
  auto made = make<CQETable>(connection, describe(calls, table));
  made->setOffline();
  if (const auto command = query<ICommandTable>(table))
    ThrowIfFailed(made->put_RowsetCommandText(Bstr(calls.get(command, &ICommandTable::get_CommandText)).get()));

  // Two definitions with the same CUID share one field. A definition that can't be read adds
  // nothing and is passed over, because the answer of add isn't looked at.
  MetaDataFields fields(calls, made);
  for (const auto& field : calls.items(calls.get(table, &IRepositoryTable::get_Fields))) fields.add(field);

  // An unreadable parameter, unlike an unreadable field, makes the whole table fail, since
  // describe throws.
  if (const auto procedure = query<IDataProcedure>(table))
    for (const auto& item : calls.items(calls.get(procedure, &IDataProcedure::get_Parameters)))
      if (const auto parameter = query<IParameterFieldDefinition>(item))
        made->addParameter(tv::describe(parameter, connection.session()));
  return made;
}

}  // namespace tv
