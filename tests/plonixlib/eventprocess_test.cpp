#include <gmock/gmock.h>

#include <plonix/eventprocess.h>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/print.h"

namespace plonix {
namespace {

EventProcess::Command Expand(const String& command, Job& job)
{
    return EventProcess(job, "Event", CommandWait::Never).Expand(command);
}

TEST(EventProcess, KeepsQuotedPartsTogether)
{
    const auto job =
        test::NewJob({{.name = "Path"}, {.name = "Empty"}, {.name = "Args"}, {.name = "Scene"}},
                     {{"Name", "a\" --all \"b"},
                      {"Path", "C:\\new dir\\"},
                      {"Args", "-x \"1 2\""},
                      {"Scene", "\"/a b\""}});

    const std::pair<const char*, vector<String>> cases[] = {
        {"notify \"$(Name)\"", {"notify", "a\" --all \"b"}},
        {"notify --text=\"$(Name)!\" \"$(Path)\" end",
         {"notify", "--text=a\" --all \"b!", "C:\\new dir\\", "end"}},
        {"notify \"$(Empty)\" $(Empty) \"\"", {"notify", "", ""}},
        {"notify \"$(Scene)\" \"file \\\"$(Scene)\\\"\"", {"notify", "/a b", "file \"/a b\""}},
        // Unquoted values are split.
        {"notify $(Args)", {"notify", "-x", "1 2"}},
        {"notify $(Name)", {"notify", "a --all b"}},
        {"notify [-f \"$(Path)\"] [-e \"$(Empty)\"] x", {"notify", "-f", "C:\\new dir\\", "x"}},
        {"sh -c \"echo \\\"$$(date)\\\"\" \\\"", {"sh", "-c", "echo \"$(date)\"", "\""}},
        {"notify $(Name.Replace:\" --|_\")", {"notify", "a_all b"}},
        {"", {}},
    };
    for (const auto& [command, arguments] : cases)
        EXPECT_EQ(Expand(command, *job).arguments, arguments) << command;
}

TEST(EventProcess, ReportsSecrets)
{
    const auto job = test::NewJob({{.name = "Password"}}, {{"Password", "x"}});
    EXPECT_TRUE(Expand("login $(Password)", *job).holdsSecret);
    EXPECT_FALSE(Expand("login $(Name)", *job).holdsSecret);
}

}
}
