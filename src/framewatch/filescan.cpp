#include "filescan.h"

#include <thread>

#include <zelk/file.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {

/// What the threads use. It outlives the scan while a file server does not answer.
struct FileScan::Shared {
    struct Progress {
        vector<Result> results;
        size_t done = 0;
    };

    const vector<size_t> files;
    const std::function<Path(size_t)> pathOf;
    const std::function<void()> finished;
    const LookUp lookUp;

    std::atomic<size_t> next{};
    std::atomic<bool> canceled{};
    Guarded<Progress> progress{};
    Guarded<map<Path, std::once_flag>> directories{};

    /// Refreshes each directory once, and returns when that is done.
    void RefreshDirectory(const Path& directory)
    {
        std::once_flag& once = directories.Lock()->try_emplace(directory).first->second;
        std::call_once(once, File::RefreshDirectory, directory);
    }

    void Run()
    {
        for (size_t i; !canceled && (i = next++) < files.size();) {
            const Path path = pathOf(files[i]);
            if (WouldLog(LogLevel::Debug))
                LogDebug("Checking: " + path);
            RefreshDirectory(path.Branch());
            const Found found = lookUp(path);
            const bool isLast = progress.With([&](Progress& held) {
                held.results.push_back({files[i], found});
                return ++held.done == files.size();
            });
            if (isLast && !canceled)
                finished();
        }
    }
};

FileScan::FileScan(vector<size_t> files, std::function<Path(size_t)> pathOf,
                   std::function<void()> finished, LookUp lookUp)
    : m_Shared(
          new Shared{std::move(files), std::move(pathOf), std::move(finished), std::move(lookUp)})
{
    if (m_Shared->files.empty())
        m_Shared->finished();
    // Not joined: a thread can wait for an unreachable server for as long as the program runs.
    for (size_t i = 0; i < std::min(k_Threads, m_Shared->files.size()); ++i)
        std::thread(&Shared::Run, m_Shared).detach();
}

FileScan::~FileScan()
{
    m_Shared->canceled = true;
}

vector<FileScan::Result> FileScan::TakeResults()
{
    vector<Result> results = m_Shared->progress.With(
        [](Shared::Progress& progress) { return std::exchange(progress.results, {}); });
    m_Taken += results.size();
    return results;
}

size_t FileScan::FileCount() const
{
    return m_Shared->files.size();
}

}
