#include <zelk/calltrace.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/log.h>

namespace zelk {
namespace {

void OnUnhandled(const Exception* e)
{
    if (e) {
        LogFatal("Executable threw an exception in Startup or Execute");
        Log::DumpAll("<h1>Executable threw an Exception in Startup or Execute</h1>"
                     + e->DisplayAsHtml() + "\r\n");
    } else {
        LogFatal("Executable threw an unknown exception in Startup or Execute");
        Log::DumpAll("<h1>Executable threw an unknown Exception in Startup or Execute</h1>\r\n");
    }
    Executable::Fail(e ? e->OSError() : 0);
}

int RunProgram(int argc, char** argv)
{
    _CallEntry here;

    Executable* executable = Executable::GetExecutable();
    if (!executable) {
        stdOut.PutLine("There's no executable object");
        return -1;
    }

    try {
        if (executable->Start(argc, argv))
            executable->Go();
    } catch (...) {
        Exception::Current(OnUnhandled);
    }

    try {
        executable->Stop();
    } catch (...) {
        constexpr int k_StopThrew = 2;
        return k_StopThrew;
    }
    return executable->ReturnCode();
}

}
}

int main(int argc, char** argv)
{
    zelk::EndProgram(zelk::RunProgram(argc, argv));
}
