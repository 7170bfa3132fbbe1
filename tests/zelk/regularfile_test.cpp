#include <gmock/gmock.h>
#include <zelk/regularfile.h>

#include <filesystem>

#include "support/files.h"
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
