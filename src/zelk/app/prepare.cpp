#include "app/prepare.h"

#include <csignal>
#include <system_error>

#include <zelk/application.h>
#include <zelk/console.h>

#include "app/faults.h"
#include "app/interrupts.h"
#include "system/startlimits.h"

namespace zelk {

void PrepareProcess()
{
    try {
        InstallInterruptHandler(); // before there are other threads
        InstallFaultHandler();
    } catch (const std::system_error&) { // a thread could not be created
        stdErr.PutLine("Could not set interrupt handler");
        EndProgram(1);
    }
    signal(SIGPIPE, SIG_IGN);

    rlimit files = OpenFilesAtStart();
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

}
