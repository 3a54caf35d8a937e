#include <tvplatform/text.h>

#include "session/cqe_connection.h"
#include "session/tables/cqe_expression_field.h"
#include "session/tables/cqe_table.h"
#include "session/tables/cqe_tables.h"

namespace tv {

HRESULT CQEConnection::get_Tables(IQETables** tables) {
  return answer(tables, [&] { return &this->tables(); });
}

CQETables& CQEConnection::tables() {
  if (!tables_) setChild(tables_, make<CQETables>(*this));
  return *tables_;
}

HRESULT CQEConnection::MakeTable(BSTR name, BSTR description, BSTR qualifiedName, BSTR alias, QETableTypeEnum type,
                                 VARIANT_BOOL isLinkable, IQETable** table) {
  return answer(table, [&] {
    const auto made = make<CQETable>(*this, TableDescription{.name = std::u16string(view(name)),
                                                             .description = std::u16string(view(description)),
                                                             .qualifiedName = std::u16string(view(qualifiedName)),
                                                             .type = type,
                                                             .alias = std::u16string(trim(view(alias))),
                                                             .isLinkable = isLinkable != VARIANT_FALSE});
    made->setOffline();
    return made;
  });
}

void CQEConnection::removeFromTables(CQETable* table) {
  if (tables_) tables_->removeObject(table);
}

void CQEConnection::moveTablesTo(CQEConnection& other) {
  if (&other == this) return;
  if (tables_) tables_->Refresh();
  while (!boundTables_.empty()) (*boundTables_.begin())->setConnection(other);
  while (!expressionFields_.empty()) expressionFields_.front()->setConnection(other);
}

}  // namespace tv
