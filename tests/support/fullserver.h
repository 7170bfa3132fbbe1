#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <string>

namespace test {

/// While it exists, the data of some files is lost, as on a full file server. Like Linux, it reports
/// each loss only to the first fsync.
class FullServer {
public:
    explicit FullServer(std::map<std::string, int> errors) : m_Errors(std::move(errors))
    {
        s_Current = this;
    }
    ~FullServer() { s_Current = nullptr; }
    FullServer(const FullServer&) = delete;
    FullServer& operator=(const FullServer&) = delete;

    /// The losses that nobody has asked for.
    const std::map<std::string, int>& Errors() const { return m_Errors; }

    std::function<void()> onFirstQuestion = [] {};

    /// Returns 0 if nothing was lost.
    static int Ask(int descriptor)
    {
        if (!s_Current)
            return 0;
        const auto file =
            std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
        const auto loss = s_Current->m_Errors.extract(file);
        if (loss.empty())
            return 0;
        std::exchange(s_Current->onFirstQuestion, [] {})();
        return loss.mapped();
    }

private:
    static inline FullServer* s_Current = nullptr;

    std::map<std::string, int> m_Errors;
};

}

/// Replaces the function of the C library.
extern "C" [[gnu::used]] inline int fsync(int descriptor)
{
    const int error = test::FullServer::Ask(descriptor);
    if (error == 0)
        return syscall(SYS_fsync, descriptor);
    errno = error;
    return -1;
}
