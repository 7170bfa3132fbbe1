#include <gmock/gmock.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <zelk/followedfile.h>
#include <zelk/platform.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>

#include "support/application.h"
#include "support/files.h"
#include "support/opencounter.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "support/unprivileged.h"

using namespace test;
using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

std::function<void()> s_BeforeCopying;

template <class Call>
int ErrorOf(Call&& call)
{
    try {
        call();
    } catch (const FileException& e) {
        return e.Error();
    }
    return 0;
}

int WriteText(File& file, const std::string& text)
{
    return file.Write(reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<int>(text.size()));
}

std::string ReadText(File& file)
{
    unsigned char buffer[100];
    const int count = file.Read(buffer, sizeof buffer);
    return std::string(buffer, buffer + count);
}

/// Makes the system call fail in this process from now on.
void FailSystemCall(int call, unsigned error)
{
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<unsigned>(call), 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog program{std::size(rules), rules};
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

/// Gives each test an empty directory.
class FileTest : public Test {
protected:
    FileTest()
    {
        fs::remove_all(m_Folder);
        fs::create_directories(m_Folder);
    }

    void MoveAround();

    const fs::path m_Folder = test::Folder() + "/file";
    const fs::path m_File = m_Folder / "a.txt";
    const Path m_Path = m_File.string();
};

}

/// Replaces the function of the C library.
extern "C" ssize_t copy_file_range(int from, off64_t* fromOffset, int to, off64_t* toOffset,
                                   size_t length, unsigned flags)
{
    if (s_BeforeCopying)
        s_BeforeCopying();
    return syscall(SYS_copy_file_range, from, fromOffset, to, toOffset, length, flags);
}

