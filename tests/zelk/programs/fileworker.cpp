// Writes or locks a file until it is killed or its input is closed.

#include <zelk/application.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/singleinstancer.h>

#include <filesystem>

using namespace zelk;

namespace {

/// Replaces a file in a loop. Each version repeats a single letter, so a torn write is detectable.
[[noreturn]] void Write(const Path& file)
{
    for (char letter = 'a';; letter = letter == 'z' ? 'a' : letter + 1) {
        const String text(letter, 1'000'000);
        ReplaceFile(file, [&](OutFile& out) { out.Put(text); });
        stdOut.PutLine("written");
    }
}

void Lock(const Path& file)
{
    SingleInstancer lock;
    stdOut.PutLine(lock.Create(file) ? "owned" : "refused");
    stdIn.Line();
}

/// Fails unless all standard streams are /dev/null.
void CheckStreams(const Path&)
{
    for (const char* stream : {"/proc/self/fd/0", "/proc/self/fd/1", "/proc/self/fd/2"}) {
        if (std::filesystem::read_symlink(stream) != "/dev/null")
            Executable::Fail(1);
    }
}

class FileWorker final : public Application {
    bool Execute() override
    {
        const String task = GetCommandLine().GetArgument(nullptr, 0);
        const Path file = GetCommandLine().GetArgument(nullptr, 1);
        if (task == "write")
            Write(file);
        else if (task == "lock")
            Lock(file);
        else if (task == "streams")
            CheckStreams(file);
        return false;
    }
};

FileWorker s_Application;
Executable s_Executable(&s_Application);

}
