/*
 * Builds the list of SQL functions that the engine can offer for a source. Fixed tables pair each
 * function's ODBC bit with its name and its types. For each scalar category, serverFunctions()
 * gets a bit mask from the source, and addCategory() keeps the table entries whose bits are set
 * and has describe() turn them into records. Aggregates take the same path with a constant mask.
 * The finished records move up into their category, and the categories into the list that the
 * caller gets.
 */
#include "odbc/server_functions.h"

#include <tvqe/server_functions.h>

#include <span>
#include <string_view>

namespace tv::odbc {
namespace {

// Types of results and arguments are letters: T text, I integer, N number, D date, C time, S date with
// time, ? any.
struct Function {
  // Tested against the mask of the function's own category. Other categories use the same bits for
  // other functions, so a mask fits only its own table.
  SQLUINTEGER bit;
  std::u16string_view name;
  char result;
  // One letter for each argument, in order; empty for a function without arguments.
  std::string_view arguments;
};

struct Category {
  std::u16string_view name;
  SQLUSMALLINT information;
  std::span<const Function> functions;
};

constexpr Function stringFunctions[] = {
    {SQL_FN_STR_ASCII, u"ASCII", 'I', "T"},
    {SQL_FN_STR_BIT_LENGTH, u"BIT_LENGTH", 'I', "T"},
    {SQL_FN_STR_CHAR, u"CHAR", 'T', "I"},
    {SQL_FN_STR_CHAR_LENGTH, u"CHAR_LENGTH", 'I', "T"},
    {SQL_FN_STR_CONCAT, u"CONCAT", 'T', "TT"},
    {SQL_FN_STR_DIFFERENCE, u"DIFFERENCE", 'I', "TT"},
    {SQL_FN_STR_INSERT, u"INSERT", 'T', "TIIT"},
    {SQL_FN_STR_LCASE, u"LCASE", 'T', "T"},
    {SQL_FN_STR_LEFT, u"LEFT", 'T', "TI"},
    {SQL_FN_STR_LENGTH, u"LENGTH", 'I', "T"},
    {SQL_FN_STR_LOCATE, u"LOCATE", 'I', "TT"},
    {SQL_FN_STR_LTRIM, u"LTRIM", 'T', "T"},
    {SQL_FN_STR_OCTET_LENGTH, u"OCTET_LENGTH", 'I', "T"},
    {SQL_FN_STR_REPEAT, u"REPEAT", 'T', "TI"},
    {SQL_FN_STR_REPLACE, u"REPLACE", 'T', "TTT"},
    {SQL_FN_STR_RIGHT, u"RIGHT", 'T', "TI"},
    {SQL_FN_STR_RTRIM, u"RTRIM", 'T', "T"},
    {SQL_FN_STR_SOUNDEX, u"SOUNDEX", 'T', "T"},
    {SQL_FN_STR_SPACE, u"SPACE", 'T', "I"},
    {SQL_FN_STR_SUBSTRING, u"SUBSTRING", 'T', "TII"},
    {SQL_FN_STR_UCASE, u"UCASE", 'T', "T"},
};
constexpr Function numericFunctions[] = {
    {SQL_FN_NUM_ABS, u"ABS", 'N', "N"},
    {SQL_FN_NUM_ACOS, u"ACOS", 'N', "N"},
    {SQL_FN_NUM_ASIN, u"ASIN", 'N', "N"},
    {SQL_FN_NUM_ATAN, u"ATAN", 'N', "N"},
    {SQL_FN_NUM_ATAN2, u"ATAN2", 'N', "NN"},
    {SQL_FN_NUM_CEILING, u"CEILING", 'N', "N"},
    {SQL_FN_NUM_COS, u"COS", 'N', "N"},
    {SQL_FN_NUM_COT, u"COT", 'N', "N"},
    {SQL_FN_NUM_DEGREES, u"DEGREES", 'N', "N"},
    {SQL_FN_NUM_EXP, u"EXP", 'N', "N"},
    {SQL_FN_NUM_FLOOR, u"FLOOR", 'N', "N"},
    {SQL_FN_NUM_LOG, u"LOG", 'N', "N"},
    {SQL_FN_NUM_LOG10, u"LOG10", 'N', "N"},
    {SQL_FN_NUM_MOD, u"MOD", 'I', "II"},
    {SQL_FN_NUM_PI, u"PI", 'N', ""},
    {SQL_FN_NUM_POWER, u"POWER", 'N', "NI"},
    {SQL_FN_NUM_RADIANS, u"RADIANS", 'N', "N"},
    {SQL_FN_NUM_RAND, u"RAND", 'N', ""},
    {SQL_FN_NUM_ROUND, u"ROUND", 'N', "NI"},
    {SQL_FN_NUM_SIGN, u"SIGN", 'I', "N"},
    {SQL_FN_NUM_SIN, u"SIN", 'N', "N"},
    {SQL_FN_NUM_SQRT, u"SQRT", 'N', "N"},
    {SQL_FN_NUM_TAN, u"TAN", 'N', "N"},
    {SQL_FN_NUM_TRUNCATE, u"TRUNCATE", 'N', "NI"},
};
// HOUR, MINUTE and SECOND take a time; the other functions with an argument take a date.
constexpr Function dateFunctions[] = {
    {SQL_FN_TD_CURDATE, u"CURDATE", 'D', ""},
    {SQL_FN_TD_CURTIME, u"CURTIME", 'C', ""},
    {SQL_FN_TD_DAYNAME, u"DAYNAME", 'T', "D"},
    {SQL_FN_TD_DAYOFMONTH, u"DAYOFMONTH", 'I', "D"},
    {SQL_FN_TD_DAYOFWEEK, u"DAYOFWEEK", 'I', "D"},
    {SQL_FN_TD_DAYOFYEAR, u"DAYOFYEAR", 'I', "D"},
    {SQL_FN_TD_HOUR, u"HOUR", 'I', "C"},
    {SQL_FN_TD_MINUTE, u"MINUTE", 'I', "C"},
    {SQL_FN_TD_MONTH, u"MONTH", 'I', "D"},
    {SQL_FN_TD_MONTHNAME, u"MONTHNAME", 'T', "D"},
    {SQL_FN_TD_NOW, u"NOW", 'S', ""},
    {SQL_FN_TD_QUARTER, u"QUARTER", 'I', "D"},
    {SQL_FN_TD_SECOND, u"SECOND", 'I', "C"},
    {SQL_FN_TD_WEEK, u"WEEK", 'I', "D"},
    {SQL_FN_TD_YEAR, u"YEAR", 'I', "D"},
};
// The names are those that a command uses, which can differ from the constant's: SQL_FN_SYS_DBNAME
// goes with DATABASE. IFNULL returns one of its arguments, so its type stays open.
constexpr Function systemFunctions[] = {
    {SQL_FN_SYS_DBNAME, u"DATABASE", 'T', ""},
    {SQL_FN_SYS_IFNULL, u"IFNULL", '?', "??"},
    {SQL_FN_SYS_USERNAME, u"USER", 'T', ""},
};
// MAX and MIN return a value of their argument's type, so both letters stay open; COUNT takes
// anything but gives an integer.
constexpr Function aggregateFunctions[] = {
    {SQL_AF_AVG, u"AVG", 'N', "N"}, {SQL_AF_COUNT, u"COUNT", 'I', "?"}, {SQL_AF_MAX, u"MAX", '?', "?"},
    {SQL_AF_MIN, u"MIN", '?', "?"}, {SQL_AF_SUM, u"SUM", 'N', "N"},
};

constexpr Category scalarCategories[] = {
    {u"Strings", SQL_STRING_FUNCTIONS, stringFunctions},
    {u"Numbers", SQL_NUMERIC_FUNCTIONS, numericFunctions},
    {u"Dates and times", SQL_TIMEDATE_FUNCTIONS, dateFunctions},
    {u"System", SQL_SYSTEM_FUNCTIONS, systemFunctions},
};
// The 0 is not sent to the source, as serverFunctions() passes a fixed mask for this category.
constexpr Category aggregateCategory = {u"Aggregates", 0, aggregateFunctions};

// The letter ? has no case of its own and falls to the default. A mistyped letter in a table would
// do the same, and show as an unknown type instead of an error.
std::uint32_t valueType(char letter) {
  switch (letter) {
    case 'T':
      return QEStringValue;
    case 'I':
      return QEInt32sValue;
    case 'N':
      return QENumberValue;
    case 'D':
      return QEDateValue;
    case 'C':
      return QETimeValue;
    case 'S':
      return QEDatetimeValue;
    default:
      return QEUnknownValue;
  }
}

Owned<DbServerFunctionInfo> describe(const Function& function, std::uint32_t attributes) {
  Owned<DbServerFunctionInfo> info;
  setText(info->name, function.name);
  info->returnType = valueType(function.result);
  info->attributes = attributes;
  std::vector<Owned<DbServerFunctionArgument>> arguments;
  for (const char letter : function.arguments) {
    Owned<DbServerFunctionArgument>& argument = arguments.emplace_back();
    // Arguments are called a, b, c and so on by position. The new one is already in the vector,
    // hence the minus 1: for INSERT with "TIIT", the sizes 1 to 4 give a to d.
    const char16_t name[] = {static_cast<char16_t>(u'a' + arguments.size() - 1)};
    // `name` has no terminating zero, so its length is passed along.
    setText(argument->name, {name, 1});
    argument->valueType = valueType(letter);
  }
  info->arguments = releaseList(std::move(arguments), info->argumentCount);
  return info;
}

void addCategory(const Category& category, SQLUINTEGER supported, std::uint32_t attributes,
                 std::vector<Owned<DbServerFunctionCategory>>& categories) {
  std::vector<Owned<DbServerFunctionInfo>> functions;
  for (const Function& function : category.functions) {
    // A mask with just SQL_FN_NUM_ABS and SQL_FN_NUM_PI set keeps two entries of the numeric
    // table, in the table's order.
    if (supported & function.bit) functions.push_back(describe(function, attributes));
  }
  // This has to come before the category is added, or the list would get one without functions.
  if (functions.empty()) return;
  Owned<DbServerFunctionCategory>& info = categories.emplace_back();
  setText(info->name, category.name);
  info->functions = releaseList(std::move(functions), info->functionCount);
}

}  // namespace

Owned<DbServerFunctionInfoList> serverFunctions(const Source& source, bool includeScalar, bool includeAggregate) {
  std::vector<Owned<DbServerFunctionCategory>> categories;
  for (const Category& category : scalarCategories) {
    // The mask is fetched inside the condition, so the source isn't asked when no scalar functions
    // are wanted.
    if (includeScalar) addCategory(category, source.number(category.information), QEServerFn_IsFromOdbc, categories);
  }
  // Every source has these five; some don't say so, or only that they have all.
  constexpr SQLUINTEGER standard = SQL_AF_AVG | SQL_AF_COUNT | SQL_AF_MAX | SQL_AF_MIN | SQL_AF_SUM;
  if (includeAggregate) addCategory(aggregateCategory, standard, QEServerFn_Default, categories);

  Owned<DbServerFunctionInfoList> list;
  list->categories = releaseList(std::move(categories), list->categoryCount);
  return list;
}

}  // namespace tv::odbc
