#pragma once

#include <tvqe/connection.h>

namespace tv {

class CQEConnection;

// Gives a connection the user and the passwords of another one that leads to the same source. Its own password stays
// only for the user that it was given for.
void copyCredentials(IQEConnection* from, CQEConnection& to);

}  // namespace tv
