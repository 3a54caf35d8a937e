#pragma once

#include <tvqe/parameters.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/errors.h"
#include "core/object_tree.h"
#include "core/session_link.h"
#include "driverkit/records.h"
#include "session/tables/field_description.h"
#include "session/tables/table_description.h"

namespace tv {

class CQEExpressionField;
class CQETable;

struct ChildTable {
  Owned<DbTableInfo> table;
  std::vector<Owned<DbFieldInfo>> fields;
};

// What a connection's source says of tables and parameters. Failures are reported and thrown. A source need not
// know parameters, indexes and tables below tables; fields and parameters all have names.
class TableSource {
 public:
  virtual std::vector<Owned<DbTableInfo>> fetchTableList() = 0;
  // DISP_E_BADINDEX when the source says that it has no such table; not all of them do (see findTable).
  virtual Owned<DbTableInfo> fetchTableInfo(const std::u16string& name,
                                            const DbFetchTableInfoOptions& options = {}) = 0;
  // By the id that a table has in the source's own metadata.
  virtual Owned<DbTableInfo> fetchTableInfoById(const std::u16string&) { throw QEException(E_NOTIMPL); }
  // From a source that knows more of fields than records hold; otherwise nothing, and fetchTableFields has them.
  virtual std::optional<std::vector<FieldDescription>> describeFields(const TableDescription&) { return std::nullopt; }
  virtual std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                           IQEParameterValues* parameterValues) = 0;
  virtual std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table) = 0;
  virtual std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table) = 0;
  virtual std::optional<std::vector<ChildTable>> fetchChildTables(const DbTableInfo& table) = 0;
  // Either table may be null.
  virtual std::vector<Owned<DbForeignKeyInfo>> fetchForeignKeys(const DbTableInfo* primaryKeyTable,
                                                                const DbTableInfo* foreignKeyTable) = 0;
  // What the connection's parameters belong to, where several connections have the same ones.
  virtual std::u16string parameterScope() { return {}; }
  // Fills in the type of an expression over the tables.
  virtual void parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables) = 0;

  // The alias that the source wants for the table: the one in the record when that will do. Nothing when it
  // can't tell.
  virtual std::optional<std::u16string> checkAlias(const DbTableInfo& table) = 0;
  // Makes an alias of the name of each table that has none.
  virtual void completeAliases(std::span<Owned<DbTableInfo>> tables) = 0;

  // By its id if it has one. None when the source doesn't know the table; throws when it can't be asked.
  std::optional<Owned<DbTableInfo>> findTable(const std::u16string& name, const DbFetchTableInfoOptions& options = {},
                                              const std::u16string& id = {});

 protected:
  ~TableSource() = default;
};

// What tables and expressions know of the connection that they belong to.
class TableConnection {
 public:
  virtual IQEConnection& publicConnection() = 0;
  virtual const SessionLink& sessionLink() const = 0;
  virtual QEConnectedObject& treeNode() = 0;
  virtual TableSource& tableSource() = 0;
  virtual bool isOpenNow() = 0;  // looks whether a pending logon is done
  // Throws QE_E_BUSY in the middle of a call that needs the connection and its tables as they are.
  virtual void refuseWithinCalls() const = 0;

  // Every table that was made for this connection, whether hosts find it among its tables or not.
  virtual void addTable(CQETable* table) = 0;
  virtual void removeTable(CQETable* table) = 0;
  virtual void removeFromTables(CQETable* table) = 0;
  virtual void addExpressionField(CQEExpressionField* field) = 0;
  virtual void removeExpressionField(CQEExpressionField* field) = 0;

 protected:
  ~TableConnection() = default;
};

}  // namespace tv
