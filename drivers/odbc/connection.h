#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "driverkit/driver.h"
#include "odbc/catalogue.h"
#include "odbc/rowset.h"
#include "odbc/sql/sql_writer.h"
#include "odbc/statement.h"

namespace tv::odbc {

class Connection final : public DriverConnection {
 public:
  bool logon(const DbLogonInfo& logon, bool asynchronous, std::u16string_view currentDirectory,
             std::optional<Owned<DbLogonInfo>>& returned) override;
  void logoff() override;
  std::u16string fetchServerName() override { return serverName_; }
  void cancelQuery(DriverRowset* rowset) override;

  std::vector<Owned<DbNameList>> fetchTableQualifiers(const DbFetchTableOptions* options,
                                                      const DbNameList* parent) override;
  std::vector<Owned<DbTableInfo>> fetchTableList(const DbFetchTableOptions* options, const DbNameList* qualifier,
                                                 bool onlyDirect) override;
  std::optional<Owned<DbTableInfo>> fetchTableInfo(std::u16string_view name,
                                                   const DbFetchTableInfoOptions& options) override;
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                   std::span<DbParameterInfo* const> parameters,
                                                   DbValue* const* parameterValues) override;
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table) override;
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table) override;
  std::vector<Owned<DbForeignKeyInfo>> getForeignKeyInfo(const DbTableInfo* primaryKeyTable,
                                                         const DbTableInfo* foreignKeyTable) override;

  std::u16string buildCommand(const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                              bool forDisplay) override;
  std::unique_ptr<DriverRowset> executeQuery(const DriverQuery& query) override;
  Owned<DbServerFunctionInfoList> getServerFunctionInfo(std::uint32_t flags) override;
  void parseExpressionOnServer(DbFieldInfo& field, std::span<DbTableInfo* const> tables) override;
  std::u16string convertValueToString(const DbValue& value, std::uint32_t type, std::uint32_t attributes,
                                      bool quoteStrings) override;
  ComPtr<IUnknown> getNativeConnectionPtr() override;

  const Source* source() const { return source_.get(); }
  bool comparesTextsByLetter();

 private:
  // Holds the statement of a call that runs commands, and lists it for cancelQuery(nullptr) while the call lasts.
  class Execution {
   public:
    explicit Execution(Connection& connection);
    ~Execution();
    Execution(const Execution&) = delete;

    const std::shared_ptr<Statement> statement;

   private:
    Connection& connection_;
  };

  Dialect::ColumnQuestion askedOnce(Dialect::ColumnQuestion ask) const;
  // Whether `text` is what buildCommand() built last, and has no parameters: then it needn't be written again.
  bool takeBuiltCommand(std::u16string_view text);
  // A command with the columns of `text`, followed by typeof() of each that has no type; `untyped` gets their
  // positions.
  std::u16string askForTypes(Statement& statement, const std::u16string& text, std::vector<std::size_t>& untyped) const;
  void executeForTexts(Statement& statement, const std::u16string& text, Rowset::Options& options);
  // Runs the prepared statement; `options` say how its rows are to be read. Returns null and leaves the rows in the
  // statement, except for a call with output parameters: its rows are returned, since the statement goes on to the
  // output.
  std::unique_ptr<Rowset> run(const std::shared_ptr<Statement>& statement, const SqlStatement& sql,
                              const DriverQuery& query, Rowset::Options& options);
  std::unique_ptr<Rowset> runCommand(const std::shared_ptr<Statement>& statement, SqlStatement sql,
                                     const DriverQuery& query, Rowset::Options& options);
  std::unique_ptr<Rowset> runPlainCall(const std::shared_ptr<Statement>& statement, const DriverQuery& query,
                                       Rowset::Options& options, std::optional<DriverError> failure, bool mayHaveRun);
  std::vector<Owned<DbFieldInfo>> describeResult(const DbTableInfo& procedure);
  std::vector<Owned<DbFieldInfo>> fieldsOfLooseTypes(const DbTableInfo& table);

  std::shared_ptr<Source> source_;
  std::optional<Catalogue> catalogue_;
  Dialect dialect_;
  std::u16string serverName_;
  std::optional<bool> comparesTextsByLetter_;  // empty until the source was asked
  std::mutex builtCommandMutex_;
  std::u16string builtCommand_;
  std::mutex executingMutex_;
  std::vector<Statement*> executing_;
};

}  // namespace tv::odbc
