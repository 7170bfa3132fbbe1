#include <unistd.h>

#include <cstdio>

#include <zelk/application.h>

#include "app/exitcode.h"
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

    _exit(exitCode == 0 ? 0 : FailureCode(exitCode));
}

}
