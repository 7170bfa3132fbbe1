// Prints this machine's ID.

#include <zelk/application.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/platform.h>
#include <zelk/uid.h>

using namespace zelk;

namespace {

class MachineID final : public Application {
    bool Execute() override
    {
        stdOut.PutLine(Platform::GetUniqueSystemID().ToString());
        return false;
    }
};

MachineID s_MachineID;
Executable s_Executable(&s_MachineID);

}
