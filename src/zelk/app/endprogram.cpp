#include <unistd.h>

#include <cstdio>

#include <zelk/application.h>

#include "report/loggingthread.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/lsan_interface.h>
#endif

namespace zelk {

void EndProgram(int exitCode)
{
    _LoggingThread::Flush();
    fflush(stdout);

#if defined(__SANITIZE_ADDRESS__)
    __lsan_do_leak_check();
#endif

    // The system keeps eight bits: a failure must not read as success.
    constexpr int k_PlainFailure = 98;
    _exit(exitCode != 0 && exitCode % 256 == 0 ? k_PlainFailure : exitCode);
}

}
