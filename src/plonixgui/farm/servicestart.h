#pragma once

#include <zelk/string.h>

namespace zelk {
class IniFile;
}

namespace plonix {
using namespace zelk;

// While the engine or the master runs as a service, the client must not start it too. These change
// the client's start-up option of `program` ("Engine" or "Master") in an options file, and restore
// it. The user's own file keeps only what the user has chosen; the machine's file applies to all
// users who have chosen nothing.

void LeaveStartToService(IniFile& options, const String& program, bool machineFile);
void TakeStartFromService(IniFile& options, const String& program, bool machineFile);

}
