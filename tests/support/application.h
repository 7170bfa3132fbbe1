#pragma once

#include <gtest/gtest.h>
#include <unistd.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include <fstream>
#include <iterator>

namespace test {

/// Returns the contents of a log's current file, by default the global log's.
inline std::string Logged(zelk::Log& log = *zelk::Log::s_GlobalLog)
{
    log.SetLogMemoryLimit(log.MemoryLimit()); // flushes the queued lines
    std::ifstream file(log.Filename().c_str());
    return std::string(std::istreambuf_iterator<char>(file), {});
}

/// Runs Application::Cleanup, which closes the logs permanently. It also closes the standard
/// streams, so they are restored for the test's output.
inline void EndApplication()
{
    const int streams[] = {dup(STDOUT_FILENO), dup(STDERR_FILENO)};
    zelk::Application::GetApplication()->Cleanup();
    dup2(streams[0], STDOUT_FILENO);
    dup2(streams[1], STDERR_FILENO);
}

/// Gives every test that includes this header an Application, the global log and the program's
/// directories. A test that needs more calls Application::Startup.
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
