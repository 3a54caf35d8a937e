#include <tvqe/rowset.h>

#include "core/command_text.h"
#include "core/connection_properties.h"
#include "core/read_only_command.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/cqe_table.h"

namespace tv {

bool CQETable::canHandleParameterizedCommand() const {
  return connection_ &&
         ReadBoolConnectionPropertyById(&connection_->publicConnection(), capability::canHandleParameterizedCommand);
}

HRESULT CQETable::get_RowsetWithBindingInfo(VARIANT bindings, VARIANT parameterValues, IQERowset** rowset) {
  return answer(rowset, [&] { return openRowset(bindings, parameterValues, QEOpenRowset_Default); });
}

ComPtr<IQERowset> CQETable::openRowset(const VARIANT& bindings, const VARIANT& parameterValues,
                                       QEOpenRowsetOptionEnum options) {
  return rowset_ ? ComPtr<IQERowset>(rowset_) : openCommand(bindings, parameterValues, options);
}

ComPtr<IQERowset> CQETable::openCommand(const VARIANT& bindings, const VARIANT& parameterValues,
                                        QEOpenRowsetOptionEnum options) {
  if (!IsCommand(rowsetCommandText_) || !connection_) throw QEException(report(E_FAIL));
  const bool forRows = !(options & QEOpenRowset_ForSchemaOnly);
  const Variant source = forRows && fields_ ? Variant(static_cast<IQETable*>(this)) : Variant(rowsetCommandText_);
  ComPtr<IQERowset> opened;
  ThrowIfFailed(connection_->publicConnection().OpenRowsetWithBindingInfo(bindings, Bstr(table_.alias).get(), source,
                                                                          options, parameterValues, opened.put()));
  if (!opened) throw QEException(report(E_FAIL));
  return opened;
}

ComPtr<IQERowset> CQETable::runCommand(const VARIANT& bindings, const VARIANT& parameterValues,
                                       QEOpenRowsetOptionEnum options) {
  if (!IsCommand(rowsetCommandText_) || !connection_) return nullptr;
  if (rowset_ && !IsReadOnlyCommand(rowsetCommandText_)) return nullptr;
  return openCommand(bindings, parameterValues, options);
}

std::int32_t CQETable::resyncRowsetFields(IQEParameterValues* parameterValues) {
  Variant values;
  if (parameterValues) values = ParameterValuesToVariant(parameterValues);
  else if (!rowset_ && !canHandleParameterizedCommand()) values = MakeParameterValues(this, sessionLink());

  ComPtr<IQERowsetColumns> columns;
  ThrowIfFailed(openRowset(Variant(), values, QEOpenRowset_ForSchemaOnly)->get_Columns(columns.put()));
  TableFields::Items fields;
  for (const auto& column : itemsOf<IQERowsetColumn>(columns.get()))
    if (auto field = ask(column.get(), &IQERowsetColumn::get_Field)) fields.push_back(std::move(field));
  return fields_.follow(fields_.copies(fields), QEChange_Added);
}

}  // namespace tv
