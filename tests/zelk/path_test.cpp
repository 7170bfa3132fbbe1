#include "support/print.h"
#include "support/sandbox.h"

#include <gtest/gtest.h>
#include <zelk/file.h>
#include <zelk/path.h>

#include <filesystem>
#include <fstream>

using namespace zelk;

namespace {

TEST(Path, JoinsWithOneSeparator)
{
    struct Case {
        Path path;
        const char* part;
        const char* joined;
    };
    for (const Case& c : {
             Case{"C:", "x", "C:/x"},
             {"a\\", "\\b", "a\\b"},
             {"a", "//b/", "a/b/"},
             {"/", "a", "/a"},
             {"", "/x", "/x"},
             {"a", "", "a"},
             {"\"a b\"", "c", "\"a b/c\""},
             {"\"ab\"", "\"c\"", "ab/c"},
             {"ab", "\"c d\"", "ab/c d"},
         })
        EXPECT_EQ(c.path / c.part, c.joined);

    Path twice = "a";
    EXPECT_EQ(twice /= twice, "a/a");
}

TEST(Path, QuotesPathsForCommandLines)
{
    EXPECT_EQ(Path("/a b").Enquote(), "\"/a b\"");
    EXPECT_EQ(Path("$HOME").Enquote(), "\"$HOME\"");
    EXPECT_EQ(Path("/ab").Enquote(), "/ab");
    EXPECT_EQ(Path().Enquote(), "");
    EXPECT_EQ(Path("\"/a b\"").Enquote(), "\"/a b\"");
    for (const char* empty : {"\"\"", "\""}) {
        EXPECT_TRUE(Path(empty).IsQuoted());
        EXPECT_EQ(Path(empty).Dequote(), "");
    }
}

TEST(Path, FindsTheRoot)
{
    struct Case {
        Path path;
        Path::RootType type;
        const char* root;
        const char* withSlash;
        const char* rest;
    };
    for (const Case& c : {
             Case{"", Path::NoRoot, "", "", ""},
             {"a/b", Path::NoRoot, "", "", "a/b"},
             {"\\a", Path::NoRoot, "", "", "\\a"},
             {"C:", Path::NoRoot, "", "", "C:"},
             {"C:\\a", Path::DriveRoot, "C:", "C:\\", "a"},
             {"\\\\srv", Path::UNCRoot, "\\\\srv", "\\\\srv", ""},
             {"\\\\srv\\share\\dir", Path::UNCRoot, "\\\\srv\\share", "\\\\srv\\share\\", "dir"},
             {"/", Path::UnixRoot, "/", "/", ""},
             {"/a/b", Path::UnixRoot, "/", "/", "a/b"},
             {"~/a", Path::UnixRoot, "~", "~/", "a"},
             {"~user", Path::UnixRoot, "~user", "", "~user"},
             {"\"/a b\"", Path::UnixRoot, "/", "/", "\"a b\""},
         }) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(c.path.IsAbsolute(), c.type);
        EXPECT_EQ(c.path.Root(), c.root);
        EXPECT_EQ(c.path.Root(true), c.withSlash);
        EXPECT_EQ(c.path.CutRoot(), c.rest);
    }
}

TEST(Path, SplitsBranchAndLeaf)
{
    struct Case {
        Path path;
        const char* branch;
        const char* branchOnly; // with its separator, without the root
        const char* leaf;
    };
    for (const Case& c : {
             Case{"C:\\a\\b\\c", "C:\\a\\b", "a\\b\\", "c"},
             {"C:/a", "C:", "", "a"},
             {"/a/b", "/a", "a/", "b"},
             {"a/b/", "a", "a/", "b/"},
             {"file.txt", "", "", "file.txt"},
             {"/", "", "", ""},
             {"\"C:\\My Files\\a.txt\"", "\"C:\\My Files\"", "\"My Files\\\"", "a.txt"},
         }) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(c.path.Branch(), c.branch);
        EXPECT_EQ(c.path.Branch(false, true), c.branchOnly);
        EXPECT_EQ(c.path.Leaf(), c.leaf);
    }
    EXPECT_EQ(Path("/").Branch(true, true), "/");
}

TEST(Path, FindsTheExtension)
{
    struct Case {
        Path path;
        const char* extension;
        const char* leaf;
        const char* without;
    };
    for (const Case& c : {
             Case{"/a/b.tar.gz", ".gz", "b.tar", "/a/b.tar"},
             {".profile", "", ".profile", ".profile"},
             {"dir.x\\file", "", "file", "dir.x\\file"},
             {"\"a b/c.d\"", ".d", "c", "\"a b/c\""},
         }) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(c.path.Extension(true), c.extension);
        EXPECT_EQ(c.path.Leaf(false), c.leaf);
        EXPECT_EQ(c.path.CutExtension(), c.without);
    }
    EXPECT_EQ(Path("a.tar.gz").Extension(), "gz");
    EXPECT_EQ(Path("a/b.txt").SwapExtension(".job"), "a/b.job");
    EXPECT_EQ(Path("\"a b/c.d\"").SwapExtension(".job"), "\"a b/c.job\"");
}

