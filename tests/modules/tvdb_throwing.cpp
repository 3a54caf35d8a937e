// A driver that lets exceptions out, unlike those that stand on the kit.

#include <tvqe/driver_api.h>

#include <stdexcept>

std::int32_t InitPerThread() { throw std::runtime_error("no thread"); }
std::int32_t UninitPerThread() { throw std::runtime_error("no end"); }
void DbForceInitialize() { throw std::runtime_error("no force"); }

DbErr DbLogonServer(const DbLogonInfo*, DbLogonInfo**, const DbBoolArgument*, const char16_t*, const char16_t*,
                    DbHandle* connection, DbErrorInfo**) {
  *connection = 1;
  throw std::runtime_error("no logon");
}

DbErr DbGetInfo(DbHandle, std::uint32_t code, std::uint32_t* answer, DbErrorInfo**) {
  if (code == 0) throw code;
  *answer = code;
  return DbErr_NoError;
}
