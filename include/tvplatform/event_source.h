#pragma once

#include <tvplatform/connection_point.h>

#include <atomic>
#include <mutex>
#include <vector>

namespace tv {

// Keeps the sinks of one event interface. It is part of its container: references to it are
// references to the container.
class TVPLATFORM_API ConnectionPoint final : public IConnectionPoint {
 public:
  ConnectionPoint(IConnectionPointContainer& container, const GUID& events) : container_(container), events_(events) {}

  HRESULT QueryInterface(const GUID& iid, void** object) override;
  std::uint32_t AddRef() override { return container_.AddRef(); }
  std::uint32_t Release() override { return container_.Release(); }
  HRESULT GetConnectionInterface(GUID* iid) override;
  HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) override;
  HRESULT Advise(IUnknown* sink, std::uint32_t* cookie) override;
  HRESULT Unadvise(std::uint32_t cookie) override;
  HRESULT EnumConnections(IEnumConnections** connections) override;

  std::size_t slotCount() const { return slotCount_; }
  // The event interface of the sink in a slot, null when the slot is empty.
  ComPtr<IUnknown> sink(std::size_t slot) const;

 private:
  IConnectionPointContainer& container_;
  const GUID events_;
  mutable std::mutex mutex_;
  std::vector<ComPtr<IUnknown>> sinks_;
  std::atomic<std::size_t> slotCount_{0};  // read without the lock: most objects have no sinks
};

TVPLATFORM_API HRESULT enumerate(IConnectionPoint* point, IEnumConnectionPoints** points);

// Put into a class's list of interfaces, lets hosts advise sinks for Events and the class fire them:
//
//   fire(&_IQEConnectionEvents::ConnectComplete, this, QEEventStatus_Ok);
template <class Events>
class EventSource : public IConnectionPointContainer {
 public:
  HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) override { return enumerate(&point_, points); }
  HRESULT FindConnectionPoint(const GUID& iid, IConnectionPoint** point) override {
    if (!point) return E_POINTER;
    *point = nullptr;
    if (iid != Events::iid) return CONNECT_E_NOCONNECTION;
    ComPtr<IConnectionPoint>(&point_).copyTo(point);
    return S_OK;
  }

 protected:
  bool mayHaveSinks() const { return point_.slotCount() > 0; }

  // Calls every sink, whatever the ones before it answered, and gives the last one's answer; one that throws has
  // answered E_FAIL. Sinks may call back, advise and unadvise meanwhile.
  template <class... Parameters>
  HRESULT fire(HRESULT (Events::*event)(Parameters...), std::type_identity_t<Parameters>... arguments) {
    HRESULT result = S_OK;
    for (std::size_t slot = 0, slots = point_.slotCount(); slot < slots; ++slot) {
      const ComPtr<IUnknown> sink = point_.sink(slot);
      if (!sink) continue;
      try {
        result = (static_cast<Events*>(sink.get())->*event)(arguments...);
      } catch (...) {
        result = E_FAIL;
      }
    }
    return result;
  }

 private:
  ConnectionPoint point_{*this, Events::iid};
};

}  // namespace tv
