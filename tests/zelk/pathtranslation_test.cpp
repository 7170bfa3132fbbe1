#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>
#include <zelk/path.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <utility>

using namespace zelk;

namespace {

/// Only for this thread, because others may rename their files at the same time.
thread_local const std::function<void()>* s_BeforeNextRename = nullptr;

}

/// Replaces the function of the C library.
extern "C" int rename(const char* from, const char* to) noexcept
{
    if (const auto* const action = std::exchange(s_BeforeNextRename, nullptr))
        (*action)();
    return syscall(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to);
}

namespace {

enum { k_Windows, k_Linux, k_Mac };

using Translation = Path::Translation;

class PathTranslation : public testing::Test {
protected:
    void TearDown() override { Path::RemoveAllTranslations(); }
};

TEST_F(PathTranslation, ReplacesForeignRoots)
{
    Path::SetAllTranslations({
        {{k_Windows, "Q:\\"}, {k_Mac, "/Volumes/q"}}, // has no local root
        {{k_Windows, "Z:\\proj\\"}, {k_Linux, "/mnt/proj/"}, {k_Mac, "/Volumes/proj"}},
        {{k_Windows, "\\\\srv\\share"}, {k_Linux, "/mnt/share"}},
        {{k_Linux, "/mnt/other"}, {k_Mac, "/Volumes/proj/other"}},
        {{k_Linux, "/mnt/mac"}, {k_Mac, "/"}},
        {{k_Linux, "/mnt/drive"}, {k_Windows, "Y:"}},
    });

    struct Case {
        Path path;
        const char* local;
    };
    for (const Case& c : {
             Case{"Z:\\proj\\shots\\a.ma", "/mnt/proj/shots/a.ma"},
             {"z:/PROJ/Shots", "/mnt/proj/Shots"},
             {"Z:\\proj", "/mnt/proj"},
             {"Z:\\proj\\", "/mnt/proj"},
             {"Z:\\projects\\a", "Z:\\projects\\a"},
             {"\\\\SRV\\share\\a", "/mnt/share/a"},
             {"Y:\\a", "/mnt/drive/a"},
             {"Q:\\a", "Q:\\a"},
             {"/Volumes/proj/other/a", "/mnt/proj/other/a"}, // the table's order decides
             {"/volumes/proj/a", "/mnt/mac/volumes/proj/a"},
             {"\\\\other\\share\\a", "\\\\other\\share\\a"}, // not below "/"
             {"relative/a", "relative/a"},
             {"\"Z:\\proj\\my shot.ma\"", "\"/mnt/proj/my shot.ma\""},
             {"\"Z:\\proj\\shot.ma\"", "/mnt/proj/shot.ma"},
             {"", ""},
         })
        EXPECT_EQ(c.path.TranslateToLocal(), c.local);

    EXPECT_EQ(Path::_GetLocalRoot(1), "/mnt/proj");
    EXPECT_EQ(Path::_GetLocalRoot(0), "");
    EXPECT_EQ(Path::_GetLocalRoot(-1), "");
    EXPECT_EQ(Path::_GetLocalRoot(6), "");
    EXPECT_EQ(Path::_FindTranslation("\\\\srv\\share\\a"), 2);
    EXPECT_EQ(Path::_FindTranslation("X:\\a"), -1);
}

const Path k_File = "Translations.ini";

TEST_F(PathTranslation, RoundTripsThroughAnOptionsFile)
{
    {
        OptionsFile file(k_File);
        for (int i = 0; i < 12; i++)
            Path::AddTranslation(
                {{k_Windows, SFormat("Z:\\%d", i)}, {k_Linux, SFormat("/mnt/%d", i)}});
        Path::SaveTranslations(file);
    }
    vector<Translation> saved = Path::GetAllTranslations();
    Path::RemoveAllTranslations();
    {
        OptionsFile file(k_File);
        Path::LoadTranslations(file);
        EXPECT_EQ(Path::GetAllTranslations(), saved);

        saved = {{{k_Linux, "/mnt/only"}}};
        Path::SetAllTranslations(saved);
        Path::SaveTranslations(file);
    }
    Path::RemoveAllTranslations();
    {
        OptionsFile file(k_File);
        Path::LoadTranslations(file);
        EXPECT_EQ(Path::GetAllTranslations(), saved);

        Path::RemoveAllTranslations();
        Path::SaveTranslations(file);
    }
    OptionsFile file(k_File);
    Path::LoadTranslations(file);
    EXPECT_EQ(Path::GetAllTranslations(), vector<Translation>());
}

TEST_F(PathTranslation, DeletedRootsOfALowerLayerStayDeleted)
{
    const Path name = "layered.ini";
    std::ofstream((File::GetMachineDir() / name).c_str())
        << "[0]\n0=Y:\n1=/mnt/y\n2=/Volumes/y\n[1]\n0=Z:\n1=/mnt/z\n";
    OptionsFile file(name);
    Path::LoadTranslations(file);
    ASSERT_EQ(Path::GetAllTranslations().size(), 2u);

    const vector<Translation> kept = {{{k_Windows, "Y:"}, {k_Linux, "/mnt/y"}}};
    Path::SetAllTranslations(kept);
    Path::SaveTranslations(file);

    Path::RemoveAllTranslations();
    OptionsFile reloaded(name);
    Path::LoadTranslations(reloaded);
    EXPECT_EQ(Path::GetAllTranslations(), kept);
}

class Contents : public PathTranslation {
protected:
    void SetUp() override
    {
        std::filesystem::remove_all(m_Target.Branch().c_str());
        Path::SetAllTranslations(
            {{{k_Windows, "Z:\\proj"}, {k_Linux, "/mnt/proj"}, {k_Mac, "/Volumes/proj"}},
             {{k_Windows, "Y:"}, {k_Linux, "/Volumes"}},
             {{k_Windows, "\\\\server\\show"}, {k_Linux, "/mnt/show"}},
             {{k_Linux, "/mnt/mac"}, {k_Mac, "/"}}});
    }

