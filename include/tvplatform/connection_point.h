#pragma once

#include <tvplatform/unknown.h>

struct IConnectionPointContainer;

struct CONNECTDATA {
  IUnknown* pUnk;  // the receiver releases it
  std::uint32_t dwCookie;
};

struct IEnumConnections : IUnknown {
  static constexpr GUID iid = tv::guid("B196B287-BAB4-101A-B69C-00AA00341D07");
  virtual HRESULT Next(std::uint32_t count, CONNECTDATA* connections, std::uint32_t* fetched) = 0;
  virtual HRESULT Skip(std::uint32_t count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumConnections** copy) = 0;
};

// Takes the sinks of one event interface. Cookies count from 1 and are used again once free.
struct IConnectionPoint : IUnknown {
  static constexpr GUID iid = tv::guid("B196B286-BAB4-101A-B69C-00AA00341D07");
  virtual HRESULT GetConnectionInterface(GUID* iid) = 0;
  virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) = 0;
  virtual HRESULT Advise(IUnknown* sink, std::uint32_t* cookie) = 0;
  virtual HRESULT Unadvise(std::uint32_t cookie) = 0;
  virtual HRESULT EnumConnections(IEnumConnections** connections) = 0;
};

struct IEnumConnectionPoints : IUnknown {
  static constexpr GUID iid = tv::guid("B196B285-BAB4-101A-B69C-00AA00341D07");
  virtual HRESULT Next(std::uint32_t count, IConnectionPoint** points, std::uint32_t* fetched) = 0;
  virtual HRESULT Skip(std::uint32_t count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumConnectionPoints** copy) = 0;
};

struct IConnectionPointContainer : IUnknown {
  static constexpr GUID iid = tv::guid("B196B284-BAB4-101A-B69C-00AA00341D07");
  virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) = 0;
  virtual HRESULT FindConnectionPoint(const GUID& iid, IConnectionPoint** point) = 0;
};
