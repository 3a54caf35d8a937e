#pragma once

#include <tvqe/connection.h>
#include <tvqe/report_engine.h>
#include <tvqe/session.h>

// Turns the report engine's descriptions of data connections into connections, and back. Passwords go along
// only when asked for. Made as "QueryEngine.QEUtil".
struct IQEUtil : IUnknown {
  static constexpr GUID iid = tv::guid("8ACDB6D8-B44B-4030-A3A3-9DBA0782292B");

  // The new connection is closed. `*connection` must be null, or it stays as it is.
  virtual HRESULT ConvertIQTVConnectionInfoToIQEConnection(IQESession* session, IQTVConnectionInfo* info,
                                                           VARIANT_BOOL convertPassword,
                                                           IQEConnection** connection) = 0;
  // Fills `*info`, or makes a new description where that is null.
  virtual HRESULT ConvertIQEConnectionToIQTVConnectionInfo(IQEConnection* connection, VARIANT_BOOL convertPassword,
                                                           IQTVConnectionInfo** info) = 0;
};
