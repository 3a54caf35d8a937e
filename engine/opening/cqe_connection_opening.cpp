#include <tvplatform/text.h>

#include "core/command_text.h"
#include "core/connection_properties.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"
#include "criteria/cqe_join_node.h"
#include "opening/command_parameters.h"
#include "opening/metadata_commands.h"
#include "opening/open_rowsets.h"
#include "query/cqe_query_info.h"
#include "query/prepare_query.h"
#include "query/query_walks.h"
#include "rowset/driver/driver_rows.h"
#include "rowset/surface/cqe_rowset.h"
#include "session/tables/cqe_parameter_values.h"

namespace tv {
namespace {

// One request to open something on a connection.
class Opening {
 public:
  Opening(CQEConnection& connection, QEOpenRowsetOptionEnum options, const VARIANT& bindings, const VARIANT& values)
      : connection_(connection), options_(options), bindings_(bindings), values_(values) {}

  ComPtr<IQERowset> open(const VARIANT& source) {
    const auto table = isKindGiven() ? nullptr : query<IQETable>(VariantGetInterface(source));
    if (table) return openTable(*table.get());
    if (has(QEOpenRowset_CommandTextType) || (!isKindGiven() && VariantIsString(source))) {
      if (!isKindGiven() && !ReadBoolConnectionPropertyById(&connection_, capability::canExecuteCommand))
        throw QEException(E_NOTIMPL, message::notForThisConnection);
      return flattened(openCommand(source), options_, connection_.sessionLink());
    }
    const bool isQuery = query<IQEQueryInfo>(VariantGetInterface(source)) || has(QEOpenRowset_QueryInfoType);
    if (!has(QEOpenRowset_AttachToRowsetType) && isQuery) throw QEException(connection_.report(E_INVALIDARG));
    return flattened(attach(source), options_, connection_.sessionLink());
  }

 private:
  bool has(QEOpenRowsetOptionEnum option) const { return (options_ & option) != 0; }
  bool isKindGiven() const {
    return (options_ & (QEOpenRowset_QueryInfoType | QEOpenRowset_CommandTextType | QEOpenRowset_AttachToRowsetType)) !=
           0;
  }

  ComPtr<CQEQueryInfo> newQuery() const { return make<CQEQueryInfo>(connection_.sessionLink()); }

  ComPtr<IQERowset> openTable(IQETable& table) {
    const auto query = newQuery();
    ComPtr<IQEFields> fields;
    ThrowIfFailed(table.get_Fields(fields.put()));
    for (const auto& field : itemsOf<IQEField>(fields.get())) query->parts().requiredFields->addObject(field.get());

    if (ask(&table, &IQETable::get_Type) == QETableType_StoredProc) {
      refusePlainValues();
      if (query->parts().requiredFields->size() == 0) return runProcedure(query, table);
    }
    std::u16string text(trim(ask(&table, &IQETable::get_RowsetCommandText)));
    if (!IsCommand(text) || ask(&table, &IQETable::get_Type, QETableType_Unknown) != QETableType_RowsetTable) {
      ComPtr<IQERowset> rowset;
      passValues(values_, *query->parts().parameterInputValues);
      ThrowIfFailed(query->OpenRowsetWithBindingInfo(bindings_, options_, rowset.put()));
      return rowset;
    }
    if (ReadBoolConnectionPropertyById(&connection_, capability::canHandleParameterizedCommand)) {
      refusePlainValues();
      passValues(values_, *query->parts().parameterInputValues);
    } else {
      text = SubstituteCommandParameters(connection_, text, values_,
                                         MakeParameterValues(&table, connection_.sessionLink()));
    }
    const auto rowset = runCommand(query, text, false);
    rowset->put_Name(Bstr(ask(&table, &IQETable::get_Name)).get());
    return flattened(rowset, options_, connection_.sessionLink());
  }

  // Its columns are known when it has run, if it has any.
  ComPtr<IQERowset> runProcedure(const ComPtr<CQEQueryInfo>& query, IQETable& table) const {
    QueryParts& parts = query->parts();
    parts.type = QueryType_StoredProcedure;
    parts.joinInfo = make<CQEJoinNode>(connection_.sessionLink());
    ThrowIfFailed(parts.joinInfo->put_FromTable(&table));
    passValues(MakeParameterValues(&table, connection_.sessionLink()), *parts.parameterInputValues);
    CQEParameterValues& values = *parts.parameterInputValues;
    passValues(values_, values);
    for (std::size_t i = values.size(); i-- > 0;)
      if (isLost(ask(values.item(i), &IQEParameterValue::get_Parameter).get())) values.removeObjectAt(i);
    const auto rowset =
        newRowset(std::make_unique<DriverRows>(ComPtr(&connection_), PrepareQuery(parts, connection_.session())),
                  ask(&table, &IQETable::get_Name), {});
    query->addChild(rowset.get());
    return rowset;
  }

