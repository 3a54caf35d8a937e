#pragma once

#include <tvplatform/values.h>

#include <string>

#include "session/cqe_connection.h"

namespace tv {

// Writes values into a command, where it names parameters: {?Region}. A reference takes the value that was given for
// its parameter, else the next of the values without a name, else the default value; without any it stays.
//
// Texts can't change what the command does: within quotes they are written as the source wants them there; elsewhere
// only a name, a number or complete literals are taken over. Each set of values is a single one or an array, of
// IQEParameterValue objects or plain values. Throws QEException.
std::u16string SubstituteCommandParameters(CQEConnection& connection, std::u16string_view command,
                                           const VARIANT& values, const VARIANT& defaults = Variant());

}  // namespace tv
