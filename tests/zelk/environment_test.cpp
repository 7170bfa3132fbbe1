#include <gmock/gmock.h>
#include <zelk/platform.h>

#include <cstdlib>
#include <future>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

/// The sandbox re-executes the test program, so the library sees these when it is loaded.
[[maybe_unused]] const bool s_Variables = [] {
    setenv("http_proxy", "lower", 1);
    setenv("HTTP_PROXY", "upper", 1);
    setenv("Plonix_Process", "process=value", 1);
    setenv("PLONIX_EMPTY", "", 1);
    return true;
}();

template <class Call>
auto OnNewThread(Call call)
{
    return std::async(std::launch::async, call).get();
}

String Get(const char* name)
{
    return Platform::GetEnv(name);
}

std::vector<std::string> GetBlock()
{
    const Platform::ProcessEnvBlock block;
    std::vector<std::string> texts;
    for (char* const* entry = block.Data(); *entry; ++entry)
        texts.push_back(*entry);
    return texts;
}

TEST(Environment, LookupIsCaseInsensitive)
{
    EXPECT_EQ(Get("PLONIX_PROCESS"), "process=value");
    EXPECT_EQ(Get("http_proxy"), "lower");
    EXPECT_EQ(Get("HTTP_PROXY"), "upper");
    EXPECT_EQ(Get("PLONIX_MISSING"), "");
    EXPECT_THAT(GetBlock(),
                IsSupersetOf({"http_proxy=lower", "HTTP_PROXY=upper",
                              "Plonix_Process=process=value", "PLONIX_EMPTY="}));

    std::vector<std::string> names;
    for (const auto& [name, value] : Platform::GetLiveEnv())
        names.push_back(name);
    EXPECT_THAT(names, IsSupersetOf({"http_proxy", "HTTP_PROXY", "Plonix_Process"}));
}

TEST(Environment, IsPerThread)
{
    Platform::SetEnv("PLONIX_MAIN", "main");
    OnNewThread([] {
        EXPECT_EQ(Get("PLONIX_MAIN"), "main") << "set before this thread began";
        EXPECT_TRUE(Platform::SetEnv("plonix_main", "own"));
        EXPECT_TRUE(Platform::SetEnv("PLONIX_PROCESS", "own"));
        EXPECT_TRUE(Platform::SetEnv("PLONIX_THREAD", "own"));
        EXPECT_THAT(GetBlock(),
                    IsSupersetOf({"PLONIX_MAIN=own", "Plonix_Process=own", "PLONIX_THREAD=own"}));
        EXPECT_EQ(OnNewThread([] { return Get("PLONIX_THREAD"); }), "")
            << "another thread's variable is visible";

        EXPECT_TRUE(Platform::UnsetEnv("PLONIX_MAIN"));
        EXPECT_TRUE(Platform::UnsetEnv("PLONIX_PROCESS"));
        EXPECT_TRUE(Platform::UnsetEnv("PLONIX_THREAD"));
        EXPECT_FALSE(Platform::UnsetEnv("PLONIX_THREAD"));
        EXPECT_EQ(Get("PLONIX_MAIN"), "main") << "the inherited value must be restored";
        EXPECT_EQ(Get("PLONIX_PROCESS"), "process=value");
        EXPECT_EQ(Get("PLONIX_THREAD"), "");
    });
    EXPECT_EQ(Get("PLONIX_MAIN"), "main");
    EXPECT_EQ(Get("PLONIX_PROCESS"), "process=value");
    EXPECT_TRUE(Platform::UnsetEnv("PLONIX_MAIN"));
    EXPECT_EQ(Get("PLONIX_MAIN"), "");

    Platform::SetEnv("http_proxy", "other");
    EXPECT_TRUE(Platform::UnsetEnv("http_proxy"));
    EXPECT_THAT(GetBlock(), IsSupersetOf({"http_proxy=lower", "HTTP_PROXY=upper"}));
}

TEST(Environment, ReplacesOnlyWhenAsked)
{
    EXPECT_FALSE(Platform::SetEnv("PLONIX_PROCESS", "other", false));
    EXPECT_EQ(Get("PLONIX_PROCESS"), "process=value");
    EXPECT_TRUE(Platform::SetEnv("PLONIX_EMPTY", "full", false));
    EXPECT_EQ(Get("PLONIX_EMPTY"), "full");
    Platform::UnsetEnv("PLONIX_EMPTY");

    EXPECT_THROW(Platform::SetEnv("", "x"), Exception);
    EXPECT_THROW(Platform::UnsetEnv(""), Exception);
}

TEST(TempEnvMap, RestoresTheThreadThatSetIt)
{
    std::promise<Platform::TempEnvMap> made;
    std::promise<void> restored;
    auto thread = std::async(std::launch::async, [&] {
        Platform::TempEnvMap changes;
        changes.Set("PLONIX_PROCESS", "1");
        changes.Set("PLONIX_PROCESS", "2");
        changes.Set("PLONIX_JOB", "3");
        changes.Set("http_proxy", "");
        EXPECT_EQ(Get("PLONIX_PROCESS"), "2");
        EXPECT_EQ(Get("PLONIX_JOB"), "3");
        EXPECT_THAT(GetBlock(), Not(Contains(StartsWith("http_proxy="))));
        made.set_value(std::move(changes));

        restored.get_future().wait();
        EXPECT_EQ(Get("PLONIX_PROCESS"), "process=value") << "the earliest value wins";
        EXPECT_THAT(GetBlock(), Not(Contains(StartsWith("PLONIX_JOB="))));
        EXPECT_THAT(GetBlock(), IsSupersetOf({"http_proxy=lower", "HTTP_PROXY=upper"}));
    });

    {
        const Platform::TempEnvMap changes = made.get_future().get();
        Platform::SetEnv("PLONIX_JOB", "main");
    }
    restored.set_value();
    thread.get();
    EXPECT_EQ(Get("PLONIX_JOB"), "main");
    Platform::UnsetEnv("PLONIX_JOB");
}

TEST(TempEnvMap, TakeReturnsTheSavedValues)
{
    Platform::TempEnvMap changes;
    changes.Set("PLONIX_PROCESS", "1");
    changes.Set("PLONIX_JOB", "2");
    EXPECT_THAT(changes.Take(),
                ElementsAre(Pair("Plonix_Process", "process=value"), Pair("PLONIX_JOB", "")));
    changes = Platform::TempEnvMap();
    EXPECT_EQ(Get("PLONIX_JOB"), "2") << "nothing is restored after Take";
    Platform::UnsetEnv("PLONIX_PROCESS");
    Platform::UnsetEnv("PLONIX_JOB");
}

}
