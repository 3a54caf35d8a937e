#pragma once

#include <tvqe/connection.h>
#include <tvqe/report_engine.h>

#include <functional>

#include "core/cqe_properties.h"

// What a driver can do, as read-only properties of its connections.
namespace tv {

// Gives the driver's answer, or the default when it has none.
using AskDriver = std::function<std::uint32_t(std::uint32_t code, std::uint32_t defaultAnswer)>;

// Some capabilities are known only once the connection is open.
void addCapabilities(CQEProperties& properties, bool isOpen, const AskDriver& ask);
// One of them with a value that no driver gave.
void addCapability(CQEProperties& properties, std::uint32_t nameId, Variant value);
// All of them as a report last saw them.
void addSavedCapabilities(CQEProperties& properties, IQTVPropertyBag& saved);

}  // namespace tv
