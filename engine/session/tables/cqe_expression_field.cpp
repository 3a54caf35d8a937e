#include "session/tables/cqe_expression_field.h"

#include "session/tables/cqe_table.h"

namespace tv {

CQEExpressionField::CQEExpressionField(CQEConnection& connection, std::u16string_view text, FieldDescription field)
    : EngineObject(connection.sessionLink()),
      connection_(&connection),
      text_(text),
      field_(std::move(field)),
      isParsed_(field_.type != QEUnknownValue && field_.size != 0),
      tables_(make<CSimpleQETables>(sessionLink())) {}

CQEExpressionField::~CQEExpressionField() { connection_->forgetExpressionField(this); }

// Without an answer of the server the type is unknown, which is no failure here.
HRESULT CQEExpressionField::get_DataType(QEValueTypeEnum* type) {
  if (type && !isParsed_) Parse();
  return getter(type, field_.type);
}

HRESULT CQEExpressionField::get_FieldSize(std::int32_t* size) {
  if (size && !isParsed_) Parse();
  return getter(size, field_.size);
}

HRESULT CQEExpressionField::Parse() {
  isParsed_ = false;
  field_ = {.id = std::move(field_.id), .name = std::move(field_.name)};
  return method([&] {
    if (!connection_->dbDll()) return report(E_UNEXPECTED);
    std::vector<Owned<DbTableInfo>> tables;
    for (std::size_t i = 0; i < tables_->size(); ++i) tables.push_back(TableToDbTableInfo(tables_->item(i)));
    Owned<DbFieldInfo> record;
    record->fieldKind = DbFieldKind_Expression;
    setText(record->name, u"expr");
    setText(record->expressionText, text_);
    connection_->tableSource().parseExpression(*record, std::move(tables));

    FieldDescription parsed = describe(*record);
    parsed.id = std::move(field_.id);
    parsed.name = std::move(field_.name);
    parsed.description.clear();
    field_ = std::move(parsed);
    isParsed_ = true;
    return S_OK;
  });
}

}  // namespace tv
