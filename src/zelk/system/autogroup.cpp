#include "system/autogroup.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <system_error>
#include <thread>

#include <zelk/autohandle.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace zelk {
namespace {

struct AutogroupChange {
    _AutoHandle file; // refers to the same process even if its ID is reused
    String niceness;
};

/// Returns false if the change hit the rate limit. Any other failure is final.
bool TryAutogroupChange(const AutogroupChange& change)
{
    return write(change.file.Get(), change.niceness.c_str(), change.niceness.Length()) >= 0
        || errno != EAGAIN;
}

/// A retry thread runs for as long as this list is not empty.
Guarded<vector<AutogroupChange>>& RefusedChanges()
{
    static auto& changes = *new Guarded<vector<AutogroupChange>>;
    return changes;
}

void RetryRefusedChanges()
{
    for (;;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(25));
        const auto changes = RefusedChanges().Lock();
        std::erase_if(*changes, TryAutogroupChange);
        if (changes->empty())
            return;
    }
}

}

void SetAutogroupNiceness(int leader, int niceness)
{
    const String path = SFormat("/proc/%d/autogroup", leader);
    AutogroupChange change{_AutoHandle(open(path.c_str(), O_WRONLY | O_CLOEXEC)),
                           SFormat("%d", niceness)};
    if (!change.file || TryAutogroupChange(change))
        return;

    try {
        const auto changes = RefusedChanges().Lock();
        if (changes->empty())
            std::thread(RetryRefusedChanges).detach();
        changes->push_back(std::move(change));
    } catch (const std::system_error& e) {
        LogWarning(SFormat("Could not lower the priority of session %d: %s", leader, e.what()));
    }
}

}
