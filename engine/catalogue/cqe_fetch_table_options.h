/*
 * Holds what a host wants to see when an explorer lists tables: the kinds of table, a maximum and
 * patterns for names. The properties only store values; record() turns them into the structure
 * that data sources take. Nothing is filtered here, and a change shows in lists fetched
 * afterwards, not in those that exist.
 */
#pragma once

#include <tvqe/explorer.h>

#include <string>

#include "core/object_base.h"
#include "driverkit/records.h"

namespace tv {

class CQEFetchTableOptions final : public EngineObject<IQEFetchTableOptions> {
 public:
  explicit CQEFetchTableOptions(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_IncludeBaseTables(VARIANT_BOOL* include) override { return getter(include, baseTables_); }
  // VARIANT_BOOL is a number whose true is -1. The comparison takes any value but zero for true,
  // here and in the other setters.
  HRESULT put_IncludeBaseTables(VARIANT_BOOL include) override { return setter(baseTables_, include != 0); }
  HRESULT get_IncludeViews(VARIANT_BOOL* include) override { return getter(include, views_); }
  HRESULT put_IncludeViews(VARIANT_BOOL include) override { return setter(views_, include != 0); }
  HRESULT get_IncludeSystemTables(VARIANT_BOOL* include) override { return getter(include, systemTables_); }
  HRESULT put_IncludeSystemTables(VARIANT_BOOL include) override { return setter(systemTables_, include != 0); }
  HRESULT get_IncludeSynonyms(VARIANT_BOOL* include) override { return getter(include, synonyms_); }
  HRESULT put_IncludeSynonyms(VARIANT_BOOL include) override { return setter(synonyms_, include != 0); }
  HRESULT get_IncludeStoredProcedures(VARIANT_BOOL* include) override { return getter(include, procedures_); }
  HRESULT put_IncludeStoredProcedures(VARIANT_BOOL include) override { return setter(procedures_, include != 0); }
  HRESULT get_IncludeAliases(VARIANT_BOOL* include) override { return getter(include, aliases_); }
  HRESULT put_IncludeAliases(VARIANT_BOOL include) override { return setter(aliases_, include != 0); }
  HRESULT get_MaxNTables(std::int32_t* maximum) override { return getter(maximum, maximum_); }
  HRESULT put_MaxNTables(std::int32_t maximum) override { return setter(maximum_, maximum); }
  HRESULT get_MatchTableName(BSTR* pattern) override { return getter(pattern, tableName_); }
  HRESULT put_MatchTableName(BSTR pattern) override { return setter(tableName_, pattern); }
  HRESULT get_MatchOwnerName(BSTR* pattern) override { return getter(pattern, ownerName_); }
  HRESULT put_MatchOwnerName(BSTR pattern) override { return setter(ownerName_, pattern); }

  // Makes a new record each time, so a fetch that is under way doesn't see later changes.
  Owned<DbFetchTableOptions> record() const {
    Owned<DbFetchTableOptions> record;
    std::size_t type = 0;
    // The order decides which slot of includeType a flag fills: base tables 0, views 1, system
    // tables 2, synonyms 3, procedures 4, aliases 5. The defaults give 1, 1, 0, 0, 1, 0. A new
    // kind has to follow the order of the record.
    for (const bool include : {baseTables_, views_, systemTables_, synonyms_, procedures_, aliases_})
      record->includeType[type++] = include;
    record->maximumTables = static_cast<std::uint32_t>(maximum_);
    setText(record->tableNamePattern, tableName_);
    setText(record->ownerNamePattern, ownerName_);
    return record;
  }

 private:
  // Until a host changes them, base tables, views and stored procedures are asked for, the rest
  // not.
  bool baseTables_ = true;
  bool views_ = true;
  bool systemTables_ = false;
  bool synonyms_ = false;
  bool procedures_ = true;
  bool aliases_ = false;
  // Passed on as it is, also when it is still zero.
  std::int32_t maximum_ = 0;
  std::u16string tableName_;
  std::u16string ownerName_;
};

}  // namespace tv
