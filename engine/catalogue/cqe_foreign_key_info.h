#pragma once

#include <tvqe/tables.h>

#include <string>

#include "driverkit/records.h"
#include "session/tables/cqe_fields.h"

namespace tv {

// Fields of one table that refer to the primary key of another. Keeps both tables.
class CQEForeignKeyInfo final : public EngineObject<IQEForeignKeyInfo> {
 public:
  // `tables` are those of the connection. Throws QEException when they lack one of the key's.
  CQEForeignKeyInfo(SessionLink session, IQETables& tables, const DbForeignKeyInfo& key);

  HRESULT get_PrimaryKeyName(BSTR* name) override { return getter(name, primaryKey_.name); }
  HRESULT get_ForeignKeyName(BSTR* name) override { return getter(name, foreignKey_.name); }
  HRESULT get_PrimaryKeyTable(IQETable** table) override { return getter(table, primaryKey_.table); }
  HRESULT get_ForeignKeyTable(IQETable** table) override { return getter(table, foreignKey_.table); }
  HRESULT get_PrimaryKeyFields(IQEFields** fields) override { return getter(fields, primaryKey_.fields); }
  HRESULT get_ForeignKeyFields(IQEFields** fields) override { return getter(fields, foreignKey_.fields); }
  HRESULT get_JoinType(QEJoinTypeEnum* type) override { return getter(type, joinType_); }
  HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) override { return getter(linkOperator, linkOperator_); }

 private:
  struct Side {
    std::u16string name;
    ComPtr<IQETable> table;
    ComPtr<CQEFields> fields;
  };
  Side makeSide(const char16_t* keyName, IQETables& tables, const char16_t* tableName) const;

  Side primaryKey_;
  Side foreignKey_;
  QEJoinTypeEnum joinType_;
  QELinkOperatorEnum linkOperator_;
};

using CQEForeignKeyInfoItems = QEObjectCollection<IQEForeignKeyInfoItems, IQEForeignKeyInfo>;

}  // namespace tv
