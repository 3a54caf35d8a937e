#pragma once

#include <tvqe/errors.h>
#include <tvqe/properties.h>

struct IQEExpressionField;
struct IQEFields;
struct IQEForeignKeyInfoItems;
struct IQEParameter;
struct IQEParameters;
struct IQEParameterValues;
struct IQEQueryInfo;
struct IQERowset;
struct IQEServerFunctionCategories;
struct IQETable;
struct IQETables;
struct IQTVConnectionInfo;
struct IQEConnections;

enum QEConnectionStateEnum : std::int32_t {
  QEConnectionOpen = 0,
  QEConnectionClosed = 1,
  QEConnectionOpening = 2,
  QEConnectionOpenDesignOnly = 3,
};

enum QEOpenConnectionOptionEnum : std::int32_t {
  QEOpenConnection_Default = 0,
  QEOpenConnection_Asynchronous = 1,  // ask get_State until it is no longer QEConnectionOpening
  QEOpenConnection_DesignOnly = 2,
};

enum QEEventStatusEnum : std::int32_t {
  QEEventStatus_Ok = 0,
  QEEventStatus_Error = 1,
  QEEventStatus_Canceled = 2,
};

enum QEDataSourceAvailabilityEnum : std::int32_t {
  QEDataSourceAvailabilityUnknown = 0,
  QEDataSourceAvailable = 1,
  QEDataSourceNotAvailable = 2,
};

enum QEMatchConnectionOptionEnum : std::int32_t {
  QEMatchConnection_Default = 0,  // whoever the users are
  QEMatchConnection_MatchAuthentication = 1,
};

// Bits that tell what an update or a resynchronisation found.
enum QEChangeTypeEnum : std::int32_t {
  QEChange_None = 0,
  QEChange_Added = 1,
  QEChange_Removed = 2,
  QEChange_Modified = 4,
  QEChange_Reordered = 8,
  QEChanged_MinimallyModified = 16,
};

enum QETableTypeEnum : std::int32_t;
enum QEParameterDirectionEnum : std::int32_t;
enum QEOpenRowsetOptionEnum : std::int32_t;

