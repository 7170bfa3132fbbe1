#include <plonix/serverusage.h>

namespace plonix {

const char* const k_ClientSwitchesUsage =
    R"(-Master <address[:port]> ...  The addresses of the masters, instead of a search
-MasterPort <port>            The port of the masters (6870)
-ClientInterface <address>    The own address that the master connects to
-ClientPort <port>            The own port that the master connects to
-KeepAlive <seconds>          Sign of life (15; at least 5)
-LostClient <seconds>         When a silent program counts as lost (60; at least 20)
-AllowMultiple                Allow several instances on one machine

-LogFolder <directory>        Where to write the log
-LogSubFolder <name>          A subdirectory of it
-LogWithPID                   One subdirectory for each process
-LogFileLevel <0-6>           How much to log (5)
-LogDisplayLevel <0-6>        How much to print to standard error
-LogMessages                  Log every message

-h, --help                    Print this text
--version                     Print the version
)";

const char* const k_ServiceSwitchesUsage =
    R"(
-InstallService [-Name <title>] [-User <user>] [<switches>]
                              Install a systemd service with these switches
-RemoveService                Remove it
-StartService, -StopService [-Wait <seconds>]
                              Start and stop it
)";

}
