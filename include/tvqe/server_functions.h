/*
 * Lets a host browse the functions that a server offers: the list of categories leads to a
 * category, this to its functions, and a function to its arguments. The interfaces only read; none
 * of them has a method that adds or changes a function. The three lists work alike, by enumerator,
 * index and count, and those of functions and categories can also be turned into a rowset.
 */
#pragma once

#include <tvqe/fields.h>

// Declared ahead because IQEServerFunction and IQEServerFunctionCategory return these lists before
// their definitions, which in turn need the element types.
struct IQEServerFunctions;
struct IQEServerFunctionArguments;

// As the driver tells them; the engine gives them no meaning.
enum QEServerFunctionAttributeEnum : std::int32_t {
  // The values are separate bits, so one number can hold several: a function with HasKeyword and
  // NoParentheses has 1 + 4 = 5. Test with a bitwise and, not with equality.
  QEServerFn_Default = 0,
  QEServerFn_HasKeyword = 1,
  QEServerFn_IsFromOdbc = 2,
  QEServerFn_NoParentheses = 4,
  QEServerFn_InfiniteParams = 8,
  QEServerFn_Overloaded = 16,
};

struct IQEServerFunctionArgument : IQEBase {
  using Parent = IQEBase;
  // COM clients ask for an interface by this id and then call its methods by their place in the
  // vtable. Changing the id or the order of the virtual methods breaks hosts that are already
  // compiled.
  static constexpr GUID iid = tv::guid("B7E86074-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_DataType(QEValueTypeEnum* type) = 0;

  using Members = tv::Members<&IQEServerFunctionArgument::get_Name, &IQEServerFunctionArgument::get_DataType>;
};

// A function that the connection's server offers to expressions.
struct IQEServerFunction : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86070-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Name(BSTR* name) = 0;
  // A single type, which can't tell the whole story when the result depends on an argument's type;
  // get_TypeMappingInfo has the details then.
  virtual HRESULT get_ReturnType(QEValueTypeEnum* type) = 0;
  virtual HRESULT get_Arguments(IQEServerFunctionArguments** arguments) = 0;
  // An integer rather than the enum, since a combination of bits needn't be one of its
  // enumerators.
  virtual HRESULT get_Attributes(std::int32_t* attributes) = 0;  // QEServerFunctionAttributeEnum
  // The function's return type for each native type of the argument that TypeMappingArgumentIndex names. E_FAIL for a
  // function that has one return type only.
  virtual HRESULT get_TypeMappingInfo(IQETypeMappingItems** mappings) = 0;
  virtual HRESULT get_TypeMappingArgumentIndex(std::int32_t* index) = 0;
  // The way back from a function to its category is this name; there is no method here that
  // returns the category object.
  virtual HRESULT get_CategoryName(BSTR* name) = 0;

  using Members =
      tv::Members<&IQEServerFunction::get_Name, &IQEServerFunction::get_ReturnType, &IQEServerFunction::get_Arguments,
                  &IQEServerFunction::get_Attributes, &IQEServerFunction::get_TypeMappingInfo,
                  &IQEServerFunction::get_TypeMappingArgumentIndex, &IQEServerFunction::get_CategoryName>;
};

struct IQEServerFunctionCategory : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E8606C-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_ServerFunctions(IQEServerFunctions** functions) = 0;

  using Members = tv::Members<&IQEServerFunctionCategory::get_Name, &IQEServerFunctionCategory::get_ServerFunctions>;
};

struct IQEServerFunctionArguments : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E86072-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEServerFunctionArgument** argument) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;

  using Members = tv::Members<&IQEServerFunctionArguments::get__NewEnum, &IQEServerFunctionArguments::get_Item,
                              &IQEServerFunctionArguments::get_Count>;
};

struct IQEServerFunctions : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E8606E-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEServerFunction** function) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  // The number of rows therefore differs from get_Count: one function with three arguments takes
  // three rows.
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;  // a row for each argument

  using Members = tv::Members<&IQEServerFunctions::get__NewEnum, &IQEServerFunctions::get_Item,
                              &IQEServerFunctions::get_Count, &IQEServerFunctions::BuildSchemaRowset>;
};

struct IQEServerFunctionCategories : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("B7E8606A-329E-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(VARIANT index, IQEServerFunctionCategory** category) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members = tv::Members<&IQEServerFunctionCategories::get__NewEnum, &IQEServerFunctionCategories::get_Item,
                              &IQEServerFunctionCategories::get_Count, &IQEServerFunctionCategories::BuildSchemaRowset>;
};
