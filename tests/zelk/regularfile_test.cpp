#include <gmock/gmock.h>
#include <zelk/regularfile.h>

#include <filesystem>

#include "support/files.h"
#include "support/fullserver.h"
#include "support/rememberedfile.h"
#include "support/sandbox.h"

using namespace test;
using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

TEST(RegularFile, OnlyRegularFilesAreFoundAndDeleted)
{
    const fs::path folder = Folder() + "/regularfile";
    Fill(folder / "frame.exr", "12345");
    Fill(folder / "directory/inside.exr", "1");
    fs::create_symlink("frame.exr", folder / "link");
    const auto inFolder = [&](const char* name) { return Path((folder / name).string()); };

    const auto file = RegularFile::Find(inFolder("frame.exr"));
    ASSERT_TRUE(file);
    EXPECT_EQ(file->size, 5);
    EXPECT_LT((Time::CurrentTime() - file->modified).TotalSeconds(), 3600);
    EXPECT_EQ(RegularFile::Find(inFolder("link")), file);
    EXPECT_FALSE(RegularFile::Find(inFolder("directory")));
    EXPECT_FALSE(RegularFile::Find(inFolder("missing.exr")));

    EXPECT_FALSE(RegularFile::Delete(inFolder("directory")));
    EXPECT_TRUE(fs::exists(folder / "directory/inside.exr"));
    EXPECT_TRUE(RegularFile::Delete(inFolder("link")));
    EXPECT_TRUE(RegularFile::Delete(inFolder("frame.exr")));
    EXPECT_THAT(Entries(folder), ElementsAre("directory"));
}

TEST(RegularFile, IsNotEmptyAfterAnotherMachineHasWrittenIt)
{
    const std::string file = Folder() + "/frame.exr";
    for (const char* before : {"", "1"}) {
        Fill(file, before);
        const RememberedFile remembered(file);
        Fill(file, "12345");
        EXPECT_EQ(RegularFile::FindCurrent(file)->size, 5);
        EXPECT_EQ(RegularFile::Find(file)->size, *before ? 1 : 5)
            << "only an empty file is worth another request";
    }
}

TEST(RegularFile, ReportsDataThatAFullServerHasLost)
{
    const std::string file = Folder() + "/frame.exr";
    Fill(file, "12345");
    const std::pair<int, int> cases[] = {
        {ENOSPC, ENOSPC}, {EDQUOT, EDQUOT}, {EIO, EIO}, {EINVAL, 0}, {ENOTSUP, 0},
    };
    for (const auto& [error, reported] : cases) {
        const FullServer server({{file, error}});
        EXPECT_EQ(RegularFile::FindLostData(file), reported);
        EXPECT_EQ(RegularFile::FindLostData(file), 0);
    }
}

TEST(RegularFile, HasLostNothingUnlessItIsAFile)
{
    const std::string pipe = Folder() + "/pipe";
    fs::remove(pipe); // of an earlier repetition
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    for (const std::string& path : {pipe, Folder(), Folder() + "/missing.exr"}) {
        const FullServer server({{path, ENOSPC}});
        EXPECT_EQ(RegularFile::FindLostData(path), 0) << path;
    }
}
