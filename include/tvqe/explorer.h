#pragma once

#include <tvqe/tables.h>

struct IQEExplorerNodes;

enum QEExplorerNodeTypeEnum : std::int32_t {
  QEExplorerNode_Root = 0,  // its children are the database types of the installed drivers
  QEExplorerNode_CurrentConnections = 1,
  QEExplorerNode_DatabaseType = 2,
  QEExplorerNode_Connection = 3,
  QEExplorerNode_Qualifier = 4,  // a catalogue, an owner or the like
  QEExplorerNode_Table = 5,
};

// Which tables an explorer lists. A change shows in nodes whose children are built from then on.
struct IQEFetchTableOptions : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E5F-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_IncludeBaseTables(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeBaseTables(VARIANT_BOOL include) = 0;
  virtual HRESULT get_IncludeViews(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeViews(VARIANT_BOOL include) = 0;
  virtual HRESULT get_IncludeSystemTables(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeSystemTables(VARIANT_BOOL include) = 0;
  virtual HRESULT get_IncludeSynonyms(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeSynonyms(VARIANT_BOOL include) = 0;
  virtual HRESULT get_IncludeStoredProcedures(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeStoredProcedures(VARIANT_BOOL include) = 0;
  virtual HRESULT get_IncludeAliases(VARIANT_BOOL* include) = 0;
  virtual HRESULT put_IncludeAliases(VARIANT_BOOL include) = 0;
  virtual HRESULT get_MaxNTables(std::int32_t* maximum) = 0;
  virtual HRESULT put_MaxNTables(std::int32_t maximum) = 0;  // 0: no limit
  // Patterns with % for any text and _ for one character; an empty one lets every name pass.
  virtual HRESULT get_MatchTableName(BSTR* pattern) = 0;
  virtual HRESULT put_MatchTableName(BSTR pattern) = 0;
  virtual HRESULT get_MatchOwnerName(BSTR* pattern) = 0;
  virtual HRESULT put_MatchOwnerName(BSTR pattern) = 0;

  using Members =
      tv::Members<&IQEFetchTableOptions::get_IncludeBaseTables, &IQEFetchTableOptions::put_IncludeBaseTables,
                  &IQEFetchTableOptions::get_IncludeViews, &IQEFetchTableOptions::put_IncludeViews,
                  &IQEFetchTableOptions::get_IncludeSystemTables, &IQEFetchTableOptions::put_IncludeSystemTables,
                  &IQEFetchTableOptions::get_IncludeSynonyms, &IQEFetchTableOptions::put_IncludeSynonyms,
                  &IQEFetchTableOptions::get_IncludeStoredProcedures,
                  &IQEFetchTableOptions::put_IncludeStoredProcedures, &IQEFetchTableOptions::get_IncludeAliases,
                  &IQEFetchTableOptions::put_IncludeAliases, &IQEFetchTableOptions::get_MaxNTables,
                  &IQEFetchTableOptions::put_MaxNTables, &IQEFetchTableOptions::get_MatchTableName,
                  &IQEFetchTableOptions::put_MatchTableName, &IQEFetchTableOptions::get_MatchOwnerName,
                  &IQEFetchTableOptions::put_MatchOwnerName>;
};

// A node's children are fetched when they are first asked for.
struct IQEExplorerNode : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E5D-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Type(QEExplorerNodeTypeEnum* type) = 0;
  virtual HRESULT get_DatabaseDLL(BSTR* name) = 0;
  virtual HRESULT get_Connection(IQEConnection** connection) = 0;
  virtual HRESULT get_table(IQETable** table) = 0;
  virtual HRESULT get_ChildNodes(IQEExplorerNodes** nodes) = 0;
  virtual HRESULT RefreshChildNodes() = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;

  using Members =
      tv::Members<&IQEExplorerNode::get_Name, &IQEExplorerNode::get_Type, &IQEExplorerNode::get_DatabaseDLL,
                  &IQEExplorerNode::get_Connection, &IQEExplorerNode::get_table, &IQEExplorerNode::get_ChildNodes,
                  &IQEExplorerNode::RefreshChildNodes, &IQEExplorerNode::get_Description>;
};

struct IQEExplorerNodes : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E5E-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQEExplorerNode** node) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQEExplorerNodes::get__NewEnum, &IQEExplorerNodes::get_Item,
                              &IQEExplorerNodes::get_Count, &IQEExplorerNodes::BuildSchemaRowset>;
};

// Everything that a session can reach, as a tree for a designer to show. IQESession::get_DatabaseExplorer makes one.
// Below RootNode are the database types, each with its open connections; CurrentConnections has those of all types.
// Below a connection are its qualifiers and tables. The explorer opens no connection: the host does.
struct IQEExplorer : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("3C1B6E5C-8D0F-4E0B-9A57-6B4E1D2C7F10");

  virtual HRESULT get_RootNode(IQEExplorerNode** node) = 0;
  virtual HRESULT get_CurrentConnections(IQEExplorerNode** node) = 0;
  // The node that shows an open connection, or a table of one.
  virtual HRESULT FindNode(VARIANT object, IQEExplorerNode** node) = 0;
  virtual HRESULT get_FetchTableOptions(IQEFetchTableOptions** options) = 0;

  using Members = tv::Members<&IQEExplorer::get_RootNode, &IQEExplorer::get_CurrentConnections, &IQEExplorer::FindNode,
                              &IQEExplorer::get_FetchTableOptions>;
};
