#include "session/tables/cqe_expression_field.h"

#include "session/tables/cqe_table.h"

namespace tv {

CQEExpressionField::CQEExpressionField(TableConnection& connection, std::u16string_view text, FieldDescription field)
    : DescribedField(connection.sessionLink(), std::move(field)),
      connection_(&connection),
      publicConnection_(&connection.publicConnection()),
      text_(text),
      isParsed_(description_.type != QEUnknownValue && description_.size != 0),
      tables_(make<CSimpleQETables>(sessionLink())) {
  connection.addExpressionField(this);
}

CQEExpressionField::~CQEExpressionField() { connection_->removeExpressionField(this); }

void CQEExpressionField::setConnection(TableConnection& connection) {
  connection_->removeExpressionField(this);
  connection_ = &connection;
  connection.addExpressionField(this);
  publicConnection_ = ComPtr<IQEConnection>(&connection.publicConnection());
}

// Without an answer of the server the type is unknown, which is no failure here.
HRESULT CQEExpressionField::get_DataType(QEValueTypeEnum* type) {
  if (type && !isParsed_) Parse();
  return getter(type, description_.type);
}

HRESULT CQEExpressionField::get_FieldSize(std::int32_t* size) {
  if (size && !isParsed_) Parse();
  return getter(size, description_.size);
}

HRESULT CQEExpressionField::Parse() {
  isParsed_ = false;
  description_ = {.id = std::move(description_.id), .name = std::move(description_.name)};
  return method([&] {
    std::vector<Owned<DbTableInfo>> tables;
    for (std::size_t i = 0; i < tables_->size(); ++i) tables.push_back(TableToDbTableInfo(tables_->item(i)));
    Owned<DbFieldInfo> record;
    record->fieldKind = DbFieldKind_Expression;
    setText(record->name, u"expr");
    setText(record->expressionText, text_);
    connection_->tableSource().parseExpression(*record, std::move(tables));

    FieldDescription parsed = describe(*record);
    parsed.id = std::move(description_.id);
    parsed.name = std::move(description_.name);
    parsed.description.clear();
    description_ = std::move(parsed);
    isParsed_ = true;
  });
}

}  // namespace tv
