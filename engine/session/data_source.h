#pragma once

#include <tvqe/connection.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/cqe_properties.h"
#include "core/parameter_description.h"
#include "driver/db_dll.h"
#include "session/tables/table_source.h"

namespace tv {

class CQEConnection;
class SavedRecord;
struct RecordKind;

// What a connection reaches, and how: the connection itself keeps what hosts set and see of it, such as its state,
// logon properties, tables and sinks of events. Nearly all connections have a DriverSource. Another kind makes a
// connection of several others.
//
// Failures are thrown, reported or as a QEException that says how.
class DataSource : public TableSource {
 public:
  virtual ~DataSource() = default;

  // ---- What it is ----
  virtual std::u16string driverName() = 0;
  virtual void setDriver(std::u16string_view) {}
  virtual std::u16string databaseType() = 0;
  virtual std::u16string serverName() = 0;
  virtual std::u16string serverNameBeforeLogon() = 0;
  virtual bool matches(IQEConnection& other, QEMatchConnectionOptionEnum options) = 0;
  virtual ComPtr<IUnknown> nativeConnection() = 0;

  // The driver object and the logon that calls for the connection go through; null and 0 without one.
  virtual std::shared_ptr<DbDll> dbDll() const { return nullptr; }
  virtual DbHandle logonHandle() const { return 0; }
  // The same; without one it is looked for: a driver that knows this object, a rowset of its own kind.
  virtual std::shared_ptr<DbDll> driverForRowset(const VARIANT&) { return dbDll(); }

  // ---- Saving, see saving/saved_record.h. keepConnection() names what every connection keeps ----
  virtual RecordKind recordKind() const;
  virtual void keep(SavedRecord&, const std::function<void()>& keepConnection) { keepConnection(); }

  // ---- Logon. These set the connection's state ----
  virtual void open(QEOpenConnectionOptionEnum options) = 0;
  virtual void openUsed(IQEConnections*, QEOpenConnectionOptionEnum options) { open(options); }
  virtual void continueLogon() {}  // of a connection that is opening
  virtual HRESULT cancelLogon() { return S_OK; }
  virtual HRESULT logOff() = 0;
  virtual void updateLogonInfo() {}
  virtual void checkAvailability(QEDataSourceAvailabilityEnum& dll, QEDataSourceAvailabilityEnum& server) = 0;
  virtual ComPtr<CQEProperties> logonUiProperties() = 0;
  virtual ComPtr<CQEProperties> handleLogonUiRequest(const VARIANT& request, const std::u16string& context,
                                                     IQEProperties& properties) = 0;

  // ---- What it can do ----
  virtual void addCapabilities(CQEProperties& properties) = 0;
  // Each time that hosts ask again for the connection's properties.
  virtual void updateCapabilities(CQEProperties&) {}
  // Null when all of the connection's properties hold for the query.
  virtual ComPtr<IQEProperties> propertiesFor(IQEQueryInfo&) { return nullptr; }

  // ---- Browsing, below a path of qualifiers such as a catalogue and an owner ----
  virtual std::vector<Owned<DbNameList>> fetchQualifiers(const DbFetchTableOptions&,
                                                         std::span<const std::u16string> /*path*/) {
    return {};
  }
  // `onlyDirect`: without the tables that are in a further level below the path.
  virtual std::vector<Owned<DbTableInfo>> fetchTables(const DbFetchTableOptions&,
                                                      std::span<const std::u16string> /*path*/, bool /*onlyDirect*/) {
    return fetchTableList();
  }

  // ---- Parameters of the connection ----
  virtual bool knowsParameters() const { return true; }
  virtual std::vector<ParameterDescription> connectionParameters() = 0;
  virtual void setConnectionParameterValues(IQEParameterValues* values) = 0;  // null for none

  // ---- What a query's fields need beside themselves ----
  virtual ComPtr<IQEFields> hiddenFields(IQEFields*) { return nullptr; }
  // Nothing when they need all that the connection has.
  virtual std::optional<ComPtr<IQEParameters>> usedParameters(std::int32_t /*userId*/, IQEFields*) {
    return std::nullopt;
  }

  // ---- Queries that run elsewhere ----
  // Null for those that the engine plans itself.
  virtual ComPtr<IQERowset> openQuery(IQEQueryInfo&, QEOpenRowsetOptionEnum) { return nullptr; }
  // Throws where the engine's own plans can't read from the connection.
  virtual void checkPlanned() {}
  // What runs in the place of the query, for a user who may know.
  virtual ComPtr<IQEQueryInfo> translationOf(IQEQueryInfo&) { return nullptr; }

  // ---- The connections that it is made of ----
  virtual ComPtr<IQEConnections> childConnections(bool /*load*/) { return nullptr; }
  // Another one when other connections have taken the place of those.
  virtual std::uint32_t childrenNumber() { return 0; }
  virtual ComPtr<IQEConnections> connectionsUsed(IQEQueryInfo*) { return childConnections(true); }
};

// Makes the source of a new connection.
using MakeDataSource = std::function<std::unique_ptr<DataSource>(CQEConnection&)>;

}  // namespace tv