// One data source, reached through one database driver. While it is closed it lists only the tables that it had listed
// before, and most calls fail with QE_E_CONNECTION_CLOSED. Before the first Open some fail otherwise, with
// QE_E_NO_DATABASE_DLL or E_NOTIMPL.
struct IQEConnection : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86067-329E-11D4-AAA2-00902741F1FC");

  // "odbc" and "tvdb_odbc.dll" name the same driver. Only a closed connection changes it. Once there is one it stays,
  // even if a new connection string names another: put an empty name, too.
  virtual HRESULT get_DatabaseDLL(BSTR* name) = 0;
  virtual HRESULT put_DatabaseDLL(BSTR name) = 0;
  virtual HRESULT get_DatabaseType(BSTR* type) = 0;
  virtual HRESULT get_ServerName(BSTR* name) = 0;
  // Changes count from the next Open on, so close the connection first. Each Open, also one that fails, puts other
  // objects in the place of these properties: take them anew.
  virtual HRESULT get_LogonProperties(IQEProperties** properties) = 0;
  // The logon properties as one text: "Database DLL=odbc;DSN=sales;UserID=guest". A value with semicolons,
  // or with blanks at its ends, stands in double quotes; none can hold a double quote, for which there are
  // the properties themselves. A password can be put, but isn't shown. An open connection shows what its driver uses:
  // to open another one like it, set that driver, too (get_DatabaseDLL).
  virtual HRESULT get_ConnectionString(BSTR* text) = 0;
  virtual HRESULT put_ConnectionString(BSTR text) = 0;
  virtual HRESULT Open(QEOpenConnectionOptionEnum options) = 0;  // S_FALSE when it is open already
  virtual HRESULT Close() = 0;
  // Closes an open connection, or ends a logon that is under way. One over ODBC ends by its time limit alone.
  virtual HRESULT Cancel() = 0;
  virtual HRESULT get_State(QEConnectionStateEnum* state) = 0;
  virtual HRESULT CheckDataSourceAvailability(QEDataSourceAvailabilityEnum* dll,
                                              QEDataSourceAvailabilityEnum* server) = 0;
  virtual HRESULT get_Tables(IQETables** tables) = 0;
  virtual HRESULT get_ServerFunctionCategories(VARIANT_BOOL includeAggregates, VARIANT_BOOL includeServerFunctions,
                                               IQEServerFunctionCategories** categories) = 0;
  // A field that the server computes from `text`, a formula in its own language. It names tables by their aliases.
  // Where the query has two tables of one alias, such as `t` and `archive.t`, use a copy (MakeCopy) with an alias of
  // its own.
  virtual HRESULT CreateExpressionField(BSTR text, BSTR name, QEValueTypeEnum type, std::int32_t size,
                                        std::int32_t attributes, std::int32_t precision,
                                        IQEExpressionField** field) = 0;
  virtual HRESULT get_ExpressionFields(IQEFields** fields) = 0;
  // Each table is an IQETable, or the qualified name of one that get_Tables gave before. Where one is left empty, the
  // keys between the other and any table are given. Their fields are those of the listed tables: for a copy (MakeCopy),
  // take its own ones of the same names.
  virtual HRESULT GetForeignKeyInfo(VARIANT primaryKeyTable, VARIANT foreignKeyTable,
                                    IQEForeignKeyInfoItems** items) = 0;
  // What the driver can do, such as "Can Push Down Grouping".
  virtual HRESULT get_Properties(IQEProperties** properties) = 0;
  virtual HRESULT get_PropertiesForQuery(IQEQueryInfo* query, IQEProperties** properties) = 0;
  // Opens a command text, a table, a procedure or a rowset of another kind that a driver can attach to.
  // - For a preview, run a query with MaxRecordsToRead (query.h): on MariaDB, all rows of a table or command are read
  //   before the first one comes.
  // - A procedure's values are IQEParameterValue objects, as are those of a table's command where the driver fills it
  //   in; plain ones are refused (E_INVALIDARG). Its columns needn't be known before, as they must for a query: where a
  //   source such as MariaDB doesn't list them, make them by IQETable::MakeField.
  // - A command names its parameters, as in "SELECT * FROM {?table} WHERE name = '{?name}' AND id = {?id}". Their
  //   values are one value or an array: IQEParameterValue objects, which go by the names of their parameters, and
  //   plain values, which the other places take in their order. A parameter without a value is sent as it stands:
  //   '{?name}' is a text then.
  // - Texts need quotes in the command; without them they are names, where names can stand, or numbers. A text that
  //   could change the command is refused (E_INVALIDARG).
  // - A list stands without quotes, as in "WHERE id IN {?ids}". It is an array within the array of values.
  // - Behind anything that dialects of SQL may read differently ($$, nested remarks, q'...'), and in the texts of DO,
  //   PREPARE and EXECUTE IMMEDIATE, a text must be a number, NULL, TRUE or FALSE. The engine can't check what a
  //   function or procedure does with a text that it is given, such as running it.
  // - A command that may write isn't run twice: after it was opened with QEOpenRowset_ForSchemaOnly, the next opening
  //   of the same text gives the rows of that first run. A SELECT may write if it calls a function other than the
  //   common ones of SQL.
  virtual HRESULT OpenRowset(VARIANT rowsetInfo, QEOpenRowsetOptionEnum options, VARIANT parameterValues,
                             IQERowset** rowset) = 0;
  virtual HRESULT OpenRowsetWithBindingInfo(VARIANT bindings, BSTR name, VARIANT rowsetInfo,
                                            QEOpenRowsetOptionEnum options, VARIANT parameterValues,
                                            IQERowset** rowset) = 0;
  virtual HRESULT HandleDbLogonUIRequest(VARIANT request, BSTR context, IQEProperties* properties,
                                         IQEProperties** answer) = 0;
  virtual HRESULT get_LogonUIProperties(IQEProperties** properties) = 0;
  // Asks the driver again for DatabaseType and ServerName (`connectionChanges`) and for Properties.
  virtual HRESULT Resync(QEChangeTypeEnum* connectionChanges, QEChangeTypeEnum* propertyChanges) = 0;
  // A table that the host describes, in place of one that the source lists. To a query, objects of one name and one
  // alias are one table: to use a table several times, give each object an alias of its own.
  virtual HRESULT MakeTable(BSTR name, BSTR description, BSTR qualifiedName, BSTR alias, QETableTypeEnum type,
                            VARIANT_BOOL isLinkable, IQETable** table) = 0;
  // Where relative names of data files begin; at first the current directory of the process.
  virtual HRESULT get_CurrentDirectory(BSTR* directory) = 0;
  virtual HRESULT put_CurrentDirectory(BSTR directory) = 0;
  // Whether both reach the same data.
  virtual HRESULT MatchesConnection(IQEConnection* other, QEMatchConnectionOptionEnum options,
                                    VARIANT_BOOL* matches) = 0;
  virtual HRESULT get_BinaryLogonData(VARIANT* data) = 0;
  virtual HRESULT put_BinaryLogonData(VARIANT data) = 0;
  // An object of the driver's own; for ODBC see odbc_connection.h.
  virtual HRESULT get_NativeConnectionPtr(IUnknown** object) = 0;
  virtual HRESULT get_ConnectionParameters(IQEParameters** parameters) = 0;
  virtual HRESULT ResyncConnectionParameters(QEChangeTypeEnum* changes) = 0;
  virtual HRESULT SetConnectionParameterValues(IQEParameterValues* values) = 0;
  virtual HRESULT MakeConnectionParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction,
                                          QEValueTypeEnum type, std::int32_t size, std::int32_t attributes,
                                          VARIANT_BOOL isNullable, VARIANT_BOOL allowsMultipleValues,
                                          VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                          IQEParameter** parameter) = 0;
  // Of a Semlar View: the fields that the repository's row filters need beside `usedFields`; null for none.
  virtual HRESULT get_HiddenFields(IQEFields* usedFields, IQEFields** fields) = 0;
  virtual HRESULT get_UsedConnectionParameters(std::int32_t userId, IQEFields* usedFields,
                                               IQEParameters** parameters) = 0;
  virtual HRESULT CheckForChanges(IQEFields* usedFields, VARIANT_BOOL* hasChanged) = 0;  // always true
  // The data connections behind a Semlar View.
  virtual HRESULT get_ChildConnections(IQEConnections** connections) = 0;
  virtual HRESULT get_ChildConnectionsNoLoad(IQEConnections** connections) = 0;
  // Explorers don't show a hidden connection.
  virtual HRESULT get_Hidden(VARIANT_BOOL* isHidden) = 0;
  virtual HRESULT put_Hidden(VARIANT_BOOL isHidden) = 0;
  // Takes Properties from a description that has them, unless the connection has its own already.
  virtual HRESULT SetProperties(IQTVConnectionInfo* info) = 0;
  // Of a Semlar View: the data connections that a query on it uses. OpenUsedChildren opens them.
  virtual HRESULT get_ConnectionsUsed(IQEQueryInfo* query, IQEConnections** connections) = 0;
  virtual HRESULT OpenUsedChildren(IQEConnections* used, QEOpenConnectionOptionEnum options) = 0;

  using Members =
      tv::Members<&IQEConnection::get_DatabaseDLL, &IQEConnection::put_DatabaseDLL, &IQEConnection::get_DatabaseType,
                  &IQEConnection::get_ServerName, &IQEConnection::get_LogonProperties,
                  &IQEConnection::get_ConnectionString, &IQEConnection::put_ConnectionString, tv::optional(1),
                  &IQEConnection::Open, &IQEConnection::Close, &IQEConnection::Cancel, &IQEConnection::get_State,
                  &IQEConnection::CheckDataSourceAvailability, &IQEConnection::get_Tables, tv::optional(2),
                  &IQEConnection::get_ServerFunctionCategories, tv::optional(4), &IQEConnection::CreateExpressionField,
                  &IQEConnection::get_ExpressionFields, tv::optional(2), &IQEConnection::GetForeignKeyInfo,
                  &IQEConnection::get_Properties, &IQEConnection::get_PropertiesForQuery, tv::optional(2),
                  &IQEConnection::OpenRowset, tv::optional(2), &IQEConnection::OpenRowsetWithBindingInfo,
                  &IQEConnection::HandleDbLogonUIRequest, &IQEConnection::get_LogonUIProperties, &IQEConnection::Resync,
                  &IQEConnection::MakeTable, &IQEConnection::get_CurrentDirectory, &IQEConnection::put_CurrentDirectory,
                  tv::optional(1), &IQEConnection::MatchesConnection, &IQEConnection::get_BinaryLogonData,
                  &IQEConnection::put_BinaryLogonData, &IQEConnection::get_NativeConnectionPtr,
                  &IQEConnection::get_ConnectionParameters, &IQEConnection::ResyncConnectionParameters,
                  &IQEConnection::SetConnectionParameterValues, &IQEConnection::MakeConnectionParameter,
                  &IQEConnection::get_HiddenFields, &IQEConnection::get_UsedConnectionParameters,
                  &IQEConnection::CheckForChanges, &IQEConnection::get_ChildConnections,
                  &IQEConnection::get_ChildConnectionsNoLoad, &IQEConnection::get_Hidden, &IQEConnection::put_Hidden,
                  &IQEConnection::SetProperties, &IQEConnection::get_ConnectionsUsed, &IQEConnection::OpenUsedChildren>;
};

struct IQEConnections : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86065-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQEConnection** connection) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;
  virtual HRESULT Add(IQEConnection* connection) = 0;
  virtual HRESULT RemoveAll() = 0;

  using Members = tv::Members<&IQEConnections::get__NewEnum, &IQEConnections::get_Item, &IQEConnections::get_Count,
                              &IQEConnections::BuildSchemaRowset, &IQEConnections::Add, &IQEConnections::RemoveAll>;
};

// A host's sink is advised at the connection's IConnectionPointContainer (tvplatform/connection_point.h). Sinks are
// called directly, on the thread of the call that causes the event; what they answer changes nothing.
struct _IQEConnectionEvents : IUnknown {
  static constexpr GUID iid = tv::guid("B7E86069-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT WillConnect(IQEConnection* connection, VARIANT_BOOL* useDefault) = 0;
  virtual HRESULT ConnectComplete(IQEConnection* connection, QEEventStatusEnum status) = 0;
  virtual HRESULT WillDisconnect(IQEConnection* connection) = 0;
  virtual HRESULT Disconnected(IQEConnection* connection, QEEventStatusEnum status) = 0;
};
