#pragma once

#include <functional>
#include <memory>

#include <zelk/regularfile.h>

namespace plonix {

using namespace zelk;

/// Looks up files on several threads, because a file server answers many requests in the time that
/// it takes for one.
///
/// For the thread that creates it. Destroying it ends the scan without waiting for a server.
class FileScan {
public:
    using Found = std::optional<RegularFile>;
    using LookUp = std::function<Found(const Path&)>;

    struct Result {
        size_t file;
        Found found;
    };

    /// How many files are looked up at the same time.
    static constexpr size_t k_Threads = 64;

    /// Calls the functions on the scan's threads, `finished` once with the last result.
    FileScan(vector<size_t> files, std::function<Path(size_t)> pathOf,
             std::function<void()> finished, LookUp lookUp = RegularFile::Find);
    ~FileScan();
    FileScan(const FileScan&) = delete;
    FileScan& operator=(const FileScan&) = delete;

    /// Returns the results that have arrived since the last call.
    vector<Result> TakeResults();
    size_t FileCount() const;
    /// How many results have been taken.
    size_t TakenCount() const { return m_Taken; }
    bool IsFinished() const { return m_Taken == FileCount(); }

private:
    struct Shared;

    const std::shared_ptr<Shared> m_Shared;
    size_t m_Taken = 0;
};

}
