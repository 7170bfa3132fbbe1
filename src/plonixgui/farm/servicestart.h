#pragma once

#include <zelk/string.h>

namespace zelk {
class IniFile;
}

namespace plonix {
using namespace zelk;

// While the engine or the master runs as a service, the client must not start it too. These change
// the client's start-up option of `program` ("Engine" or "Master") in an options file, and restore
// it. Without an old value, the client starts the program again; a machine's file then leaves that to
// the users' own files.

void LeaveStartToService(IniFile& options, const String& program);
void TakeStartFromService(IniFile& options, const String& program, bool machineFile);

}
