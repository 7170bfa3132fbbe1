#include "installhandlers.h"

#include "handlers/handlers.h"
#include "mirror/mirrorhandlers.h"
#include "settings/settings.h"

namespace plonix {

void InstallHandlers(Farm& farm)
{
    InstallArchiveHandlers(farm);
    InstallConnectionHandlers(farm);
    InstallDefaultEngineHandlers(farm);
    InstallDispatchHandlers(farm);
    InstallEngineHandlers(farm);
    InstallInfoHandlers(farm);
    InstallJobHandlers(farm);
    InstallMachineHandlers(farm);
    InstallPoolHandlers(farm);
    InstallRequestHandlers(farm);
    InstallSettingHandlers(farm);
    InstallStopHandlers(farm);
    InstallWatchHandlers(farm);
    InstallWorkHandlers(farm);
    InstallEngineUpdateHandlers(farm);
    InstallJoinHandlers(farm);
    InstallJobUpdateHandlers(farm);
    InstallWorkUpdateHandlers(farm);
}

}
