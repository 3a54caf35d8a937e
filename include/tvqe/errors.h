#pragma once

#include <tvqe/base.h>

struct IQEConnection;
struct IQERowset;

struct IQEError : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3822-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_ErrorCode(HRESULT* code) = 0;
  virtual HRESULT get_ErrorMessage(BSTR* message) = 0;
  virtual HRESULT get_NativeError(std::int32_t* code) = 0;

  using Members = tv::Members<&IQEError::get_ErrorCode, &IQEError::get_ErrorMessage, &IQEError::get_NativeError>;
};

// The errors of one failure, in the order in which the user should read them.
struct IQEErrors : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3820-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQEError** error) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT BuildSchemaRowset(IQEConnection* connection, IQERowset** rowset) = 0;

  using Members =
      tv::Members<&IQEErrors::get__NewEnum, &IQEErrors::get_Item, &IQEErrors::get_Count, &IQEErrors::BuildSchemaRowset>;
};
