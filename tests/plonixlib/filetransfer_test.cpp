#include <gmock/gmock.h>
#include <support/application.h>
#include <support/bytes.h>
#include <support/print.h>

#include "plonixlib/testmodules.h"

namespace test {
namespace {

namespace fs = std::filesystem;

class TransferJob : public testing::Test {
protected:
    using Files = std::map<std::string, std::string>;

    TransferJob() { ModulesDirectory().InstallProducts(); }

    static Files FilesIn(const fs::path& directory)
    {
        Files files;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(directory)) {
            if (entry.is_regular_file() && !entry.is_symlink())
                std::ifstream(entry.path()) >> files[entry.path().lexically_relative(directory)];
        }
        return files;
    }
};

TEST_F(TransferJob, NeverLosesAFile)
{
    const Files unchanged = {{"a", "A"}, {"b", "B"}, {"dir/a/c", "C"}};
    const struct {
        const char* operation;
        const char* source;
        const char* target;
        std::optional<Files> result = {}; // nothing if the transfer must fail
        const char* overwrite = "yes";
    } cases[] = {
        {"1", "a", "b", Files{{"a", "A"}, {"b", "A"}, {"dir/a/c", "C"}}},
        {"0", "a", "b", Files{{"b", "A"}, {"dir/a/c", "C"}}},
        {"0", "b", "dir", Files{{"a", "A"}, {"dir/b", "B"}, {"dir/a/c", "C"}}},
        {"0", "a", "new/$(Name)/", Files{{"new/x/a", "A"}, {"b", "B"}, {"dir/a/c", "C"}}, "no"},
        {"1", "a", "b", {}, "no"},
        {"0", "a", "b", {}, "no"},
        {"0", "a", "./a"},
        {"0", "link", "a"},
        {"1", "a", "dir"},
        {"0", "missing", "b"},
        {"0", nullptr, "dir"},
        {"0", "a", nullptr},
        {"2", "a", "b"},
        {"Copy", "a", "b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Path directory = NewDirectory();
        for (const auto& [name, content] : unchanged)
            WriteFile(directory / name, content);
        fs::create_symlink("a", (directory / "link").c_str());

        const auto in = [&](const char* name) { return name ? directory / name : Path(); };
        const auto job = NewJob(k_FileTransferType,
                                {{p_Name, "x"},
                                 {p_Operation, c.operation},
                                 {p_Source, in(c.source)},
                                 {p_Target, in(c.target)},
                                 {p_ServerID, "not an ID"},
                                 {p_Overwrite, c.overwrite}});
        WorkReports reports(*job);
        EXPECT_EQ(job->Execute(), c.result ? JobStatus::Complete : JobStatus::Unsuccessful);
        EXPECT_EQ(FilesIn(directory.c_str()), c.result.value_or(unchanged));
        EXPECT_EQ(reports.Last(p_Note).empty(), c.result.has_value());
    }
}

TEST_F(TransferJob, SummarisesTheSize)
{
    const Path source = NewDirectory() + "/source";
    const auto job = NewJob(k_FileTransferType, {{p_Source, source}, {p_Target, source + ".copy"}});
    WriteFile(source, "");

    const std::pair<uint64, const char*> cases[] = {{0, "Unknown size"},
                                                    {1023, "1023 B"},
                                                    {(1 << 20) - 1, "1023 KB"},
                                                    {1 << 20, "1 MB"},
                                                    {1 << 30, "1 GB"}};
    for (const auto& [size, summary] : cases) {
        fs::resize_file(source.c_str(), size);
        EXPECT_EQ(job->GetParameterString(p_JobSummary), summary);
    }
    WriteFile(source + ".copy", "abc");
    EXPECT_EQ(job->GetParameterString(p_JobSummary), "3 B");
}

TEST_F(TransferJob, ReadsBackUnchanged)
{
    const auto job =
        NewJob(k_FileTransferType,
               {{p_Source, std::string(70'000, 's')}, {p_Target, "/t"}, {p_Operation, "257"}});
    BytesIn in(Written([&](OutStream& out) { job->PackObject(out); }));
    const auto copy = NewJob(k_FileTransferType);
    copy->UnpackObject(in, 0);
    EXPECT_EQ(copy->ToString(), job->ToString());
}

TEST_F(TransferJob, TakesItsSettingsFromAnOldBlock)
{
    const auto job = NewJob(k_FileTransferType, {{p_ServerID, "kept"}});
    BytesIn in(Written([&](OutStream& out) {
        job->Job::PackObject(out);
        const OutStream::Marker block(out, /*revision=*/0);
        out.Put(Path("/s"));
        out.Put(Path("/t"));
        out.Put(static_cast<signed char>(0));
        out.Put(false);
    }));
    job->UnpackObject(in, 0);
    EXPECT_EQ(job->FormatStringWithParameters(
                  "$(Source) $(Target) $(Operation) $(Overwrite) $(ServerID)"),
              "/s /t 0 0 kept");
}

}
}
