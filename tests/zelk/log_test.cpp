#include <gmock/gmock.h>
#include <sys/stat.h>
#include <zelk/format.h>
#include <zelk/platform.h>
#include <zelk/thread.h>

#include <filesystem>
#include <sstream>
#include <thread>

#include "support/application.h"
#include "support/print.h"
#include "support/sample.h"
#include "support/sandbox.h"

using namespace zelk;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

std::string ReadLog(const Path& file)
{
    std::ifstream stream(file.c_str());
    return std::string(std::istreambuf_iterator<char>(stream), {});
}

/// Returns the logged messages that start with `mark`, without line endings.
vector<std::string> Messages(const std::string& log, const std::string& mark)
{
    vector<std::string> messages;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        const size_t text = line.find("> " + mark);
        if (text != line.npos)
            messages.push_back(line.substr(text + 2, line.size() - text - 3));
    }
    return messages;
}

class LogTest : public testing::Test {
protected:
    Path InFolder(const char* name) const { return m_Folder / name; }

private:
    static inline int s_Tests = 0;
    const Path m_Folder = test::Folder() + SFormat("/%d", s_Tests++);
};

}

TEST_F(LogTest, FormatsLines)
{
    Log log(InFolder("a.log"), LogLevel::Excessive, false);
    const char* tags[] = {"FatalError", " Error    ", " System   ", "  Warning ",
                          "  Status  ", "    Info  ", "     Debug", " Excessive"};
    for (int level = 0; level < 8; ++level) {
        log.DoLog(static_cast<LogLevel>(level), "two\nlines");
        EXPECT_THAT(test::Logged(log),
                    EndsWith(SFormat(" [%s] <0x%08lX: Main Thread> two\nlines\r\n", tags[level],
                                     Thread::CurrentThreadID())
                                 .c_str()));
    }
    const std::string before = test::Logged(log);
    EXPECT_THAT(before.substr(before.rfind("\r\n", before.size() - 3) + 2, 21),
                MatchesRegex("[0-9][0-9]\\.[0-9][0-9]\\.[0-9][0-9] "
                             "[0-9][0-9]:[0-9][0-9]:[0-9][0-9]\\.[0-9][0-9][0-9]"));

    log.DoLog(LogLevel::FatalError, "");
    log.DoLog(LogLevel::Nothing, "no level");
    log.SetFileLevel(LogLevel::Info);
    log.DoLog(LogLevel::Debug, "not asked for");
    log.SetFileLevel(LogLevel::Nothing);
    log.DoLog(LogLevel::FatalError, "no line at all");
    EXPECT_EQ(test::Logged(log), before);
}

TEST_F(LogTest, StartsAFileWithAHeaderAndTheKeptLines)
{
    struct Receiver : HasSlots<ThreadPolicy::LocalThreaded> {
        void OnFile(const Path& file) { files.push_back(file); }
        vector<Path> files;
    } receiver;

    Log log(LogLevel::Info);
    log.FileChanged.Connect(&receiver, &Receiver::OnFile);
    log.DoLog(LogLevel::Info, "kept");
    log.DoLog(LogLevel::Debug, "kept, but not for files");
    log.SetFile(InFolder("a.log"));

    const std::string text = test::Logged(log);
    EXPECT_THAT(text,
                testing::StartsWith(SFormat(" on %s - Normal App (PID %d) started ",
                                            Platform::GetComputerName().c_str(), getpid())
                                        .c_str()));
    EXPECT_THAT(text, HasSubstr(("\r\nPlonix 2027\r\n" + InFolder("a.log") + "\r\n").c_str()));
    EXPECT_THAT(text, HasSubstr("> kept\r\n"));
    EXPECT_THAT(text, Not(HasSubstr("not for files")));
    EXPECT_THAT(
        text, EndsWith("Setting Log file to " + InFolder("a.log") + " (level  [    Info  ] )\r\n"));
    EXPECT_THAT(receiver.files, testing::ElementsAre(InFolder("a.log")));
    EXPECT_EQ(log.Name(), "a");
    EXPECT_EQ(log.MemoryLimit(), 0) << "A log with a file keeps no lines by default";

    struct stat file;
    stat(InFolder("a.log").c_str(), &file);
    EXPECT_EQ(file.st_mode & 0777, 0666U);
}

