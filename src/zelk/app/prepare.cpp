#include "app/prepare.h"

#include <csignal>

#include "app/faults.h"
#include "app/interrupts.h"
#include "system/startlimits.h"

namespace zelk {

void PrepareProcess()
{
    InstallInterruptHandler(); // before there are other threads
    InstallFaultHandler();
    signal(SIGPIPE, SIG_IGN);

    rlimit files = OpenFilesAtStart();
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

}
