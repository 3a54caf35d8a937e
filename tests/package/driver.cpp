#include <driverkit/records.h>
#include <tvqe/driver_api.h>

DbErr DbFetchDatabaseType(const char16_t*, char16_t** type, DbErrorInfo**) {
  *type = tv::newText(u"Outside");
  return DbErr_NoError;
}

DbErr DbFreeString(char16_t* text) {
  delete[] text;
  return DbErr_NoError;
}
