#include "filescan.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <latch>
#include <numeric>

#include "support/eventually.h"
#include "support/opencounter.h"
#include "support/sandbox.h"

namespace plonix {
namespace {

vector<size_t> Numbers(size_t count)
{
    vector<size_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}

Path NameOf(size_t file)
{
    return String().AppendUnsigned(file);
}

TEST(FileScan, LooksUpManyFilesAtATime)
{
    // Each request waits until all threads have sent one, as if the server answered them together.
    const auto together = std::make_shared<std::latch>(FileScan::k_Threads);
    std::atomic<int> finished = 0;
    FileScan scan(
        Numbers(5000), NameOf, [&] { ++finished; },
        [together](const Path& path) -> FileScan::Found {
            if (path.Uint64() < FileScan::k_Threads)
                together->arrive_and_wait();
            if (path.Int() == 7)
                return std::nullopt;
            return RegularFile{path.Uint64(), Time()};
        });
    ASSERT_TRUE(test::Eventually([&] { return finished == 1; }));

    set<size_t> files;
    for (const FileScan::Result& result : scan.TakeResults()) {
        files.insert(result.file);
        EXPECT_EQ(result.found.has_value(), result.file != 7);
        EXPECT_EQ(result.found.value_or(RegularFile{7, Time()}).size, result.file);
    }
    EXPECT_EQ(files.size(), 5000);
    EXPECT_TRUE(scan.IsFinished());
    EXPECT_TRUE(scan.TakeResults().empty());
}

TEST(FileScan, OpensEachDirectoryOnceBeforeItsFirstFile)
{
    const std::string directories[] = {test::Folder() + "/even", test::Folder() + "/odd"};
    for (const std::string& directory : directories)
        std::filesystem::create_directory(directory);
    test::OpenCounter counters[] = {test::OpenCounter(directories[0]),
                                    test::OpenCounter(directories[1])};
    std::atomic<bool> finished = false;
    const FileScan scan(
        Numbers(1000), [&](size_t file) { return Path(directories[file % 2]) / NameOf(file); },
        [&] { finished = true; },
        [&](const Path& path) -> FileScan::Found {
            EXPECT_EQ(counters[path.Leaf().Int() % 2].Count(), 1);
            return std::nullopt;
        });
    ASSERT_TRUE(test::Eventually([&] { return finished.load(); }));
}

TEST(FileScan, EndsWithoutWaitingForTheServer)
{
    const auto answer = std::make_shared<std::latch>(1);
    const auto lookUps = std::make_shared<std::atomic<size_t>>(0);
    {
        FileScan scan(
            Numbers(1000), NameOf, [] { ADD_FAILURE() << "The scan was canceled"; },
            [=](const Path&) -> FileScan::Found {
                ++*lookUps;
                answer->wait();
                return std::nullopt;
            });
        ASSERT_TRUE(test::Eventually([&] { return *lookUps == FileScan::k_Threads; }));
    }
    answer->count_down();
    ASSERT_TRUE(test::Eventually([&] { return lookUps.use_count() == 1; }));
    EXPECT_EQ(*lookUps, FileScan::k_Threads);
}

TEST(FileScan, FinishesWithoutFiles)
{
    int finished = 0;
    const FileScan scan({}, NameOf, [&] { ++finished; });
    EXPECT_EQ(finished, 1);
    EXPECT_TRUE(scan.IsFinished());
}

}
}
