#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace test {

/// Drops root privileges for the lifetime of the object, so that file permissions apply even if
/// root runs the tests. The unprivileged user gets access to `folder`.
class Unprivileged {
public:
    explicit Unprivileged(const std::string& folder) : m_Before(geteuid())
    {
        if (m_Before != 0)
            return;
        constexpr uid_t nobody = 65534;
        for (size_t end = folder.find('/', 1); end != folder.npos; end = folder.find('/', end + 1))
            AllowTraversal(folder.substr(0, end));
        static_cast<void>(chown(folder.c_str(), nobody, -1) == 0);
        static_cast<void>(seteuid(nobody) == 0);
    }
    ~Unprivileged() { static_cast<void>(seteuid(m_Before) == 0); }
    Unprivileged(const Unprivileged&) = delete;
    Unprivileged& operator=(const Unprivileged&) = delete;

private:
    static void AllowTraversal(const std::string& folder)
    {
        constexpr mode_t all = S_IXUSR | S_IXGRP | S_IXOTH;
        struct stat info;
        if (stat(folder.c_str(), &info) == 0 && (info.st_mode & all) != all)
            chmod(folder.c_str(), info.st_mode | all);
    }

    uid_t m_Before;
};

}