TEST(Path, ListsItsComponents)
{
    struct Case {
        Path path;
        bool withRoot, withLeaf;
        vector<Path> nodes;
    };
    for (const Case& c : {
             Case{"C:\\a\\b\\c.txt", true, true, {"C:", "a", "b", "c.txt"}},
             {"C:\\a\\b\\c.txt", false, false, {"a", "b"}},
             {"C:\\a.txt", true, false, {"C:"}},
             {"a\\\\b", true, true, {"a", "", "b"}},
             {"a/b/", true, true, {"a", "b"}},
             {"/5\" disk/a", true, true, {"/", "5\" disk", "a"}},
         }) {
        vector<Path> nodes;
        EXPECT_EQ(c.path.Nodes(nodes, c.withRoot, c.withLeaf), int(c.nodes.size()));
        EXPECT_EQ(nodes, c.nodes);
    }
}

TEST(Path, MakeAbsoluteNormalizes)
{
    const Path here = std::filesystem::current_path().string();
    const Path home = getenv("HOME");
    struct Case {
        Path path;
        Path absolute;
    };
    for (const Case& c : {
             Case{"/a/./b//../c/", "/a/c/"},
             {"/../x", "/x"},
             {"/..", "/"},
             {"C:\\..\\x", "C:/x"},
             {"\\\\srv\\share\\a\\..\\b", "\\\\srv\\share/b"},
             {"a", here / "a"},
             {"\"../a b\"", here.Branch() / "a b"},
             {"", here},
             {"~", home},
             {"~/a", home / "a"},
             {"~a", here / "~a"},
         })
        EXPECT_EQ(c.path.MakeAbsolute(), c.absolute);
}

TEST(Path, ConvertsForSystemCalls)
{
    EXPECT_EQ(Path("\"/a b\\c\"").SystemName(), "/a b/c");
    EXPECT_EQ(Path("~/a").SystemName(), String(getenv("HOME")) + "/a");
    EXPECT_EQ(Path("~a").SystemName(), "~a");
    for (const Path& elsewhere :
         {Path("Z:\\a"), Path("\\\\srv\\share\\a"), Path(String("/a\0b", 4))})
        EXPECT_EQ(elsewhere.SystemName(), "");
}

TEST(Path, DetectsNonPortableNames)
{
    EXPECT_TRUE(Path("C:\\a").IsSafe());
    EXPECT_FALSE(Path("a\\b").IsSafe());
    EXPECT_TRUE(Path("a\\b").IsSafe(true));
    EXPECT_FALSE(Path("C:\\a?b").IsSafe(true));
    EXPECT_TRUE(Path("a\\b").IsLocalSafe());
    EXPECT_FALSE(Path("a/b").IsLocalSafe());
    EXPECT_FALSE(Path("C:\\x").IsLocalSafe());
    EXPECT_TRUE(Path("C:\\x").IsLocalSafe(true));

    EXPECT_EQ(Path("a/b:c").MakeSafe(false, "_"), "a_b_c");
    EXPECT_EQ(Path("a:b").MakeSafe(false, nullptr), "ab");
    EXPECT_EQ(Path("C:\\x:y\\z").MakeSafe(true, "_"), "C:/x_y\\z");
    EXPECT_EQ(Path("/a|b").MakeSafe(true, "_"), "/a_b");
}

TEST(Path, CreatesDirectories)
{
    const Path base = test::Folder();
    Path deeper = base / "new" / "deeper";
    EXPECT_EQ(deeper.MakeDir(), 2);
    EXPECT_EQ(deeper, base / "new" / "deeper/");
    EXPECT_EQ(deeper.MakeDir(), 0);

    const Path backslashes = "\\" + (base / "back/slashes").Mid(1);
    EXPECT_EQ(std::as_const(backslashes).MakeDir(), 2);
    EXPECT_TRUE(File::Exists(backslashes));

    EXPECT_EQ((base / "private/x").MakeDir(0700), 2);
    EXPECT_EQ(std::filesystem::status((base / "private/x").c_str()).permissions(),
              std::filesystem::perms::owner_all);

    std::ofstream((base / "file").c_str()) << "x";
    try {
        (base / "file/x/y").MakeDir();
        ADD_FAILURE();
    } catch (const FileException& e) {
        EXPECT_EQ(e.Filename(), base / "file/x");
        EXPECT_EQ(e.OSError(), ENOTDIR);
        EXPECT_EQ(e.Message(), "Failed to generate: " + e.Filename());
    }

    std::filesystem::current_path(test::Folder());
    EXPECT_THROW(Path("Z:/nowhere").MakeDir(), FileException);
    EXPECT_FALSE(std::filesystem::exists("Z:"))
        << "A drive must not be created as a relative directory";
}

}
