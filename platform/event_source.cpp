/*
 * Keeps the sinks connected to a source of events and gives out enumerators for COM callers.
 * Advise stores a sink in a slot and returns the slot's number plus one as its cookie; Unadvise
 * empties the slot but leaves it in place, so other cookies stay valid. The mutex guards the
 * slots. The query in Advise and the release in Unadvise run outside it, since a sink's code may
 * call back.
 */
#include <tvplatform/event_source.h>

#include "list_enumerator.h"

namespace tv {
namespace {

struct Connection {
  ComPtr<IUnknown> sink;
  std::uint32_t cookie;
};

struct Connections {
  using Out = CONNECTDATA;
  static CONNECTDATA handOut(const Connection& connection) {
    // The temporary copy adds a reference, and detach passes it to the caller.
    return {ComPtr(connection.sink).detach(), connection.cookie};
  }
  static void discard(CONNECTDATA& connection) { connection.pUnk->Release(); }
};

struct Points {
  using Out = IConnectionPoint*;
  static IConnectionPoint* handOut(const ComPtr<IConnectionPoint>& point) { return ComPtr(point).detach(); }
  static void discard(IConnectionPoint*& point) { point->Release(); }
};

}  // namespace

HRESULT ConnectionPoint::QueryInterface(const GUID& iid, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (iid != IUnknown::iid && iid != IConnectionPoint::iid) return E_NOINTERFACE;
  AddRef();
  *object = static_cast<IConnectionPoint*>(this);
  return S_OK;
}

HRESULT ConnectionPoint::GetConnectionInterface(GUID* iid) {
  if (!iid) return E_POINTER;
  *iid = events_;
  return S_OK;
}

HRESULT ConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** container) {
  if (!container) return E_POINTER;
  ComPtr(&container_).copyTo(container);
  return S_OK;
}

HRESULT ConnectionPoint::Advise(IUnknown* sink, std::uint32_t* cookie) {
  if (cookie) *cookie = 0;
  if (!sink || !cookie) return E_POINTER;
  ComPtr<IUnknown> events;
  const HRESULT result = sink->QueryInterface(events_, events.putVoid());
  // A sink that lacks the event interface can't be connected; other failures are passed on as they
  // are.
  if (!events) return FAILED(result) && result != E_NOINTERFACE ? result : CONNECT_E_CANNOTCONNECT;

  const std::lock_guard lock(mutex_);
  // Takes the first free slot, so a cookie can be given out again after Unadvise.
  auto slot = std::find(sinks_.begin(), sinks_.end(), nullptr);
  if (slot == sinks_.end()) {
    const std::size_t used = sinks_.size();
    try {
      // Grows from 0 to 4 to 8 and so on. The new slots are null, and the first of them is at the
      // old size.
      sinks_.resize(used ? used * 2 : 4);
    } catch (const std::exception&) {
      return CONNECT_E_ADVISELIMIT;
    }
    // Set after the resize, so that it doesn't run ahead of the slots that sink() can index.
    slotCount_ = sinks_.size();
    slot = sinks_.begin() + static_cast<std::ptrdiff_t>(used);
  }
  *slot = std::move(events);
  *cookie = static_cast<std::uint32_t>(slot - sinks_.begin()) + 1;
  return S_OK;
}

HRESULT ConnectionPoint::Unadvise(std::uint32_t cookie) {
  ComPtr<IUnknown> removed;  // released after the lock
  const std::lock_guard lock(mutex_);
  if (cookie == 0 || cookie > sinks_.size() || !sinks_[cookie - 1]) return CONNECT_E_NOCONNECTION;
  removed = std::move(sinks_[cookie - 1]);
  return S_OK;
}

HRESULT ConnectionPoint::EnumConnections(IEnumConnections** connections) {
  if (!connections) return E_POINTER;
  *connections = nullptr;
  return resultOf([&] {
    std::vector<Connection> filled;
    {
      // Copies the sinks under the lock, so the enumerator doesn't see later changes. Empty slots
      // are left out, so cookies may have gaps, such as 1 and 3.
      const std::lock_guard lock(mutex_);
      for (std::size_t slot = 0; slot < sinks_.size(); ++slot)
        if (sinks_[slot]) filled.push_back({sinks_[slot], static_cast<std::uint32_t>(slot) + 1});
    }
    *connections = make<ListEnumerator<IEnumConnections, Connection, Connections>>(std::move(filled)).detach();
  });
}

// Returns a reference of its own, which keeps the sink alive if Unadvise runs meanwhile. It is
// null for an empty slot; the slot must exist.
ComPtr<IUnknown> ConnectionPoint::sink(std::size_t slot) const {
  const std::lock_guard lock(mutex_);
  return sinks_[slot];
}

HRESULT enumerate(IConnectionPoint* point, IEnumConnectionPoints** points) {
  if (!points) return E_POINTER;
  *points = nullptr;
  return resultOf([&] {
    std::vector<ComPtr<IConnectionPoint>> list{ComPtr(point)};
    *points = make<ListEnumerator<IEnumConnectionPoints, ComPtr<IConnectionPoint>, Points>>(std::move(list)).detach();
  });
}

}  // namespace tv
