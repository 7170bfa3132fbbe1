#include "store/datafolder.h"

#include <zelk/file.h>
#include <zelk/log.h>

namespace plonix {

using namespace zelk;

Path DefaultDataFolder()
{
    const Path classic = File::GetMachineDir() / ".data";
    const Path current = File::GetMachineDir() / "Data";
    if (!File::Exists(classic))
        return current;

    try {
        File::Move(classic, current);
    } catch (const Exception&) {
        LogWarning("Unable to update to the new default data folder, using classic folder");
        return classic;
    }
    LogSystem("Migrated old default data folder to the new default name");
    return current;
}

}