    static void Write(const Path& path, const std::string& text)
    {
        std::ofstream(path.c_str(), std::ios::binary) << text;
    }

    static std::string Read(const Path& path)
    {
        std::ifstream file(path.c_str(), std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }

    const Path m_Source = test::Folder() + "/scene.ma";
    const Path m_Target = test::Folder() + "/translated/scene.ma";
};

TEST_F(Contents, AreTranslatedLineByLine)
{
    struct Case {
        const char* line;
        const char* translated;
    };
    const Case cases[] = {
        {"file -r \"Z:/proj/a.ma\" \"/Volumes/proj/b.ma\";",
         "file -r \"/mnt/proj/a.ma\" \"/mnt/proj/b.ma\";"},
        {"Z:/projects Z:/proj-old /Volumes/proj2", "Z:/projects Z:/proj-old /Volumes/proj2"},
        {"file:///Volumes/proj", "file:///mnt/proj"},
        {"XY: 1, Y: 2, Y:/a", "XY: 1, Y: 2, /Volumes/a"}, // and nothing is translated twice
        {"{x:'1',y:'2'}", "{x:'1',y:'2'}"},
        {"//server/show/a //SERVER/Show/a //SERVER/Shows/a",
         "/mnt/show/a /mnt/show/a //SERVER/Shows/a"},
        {"-IZ:/proj/x", "-I/mnt/proj/x"},
        {"a\\nZ:/proj/y", "a\\n/mnt/proj/y"},
        {"(Z:/proj) [Z:/proj,Z:/proj]", "(/mnt/proj) [/mnt/proj,/mnt/proj]"},
        {"Z:/proj.bak Z:/proj_2 Z:/proj 2", "Z:/proj.bak Z:/proj_2 Z:/proj 2"},
        {"", ""},
        {"a / b", "a / b"},
    };
    std::string source, expected;
    for (const Case& c : cases) {
        source += std::string(c.line) + "\n";
        expected += std::string(c.translated) + "\r\n";
    }
    Write(m_Source, source + "the end");

    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Target);
    EXPECT_EQ(Read(m_Target), expected + "the end\r\n");
}

TEST_F(Contents, KeepTheLineEndsOfBinaryFiles)
{
    const std::string numbers("\n\0\r\x01\r\n\n", 7);
    Write(m_Source, "\"Z:/proj/a.tif\"" + numbers + "/Volumes/proj/b.tif");

    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Target);
    EXPECT_EQ(Read(m_Target), "\"/mnt/proj/a.tif\"" + numbers + "/mnt/proj/b.tif");
}

