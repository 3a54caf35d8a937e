/*
 * Records a connection's events as short texts, the completed ones with their status number. Each
 * method goes through add(), which notes the event before it runs onEvent, so a callback finds its
 * own event already listed.
 */
#pragma once

#include <tvplatform/object.h>
#include <tvqe/connection.h>

#include <functional>
#include <string>
#include <vector>

namespace tv {

using Events = std::vector<std::string>;

// Notes what a connection tells.
class Sink final : public ComObject<_IQEConnectionEvents> {
 public:
  HRESULT WillConnect(IQEConnection* connection, VARIANT_BOOL* useDefault) override {
    *useDefault = VARIANT_FALSE;  // changes nothing
    return add("WillConnect", connection);
  }
  HRESULT ConnectComplete(IQEConnection* connection, QEEventStatusEnum status) override {
    return add("ConnectComplete " + std::to_string(status), connection);
  }
  HRESULT WillDisconnect(IQEConnection* connection) override { return add("WillDisconnect", connection); }
  HRESULT Disconnected(IQEConnection* connection, QEEventStatusEnum status) override {
    return add("Disconnected " + std::to_string(status), connection);
  }

  Events events;
  std::function<void(IQEConnection*)> onEvent;

 private:
  HRESULT add(std::string event, IQEConnection* connection) {
    events.push_back(std::move(event));
    // Holds the connection while the callback runs, since that may drop the last other reference.
    const ComPtr<IQEConnection> borrowed(connection);
    if (onEvent) onEvent(connection);
    // Each event is answered with a failure, and the tests expect the connection to carry on
    // regardless.
    return E_FAIL;
  }
};

}  // namespace tv