  // The driver gets each value with its parameter, so that one without would be lost.
  void refusePlainValues() const {
    const auto check = [&](const VARIANT& value) {
      if (VariantGetType(value) != VT_EMPTY && !query<IQEParameterValue>(VariantGetInterface(value)))
        throw QEException(connection_.report(E_INVALIDARG));
    };
    const VARTYPE type = VariantGetType(values_);
    if (type == VT_NULL || type == VT_ERROR || (VariantIsInterface(values_) && !VariantGetInterface(values_))) return;
    if (!VariantIsList(values_)) return check(values_);
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(values_))) check(element);
  }

  // To the driver, which needs them for a procedure, or puts them into a command itself.
  static void passValues(const VARIANT& values, CQEParameterValues& target) {
    const auto pass = [&](const VARIANT& value) {
      const auto given = query<IQEParameterValue>(VariantGetInterface(value));
      if (!given) return;
      ComPtr<IQEParameter> parameter;
      Variant content;
      ThrowIfFailed(given->get_Parameter(parameter.put()));
      ThrowIfFailed(given->get_Value(&content));
      ThrowIfFailed(target.Add(parameter.get(), content));
    };
    if (!VariantIsArray(values)) return pass(values);
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(values))) pass(element);
  }

  ComPtr<IQERowset> openCommand(const VARIANT& source) {
    std::u16string text(trim(VariantGetString(source)));
    if (!IsCommand(text)) throw QEException(connection_.report(E_INVALIDARG));
    text = SubstituteCommandParameters(connection_, text, values_);
    return runCommand(newQuery(), text, has(QEOpenRowset_ForSchemaOnly));
  }

  ComPtr<IQERowset> runCommand(const ComPtr<CQEQueryInfo>& query, const std::u16string& text, bool forSchemaOnly) {
    if (text.starts_with(metadataPrefix))
      return BuildMetadataRowset(connection_, std::u16string_view(text).substr(metadataPrefix.size()));
    QueryParts& parts = query->parts();
    parts.type = QueryType_CommandText;
    parts.commandText = text;
    parts.options->scrollableCursorRequired = has(QEOpenRowset_ScrollableCursorRequired);
    parts.options->bookmarksRequired = has(QEOpenRowset_BookmarksRequired);
    parts.caseSensitiveStringData = has(QEOpenRowset_CaseSensitiveStringData);
    const auto rowset = newRowset(
        std::make_unique<DriverRows>(ComPtr(&connection_), PrepareQuery(parts, connection_.session()), forSchemaOnly),
        {}, text);
    query->addChild(rowset.get());
    return rowset;
  }

  ComPtr<IQERowset> attach(const VARIANT& source) {
    const auto dbDll = connection_.source().driverForRowset(source);
    if (!dbDll) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
    DbHandle handle = 0;
    std::u16string name;
    std::u16string text;
    std::optional<Owned<DbLogonInfo>> logon;
    Owned<DbErrorInfo> error;
    const DbErr status = dbDll->DbAttachToRowset(source, handle, name, logon, text, &error);
    if (status != DbErr_NoError) throw QEException(ReportDriverError(connection_.session(), status, error));
    return newRowset(std::make_unique<DriverRows>(ComPtr(&connection_), RowsetHandle(dbDll, handle)), name, {});
  }

  ComPtr<CQERowset> newRowset(std::unique_ptr<DriverRows> rows, std::u16string name, std::u16string text) const {
    return make<CQERowset>(connection_.sessionLink(),
                           RowsetDescription{.name = std::move(name),
                                             .connection = ComPtr<IQEConnection>(&connection_),
                                             .commandText = std::move(text),
                                             .isCaseSensitive = has(QEOpenRowset_CaseSensitiveStringData)},
                           std::move(rows));
  }

  CQEConnection& connection_;
  const QEOpenRowsetOptionEnum options_;
  const VARIANT& bindings_;
  const VARIANT& values_;
};

}  // namespace

HRESULT CQEConnection::OpenRowset(VARIANT source, QEOpenRowsetOptionEnum options, VARIANT parameterValues,
                                  IQERowset** rowset) {
  return answer(rowset, [&] { return atFirstRow(Opening(*this, options, Variant(), parameterValues).open(source)); });
}

HRESULT CQEConnection::OpenRowsetWithBindingInfo(VARIANT bindings, BSTR name, VARIANT source,
                                                 QEOpenRowsetOptionEnum options, VARIANT parameterValues,
                                                 IQERowset** rowset) {
  return answer(rowset, [&] {
    auto opened = Opening(*this, options, bindings, parameterValues).open(source);
    ThrowIfFailed(opened->put_Name(name));
    ThrowIfFailed(opened->SetupClientBindingInfo(bindings));
    return atFirstRow(std::move(opened));
  });
}

}  // namespace tv
