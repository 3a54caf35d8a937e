#pragma once

#include <tvqe/rowset.h>

#include <string>

#include "core/object_base.h"

namespace tv {

struct ClientBuffer {
  std::u16string fieldName;  // with its table's alias
  std::int64_t location;
  std::int32_t size;  // as the host gave it, unchecked
  QEValueTypeEnum type;
};

class CQEClientBindingInfo final : public EngineObject<IQEClientBindingInfo> {
 public:
  CQEClientBindingInfo(SessionLink session, ClientBuffer buffer)
      : EngineObject(std::move(session)), buffer_(std::move(buffer)) {}

  HRESULT put_BufLocation(std::int64_t location) override { return setter(buffer_.location, location); }
  HRESULT get_BufSize(std::int32_t* size) override { return getter(size, buffer_.size); }
  HRESULT put_BufSize(std::int32_t size) override { return setter(buffer_.size, size); }
  HRESULT get_fieldName(BSTR* name) override { return getter(name, buffer_.fieldName); }
  HRESULT put_fieldName(BSTR name) override {
    return method([&] { buffer_.fieldName = view(name); });
  }
  HRESULT get_BufType(QEValueTypeEnum* type) override { return getter(type, buffer_.type); }
  HRESULT put_BufType(QEValueTypeEnum type) override { return setter(buffer_.type, type); }

  const ClientBuffer& buffer() const { return buffer_; }

 private:
  ClientBuffer buffer_;
};

}  // namespace tv