TEST_F(FileTest, HonorsTheOpenMode)
{
    const std::optional<std::string> missing;
    const std::string old = "old text";
    constexpr int write = File::k_Write;

    const struct {
        std::optional<std::string> before;
        int mode;
        int error;
        std::string after; // after writing "new", if the mode allows it
    } cases[] = {
        {old, File::k_Read, 0, old},
        {old, 0, 0, old},
        {old, File::k_Truncate, 0, old}, // only writing truncates
        {old, write, 0, "new text"},
        {old, write | File::k_Create, 0, "new text"},
        {old, write | File::k_Append, 0, "old textnew"},
        {old, File::k_Rewrite, 0, "new"},
        {old, File::k_Rewrite | File::k_Exclusive, Err::AlreadyExists, old},
        {missing, File::k_Read, Err::NotFound, ""},
        {missing, write, Err::NotFound, ""},
        {missing, write | File::k_Create, 0, "new"},
        {missing, write | File::k_Exclusive, 0, "new"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(PrintToString(c.before) + " opened with mode " + std::to_string(c.mode));
        fs::remove(m_File);
        if (c.before)
            Fill(m_File, *c.before);

        File file(m_Path, c.mode);
        EXPECT_EQ(ErrorOf([&] { file.BeginUsing(); }), c.error);
        EXPECT_EQ(file.IsUsable(), c.error == 0);
        if (file.IsUsable() && file.OpenForWrite())
            WriteText(file, "new");
        EXPECT_EQ(Content(m_File), c.after);
    }
}

TEST_F(FileTest, AppendsAfterATruncation)
{
    const std::string path = Folder() + "/truncated";
    Fill(path, "old text");

    File file(Path(path), File::k_Write | File::k_Append);
    file.BeginUsing();
    file.Truncate(4);
    WriteText(file, "news");
    EXPECT_EQ(Content(path), "old news");

    file.CeaseUsing();
    EXPECT_EQ(ErrorOf([&] { file.Truncate(0); }), Err::WriteFailed);
}

TEST_F(FileTest, ThrowsOnInvalidUse)
{
    EXPECT_EQ(ErrorOf([] { File("", File::k_Read).BeginUsing(); }), Err::NotOpened);
    EXPECT_EQ(ErrorOf([&] { File(m_Folder.string(), File::k_Read).BeginUsing(); }), Err::NotOpened);
    EXPECT_EQ(ErrorOf([] { File("Z:/a.txt", File::k_Rewrite).BeginUsing(); }), Err::NotFound);

    Fill(m_File, "secret");
    fs::permissions(m_File, fs::perms::none);
    {
        test::Unprivileged user(m_Folder);
        EXPECT_EQ(ErrorOf([&] { File(m_Path).BeginUsing(); }), Err::NotOpened);
    }

    File reader("/dev/null");
    reader.BeginUsing();
    EXPECT_EQ(ErrorOf([&] { WriteText(reader, "x"); }), Err::WrongState);
    EXPECT_EQ(ErrorOf([] {
                  File full("/dev/full", File::k_Write);
                  full.BeginUsing();
                  WriteText(full, "x");
              }),
              Err::WriteFailed);
}

TEST_F(FileTest, NamesTheFileInItsExceptions)
{
    try {
        File(m_Path).BeginUsing();
        FAIL();
    } catch (const FileException& e) {
        EXPECT_EQ(e.Filename(), "a.txt");
        EXPECT_EQ(e.OSError(), ENOENT);
        EXPECT_THAT(e.DisplayAsString().c_str(), HasSubstr("\n\tFile: a.txt\n\tError 0x20000015"));
    }
}

TEST_F(FileTest, ReportsPositionAndSize)
{
    File file(m_Path, File::k_Read | File::k_Rewrite);
    file.BeginUsing();
    WriteText(file, "01234567890123456789");
    EXPECT_EQ(file.Size(), 20);
    EXPECT_EQ(file.Seek(0, Stream::FromEnd), 20);
    EXPECT_EQ(ReadText(file), "");
    EXPECT_EQ(file.Seek(-4, Stream::FromEnd), 16);
    EXPECT_EQ(file.Seek(1, Stream::FromCurrent), 17);
    EXPECT_EQ(ReadText(file), "789");
    EXPECT_EQ(ErrorOf([&] { file.Seek(-1, Stream::FromBegin); }), Err::CallFailed);

    EXPECT_EQ(File::Size(m_Path), 20);
    EXPECT_EQ(File::Size(m_Folder.string()), -1);
    EXPECT_EQ(File::Size("/nowhere"), -1);
    EXPECT_EQ(File::Size(""), -1);
}

TEST_F(FileTest, AFollowedFileContinuesInTheOneThatReplacesIt)
{
    Fill(m_File, "one");
    FollowedFile log(m_Path);
    log.BeginUsing();
    EXPECT_EQ(ReadText(log), "one");
    EXPECT_EQ(ReadText(log), "");

    std::ofstream(m_File, std::ios::app) << "last";
    fs::rename(m_File, m_Folder / "old.txt");
    EXPECT_EQ(ReadText(log), "last");
    EXPECT_EQ(ReadText(log), "") << "for a moment there is no file";
    Fill(m_File, "new file");
    EXPECT_EQ(ReadText(log), "new file");
    Fill(m_File, "shorter");
    EXPECT_EQ(ReadText(log), "shorter") << "it has been truncated";
}

TEST_F(FileTest, CopiesOfAnOpenFileAreClosed)
{
    Fill(m_File, "text");
    File file(m_Path);
    file.BeginUsing();
    {
        File copy(file);
        EXPECT_FALSE(copy.IsUsable());
        EXPECT_EQ(copy.Filename(), m_Path);
    }
    EXPECT_EQ(ReadText(file), "text");
}

TEST_F(FileTest, SearchesAlternativeDirectoriesForAMissingFile)
{
    const list<Path> before = File::GetAltPaths();
    const Path alternative = (m_Folder / "second/a.txt").string();
    Fill(alternative.c_str(), "from there");
    File::SetAltPaths({Path((m_Folder / "first").string()), Path((m_Folder / "second").string())});

    constexpr int writeToo = File::k_Read | File::k_Write | File::k_AltFolders;
    const struct {
        int mode;
        Path name;
    } cases[] = {
        {File::k_Read | File::k_AltFolders, alternative},
        {writeToo | File::k_Create | File::k_InPlace, alternative},
        {writeToo | File::k_Create, m_Path}, // a copy
        {writeToo | File::k_Create, m_Path}, // now it is there
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        File file(m_Path, c.mode);
        file.BeginUsing();
        EXPECT_EQ(file.Filename(), c.name);
        EXPECT_EQ(ReadText(file), "from there");
    }
    File::SetAltPaths(before);
}

void FileTest::MoveAround()
{
    const Path elsewhere = ("/dev/shm/plonix-" + std::to_string(getpid()));
    const Path there = (m_Folder / "there.txt").string();
    Fill(there.c_str(), "kept");
    Fill(m_Folder / "folder/inside.txt", "inside");

    Fill(m_File, "moved");
    for (const Path& target : {there, Path((m_Folder / "folder").string())}) {
        EXPECT_EQ(ErrorOf([&] { File::Move(m_Path, target); }), Err::CallFailed);
        EXPECT_EQ(Content(m_File), "moved");
    }
    EXPECT_EQ(Content(there.c_str()), "kept");

    // Also moves to another file system and back.
    File::Move(m_Path, elsewhere);
    EXPECT_FALSE(File::Exists(m_Path));
    EXPECT_EQ(ErrorOf([&] { File::Move(elsewhere, there); }), Err::CallFailed);
    File::Move(elsewhere, m_Path);
    EXPECT_FALSE(File::Exists(elsewhere));
    EXPECT_EQ(Content(m_File), "moved");

    File::Move((m_Folder / "folder").string(), (m_Folder / "renamed").string());
    EXPECT_EQ(Content(m_Folder / "renamed/inside.txt"), "inside");
    EXPECT_THAT(Entries(m_Folder), UnorderedElementsAre("a.txt", "there.txt", "renamed"));
}

TEST_F(FileTest, MovesOverAnExistingFile)
{
    const Path otherFileSystem = "/dev/shm/plonix-replaced-" + std::to_string(getpid());
    for (const Path& target : {Path((m_Folder / "there.txt").string()), otherFileSystem}) {
        Fill(m_File, "new");
        Fill(target.c_str(), "old");
        EXPECT_FALSE(File::IsSameFile(m_Path, target));

        File::MoveReplacing(m_Path, target);
        EXPECT_FALSE(File::Exists(m_Path));
        EXPECT_EQ(Content(target.c_str()), "new");
        File::Delete(target);
    }
}

TEST_F(FileTest, MovesWithoutReplacing)
{
    MoveAround();
}

TEST_F(FileTest, MovesWithoutReplacingOnEveryFileSystem)
{
    const auto move = [this] {
        FailSystemCall(SYS_renameat2, EINVAL); // as on network file systems
        FailSystemCall(SYS_flock, ENOLCK);
        MoveAround();
        _exit(HasFailure());
    };
    EXPECT_EXIT(move(), ExitedWithCode(0), "");
}

TEST_F(FileTest, CopyKeepsTheModificationTime)
{
    Fill(m_File, "text");
    const auto written = fs::file_time_type::clock::now() - std::chrono::hours(100);
    fs::last_write_time(m_File, written);
    const fs::path copy = m_Folder / "copy.txt";

    File::Copy(m_Path, copy.string());
    EXPECT_EQ(Content(copy), "text");
    EXPECT_EQ(fs::last_write_time(copy), written);

    Fill(copy, "other");
    EXPECT_EQ(ErrorOf([&] { File::Copy(m_Path, copy.string(), true); }), Err::CallFailed);
    EXPECT_EQ(Content(copy), "other");
    File::Copy(m_Path, copy.string());
    EXPECT_EQ(Content(copy), "text");

    const fs::path folder = m_Folder / "folder";
    fs::create_directory(folder);
    File::Copy(m_Path, folder.string());
    EXPECT_EQ(Content(folder / "a.txt"), "text");
    EXPECT_EQ(ErrorOf([&] { File::Copy(folder.string(), copy.string()); }), Err::WrongState);
    EXPECT_EQ(ErrorOf([&] { File::Copy("/nowhere", copy.string()); }), Err::CallFailed);
}

/// The contents of a copy can be older than a change that its source gets meanwhile.
TEST_F(FileTest, CopyGetsTheTimeFromBeforeItWasMade)
{
    Fill(m_File, "text");
    const auto before = fs::last_write_time(m_File);
    s_BeforeCopying = [this] { fs::last_write_time(m_File, fs::file_time_type::max()); };
    const fs::path copy = m_Folder / "copy.txt";
    File::Copy(m_Path, copy.string());
    s_BeforeCopying = nullptr;
    EXPECT_EQ(fs::last_write_time(copy), before);
}

/// On a Samba mount, only the user who owns all files may change their times and modes.
TEST_F(FileTest, NeedsNoTimesAndModesOnAShareOfAnotherUser)
{
    for (const auto& [refusal, error] : {std::pair(EIO, +Err::CallFailed), std::pair(EPERM, 0)}) {
        const auto use = [&] {
            FailSystemCall(SYS_utimensat, refusal);
            FailSystemCall(SYS_fchmod, refusal);
            FailSystemCall(SYS_chmod, refusal);
            Fill(m_File, "text");
            const fs::path copy = m_Folder / "copy.txt";
            EXPECT_EQ(ErrorOf([&] { File::Copy(m_Path, copy.string()); }), error);
            EXPECT_EQ(fs::exists(copy), error == 0);
            const Path folder = (m_Folder / std::to_string(refusal) / "WorkLogs").string();
            EXPECT_EQ(ErrorOf([&] { folder.MakeDir(01777); }), error);
            _exit(HasFailure());
        };
        EXPECT_EXIT(use(), ExitedWithCode(0), "");
    }
}

TEST_F(FileTest, DoesNotCopyADevice)
{
    const fs::path copy = m_Folder / "copy";
    EXPECT_EQ(ErrorOf([&] { File::Copy("/dev/null", copy.string()); }), Err::CallFailed);
    EXPECT_FALSE(fs::exists(copy));
}

TEST_F(FileTest, FailedCopyLeavesNoFile)
{
    constexpr rlim_t limit = 1 << 20;
    Fill(m_File, std::string(limit + 1, 'x'));
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limited{limit, RLIM_INFINITY}, unlimited{RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limited);
    EXPECT_EQ(ErrorOf([&] { File::Copy(m_Path, (m_Folder / "copy").string()); }), Err::CallFailed);
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_THAT(Entries(m_Folder), ElementsAre("a.txt"));
}

TEST_F(FileTest, RemovesADirectoryOnlyIfItIsEmpty)
{
    const fs::path folder = m_Folder / "folder";
    Fill(folder / ".hidden", "x");
    EXPECT_FALSE(File::RemoveEmptyDirectory(folder.string()));
    EXPECT_EQ(ErrorOf([&] { File::RemoveEmptyDirectory((folder / ".hidden").string()); }),
              Err::CallFailed);

    fs::remove(folder / ".hidden");
    EXPECT_TRUE(File::RemoveEmptyDirectory(folder.string()));
    EXPECT_FALSE(File::RemoveEmptyDirectory(folder.string()));
}

TEST_F(FileTest, RecognizesSymbolicLinks)
{
    fs::create_directory_symlink(m_Folder, m_Folder / "link");
    fs::create_symlink("nowhere", m_Folder / "dead link");

    EXPECT_TRUE(File::IsSymbolicLink((m_Folder / "link/").string()));
    EXPECT_TRUE(File::IsSymbolicLink((m_Folder / "dead link").string()));
    EXPECT_FALSE(File::IsSymbolicLink(m_Folder.string()));
}

TEST_F(FileTest, RefreshesTheClosestDirectoryThatExists)
{
    for (const char* name : {"", "/missing", "/missing/too"}) {
        OpenCounter counter(m_Folder);
        File::RefreshDirectory(m_Folder.string() + name);
        EXPECT_EQ(counter.Count(), 1) << name;
    }
    File::RefreshDirectory("missing/too");
}

TEST_F(FileTest, DeletesDirectoriesButNotLinkTargets)
{
    Fill(m_File, "kept");
    const fs::path folder = m_Folder / "folder";
    Fill(folder / "deep/.hidden", "x");
    fs::create_symlink(m_File, folder / "file link");
    fs::create_directory_symlink(m_Folder, folder / "deep/folder link");
    fs::create_symlink("nowhere", folder / "dead link");
    fs::create_directory_symlink(folder, m_Folder / "link");

    EXPECT_TRUE(File::Delete((m_Folder / "link/").string()));
    EXPECT_TRUE(fs::exists(folder / "deep/.hidden"));
    EXPECT_TRUE(File::Delete(folder.string()));
    EXPECT_THAT(Entries(m_Folder), ElementsAre("a.txt"));

    EXPECT_FALSE(File::Delete(folder.string()));
    EXPECT_EQ(ErrorOf([&] { File::Delete(folder.string(), true); }), Err::CallFailed);
}

TEST_F(FileTest, KeepsADirectoryThatCannotBeEmptied)
{
    Fill(m_Folder / "folder/locked/kept", "x");
    Fill(m_Folder / "folder/free", "x");
    fs::permissions(m_Folder / "folder/locked", fs::perms::owner_write, fs::perm_options::remove);
    {
        test::Unprivileged user(m_Folder / "folder");
        EXPECT_FALSE(File::Delete((m_Folder / "folder").string()));
    }
    EXPECT_TRUE(fs::exists(m_Folder / "folder/locked/kept"));
    EXPECT_FALSE(fs::exists(m_Folder / "folder/free"));
}

TEST_F(FileTest, CreatesUniqueTemporaryFiles)
{
    const Path first = File::CreateTempDir();
    const Path second = File::CreateTempDir();
    EXPECT_NE(first, second);
    EXPECT_TRUE(first.StartsWith(File::GetTempDir()));
    EXPECT_TRUE(first.DenotesFolder());
    EXPECT_TRUE(File::IsDirectory(first));

    const auto file = File::CreateTempFile((m_Folder / "new").string(), "prod");
    EXPECT_THAT(file->Filename().c_str(), StartsWith((m_Folder / "new/prod").string()));
    WriteText(*file, "text");
    EXPECT_EQ(File::Size(file->Filename()), 4);
}

TEST_F(FileTest, RejectsAnotherUsersTemporaryDirectory)
{
    Platform::TempEnvMap environment;
    environment.Set("TMPDIR", (m_Folder / "missing").string());
    const Path folder = File::GetTempDir();
    EXPECT_EQ(fs::status(folder.c_str()).permissions(), fs::perms::owner_all);

    fs::remove(folder.c_str());
    fs::create_directory_symlink("/tmp", String(folder).TrimRight("/").c_str());
    EXPECT_EQ(ErrorOf([] { File::GetTempDir(); }), Err::NotOpened);
}

TEST_F(FileTest, LocatesTheProgramsDirectories)
{
    const fs::path executable = fs::read_symlink("/proc/self/exe");
    const std::string program = executable.filename();
    const std::string self = executable.parent_path().string() + "/";
    EXPECT_EQ(File::GetAppDir(), self);
    const std::string sandbox = test::Folder();
    EXPECT_EQ(File::GetUserDir(), sandbox + "/user/" + program + "/");
    EXPECT_EQ(File::GetMachineDir(), sandbox + "/machine/" + program + "/");
    EXPECT_THAT(File::GetAltPaths(), ElementsAre(File::GetUserDir(), File::GetMachineDir(), self));
    EXPECT_TRUE(fs::is_directory(File::GetUserDir().c_str()));
    EXPECT_EQ(fs::status(File::GetMachineDir().c_str()).permissions(),
              fs::perms::all | fs::perms::sticky_bit);

    // Later calls only increment the reference count.
    String name;
    EXPECT_TRUE(File::Startup("other", name));
    EXPECT_EQ(name, program);
    File::Cleanup();
    EXPECT_EQ(File::GetUserDir(), sandbox + "/user/" + program + "/");

    File::Cleanup();
    EXPECT_THROW(File::GetUserDir(), Exception);
    EXPECT_EQ(ErrorOf([&] { File(m_Path).BeginUsing(); }), Err::WrongState);

    Platform::TempEnvMap environment;
    environment.Set("PLONIX_USER_FOLDER_BASE", "");
    environment.Set("PLONIX_MACHINE_FOLDER_BASE", "/usr/lib/missing");
    {
        test::Unprivileged user(m_Folder);
        EXPECT_TRUE(File::Startup("program", name));
    }
    EXPECT_THAT(test::Logged(),
                AllOf(HasSubstr("No Machine folder will be available"),
                      Not(HasSubstr("Failed to generate"))));
    File::Cleanup();

    environment.Set("PLONIX_MACHINE_FOLDER_BASE", sandbox + "/machine");
    EXPECT_TRUE(File::Startup("/bin/renamed.exe", name));
    EXPECT_EQ(name, "renamed");
    EXPECT_EQ(File::GetUserDir(), sandbox + "/home/.config/Kestvale/renamed/");
    EXPECT_EQ(File::GetMachineDir(), sandbox + "/machine/renamed/");
}
