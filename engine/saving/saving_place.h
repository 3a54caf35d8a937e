#pragma once

#include <tvplatform/stream.h>

#include <string>

#include "core/object_base.h"

namespace tv {

// The file or the stream that a saver writes and a loader reads: whichever was set last.
template <class Interface>
class SavingPlace : public EngineObject<Interface> {
 public:
  HRESULT get_FileName(BSTR* name) override { return this->getter(name, fileName_); }
  HRESULT put_FileName(BSTR name) override {
    stream_.reset();
    return this->setter(fileName_, name);
  }
  HRESULT get_Stream(IUnknown** stream) override { return this->getter(stream, stream_); }
  HRESULT put_Stream(IUnknown* stream) override {
    stream_ = query<IStream>(stream);
    fileName_.clear();
    return S_OK;
  }

 protected:
  using EngineObject<Interface>::EngineObject;

  std::u16string fileName_;
  ComPtr<IStream> stream_;
};

}  // namespace tv
