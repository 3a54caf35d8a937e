#pragma once

#include <tvplatform/unknown.h>

// What IQEConnection::get_NativeConnectionPtr gives for a connection through the ODBC driver.
struct IOdbcConnection : IUnknown {
  static constexpr GUID iid = tv::guid("5B0E3A52-6B1C-4B59-9B0D-3D1C0B7E4F61");

  // The SQLHDBC, for the host's own ODBC calls while no call of the engine runs; null once the connection was closed.
  virtual HRESULT get_Handle(void** handle) = 0;
};
