// browse_database FILE: prints what a database file, such as one of SQLite, holds: its tables with their
// fields, indexes and foreign keys.

#include <tvplatform/classes.h>
#include <tvplatform/enumerator.h>
#include <tvplatform/text.h>
#include <tvqe/session.h>
#include <tvqe/tables.h>

#include <iostream>
#include <string>
#include <vector>

using namespace tv;

namespace {

// Lets calls follow each other without tests of their own. Success codes other than S_OK pass,
// too.
void check(HRESULT result) {
  if (FAILED(result)) throw ResultError(result);
}

// What a getter gives: a text, an object or a number.
template <class Interface>
std::string get(const ComPtr<Interface>& object, HRESULT (Interface::*getter)(BSTR*)) {
  // The overloads are told apart by the getter's out parameter. A BSTR is itself a pointer, so the
  // two templates below would fit as well, but this one is more specialised and wins.
  Bstr text;
  check((object.get()->*getter)(text.put()));
  return toUtf8(text.view());
}
// Preferred to the overload for numbers, which would also take a pointer to a pointer, because
// this one is more specialised. The result holds the reference that the getter hands out.
template <class Interface, class Result>
ComPtr<Result> get(const ComPtr<Interface>& object, HRESULT (Interface::*getter)(Result**)) {
  ComPtr<Result> result;
  check((object.get()->*getter)(result.put()));
  return result;
}
template <class Interface, class Number>
Number get(const ComPtr<Interface>& object, HRESULT (Interface::*getter)(Number*)) {
  Number number{};
  check((object.get()->*getter)(&number));
  return number;
}

// Item can't be deduced and has to be named by the caller, as in items<IQEField>(fields).
template <class Item, class Collection>
std::vector<ComPtr<Item>> items(const ComPtr<Collection>& collection) {
  const auto enumerator = query<IEnumVARIANT>(get(collection, &Collection::get__NewEnum));
  std::vector<ComPtr<Item>> items;
  std::uint32_t fetched = 0;
  // Asks for one item at a time; at the end Next gives S_FALSE, which stops the loop. Each item is
  // kept by a pointer of its own, so it outlives the Variant that the next round fills again.
  for (Variant item; enumerator->Next(1, item.put(), &fetched) == S_OK;) items.push_back(query<Item>(item.punkVal));
  return items;
}

std::string nameOf(QEValueTypeEnum type) {
  switch (type) {
    case QEStringValue:
    case QEMemoValue:
      return "text";
    case QEBlobValue:
      return "bytes";
    case QEBooleanValue:
      return "yes or no";
    case QEDateValue:
    case QETimeValue:
    case QEDatetimeValue:
      return "date or time";
    default:
      // Relies on the order of the enumeration: whatever isn't named above and comes no later than
      // QECurrencyValue counts as a number. Number types beyond that have to be listed here one by
      // one.
      return type <= QECurrencyValue || type == QEDecimalValue || type == QEInt64sValue ? "number" : "unknown";
  }
}

// Two fields a and b give "a, b"; no fields give an empty text.
std::string namesOf(const ComPtr<IQEFields>& fields) {
  std::string names;
  for (const auto& field : items<IQEField>(fields))
    names += (names.empty() ? "" : ", ") + get(field, &IQEField::get_Name);
  return names;
}

// Writes as it goes, so when a getter fails halfway, the lines before it have already been
// printed.
void print(const ComPtr<IQEConnection>& connection, const ComPtr<IQETable>& table) {
  std::cout << get(table, &IQETable::get_Name) << '\n';
  for (const auto& field : items<IQEField>(get(table, &IQETable::get_Fields)))
    std::cout << "    " << get(field, &IQEField::get_Name) << ": " << nameOf(get(field, &IQEField::get_DataType))
              << '\n';

  for (const auto& index : items<IQEIndex>(get(table, &IQETable::get_Indexes))) {
    // The primary key is asked for first, since such an index can have unique values as well and
    // would otherwise be shown as a unique index.
    const char* const kind = get(index, &IQEIndex::get_IsPrimaryKey)      ? "primary key"
                             : get(index, &IQEIndex::get_HasUniqueValues) ? "unique index"
                                                                          : "index";
    std::cout << "  " << kind << " on " << namesOf(get(index, &IQEIndex::get_Fields)) << '\n';
  }

  ComPtr<IQEForeignKeyInfoItems> keys;
  // The empty first argument leaves the primary key's table open, and the second fixes the table
  // with the foreign key. So this lists what the table refers to, not what refers to it.
  check(connection->GetForeignKeyInfo(Variant(), Variant(table.get()), keys.put()));
  for (const auto& key : items<IQEForeignKeyInfo>(keys))
    std::cout << "  " << namesOf(get(key, &IQEForeignKeyInfo::get_ForeignKeyFields)) << " refers to "
              << get(get(key, &IQEForeignKeyInfo::get_PrimaryKeyTable), &IQETable::get_Name) << " by "
              << namesOf(get(key, &IQEForeignKeyInfo::get_PrimaryKeyFields)) << '\n';
}

void printErrors(const ComPtr<IQESession>& session) {
  for (const auto& error : items<IQEError>(get(session, &IQESession::get_Errors)))
    std::cerr << get(error, &IQEError::get_ErrorMessage) << '\n';
}

// A failure to connect or to list the tables goes up to main and ends the program. One within a
// table is printed here, and the next table follows.
void browse(const ComPtr<IQESession>& session, const std::string& file) {
  ComPtr<IQEConnection> connection;
  check(session->CreateConnection(connection.put()));
  // The engine looks for a driver that can open the file.
  check(connection->put_ConnectionString(Bstr(u"Data File=\"" + fromUtf8(file) + u"\"").get()));
  check(connection->Open(QEOpenConnection_Default));
  for (const auto& table : items<IQETable>(get(connection, &IQEConnection::get_Tables))) {
    try {
      print(connection, table);
    } catch (const ResultError&) {  // a view whose table is gone, perhaps
      printErrors(session);
    }
  }
}

}  // namespace

// Gives 2 for a wrong call and 1 for a failure. Reaching the end gives 0, even if single tables
// couldn't be printed.
int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "usage: browse_database FILE\n";
    return 2;
  }
  const auto session = createObject<IQESession>(u"QueryEngine.QESession");
  if (!session) {
    std::cerr << "The engine is not registered: run register_engine first.\n";
    return 1;
  }
  try {
    browse(session, arguments[1]);
  } catch (const ResultError& failure) {
    // The cast shows the code in its usual form, such as 0x80004005 for E_FAIL.
    std::cerr << "It failed (0x" << std::hex << static_cast<std::uint32_t>(failure.result()) << ").\n";
    printErrors(session);
    return 1;
  }
}