TEST_F(LogTest, RotatesAnExistingFile)
{
    Log(InFolder("a.log"), LogLevel::Info, false).DoLog(LogLevel::Info, "first run");
    Log(InFolder("a.log"), LogLevel::Info, false).DoLog(LogLevel::Info, "second run");
    Log log(InFolder("a.log"), LogLevel::Info, false);
    EXPECT_THAT(ReadLog(InFolder("a_old.log")),
                AllOf(HasSubstr("second run"), Not(HasSubstr("first run"))));

    log.DoLog(LogLevel::Info, "third run");
    log.SetFile(InFolder("a.log"), LogLevel::Unchanged, true);
    EXPECT_THAT(test::Logged(log), Not(HasSubstr("third run")));
    EXPECT_THAT(ReadLog(InFolder("a_old.log")), HasSubstr("second run"));

    log.SetFile(InFolder("b.log"), LogLevel::Unchanged, true);
    EXPECT_FALSE(File::Exists(InFolder("a.log")));
    EXPECT_THAT(test::Logged(log), HasSubstr("\n\terased old file: " + InFolder("a.log")));

    log.SetFile(Path(), LogLevel::Unchanged, true);
    EXPECT_EQ(log.Filename(), "");
    EXPECT_TRUE(File::Exists(InFolder("b.log")));
}

TEST_F(LogTest, ContinuesAnotherUsersFile)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can switch users";
    constexpr uid_t nobody = 65534;
    std::filesystem::permissions(test::Folder(), std::filesystem::perms(0711));
    Log(InFolder("a.log"), LogLevel::Info, false).DoLog(LogLevel::Info, "first run");

    ASSERT_EQ(seteuid(nobody), 0);
    Log log(InFolder("a.log"), LogLevel::Info, false);
    const std::string continued = test::Logged(log);
    log.SetFile(InFolder("a.log"));
    ASSERT_EQ(seteuid(0), 0);

    EXPECT_THAT(continued, HasSubstr("first run"));
    EXPECT_THAT(test::Logged(log), Not(HasSubstr("first run")));
    EXPECT_THAT(ReadLog(InFolder("a_old.log")), HasSubstr("first run"));
}

TEST_F(LogTest, SurvivesTheDeletionOfItsDirectory)
{
    Log log(InFolder("a.log"), LogLevel::Info, false);
    const std::filesystem::path folder =
        std::filesystem::path(log.Filename().c_str()).parent_path();

    std::filesystem::remove_all(folder);
    log.DoLog(LogLevel::Info, "the folder is back");
    EXPECT_THAT(test::Logged(log), EndsWith("the folder is back\r\n"));

    // Replace the directory with a file, so that not even root can write there.
    std::filesystem::remove_all(folder);
    std::ofstream(folder) << "in the way";
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 1000; ++i)
        log.DoLog(LogLevel::Info, "lost");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
    EXPECT_THROW(log.SetFile(InFolder("b.log")), FileException);
    EXPECT_EQ(log.Filename(), InFolder("a.log"));

    const Path global = Log::s_GlobalLog->Filename();
    EXPECT_THROW(Log::s_GlobalLog->SetFile("/proc/a.log"), FileException);
    EXPECT_EQ(Log::s_GlobalLog->Filename(), global);
    EXPECT_THAT(test::Logged(), HasSubstr("Could not open log file to save: /proc/a.log"));

    std::filesystem::remove(folder);
    log.DoLog(LogLevel::Info, "again");
    EXPECT_THAT(test::Logged(log), EndsWith("again\r\n"));
}

TEST_F(LogTest, KeepsLinesForADump)
{
    Log log(LogLevel::Info);
    EXPECT_EQ(log.Dump(LogLevel::Excessive), "");
    EXPECT_THROW(log.KeepLogInMemory(false), Exception);
    log.SetLogMemoryLimit(4);
    log.SetFile(InFolder("a.log"));
    for (int i = 0; i < 6; ++i)
        log.DoLog(i % 2 ? LogLevel::Info : LogLevel::Excessive, SFormat("item %d", i));

    const Path dump = log.Dump(LogLevel::Info);
    EXPECT_EQ(dump, InFolder("a_Dump.log"));
    EXPECT_THAT(ReadLog(dump),
                AllOf(testing::StartsWith("Log Dump "), HasSubstr("\tLog Name: a\r\n")));
    EXPECT_THAT(Messages(ReadLog(dump), "item"), testing::ElementsAre("item 3", "item 5"));

    log.SetLogMemoryLimit(1);
    log.Dump(LogLevel::Excessive);
    EXPECT_THAT(Messages(ReadLog(dump), "item"), testing::ElementsAre("item 5"));

    log.KeepLogInMemory(false);
    EXPECT_EQ(log.Dump(LogLevel::Excessive), "");
}

