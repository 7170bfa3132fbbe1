#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// The form in which the master keeps the administrator password. It is announced to all clients, so
/// it only keeps honest users from changing things by accident.
unsigned int AdministrateHash(const String& password);

}
