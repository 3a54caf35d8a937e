/*
 * Fixes each failure's number at compile time, so that callers can compare a returned HRESULT with
 * it or use it as a case label. The top bit is set in every value, so a caller that knows none of
 * them still sees a failure through FAILED. All values differ, and a new one must too, or callers
 * couldn't tell the two failures apart.
 */
#pragma once

#include <tvplatform/result.h>

// Failures of the engine itself. The error object that comes with one holds the text.
inline constexpr HRESULT QE_E_LOGON = tv::failureCode(0x80049000);
// The upper half, 0x8004, is the failure bit with facility 4, FACILITY_ITF. Codes of that facility
// have a meaning only together with the interface that returned them: another component may use
// 0x80049001 for something else.
inline constexpr HRESULT QE_E_OPEN_FAILED = tv::failureCode(0x80049001);
inline constexpr HRESULT QE_E_QUERY = tv::failureCode(0x80049002);
inline constexpr HRESULT QE_E_FIELD = tv::failureCode(0x80049003);
inline constexpr HRESULT QE_E_CONVERSION = tv::failureCode(0x80049004);
inline constexpr HRESULT QE_E_NO_DATABASE_DLL = tv::failureCode(0x80049005);
inline constexpr HRESULT QE_E_READ_ONLY = tv::failureCode(0x80049006);
inline constexpr HRESULT QE_E_WRITE_ONLY = tv::failureCode(0x80049007);
inline constexpr HRESULT QE_E_NOT_AVAILABLE = tv::failureCode(0x80049008);
inline constexpr HRESULT QE_E_CANNOT_REMOVE = tv::failureCode(0x80049009);
// The numbers are hexadecimal and have gaps: from 0x80049009 to 0x80049010 is a step of 7, not 1.
// Code can't go through them by adding one.
inline constexpr HRESULT QE_E_ROWSET_EMPTY = tv::failureCode(0x80049010);
inline constexpr HRESULT QE_E_PAST_END = tv::failureCode(0x80049011);
inline constexpr HRESULT QE_E_GROUPING = tv::failureCode(0x80049013);  // see IQEQueryInfo in query.h
inline constexpr HRESULT QE_E_CONNECTION_CLOSED = tv::failureCode(0x80049014);
inline constexpr HRESULT QE_E_NULL_LOOKUP_VALUE = tv::failureCode(0x80049015);
inline constexpr HRESULT QE_E_COMPRESSION = tv::failureCode(0x80049017);
inline constexpr HRESULT QE_E_FORWARD_ONLY = tv::failureCode(0x80049019);
inline constexpr HRESULT QE_E_COMMAND = tv::failureCode(0x80049020);
inline constexpr HRESULT QE_E_ENCODING = tv::failureCode(0x80049021);
inline constexpr HRESULT QE_E_ENCRYPTION = tv::failureCode(0x80049022);
inline constexpr HRESULT QE_E_NEWER_FORMAT = tv::failureCode(0x80049023);
inline constexpr HRESULT QE_E_JOIN = tv::failureCode(0x80049025);  // see IQEQueryInfo in query.h
inline constexpr HRESULT QE_E_FILE = tv::failureCode(0x80049100);
inline constexpr HRESULT QE_E_FILE_CREATE = tv::failureCode(0x80049101);
inline constexpr HRESULT QE_E_FILE_READ = tv::failureCode(0x80049102);
inline constexpr HRESULT QE_E_FILE_WRITE = tv::failureCode(0x80049103);
inline constexpr HRESULT QE_E_FILE_ACCESS = tv::failureCode(0x80049104);
inline constexpr HRESULT QE_E_END_OF_FILE = tv::failureCode(0x80049105);
// Not the same value as QE_E_PAST_END (0x80049011) or QE_E_END_OF_FILE (0x80049105): a test for
// one of the three misses the other two.
inline constexpr HRESULT QE_E_TSLV_READ_PAST_END = tv::failureCode(0x80049200);
inline constexpr HRESULT QE_E_NO_DESTINATION = tv::failureCode(0x80049201);
inline constexpr HRESULT QE_E_NO_SOURCE = tv::failureCode(0x80049202);
inline constexpr HRESULT QE_E_SAVE_IN_PROGRESS = tv::failureCode(0x80049203);
inline constexpr HRESULT QE_E_BUSY = tv::failureCode(0x80049204);
inline constexpr HRESULT QE_E_XML_NOT_LOADED = tv::failureCode(0x80049205);
inline constexpr HRESULT QE_E_INVALID_XML_FORMAT = tv::failureCode(0x80049206);
inline constexpr HRESULT QE_E_CANNOT_PERSIST = tv::failureCode(0x80049207);
inline constexpr HRESULT QE_E_OBJECT_NOT_SAVED = tv::failureCode(0x80049208);
inline constexpr HRESULT QE_E_VIEW_DISCONNECTED = tv::failureCode(0x80049209);

// Failures around the repository. The repository's own failure codes may reach the host, too.
inline constexpr HRESULT QE_E_INVALID_ENTERPRISE_SESSION = tv::failureCode(0x80049302);
inline constexpr HRESULT QE_E_INVALID_REPOSITORY_OBJECT = tv::failureCode(0x80049303);
inline constexpr HRESULT QE_E_NO_REPOSITORY_OBJECT = tv::failureCode(0x80049305);
// From here on the facility is 13 instead of 4: 0x800D3013 splits into 0x800D and code 0x3013. A
// test for the range 0x80049000 to 0x800493FF doesn't find these three.
inline constexpr HRESULT QE_E_NO_VIEW_RIGHT = tv::failureCode(0x800D3013);
inline constexpr HRESULT QE_E_SV_LOAD_FAILED = tv::failureCode(0x800D3014);
inline constexpr HRESULT QE_E_SV_PROCESS_FAILED = tv::failureCode(0x800D3015);
