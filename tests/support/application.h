#pragma once

#include <gtest/gtest.h>
#include <unistd.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include <fstream>
#include <iterator>

namespace test {

/// What was logged to the global log, or to `log`, since it began its file.
inline std::string Logged(zelk::Log& log = *zelk::Log::s_GlobalLog)
{
    log.SetLogMemoryLimit(log.MemoryLimit()); // writes what still waits
    std::ifstream file(log.Filename().c_str());
    return std::string(std::istreambuf_iterator<char>(file), {});
}

/// Ends the program that Application::Startup has started. Its logs close for good. The standard
/// streams close, too, but the test still has something to say.
inline void EndApplication()
{
    const int streams[] = {dup(STDOUT_FILENO), dup(STDERR_FILENO)};
    zelk::Application::GetApplication()->Cleanup();
    dup2(streams[0], STDOUT_FILENO);
    dup2(streams[1], STDERR_FILENO);
}

/// Every test that includes this file runs inside a program: there are an application object, the
/// global log and the program's folders. Application::Startup adds the rest.
class Frame final : public testing::Environment {
    struct Application final : zelk::Application {
        bool Execute() override { return false; }
    };

    void SetUp() override
    {
        static Application& application = *new Application;
        zelk::String name;
        zelk::File::Startup(testing::internal::GetArgvs()[0], name);
        static_cast<void>(application);
    }
};

inline testing::Environment* const s_Frame = testing::AddGlobalTestEnvironment(new Frame);

}
