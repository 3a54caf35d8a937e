/*
 * Gives default bodies to the virtual members of the driver classes. Most of them throw
 * DbErr_NotImplemented through one helper, and the exported functions turn that into the call's
 * status. Where doing nothing is a proper answer, as in the start and stop hooks, the body is
 * empty, and questions about abilities are answered with false or 0. Writing a value to a host's
 * memory is the one default that does real work, by way of readColumnValue.
 */
#include "driverkit/driver.h"

#include <tvplatform/values.h>

// What a driver that overrides nothing answers.
namespace tv {
namespace {

// The empty text keeps reportError from making an error record, so the engine gets the bare
// status. Being noreturn lets members with a result type consist of this call alone.
[[noreturn]] void notImplemented() { throw DriverError(DbErr_NotImplemented, {}); }

}  // namespace

Owned<DbFieldInfo> DriverRowset::describeField(DbHandle) { return {}; }
bool DriverRowset::writeColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, FieldBuffer& buffer) {
  // A fresh Variant is empty, as readColumnValue expects, so a null field leaves it empty for the
  // buffer to see. DbReadRecordEx turns the result around into its null flag.
  Variant value;
  readColumnValue(binding, type, size, value);
  return buffer.write(value, type);
}
DbHandle DriverRowset::getBookmark() { notImplemented(); }
std::uint32_t DriverRowset::getNRecords() { notImplemented(); }
void DriverRowset::updateFilter(const DbRangeInfoNode*) { notImplemented(); }
std::u16string DriverConnection::fetchServerName() { notImplemented(); }
void DriverConnection::cancelLogon() { notImplemented(); }
void DriverConnection::cancelQuery(DriverRowset*) { notImplemented(); }
std::vector<Owned<DbNameList>> DriverConnection::fetchTableQualifiers(const DbFetchTableOptions*, const DbNameList*) {
  notImplemented();
}
std::vector<Owned<DbTableInfo>> DriverConnection::fetchTableList(const DbFetchTableOptions*, const DbNameList*, bool) {
  notImplemented();
}
// Not the same as returning an empty optional, which reaches the engine as success without a
// table.
std::optional<Owned<DbTableInfo>> DriverConnection::fetchTableInfo(std::u16string_view,
                                                                   const DbFetchTableInfoOptions&) {
  notImplemented();
}
std::vector<DriverConnection::TableAndFields> DriverConnection::fetchChildTableAndFieldList(const DbTableInfo&) {
  notImplemented();
}
std::vector<Owned<DbFieldInfo>> DriverConnection::fetchTableFields(const DbTableInfo&,
                                                                   std::span<DbParameterInfo* const>, DbValue* const*) {
  notImplemented();
}
std::vector<Owned<DbParameterInfo>> DriverConnection::fetchTableParameters(const DbTableInfo&) { notImplemented(); }
std::vector<Owned<DbIndexInfo>> DriverConnection::fetchTableIndexes(const DbTableInfo&) { notImplemented(); }
std::vector<Owned<DbForeignKeyInfo>> DriverConnection::getForeignKeyInfo(const DbTableInfo*, const DbTableInfo*) {
  notImplemented();
}
std::u16string DriverConnection::buildCommand(const DbQueryDefinition&, const DbQueryOptionsBlock*, bool) {
  notImplemented();
}
std::unique_ptr<DriverRowset> DriverConnection::executeQuery(const DriverQuery&) { notImplemented(); }
Owned<DbServerFunctionInfoList> DriverConnection::getServerFunctionInfo(std::uint32_t) { notImplemented(); }
void DriverConnection::parseExpressionOnServer(DbFieldInfo&, std::span<DbTableInfo* const>) { notImplemented(); }
std::u16string DriverConnection::convertValueToString(const DbValue&, std::uint32_t, std::uint32_t, bool) {
  notImplemented();
}
ComPtr<IUnknown> DriverConnection::getNativeConnectionPtr() { notImplemented(); }
std::vector<Owned<DbParameterInfo>> DriverConnection::getConnectionParameters() { notImplemented(); }
void DriverConnection::setConnectionParameterValues(std::span<DbParameterInfo* const>, DbValue* const*) {
  notImplemented();
}
// Runs before the work of each exported function that goes through answer(), so an override that
// throws keeps that work from starting.
void Driver::enter(const char*) {}
bool Driver::isThreadSafe() { return false; }
// InitPerThread and UninitPerThread report success by whether the driver threw, so these have to
// return normally rather than throw DbErr_NotImplemented.
void Driver::initPerThread() {}
void Driver::uninitPerThread() {}
void Driver::forceInitialize() {}
void Driver::initialize(const DbDriverInfo&, std::u16string_view) {}
void Driver::terminate() {}
bool Driver::canMakeThreadSafeConnection(const DbLogonInfo&, std::u16string_view) { notImplemented(); }
bool Driver::matchLogonInfo(const DbLogonInfo&, const DbLogonInfo&, std::u16string_view, std::u16string_view, bool) {
  notImplemented();
}
Owned<DbLogonInfo> Driver::fetchLogonUIInfo(DriverConnection*, const DbLogonInfo&, std::u16string_view) {
  notImplemented();
}
Owned<DbLogonInfo> Driver::updateLogonInfo(DriverConnection*, const DbLogonInfo&, std::u16string_view) {
  notImplemented();
}
std::optional<Owned<DbPropertyCollection>> Driver::handleUIPropertyRequest(DriverConnection*, std::uint32_t,
                                                                           std::u16string_view, std::u16string_view,
                                                                           const DbPropertyCollection*) {
  notImplemented();
}
// An override that returns an empty text accepts the alias; this default fails the call instead.
std::u16string Driver::checkValidAlias(const DbTableInfo&) { notImplemented(); }
std::uint32_t Driver::canOpenDataFile(std::u16string_view, std::u16string_view) { return 0; }
std::uint32_t Driver::canAttachToRowset(const VARIANT&) { return 0; }
// A driver that gives a score in canAttachToRowset has to override this one too, or attaching ends
// here.
Driver::AttachedRowset Driver::attachToRowset(const VARIANT&) { notImplemented(); }

}  // namespace tv