TEST_F(LogTest, WouldLogWhatItWritesOrKeeps)
{
    Log log(InFolder("Levels.log"), LogLevel::Info, /*eraseOld=*/false);
    EXPECT_TRUE(log.WouldLog(LogLevel::Info));
    EXPECT_FALSE(log.WouldLog(LogLevel::Debug));

    log.SetLogMemoryLimit(10);
    EXPECT_TRUE(log.WouldLog(LogLevel::Excessive)) << "a dump would show the line";
    EXPECT_FALSE(log.WouldLog(LogLevel::Nothing));

    EXPECT_TRUE(WouldLog(Log::s_GlobalLog->FileLevel()));
    EXPECT_FALSE(WouldLog(LogLevel::Excessive));
}

TEST_F(LogTest, DumpsAllLogsWithTheReason)
{
    Log kept(InFolder("a.log"), LogLevel::Info, false);
    kept.SetLogMemoryLimit(10);
    kept.DoLog(LogLevel::Info, "an item");
    Log::DumpAll("Only the traces", LogLevel::Nothing);
    EXPECT_FALSE(File::Exists(InFolder("a_Dump.log")));

    Log::DumpAll("The reason\nand more");
    EXPECT_THAT(ReadLog(InFolder("a_Dump.log")),
                AllOf(testing::StartsWith("The reason\r\nand more\r\n"), HasSubstr("an item")));
    EXPECT_THAT(test::Logged(),
                HasSubstr(">>>>>>>> Dumping All Logs <<<<<<<<\nThe reason\nand more\n"));
}

TEST_F(LogTest, PublishesTheLocationOfItsFiles)
{
    const Path notes = test::Folder() + "/notes";
    Platform::SetEnv("PLONIX_FIND_LOG", notes);
    Log log(InFolder("a.log"), LogLevel::Info, false);
    log.SetFile(InFolder("b.log"));
    Platform::SetEnv("PLONIX_FIND_LOG", test::Folder() + "/no/such/folder");
    log.SetFile(InFolder("c.log"));
    Platform::UnsetEnv("PLONIX_FIND_LOG");

    const std::string middle = SFormat(" %d : ", getpid());
    EXPECT_THAT(ReadLog(notes),
                AllOf(HasSubstr(middle + InFolder("a.log") + "\n"),
                      EndsWith(middle + InFolder("b.log") + "\n")));
    EXPECT_THAT(test::Logged(), HasSubstr("Could not write to PLONIX_FIND_LOG (2): "));
}

TEST_F(LogTest, RotatesAFileThatIsTooLarge)
{
    test::Sample small({"-LogCleanup", "0.1"});
    test::Sample large({"-LogCleanup", "0.1", "0"});
    while (!large.Has("History_old.log"))
        std::this_thread::yield();
    for (test::Sample* run : {&small, &large}) {
        run->Send(SIGTERM);
        run->Result();
    }
    EXPECT_THAT(large.Log(), HasSubstr("> Flushed log 'History' :  "));
    EXPECT_FALSE(small.Has("History_old.log"));
}

/// This test closes the program's logs, so it must come last.
TEST_F(LogTest, LosesNoLineUnderConcurrentUse)
{
    CommandLine commandLine(String("test -LogFolder \"") + test::Folder() + "/program\"");
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));

    constexpr int k_Threads = 8;
    constexpr int k_Lines = 5000;
    constexpr int k_Files = 20;
    const auto log = std::make_shared<Log>(InFolder("0.log"), LogLevel::Info, false);
    vector<std::thread> threads;
    for (int t = 0; t < k_Threads; ++t) {
        threads.emplace_back([&, t] {
            for (int i = 0; i < k_Lines; ++i) {
                log->DoLog(LogLevel::Info, SFormat("thread %d line %d", t, i));
                LogInfo("Meanwhile the program logs, too, and ends");
            }
        });
    }
    for (int i = 1; i < k_Files; ++i) {
        log->SetFile(InFolder(SFormat("%d.log", i).c_str()));
        Log::DumpAll("");
    }
    test::EndApplication();
    for (std::thread& thread : threads)
        thread.join();

    std::string all;
    for (int i = 0; i < k_Files; ++i)
        all += ReadLog(InFolder(SFormat("%d.log", i).c_str()));
    for (int t = 0; t < k_Threads; ++t) {
        const vector<std::string> lines = Messages(all, SFormat("thread %d", t));
        ASSERT_EQ(lines.size(), static_cast<size_t>(k_Lines));
        for (int i = 0; i < k_Lines; ++i)
            ASSERT_EQ(lines[i], SFormat("thread %d line %d", t, i));
    }

    EXPECT_THROW(Log(LogLevel::Info), Exception);
    const std::string end = test::Logged();
    LogFatal("After the end");
    EXPECT_EQ(test::Logged(), end);
}
