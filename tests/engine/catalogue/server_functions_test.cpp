/*
 * Tests how the server functions that a driver reports come out as categories, functions,
 * arguments and type mappings. The fixture fills the driver's records from the inside out, handing
 * each finished list to its owner, and then reopens the connection with expression support
 * switched on. The tests fetch the categories through fetch() and check lookup, lifetime, failures
 * and the form the collections take as rows.
 */
#include <tvqe/server_functions.h>

#include "engine/rowset/rowset_reading.h"
#include "engine/session/tables/tables_fixture.h"

namespace tv {
namespace {

// Serves for type mappings too, as their list holds the same kind of record.
Owned<DbServerFunctionArgument> typedName(std::u16string_view name, std::uint32_t type) {
  Owned<DbServerFunctionArgument> argument;
  setText(argument->name, name);
  argument->valueType = type;
  return argument;
}

Owned<DbServerFunctionInfo> function(std::u16string_view name, std::vector<Owned<DbServerFunctionArgument>> arguments) {
  Owned<DbServerFunctionInfo> function;
  setText(function->name, name);
  function->returnType = QENumberValue;
  // The top bit is set, so as a signed 32-bit value this is negative, which is why the test casts
  // the attributes back to unsigned.
  function->attributes = 0x80000010;
  // releaseList gives up ownership of the records to the function and sets argumentCount to match.
  function->arguments = releaseList(std::move(arguments), function->argumentCount);
  return function;
}

struct ServerFunctions : TablesTest {
  ServerFunctions() {
    std::vector<Owned<DbServerFunctionArgument>> arguments;
    arguments.push_back(typedName(u"a", QEStringValue));
    arguments.push_back(typedName(u"b", 77));
    std::vector<Owned<DbServerFunctionInfo>> functions;
    functions.push_back(function(u"Round", std::move(arguments)));
    // Differs from the first function only in case, so a lookup that ignores case finds two
    // candidates.
    functions.push_back(function(u"round", {}));
    std::vector<Owned<DbServerFunctionArgument>> mappings;
    mappings.push_back(typedName(u"INT", QEInt32sValue));
    Owned<DbTypeMappingList> mapping;
    mapping->items = releaseList(std::move(mappings), mapping->count);
    // This function has no arguments at all, yet the index must come back as 9: it is passed on
    // without a check against them.
    mapping->argumentIndex = 9;
    // Has to come before the functions are moved into their category, which leaves this vector
    // without them.
    functions[1]->typeMapping = mapping.release();

    std::vector<Owned<DbServerFunctionCategory>> categories(2);
    setText(categories[0]->name, u"Numeric");
    categories[0]->functions = releaseList(std::move(functions), categories[0]->functionCount);
    setText(categories[1]->name, u"Empty");
    driver->serverFunctions->categories = releaseList(std::move(categories), driver->serverFunctions->categoryCount);
    supportExpressions(true);
  }

