/*
 * Gives table tests an open connection and short ways to make, look up and list its objects. The
 * constructor opens the connection, so derived fixtures can use it in their own constructors.
 * Lookups go through item(), while names() turns a whole collection into strings that a test
 * compares in one step.
 */
#pragma once

#include "core/getters.h"
#include "engine/session/connection_fixture.h"
#include "session/cqe_connection.h"
#include "session/tables/cqe_table.h"

namespace tv {

// An open connection to a scripted driver.
struct TablesTest : ConnectionTest {
  explicit TablesTest(const std::vector<std::string>& missingExports = {}) : ConnectionTest(missingExports) { open(); }

  // Shares the scripted driver with the fixture's own connection; open() isn't called for it here.
  ComPtr<IQEConnection> secondConnection() {
    auto created = newConnection();
    EXPECT_EQ(created->put_DatabaseDLL(Bstr(driver.name()).get()), S_OK);
    return created;
  }
  ComPtr<IQETables> tables() { return ask(connection.get(), &IQEConnection::get_Tables); }
  ComPtr<IQETable> table(const char16_t* name) { return item<IQETable>(tables(), Variant(name)); }
  ComPtr<IQETable> makeTable(const char16_t* name, QETableTypeEnum type = QETableType_BaseTable) {
    ComPtr<IQETable> table;
    EXPECT_EQ(
        connection->MakeTable(Bstr(name).get(), nullptr, Bstr(name).get(), nullptr, type, VARIANT_TRUE, table.put()),
        S_OK);
    return table;
  }

  template <class Item, class Collection>
  static ComPtr<Item> item(const ComPtr<Collection>& collection, const Variant& index) {
    ComPtr<Item> found;
    // A failed lookup isn't reported here; the caller has to expect a null pointer.
    if (collection) collection->get_Item(index, found.put());
    return found;
  }
  template <class Collection>
  static std::vector<std::u16string> names(const ComPtr<Collection>& collection) {
    std::vector<std::u16string> names;
    const std::int32_t count = ask(collection.get(), &Collection::get_Count, -1);
    // An entry instead of an empty list, so that a missing collection can't pass for one without
    // items.
    if (count < 0) return {u"no collection"};
    for (std::int32_t i = 0; i < count; ++i) names.push_back(nameOf(collection.get(), i));
    return names;
  }

 private:
  // The list's type selects the item type here, so names() needs an overload for each kind of
  // collection it is given.
  static std::u16string nameOf(IQEFields* list, std::int32_t i) { return name<IQEField>(list, i); }
  static std::u16string nameOf(IQEParameters* list, std::int32_t i) { return name<IQEParameter>(list, i); }
  static std::u16string nameOf(IQEIndexes* list, std::int32_t i) { return name<IQEIndex>(list, i); }
  static std::u16string nameOf(IQETables* list, std::int32_t i) { return name<IQETable>(list, i); }
  template <class Item, class Collection>
  static std::u16string name(Collection* list, std::int32_t i) {
    ComPtr<Item> found;
    list->get_Item(Variant(i), found.put());
    return ask(found.get(), &Item::get_Name);
  }
};

using Names = std::vector<std::u16string>;

}  // namespace tv