TEST_F(Contents, AndPathsThatAreLocalStayAsTheyAre)
{
    Path::SetAllTranslations({{{k_Windows, "P:\\"}, {k_Linux, "/mnt/p"}, {k_Mac, "/p"}},
                              {{k_Linux, "/mnt/nas"}, {k_Mac, "/mnt"}},
                              {{k_Linux, "/mnt/cache"}, {k_Mac, "/Volumes/cache"}},
                              {{k_Linux, "/data"}, {k_Mac, "/data/vol"}}});
    struct Case {
        Path path;
        Path local;
    };
    for (const Case& c : {
             Case{"/mnt/p/show", "/mnt/p/show"},
             {"/p/show", "/mnt/p/show"},
             {"P:/shot/p/a", "/mnt/p/shot/p/a"},
             {"/mnt/nas", "/mnt/nas"},
             {"/mnt/nas/a\\b", "/mnt/nas/a\\b"},
             {"/mnt/show", "/mnt/nas/show"},
             {"/mnt/cache/p/a", "/mnt/cache/p/a"},
             {"/data/a", "/data/a"},
             {"/data/vol/a", "/data/a"},
         }) {
        EXPECT_EQ(c.path.TranslateToLocal(), c.local);
        EXPECT_EQ(c.local.TranslateToLocal(), c.local);

        std::filesystem::remove(m_Target.c_str());
        Write(m_Source, c.path);
        Path::TranslateContents(m_Source, m_Target);
        EXPECT_EQ(Read(m_Target), c.local + "\r\n");
    }
}

TEST_F(Contents, AreTranslatedAgainOnceTheSourceWasSavedAgain)
{
    // The clock of the file server is behind.
    auto saved = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1);
    for (const char* name : {"a", "b"}) {
        Write(m_Source, std::string("Y:/") + name);
        std::filesystem::last_write_time(m_Source.c_str(), saved += std::chrono::seconds(1));
        Path::TranslateContents(m_Source, m_Target);
        EXPECT_EQ(Read(m_Target), std::string("/Volumes/") + name + "\r\n");
    }
}

TEST_F(Contents, AreTranslatedAgainIfTheSourceWasSavedMeanwhile)
{
    Write(m_Source, "Y:/a");
    const std::function<void()> saveAgain = [&] {
        const auto saved = std::filesystem::last_write_time(m_Source.c_str());
        Write(m_Source, "Y:/b");
        std::filesystem::last_write_time(m_Source.c_str(), saved + std::chrono::seconds(1));
    };
    s_BeforeNextRename = &saveAgain;
    for (const char* expected : {"/Volumes/a\r\n", "/Volumes/b\r\n"}) {
        Path::TranslateContents(m_Source, m_Target);
        EXPECT_EQ(Read(m_Target), expected);
    }
}

TEST_F(Contents, AreNotRewrittenUnnecessarily)
{
    EXPECT_EQ(Path::TranslateContents(m_Source + ".none", m_Target), m_Source + ".none");
    EXPECT_EQ(Path::TranslateContents("/dev/null", m_Target), "/dev/null");

    Write(m_Source, "Y:/a");
    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Target);
    Write(m_Target, "younger");
    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Target);
    EXPECT_EQ(Read(m_Target), "younger");

    Path::SetAllTranslations({{{k_Linux, "/mnt/only"}}});
    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Source);
    Path::RemoveAllTranslations();
    EXPECT_EQ(Path::TranslateContents(m_Source, m_Target), m_Source);
}

}