  void supportExpressions(bool supported) {
    // The connection is reopened so that it works with the changed driver information.
    driver->info[DbInfo_ExpressionsSupported] = supported;
    reopen();
  }
  HRESULT fetch(ComPtr<IQEServerFunctionCategories>& categories) {
    return connection->get_ServerFunctionCategories(VARIANT_TRUE, VARIANT_TRUE, categories.put());
  }
};

TEST_F(ServerFunctions, AreGivenAsTheDriverTellsThem) {
  ComPtr<IQEServerFunctionCategories> categories;
  ASSERT_EQ(fetch(categories), S_OK);
  EXPECT_EQ(ask(categories.get(), &IQEServerFunctionCategories::get_Count), 2);
  const auto empty = item<IQEServerFunctionCategory>(categories, Variant(1));
  EXPECT_EQ(
      ask(ask(empty.get(), &IQEServerFunctionCategory::get_ServerFunctions).get(), &IQEServerFunctions::get_Count, -1),
      0);

  // Lookup by name ignores case and the spaces around the name.
  const auto functions = ask(item<IQEServerFunctionCategory>(categories, Variant(u" numeric ")).get(),
                             &IQEServerFunctionCategory::get_ServerFunctions);
  ASSERT_EQ(ask(functions.get(), &IQEServerFunctions::get_Count), 2);
  // Both Round and round match, and the first in the driver's order wins. The second is reached by
  // its index, which counts from 0.
  const auto first = item<IQEServerFunction>(functions, Variant(u" ROUND"));
  const auto second = item<IQEServerFunction>(functions, Variant(1));
  // They need neither what they came from nor the connection.
  categories = nullptr;
  connection = nullptr;

  EXPECT_EQ(ask(first.get(), &IQEServerFunction::get_Name), u"Round");
  EXPECT_EQ(ask(first.get(), &IQEServerFunction::get_CategoryName), u"Numeric");
  EXPECT_EQ(ask(first.get(), &IQEServerFunction::get_ReturnType), QENumberValue);
  EXPECT_EQ(static_cast<std::uint32_t>(ask(first.get(), &IQEServerFunction::get_Attributes)), 0x80000010);
  const auto arguments = ask(first.get(), &IQEServerFunction::get_Arguments);
  const auto argument = item<IQEServerFunctionArgument>(arguments, Variant(u"B"));
  EXPECT_EQ(ask(argument.get(), &IQEServerFunctionArgument::get_Name), u"b");
  // A type number given as 77 is passed through unchanged.
  EXPECT_EQ(ask(argument.get(), &IQEServerFunctionArgument::get_DataType), 77);

  ComPtr<IQETypeMappingItems> mapping;
  // Without a mapping the list is an error, but the index is still readable and gives 0.
  EXPECT_EQ(first->get_TypeMappingInfo(mapping.put()), E_FAIL);
  EXPECT_EQ(ask(first.get(), &IQEServerFunction::get_TypeMappingArgumentIndex, -1), 0);
  EXPECT_EQ(second->get_TypeMappingInfo(mapping.put()), S_OK);
  EXPECT_EQ(ask(mapping.get(), &IQETypeMappingItems::get_Count), 1);
  EXPECT_EQ(ask(second.get(), &IQEServerFunction::get_TypeMappingArgumentIndex), 9);
  EXPECT_EQ(ask(ask(second.get(), &IQEServerFunction::get_Arguments).get(), &IQEServerFunctionArguments::get_Count, -1),
            0);
}

TEST_F(ServerFunctions, NeedAnOpenConnectionWithExpressions) {
  ComPtr<IQEServerFunctionCategories> categories;
  // A driver that doesn't implement the call counts as one without functions: success with an
  // empty collection, not an error.
  driver->failures.insert({"DbGetServerFunctionInfo", DriverError(DbErr_NotImplemented, u"")});
  EXPECT_EQ(fetch(categories), S_OK);
  EXPECT_EQ(ask(categories.get(), &IQEServerFunctionCategories::get_Count, -1), 0);

  // Assigning replaces the failure set above, where another insert could leave it in place. Any
  // other trouble such as this one is reported, and the collection still held from the first fetch
  // is cleared.
  driver->failures = {{"DbGetServerFunctionInfo", DriverError(DbErr_OutOfMemory, u"Too many.")}};
  EXPECT_EQ(fetch(categories), E_OUTOFMEMORY);
  EXPECT_FALSE(categories);

  connection->Close();
  EXPECT_EQ(fetch(categories), QE_E_CONNECTION_CLOSED);
  // Missing expression support is noticed before the closed connection: the same closed state gave
  // QE_E_CONNECTION_CLOSED above and gives E_NOTIMPL here.
  supportExpressions(false);
  connection->Close();
  EXPECT_EQ(fetch(categories), E_NOTIMPL);
  EXPECT_EQ(errorText(), u"Expression Fields are not supported by this connection.");
}

TEST_F(ServerFunctions, ReadAsRowsWithTheirArguments) {
  ComPtr<IQEServerFunctionCategories> categories;
  ASSERT_EQ(fetch(categories), S_OK);
  using Rows = std::vector<Texts>;
  EXPECT_EQ(rowsOf(categories, connection), (Rows{{u"Numeric"}, {u"Empty"}}));
  const auto functions = ask(item<IQEServerFunctionCategory>(categories, Variant(0)).get(),
                             &IQEServerFunctionCategory::get_ServerFunctions);
  // Each argument makes a row, numbered from 1, with the function's own columns repeated. A
  // function without arguments still gets one row, with dashes for the argument. In the numbers, 6
  // is QENumberValue, and 11 and 77 are the types of a and b.
  EXPECT_EQ(rowsOf(functions, connection), (Rows{{u"Numeric", u"Round", u"6", u"1", u"a", u"11"},
                                                 {u"Numeric", u"Round", u"6", u"2", u"b", u"77"},
                                                 {u"Numeric", u"round", u"6", u"1", u"-", u"-"}}));
}

}  // namespace
}  // namespace tv
